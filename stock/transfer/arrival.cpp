/*
 * Books what a transfer brings to its target and keeps the two steps in its header, receipt (QR)
 * and acceptance (YS). takeArrivalStep() locks the stored transfer, checks that the step still
 * fits and, for an acceptance, has the lines turned into stock moves, posted, and followed by
 * their codes. takeOverAcceptance() reaches the same booking from a copy of the transfer. A
 * receipt moves no stock; it has to come before the acceptance and can be taken back only once the
 * acceptance has been.
 */
#include "stock/transfer/arrival.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "documents/document.h"
#include "documents/goods/packs.h"
#include "documents/lockedrows.h"
#include "documents/received.h"
#include "masterdata/lookup/places.h"

// Their addresses count: takeArrivalStep() and the window compare pointers with these objects, so
// a copy of acceptanceStep would set the flag without booking stock.
const ArrivalStep receiptStep{"QR", "收货"}, acceptanceStep{"YS", "验收"};

QString ArrivalStep::rightRefusal(bool confirm) const {
    return otherRefusal(confirm ? "DRQR" : "DRQX");
}

Shelves shelvesOf(Database& database, const Dataset& lines, const QString& target,
                  const QString& storehouse) {
    QList<QVariantList> drugs, places;
    for (int i = 0; i < lines.count(); ++i) {
        drugs << QVariantList{lines.at(i).value("YPBM")};
        places << QVariantList{target, storehouse, lines.at(i).value("YPBM")};
    }
    Shelves shelves;
    const Dataset known = keyedRows(database, "BM_YP", drugs), own = keyedRows(database, "YP_HWBH", places);
    for (int i = 0; i < known.count(); ++i)
        shelves[keyText({known.at(i).text("BM")})] = known.at(i).text("HWBH");
    // The drug's general shelf went in first, so that one kept for this department and storehouse
    // replaces it; an empty one doesn't.
    for (int i = 0; i < own.count(); ++i)
        if (!own.at(i).isEmpty("HWBH"))
            shelves[keyText({own.at(i).text("YPBM")})] = own.at(i).text("HWBH");
    return shelves;
}

StockMove arrivalOf(const RowView& header, const RowView& line, const QString& from, const QString& to,
                    const Shelves& shelves) {
    StockMove move{to, header.text("DRCKBM"), header.text("DRCKMC"), line.text("YPBM"), line.text("SCPH")};
    move.onHand = move.available = line.number("SL");
    // The target takes the goods in at the amount of the line, while the source gives them out at
    // DBCB: 10 pieces that cost 2 and go at 2.5 leave as 20 and arrive as 25.
    move.value = line.number("JE");
    move.isDelivery = true;
    move.shelf = shelves.value(keyText({line.text("YPBM")}));
    move.origin = from;
    move.details.emplaceBack("RKRQ", header.value("RQ"));
    for (const char* field : {"SCRQ", "YXQX", "YXQZ", "DWBM", "DWMC"})
        move.details.emplaceBack(field, line.value(field));
    move.refusal = "后，调入仓库当前行药品的可用库存数量(";
    return move;
}

namespace {

void bookAcceptance(const Booking& booking, const RowView& header, const Dataset& lines) {
    const QString source = OwningDeptCode(booking.database(), header.text("DCBMBM")),
                  target = OwningDeptCode(booking.database(), header.text("DRBMBM"));
    const Shelves shelves = shelvesOf(booking.database(), lines, target, header.text("DRCKBM"));
    QList<StockMove> moves;
    for (int i = lines.count() - 1; i >= 0; --i) {
        const RowView line = lines.at(i);
        if (line.text("CB") == "N")
            continue;
        StockMove move = arrivalOf(header, line, source, target, shelves);
        // YSR stays filled when an acceptance is taken back, so it tells that there has been one
        // before.
        move.isCorrected = !header.isEmpty("YSR");
        if (!line.isEmpty("HWBM"))
            move.details.emplaceBack("HWBH", line.value("HWBM"));
        moves << (booking.isAudit() ? move : move.reversed());
    }
    postStock(booking, moves, acceptanceStep.action(booking.isAudit()));
    Dataset codes;
    codes.open(booking.database(), "JG_JGDTB", "DJLX = 'DCD' and DJID = ?", {header.text("ID")});
    completeArrival(booking, header, lines, codes, target);
}

} // namespace

