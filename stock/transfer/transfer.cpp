/*
 * Moves goods from one storehouse to another and works out at what price they go and what they
 * cost. Departments and level in the header decide the price column; priceOf() uses it, or a cost
 * found in earlier transfers, and reprice() applies a change to the lines. Drugs, codes, whole
 * categories and copied documents all become lines with a batch, a cost and a quantity. On
 * posting, book() decides whether the target's side is booked along with the source's or left to a
 * later acceptance, and sets the marks of the arrival to match.
 */
#include "stock/transfer/transfer.h"

#include "core/data/groupupdate.h"
#include "core/net/bridge.h"
#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/goods/incoming.h"
#include "documents/goods/listed.h"
#include "documents/lockedrows.h"
#include "documents/received.h"
#include "documents/rowsbykey.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/prices.h"
#include "masterdata/lookup/supervision.h"
#include "stock/transfer/arrival.h"

// JE is the amount the goods go at, DBCB what they cost here and DBCE the difference. The level
// starts with the one in the settings, or cost if there is none; later it follows the header, and
// a new transfer begins with it.
Transfer::Transfer()
    : StorehouseDocument({.code = "DBD",
                          .lines = drugLines(),
                          .totals = {{"ZSL", "SL", "总数量"},
                                     {"ZJS", "JS", "总件数"},
                                     {"ZSS", "SS", "总散数"},
                                     {"ZJE", "JE", "总金额"},
                                     {"ZCB", "DBCB", "总成本"},
                                     {"ZCE", "DBCE", "总差额"}},
                          .hasVoucher = true},
                         {.department = "DCBMBM", .codes = "DCD", .findings = "FH", .fromStock = true}),
      level_(FormDM->DefaultIni.text("DBD", "SYJG", atCost)) {
    remember(staysInDepartment_, returnCosts_, level_, booksTarget_, target_, shelves_);
}

static QVariantList drugsIn(const Dataset& rows) {
    QVariantList drugs;
    for (int i = 0; i < rows.count(); ++i)
        drugs << rows.at(i).value("YPBM");
    return drugs;
}

// --- header

// Goods that stay in their department earn nothing.
QString Transfer::priceColumn() const {
    return staysInDepartment_ ? "CBJJ" : PriceColumn(level(), "CBJJ");
}

// Compared with stockDepartment() by the department that keeps the stock: two departments with the
// same keeper count as one, and goods between them go at cost.
QString Transfer::targetDepartment() const {
    return OwningDeptCode(head().text("DRBMBM"));
}

QString Transfer::state() const {
    // The acceptance is asked for first, as an accepted transfer has been received as well.
    return head().flag("YS") ? "已验收" : head().flag("QR") ? "已收货" : "待收货";
}

void Transfer::opened() {
    StorehouseDocument::opened();
    booksTarget_ = false;
    // Set directly and not through compareDepartments(), which could reprice the lines of a stored
    // transfer just because it was opened.
    staysInDepartment_ = !isNew() && targetDepartment() == stockDepartment();
    renewReturnCosts();
}

void Transfer::renewReturnCosts() {
    returnCosts_.clear();
    // The prices of an audited transfer are settled. A new one reads these costs as its drugs come
    // in.
    if (!isNew() && !isAudited())
        readReturnCosts(drugsIn(lines));
}

void Transfer::departmentChanged() {
    StorehouseDocument::departmentChanged();
    compareDepartments();
}

void Transfer::compareDepartments() {
    const bool stays = targetDepartment() == stockDepartment();
    // The new value has to be in place before readReturnCosts(), which reads nothing for goods
    // that stay in their department.
    const bool isAnother = std::exchange(staysInDepartment_, stays) != stays;
    const auto before = std::exchange(returnCosts_, {});
    readReturnCosts(drugsIn(lines));
    // Repricing overwrites typed prices, so it is left out when the change of department makes no
    // difference to them.
    if (isAnother || before != returnCosts_)
        reprice();
}

