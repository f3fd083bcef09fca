#pragma once
#include "documents/goods/goodsform.h"
#include "stock/storehousedocument.h"

// The window of such a document: its pickers offer what lies in the storehouse.
class StorehouseForm : public GoodsForm {
public:
    StorehouseForm(std::unique_ptr<StorehouseDocument> document, const DocumentLayout& layout,
                   QWidget* parent)
        : GoodsForm(std::move(document), layout, parent) {}

protected:
    QStringList pickDrugs() override;
    void lineButton(const Row& line, const QString& field) override;
    Asker& asker() override { return asker_; }
    virtual bool seesStock() { return true; } // at the counter customers look on

private:
    // Shows drugs with their price and what the storehouse has of them.
    struct StockAsker : WindowAsker {
        using WindowAsker::WindowAsker;
        RowView pickDrug(const Dataset& found) override;
    };

    QString shownPrice(); // "" when the cost counts
    StorehouseDocument& ours() { return static_cast<StorehouseDocument&>(document()); }

    StockAsker asker_{this};
};

FieldBox storehouseBox(const QString& caption = "仓库：", const QString& field = "CKBM");
FieldBox shownBox(const QString& field, const QString& caption);
QList<GridColumn> shownColumns(const QStringList& fields);
GridColumn typedColumn(const QString& field);
GridColumn pickedColumn(const QString& field); // typed, or picked by its button
