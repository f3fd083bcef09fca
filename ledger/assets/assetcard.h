#pragma once
#include "core/data/database.h"

inline const QString notDepreciated = "不计提折旧", byPeriods = "平均年限法", byWork = "工作量法";
constexpr int perValueDecimals = 4; // a kilometre or a page costs less than a cent

// The card of one fixed asset while it is added, retired or changed.
class AssetCard {
public:
    enum Action { Add, Reduce, Edit };
    explicit AssetCard(Action action) : action(action) {}

    const Action action;
    Dataset card = Dataset::ofTable("FA_Info");
    Dataset attachments = Dataset::ofTable("FA_Attachment");

    QString actionText() const;
    void open(const QString& code);
    void close();
    bool isOpen() const { return !card.isEmpty(); }
    bool hasUnsavedChanges() const {
        return isOpen() && (attachments.hasChanges() || !card.sameRows(opened_));
    }
    // Whether it is about the asset's reduction rather than its addition.
    bool isReduction() const;
    bool mayChange(const QString& field) const;
    QString lifeCaption() const;

    // Stores the value with all that follows from it.
    void enter(const QString& field, const QVariant& value);
    Row appendAttachment();

    void save(); // with the voucher of its change, while that waits for its audit
    // Saves it, and writes or renews the unaudited voucher of its change. Answers the voucher's number.
    QString makeVoucher();
    // What to tell about an audited voucher whose account or amount the card no longer has, else "".
    QString voucherHint() const;
    // And about months after its reduction that were depreciated before that was entered.
    QString depreciationHint() const;
    // Of the asset, or of its reduction alone. A Failure when it can't be deleted.
    QString removalQuestion() const;
    void remove();

private:
    RowView row() const { return card.current(); }
    QString code() const { return row().text("Code"); }
    QString changeKind() const { return isReduction() ? "减少" : "增加"; }
    QString changeMode() const { return row().text(isReduction() ? "CutMode" : "AddMode"); }
    bool isDepreciated() const;
    void load(const QString& code);
    void recalculate();
    void check() const;
    void requireUnchanged(Database& database) const;
    Dataset storedChange(Database& database) const;
    void describeChange(const Row& change) const;
    void store(const std::function<void(Transaction&, const Row& change)>& more);
    void writeVoucher(Transaction& transaction, const Row& change) const;

    Dataset asRead_, opened_;
    QString category_; // chosen last: that of the next new card
};
