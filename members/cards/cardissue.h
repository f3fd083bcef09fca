#pragma once
#include "masterdata/lookup/codes.h"

struct IdentityCard;

// A member and his cards while they are issued. Everything waits for save().
class CardIssue {
public:
    Dataset members = Dataset::ofTable("BM_WLDW"), cards = Dataset::ofTable("HY_CARD");
    int validDays = 365; // of a new card
    QString issued;      // the latest number

    Row member() { return members.at(0); }
    // An unknown code begins a new member. Who has no card gets one that is numbered like him.
    void open(const QString& code);
    void changed(const QString& field); // of the member
    void setHistory(const QString& complaint, bool has);
    void takeIdentity(const IdentityCard& identity);

    Row addCard();
    void requireFree(const QString& number) const;
    void cardChanged(const RowView& card, const QString& field);

    bool hasUnsavedChanges() const;
    void save();

private:
    void openCards();
    void numberLikeMember();

    Dataset untouchedMember_, untouchedCards_;
    ProposedCodes proposed_;
    QString proposedNumber_; // of a card
};
