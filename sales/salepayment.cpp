#include "sales/salepayment.h"

#include "core/data/failure.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"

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

} // namespace

// --- vouchers

VoucherOffer offeredVouchers(const RowView& options, double amount, double nonDiscountable, bool isMember) {
    VoucherOffer offer{.inUse = options.flag("DJQ_QY"), .byNumber = !options.flag("DJQ_BH")};
    const double base = snapped(amount - (options.flag("DJQ_DZ") ? nonDiscountable : 0));
    offer.open = offer.inUse && base > 0 && (isMember || !options.flag("DJQ_HY"));
    if (!offer.open)
        return offer;

    const auto threshold = [&](int tier) { return options.number(QString("DJQ_MZJE%1").arg(tier)); };
    const auto deductible = [&](int tier) { return options.number(QString("DJQ_DKJE%1").arg(tier)); };
    bool anyThreshold = false;
    int reached = 0;
    for (int tier = 1; tier <= 5; ++tier) {
        anyThreshold = anyThreshold || threshold(tier) > 0;
        if (threshold(tier) > 0 && threshold(tier) <= base)
            reached = tier;
    }
    if (anyThreshold && (reached == 0 || deductible(reached) == 0))
        return offer;

    const double step = reached ? threshold(reached) : 0;
    const double times = reached ? RoundDecimals(0, base / step) : 0;
    offer.limit = reached ? snapped(times * deductible(reached)) : base;
    offer.hint =
        QString("消费已满%1元，可抵扣代金券%2元。").arg(ShortestNumber(base), ShortestNumber(offer.limit));
    if (!reached)
        return offer;

    double next = (times + 1) * step, nextDeductible = (times + 1) * deductible(reached);
    if (reached < 5 && threshold(reached + 1) > 0 && threshold(reached + 1) <= next) {
        next = threshold(reached + 1);
        nextDeductible = deductible(reached + 1);
    }
    if (snapped(next - base) < step)
        offer.hint += QString("若再消费%1元，即可抵扣代金券%2元。")
                          .arg(ShortestNumber(snapped(next - base)), ShortestNumber(nextDeductible));
    return offer;
}

// --- the lines

SalePayment::SalePayment(Sale& sale, PaymentServices services)
    : lines(Dataset::ofTable("XSD_JS")), sale_(sale), services_(std::move(services)) {
    if (sale_.options.atCounter && !sale_.isAudited()) {
        const Dataset options = FormDM->MainConnection->select(
            "select DJQ_QY, DJQ_DZ, DJQ_HY, DJQ_BH, DJQ_MZJE1, DJQ_MZJE2, DJQ_MZJE3, DJQ_MZJE4, DJQ_MZJE5,"
            " DJQ_DKJE1, DJQ_DKJE2, DJQ_DKJE3, DJQ_DKJE4, DJQ_DKJE5 from GG_XTBL where ID = 1",
            {}, "GG_XTBL");
        vouchers_ = offeredVouchers(options.at(0), sale_.head().number("ZJE"), sale_.undiscountedAmount(),
                                    sale_.isMember());
        // A voucher beyond the amount due could neither be accepted nor be made smaller.
        vouchers_.limit = std::min(vouchers_.limit, due());
    }
    offerMethods();
}

void SalePayment::offerMethods() {
    lines.removeAll();
    for (int i = 0; i < sale_.methods().count() && !sale_.isAudited(); ++i)
        if (sale_.methods().at(i).integer("LX") != PaidBy::SeveralAccounts)
            lines.append().copyFrom(sale_.methods().at(i));
    const Dataset& settlement = sale_.settlement;
    for (int i = 0; i < settlement.count(); ++i) {
        const Row line = lines.find({{"BM", settlement.at(i).value("BM")}});
        (line ? line : lines.append()).copyFrom(settlement.at(i));
    }
    if (sale_.isAudited())
        return;
    if (isInsured())
        if (const Row line = lines.find({{"LX", PaidBy::InsuranceCard}}))
            line.set("SK", insuredAmount());
    recalculate();
}

Row SalePayment::usualLine() {
    QString method = sale_.head().text("JSFSBM");
    const RowView chosen = sale_.methods().find({{"BM", method}});
    if (chosen && chosen.integer("LX") == PaidBy::SeveralAccounts)
        method = FormDM->DefaultSettlementCode;
    const Row line = lines.find({{"BM", method}});
    return line || lines.isEmpty() ? line : lines.at(0);
}

Row SalePayment::lineOf(int kind) {
    const Row line = lines.find({{"LX", kind}});
    if (!line)
        throw Failure("没有找到与[" + nameOf(kind) + "]相对应的结算方式！");
    return line;
}

