#pragma once
#include "masterdata/records/codetables.h"

// A department's promotions. Those of all departments have the code "ALL".
QString schemeDepartment(const QString& chosen); // "%" is all

class SchemeRows : public CodeRows {
public:
    SchemeRows();
    void openDepartment(const QString& department);
    static void setGift(const Row& scheme, const RowView& drug); // none takes it away
    static void clearRewards(const Row& scheme);

protected:
    void fillNew(const Row& row, const CodeNode& place) const override;
    QString fault(const RowView& row) const override;
    void store(Transaction& transaction) override;
};

QString termsOf(const RowView& scheme); // "满3件送本品1"

// Each is one transaction. A drug leaves all schemes of the department.
void addToScheme(const QString& department, const QString& scheme, const QStringList& drugs);
void removeFromSchemes(const QString& department, const QStringList& drugs);

// "1,15" for the days of the month as they were typed, "01， 15"; a Failure for anything else.
QString daysOfMonth(const QString& typed);
