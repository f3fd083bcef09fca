#pragma once
#include "documents/goods/goodsform.h"
#include "purchase/purchasedocument.h"

class QCheckBox;
class QMenu;

// What all layouts of purchase documents have; `posts` are those of its handlers.
DocumentLayout purchaseLayout(const QString& kind, const QString& posts);
// The drug, these fields, prices and amounts, those fields. One that begins with "-" is hidden at first.
QList<GridColumn> purchaseColumns(const QString& beforePrices, const QString& behindPrices);
FieldBox termBox(const QString& field, const QString& caption);
QList<QList<FieldBox>> settlementBoxes(const QString& due, const QString& paidNow);

// The window of a purchase document, with the menu of what it can copy.
class PurchaseForm : public GoodsForm {
public:
    PurchaseForm(std::unique_ptr<PurchaseDocument> document, const DocumentLayout& layout, QWidget* parent);

protected:
    void refresh() override;
    QStringList pickDrugs() override;
    void runCommand(int command) override;

    PurchaseDocument& purchase() { return static_cast<PurchaseDocument&>(document()); }
    QMenu* addMenu(const QString& name, const QString& icon, const QString& text);
    // An item that adds lines, for which the department must be known.
    QAction* addSource(QMenu* menu, const QString& name, const QString& text,
                       const std::function<void()>& run);
    void addUpstreamSources();
    void addImport();
    // Check boxes that price the lines anew. Without a key the workstation doesn't remember them.
    QCheckBox* addPriceChoice(const QString& text, const QString& name, const QString& key, bool& choice);
    void addLastPricesChoice(const QString& name, const QString& key);

private:
    void copyFrom(const CopySource& source);

    QMenu* references_ = nullptr;
};
