#pragma once
#include "documents/goods/goodsform.h"
#include "sales/saleasker.h"
#include "sales/salesdocument.h"

class QCheckBox;
class Sale;

QList<GridColumn> lineDrugColumns(); // what a line shows of its drug, ending with the unit
QStringList referenceColumns();      // of the documents that are offered for a copy
// What a line costs: with tax where the price tags have it.
QList<GridColumn> amountColumns();
// The columns of drugs that go to a customer or come back from him.
QList<GridColumn> salesColumns();
// "批发" or "零售", which only some users choose.
FieldBox saleTypeBox();
// What all their windows have in common.
DocumentLayout salesLayout();

// The window of a document with such lines.
class SalesForm : public GoodsForm {
protected:
    SalesForm(std::unique_ptr<SalesDocument> document, const DocumentLayout& layout, QWidget* parent);

    // Goods that go out are picked from the stock; returns do otherwise.
    QStringList pickDrugs() override;
    virtual void enterCodes(const Row& line); // of the packs, by the supervision's dialog

    void refresh() override;
    void showCurrentLine() override;
    void lineButton(const Row& line, const QString& field) override;
    void runCommand(int command) override;
    void completeReport(Report& report) override;
    Asker& asker() override { return asker_; }
    void closeEvent(QCloseEvent* event) override;

    // A choice that the workstation keeps.
    QCheckBox* addSwitch(const QString& text, const QString& name, const QString& key, bool preset);
    void keepChoices();
    QCheckBox* lastPrices() { return lastPrices_; }

private:
    SalesDocument& sales() { return static_cast<SalesDocument&>(document()); }
    void adaptColumns();
    void showConsumption();
    void usePrescription(Sale& sale);
    void signLowerPrices();
    void enterDoses();
    void readMemberCard();

    SaleWindowAsker asker_{this, sales()};
    QHash<QString, QCheckBox*> switches_; // by their keys
    QCheckBox* lastPrices_;
    QHash<QString, QString> footerTexts_;
    std::pair<bool, double> columnsFor_; // with storehouses, and so many doses
};
