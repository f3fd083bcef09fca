#include "tests/support/pharmacy/business.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "counter/checkout.h"
#include "counter/shift.h"
#include "demonstration/demonstration.h"
#include "demonstration/story.h"
#include "gsp/maintenance/batchrows.h"
#include "gsp/maintenance/maintenance.h"
#include "gsp/registers/registers.h"
#include "ledger/books/voucher.h"
#include "masterdata/lookup/supervision.h"
#include "members/value/documents.h"
#include "purchase/arrivals/arrival.h"
#include "purchase/goodsreceipt.h"
#include "purchase/orders/purchaseorder.h"
#include "purchase/returns/purchasereturn.h"
#include "sales/orders/salesorder.h"
#include "sales/prescriptions/prescription.h"
#include "sales/replenishment/replenishment.h"
#include "sales/salepayment.h"
#include "sales/salesreturn.h"
#include "settlement/accountdocument.h"
#include "settlement/amortisation.h"
#include "settlement/moneytransfer.h"
#include "settlement/paymentdocument.h"
#include "settlement/writeoff.h"
#include "stock/assembly/assembly.h"
#include "stock/counting/costadjustment.h"
#include "stock/counting/stocktaking.h"
#include "stock/opening/opening.h"
#include "stock/prices/pricedocument.h"
#include "stock/simplestock.h"
#include "stock/transfer/arrival.h"
#include "stock/transfer/transfer.h"
#include "stock/unpacking/unpacking.h"

