#include "sales/consumption.h"

#include "core/rules/context.h"
#include "core/ui/busy.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/gridlayout.h"
#include "masterdata/dialogs.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLabel>

namespace {

const QString sale = "销售出库单", salesReturn = "销售退货单", total = "合  计";

// Balances that were carried over to this year stand for the documents before them.
QDate firstDay() {
    const QDate newYear(FormDM->BusinessDate.year(), 1, 1);
    const QVariant carriedOver =
        FormDM->MainConnection->value("select 1 from QCWLD_ZB where SH = 'T' and RQ >= ? and RQ < ? limit 1",
                                      {newYear, newYear.addYears(1)});
    return carriedOver.isValid() ? newYear : QDate(1899, 1, 1);
}

Dataset documentsOf(const QString& customer, const QDate& from) {
    const QString rows = "%1 as SORT, RQ, '%2' as LX, ID, %3, BMMC, JBRMC, BZ "
                         "from %4 where DWBM = ? and RQ >= ? and SH = 'T'";
    const QStringList parts = {
        rows.arg("2", sale,
                 "ZSL, YJS, EJS, WJS, BCJF, DXJF, cast(null as decimal(16,4)) as CZJE, CZJE as CARD_XF",
                 "XSD_ZB"),
        rows.arg("3", salesReturn, "-ZSL, -YJS, -EJS, -WJS, -BCJF, -DXJF, null, -CZJE", "XTD_ZB"),
        rows.arg("1", "会员充值单", "null, null, null, null, null, null, HJ, null", "CZD_ZB"),
        rows.arg("4", "兑现积分单", "null, null, null, null, null, DXJF, null, null", "DFD_ZB")};
    QVariantList values;
    for (int i = 0; i < parts.size(); ++i)
        values << customer << from;
    return FormDM->MainConnection->selectMany("select * from (select " + parts.join(" union all select ") +
                                                  ") D order by RQ, SORT, ID",
                                              values, "XSD_ZB");
}

QString amount(double value) {
    return QString::asprintf("%10.2f", value);
}

QString summary(const QString& caption, double before, double since) {
    return caption + amount(before + since) + "  (上年结转" + amount(before) + " + 本年发生" + amount(since) +
           ")";
}

class TFormCX_XFJL : public QDialog {
public:
    TFormCX_XFJL(QWidget* owner, const QString& customer)
        : QDialog(owner), record_(consumptionOf(customer)), lines_(Dataset::ofTable("XSD_MX")) {
        setObjectName("TFormCX_XFJL");
        setWindowTitle("客户消费记录");
        auto* summaries = new QHBoxLayout;
        for (const QStringList& texts : {QStringList{record_.bought}, record_.points, record_.storedValue}) {
            auto* label = new QLabel(texts.join('\n'));
            label->setTextInteractionFlags(Qt::TextSelectableByMouse);
            label->setAlignment(Qt::AlignTop);
            summaries->addWidget(label);
            summaries->addStretch();
        }
        auto* column = new QVBoxLayout(this);
        column->addLayout(summaries);
        column->addWidget(buildDocuments(), 3);
        column->addWidget(buildLines(), 2);
        resize(sizeHint().width(), 620);
        showLines();
        documents_->setFocus();
    }

private:
    QWidget* buildDocuments() {
        documents_ = new DataGrid(&record_.documents,
                                  {{.field = "RQ", .caption = "单据日期"},
                                   {.field = "LX", .caption = "单据类型", .width = 90},
                                   {.field = "ID", .caption = "单据编号", .width = 130},
                                   {.field = "ZSL", .caption = "消费情况|总数量", .width = 62},
                                   {.field = "YJS", .caption = "消费情况|应结算", .width = 74},
                                   {.field = "EJS", .caption = "消费情况|已结算", .width = 74},
                                   {.field = "WJS", .caption = "消费情况|未结算", .width = 74},
                                   {.field = "BCJF", .caption = "积分情况|本次积分", .width = 70},
                                   {.field = "DXJF", .caption = "积分情况|兑现积分", .width = 70},
                                   {.field = "CZJE", .caption = "充值情况|充值金额", .width = 70},
                                   {.field = "CARD_XF", .caption = "充值情况|消费金额", .width = 70},
                                   {.field = "BMMC", .caption = "部门", .width = 90},
                                   {.field = "JBRMC", .caption = "经办人", .width = 60},
                                   {.field = "BZ", .caption = "备注", .width = 80}});
        documents_->setObjectName("DBGridEh1");
        documents_->setSortable(false); // the totals are its last row
        documents_->textColour = [](const RowView& row, const QString&) {
            return row.number("WJS") != 0 && row.text("LX") != total ? QColor(Qt::red) : QColor();
        };
        documents_->moved = [this] { showLines(); };
        return documents_;
    }