void Transfer::fillNewHeader(const Row& header) {
    handleMyself();
    header.set("QR", "F");
    header.set("YS", "F");
    header.set("SYJG", hasOtherRight("YJDB") ? level_ : atCost);
}

Document::Entry Transfer::enterField(const QString& field, const QString& text, Asker& asker) {
    if (field == "SYJG" && !hasOtherRight("YJDB"))
        throw Failure(otherRefusal("YJDB"));
    return StorehouseDocument::enterField(field, text, asker);
}

void Transfer::fieldChanged(const QString& field) {
    StorehouseDocument::fieldChanged(field);
    if (field == "DRBMBM")
        targetChanged();
    else if (field == "DRCKBM")
        nameStorehouse(field, targetDepartment());
    else if (field == "SYJG")
        reprice();
}

void Transfer::targetChanged() {
    const Dataset found = keyedRows(*FormDM->MainConnection, "BM_BM", {{head().text("DRBMBM")}});
    head().set("DRBMMC", found.isEmpty() ? QString() : found.at(0).text("MC"));
    // The target's own level replaces the chosen one only for a user who may choose a level; for
    // others the header keeps what it has.
    if (!found.isEmpty() && !found.at(0).isEmpty("DBJ") && hasOtherRight("YJDB"))
        head().set("SYJG", level_ = found.at(0).text("DBJ"));
    fitStorehouse("DRCKBM", targetDepartment());
    // After the level and the name are set, because it may reprice the lines with them.
    compareDepartments();
}

// What goes back to where it came from costs there what it cost before. Where nothing was added to that, it's
// what it costs here, with what was bought of the same batch.
double Transfer::priceOf(const RowView& line) const {
    // There are three cases: no entry means that the goods aren't going back, an entry without a
    // value that the line's own cost counts, and a value is the earlier cost itself. With a cost
    // of 5 and a level price of 7, the line goes at 7 without an entry, at 5 with an empty one and
    // at 4 with an entry of 4.
    const auto cost = returnCosts_.constFind(keyText({line.text("YPBM"), line.text("SCPH")}));
    if (cost != returnCosts_.cend())
        return cost->value_or(line.number("CBJJ"));
    const QString column = priceColumn();
    const double price = column == "CBJJ" ? 0 : GetDrugPrice(column, line.text("YPBM"));
    return price != 0 ? price : line.number("CBJJ"); // few drugs have a price of every level
}

// Adds to what has been read before, so that drugs can come one by one. After a change of
// department the old costs have to be cleared first, as compareDepartments() does.
void Transfer::readReturnCosts(const QVariantList& drugs) {
    if (!staysInDepartment_)
        readCosts(drugs, stockDepartment(), targetDepartment(), returnCosts_);
}

