/*
 * Takes what a customer pays for one sale and writes it to the sale's settlement. Editing happens
 * on `lines`, a working set of the payment methods laid over the settlement; each change there
 * ends in recalculate(), which splits what was tendered into payment and change. finish() copies
 * the lines back to the sale, while abandon() and reset() go back to what had really been
 * received. Phone and insurance payments can't be undone by closing a window, so keepRequest()
 * stores an open request and later its result, and requireNoRequest() bars new payments while one
 * is unanswered. Vouchers, points and stored value have limits of their own, tested before an
 * amount is set.
 */
#include "sales/salepayment.h"

#include "core/data/doubt.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"

namespace {

bool isPhone(int kind) {
    return kind == PaidBy::Alipay || kind == PaidBy::WeChatPay;
}

QString nameOf(int kind) {
    static const QHash<int, QString> names = {{PaidBy::InsuranceCard, "医保卡"},
                                              {PaidBy::Voucher, "代金券"},
                                              {PaidBy::Alipay, "支付宝支付"},
                                              {PaidBy::WeChatPay, "微信支付"},
                                              {PaidBy::Points, "积分兑现金"}};
    return names.value(kind);
}

// Must follow each change of the settlement's rows: it numbers them from 1 and renews the header's
// totals. With YJS 100 and rows whose JSJE add up to 60, WJS becomes 40.
void sumSettlement(const Row& header, Dataset& settlement) {
    for (int i = 0; i < settlement.count(); ++i) {
        settlement.at(i).set("ID", header.value("ID"));
        settlement.at(i).set("XH", i + 1);
    }
    const double paid = settlement.sum("JSJE");
    header.set("SK", settlement.sum("SK"));
    header.set("ZL", settlement.sum("ZL"));
    header.set("XJS", paid);
    header.set("EJS", paid);
    header.set("WJS", header.number("YJS") - paid);
}

} // namespace

// Insurance and phone payments count as money here, since just the three listed kinds are left
// out.
bool isMoney(const RowView& payment) {
    return !QList<int>{PaidBy::StoredValue, PaidBy::Voucher, PaidBy::Points}.contains(payment.integer("LX"));
}

// Adds JSJE, which is net of change, and not the tendered SK.
double moneyIn(const Dataset& payments) {
    double money = 0;
    for (int i = 0; i < payments.count(); ++i)
        money += isMoney(payments.at(i)) ? payments.at(i).number("JSJE") : 0;
    return money;
}

// Compares what each method had brought before (YJSJE) with what it brings now (JSJE). Empty when
// nothing goes back, so that callers can test the text itself.
QString moneyGoingBack(const Dataset& payments, bool isDeleted) {
    QStringList ways;
    double all = 0;
    for (int i = 0; i < payments.count(); ++i) {
        const RowView payment = payments.at(i);
        const double stays = isDeleted ? 0 : payment.number("JSJE"),
                     back = snapped(payment.number("YJSJE") - stays);
        // A method that grew isn't set off against one that shrank: cash from 50 to 30 and phone
        // from 0 to 20 still tells the user to return 20 in cash.
        if (!isMoney(payment) || back <= 0)
            continue;
        all += back;
        ways << payment.text("MC") + ShortestNumber(back);
    }
    return ways.isEmpty() ? QString()
                          : "请退还顾客" + ShortestNumber(snapped(all)) + "元(" + ways.join("，") + ")！";
}

// SKSR marks an amount that was typed in the office, see amountChanged(). Such an amount did not
// come through the phone service and may still be edited.
bool isFromPhone(const RowView& payment) {
    return isPhone(payment.integer("LX")) && payment.number("SK") != 0 && !payment.flag("SKSR");
}

// --- vouchers