namespace {

// Few of each, so that documents meet in the same rows.
const QStringList drugs = {"01020002", "01090004", "02010002", "01040002", "02030002"};
const QStringList members = {"3010001", "3010002", "3010003"};
const QStringList suppliers = {"10001", "1010001"}, clinics = {"2010001", "2010002"};
const char bag[] = "060001", service[] = "060002"; // kept without batches, and not at all
const char supervised[] = "01050004";

const Typed inShop = {{"BMBM", "01"}, {"JBRBM", "0001"}};
const Typed inStorehouse = {{"BMBM", "01"}, {"CKBM", "0101"}, {"JBRBM", "0006"}};

Typed byAnyMethod(Hands& hands) {
    return {{"JSFSBM", hands.oneOf({"01", "02", "09"})}};
}

// Spread over several accounts, where the method is for that.
void audit(Hands& hands, Document& document) {
    auto* payment = dynamic_cast<PaymentLines*>(&document);
    if (payment && payment->settlement.count() > 1) {
        const Row first = payment->settlement.at(0);
        const double part = RoundMoney(first.number("JSJE") / hands.any(2, 4));
        payment->settlement.at(1).set("JSJE", part);
        first.set("JSJE", first.number("JSJE") - part);
    }
    audit(document);
}

void enterDrugs(Hands& hands, GoodsDocument& document, int most) {
    for (int lines = hands.any(1, 3); lines > 0; --lines) {
        const QString drug = hands.oneOf(drugs);
        enterLine(document, drug, {{document.goods.quantity, hands.any(1, most)}});
    }
}

// What is posted afterwards follows the new rule, what was posted before stays right.
void switchOption(Hands& hands) {
    static const QList<std::pair<QString, QVariantList>> options = {
        {"ALLOW_FKC", {"T", "F"}},
        {"JG_AUTO", {"T", "F"}},
        {"JJ_GZFS", {"DJ", "DJ_HS", "YJ", "YJ_HS"}},
        {"SJ_GZFS", {"DJ", "DJ_HS", "YJ", "YJ_HS"}},
        {"DJ_PDD", {"成本价", "零售价"}},
        {"RT", {0, 3, 13}},
        {"JD", {0, 1, 2}},
        {"JF", {1, 10, 0.7}},
        {"DX", {3, 10, 100}},
        {"QCDZ_QY", {"T", "F"}},
        {"QCDZ_BL", {95, 88.8, 100}},
        {"QCDZ_JFBS", {0, 1, 2}},
        {"CF_NEED", {"T", "F"}},
        {"GenerateDHD", {"T", "F"}},
        {"GenerateSHD", {"T", "F"}},
        {"GenerateYSD", {"T", "F"}},
        {"GenerateCFD_HT", {"T", "F"}},
        {"GenerateCFD_QT", {"T", "F"}},
    };
    const auto& [name, values] = options[hands.any(0, int(options.size()) - 1)];
    FormDM->MainConnection->execute("update GG_XTBL set " + name + " = ?",
                                    {values[hands.any(0, int(values.size()) - 1)]});
    FormDM->LoadOptions();
}

void enterBatch(Document& document, const Row& line, const QString& batch) {
    const QDate newYear(FormDM->BusinessDate.year(), 1, 1);
    enterCells(document, line,
               {{"SCPH", batch}, {"SCRQ", newYear.addDays(-30)}, {"YXQZ", newYear.addYears(3)}});
}

void enterBatches(Hands& hands, Document& document) {
    for (int i = 0; i < document.lines.count(); ++i)
        enterBatch(document, document.lines.at(i), hands.oneOf({"N1", "N2"}));
}

// All of it, a part or nothing; now and then the odd cents are written down.
void payAtOnce(Hands& hands, Document& document, const QString& field = "XJS") {
    if (hands.oneIn(4))
        enterHeader(document, {{"TJE", hands.any(1, 99) / 100.0}});
    enterHeader(document, {{field, RoundMoney(document.head().number("YJS") * hands.any(0, 2) / 2)}});
}

// --- opening

void openStock() {
    OpeningStock stock;
    stock.startNew();
    enterHeader(stock, {{"BMBM", "01"}});
    for (const QString& drug : drugs)
        enterBatch(stock, enterLine(stock, drug, {{"CKBM", "0101"}, {"SL", 150}}), "QC1");
    audit(stock);
}

void openPartners() {
    FormDM->MainConnection->execute("update BM_WLDW set LJXF = 0, LJJF = 0, DXJF = 0, SYJF = 0");
    OpeningPartnerBalances balances;
    balances.startNew();
    for (const auto& [partner, kind, amount] : {std::tuple(clinics[0], "应收账款", 360),
                                                {suppliers[0], "应付账款", 420},
                                                {members[0], "会员充值", 300},
                                                {members[0], "会员积分", 3000},
                                                {members[1], "会员积分", 800},
                                                {members[0], "累计消费", 3000}})
        enterCells(balances, balances.appendLine(),
                   {{"DWBM", partner}, {"KXLX", kind}, {"YJS", amount}, {"BMBM", "01"}, {"JBRMC", "0001"}});
    audit(balances);
}

void openAccounts() {
    OpeningAccountBalances accounts;
    accounts.startNew();
    for (const char* name : {"库存商品", "应收账款", "应付账款", "预收账款"})
        accounts.pull(name);
    enterCells(accounts, accounts.lines.find({{"KMBM", "1002"}}), {{"NC_JF", 200000}});
    enterCells(accounts, accounts.lines.find({{"KMBM", "3101"}}),
               {{"NC_DF", accounts.trialBalance().difference}});
    audit(accounts);
}

// --- purchases

template <class Kind, class... Arguments> Kind& startPurchase(Hands& hands, const Arguments&... arguments) {
    Kind& document = hands.start<Kind>(arguments...);
    enterHeader(document, Typed{{"DWBM", hands.oneOf(suppliers)}} + inShop);
    if (document.header.has("JSFSBM"))
        enterHeader(document, byAnyMethod(hands));
    return document;
}

void orderGoods(Hands& hands) {
    auto& order = startPurchase<PurchaseOrder>(hands);
    enterDrugs(hands, order, 40);
    enterHeader(order, {{"YJS", hands.oneIn(2) ? hands.money(30) : 0}});
    audit(hands, order);
}

const char openOrders[] = "select distinct Z.ID from DHD_ZB Z join DHD_MX M on M.ID = Z.ID where "
                          "Z.SH = 'T' and M.WDSL > 0 order by Z.ID";

void receiveOrdered(Hands& hands) {
    const QString order = hands.valueOf(openOrders);
    auto& receipt = startPurchase<GoodsReceipt>(hands);
    receipt.copyDocument({"DHD", "WDSL", true}, order);
    enterCells(receipt, receipt.lines.at(0), {{"SL", hands.any(1, 20)}});
    for (int i = receipt.lines.count() - 1; i > 0; --i)
        if (receipt.lines.at(i).number("SL") == 0)
            receipt.removeLine(receipt.lines.at(i));
    enterBatches(hands, receipt);
    payAtOnce(hands, receipt);
    audit(hands, receipt);
}

void receiveGoods(Hands& hands) {
    auto& receipt = startPurchase<GoodsReceipt>(hands);
    enterDrugs(hands, receipt, 60);
    enterCells(receipt, receipt.lines.at(0), {{"DJ", hands.money(4)}});
    const Row pack = enterLine(receipt, supervised, {{"SL", 1}});
    enterBatches(hands, receipt);
    enterLine(receipt, service, {{"SL", 2}, {"DJ", 1.2}});
    AppendSupervisionCode(receipt.head(), pack, receipt.codes, "RKD",
                          QString("8123456%1").arg(hands.random.generate(), 13, 10, QChar('0')), "1");
    payAtOnce(hands, receipt);
    audit(hands, receipt);
}

void inspectDelivery(Hands& hands) {
    auto& note = startPurchase<Arrival>(hands, receivingNoteKind);
    if (hands.oneIn(2))
        note.copyDocument(receivingNoteKind.terms.sources.first(), hands.valueOf(openOrders));
    else
        enterDrugs(hands, note, 30);
    enterBatches(hands, note);
    audit(hands, note);
    auto& acceptance = startPurchase<Arrival>(hands, acceptanceKind);
    acceptance.copyDocument(acceptanceKind.terms.sources.last(), note.number());
    audit(hands, acceptance);
    auto& receipt = startPurchase<GoodsReceipt>(hands);
    receipt.copyDocument({"YSD", "HGSL", true}, acceptance.number());
    audit(hands, receipt);
}

// The same goods a second time: refused, unless the first receipt was taken back.
void receiveAgain(Hands& hands) {
    const QString acceptance = hands.valueOf("select ID from YSD_ZB where SH = 'T' order by ID");
    auto& receipt = startPurchase<GoodsReceipt>(hands);
    receipt.copyDocument({"YSD", "HGSL", true}, acceptance);
    audit(hands, receipt);
}

void returnToSupplier(Hands& hands) {
    auto& back = startPurchase<PurchaseReturn>(hands);
    if (hands.oneIn(2)) {
        const QString receipt = hands.valueOf("select ID from RKD_ZB where SH = 'T' order by ID");
        back.copyDocument({"RKD", "SL"}, receipt);
        enterCells(back, back.lines.at(0), {{"SL", hands.any(1, 3)}});
    } else {
        enterDrugs(hands, back, 6);
    }
    payAtOnce(hands, back);
    audit(hands, back);
}

// --- sales

void payAtCounter(Hands& hands, Sale& sale) {
    SalePayment payment(sale);
    const auto pay = [&](int kind, double amount) {
        const Row line = payment.lines.find({{"LX", kind}});
        payment.checkAmount(line, amount);
        line.set("SK", amount);
        payment.amountChanged(line);
    };
    if (sale.isMember() && hands.oneIn(2))
        pay(PaidBy::StoredValue, RoundMoney(payment.due() / hands.any(1, 2)));
    else if (payment.takesPoints() && hands.oneIn(3))
        payment.payWithPoints();
    if (payment.open() > 0)
        pay(PaidBy::Cash, std::ceil(payment.open()));
    payment.finish();
}

Sale& startAtCounter(Hands& hands) {
    auto& sale = hands.start<Sale>();
    sale.options.atCounter = true;
    sale.startNew();
    return sale;
}

void finishAtCounter(Hands& hands, Sale& sale) {
    checkOut(sale, hands.asker, [&] {
        payAtCounter(hands, sale);
        return true;
    });
}

void sellAtCounter(Hands& hands) {
    Sale& sale = startAtCounter(hands);
    if (hands.oneIn(2))
        sale.enterPartner(hands.oneOf(members), false, hands.asker);
    enterDrugs(hands, sale, 3);
    if (hands.oneIn(3))
        enterLine(sale, hands.oneOf({bag, service}));
    finishAtCounter(hands, sale);
}

void dispense(Hands& hands) {
    Prescription paper(hands.oneOf(members));
    paper.startNew();
    enterHeader(paper, {{"CFLY", "江州市人民医院"},
                        {"CFLX", "西药处方"},
                        {"CFYS", "沈立新"},
                        {"TPRY", "赵强"},
                        {"ZDJG", "高血压"}});
    enterCells(paper, paper.appendLine(),
               {{"YPBM", "01030002"}, {"SL", hands.any(1, 2)}, {"YFYL", "每日一次"}});
    paper.save();
    actAs("0002", FormDM->MainConnection->now(), [&] {
        paper.advance(StateChange::verdict({FormDM->UserName, true, "用法用量适宜"}));
    });
    Sale& sale = startAtCounter(hands);
    sale.takePrescription(paper.number(), hands.asker);
    finishAtCounter(hands, sale);
}

// The consulting room sells from the shop's stock.
void sellBySlip(Hands& hands) {
    auto& sale = hands.start<Sale>();
    enterHeader(sale, Typed{{"DWBM", hands.oneOf(clinics)}} + byAnyMethod(hands));
    enterHeader(sale, hands.oneIn(4) ? Typed{{"BMBM", "0101"}, {"JBRBM", "0009"}} : inShop);
    enterDrugs(hands, sale, 8);
    payAtOnce(hands, sale, "SK");
    audit(hands, sale);
}

void takeOrder(Hands& hands) {
    auto& order = hands.start<SalesOrder>();
    enterHeader(order, Typed{{"DWBM", hands.oneOf(clinics)}} + inShop + byAnyMethod(hands));
    enterDrugs(hands, order, 10);
    enterHeader(order, {{"YJS", hands.oneIn(2) ? hands.money(5) : 0}});
    audit(hands, order);
}

void deliverOrder(Hands& hands) {
    Dataset order =
        hands.rowOf("select distinct Z.ID, Z.DWBM from XDD_ZB Z join XDD_MX M on M.ID = Z.ID where "
                    "Z.SH = 'T' and M.WFSL > 0 order by Z.ID");
    auto& sale = hands.start<Sale>();
    enterHeader(sale, Typed{{"DWBM", order.current().text("DWBM")}} + inShop + byAnyMethod(hands));
    sale.copyLines("XDD", order.current().text("ID"), hands.asker);
    if (!sale.lines.isEmpty() && hands.oneIn(2))
        enterCells(sale, sale.lines.at(0), {{"XS", hands.any(1, 4)}});
    audit(hands, sale);
}

void takeSaleBack(Hands& hands) {
    const QString sale = hands.valueOf("select ID from XSD_ZB where SH = 'T' order by ID");
    auto& back = hands.start<SalesReturn>();
    back.copySale(sale);
    if (hands.oneIn(2) && back.lines.at(0).number("SL") > 0)
        enterCells(back, back.lines.at(0), {{"XS", 1}});
    const bool wasCash = back.head().text("JSFSBM") == "01"; // what lay on a card goes back there
    enterHeader(back, {{"JSFSBM", back.isMember() && (!wasCash || hands.oneIn(2)) ? "03" : "01"}});
    enterHeader(back, {{"XJS", hands.oneIn(3) ? 0 : back.head().number("YJS") - back.unpaid()}});
    audit(hands, back);
}

void listShortages(Hands& hands) {
    auto& list = hands.start<Replenishment>();
    enterHeader(list, inShop);
    enterDrugs(hands, list, 20);
    audit(hands, list);
}

void handOver(Hands&) {
    Shift().handOver("0004");
}

// --- stock

void transfer(Hands& hands) {
    auto& transfer = hands.start<Transfer>();
    if (hands.oneIn(3))
        enterHeader(
            transfer,
            {{"DCBMBM", "02"}, {"DCCKBM", "0201"}, {"DRBMBM", "01"}, {"DRCKBM", "0101"}, {"JBRBM", "0010"}});
    else
        enterHeader(
            transfer,
            {{"DCBMBM", "01"}, {"DCCKBM", "0101"}, {"DRBMBM", "02"}, {"DRCKBM", "0201"}, {"JBRBM", "0006"}});
    for (const char* drug : {"01020002", "02010002"})
        enterLine(transfer, drug, {{"SL", hands.any(1, 8)}});
    audit(hands, transfer);
}

void acceptTransfer(Hands& hands) {
    const QString number = hands.valueOf("select ID from DBD_ZB where SH = 'T' and YS <> 'T' order by ID");
    takeArrivalStep(receiptStep, true, number);
    takeArrivalStep(acceptanceStep, true, number);
    if (hands.oneIn(3))
        for (const bool confirm : {false, true})
            takeArrivalStep(acceptanceStep, confirm, number);
}

auto moveSimply(const SimpleStockKind& kind) {
    return [&kind](Hands& hands) {
        auto& document = hands.start<SimpleStockDocument>(kind);
        enterHeader(document, inStorehouse);
        enterDrugs(hands, document, 4);
        if (!kind.leavesStock)
            enterBatches(hands, document);
        audit(hands, document);
    };
}

// A loan, or the return of one that is open.
auto lend(const SimpleStockKind& kind) {
    return [&kind](Hands& hands) {
        const Dataset open = FormDM->MainConnection->select(
            QString("select YPBM, SCPH from KC_KCDTB where CKBM = '0101' and %1 > 0 order by YPBM, SCPH")
                .arg(kind.leavesStock ? "JRSL" : "JCSL"));
        const bool comesBack = !open.isEmpty() && hands.oneIn(2);
        auto& document = hands.start<SimpleStockDocument>(kind);
        enterHeader(document, Typed{{"LX", int(comesBack)}, {"DWBM", clinics[0]}} + inStorehouse);
        if (comesBack)
            enterBatch(document, enterLine(document, open.at(0).text("YPBM")), open.at(0).text("SCPH"));
        else
            enterDrugs(hands, document, 4);
        if (!comesBack && !kind.leavesStock)
            enterBatches(hands, document);
        audit(hands, document);
    };
}

void count(Hands& hands) {
    auto& count = hands.start<Stocktaking>();
    enterHeader(count, inStorehouse);
    const Row line = enterLine(count, hands.oneOf(drugs));
    enterCells(count, line, {{"SPSL", std::max(0, line.integer("ZMSL") + (hands.oneIn(2) ? 2 : -1))}});
    count.selectAll(true);
    audit(hands, count);
}

// A batch goes back whole for less than it cost, which leaves a value on nothing.
void adjustCost(Hands& hands) {
    const QString batch = QString("R%1").arg(hands.any(1, 99999));
    auto& receipt = startPurchase<GoodsReceipt>(hands);
    enterBatch(receipt, enterLine(receipt, "01070001", {{"CKBM", "0101"}, {"SL", 5}, {"DJ", 4}}), batch);
    audit(hands, receipt);
    auto& back = startPurchase<PurchaseReturn>(hands);
    const Row line = enterLine(back, "01070001");
    back.chooseBatch(line, batch, "0101");
    enterCells(back, line, {{"SL", 5}, {"DJ", 3.7}});
    audit(hands, back);
    auto& adjustment = hands.start<CostAdjustment>();
    enterHeader(adjustment, inStorehouse);
    audit(hands, adjustment);
}

void unpack(Hands& hands) {
    auto& unpacking = hands.start<Unpacking>();
    enterHeader(unpacking, inStorehouse + Typed{{"YPBM", "01020004"}, {"SL", hands.any(1, 3)}});
    audit(hands, unpacking);
}

void assemble(Hands& hands) {
    auto& assembly = hands.start<Assembly>();
    enterHeader(assembly, inStorehouse + Typed{{"YPBM", "030014"},
                                               {"SL", hands.any(1, 7)},
                                               {"SCPH", "T1"},
                                               {"FY", hands.money(9)}});
    audit(hands, assembly);
}

auto changePrices(const PriceKind& kind) {
    return [&kind](Hands& hands) {
        auto& prices = hands.start<PriceDocument>(kind);
        enterHeader(prices, inShop);
        const Row line = enterLine(prices, hands.oneOf(drugs));
        enterCells(prices, line, {{"LSJ", RoundMoney(line.number("LSJ") + hands.money(2))}});
        audit(hands, prices);
    };
}

// --- money

// For what is open, or in advance; sometimes a part is forgiven.
auto pay(const PaymentKind& kind, const QStringList& partners) {
    return [&kind, partners](Hands& hands) {
        auto& payment = hands.start<PaymentDocument>(kind);
        enterHeader(payment, Typed{{"BJ", hands.oneIn(3) ? "T" : "F"}, {"DWBM", hands.oneOf(partners)}} +
                                 inShop + byAnyMethod(hands));
        enterHeader(payment, {{"ZJE", hands.money(300)}});
        payment.allocate();
        if (!payment.isAdvance() && payment.head().number("ZJE") > 1 && hands.oneIn(3))
            enterHeader(payment, {{"TJE", 0.5}});
        audit(hands, payment);
    };
}

void writeOff(Hands& hands) {
    Dataset both = hands.rowOf("select BM, 0 as XH from BM_WLDW where YUSYE > 0 and YINSYE > 0 union all "
                               "select BM, 1 from BM_WLDW where YUFYE > 0 and YINFYE > 0 union all "
                               "select BM, 2 from BM_WLDW where YINSYE > 0 and YINFYE > 0 order by 1, 2");
    auto& writeOff = hands.start<WriteOff>();
    enterHeader(writeOff,
                Typed{{"LX", both.current().integer("XH")}, {"DWBM", both.current().text("BM")}} + inShop);
    writeOff.AutoAllocateWriteOff(writeOff.list(1).sum("WJS") < writeOff.list(2).sum("WJS") ? 1 : 2);
    audit(hands, writeOff);
}

// Income, an expense, or one that is paid ahead.
auto bookOn(const AccountKind& kind, const QString& account) {
    return [&kind, account](Hands& hands) {
        auto& document = hands.start<AccountDocument>(kind);
        if (kind.open && !hands.oneIn(4))
            enterHeader(document, {{"DWBM", hands.oneOf(suppliers)}});
        enterHeader(document, inShop + byAnyMethod(hands));
        enterCells(document, document.lines.current(),
                   {{"KMBM", account}, {kind.amount, RoundMoney(50 + hands.money(200))}});
        if (kind.open && !document.head().isEmpty("DWBM"))
            enterHeader(document, {{"XJS", hands.oneIn(3) ? QVariant("") : hands.any(0, 2) * 20}});
        audit(hands, document);
    };
}

void amortise(Hands& hands) {
    if (!FormDM->MainConnection->value("select 1 from FSD_ZB where SH = 'T'").isValid())
        bookOn(prepaidKind, "1301")(hands);
    auto& month = hands.start<Amortisation>();
    if (month.lines.isEmpty())
        throw Failure("nothing to amortise");
    enterHeader(month, {{"KMBM", "5502"}});
    enterCells(month, month.lines.at(0), {{"XTX", hands.money(20)}});
    audit(hands, month);
}

void takeCashToBank(Hands& hands) {
    auto& transfer = hands.start<MoneyTransfer>();
    enterHeader(transfer, {{"ZC_KMBM", "1001"}, {"ZR_KMBM", "1002"}, {"JE", hands.money(300)}});
    audit(hands, transfer);
}

void bookByHand(Hands& hands) {
    auto& voucher = hands.start<Voucher>();
    const double amount = hands.money(90);
    for (const auto& [account, side] : {std::pair("5501", "JFJE"), {"1001", "DFJE"}})
        enterCells(voucher, voucher.appendLine(), {{"ZY", "零星开支"}, {"KMBM", account}, {side, amount}});
    audit(hands, voucher);
}

// --- members

void topUp(Hands& hands) {
    auto& topUp = hands.start<TopUp>();
    enterHeader(topUp, Typed{{"DWBM", hands.oneOf(members)}, {"LXBM", "02"}, {"JSFSBM", "01"}} + inShop);
    audit(hands, topUp);
}

void redeem(Hands& hands) {
    const QString member = hands.valueOf("select BM from BM_WLDW where SYJF > 300 order by BM");
    auto& redemption = hands.start<Redemption>();
    enterHeader(redemption, Typed{{"DWBM", member}, {"DXJF", hands.any(50, 300)}, {"DXNR", "抽纸"}} + inShop);
    audit(hands, redemption);
}

// --- quality

void approveNotice(const QualityListKind& list, const QString& drug, const QString& reason) {
    QualityRecord notice(*list.record);
    notice.create();
    notice.takeDrug(notice.findDrugs(drug, true).at(0));
    notice.changed("YPBM");
    notice.head().set(reason, "复查");
    notice.save();
    notice.approve(true);
}

void stopSale(Hands& hands) {
    approveNotice(saleStops, hands.oneOf(drugs), "TSYY");
}

void resumeSale(Hands& hands) {
    approveNotice(saleResumptions,
                  hands.valueOf("select YPBM from KC_KCDTB where BMBM = '01' and ZT = 1 order by YPBM"),
                  "BZ");
}

void recordTransport(Hands& hands) {
    QualityRecord carrier(*carriers.record);
    carrier.create();
    carrier.head().set("DWMC", "江州安达物流有限公司");
    carrier.head().set("FZR", "钱进");
    carrier.save();
    QualityRecord transport(*transports.record);
    transport.create(carrier.head().value("ID"));
    transport.takePartner(FindPartners(hands.oneOf(clinics), {.exact = true}).at(0));
    for (const auto& [field, value] :
         Typed{{"FHDZ", "本店"}, {"JSY", "罗勇"}, {"CPH", "江A10236"}, {"YPJS", 2}})
        transport.head().set(field, value);
    transport.save();
    transport.approve(true);
}

auto plan(const QualityRecordKind& kind) {
    return [&kind](Hands&) {
        QualityRecord plan(kind);
        plan.create();
        plan.head().set("JHSM", "近效期药品");
        BatchRows(plan.lines, "01").generate({.expiresWithin = 90});
        plan.approve(true);
    };
}

// --- what must be refused

void sellTooMuch(Hands& hands) {
    auto& sale = hands.start<Sale>();
    enterHeader(sale, Typed{{"DWBM", clinics[1]}} + inShop + byAnyMethod(hands));
    enterDrugs(hands, sale, 2);
    enterLine(sale, bag, {{"XS", 2000}});
    audit(hands, sale);
}

} // namespace

