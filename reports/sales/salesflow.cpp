// To whom a drug or one of its batches was sold, and how they can be reached.
#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "documents/goods/madefrom.h"
#include "reports/sales/salesreports.h"
#include "reports/sumsheet.h"

namespace {

// Loose pieces and kits have units of their own: they don't count among the drug's quantities.
void setApart(const Row& sold, const QString& drug) {
    // A row of the asked drug itself keeps SL and YTSL as sold and returned, and drops its name
    // and ZCSL. Codes are compared without regard to case, so a code typed in small letters still
    // finds its own rows.
    if (sold.text("YPBM").compare(drug, Qt::CaseInsensitive) == 0) {
        sold.set("YPMC", {});
        sold.set("ZCSL", {});
        return;
    }
    // What is still out with the buyer: 10 pieces sold and 3 returned leave 7. This has to be
    // worked out before SL and YTSL are emptied below, as it reads both.
    sold.set("ZCSL", sold.number("SL") - sold.number("YTSL"));
    sold.set("SL", {});
    sold.set("YTSL", {});
}

// Sales and returns are read by one statement in two halves. Both use the same condition, so its
// values are bound twice. A return has null for SL and gives its quantity as YTSL. Each row found
// is then changed in place by setApart.
Dataset buyers(const ReportRequest& asked) {
    const QString drug = asked.value("YPBM");
    // The entry "全部" arrives as a value like any other, so it is told apart here from a real batch
    // number.
    const bool isOneBatch = asked.isLimited("SCPH") && asked.value("SCPH") != "全部";
    Condition own{"M.YPBM = ?", {drug}};
    if (isOneBatch)
        own += sameAs(asked, "SCPH", "M.SCPH");
    // The batch limits both ways of being sold: the drug's own lines by M.SCPH, and lines of
    // things made from it through madeFrom, which gets the batch or nullopt for any batch.
    const Condition made =
        madeFrom("M", drug, isOneBatch ? std::optional(asked.value("SCPH")) : std::nullopt);
    Condition where = auditedIn(asked);
    // The codes wanted are the drug and those made from it. The values must stay in the order of
    // their marks in the text: the audited period, this list, the drug's own condition, then that
    // of the things made from it.
    const QVariantList drugs = QVariantList{drug} + drugsMadeFrom(drug);
    where += Condition{"M.YPBM in " + marksFor(drugs.size()), drugs};
    where += Condition{own.sql + " or " + made.sql, own.values + made.values};
    // Builds the select for one kind of document. A union matches columns by position, so the
    // figures passed in must have the same number and order for both kinds: SL, YTSL, DJ, JE,
    // XSCB, XSML.
    const auto rows = [&](const QString& kind, const QString& figures) {
        QString buyer;
        // Each field starts with a two-character table prefix. Cutting it off turns W.DZ into the
        // result's name DZ and the document's column LXDZ.
        for (const QString field : {"Z.DWBM", "Z.DWMC", "W.DZ", "W.DH", "W.SJ"}) {
            // A patient, or who buys on somebody else's card, has left his own.
            const QString name = field.mid(2), left = "LX" + name;
            // The catalogue is asked first, because naming a column that the document's table
            // lacks would make the statement fail. Where the column exists, a filled value wins,
            // and a null or blank one falls back to the partner's.
            const bool isLeft = Catalogue::instance().column(kind + "_ZB", left);
            buyer += ofSeenPartner(kind + "_ZB",
                                   isLeft ? "coalesce(nullif(Z." + left + ", ''), " + field + ")" : field) +
                     " as " + name + ", ";
        }
        return "select Z.ID as ID, date(Z.RQ) as RQ, " + buyer +
               "M.SCPH, M.YXQZ, M.YPBM, M.YPMC, M.SL as ZCSL, " + figures + ", Z.BMMC from " + linesOf(kind) +
               " join BM_WLDW W on W.BM = Z.DWBM where " + where.sql;
    };
    // What came back stands with its sale; a return that names none has a row of its own.
    Dataset found = FormDM->MainConnection->selectMany(
        rows("XSD", "M.SL, M.YTSL, M.DJ, M.JE, M.XSCB, M.XSML") + " union all " +
            rows("XTD", "null, M.SL, null, null, null, null") +
            " and coalesce(M.LYID, '') = '' order by RQ desc, ID desc",
        where.values + where.values, "XSD_MX");
    for (int i = 0; i < found.count(); ++i)
        setApart(found.at(i), drug);
    return found;
}

// Gathers the batch numbers under which the drug occurs in three tables. The union drops
// duplicates, so a batch found in more than one of them is offered once. It runs when the report
// opens and again whenever the drug changes.
void offerSoldBatches(ReportForm& form) {
    const QString drug = form.request().value("YPBM");
    const Dataset sold = FormDM->MainConnection->select(
        "select SCPH from XSD_MX where YPBM = ? and SCPH <> '' union "
        "select SCPH from CLD_ZB where YPBM = ? and SCPH <> '' and SH = 'T' union "
        "select M.SCPH from " +
            linesOf("ASS") + " where M.YPBM = ? and M.SCPH <> '' and Z.SH = 'T' order by SCPH",
        {drug, drug, drug});
    QStringList batches;
    for (int i = 0; i < sold.count(); ++i)
        batches << sold.at(i).text("SCPH");
    form.offer("SCPH", choicesOf(batches));
}

} // namespace

ReportDefinition salesFlow() {
    ReportList drugs = drugList();
    // The caption is set by position, so this relies on the order of the columns that drugList
    // returns.
    drugs.columns[4].caption = "生产厂家(产地)";
    drugs.searchesAtOnce = true;
    ReportFilter batch = typedFilter("SCPH", "生产批号：");
    batch.box.name = "ComboBox2";
    return {.name = "TFormXS106",
            .caption = "药品销售流向表",
            .period = "今年",
            .filters = {{batch}},
            .needs = "YPBM",
            .lists = {drugs},
            .changed =
                [](ReportForm& form, const QString& field) {
                    // The batches on offer hang on the drug alone. When it changes, the list is
                    // renewed first and then the chosen batch is cleared, as it belonged to the
                    // former drug.
                    if (field != "YPBM")
                        return;
                    offerSoldBatches(form);
                    form.ask("SCPH", {});
                },
            .opened = offerSoldBatches,
            .columns = {{.field = "RQ", .caption = "单据日期", .width = 95},
                        {.field = "ID", .caption = "单据号码", .width = 140},
                        {.field = "DWBM", .caption = "客户编码", .width = 75},
                        {.field = "DWMC", .caption = "客户名称", .width = 130},
                        {.field = "DZ", .caption = "地址", .width = 170},
                        {.field = "DH", .caption = "电话", .width = 110},
                        {.field = "SJ", .caption = "手机", .width = 100},
                        {.field = "SCPH", .caption = "生产批号"},
                        {.field = "YXQZ", .caption = "有效期至"},
                        quantityColumn("SL", "数量"),
                        quantityColumn("YTSL", "已退回"),
                        {.field = "YPMC", .caption = "拆零、组装品", .width = 130},
                        quantityColumn("ZCSL", "其未退回"),
                        {.field = "DJ", .caption = "单价", .width = 80},
                        amountColumn("JE", "金额"),
                        amountColumn("XSCB", "销售成本"),
                        amountColumn("XSML", "销售毛利"),
                        {.field = "BMMC", .caption = "部门"}},
            .rows = buyers,
            .sortable = true,
            .landscape = true,
            .titleAlign = titleCentred};
}