VoucherOffer offeredVouchers(const RowView& options, double amount, double nonDiscountable, bool isMember) {
    VoucherOffer offer{.inUse = options.flag("DJQ_QY"), .byNumber = !options.flag("DJQ_BH")};
    // Tiers are measured against this base, from which goods without discount are taken when
    // DJQ_DZ is set.
    const double base = snapped(amount - (options.flag("DJQ_DZ") ? nonDiscountable : 0));
    offer.open = offer.inUse && base > 0 && (isMember || !options.flag("DJQ_HY"));
    if (!offer.open)
        return offer;

    const auto threshold = [&](int tier) { return options.number(QString("DJQ_MZJE%1").arg(tier)); };
    const auto deductible = [&](int tier) { return options.number(QString("DJQ_DKJE%1").arg(tier)); };
    bool anyThreshold = false;
    int reached = 0;
    // The highest-numbered tier that is met wins, whatever the order of the thresholds.
    for (int tier = 1; tier <= 5; ++tier) {
        anyThreshold = anyThreshold || threshold(tier) > 0;
        if (threshold(tier) > 0 && threshold(tier) <= base)
            reached = tier;
    }
    // Thresholds exist but none is met, or the one met deducts nothing: no limit or hint is worked
    // out. Without any threshold the whole base may be paid by voucher.
    if (anyThreshold && (reached == 0 || deductible(reached) == 0))
        return offer;

    // The tier counts once for each time its threshold is reached. With a base of 230 and a tier
    // of 10 off per 100, times is 2 and the limit 20.
    const double step = reached ? threshold(reached) : 0;
    const double times = reached ? RoundDecimals(0, base / step) : 0;
    offer.limit = reached ? snapped(times * deductible(reached)) : base;
    offer.hint =
        QString("消费已满%1元，可抵扣代金券%2元。").arg(ShortestNumber(base), ShortestNumber(offer.limit));
    if (!reached)
        return offer;

    // The next goal is one more multiple of this tier, or the next tier if that comes no later.
    // For a base of 230 and 10 per 100 it is 300 for 30; a next tier at 250 would take its place.
    double next = (times + 1) * step, nextDeductible = (times + 1) * deductible(reached);
    if (reached < 5 && threshold(reached + 1) > 0 && threshold(reached + 1) <= next) {
        next = threshold(reached + 1);
        nextDeductible = deductible(reached + 1);
    }
    // At an exact multiple, say 200, the goal is a full step away and the hint is left out.
    if (snapped(next - base) < step)
        offer.hint += QString("若再消费%1元，即可抵扣代金券%2元。")
                          .arg(ShortestNumber(snapped(next - base)), ShortestNumber(nextDeductible));
    return offer;
}

// --- the lines

// Customers count with the tax.
static VoucherOffer offeredFor(const Sale& sale) {
    // Lines without the DZ flag count as not discountable, by their HJ so that they match the ZHJ
    // they are taken from.
    double nonDiscountable = 0;
    for (int i = 0; i < sale.lines.count(); ++i)
        if (const RowView line = sale.lines.at(i); !line.flag("DZ"))
            nonDiscountable += line.number("HJ");
    return offeredVouchers(FormDM->Options(), sale.head().number("ZHJ"), nonDiscountable, sale.isMember());
}

// Without a voucher scheme there is no bound, hence infinity: comparing with it or taking the
// minimum changes nothing.
double mostByVoucher(const Sale& sale) {
    const VoucherOffer offer = offeredFor(sale);
    return offer.inUse ? offer.limit : std::numeric_limits<double>::infinity();
}

// `before_` keeps the settlement as it was on entry, for abandon() to restore in the office. The
// voucher offer has to be known before offerMethods(), which hides the voucher line when vouchers
// aren't in use.
SalePayment::SalePayment(Sale& sale, PaymentServices services)
    : lines(Dataset::ofTable("XSD_JS")), sale_(sale), before_(sale.settlement),
      services_(std::move(services)) {
    if (sale_.options.atCounter && !sale_.isAudited()) {
        vouchers_ = offeredFor(sale_);
        // A voucher beyond the amount due could neither be accepted nor be made smaller.
        vouchers_.limit = std::min(vouchers_.limit, due());
    }
    offerMethods();
}

// Builds the lines anew: first the methods that can be chosen, then the sale's settlement on top.
// An audited sale shows its settlement alone and is not recalculated.
void SalePayment::offerMethods() {
    lines.removeAll();
    filledIn_.clear();
    for (int i = 0; i < sale_.methods().count() && !sale_.isAudited(); ++i) {
        const RowView method = sale_.methods().at(i);
        const bool isOffered =
            method.integer("LX") != PaidBy::Voucher || !sale_.options.atCounter || vouchers_.inUse;
        if (method.integer("LX") != PaidBy::SeveralAccounts && isOffered)
            lines.append().copyFrom(method);
    }
    const Dataset& settlement = sale_.settlement;
    for (int i = 0; i < settlement.count(); ++i) {
        // A payment whose method is no longer offered gets a line of its own, so that it doesn't
        // vanish from the sum.
        const Row line = lines.find({{"BM", settlement.at(i).value("BM")}});
        (line ? line : lines.append()).copyFrom(settlement.at(i));
    }
    if (sale_.isAudited())
        return;
    // What the insurance has settled overrides the amount in the settlement.
    if (isInsured())
        if (const Row line = lines.find({{"LX", PaidBy::InsuranceCard}}))
            line.set("SK", insuredAmount());
    recalculate();
}