// Replays the audited transfers between two departments by day and number, and follows for each
// drug and batch how much of it lies here that came from there. A cost is kept as long as that
// balance is above zero. Both directions are needed: what was sent back lowers it again.
void Transfer::readCosts(const QVariantList& drugs, const QString& here, const QString& there,
                         ReturnCosts& costs) {
    const auto between = [](const QString& from, const QString& to) {
        Condition moved = movingStockOf("Z.DCBMBM", from);
        return moved += movingStockOf("Z.DRBMBM", to);
    };
    const Condition arrives = movingStockOf("Z.DRBMBM", here), in = between(there, here),
                    out = between(here, there);
    struct Goods {
        double left = 0, cost = 0; // below zero: what went there from here
        bool cameAtCost = true;
    };
    QHash<QString, Goods> fromThere;
    for (const Listed& list : listed(*FormDM->MainConnection, drugs)) {
        // The values have to follow the placeholders through the text, so those of the case come
        // first, before the list of drugs.
        const Dataset moved = FormDM->MainConnection->select(
            "select M.YPBM, M.SCPH, M.CBJJ, M.SL, M.JE, M.DBCB, case when " + arrives.sql +
                " then 'T' else 'F' end as YS from DBD_MX M join DBD_ZB Z on Z.ID = M.ID where M.YPBM in " +
                list.sql + " and Z.SH = 'T' and ((" + in.sql + ") or (" + out.sql + ")) order by Z.RQ, Z.ID",
            arrives.values + list.values + in.values + out.values, "DBD_MX");
        for (int i = 0; i < moved.count(); ++i) {
            const RowView line = moved.at(i);
            const QString key = keyText({line.text("YPBM"), line.text("SCPH")});
            // This YS is worked out by the query and isn't the mark of the acceptance: it is "T"
            // for a line that came here.
            const bool came = line.text("YS") == "T";
            Goods& goods = fromThere[key];
            const double before = std::max(0.0, goods.left);
            goods.left = snapped(goods.left + (came ? 1 : -1) * line.number("SL"));
            // Arrivals are averaged with what is left: 6 left at 4 and 6 more at 5 give 12 at (24
            // + 30) / 12 = 4.5. After a balance of -3, an arrival of 10 leaves 7, and just these 7
            // count. Goods that leave don't change the cost.
            if (came && goods.left > 0)
                goods.cost = averageCost(before * goods.cost + (goods.left - before) * line.number("CBJJ"),
                                         goods.left);
            // Holds while each arrival since the balance was last zero came with an amount equal
            // to its cost; a single one with something added ends it until the balance has run
            // out.
            goods.cameAtCost =
                (before == 0 || goods.cameAtCost) && (!came || line.number("JE") == line.number("DBCB"));
            if (goods.left > 0)
                costs[key] = goods.cameAtCost ? std::nullopt : std::optional(goods.cost);
            else
                costs.remove(key);
        }
    }
}

// A negative quantity comes back from the target: it leaves there at what it costs there, and arrives at what
// it had cost here.
void Transfer::priceTakenBack() {
    QVariantList drugs;
    QList<QVariantList> keys;
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView line = lines.at(i); line.number("SL") < 0) {
            drugs << line.value("YPBM");
            keys << QVariantList{targetDepartment(), head().value("DRCKBM"), line.value("YPBM"),
                                 line.value("SCPH")};
        }
    if (drugs.isEmpty())
        return;
    ReturnCosts costs;
    // The departments change places here: it asks what the target had received from this one.
    readCosts(drugs, targetDepartment(), stockDepartment(), costs);
    const Dataset there = keyedRows(*FormDM->MainConnection, "KC_KCDTB", keys);
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        const RowView stock = there.find({{"YPBM", line.value("YPBM")}, {"SCPH", line.value("SCPH")}});
        // A line that isn't negative keeps its price, and so does one whose batch the target
        // doesn't have in stock.
        if (line.number("SL") >= 0 || !stock || stock.number("KCSL") <= 0)
            continue;
        line.set("DJ", stock.value("CBJJ"));
        // Without an entry the cost of the line stays. Taking back 5 that cost 6 there and had
        // cost 4 here gives DJ 6 and CBJJ 4, so JE is -30, DBCB -20 and DBCE -10.
        if (const auto cost = costs.constFind(keyText({line.text("YPBM"), line.text("SCPH")}));
            cost != costs.cend())
            line.set("CBJJ", cost->value_or(stock.number("CBJJ")));
        calculateAmount(line);
    }
    recalculateTotals();
}

void Transfer::reprice() {
    // Gives every line with a drug the price that applies now, in place of a typed one. The return
    // costs have to be up to date before.
    level_ = level();
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        if (line.isEmpty("YPBM"))
            continue;
        line.set("DJ", priceOf(line));
        calculateAmount(line);
    }
    recalculateTotals();
}

// --- lines

void Transfer::requireHeaderForDrugs() const {
    requireFilled(head(), "DCBMBM", "调出部门");
    requireFilled(head(), "DCCKBM", "调出仓库");
    requireFilled(head(), "DRBMBM", "调入部门");
}