    QWidget* buildLines() {
        auto* lines = new DataGrid(&lines_, {{.field = "XH"},
                                             {.field = "YPBM"},
                                             {.field = "YPMC"},
                                             {.field = "YPGG"},
                                             {.field = "JXMC"},
                                             {.field = "SCCJ"},
                                             {.field = "SCPH"},
                                             {.field = "YXQZ"},
                                             {.field = "JLDW"},
                                             {.field = "SL", .caption = "数量"},
                                             {.field = "YJ"},
                                             {.field = "ZK"},
                                             {.field = "DJ"},
                                             {.field = "JE"},
                                             {.field = "SE"},
                                             {.field = "HJ"}});
        lines->setObjectName("DBGridEh2");
        return lines;
    }

    void showLines() {
        lines_.close();
        const RowView document = record_.documents.current();
        const QString kind = document.text("LX");
        if (kind == sale || kind == salesReturn)
            lines_ = FormDM->MainConnection->select(
                QString("select * from %1 where ID = ? order by XH").arg(kind == sale ? "XSD_MX" : "XTD_MX"),
                {document.text("ID")}, "XSD_MX");
    }

    Consumption record_;
    Dataset lines_;
    DataGrid* documents_;
};

} // namespace

Consumption consumptionOf(const QString& customer) {
    const QDate from = firstDay();
    Consumption record{.documents = documentsOf(customer, from)};
    Dataset& documents = record.documents;
    QHash<QString, double> sums;
    for (const char* field : {"YJS", "EJS", "WJS", "BCJF", "DXJF", "CZJE", "CARD_XF"})
        sums[field] = documents.sum(field);
    const Row totals = documents.append();
    totals.set("LX", total);
    for (auto [field, sum] : sums.asKeyValueRange())
        totals.set(field, sum);
    documents.setCurrent(documents.at(0));

    const Dataset opening = FormDM->MainConnection->select(
        "select M.KXLX, M.YJS, M.EJS, M.WJS from QCWLD_MX M join QCWLD_ZB Z on Z.ID = M.ID "
        "where M.DWBM = ? and Z.SH = 'T' and Z.RQ >= ? order by Z.RQ, Z.ID, M.XH",
        {customer, from}, "QCWLD_MX");
    const auto before = [&opening](const QString& kind, const char* field) {
        const RowView row = opening.find({{"KXLX", kind}});
        return row ? row.number(field) : 0;
    };
    record.bought = summary("累计消费：", before("累计消费", "WJS"), sums["YJS"]);
    record.points = {summary("累计积分：", before("会员积分", "YJS"), sums["BCJF"]),
                     summary("兑现积分：", before("会员积分", "EJS"), sums["DXJF"]),
                     summary("剩余积分：", before("会员积分", "WJS"), sums["BCJF"] - sums["DXJF"])};
    record.storedValue = {summary("累计充值：", before("会员充值", "YJS"), sums["CZJE"]),
                          summary("累计消费：", before("会员充值", "EJS"), sums["CARD_XF"]),
                          summary("当前余额：", before("会员充值", "WJS"), sums["CZJE"] - sums["CARD_XF"])};
    return record;
}

void ShowConsumption(QWidget* owner, const QString& customer) {
    const WaitCursor wait;
    TFormCX_XFJL dialog(owner, customer);
    const NormalCursor arrow;
    runDialog(dialog);
}