// Finds the line to start typing in. Kinds above StoredValue give way to the default method, and
// at the counter a phone line is passed over for the first line, as its amount comes from the
// service. Null when there are no lines.
Row SalePayment::usualLine() {
    QString method = sale_.head().text("JSFSBM");
    const RowView chosen = sale_.methods().find({{"BM", method}});
    if (chosen && chosen.integer("LX") > PaidBy::StoredValue) // nobody types there
        method = FormDM->DefaultSettlementCode;
    const Row line = lines.find({{"BM", method}});
    const bool takesText = line && !(sale_.options.atCounter && isPhone(line.integer("LX")));
    return takesText || lines.isEmpty() ? line : lines.at(0);
}

// Shrinkage is summed line by line; a method that now brings more doesn't reduce it.
double SalePayment::goesBack() const {
    double back = 0;
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView line = lines.at(i); isMoney(line))
            back += std::max(0.0, line.number("YJSJE") - line.number("JSJE"));
    return snapped(back);
}

// Throws rather than returning null, so callers use the row unchecked.
Row SalePayment::lineOf(int kind) {
    const Row line = lines.find({{"LX", kind}});
    if (!line)
        throw Failure("没有找到与[" + nameOf(kind) + "]相对应的结算方式！");
    return line;
}

// What the till has filled in gives way to whatever the customer pays with.
void SalePayment::recalculate() {
    // `filledIn_` is the code of the line the till fills by itself. It gets what the other lines
    // leave, or null when they cover everything.
    if (!filledIn_.isEmpty())
        if (const Row line = lines.find({{"BM", filledIn_}}))
            line.set("SK", toBePaid() > 0 ? QVariant(toBePaid()) : QVariant());
    // Change comes from cash alone, the last cash line first. With 86 due, 50 by phone and 100 in
    // cash, 64 is over: cash keeps SK 100, ZL becomes 64 and JSJE 36. `over` never drops below
    // zero, as std::clamp needs its upper bound to be no less than the lower.
    double over = std::max(0.0, snapped(received() - due()));
    for (int i = lines.count() - 1; i >= 0; --i) {
        const Row line = lines.at(i);
        const double tendered = line.number("SK");
        const double change = line.integer("LX") == PaidBy::Cash ? std::clamp(tendered, 0.0, over) : 0;
        over -= change;
        const double paid = snapped(tendered - change);
        line.set("ZL", change != 0 ? QVariant(change) : QVariant());
        line.set("JSJE", paid != 0 ? QVariant(paid) : QVariant());
    }
}

// Tests an amount before it is set and throws if it can't be accepted. It looks at one line by
// itself; the sum over several methods is tested in finish().
void SalePayment::checkAmount(const RowView& line, double amount) const {
    const int kind = line.integer("LX");
    if (amount < 0 && due() >= 0)
        throw Failure("[收款]不能小于0！");
    if (kind != PaidBy::Cash && snapped(amount - std::max(0.0, due())) > 0) // a refund may be split, too
        throw Failure("当前结算方式的[收款]不能大于[应收金额]！");
    // With 86 due, 10086 in cash is refused, 10085 is not.
    if (kind == PaidBy::Cash && snapped(amount - due()) >= 10000) // rather a code than money
        throw Failure("[收款]远大于[应收金额]，请核对！");
    if (kind == PaidBy::Points && amount != 0) // later it would hold up every further attempt
        requirePointsRate();
    // Points needed are the amount times the rate: 5 at 100 points a unit takes 500.
    if (kind == PaidBy::Points && snapped(amount * FormDM->PointsPerCashUnit - pointsLeft()) > 0)
        throw Failure("没有足够的[剩余积分]兑现！");
    if (kind == PaidBy::StoredValue && snapped(amount - cardValue()) > 0)
        throw Failure("卡中没有足够的金额支付！");
    // These amounts have a source other than typing: addVoucher(), the phone service or the
    // insurance. The test of isFromPhone() protects money received by phone when the sale is
    // opened in the office.
    const bool isVoucher = kind == PaidBy::Voucher && vouchers_.inUse;
    if ((isVoucher && vouchers_.byNumber) ||
        (isPhone(kind) && (sale_.options.atCounter || isFromPhone(line))) ||
        (kind == PaidBy::InsuranceCard && isInsured()))
        throw Failure("当前结算方式不能直接输入[收款]！");
    if (isVoucher && snapped(amount - vouchers_.limit) > 0)
        throw Failure("当前结算方式的[收款]不能大于可抵扣代金券金额(" + ShortestNumber(vouchers_.limit) +
                      ")！");
}