void Transfer::describe(const Row& line, const RowView& drug) const {
    // The same drug from another storehouse goes at the price that was typed for it.
    const bool isTyped = line.text("YPBM") == drug.text("BM") && line.number("DJ") != priceOf(line);
    // The comparison above needs the drug and price the line had until now, so it comes before the
    // line is filled anew.
    StorehouseDocument::describe(line, drug);
    line.set("JXQX", drug.value("JXQX"));
    // Both belong to the batch of the previous drug; the batch taken next brings its own.
    for (const char* field : {"HWBH", "CBJJ"})
        line.set(field, QVariant());
    // At cost there is no price to take from the drug: it comes with the batch, in takeCost().
    if (const QString column = priceColumn(); column != "CBJJ" && !isTyped)
        line.set("DJ", drug.value(column));
}

void Transfer::takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) {
    placeDrug(drug, entry, {}, asker);
}

void Transfer::placeDrug(const RowView& drug, DrugEntry entry, const QString& batch, Asker& asker) {
    const Row line = lineFor(entry);
    describe(line, drug);
    // Has to come before the batch is taken, whose price depends on these costs.
    readReturnCosts({drug.value("BM")});
    const Dataset batches =
        batches_.offered(line, {.storehouse = storehouse(), .batch = batch, .saleable = true}, asker);
    // If no batch is offered, the drug still gets its line, but without a batch.
    takeBatch(line, batches.isEmpty() ? RowView() : batches.at(0));
    if (line.isEmpty("HWBH"))
        line.set("HWBH", DefaultShelf(stockDepartment(), storehouse(), drug.text("BM"), line.text("SCPH")));
    line.set("SL", 1);
    // Setting the quantity alone leaves packages and amount as they were; this brings them in
    // line.
    cellChanged(line, "SL");
}

bool Transfer::takeCode(const QString& code, DrugEntry entry, Asker& asker) {
    const OutgoingPack pack = findOutgoingPack(code, "AllocateWareHouseOut", asker);
    if (pack.drug.isEmpty())
        return false;
    // If the code is dealt with here, no line is added. Otherwise the line has to be placed first,
    // with the batch of the pack, because the code is then attached to the current line.
    if (leaveCode(code, entry, pack.drug.at(0), pack.batch, "2"))
        return true;
    placeDrug(pack.drug.at(0), entry, pack.batch, asker);
    AppendSupervisionCode(head(), lines.current(), codes, goods.codes, code, "2");
    return true;
}

void Transfer::takeBatch(const Row& line, const RowView& stock) {
    StorehouseDocument::takeBatch(line, stock);
    for (const char* field : {"DWBM", "DWMC"})
        line.set(field, stock ? stock.value(field) : QVariant());
}

void Transfer::takeCost(const Row& line, double cost) {
    // Compared before the new cost is set, since a price equal to the old cost counts as following
    // it. Without return costs, a line at 5 that cost 5 goes to 6 with a cost of 6 if the drug has
    // no price of the level, while one typed at 7 stays at 7.
    const bool followsCost = line.number("DJ") == line.number("CBJJ");
    line.set("CBJJ", cost);
    if (priceColumn() == "CBJJ" || !returnCosts_.isEmpty() || (followsCost && priceOf(line) == cost))
        line.set("DJ", priceOf(line)); // else a typed price stays
}

// Touches just the line; addLines() sums up the document once at its end.
void Transfer::takeQuantity(const Row& line, double quantity) {
    line.set("SL", quantity);
    CalcLinePackages("SL", line);
    refuse(calculateAmount(line));
}

void Transfer::takeShare(const Row& line, const BatchShare& share) {
    // The batch comes first, because the amount is worked out from its price.
    takeBatch(line, share.batch);
    takeQuantity(line, share.quantity);
}

