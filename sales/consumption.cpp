/*
 * Puts together what a customer has bought, which points he earned and what he paid in and spent
 * from his card. documentsOf() reads the audited documents of four kinds into one list;
 * consumptionOf() adds them up, appends a totals row and writes the summary texts, each split into
 * the time before this year and this year. The dialog shows the texts and the list, and below them
 * the lines of the current sale or return.
 */
#include "sales/consumption.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/busy.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/gridlayout.h"
#include "masterdata/dialogs.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLabel>

namespace {

// These are values of the LX column: showLines() recognises by them which table holds the lines,
// and the colouring which row is the total.
const QString sale = "销售出库单", salesReturn = "销售退货单", total = "合  计";

// What passers-by bought is the turnover of a shop.
QString ofOwnShops(const QString& customer) {
    const int kind =
        FormDM->MainConnection->value("select DWLX from BM_WLDW where BM = ?", {customer}).toInt();
    // Kind 4 is held to the user's departments. For other kinds, and for a code that isn't found
    // and so gives 0, the documents count whatever their department.
    return kind == 4 ? DeptRightCondition("BMBM", "and") : QString();
}

Dataset documentsOf(const QString& customer) {
    // The places stand for the sort number, the kind, the eight amounts and the table. Each part
    // has one question mark, for the customer.
    const QString rows = "%1 as SORT, RQ, '%2' as LX, ID, %3, BMMC, JBRMC, BZ "
                         "from %4 where DWBM = ? and SH = 'T'" +
                         ofOwnShops(customer);
    // The first part names the columns of the union, and its cast gives the empty CZJE a numeric
    // type. Later parts must keep the order of the eight amounts. CZJE in a slip is what was paid
    // from the card and becomes CARD_XF; the result's CZJE is the HJ of a top-up. Returns are
    // negated, so that plain sums come out net.
    const QStringList parts = {
        rows.arg("2", sale,
                 "ZSL, YJS, EJS, WJS, BCJF, DXJF, cast(null as decimal(16,4)) as CZJE, CZJE as CARD_XF",
                 "XSD_ZB"),
        rows.arg("3", salesReturn, "-ZSL, -YJS, -EJS, -WJS, -BCJF, -DXJF, null, -CZJE", "XTD_ZB"),
        rows.arg("1", "会员充值单", "null, null, null, null, null, null, HJ, null", "CZD_ZB"),
        rows.arg("4", "兑现积分单", "null, null, null, null, null, DXJF, null, null", "DFD_ZB")};
    // The customer is repeated once for each part, so the values keep up with the question marks
    // if a part is added. At the same RQ the sort number puts a top-up before a sale, then the
    // return, then the redeemed points.
    return FormDM->MainConnection->selectMany("select * from (select " + parts.join(" union all select ") +
                                                  ") D order by RQ, SORT, ID",
                                              QVariantList(parts.size(), customer), "XSD_ZB");
}

// At least ten characters wide, so that figures in lines below each other have the same length:
// 12.5 becomes "12.50" with five blanks before it.
QString amount(double value) {
    return QString::asprintf("%10.2f", value);
}

// The total is put together from its two parts: 220 before and 30 since give 250.00, followed by
// both in brackets.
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
        // One label for each group: purchases with one line, points and stored value with three
        // each.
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
        // Called once by hand for the row that is current at the start; later the grid calls it
        // through moved.
        showLines();
        documents_->setFocus();
    }

private:
    // Also sets documents_, which the constructor uses afterwards for the focus.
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
        // Red marks documents that aren't settled in full, returns with a negative rest included.
        // The totals row is left out, though its WJS may differ from zero too.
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
        // Before the kind is looked at, so that top-ups, redeemed points and the totals row leave
        // the lower grid empty instead of showing the lines of the document before.
        lines_.close();
        const RowView document = record_.documents.current();
        const QString kind = document.text("LX");
        if (kind == sale || kind == salesReturn)
            lines_ = FormDM->MainConnection->select(
                QString("select * from %1 where ID = ? order by XH").arg(kind == sale ? "XSD_MX" : "XTD_MX"),
                {document.text("ID")}, "XSD_MX");
    }

    // The grids hold the addresses of record_.documents and lines_, so both must live as long as
    // the dialog; new lines are assigned to the same object.
    Consumption record_;
    Dataset lines_;
    DataGrid* documents_;
};

} // namespace

