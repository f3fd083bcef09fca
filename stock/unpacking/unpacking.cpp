#include "stock/unpacking/unpacking.h"

#include "core/net/bridge.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/goods/packs.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/prices.h"
#include "masterdata/lookup/supervision.h"

Unpacking::Unpacking(const QString& sellingDepartment)
    : StorehouseDocument(
          {.code = "CLD", .lines = Lines{.key = "YPBM", .name = "拆零药品明细", .source = Lines::Fixed}},
          {.codes = "CLD", .postsUnmanaged = true}),
      selling_(sellingDepartment) {}

void Unpacking::fillNewHeader(const Row&) {
    setDepartment(isQuick() ? OwningDeptCode(selling_) : FormDM->UserDeptCode);
    setHandler(FormDM->UserCode);
}

void Unpacking::requireHeaderForDrugs() const {
    if (!isQuick())
        StorehouseDocument::requireHeaderForDrugs();
}

DrugSearch Unpacking::drugSearch() const {
    return {
        .department = stockDepartment(), .storehouse = searchedStorehouse(), .offer = DrugSearch::InStock};
}

Document::Entry Unpacking::enterField(const QString& field, const QString& text, Asker& asker) {
    if (field == "YPBM")
        return !text.isEmpty() && enterPackage(text, DrugSearch::Text, asker) ? Entry(head().value(field))
                                                                              : Entry();
    if (field == "SCPH")
        return enterPackageBatch(text.trimmed(), searchedStorehouse()) ? Entry(head().value(field)) : Entry();
    if (field == "SL" && text.toDouble() <= 0)
        throw Failure("拆零数量必须大于零！");
    return StorehouseDocument::enterField(field, text, asker);
}

void Unpacking::fieldChanged(const QString& field) {
    StorehouseDocument::fieldChanged(field);
    if (field == "SL")
        shareCost();
}

bool Unpacking::enterPackage(const QString& text, DrugSearch::By by, Asker& asker) {
    if (by == DrugSearch::Text && IsSupervisionCode(text))
        return enterSupervisionCode(text, DrugEntry::SupervisionCode, asker);
    const Dataset found = findDrug(text, by, asker);
    if (!found.isEmpty())
        takeDrug(found.at(0), DrugEntry::Picked, asker);
    return !found.isEmpty();
}

// The code is that of a package, which is opened.
bool Unpacking::takeCode(const QString& code, DrugEntry entry, Asker& asker) {
    const OutgoingPack pack = findOutgoingPack(code, "AllocateWareHouseOut", asker);
    if (pack.drug.isEmpty())
        return false;
    takeDrug(pack.drug.at(0), entry, asker);
    if (!pack.batch.isEmpty())
        enterPackageBatch(pack.batch, searchedStorehouse());
    AppendSupervisionCode(head(), head(), codes, goods.codes, code, "2");
    return true;
}

void Unpacking::takeDrug(const RowView& drug, DrugEntry, Asker&) {
    openPackages(drug, 1);
}

void Unpacking::openPackages(const RowView& drug, double quantity) {
    lines.removeAll();
    codes.removeAll();
    head().set("UID", {});
    describe(head(), drug);
    takeBatch(head(), {});
    head().set("SL", quantity);
    shareCost();
    const Dataset batches = batches_.of(head(), {.storehouse = searchedStorehouse(), .saleable = true});
    if (batches.isEmpty())
        throw CheckFailure("该药品可用库存数量为零！", "YPBM");
    takePackages(batches.at(0));
    generateLines();
}

void Unpacking::renewLines() {
    if (storehouse().isEmpty() || head().isEmpty("YPBM"))
        return;
    const QVariant pack = head().value("UID"), batch = head().value("SCPH");
    const Dataset packs = codes;
    const Dataset drug = keyedRows(*FormDM->MainConnection, "BM_YP", {{head().text("YPBM")}});
    if (!drug.isEmpty())
        openPackages(drug.at(0), head().number("SL"));
    if (!packs.isEmpty()) { // it is that one which is opened
        enterPackageBatch(batch.toString(), searchedStorehouse());
        codes = packs;
        head().set("UID", pack);
    }
}

void Unpacking::takePackages(const RowView& stock) {
    takeBatch(head(), stock);
    if (stock)
        head().copyFrom(stock, {"CKBM", "CKMC"});
}

bool Unpacking::enterPackageBatch(const QString& batch, const QString& storehouse) {
    requireFilled(head(), "YPBM", "药品编码");
    if (head().text("CB") != "A")
        return false;
    const QString drug = head().text("YPBM");
    Dataset rows;
    rows.open(*FormDM->MainConnection, "KC_KCDTB", "BMBM = ? and YPBM = ? and SCPH = ?",
              {stockDepartment(), drug, batch}, "KYSL desc");
    const RowView stock = storehouse.isEmpty() ? rows.current() : rows.find({{"CKBM", storehouse}});
    takePackages(stock);
    if (!stock)
        head().set("SCPH", batch);
    head().set("DJ", costOf(stock, drug, true));
    generateLines();
    return true;
}

// Else nothing would ever take its pieces out of the stock.
static void requireKept(const RowView& drug) {
    if (drug.text("CB_FLAG") == "N")
        throw Failure("[" + drug.text("MC") + "]不管理库存，不能作为拆零药品！");
}