Document::Entry Transfer::enterCell(const Row& line, const QString& field, const QString& text,
                                    Asker& asker) {
    if (field == "SCPH")
        return enterBatch(line, text);
    if (staysInDepartment_ && (field == "DJ" || field == "JE"))
        throw Failure("药品仍在同一部门，只能按成本价调拨！");
    if (field != "SL")
        return StorehouseDocument::enterCell(line, field, text, asker);
    requireDrug(line);
    const auto take = [this](const Row& target, const BatchShare& share) { takeShare(target, share); };
    const LineBatches::Choice choice{.storehouse = storehouse(), .saleable = true};
    // The quantity may have been split over several batches, so the answer is what this line got,
    // which can be less than was typed.
    if (batches_.enterQuantity(line, text.toDouble(), choice, take))
        return line.value("SL");
    // A copied receipt had brought its own price, which a batch of several deliveries doesn't cost.
    if (const Dataset stock = batches_.stockOf(line, line.text("SCPH")); !stock.isEmpty())
        takeCost(line, stock.at(0).number("CBJJ"));
    return text;
}

void Transfer::cellChanged(const Row& line, const QString& field) {
    const bool isQuantity = field == "SL" || field == "JS" || field == "SS";
    if (isQuantity)
        CalcLinePackages(field, line);
    // Packages and loose pieces have been turned into the quantity above, so what follows has to
    // deal with a change of SL alone.
    StorehouseDocument::cellChanged(line, isQuantity ? "SL" : field);
}

void Transfer::recalculateTotals() {
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        // Worked out in the lines before the base class sums them up: 10 pieces at a cost of 2
        // with an amount of 25 give a DBCB of 20 and a DBCE of 5.
        line.set("DBCB", RoundMoney(line.number("CBJJ") * line.number("SL")));
        line.set("DBCE", RoundMoney(line.number("JE") - line.number("DBCB")));
    }
    StorehouseDocument::recalculateTotals();
}

// --- many lines at once

void Transfer::addLines(const Dataset& rows, Asker& asker,
                        const std::function<void(const Row&, const RowView&)>& fill) {
    if (rows.isEmpty()) // the user stays where he was
        return;
    Dataset drugs = drugsOf(rows);
    // Read for all the drugs in one go, before the lines are filled and priced.
    readReturnCosts(drugsIn(rows));
    // Noted before lines are added, to put the user on the first of them afterwards.
    const int first = placeOfNext();
    const QHash<QString, Row> byCode = rowsByKey(drugs, "BM");
    // A row whose drug isn't found is passed over, and so is one for which addLineOf() gives no
    // line.
    for (int i = 0; i < rows.count(); ++i)
        if (const RowView drug = byCode.value(keyText({rows.at(i).text("YPBM")})))
            if (const Row line = addLineOf(drug, asker))
                fill(line, rows.at(i));
    goToLine(first);
    recalculateTotals();
}

void Transfer::addCategory(const QString& category, Asker& asker) {
    requireHeaderForDrugs();
    // "%" stands for all categories and goes in as it is; another category is matched by its
    // beginning.
    Dataset stock = FormDM->MainConnection->select(
        "select K.* from KC_KCDTB K join BM_YP Y on Y.BM = K.YPBM where K.BMBM = ? and K.CKBM = ? "
        "and Y.LB like ? escape '!' and K.KYSL > 0 order by K.YPBM, K.SCPH",
        {stockDepartment(), storehouse(), category == "%" ? category : beginningWith(category)}, "KC_KCDTB");
    leaveOutLines(stock);
    // The quantity is tested again after the query, as leaveOutLines() has lowered it: a batch of
    // 30 with 30 already on a line has nothing left, one with 10 on a line is offered with 20.
    stock.setFilter([](const RowView& batch) { // the audit refuses expired ones
        return batch.number("KYSL") > 0 && !isExpired(batch);
    });
    addLines(stock, asker, [this](const Row& line, const RowView& batch) {
        takeBatch(line, batch);
        takeQuantity(line, batch.number("KYSL"));
    });
}

