#include "purchase/generated.h"

#include "core/rules/context.h"
#include "core/rules/numbering.h"
#include "documents/document.h"

namespace {

void removeGenerated(Database& database, const QString& kind, const QString& receipt) {
    const bool isOrder = kind == "DHD";
    const Dataset found = database.select(
        "select * from " + kind + "_ZB where ID_RKD = ?" + database.forUpdate(), {receipt}, kind + "_ZB");
    for (int i = 0; i < found.count(); ++i) {
        const RowView made = found.at(i);
        const QString number = made.text("ID");
        if (!isOrder && made.flag("SH"))
            continue;
        if (isOrder && !made.isEmpty("PZH"))
            throw Failure("该单生成的采购订货单(" + number + ")已记帐，不能取消审核！");
        if (isOrder &&
            database.value("select 1 from RKD_ZB where ID_DHD = ? and ID <> ?", {number, receipt}).isValid())
            throw Failure("该单生成的采购订货单(" + number + ")已被其它采购入库单引用，不能取消审核！");
        if (isOrder && made.number("YJS") != 0) // somebody has made it an order of his own
            continue;
        for (const QString& table : isOrder ? QStringList{"_JS", "_MX", "_ZB"} : QStringList{"_MX", "_ZB"})
            database.execute("delete from " + kind + table + " where ID = ?", {number});
    }
}

void clear(const Row& row, const QStringList& fields) {
    for (const QString& field : fields)
        if (row.has(field))
            row.set(field, "");
}

void fillHeader(const Row& header, const RowView& receipt) {
    header.copyFrom(receipt,
                    {"RQ", "DWBM", "DWMC", "BMBM", "BMMC", "ZSL", "ZJS", "ZSS", "ZJE", "ZSE", "ZHJ"});
    header.set("ID_RKD", receipt.text("ID"));
    header.set("YY", "T"); // or the same goods would be offered for a second receipt
    header.set("ZDR", FormDM->UserName);
    header.set("JBRBM", FormDM->UserCode);
    header.set("JBRMC", FormDM->UserName);
    header.set("BZ", "由采购入库单(" + receipt.text("ID") + ")生成");
    clear(header, {"SHTX_JL", "YSGJ_JL", "DHYP_JL"});
    if (!header.has("JHRQ"))
        return;
    header.set("JHRQ", receipt.date("RQ"));
    header.set("RQ", receipt.date("RQ").addDays(-FormDM->DefaultIni.integer("GSP", "GenerateDHD_Days", 0)));
    header.set("SH", "T");
    header.set("SHR", FormDM->UserName);
}

void generate(Transaction& transaction, const QString& kind, const RowView& receipt, const Dataset& from) {
    const auto exists = [&](const QString& column) {
        return transaction.database()
            .value("select 1 from " + kind + "_ZB where " + column + " = ?", {receipt.text("ID")})
            .isValid();
    };
    if (exists("ID_RKD"))
        return;
    const QString number = exists("ID") ? NextDocumentNumber(kind) : receipt.text("ID");
    Dataset header = Dataset::ofTable(kind + "_ZB"), lines = Dataset::ofTable(kind + "_MX");
    fillHeader(header.append(), receipt);
    header.at(0).set("ID", number);
    for (int i = 0; i < from.count(); ++i) {
        const Row line = lines.append();
        line.copyFrom(from.at(i));
        line.set("ID", number);
        clear(line, {"BZ", "CY_WG", "CY_BZ", "CY_BQ", "CY_SMS", "CY_HGZ", "JYBGS", "YSJL"});
        if (line.has("HGSL")) {
            line.set("HGSL", line.value("SL"));
            line.set("DHRQ", receipt.date("RQ"));
        }
    }
    header.apply(transaction);
    lines.apply(transaction);
    SaveDocumentNumber(transaction, kind, number);
}

} // namespace

void bookGeneratedDocuments(const Booking& booking, const RowView& receipt, const Dataset& lines) {
    for (const QString& kind : QStringList{"DHD", "SHD", "YSD"})
        if (!booking.isAudit())
            removeGenerated(booking.database(), kind, receipt.text("ID"));
        else if (FormDM->DefaultIni.flag("GSP", "Generate" + kind, false))
            generate(booking.transaction, kind, receipt, lines);
}
