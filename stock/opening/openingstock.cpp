#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"
#include "stock/opening/opening.h"

OpeningStock::OpeningStock()
    : GoodsDocument({.code = "QCKCD",
                     .lines = drugLines(),
                     .totals = {{"ZSL", "SL", "总数量"}, {"ZJE", "JE", "总金额"}}},
                    {.codes = "QCKCD", .offersNewDrugs = true}) {}

void OpeningStock::fillNewHeader(const Row&) {
    setDepartment(FormDM->UserDeptCode);
}

void OpeningStock::takeDrug(const RowView& drug, DrugEntry entry, Asker&) {
    const Row line = lineFor(entry);
    describe(line, drug);
    for (const char* field : {"SCPH", "SCRQ", "YXQZ", "CKBM", "HWBH", "JCSL", "JRSL"})
        line.set(field, {});
    places_.complete(line);
    line.set("SL", 1);
    line.set("DJ", drug.value("JJ"));
    cellChanged(line, "SL");
}

void OpeningStock::takeImported(const Row& line, const RowView&) {
    if (!line.isEmpty("CKBM")) {
        const auto storehouse = places_.find(line.text("CKBM"));
        if (!storehouse)
            throw Failure("该部门没有仓库[" + line.text("CKBM") + "]！");
        line.set("CKMC", storehouse->name);
    }
    if (line.text("CB") != "A")
        line.set("SCPH", {});
    places_.complete(line);
    CalcLinePackages(line.number("SL") == 0 ? "SS" : "SL", line);
    if (line.number("JE") == 0)
        line.set("JE", RoundMoney(line.number("SL") * line.number("DJ")));
    refuse(rangeRefusal("金额", line.number("JE")));
}

Document::Entry OpeningStock::enterCell(const Row& line, const QString& field, const QString& text,
                                        Asker& asker) {
    if (field == "SCPH" && line.text("CB") != "A")
        return {};
    return GoodsDocument::enterCell(line, field, text, asker);
}

void OpeningStock::cellChanged(const Row& line, const QString& field) {
    if (field == "SCRQ" || field == "YXQZ") {
        CompleteExpiryDates(line, field);
        return;
    }
    const bool isQuantity = field == "SL" || field == "JS" || field == "SS";
    if (isQuantity)
        CalcLinePackages(field, line);
    QString refusal;
    if (isQuantity || field == "DJ") {
        const double amount = RoundMoney(line.number("SL") * line.number("DJ"));
        refusal = rangeRefusal("金额", amount);
        line.set("JE", refusal.isEmpty() ? amount : 0);
    }
    recalculateTotals();
    refuse(refusal);
}

void OpeningStock::checkLine(const RowView& line, SaveMode) {
    if (line.integer("YXQX") > 0 && line.isEmpty("YXQZ"))
        throw missingInLine(line, "YXQZ", "有效期至");
    if (line.flag("JG") && line.isEmpty("UID") && FormDM->SupervisionCodeRequired)
        throw missingInLine(line, "SL", "电子监管码");
    if (line.text("CB") == "A" && line.isEmpty("SCPH"))
        throw missingInLine(line, "SCPH", "生产批号");
    if (line.number("SL") == 0)
        throw missingInLine(line, "SL", "数量");
    if (line.isEmpty("CKBM"))
        throw missingInLine(line, "CKBM", "仓库");
}

void OpeningStock::completeHeader() {
    head().set("ZY", "期初库存[" + lines.at(0).text("YPMC").left(22) + "]");
}

QList<StockMove> OpeningStock::stockMoves(const RowView& line) const {
    StockMove move{stockDepartment(), line.text("CKBM"), line.text("CKMC"), line.text("YPBM"),
                   line.text("SCPH")};
    move.onHand = line.number("SL");
    move.lent = line.number("JCSL");
    move.borrowed = line.number("JRSL");
    move.available = move.onHand - move.lent + move.borrowed;
    move.value = line.number("JE");
    for (const char* field : {"SCRQ", "YXQX", "YXQZ", "HWBH"})
        move.copied.emplaceBack(field, line.value(field));
    return {move};
}

// Of several lines of a drug the first decides.
void OpeningStock::learnShelfLives(const Booking& booking) const {
    QHash<QString, qint64> days;
    QList<QVariantList> keys;
    for (int i = lines.count() - 1; i >= 0; --i) {
        const RowView line = lines.at(i);
        if (const qint64 life = line.date("SCRQ").daysTo(line.date("YXQZ"));
            life > 0 && line.text("CB") == "A") {
            keys << QVariantList{line.text("YPBM")};
            days[keyText(keys.last())] = life;
        }
    }
    Dataset drugs = lockedRows(booking.transaction, "BM_YP", keys);
    for (int i = 0; i < drugs.count(); ++i)
        drugs.at(i).set("YXQX", days.value(keyText({drugs.at(i).text("BM")})));
    drugs.apply(booking.transaction);
}

void OpeningStock::book(const Booking& booking) {
    if (booking.isAudit() && !booking.isReceived)
        learnShelfLives(booking);
    GoodsDocument::book(booking);
}