// Typed cash counts as paid here, unlike in leftFor(). The filled-in line is left out, or it would
// be measured against itself. Negative when the others exceed what is due.
double SalePayment::toBePaid() const {
    double paid = 0;
    for (int i = 0; i < lines.count(); ++i)
        if (lines.at(i).text("BM") != filledIn_)
            paid += lines.at(i).number("SK");
    return snapped(due() - paid);
}

// A typed line belongs to the user from now on. Were `filledIn_` still to name it, recalculate()
// would overwrite the entry.
void SalePayment::amountChanged(const Row& line) {
    if (line.text("BM") == filledIn_)
        filledIn_.clear();
    // The points noted by payWithPoints() no longer fit a typed amount.
    line.set("DXJF", QVariant());
    line.set("SKSR", !sale_.options.atCounter);
    recalculate();
}

// addVoucher() builds the list of numbers and checks each against the database; typing there would
// bypass that and leave the amount unchanged.
void SalePayment::checkNumber(const RowView& line) const {
    if (line.integer("LX") == PaidBy::Voucher && vouchers_.inUse && vouchers_.byNumber)
        throw Failure("不能在[票据号码]中直接填写代金券的号码！");
}

// --- payments that need more than an amount

double SalePayment::pointsLeft() const {
    // Who isn't a member has zero points, and likewise a zero card value below, so checkAmount()
    // refuses both kinds for him.
    return sale_.isMember() ? sale_.customer().number("SYJF") : 0;
}

double SalePayment::cardValue() const {
    return sale_.isMember() ? sale_.customer().number("CARD_YE") : 0;
}

// A rate above zero is needed by payWithPoints(), which divides by it.
bool SalePayment::takesPoints() const {
    return !sale_.isAudited() && pointsLeft() > 0 && FormDM->PointsPerCashUnit > 0 && due() > 0;
}

// Cash gives way, for it gives change.
double SalePayment::leftFor(const RowView& line) const {
    // The line's own amount isn't deducted either, since the result is the most it may hold. With
    // 100 due, 100 in cash and 30 by voucher, points may take 70.
    double paid = 0;
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView other = lines.at(i); !(other == line) && other.integer("LX") != PaidBy::Cash)
            paid += other.number("SK");
    return snapped(due() - paid);
}

double SalePayment::payWithPoints() {
    const Row line = lineOf(PaidBy::Points);
    // At 100 points a unit, 1250 points are worth 12.5. If 20 is left, all 1250 go and pay 12.5;
    // if 5 is left, 500 go and pay 5.
    const double worth = RoundMoney(pointsLeft() / FormDM->PointsPerCashUnit), left = leftFor(line);
    if (left <= 0)
        throw Failure("没有需要支付的金额！");
    const bool takesAll = left > worth;
    const double points = RoundDecimals(0, left * FormDM->PointsPerCashUnit);
    line.set("DXJF", takesAll ? pointsLeft() : std::min(points, pointsLeft())); // he may have half a one
    line.set("SK", takesAll ? worth : left);
    recalculate();
    return line.number("DXJF");
}

// Each `refuse` throws, so the steps below it may rely on the voucher having been found, unused
// and within its period, whose first and last day both count. The voucher is merely noted on the
// line here; its state in the database stays as it is.
void SalePayment::addVoucher(const QString& number) {
    const Row line = lineOf(PaidBy::Voucher);
    const auto refuse = [&](const char* reason) {
        throw Failure("代金券编号(" + number + ")" + QString::fromUtf8(reason) + "！");
    };
    const Dataset found = FormDM->MainConnection->select(
        "select m.ZT, b.QQ, b.ZQ, b.MZ from DJQ_MX m join DJQ_ZB b on b.PH = m.PH where m.HM = ?", {number});
    if (found.isEmpty())
        refuse("不存在");
    const RowView voucher = found.at(0);
    if (voucher.integer("ZT") == 1)
        refuse("已使用");
    if (!voucher.isEmpty("QQ") && voucher.date("QQ") > FormDM->BusinessDate)
        refuse("尚未到使用期");
    if (!voucher.isEmpty("ZQ") && voucher.date("ZQ") < FormDM->BusinessDate)
        refuse("已过期");
    // PH holds the numbers joined by commas. The database doesn't know yet that this sale uses
    // them, so a repeat has to be caught here.
    const QString before = line.text("PH");
    if (before.split(',').contains(number, Qt::CaseInsensitive))
        refuse("已使用");
    // The last voucher may be cut: with a limit of 50 and 40 on the line, one of 20 raises it to
    // 50. After that a further one is refused.
    const double limit = std::min(vouchers_.limit, leftFor(line));
    if (line.number("SK") >= limit)
        throw Failure("[代金券]用多了！");

    line.set("PH", before.isEmpty() ? number : before + "," + number);
    line.set("SK", std::min(line.number("SK") + voucher.number("MZ"), limit));
    recalculate();
}

