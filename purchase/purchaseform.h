#pragma once
#include "documents/goods/goodsform.h"
#include "purchase/purchasedocument.h"

class QCheckBox;
class QMenu;

// What the windows of all purchase documents begin with. Of the named columns, those with a "-" before them
// are hidden at first and those with a "=" can't be typed into.
DocumentLayout purchaseLayout(const QString& code, const QString& posts, const QString& columns);
// Header and footer of the two that move goods and money.
void addSettlementBoxes(DocumentLayout& layout, const QString& handler, const QString& word); // 付 or 收

class PurchaseForm : public GoodsForm {
protected:
    PurchaseForm(std::unique_ptr<PurchaseDocument> document, const DocumentLayout& layout, QWidget* parent);

    PurchaseDocument& purchase() { return static_cast<PurchaseDocument&>(document()); }
    void refresh() override;
    QStringList pickDrugs() override;
    bool assignPayment() override;
    void runCommand(int command) override;

    QMenu* addCopies();                  // of the document's sources
    void addUpstreamCopies(QMenu* menu); // and of what suppliers have sent
    void addImport();
    // A choice that the workstation keeps under this key, unless that is empty.
    QCheckBox* addChoice(const QString& text, const QString& name, const QString& key,
                         const std::function<void(bool)>& set);
    void addLastPriceChoice(const QString& name, const QString& key);
    QString chooseDocument(const QString& code, bool once, bool ofSupplier = true);
    void copy(const PurchaseDocument::Source& source);

private:
    void copyFromWholesaler();
    void copyFromNetwork();
};