void Transfer::copyReceipt(const QString& number, Asker& asker) {
    const Dataset received = FormDM->MainConnection->select(
        "select M.YPBM, M.SCPH, M.SCRQ, M.YXQZ, M.HWBH, M.SL, M.DJ, M.JE, Z.DWBM, Z.DWMC "
        "from RKD_MX M join RKD_ZB Z on Z.ID = M.ID where M.ID = ? and M.SL > 0 order by M.XH",
        {number}, "DBD_MX");
    addLines(notListed(lines, received, "YPBM", asker), asker, [this](const Row& line, const RowView& from) {
        line.copyFrom(from, {"SCPH", "SCRQ", "YXQZ", "HWBH", "DWBM", "DWMC"});
        if (!line.isEmpty("SCPH"))
            keepBatch(line);
        const double quantity = from.number("SL");
        // The cost comes from the amount and not from the price, which may be rounded: 100 for 30
        // pieces is 3.333... each. It has to be there before the quantity, which works out the
        // amount of the line.
        takeCost(line, quantity != 0 ? averageCost(from.number("JE"), quantity) : from.number("DJ"));
        takeQuantity(line, quantity);
    });
}

void Transfer::copyQuantities(const QString& table, const QString& number, Asker& asker) {
    const Dataset wanted = FormDM->MainConnection->select( // from whatever batches
        "select YPBM, SL from " + table + " where ID = ? and SL > 0 order by XH", {number}, table);
    const auto take = [this](const Row& target, const BatchShare& share) { takeShare(target, share); };
    const LineBatches::Choice choice{.storehouse = storehouse(), .saleable = true};
    // Only drugs and quantities are copied. The batches come from this storehouse, and each share
    // of a quantity is put on a line by takeShare().
    addLines(notListed(lines, wanted, "YPBM", asker), asker, [&](const Row& line, const RowView& from) {
        batches_.spread(line, from.number("SL"), batches_.of(line, choice), take);
    });
}

// --- checks and posting

void Transfer::checkHeader() {
    requireFilled(head(), "DRBMBM", "调入部门");
    requireFilled(head(), "DRCKBM", "调入仓库");
    requireHeaderForDrugs();
    requireFilled(head(), "JBRBM", "库管员");
    // More than a check: it can change prices, amounts and totals of the lines. The two cases
    // exclude each other, because within one department goods go at cost in both directions.
    if (staysInDepartment_) // transfers of earlier versions may hold a typed price
        reprice();
    else
        priceTakenBack();
}

// Of several faults the last one is reported.
void Transfer::checkLine(const RowView& line, SaveMode mode) {
    StorehouseDocument::checkLine(line, mode);
    using enum LinePart;
    // Saving alone doesn't ask for this; the transfer may wait as a draft.
    if (mode == SaveMode::BeforeAudit)
        requireParts(lines, line, {StockedExpiry});
    requireParts(lines, line, {Codes, Batch, Quantity});
}

void Transfer::checkBeforeVoucher(const RowView& stored) const {
    // An accepted transfer has both marks, so the acceptance is named first, which has to be taken
    // back first. Without TransferNeedsReceipt the audit sets the marks itself, and they don't
    // stand in the way of undoing it.
    if (FormDM->TransferNeedsReceipt && stored.flag("YS"))
        throw CheckFailure("该单已确认验收，取消审核前，请先取消验收！", {});
    if (FormDM->TransferNeedsReceipt && stored.flag("QR"))
        throw CheckFailure("该单已确认收货，取消审核前，请先取消收货！", {});
}

void Transfer::beforeRemoval(Database& database) const {
    // The document is set up with DCD for its own codes; those copied for the target lie under DRD
    // and have to be deleted separately.
    database.execute("delete from JG_JGDTB where DJLX = 'DRD' and DJID = ?", {number()});
}