// An unanswered request is ruled out first, or the customer might pay twice.
bool SalePayment::payByPhone(int kind) {
    requireNoRequest();
    const Row line = lineOf(kind);
    if (line.number("SK") > 0)
        throw Failure("已支付成功，不能重复支付！");
    const double rest = toBePaid(); // cash that covers all gives way, unless it was received before
    // With 86 due, typed cash of 50 leaves 36 for the phone. Cash of 86 leaves nothing, so the
    // phone takes all 86 and recalculate() turns the cash into change; if SKR says the sale was
    // received before, the cash stands and the payment is refused.
    const double amount = RoundMoney(rest > 0 || !sale_.head().isEmpty("SKR") ? rest : leftFor(line));
    if (amount <= 0)
        throw Failure("没有需要支付的金额！");
    return services_.payByPhone(
        kind, amount, [&](PaymentServices::Request request) { keepRequest(line, amount, request); });
}

double SalePayment::insuredAmount() const {
    return sale_.insurance.sum("TCZF") + sale_.insurance.sum("GRZF");
}

// A row alone proves nothing, for one is also kept while the answer is awaited. A settlement
// number counts even when the amounts add up to zero.
bool SalePayment::isInsured() const {
    return !sale_.insurance.isEmpty() &&
           (insuredAmount() != 0 || !sale_.insurance.at(0).isEmpty("SettlementNumber"));
}

void SalePayment::settleInsurance() {
    requireNoRequest();
    const Row line = lineOf(PaidBy::InsuranceCard);
    if (isInsured())
        throw Failure("已支付成功，不能重复支付！");
    for (int i = 0; i < lines.count(); ++i) // it settles the whole sale
        if (isPhone(lines.at(i).integer("LX")) && lines.at(i).number("SK") != 0)
            throw Failure("顾客已用手机付款，不能再用医保支付！");
    if (sale_.head().number("ZHJ") <= 0)
        throw Failure("没有需要支付的金额！");
    Dataset answers = Dataset::ofTable("YB_JSXX");
    const Row answer = answers.append();
    // True once the open request has been stored. If storing it fails, the callback throws first
    // and the insurance counts as not asked.
    bool isAsked = false;
    try {
        services_.settleInsurance(answer, [&] {
            takeInsurance(answer);
            keepRequest(line, sale_.head().number("ZHJ"), PaymentServices::Open);
            isAsked = true;
        });
    } catch (const Failure& failure) {
        // Unless the outcome is in doubt, the insurance row goes; a refusal after asking is also
        // saved, which closes the request. In doubt the row and the open request stay for
        // answerRequest().
        if (!isAsked || !isInDoubt(failure))
            sale_.insurance.removeAll();
        if (isAsked && !isInDoubt(failure))
            keepRequest(line, 0, PaymentServices::Refused);
        else if (isAsked) // by the number of its trade it can be found again
            takeInsurance(answer);
        throw;
    }
    takeInsurance(answer);
    // Cash is to fill in what the insurance leaves: of 100 with 70 insured, 30. It must be named
    // before keepRequest(), whose saving recalculates the lines.
    Row cash = usualLine();
    if (!cash || cash.integer("LX") != PaidBy::Cash)
        cash = lines.find({{"LX", PaidBy::Cash}});
    if (cash)
        filledIn_ = cash.text("BM");
    keepRequest(line, insuredAmount(), PaymentServices::Paid);
}

// A sale has one insurance row at most, and a later answer overwrites it. The keys that tie it to
// the sale are set after the copy, so that values in the answer can't replace them.
void SalePayment::takeInsurance(const RowView& answer) {
    Dataset& insurance = sale_.insurance;
    const Row row = insurance.isEmpty() ? insurance.append() : insurance.at(0);
    row.copyFrom(answer);
    row.set("DJLX", "XSD");
    row.set("DJID", sale_.head().value("ID"));
    row.set("PayType", "10");
}