void Unpacking::generateLines() {
    lines.removeAll();
    const Dataset loose = FormDM->MainConnection->select(
        "select Y.*, S.SPLIT_NUM, S.CBBL from YP_SPLIT S join BM_YP Y on Y.BM = S.SPLIT_YPBM "
        "where S.YPBM = ? order by S.SPLIT_YPBM",
        {head().text("YPBM")}, "BM_YP");
    for (int i = 0; i < loose.count(); ++i) {
        requireKept(loose.at(i));
        const Row line = appendLine();
        describe(line, loose.at(i));
        line.copyFrom(loose.at(i), {"HWBH", "SPLIT_NUM", "CBBL"});
        line.copyFrom(head(), {"SCPH"});
        takeDates(line);
        if (line.text("CB") == "A" && line.isEmpty("SCPH")) // the packages are kept without batches
            line.set("SCPH", FormDM->BusinessDate.toString("yyyyMMdd"));
    }
    shareCost();
    if (loose.isEmpty())
        throw CheckFailure("该药品无拆零信息！", "YPBM");
}

// Nobody could sell pieces that keep for a time but don't say until when. Not all packages do.
void Unpacking::takeDates(const Row& line) const {
    line.copyFrom(head(), {"SCRQ"});
    if (!head().isEmpty("YXQZ"))
        line.copyFrom(head(), {"YXQZ"});
    else if (line.isEmpty("YXQZ") && line.integer("YXQX") > 0)
        line.set("YXQZ", FormDM->BusinessDate.addDays(line.integer("YXQX")));
}

static void priceByAmount(const Row& line) {
    const double quantity = line.number("SL");
    line.set("DJ", quantity == 0 ? 0 : RoundDecimals(FormDM->PriceDecimals, line.number("JE") / quantity));
}

void Unpacking::shareCost() {
    const QString refusal = calculateAmount(head());
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        line.set("SL", RoundDecimals(FormDM->QtyDecimals, head().number("SL") * line.number("SPLIT_NUM")));
        line.set("JE", RoundMoney(line.number("CBBL") * head().number("JE") / 100));
        priceByAmount(line);
    }
    goToLine(0);
    if (!lines.isEmpty())
        balanceOn(lines.at(0));
    refuse(refusal);
}

// No cent of the packages' cost gets lost.
void Unpacking::balanceOn(const Row& line) {
    line.set("JE", RoundMoney(line.number("JE") + head().number("JE") - lines.sum("JE")));
}

void Unpacking::cellChanged(const Row& line, const QString& field) {
    if (field != "DJ" && field != "JE")
        return;
    balanceOn(line);
    priceByAmount(line);
}

void Unpacking::checkHeader() {
    requireHeaderForDrugs();
    requireFilled(head(), "YPBM", "拆零药品");
    if (!isQuick())
        requireFilled(head(), "JBRBM", "拆零人");
    if (head().text("CB") == "A" && head().isEmpty("SCPH"))
        throw CheckFailure("还没有填写[生产批号]呢！", "SCPH");
    if (head().number("SL") <= 0)
        throw CheckFailure("[拆零数量]不正确！", "SL");
    if (const QString surplus = surplusOfPacks(header, head(), codes); !surplus.isEmpty())
        throw CheckFailure(surplus, "SL");
}

bool Unpacking::ask(Posting posting, Asker& asker) {
    const bool isAgreed = StorehouseDocument::ask(posting, asker);
    for (int i = 0; i < lines.count() && posting == Posting::Audit; ++i)
        takeDates(lines.at(i)); // as the stock has them now
    return isAgreed;
}

QList<StockMove> Unpacking::headerMoves() const {
    StockMove move = moveOf(head(), -1);
    move.details = detailsOf(head());
    move.refusal = "后，拆零药品的可用库存数量(";
    move.refusesStopped = true;
    move.usableOn = head().date("RQ");
    return {move};
}

QList<StockMove> Unpacking::stockMoves(const RowView& line) const {
    StockMove move = moveOf(line, 1);
    move.isDelivery = true;
    move.details = detailsOf(line);
    move.details.emplaceBack("RKRQ", head().value("RQ"));
    return {move};
}

// --- the definition

void enterLooseDrug(Dataset& definition, const Row& row, const QString& package, const RowView& drug) {
    requireKept(drug);
    if (drug.text("BM") == package)
        throw Failure("拆零药品不能是该药品本身！");
    if (const RowView same = definition.find({{"SPLIT_YPBM", drug.text("BM")}}); same && same != row)
        throw Failure("该拆零药品已存在！");
    row.copyFrom(drug, {"JXMC", "CDMC", "SCCJ", "JLDW"});
    row.set("SPLIT_YPBM", drug.value("BM"));
    row.set("YPMC", drug.value("MC"));
    row.set("YPGG", drug.value("GG"));
    row.set("SPLIT_NUM", 1);
}

void saveDefinition(Dataset& definition, const QString& package) {
    const int count = definition.count();
    double sum = 0;
    for (int i = 0; i < count; ++i) {
        const Row row = definition.at(i);
        definition.setCurrent(row);
        if (row.isEmpty("SPLIT_YPBM"))
            throw CheckFailure("当前行的[药品编码]还没有填写呢！", "SPLIT_YPBM");
        if (row.number("SPLIT_NUM") <= 0)
            throw CheckFailure("当前行的[数量]还没有填写呢！", "SPLIT_NUM");
        row.set("YPBM", package);
        if (row.number("CBBL") == 0 && sum < 100)
            row.set("CBBL", RoundMoney(i + 1 < count ? 100.0 / count : 100 - sum));
        sum = RoundDecimals(4, sum + row.number("CBBL"));
    }
    if (count > 0 && sum != 100)
        throw CheckFailure("[分摊成本比例]的合计不等于100！", "CBBL");
    FormDM->MainConnection->write([&](Transaction& transaction) { definition.apply(transaction); });
}