void SalePayment::recalculate() {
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

void SalePayment::checkAmount(const RowView& line, double amount) const {
    const int kind = line.integer("LX");
    if (amount < 0 && due() >= 0)
        throw Failure("[收款]不能小于0！");
    if (kind != PaidBy::Cash && snapped(amount - due()) > 0)
        throw Failure("当前结算方式的[收款]不能大于[应收金额]！");
    const bool isVoucher = kind == PaidBy::Voucher && vouchers_.inUse;
    if ((isVoucher && vouchers_.byNumber) || (isPhone(kind) && sale_.options.atCounter) ||
        (kind == PaidBy::InsuranceCard && isInsured()))
        throw Failure("当前结算方式不能直接输入[收款]！");
    if (isVoucher && snapped(amount - vouchers_.limit) > 0)
        throw Failure("当前结算方式的[收款]不能大于可抵扣代金券金额(" + ShortestNumber(vouchers_.limit) +
                      ")！");
}

void SalePayment::amountChanged(const Row& line) {
    line.set("DXJF", QVariant());
    recalculate();
}

void SalePayment::checkNumber(const RowView& line) const {
    if (line.integer("LX") == PaidBy::Voucher && vouchers_.inUse && vouchers_.byNumber)
        throw Failure("不能在[票据号码]中直接填写代金券的号码！");
}

// --- payments that need more than an amount

double SalePayment::pointsLeft() const {
    return sale_.isMember() ? sale_.customer().number("SYJF") : 0;
}

bool SalePayment::takesPoints() const {
    return !sale_.isAudited() && pointsLeft() > 0 && FormDM->PointsPerCashUnit > 0 && due() > 0;
}

double SalePayment::payWithPoints() {
    const Row line = lineOf(PaidBy::Points);
    const double worth = RoundMoney(pointsLeft() / FormDM->PointsPerCashUnit);
    const bool takesAll = due() > worth;
    line.set("DXJF", takesAll ? pointsLeft() : RoundDecimals(0, due() * FormDM->PointsPerCashUnit));
    line.set("SK", takesAll ? worth : due());
    recalculate();
    return line.number("DXJF");
}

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
    const QString before = line.text("PH");
    if (before.split(',').contains(number, Qt::CaseInsensitive))
        refuse("已使用");
    if (line.number("SK") >= vouchers_.limit)
        throw Failure("[代金券]用多了！");

    line.set("PH", before.isEmpty() ? number : before + "," + number);
    line.set("SK", std::min(line.number("SK") + voucher.number("MZ"), vouchers_.limit));
    recalculate();
}

bool SalePayment::payByPhone(int kind) {
    return services_.payByPhone(kind, lines, [this] { saveCollected(); });
}

double SalePayment::insuredAmount() const {
    return sale_.insurance.sum("TCZF") + sale_.insurance.sum("GRZF");
}

bool SalePayment::isInsured() const {
    return !sale_.insurance.isEmpty() &&
           (insuredAmount() != 0 || !sale_.insurance.at(0).isEmpty("SettlementNumber"));
}

bool SalePayment::settleInsurance() {
    const Row line = lineOf(PaidBy::InsuranceCard);
    if (isInsured())
        throw Failure("已支付成功，不能重复支付！");
    saveCollected();
    Dataset answers = Dataset::ofTable("YB_JSXX");
    const Row answer = answers.append();
    if (!services_.settleInsurance(answer))
        return false;
    answer.set("DJLX", "XSD");
    answer.set("DJID", sale_.head().value("ID"));
    answer.set("PayType", "10");
    Dataset& insurance = sale_.insurance;
    (insurance.isEmpty() ? insurance.append() : insurance.at(0)).copyFrom(answer);
    line.set("SK", insuredAmount());
    if (const Row cash = lines.find({{"LX", PaidBy::Cash}}))
        cash.set("SK", answer.value("ZFZF"));
    saveCollected();
    return true;
}

// --- what the sale gets

bool SalePayment::isCollected(const RowView& line) const {
    const int kind = line.integer("LX");
    return line.number("SK") != 0 && (isPhone(kind) || (kind == PaidBy::InsuranceCard && isInsured()));
}

void SalePayment::keepCollected() {
    Dataset& settlement = sale_.settlement;
    for (int i = settlement.count() - 1; i >= 0; --i)
        if (!isCollected(settlement.at(i)))
            settlement.remove(settlement.at(i));
    settlementChanged();
}

void SalePayment::saveCollected() {
    recalculate();
    keepCollected();
    for (int i = 0; i < lines.count(); ++i)
        if (isCollected(lines.at(i)) && !sale_.settlement.find({{"BM", lines.at(i).value("BM")}}))
            sale_.settlement.append().copyFrom(lines.at(i));
    settlementChanged();
    sale_.store();
}

void SalePayment::settlementChanged() {
    Dataset& settlement = sale_.settlement;
    const Row header = sale_.head();
    for (int i = 0; i < settlement.count(); ++i) {
        settlement.at(i).set("ID", header.value("ID"));
        settlement.at(i).set("XH", i + 1);
    }
    const double paid = settlement.sum("JSJE");
    header.set("SK", settlement.sum("SK"));
    header.set("ZL", settlement.sum("ZL"));
    header.set("XJS", paid);
    header.set("EJS", paid);
    header.set("WJS", due() - paid);
}

void SalePayment::reset() {
    keepCollected();
    offerMethods();
}

void SalePayment::abandon() {
    if (!sale_.isAudited())
        keepCollected();
}

void SalePayment::finish() {
    if (sale_.isAudited())
        return;
    double cash = 0;
    for (int i = 0; i < lines.count(); ++i)
        if (lines.at(i).integer("LX") == PaidBy::Cash)
            cash += lines.at(i).number("SK");
    if (due() > 0 && snapped(received() - cash - due()) > 0)
        throw Failure("所有非现金的[结算方式]，其[实收]合计不能大于[应收金额]！");

    sale_.settlement.removeAll();
    for (int i = 0; i < lines.count(); ++i)
        if (lines.at(i).number("SK") != 0)
            sale_.settlement.append().copyFrom(lines.at(i));
    settlementChanged();
    if (sale_.options.atCounter)
        chooseMethod();
}

void SalePayment::chooseMethod() {
    const Dataset& settlement = sale_.settlement;
    if (settlement.isEmpty())
        return;
    const RowView method =
        settlement.count() == 1 ? settlement.at(0) : sale_.methods().find({{"LX", PaidBy::SeveralAccounts}});
    if (!method)
        return;
    sale_.head().set("JSFSBM", method.value("BM"));
    sale_.head().set("JSFSMC", method.value("MC"));
}