// The insurance settles the whole total. What it has paid of a write-down can't be given to the customer.
void SalePayment::takeBackWriteDown() {
    // With a total of 100, a write-down of 5 and 95 due, an insured 98 takes back 3: TJE becomes 2
    // and YJS 98. No more than the write-down is ever taken back.
    const Row header = sale_.head();
    const double back = std::min(header.number("TJE"), snapped(insuredAmount() - due()));
    if (back <= 0)
        return;
    header.set("TJE", snapped(header.number("TJE") - back));
    header.set("YJS", snapped(header.number("YJS") + back));
}

// --- requests whose answer is lost

const QString someMoneyCame =
    "(coalesce(Z.QQJE, 0) <> 0"
    " or exists (select 1 from XSD_JS J where J.ID = Z.ID and J.LX in (3, 5, 6) and J.SK <> 0"
    " and coalesce(J.SKSR, 'F') <> 'T')"
    " or exists (select 1 from YB_JSXX Y where Y.DJLX = 'XSD' and Y.DJID = Z.ID))";

// Records the state of a request in the header and stores the sale. Open fills QQLX and QQJE; both
// other states clear them, and Paid also puts the amount on the line.
void SalePayment::keepRequest(const Row& line, double amount, PaymentServices::Request request) {
    const Row header = sale_.head();
    const bool isOpen = request == PaymentServices::Open;
    header.set("QQLX", isOpen ? line.value("LX") : QVariant());
    header.set("QQJE", isOpen ? QVariant(amount) : QVariant());
    if (request == PaymentServices::Paid)
        line.set("SK", amount);
    // Before saving, as it changes what is due and thereby the split and the totals that are
    // stored.
    if (line.integer("LX") == PaidBy::InsuranceCard)
        takeBackWriteDown();
    try {
        saveCollected();
    } catch (const Failure& failure) {
        // An open request that couldn't be saved was not sent. If saving surely failed it is
        // forgotten at once; in doubt it stays until learnSaved() finds out, since the sale must
        // not change before.
        isUnasked_ = isOpen;
        if (isOpen && !isInDoubt(failure))
            forgetRequest();
        // The money has come although the sale isn't stored, so the cashier is told not to collect
        // it again.
        if (request != PaymentServices::Paid)
            throw;
        throw Failure(QString("[%1]已收款%2元，请不要重复收款！\n销售单暂时没有保存：%3")
                          .arg(line.text("MC"), ShortestNumber(amount), failure.text()));
    }
}

// The kind is read before it is cleared: an insurance request leaves a row behind that has to go
// with it.
void SalePayment::forgetRequest() {
    const Row header = sale_.head();
    if (header.integer("QQLX") == PaidBy::InsuranceCard)
        sale_.insurance.removeAll();
    header.set("QQLX", QVariant());
    header.set("QQJE", QVariant());
    isUnasked_ = false;
}

// What became of a saving whose answer was lost. Once the sale is changed, nobody can tell any more.
void SalePayment::learnSaved() {
    // Learning the outcome may read the sale again, so the card that was read is carried over.
    // Just then may an unsent request be dropped, because that changes the sale.
    const QString card = sale_.memberCard;
    if (sale_.learnOutcome() && sale_.isAudited())
        throw Failure("该单已审核通过，不能修改！");
    sale_.memberCard = card;
    if (isUnasked_)
        forgetRequest();
}

// Empty when nothing is open; a request that was not sent counts as none.
QString SalePayment::openRequest() const {
    const RowView header = sale_.head();
    if (isUnasked_ || header.number("QQJE") == 0)
        return {};
    return QString("[%1]%2元").arg(nameOf(header.integer("QQLX")), ShortestNumber(header.number("QQJE")));
}

void SalePayment::requireNoRequest() {
    learnSaved();
    if (const QString request = openRequest(); !request.isEmpty())
        throw Failure(request + "没有收到支付结果，请先核对顾客是否已经付款！");
}

// Settles an open request by what the user found out. For insurance his yes isn't enough:
// findSettlement must confirm it. The amount is read after that, and is zero once the rows are
// removed.
void SalePayment::answerRequest(bool paid) {
    const Row line = lineOf(sale_.head().integer("QQLX"));
    double amount = sale_.head().number("QQJE");
    // Taken now for the log, because keepRequest() clears the fields it is made of.
    const QString request = openRequest();
    if (line.integer("LX") == PaidBy::InsuranceCard) {
        Dataset& insurance = sale_.insurance;
        if (paid &&
            (insurance.isEmpty() || !services_.findSettlement || !services_.findSettlement(insurance.at(0))))
            throw Failure("医保中心的结算明细中没有本单，请与医保中心核对！");
        if (!paid)
            insurance.removeAll();
        amount = insuredAmount();
    }
    if (paid)
        line.set("PH", FormDM->UserName + "核对");
    keepRequest(line, amount, paid ? PaymentServices::Paid : PaymentServices::Refused);
    WriteLog(QString("核对%1：%2，单号%3").arg(request, paid ? "已付款" : "未付款", sale_.number()));
}

