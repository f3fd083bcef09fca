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

private:
    StorehouseDocument& ours() { return static_cast<StorehouseDocument&>(document()); }
};

FieldBox storehouseBox(const QString& caption = "仓库：", const QString& field = "CKBM");
FieldBox shownBox(const QString& field, const QString& caption);
QList<GridColumn> shownColumns(const QStringList& fields);
GridColumn typedColumn(const QString& field);
GridColumn pickedColumn(const QString& field); // typed, or picked by its button