void completeArrival(const Booking& booking, const RowView& header, const Dataset& lines,
                     const Dataset& codes, const QString& codeDepartment) {
    Dataset arrived;
    arrived.open(booking.database(), "JG_JGDTB", "DJLX = 'DRD' and DJID = ?", {header.text("ID")});
    if (!booking.isAudit() && !booking.isReceived) // the target may have sold them
        requirePacks(booking.database(), booking.posting, lines, arrived,
                     OwningDeptCode(booking.database(), codeDepartment), true);
    // The old codes are removed and applied before new ones come, so that a repeated booking
    // doesn't leave them twice. For taking back, this is all there is to do.
    arrived.removeAll();
    arrived.apply(booking.transaction);
    if (!booking.isAudit())
        return;
    for (int i = 0; i < codes.count(); ++i) {
        const Row code = arrived.append();
        code.copyFrom(codes.at(i), {"DJID", "YPBM", "SCPH", "UID", "CODE", "CZY"});
        code.set("DJLX", "DRD");
        code.set("BMBM", codeDepartment);
        code.set("ZT", 1);
        code.set("SH", "T");
        // The code arrives an hour after it left: 09:30 becomes 10:30.
        code.set("SJ", codes.at(i).moment("SJ").addSecs(3600));
    }
    arrived.apply(booking.transaction);
}

void takeArrivalStep(const ArrivalStep& step, bool confirm, const QString& number, const Dataset& shown) {
    refuse(step.rightRefusal(confirm));
    const bool isAcceptance = &step == &acceptanceStep;
    FormDM->MainConnection->write([&](Transaction& transaction) {
        Dataset stored = lockedRows(transaction, "DBD_ZB", {{number}});
        const Row header = stored.isEmpty() ? Row() : stored.at(0);
        // A flag that already equals `confirm` means that someone else was faster. The acceptance
        // needs the receipt in both directions.
        if (!header || !header.flag("SH") || header.flag(step.field) == confirm ||
            (isAcceptance && !header.flag("QR")))
            throw changedElsewhere();
        if (!confirm && !header.isEmpty("PZH"))
            throw CheckFailure("该单已记帐，取消" + step.word + "前，请先反记帐(编制)！", {});
        if (!isAcceptance && header.flag("YS"))
            throw CheckFailure("该单已确认验收，取消收货前，请先取消验收！", {});
        Dataset lines;
        lines.open(transaction.database(), "DBD_MX", "ID = ?", {number}, "XH");
        // Without `shown` nothing is compared and the stored shelves stay.
        if (confirm && !shown.isEmpty() && shown.count() != lines.count())
            throw changedElsewhere();
        for (int i = 0; confirm && i < shown.count(); ++i) {
            for (const char* field : {"YPBM", "SCPH", "SL"})
                if (shown.at(i).value(field) != lines.at(i).value(field)) // the sender has corrected it
                    throw changedElsewhere();
            // Set before the booking below, which takes the shelf from these lines.
            lines.at(i).set("HWBM", shown.at(i).value("HWBM"));
        }
        if (isAcceptance) {
            bookAcceptance({transaction, confirm ? Posting::Audit : Posting::Unaudit}, header, lines);
            markChanged(transaction.database(), "DBD_ZB", number); // the day may be that of an earlier one
        }
        header.set(step.field, confirm ? "T" : "F");
        // Written when a step is taken back, too: name and day belong to the last change, not to
        // the last confirmation.
        header.set(step.field + "R", FormDM->UserName);
        header.set(step.field + "RQ", FormDM->BusinessDate);
        stored.apply(transaction);
        lines.apply(transaction);
    });
}

bool takeOverAcceptance(const Booking& booking, const RowView& copy) {
    Dataset stored = lockedRows(booking.transaction, "DBD_ZB", {{copy.value("ID")}});
    // A copy that comes again finds YS set and books nothing twice.
    if (stored.isEmpty() || !stored.at(0).flag("SH") || stored.at(0).flag("YS"))
        return false;
    Dataset lines;
    lines.open(booking.database(), "DBD_MX", "ID = ?", {copy.value("ID")}, "XH");
    bookAcceptance(booking, stored.at(0), lines);
    // After the booking, which tells a repeated acceptance by the stored YSR; copied earlier, a
    // first one would pass for a correction.
    stored.at(0).copyFrom(copy, {"QR", "QRR", "QRRQ", "YS", "YSR", "YSRQ"});
    stored.apply(booking.transaction);
    return true;
}