// Does the same for a stored sale that isn't open in a payment, with header and settlement changed
// in one transaction on a locked header. True when the request was answered, or when the line
// already holds an amount; false when there was nothing to answer.
bool answerRequest(const QString& sale, int kind, bool paid) {
    bool isKnown = false;
    FormDM->MainConnection->write([&](Transaction& transaction) {
        Dataset headers = lockedRows(transaction, "XSD_ZB", {{sale}}), settlement;
        settlement.open(transaction.database(), "XSD_JS", "ID = ?", {sale}, "XH");
        const Row line = settlement.find({{"LX", kind}});
        isKnown = line && line.number("SK") != 0;
        // Another answer may have come first, so nothing is written unless the header still waits
        // for this very kind.
        if (headers.isEmpty() || headers.at(0).integer("QQLX") != kind || !line)
            return;
        isKnown = true;
        const Row header = headers.at(0);
        if (paid) {
            line.set("SK", header.value("QQJE"));
            line.set("JSJE", header.value("QQJE"));
        } else {
            // The line was stored empty to await the answer; unpaid, it has no further use.
            settlement.remove(line);
        }
        header.set("QQLX", QVariant());
        header.set("QQJE", QVariant());
        sumSettlement(header, settlement);
        settlement.apply(transaction);
        headers.apply(transaction);
    });
    return isKnown;
}

// --- what the sale gets

bool SalePayment::isFromElsewhere(const RowView& line) const {
    return isFromPhone(line) || (line.integer("LX") == PaidBy::InsuranceCard && isInsured());
}

// Tells lines with money behind them from those with just an amount typed, which disappear when
// the payment is given up.
bool SalePayment::isCollected(const RowView& line) const {
    if (line.number("YJSJE") != 0) // when the sale was posted, before somebody began to correct it
        return true;
    const int kind = line.integer("LX");
    // The waiting line is stored although it is empty, so that the answer finds it later. Kind 0
    // is excluded because a header without a request reads as 0 too.
    if (line.number("SK") == 0) // the line for what was asked for waits
        return kind != 0 && kind == sale_.head().integer("QQLX");
    return isFromElsewhere(line);
}

// Reduces the settlement to what was received. It runs backwards because rows are removed on the
// way.
void SalePayment::keepCollected() {
    Dataset& settlement = sale_.settlement;
    for (int i = settlement.count() - 1; i >= 0; --i) {
        const Row line = settlement.at(i);
        const double before = line.number("YJSJE");
        if (!isCollected(line)) {
            // Cash had 50 before the correction and 80 was typed: back to 50, as nobody has taken
            // the other 30. More by phone or insurance did arrive and stays.
            settlement.remove(line);
        } else if (before > 0 && before < line.number("JSJE") && isMoney(line) && !isFromElsewhere(line)) {
            line.set("SK", before);
            line.set("ZL", QVariant());
            line.set("JSJE", before);
        }
    }
    sumSettlement(sale_.head(), settlement);
    if (sale_.isCorrected()) // also what an attempt that was refused left out
        sale_.keepPaid(due());
}

// When a request is paid, its stored line is still empty and no longer awaited, so keepCollected()
// removes it and the loop appends the line that now holds the amount. Rows still there are not
// appended twice.
void SalePayment::saveCollected() {
    recalculate();
    keepCollected();
    for (int i = 0; i < lines.count(); ++i)
        if (isCollected(lines.at(i)) && !sale_.settlement.find({{"BM", lines.at(i).value("BM")}}))
            sale_.settlement.append().copyFrom(lines.at(i));
    sumSettlement(sale_.head(), sale_.settlement);
    sale_.store();
}

