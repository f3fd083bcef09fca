/*
 * Keeps the documents derived from a goods receipt in step with its audit. An audit writes header
 * and lines of a wanted kind, unless the receipt has a source of that kind already, and claims the
 * result as a source. An unaudit deletes what was made and takes it off the sources again. Both
 * directions find these documents by the receipt's number in ID_RKD, so that column must stay
 * filled.
 */
#include "purchase/generated.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/numbering.h"
#include "documents/lockedrows.h"
#include "documents/received.h"
#include "documents/sources.h"

namespace {

const QStringList kinds = {"DHD", "SHD", "YSD"};

// Their presets would be findings.
void clear(const Row& row, std::initializer_list<const char*> fields) {
    // The kinds differ in their columns, so a field that this one lacks is passed over.
    for (const char* field : fields)
        if (row.has(field))
            row.set(field, QVariant());
}

QString generate(Transaction& transaction, const QString& kind, const RowView& receipt,
                 const Dataset& received) {
    const bool isOrder = kind == "DHD";
    Dataset headers = Dataset::ofTable(kind + "_ZB"), lines = Dataset::ofTable(kind + "_MX");
    const Row header = headers.append();
    header.copyFrom(receipt,
                    {"RQ", "DWBM", "DWMC", "BMBM", "BMMC", "ZSL", "ZJS", "ZSS", "ZJE", "ZSE", "ZHJ"});
    clear(header, {"SHTX_JL", "YSGJ_JL", "DHYP_JL"});
    header.set("ID", ClaimDocumentNumber(transaction, kind, receipt.text("ID")));
    header.set("ID_RKD", receipt.value("ID"));
    header.set("ZDR", FormDM->UserName);
    header.set("BZ", "由采购入库单(" + receipt.text("ID") + ")生成");
    if (isOrder) { // who took the goods in, and who accepts them, name themselves
        header.set("JBRBM", FormDM->UserCode);
        header.set("JBRMC", FormDM->UserName);
        header.set("SH", "T");
        header.set("SHR", FormDM->UserName);
        header.set("JHRQ", receipt.date("RQ"));
        // The order is dated back by the configured days, while JHRQ stays on the receipt's day: a
        // receipt of the 10th with 3 days gives an order of the 7th, due on the 10th.
        header.set("RQ", receipt.date("RQ").addDays(-FormDM->Options().integer("GenerateDHD_Days")));
    }
    for (int i = 0; i < received.count(); ++i) {
        const Row line = lines.append();
        line.copyFrom(received.at(i));
        clear(line, {"BZ", "CY_WG", "CY_BZ", "CY_BQ", "CY_SMS", "CY_HGZ", "JYBGS", "YSJL"});
        // The copy has brought the receipt's own ID along; the line must name its new header
        // instead.
        line.set("ID", header.value("ID"));
        if (isOrder) {
            // An order names no batch, and this one has nothing left to deliver: YDSL takes the
            // received quantity, and WDSL starts at 0.
            line.set("SCPH", "");
            line.set("YDSL", line.value("SL"));
            line.set("WDSL", 0);
        } else if (line.has("DHRQ")) {
            line.set("DHRQ", receipt.date("RQ"));
        }
    }
    headers.apply(transaction);
    lines.apply(transaction);
    return header.text("ID");
}

} // namespace

static void drop(Database& database, const QString& kind, const RowView& made) {
    // Both refusals come before the first delete, so a refused document is still whole.
    if (made.has("PZH") && !made.isEmpty("PZH"))
        throw CheckFailure("该单生成的采购订货单(" + made.text("ID") + ")已记帐，不能取消审核！");
    if (const QString user = userOf(database, kind, made.text("ID"), made.text("ID_RKD")); !user.isEmpty())
        throw Failure("该单生成的采购订货单(" + made.text("ID") + ")已被" + user + "引用，不能取消审核！");
    for (const char* part : {"_MX", "_ZB", "_JS"})
        if (Catalogue::instance().table(kind + part))
            database.execute("delete from " + kind + part + " where ID = ?", {made.text("ID")});
    forgetReception(database, kind + "_ZB", made.text("ID"));
}

void bookGeneratedDocuments(const Booking& booking, const RowView& receipt, const Dataset& lines,
                            Dataset& sources) {
    for (const QString& kind : kinds) {
        const bool isWanted = FormDM->Options().flag("Generate" + kind);
        // The option matters to the audit alone. An unaudit must also find what was made before
        // the option was switched off.
        if (booking.isAudit() && (!isWanted || !sourcesBehind(booking.database(), sources, kind).isEmpty()))
            continue;
        Dataset made;
        made.open(booking.database(), kind + "_ZB", "ID_RKD = ?" + booking.database().forUpdate(),
                  {receipt.text("ID")});
        if (booking.isAudit() && made.isEmpty())
            claimMade(booking.transaction, sources, "RKD", receipt.text("ID"), kind,
                      generate(booking.transaction, kind, receipt, lines));
        // The order is written with SH already set, so SH can't show whether anybody has worked on
        // it, and drop has to decide. The other kinds stay once SH is set, and so does their entry
        // among the sources.
        for (int i = 0; i < made.count() && !booking.isAudit(); ++i)
            if (kind == "DHD" || !made.at(i).flag("SH")) {
                drop(booking.database(), kind, made.at(i));
                sources.remove(sources.find({{"LYLX", kind}, {"LYID", made.at(i).value("ID")}}));
            }
    }
}

void forgetDeleted(Database& database, const Dataset& lines, Dataset& sources) {
    // Goes backwards because a removal shifts the rows behind it. An entry is removed only if its
    // kind can be generated, no line rests on it and its header is gone.
    for (int i = sources.count() - 1; i >= 0; --i)
        if (const Row source = sources.at(i);
            kinds.contains(source.text("LYLX")) && !restOn(database, lines, source) &&
            keyedRows(database, source.text("LYLX") + "_ZB", {{source.value("LYID")}}).isEmpty())
            sources.remove(source);
}