void openPharmacy(const QDate& day) {
    actAs(AdministratorCode, day.startOfDay(), [] {
        makeDemonstrationBase();
        FormDM->MainConnection->execute("update BM_YP set RT = 13 where BM like '01%'");
        FormDM->MainConnection->execute("update BM_YP set JJ = 1.2 where BM = ?", {service});
        FormDM->MainConnection->execute(
            "insert into YP_ASS (YPBM, ASS_YPBM, ASS_NUM) values ('030014', ?, 1)", {service});
        // In the year of the first receipt: opening documents hide the years before their own.
        const QDate first =
            FormDM->MainConnection->select("select min(RQ) as RQ from RKD_ZB", {}, "RKD_ZB").at(0).date("RQ");
        actAs(AdministratorCode, first.startOfDay(), [] {
            openStock();
            openPartners();
            openAccounts();
        });
    });
}

const QList<Business>& allBusiness() {
    static const QList<Business> all = {
        {"DHD", 6, orderGoods},
        {"RKD of an order", 6, receiveOrdered},
        {"RKD", 10, receiveGoods},
        {"SHD", 3, inspectDelivery},
        {"RKD of a used YSD", 3, receiveAgain},
        {"THD", 6, returnToSupplier},
        {"XSD at the counter", 40, sellAtCounter},
        {"XSD", 14, sellBySlip},
        {"CFD", 3, dispense},
        {"XDD", 6, takeOrder},
        {"XSD of an order", 7, deliverOrder},
        {"XTD", 10, takeSaleBack},
        {"BHD", 3, listShortages},
        {"JBD", 3, handOver},
        {"DBD", 10, transfer},
        {"arrival of a DBD", 6, acceptTransfer},
        {"BSD", 4, moveSimply(lossKind)},
        {"BYD", 4, moveSimply(overageKind)},
        {"ORD", 5, lend(otherInKind)},
        {"OCD", 5, lend(otherOutKind)},
        {"PDD", 5, count},
        {"TZD", 3, adjustCost},
        {"CLD", 4, unpack},
        {"ASS", 4, assemble},
        {"TJD", 3, changePrices(adjustmentKind)},
        {"CXD", 3, changePrices(promotionKind)},
        {"SKD", 12, pay(receiptKind, clinics + suppliers.first(1))},
        {"FKD", 12, pay(paymentKind, suppliers + clinics.first(1))},
        {"HXD", 8, writeOff},
        {"SRD", 4, bookOn(incomeKind, "5301")},
        {"ZCD", 4, bookOn(expenseKind, "5502")},
        {"FSD", 3, bookOn(prepaidKind, "1301")},
        {"TXD", 4, amortise},
        {"ZZD", 3, takeCashToBank},
        {"JZPZ", 3, bookByHand},
        {"CZD", 6, topUp},
        {"DFD", 4, redeem},
        {"TSTZD", 2, stopSale},
        {"JTTZD", 6, resumeSale},
        {"YPYSD", 1, recordTransport},
        {"YHJH", 1, plan(maintenancePlan)},
        {"JCJH", 1, plan(displayCheckPlan)},
        {"XSD of too much", 3, sellTooMuch},
        {"option", 40, switchOption},
        {"undo", 60, &Hands::undoOne},
    };
    return all;
}

const Business& business(const QString& name) {
    const auto found = std::ranges::find(allBusiness(), name, &Business::name);
    if (found == allBusiness().end())
        qFatal("no such business: %s", qPrintable(name));
    return *found;
}