// Given back when the correction began, they may have served elsewhere since.
void SalePayment::dropSpentVouchers() {
    const Row line = sale_.settlement.find({{"LX", int(PaidBy::Voucher)}});
    if (!line || line.isEmpty("PH"))
        return;
    const QStringList numbers = line.text("PH").split(',');
    const Dataset free =
        FormDM->MainConnection->select("select M.HM, B.MZ from DJQ_MX M join DJQ_ZB B on B.PH = M.PH where "
                                       "coalesce(M.ZT, 0) <> 1 and M.HM in " +
                                           marksFor(numbers.size()) + " order by M.HM",
                                       QVariantList(numbers.begin(), numbers.end()));
    // Comparing counts works because addVoucher() lets no number in twice.
    if (free.count() == numbers.size())
        return;
    QStringList left;
    for (int i = 0; i < free.count(); ++i)
        left << free.at(i).text("HM");
    line.set("PH", left.join(','));
    // What had come by voucher can't exceed the face value of those left: three of 20 that brought
    // 50, with one spent elsewhere, leave 40.
    line.set("YJSJE", std::min(line.number("YJSJE"), free.sum("MZ")));
    if (left.isEmpty())
        sale_.settlement.remove(line);
}

// The order matters: spent vouchers go first, then what wasn't received, and the lines are built
// from the rest.
void SalePayment::reset() {
    if (sale_.options.atCounter && !sale_.isAudited())
        dropSpentVouchers();
    keepCollected();
    offerMethods();
}

// While the sale is still what was saved: amid an entry it mustn't be read again.
void SalePayment::leave() {
    // abandon() follows even if the outcome can't be learned, and comes second because it changes
    // the sale.
    if (sale_.options.atCounter && !sale_.isAudited())
        try {
            learnSaved();
        } catch (const Failure&) { // the next attempt asks again
        }
    abandon();
}

// Who walks away from the till has paid nothing; a slip of the office stays as it was.
void SalePayment::abandon() {
    if (sale_.isAudited())
        return;
    if (sale_.options.atCounter)
        return keepCollected();
    // The header isn't part of the copy, so its totals are worked out again.
    sale_.settlement = before_;
    sumSettlement(sale_.head(), sale_.settlement);
}

// Null unless the sale was received (SKR) and the method is money.
QVariant receivedBefore(const RowView& sale, const RowView& payment) {
    return sale.isEmpty("SKR") || !isMoney(payment) ? QVariant() : payment.value("JSJE");
}

// In the office, what a sale had received before its correction is what is said of it now: the next change of
// a line must not bring back the rest.
static void renewReceived(const Row& line, const Sale& sale) {
    const double before = line.number("YJSJE"), now = line.number("JSJE");
    if (sale.options.atCounter || line.integer("LX") == PaidBy::Voucher) // vouchers to spare are found by it
        return;
    // From 50 down to 30, 30 counts as received before. Up to 80 it is 80 if the sale was
    // received, else null.
    if (now < before)
        line.set("YJSJE", now);
    else if (now > before)
        line.set("YJSJE", receivedBefore(sale.head(), line));
}

// Rebuilds the settlement from the lines. Everything that can throw comes before the old rows are
// removed.
void SalePayment::finish() {
    if (sale_.isAudited())
        return;
    requireNoRequest();
    double cash = 0;
    for (int i = 0; i < lines.count(); ++i)
        if (lines.at(i).integer("LX") == PaidBy::Cash)
            cash += lines.at(i).number("SK");
    // Only cash gives change. With 86 due, 50 by phone and 40 by card each pass checkAmount(), but
    // together they are refused.
    if (due() > 0 && snapped(received() - cash - due()) > 0)
        throw Failure("所有非现金的[结算方式]，其[实收]合计不能大于[应收金额]！");

    sale_.settlement.removeAll();
    // At the counter a method that now brings nothing is kept if it did before, so that what goes
    // back can still be told.
    for (int i = 0; i < lines.count(); ++i)
        if (lines.at(i).number("SK") != 0 ||
            (sale_.options.atCounter && lines.at(i).number("YJSJE") != 0)) { // until it is posted
            const Row paid = sale_.settlement.append();
            paid.copyFrom(lines.at(i));
            renewReceived(paid, sale_);
        }
    sumSettlement(sale_.head(), sale_.settlement);
    if (sale_.options.atCounter)
        chooseMethod();
}

// Names the method in the header: the one used, or the entry for several accounts, which
// offerMethods() hides from the lines. Rows kept just for their YJSJE don't count. Without a
// fitting method the header stays as it is.
void SalePayment::chooseMethod() {
    Dataset settlement = sale_.settlement;
    settlement.setFilter([](const RowView& payment) { return payment.number("SK") != 0; });
    if (settlement.isEmpty())
        return;
    const RowView method =
        settlement.count() == 1 ? settlement.at(0) : sale_.methods().find({{"LX", PaidBy::SeveralAccounts}});
    if (!method)
        return;
    sale_.head().set("JSFSBM", method.value("BM"));
    sale_.head().set("JSFSMC", method.value("MC"));
}