Consumption consumptionOf(const QString& customer) {
    Consumption record{.documents = documentsOf(customer)};
    Dataset& documents = record.documents;
    // The year is that of the business date, which may differ from the computer's clock.
    const QDate newYear(FormDM->BusinessDate.year(), 1, 1);
    Dataset thisYear = documents;
    thisYear.setFilter([&](const RowView& document) { return document.date("RQ") >= newYear; });
    QHash<QString, double> sums, since;
    // Each field is summed over all documents and over those of this year. ZSL isn't among them,
    // so the totals row has no quantity.
    for (const char* field : {"YJS", "EJS", "WJS", "BCJF", "DXJF", "CZJE", "CARD_XF"}) {
        sums[field] = documents.sum(field);
        since[field] = thisYear.sum(field);
    }
    // After the summing, or the totals would be counted again as a document.
    const Row totals = documents.append();
    totals.set("LX", total);
    // Has to run before line() is used: its lookups can add an entry without a field name to sums,
    // and this loop would then try to set it.
    for (auto [field, sum] : sums.asKeyValueRange())
        totals.set(field, sum);
    // Back from the totals row to the oldest document. If the customer has none, the totals row is
    // the first one, so there is a row in any case.
    documents.setCurrent(documents.at(0));

    // Opening balances of several kinds, told apart by KXLX. line() sets the filter anew for the
    // kind it needs.
    Dataset opening = FormDM->MainConnection->select(
        "select M.KXLX, M.YJS, M.EJS, M.WJS from QCWLD_MX M join QCWLD_ZB Z on Z.ID = M.ID "
        "where M.DWBM = ? and Z.SH = 'T'",
        {customer}, "QCWLD_MX");
    // A member's own record also knows what he has brought along from another program.
    const Dataset members = FormDM->MainConnection->select(
        "select LJXF, LJJF, DXJF, SYJF, CARD_CZ, CARD_XF, CARD_YE from BM_WLDW where BM = ? and DWLX = 3",
        {customer}, "BM_WLDW");
    // For a member the overall figure comes from his own record, for others from opening balance
    // plus documents. The part before this year is what remains after taking off this year's. With
    // an opening 50, 200 moved in all and 30 of that this year, the others get 250 = 220 + 30; a
    // member whose record says 400 gets 400 = 370 + 30.
    const auto line = [&](const QString& caption, const char* total, const QString& kind, const char* field,
                          const char* moved, const char* taken = "") {
        opening.setFilter([&](const RowView& row) { return row.text("KXLX") == kind; });
        // When nothing is taken off, the hash has no such field and yields 0.
        const double now = since[moved] - since[taken],
                     all = members.isEmpty() ? opening.sum(field) + sums[moved] - sums[taken]
                                             : members.at(0).number(total);
        return summary(caption, all - now, now);
    };
    record.bought = line("累计消费：", "LJXF", "累计消费", "WJS", "YJS");
    // The first two lines count points earned and redeemed, the third earned less redeemed. Its
    // opening value is WJS, the rest that was still open.
    record.points = {line("累计积分：", "LJJF", "会员积分", "YJS", "BCJF"),
                     line("兑现积分：", "DXJF", "会员积分", "EJS", "DXJF"),
                     line("剩余积分：", "SYJF", "会员积分", "WJS", "BCJF", "DXJF")};
    // Built like the points: paid in, spent, and the balance as paid in less spent.
    record.storedValue = {line("累计充值：", "CARD_CZ", "会员充值", "YJS", "CZJE"),
                          line("累计消费：", "CARD_XF", "会员充值", "EJS", "CARD_XF"),
                          line("当前余额：", "CARD_YE", "会员充值", "WJS", "CZJE", "CARD_XF")};
    return record;
}

// The wait cursor covers the constructor, which runs the queries. The normal one is set over it
// while the dialog is open, and both end with this function.
void ShowConsumption(QWidget* owner, const QString& customer) {
    const WaitCursor wait;
    TFormCX_XFJL dialog(owner, customer);
    const NormalCursor arrow;
    runDialog(dialog);
}