// Both sides go into one posting, whose rows are locked in one order whichever way the goods travel.
QList<StockMove> Transfer::stockMoves(const RowView& line) const {
    StockMove out = moveOf(line, -1, "DBCB");
    out.details = detailsOf(line);
    out.refusal = "后，调出仓库当前行药品的可用库存数量(";
    out.usableOn = usableOn(line);
    out.warnDays = line.integer("JXQX");
    out.question = "，您确信要调拨吗？";
    // If the target confirms for itself, the goods leave here with the audit and arrive with the
    // acceptance. For both sides at once, target_ and shelves_ have to be filled, as aimAt() does.
    if (!booksTarget_)
        return {out};
    return {out, arrivalOf(head(), line, stockDepartment(), target_, shelves_)};
}

bool Transfer::ask(Posting posting, Asker& asker) {
    if (posting == Posting::Unaudit)
        reload(); // the target may have received or accepted it, or taken that back
    // Good enough for the questions; book() works both out again within its transaction.
    booksTarget_ = posting == Posting::Audit ? !FormDM->TransferNeedsReceipt : head().flag("YS");
    target_ = targetDepartment();
    if (posting == Posting::Audit && target_ != stockDepartment() &&
        worksElsewhere(*FormDM->MainConnection, target_) &&
        !asker.confirm(
            "[" + head().text("DRBMMC") +
            "]有自己的帐套，收不到本单！应以销售出库单调出，由对方以采购入库单入库。\n您确信要调拨吗？")) {
        continuesAt = "DRBMBM";
        return false;
    }
    return StorehouseDocument::ask(posting, asker);
}

void Transfer::aimAt(Database& database, bool booksTarget) {
    booksTarget_ = booksTarget;
    target_ = OwningDeptCode(database, head().text("DRBMBM"));
    // The shelves are needed only for the target's move, so without it they are emptied instead of
    // read.
    shelves_ = booksTarget ? shelvesOf(database, lines, target_, head().text("DRCKBM")) : Shelves();
}

void Transfer::book(const Booking& booking) {
    const Row header = head();
    Database& database = booking.database();
    // A received copy follows its own mark and an audit here follows the setting. Undoing asks the
    // stored transfer, since the target may have accepted it or taken that back in the meantime,
    // and what is undone has to match what was booked.
    bool arrives = booking.isReceived ? header.flag("YS") : !FormDM->TransferNeedsReceipt;
    if (!booking.isAudit())
        arrives = database.value("select YS from DBD_ZB where ID = ?", {number()}).toString() == "T";
    // Before the base class posts, as stockMoves() relies on it.
    aimAt(database, arrives);
    StorehouseDocument::book(booking);
    if (booksTarget_)
        completeArrival(booking, header, lines, codes, header.text("DRBMBM"));
    // The copy has brought its marks and shelves along, and they stay as they are.
    if (booking.isReceived && booking.isAudit())
        return;
    for (int i = 0; i < lines.count(); ++i) // the target chooses them anew
        lines.at(i).set("HWBM", {});
    const bool arrived = booking.isAudit() && booksTarget_;
    // An audit that books the target does both steps at once, on the day of the transfer.
    // Otherwise only the flags go back to "F", while names and days of earlier steps remain.
    for (const QString step : {"QR", "YS"}) {
        header.set(step, arrived ? "T" : "F");
        if (arrived) {
            header.set(step + "R", FormDM->UserName);
            header.set(step + "RQ", header.value("RQ"));
        }
    }
}

void Transfer::takeCopy(Database& database, const DocumentCopy& copy) {
    StorehouseDocument::takeCopy(database, copy);
    // Follows the base class, because it reads the header and lines which that has taken from the
    // copy.
    aimAt(database, head().flag("YS"));
}

bool Transfer::bookNews(const Booking& booking, const RowView& copy) {
    // Only an acceptance is news here. It books the target's side alone, as the goods left the
    // source with the audit.
    return copy.flag("YS") && takeOverAcceptance(booking, copy);
}
