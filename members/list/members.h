#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"
#include "masterdata/lookup/codes.h"

// Members: the rows of BM_WLDW with DWLX 3.

// What a new one begins with. Without a level he gets that with the least advantage.
void fillNewMember(const Row& member, const QString& level = {});
QString nextMemberCode(const QString& category, const QString& after = {});
// The same person under another code, whose points and money would lie apart: "", or what to say about it.
QString knownElsewhere(const RowView& member);
// What follows from a field's new value: initials, a level's terms, what is left of points and money.
void memberChanged(const Row& member, const QString& field);
// Gives all members of these levels the terms that the rows hold.
void pushLevelTerms(const Dataset& levels);

// Those whose birthday is on this day, in the calendar that they gave it in.
Condition birthdayCondition(const QDate& day);
int birthdayLookAhead(); // days

// A page of members while somebody changes it. Only what he changed is written, so tills go on selling.
class MemberRows {
public:
    Dataset rows = Dataset::ofTable("BM_WLDW");

    void show(const Dataset& page);
    Row append(const QString& category);
    std::function<void(const Row&)> completion(const QString& category); // for rows from a workbook
    QVariant enter(const Row& row, const QString& field, const QString& text);
    void remove(const Row& row);
    void save();

private:
    QStringList removed_;
    ProposedCodes proposed_;
};
