#include "sales/sale.h"

#include "core/net/bridge.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/goods/incoming.h"
#include "documents/lockedrows.h"
#include "documents/openquantities.h"
#include "documents/received.h"
#include "documents/sources.h"
#include "masterdata/lookup/availablestock.h"
#include "masterdata/lookup/gates.h"
#include "masterdata/lookup/prices.h"
#include "masterdata/lookup/supervision.h"
#include "sales/incompatible.h"
#include "sales/orders/salesorder.h"
#include "sales/overdue.h"
#include "sales/prescriptions/sold.h"
#include "sales/saleasker.h"
#include "sales/salepayment.h"
#include "sales/vouchers.h"

// --- header

// Without a question to the user.
static bool maySellTo(const RowView& customer) {
    const QString code = customer.text("BM");
    const int type = customer.integer("DWLX");
    return type == 4 || (CheckCustomerGsp(code, type).isEmpty() && overdueRecords(code).isEmpty());
}

Sale::Sale() : SalesDocument("XSD", "FH") {
    remember(schemes_, stored_, declined_, tiersOff_, agreed_, isPaidAnew_, soldMultiple_, markup_,
             discountDay_);
}

void Sale::fillNewHeader(const Row& header) {
    SalesDocument::fillNewHeader(header);
    Dataset found = FindPartners(FormDM->DefaultCustomerCode, {.exact = true});
    if (found.isEmpty() || !maySellTo(found.at(0)))
        found = FirstCustomer();
    if (!found.isEmpty())
        takePartner(found.at(0));
}

void Sale::opened() {
    SalesDocument::opened();
    if (!options.atCounter) // in the office somebody sees each batch, and means it
        batches_.partAll();
    learnDeclined();
    isPaidAnew_ = false;
    const double noted = RoundMoney(lines.sum("CXTJ")); // by the schemes of its own day
    tiersOff_ = std::min(noted > 0 ? noted : spendTiersOff(), std::max(0.0, head().number("TJE")));
    agreed_ = {head().number("TJE") - tiersOff_, {}};
    for (int i = 0; i < lines.count(); ++i)
        agreed_.goods[lines.at(i).text("YPBM")] = boughtOf(lines.at(i).text("YPBM")).first;
    stored_.clear();
    for (int i = 0; i < lines.count() && !isNew(); ++i)
        if (const RowView line = lines.at(i); !line.isEmpty("ZPCX") || line.flag("KB"))
            stored_[line.text("YPBM")] = boughtOf(line.text("YPBM"));
    if (!isNew())
        stored_[QString()] = boughtOf({});
    learnMultiple();
    markup_ =
        head().isEmpty("ID_CFD")
            ? 0
            : FormDM->MainConnection->value("select BL from CFD_ZB where ID = ?", {head().text("ID_CFD")})
                  .toDouble();
}

void Sale::learnMultiple() {
    const double earned = head().isEmpty("SHR") ? 0 : pointsEarned(paidInKind(settlement));
    soldMultiple_.reset();
    if (earned > 0)
        soldMultiple_ = head().number("BCJF") / earned;
}

void Sale::posted(Posting posting) {
    SalesDocument::posted(posting);
    isPaidAnew_ = false;
    learnMultiple();
}

bool Sale::accepts(const RowView& customer, Asker& asker) {
    const int type = customer.integer("DWLX");
    if (type != 4)
        refuse(CheckCustomerGsp(customer.text("BM"), type));
    refuse(CheckScope(drugsOf(lines), customer.text("JYFW"), "客户"));
    return (type == 4 || SaleAsker::of(asker).acceptOverdue({customer.text("BM"), customer.text("MC")})) &&
           dropSignature(asker);
}

// A member's money on the card is spent first; nobody else can pay so. What was received stays as it came.
void Sale::takePartner(const RowView& customer) {
    const QString former = head().text("DWBM");
    const bool isNamed = customer.integer("DWLX") == 3 &&
                         (former == FormDM->DefaultCustomerCode || former == customer.text("BM"));
    const Dataset told = lines;
    const double discount = head().number("ZDZK");
    if (former != customer.text("BM") && isPrescriptionGenerated()) // for somebody else
        dropPrescriptions();
    SalesDocument::takePartner(customer);
    stored_.clear();
    if (former != customer.text("BM"))
        soldMultiple_.reset();
    if (isNamed)
        keepAgreed(told, discount);
    for (int i = 0; i < settlement.count() && former != customer.text("BM"); ++i)
        if (const int kind = settlement.at(i).integer("LX");
            kind == PaidBy::StoredValue || kind == PaidBy::Points)
            settlement.at(i).set("YJSJE", QVariant()); // another one's
    if (options.atCounter && !settlement.isEmpty())
        SalePayment(*this).abandon();
    if (head().number("SK") != 0)
        return;
    const RowView before = method(), card = methods().find({{"LX", 2}});
    const bool wasCard = before && before.integer("LX") == 2;
    const bool isCard = isMember() && this->customer().number("CARD_YE") > 0 && card;
    if (wasCard == isCard)
        return;
    head().set("JSFSBM", isCard ? card.text("BM") : usualMethod());
    if (options.atCounter) // where the payment decides about the lines
        head().set("JSFSMC", method() ? method().text("MC") : QString());
    else
        methodChanged();
}

// Whoever shows his card never pays more than he was told, and gets the discount that he was given.
void Sale::keepAgreed(const Dataset& told, double discount) {
    // A member's own lowers no price where another one than the list price is tracked.
    const double own = lineRules().salesPriceField.startsWith("YJ") ? discount_ : 100;
    if (discount > 0 && discount < own) {
        head().set("ZDZK", discount);
        fieldChanged("ZDZK");
    }
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        const RowView before(&told, line.id());
        const bool hadPrice = // or it was typed as free
            before.number(typedPrice()) > 0 || before.number("YJ_HS") > 0;
        if (followsCustomer(line) && told.positionOf(before) >= 0 && hadPrice &&
            before.number("HJ") < line.number("HJ"))
            line.copyFrom(before, {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "JE", "SE", "HJ"});
    }
    allLinesChanged();
}

void Sale::takePaymentTerm(const RowView& customer) {
    head().set("SKQX", customer.value("XYTS"));
}

void Sale::readDepartment() {
    SalesDocument::readDepartment();
    readPromotions();
}

// What other promotions gave goes; those of the new department give anew.
void Sale::renewLines() {
    stored_.clear();
    for (int i = lines.count() - 1; i >= 0; --i)
        if (isPricedByPromotion(lines.at(i)) || !lines.at(i).isEmpty("SSYP"))
            dropGiven(lines.at(i));
        else
            lines.at(i).set("ZPCX", ""); // or the last lines would bring it back while the first are renewed
    for (int i = 0; i < lines.count(); ++i) // nobody has agreed on the price of what was prescribed
        if (lines.at(i).text("LYLX") == "CFD")
            priceLine(lines.at(i));
    SalesDocument::renewLines();
}

// A stored sale goes on with what it has got, also when that has ended or been changed since.
QStringList Sale::begunPromotions() const {
    QStringList begun{""}; // a list for the database is never empty
    for (int i = 0; i < lines.count() && !isNew(); ++i)
        if (const QString scheme = lines.at(i).text("ZPCX"); !scheme.isEmpty() && !begun.contains(scheme))
            begun << scheme;
    return begun;
}

void Sale::readPromotions() {
    // A slip stays what it was on its own day, also when it is corrected later.
    const QDate day = options.atCounter ? FormDM->BusinessDate : head().date("RQ");
    const QStringList begun = begunPromotions();
    schemes_ = FormDM->MainConnection->select(
        "select * from BM_ZPCX where (BMBM in ('ALL', ?) and QSSJ <= ? and JZSJ >= ? and QY_FLAG = 'T') "
        "or BM in " +
            marksFor(begun.size()),
        QVariantList{stockDepartment(), day, day} + QVariantList(begun.begin(), begun.end()), "BM_ZPCX");

    const DiscountDay before = std::exchange(discountDay_, {});
    const RowView option = FormDM->Options();
    const bool isToday = option.text("SYRQ1").contains(QString::number(day.dayOfWeek() % 7)) ||
                         option.text("SYRQ2").split(',').contains(QString::number(day.day()));
    if (option.flag("QCDZ_QY") && isToday && holdsRight(option.text("SYBM"), stockDepartment())) {
        discountDay_.rate = option.number("QCDZ_BL") > 0 ? option.number("QCDZ_BL") : 100;
        discountDay_.membersOnly = option.flag("QCDZ_VIP");
        discountDay_.pointsMultiple = option.isEmpty("QCDZ_JFBS") ? 1 : option.number("QCDZ_JFBS");
    }
    if (discountDay_ == before || head().number("ZDZK") != 100) // a typed discount stays
        return;
    discount_ = 100;
    applyPriceLevel();
}

// A till waits with an empty sale, perhaps for hours: what was decided meanwhile holds for its first drug.
void Sale::renewPromotions() {
    for (int i = 0; i < lines.count(); ++i)
        if (!lines.at(i).isEmpty("YPBM"))
            return;
    FormDM->Renew();
    readPromotions();
}

void Sale::applyPriceLevel() {
    SalesDocument::applyPriceLevel();
    if (discountDay_.rate < 100 && (isMember() || !discountDay_.membersOnly))
        discount_ = std::min(discount_, discountDay_.rate);
}

double Sale::usualDiscount() const {
    return typedDiscount() != 100 || discountDay_.membersOnly ? typedDiscount() : discountDay_.rate;
}

// The day's multiple replaces the member's own. A correction keeps that of the sale.
double Sale::pointsMultiple() const {
    if (soldMultiple_)
        return *soldMultiple_;
    return discountDay_.pointsMultiple != 1 ? discountDay_.pointsMultiple : SalesDocument::pointsMultiple();
}

// --- what is paid now; the counter asks for it at the end

// Without change, which only cash gives.
static double mostReceived(const RowView& header) {
    return std::max(0.0, header.number("YJS"));
}

Document::Entry Sale::enterField(const QString& field, const QString& text, Asker& asker) {
    if ((field == "SK" || field == "JSFSBM") && isPaidElsewhere())
        throw Failure("该单已有手机或医保付款，请在前台完成收款！");
    static const QStringList pricing = {"FS", "LX", "ZDZK", "BMBM"};
    if (pricing.contains(field) && (field == "ZDZK" || text != head().text(field)) && !dropSignature(asker))
        return {};
    if (field == "SK") {
        const int type = method() ? method().integer("LX") : 0;
        if (type == 9)
            throw Failure("使用当前结算方式时,不能直接输入[收款金额],应在[结算金额分配]中操作！");
        if (type != 0 && text.toDouble() > mostReceived(head()))
            throw CheckFailure("使用当前结算方式时,[收款金额]不能大于[应收金额]！", "SK");
    }
    return SalesDocument::enterField(field, text, asker);
}

void Sale::fieldChanged(const QString& field) {
    SalesDocument::fieldChanged(field);
    if (field == "SK")
        receivedChanged();
    else if (field == "FS")
        enforceLimits();
    else if (field == "ZDZK" && !sourcesOf("XDD").isEmpty())
        discountOrdered();
}

void Sale::methodChanged() {
    SalesDocument::methodChanged();
    const int kind = method() ? method().integer("LX") : int(PaidBy::Cash);
    if (kind == PaidBy::SeveralAccounts) // which of them got it is to be said first
        head().set("SK", 0);
    else if (kind != PaidBy::Cash)
        head().set("SK", std::min(head().number("SK"), mostReceived(head())));
    receivedChanged();
}

void Sale::openAmountChanged() {
    const double due = head().number("ZHJ") - head().number("TJE");
    if (snapped(due - head().number("YJS")) == 0)
        return;
    if (!head().isEmpty("SKR") && !isPaidAnew_)
        return keepPaid(due);
    // Whatever the customer had begun to pay with was for another sale than this is now.
    if (options.atCounter && !settlement.isEmpty())
        SalePayment(*this).abandon();
    if (options.atCounter || isPaidElsewhere()) // what was collected already stays
        return PaymentLines::openAmountChanged();
    head().set("YJS", due);
    head().set("SK", 0);
    receivedChanged();
}

// A sale that was paid once is corrected: its money stays, also when it is saved in between, and what is too
// much goes back as it came, cash first. The change was given back then.
void Sale::keepPaid(double due) {
    const double vouchers =
        options.atCounter ? mostByVoucher(*this) : std::numeric_limits<double>::infinity();
    const auto paid = [vouchers](const RowView& line) {
        const double before = (line.isEmpty("YJSJE") ? line.stored("JSJE") : line.value("YJSJE")).toDouble();
        return line.integer("LX") == PaidBy::Voucher ? std::min(before, vouchers) : before;
    };
    double over = -due;
    for (int i = 0; i < settlement.count(); ++i)
        over += paid(settlement.at(i));
    for (const bool inCash : {true, false})
        for (int i = 0; i < settlement.count(); ++i) {
            const Row line = settlement.at(i);
            if ((line.integer("LX") == PaidBy::Cash) != inCash)
                continue;
            const bool stays =
                isFromPhone(line) || (line.integer("LX") == PaidBy::InsuranceCard && !insurance.isEmpty());
            const double back = stays ? 0 : std::clamp(over, 0.0, std::max(0.0, paid(line)));
            over -= back;
            line.set("JSJE", paid(line) - back);
            line.set("SK", line.value("JSJE"));
            line.set("ZL", QVariant());
            const double stored = line.stored("JSJE").toDouble(), points = line.stored("DXJF").toDouble();
            line.set("DXJF", stored > 0 && points > 0 ? RoundDecimals(FormDM->PointsDecimals,
                                                                      points * line.number("JSJE") / stored)
                                                      : QVariant());
        }
    for (const char* sum : {"SK", "ZL"})
        head().set(sum, settlement.sum(sum));
    head().set("XJS", settlement.sum("JSJE"));
    PaymentLines::openAmountChanged();
}

bool Sale::needsCard() const {
    double value = head().number("CZJE"), points = head().number("J3");
    for (int i = 0; i < settlement.count(); ++i)
        if (const RowView line = settlement.at(i); line.integer("LX") == PaidBy::StoredValue)
            value -= line.number("YJSJE");
        else if (line.integer("LX") == PaidBy::Points)
            points -= line.number("YJSJE");
    return snapped(value) > 0 || snapped(points) > 0;
}

// By phone or by the medical insurance.
bool Sale::isPaidElsewhere() const {
    for (int i = 0; i < settlement.count(); ++i)
        if (isFromPhone(settlement.at(i)))
            return true;
    return !insurance.isEmpty() || head().number("QQJE") != 0;
}

double Sale::paidElsewhere() const {
    double paid = insurance.sum("TCZF") + insurance.sum("GRZF");
    for (int i = 0; i < settlement.count(); ++i)
        if (isFromPhone(settlement.at(i)))
            paid += settlement.at(i).number("SK");
    return paid;
}

void Sale::dropChanges() {
    const QString card = memberCard;
    reload();
    memberCard = card;
}

// Who gave nothing gets no change: what is due to him stays open until it is paid out.
void Sale::receivedChanged() {
    isPaidAnew_ = true;
    const Row header = head();
    const double received = header.number("SK"), due = header.number("YJS");
    const double change = std::clamp(received, 0.0, std::max(0.0, received - due)), paid = received - change;
    header.set("ZL", change);
    header.set("XJS", paid);
    header.set("EJS", paid);
    header.set("WJS", due - paid);
    for (int i = 0; i < settlement.count(); ++i)
        for (const char* field : {"PH", "SK", "ZL", "JSJE", "YJSJE", "DXJF"})
            settlement.at(i).set(field, QVariant());
    if (settlement.isEmpty())
        return;
    const Row first = settlement.at(0);
    first.set("SK", received);
    first.set("ZL", change);
    first.set("JSJE", paid);
    first.set("SKSR", !options.atCounter && received != 0);
    if (!options.atCounter)
        first.set("YJSJE", receivedBefore(header, first));
}

// --- lines

DrugSearch Sale::drugSearch() const {
    return {.department = stockDepartment(),
            .offer = DrugSearch::InStockOrUnmanaged,
            .byCodeOnly = options.byCodeOnly};
}

// A scan brings these marks along.
static bool isKnownWithout(const RowView& drug, const char* mark) {
    return drug.has(mark) && drug.isEmpty(mark);
}

void Sale::takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) {
    sell(drug, entry, {}, asker);
}

bool Sale::takeCode(const QString& code, DrugEntry entry, Asker& asker) {
    const OutgoingPack pack = findOutgoingPack(code, "SalesWareHouseOut", asker);
    if (!pack.drug.isEmpty())
        sell(pack.drug.at(0), entry, {code, pack.batch}, asker);
    return !pack.drug.isEmpty();
}

// Where each pack has to be scanned, that of a gift, of a kit's part or of what was prescribed or ordered has
// its line already.
Row Sale::lineAwaiting(const RowView& drug, const Pack& pack) {
    for (int i = 0; i < lines.count() && !pack.code.isEmpty() && FormDM->SupervisionCodeRequired; ++i) {
        const Row line = lines.at(i);
        const bool isExpected = !line.isEmpty("SSYP") || !line.isEmpty("LYID");
        if (isExpected && line.text("YPBM") == drug.text("BM") && line.flag("JG") &&
            packsOf(line) < line.number("SL"))
            return line;
    }
    return {};
}

// What its packs leave of a line, for those of another batch.
Row Sale::splitOff(const Row& line) {
    const double packs = packsOf(line), left = line.number("SL") - packs;
    const Row rest = appendCopy(line);
    rest.set("UID", QVariant());
    rest.set("SL", 0); // both together are no more than was ordered
    for (const auto& [part, quantity] : {std::pair(line, packs), {rest, left}}) {
        part.set("XS", quantity / doses());
        refuse(priceQuantity(part));
        CalcSalesLinePackages("XS", part, lineRules(), doses());
    }
    return rest;
}

void Sale::sell(const RowView& drug, DrugEntry entry, const Pack& pack, Asker& asker) {
    if (const Row awaiting = lineAwaiting(drug, pack)) {
        const bool isOther =
            !pack.batch.isEmpty() && awaiting.text("SCPH").compare(pack.batch, Qt::CaseInsensitive) != 0;
        const Row line = isOther && packsOf(awaiting) > 0 ? splitOff(awaiting) : awaiting;
        if (isOther)
            enterRead(line, "SCPH", pack.batch, asker);
        AppendSupervisionCode(head(), line, codes, kind.code, pack.code, "2");
        return;
    }
    if (raiseRepeated(drug, entry, pack, asker))
        return;
    // What comes with another drug isn't replaced.
    const bool isGiven = lines.current() && !givenWith(lines.current()).isEmpty();
    const Row line = lineFor(pack.code.isEmpty() && !isGiven ? entry : DrugEntry::Scanned, drug.text("BM"));
    beginLine(line, drug);
    takeStock(line, batches_.offered(line, {.batch = pack.batch, .saleable = true}, asker));
    if (options.atCounter)
        line.set("KCSL",
                 drug.has("SL") ? drug.number("SL") : availableStock(drug.text("BM"), stockDepartment()));
    priceLine(line);
    if (!pack.code.isEmpty())
        AppendSupervisionCode(head(), line, codes, kind.code, pack.code, "2");
    if (!isKnownWithout(drug, "Clashes"))
        warnOfIncompatible(lines, line, asker);
    lineChanged(line);
}

// What a prescription says of a drug. Its packages are handed out whole or in loose units, not both.
static double leftFor(const QString& drug, const Dataset& said,
                      const std::function<double(const QString& drug)>& sold) {
    const auto wanted = [&](const QString& drug) {
        const RowView line = said.find({{"YPBM", drug}});
        return line ? line.number("SL") : 0;
    };
    double left = wanted(drug), opened = 0;
    const Dataset units =
        FormDM->MainConnection->select("select YPBM, SPLIT_YPBM, SPLIT_NUM from YP_SPLIT where SPLIT_NUM > 0 "
                                       "and (YPBM = ? or SPLIT_YPBM = ?)",
                                       {drug, drug}, "YP_SPLIT");
    for (int i = 0; i < units.count(); ++i) {
        const QString package = units.at(i).text("YPBM"), unit = units.at(i).text("SPLIT_YPBM");
        const double size = units.at(i).number("SPLIT_NUM");
        if (package == drug)
            opened = std::max(opened, (sold(unit) - wanted(unit)) / size);
        else
            left += size * std::max(0.0, wanted(package) - sold(package));
    }
    return left - opened;
}

// "" unless the drug is sold on prescription alone, and those of this sale say less than the quantity.
bool Sale::needsPrescription(const RowView& drug) const {
    const QString type = drug.text("YPLX");
    return FormDM->PrescriptionRequired && head().text("LX") == "零售" &&
           (type == "处方药" || type == "单轨制处方药");
}

QString Sale::prescriptionRefusal(const RowView& drug, const QString& code, double quantity) const {
    if (!needsPrescription(drug))
        return {};
    const auto sold = [this](const QString& drug) {
        const RowView line = lines.find({{"YPBM", drug}});
        return line ? boughtWith(line, "YPBM", "XS") : 0;
    };
    double prescribed = 0;
    for (const QString& prescription : sourcesOf("CFD")) {
        const Dataset said = FormDM->MainConnection->select(
            "select YPBM, sum(SL) as SL from CFD_MX where ID = ? group by YPBM", {prescription}, "CFD_MX");
        if (said.isEmpty()) // only photographed: the pharmacist has read what it says
            return {};
        prescribed += leftFor(code, said, sold);
    }
    if (prescribed > 0 && snapped(quantity - prescribed) <= 0)
        return {};
    const QString name = drug.text(drug.has("YPMC") ? "YPMC" : "MC");
    return prescribed > 0 ? "[" + name + "]的数量(" + ShortestNumber(quantity) + ")大于处方数量(" +
                                ShortestNumber(prescribed) + ")！"
                          : (options.atCounter ? "该药" : "[" + name + "]") +
                                "为处方药,必须凭处方才可调配、购买和使用！";
}

void Sale::requireSaleable(const RowView& drug) const {
    if (!drug.flag("QY_FLAG"))
        throw Failure("[" + drug.text("MC") + "]已停用，不能销售！");
    requireInScope(drug);
}

// Whether this customer may have the drug. Some are only sold to people known by name.
bool Sale::admits(const RowView& drug, Asker& asker) {
    renewPromotions();
    requireSaleable(drug);
    refuse(prescriptionRefusal(drug, drug.text("BM"), 0));
    const bool isRetail = head().text("LX") == "零售";
    if (isRetail && drug.text("YPLX") == "单轨制处方药")
        asker.inform("此药为单轨制处方药，必须凭处方销售！");
    else if (isRetail && drug.text("YPLX") == "双轨制处方药")
        asker.inform("此药为双轨制处方药，请凭处方或在执业药师指导下使用！");
    if (drug.text("TSFL") != ephedrine || !head().isEmpty("SFZH"))
        return true;
    const double limit = drug.number("XGSL") > 0 ? drug.number("XGSL") : ephedrineLimit;
    const std::optional<Buyer> buyer =
        SaleAsker::of(asker).identifyBuyer(head().text("DWBM"), drug.text("MC"),
                                           isRetail ? ShortestNumber(limit) + drug.text("JLDW") : QString());
    if (!buyer || buyer->name.isEmpty())
        return false;
    nameBuyer(*buyer);
    return true;
}

void Sale::nameBuyer(const Buyer& buyer) {
    head().set("DWMC", buyer.name);
    head().set("SFZH", buyer.identity);
    head().set("LXDH", buyer.phone);
    head().set("LXDZ", buyer.address);
}

void Sale::forgetBuyer() {
    nameBuyer({customer() ? customer().text("MC") : QString(), {}, {}, {}});
}

// Of a chosen batch nothing is left, but of others. Where stock may be negative, it may not have come in yet.
bool Sale::isUsedUp(const RowView& line) const {
    if (!keepsBatch(line) || FormDM->AllowNegativeStock)
        return false;
    Dataset rows = Dataset::ofTable(lines.table());
    const Row next = rows.append();
    next.set("YPBM", line.value("YPBM"));
    const Dataset left = batches_.of(next, {.saleable = true, .mayLack = true});
    return !left.isEmpty() && !batchOfLine(left, line);
}

// The last line of the drug, because it has the batch that isn't used up yet. A piece that somebody gave away
// makes the next one no gift.
bool Sale::raiseRepeated(const RowView& drug, DrugEntry entry, const Pack& pack, Asker& asker) {
    if (!options.mergesRepeated || entry != DrugEntry::Scanned)
        return false;
    for (int i = lines.count() - 1; i >= 0; --i) {
        const Row line = lines.at(i);
        const bool fits = pack.batch.isEmpty()
                              ? line.isEmpty("UID")
                              : line.text("SCPH").compare(pack.batch, Qt::CaseInsensitive) == 0;
        if (line.text("YPBM") != drug.text("BM") || line.flag("ZP") != drug.flag("ZP_FLAG") || !fits ||
            !givenWith(line).isEmpty() || (pack.code.isEmpty() && isUsedUp(line)))
            continue;
        // Until packs are scanned, the quantity of a line was only typed.
        const bool startsAnew = !pack.batch.isEmpty() && line.isEmpty("UID");
        const Row raised = pack.code.isEmpty() ? lines.at(batches_.whereTyped(line)) : line;
        lines.setCurrent(raised);
        const QString quantity = startsAnew ? "1" : ShortestNumber(batches_.typedQuantity(raised) + 1);
        if (enter(raised, "XS", quantity, asker) && !pack.code.isEmpty()) // else the pack isn't sold
            AppendSupervisionCode(head(), line, codes, kind.code, pack.code, "2");
        return true;
    }
    return false;
}

// Of the promotions that run today, the department's own goes before that of all.
static QString promotionOf(const QString& drug, const QString& department, const Dataset& schemes) {
    const Dataset joined =
        FormDM->MainConnection->select("select ZPCX from YP_ZPCX where YPBM = ? and BMBM in ('ALL', ?) "
                                       "order by case BMBM when 'ALL' then 1 else 0 end, ZPCX desc",
                                       {drug, department}, "YP_ZPCX");
    for (int i = 0; i < joined.count(); ++i)
        if (schemes.find({{"BM", joined.at(i).text("ZPCX")}}))
            return joined.at(i).text("ZPCX");
    return {};
}

void Sale::describe(const Row& line, const RowView& drug) const {
    SalesDocument::describe(line, drug);
    line.copyFrom(drug, {"JXQX", "XGSL", "YXFL", "TSFL", "YPLX"});
    line.set("KB", drug.text("KB_FLAG"));
    line.set("DJ_LSJ", drug.value("LSJ"));
    line.set("DJ_ZDJ", drug.value("ZDJ"));
    // What is always given away would be taken for the gift of a promotion.
    const bool joinsNone = line.flag("ZP") || schemes_.isEmpty() || isKnownWithout(drug, "InScheme");
    line.set("ZPCX", joinsNone ? QString() : promotionOf(drug.text("BM"), stockDepartment(), schemes_));
}

// By all lines that have the same in a field. Who brings something back may have no more for that.
double Sale::boughtWith(const RowView& line, const char* common, const char* quantity) const {
    double bought = 0;
    for (int i = 0; i < lines.count(); ++i)
        if (lines.at(i).text(common) == line.text(common))
            bought += std::max(0.0, lines.at(i).number(quantity));
    return bought;
}

// "" unless this buyer gets more of the drug than one person may have. Whoever buys wholesale isn't one.
QString Sale::purchaseLimitRefusal(const RowView& line, double more) const {
    if (head().text("LX") != "零售")
        return {};
    if (needsPrescription(line) && !wasBooked(line)) {
        const QString refusal =
            prescriptionRefusal(line, line.text("YPBM"), boughtWith(line, "YPBM", "XS") + more);
        if (!refusal.isEmpty())
            return refusal;
    }
    const bool byDay = line.text("TSFL") == ephedrine;
    const double limit = byDay ? ephedrineLimit : line.number("XGSL");
    if (limit == 0)
        return {};
    const double now = boughtWith(line, byDay ? "TSFL" : "YPBM", "SL") + more;
    double before = 0;
    if (byDay) {
        Database& database = *FormDM->MainConnection;
        const QDateTime now = database.now();
        // One that was posted stays on its day.
        const QDate day = head().isEmpty("SHR") ? now.date() : head().date("RQ");
        before =
            database
                .value("select sum(M.SL - coalesce(M.YTSL, 0)) from XSD_ZB Z, XSD_MX M where M.ID = Z.ID and "
                       "Z.RQ >= ? and "
                       "Z.RQ < ? and (Z.SH = 'T' or Z.FKSJ > ?) and Z.SFZH = ? and M.TSFL = ? and M.SL > 0 "
                       "and Z.LX = '零售' and Z.ID <> ?",
                       {day, day.addDays(1), now.addSecs(-paymentLasts), head().text("SFZH"), ephedrine,
                        isNew() ? QString() : number()})
                .toDouble();
    }
    if (snapped(now + before) <= limit)
        return {};
    const QString unit = line.text("JLDW");
    const double left = limit - before;
    return "[" + line.text("YPMC") + "]" + (byDay ? "属于含麻黄碱类复方制剂,每日" : "") + "限购" +
           ShortestNumber(limit) + unit + "，实际购买" + ShortestNumber(now + before) + unit +
           "。\n其中：本日购买" + ShortestNumber(before) + unit + "，本次购买" + ShortestNumber(now) + unit +
           "。\n" +
           (left > 0 ? "本次最多允许购买" + ShortestNumber(left) + unit + "。" : "本日已不能再购买该药品。");
}

Row Sale::lastLineOverLimit() {
    for (int i = lines.count() - 1; i >= 0; --i)
        if (const Row line = lines.at(i);
            line.number("SL") > 0 && !isPricedByPromotion(line) && !purchaseLimitRefusal(line).isEmpty())
            return line;
    return {};
}

void Sale::emptyQuantity(const Row& line) {
    line.set("XS", QVariant());
    refuse(CalcSalesLineAmounts("XS", line, lineRules(), doses()));
    CalcSalesLinePackages("XS", line, lineRules(), doses());
    applyPromotions();
}

void Sale::enforceLimits() {
    QString refusal;
    for (int left = lines.count(); left > 0; --left) {
        const Row line = lastLineOverLimit();
        if (!line)
            break;
        if (refusal.isEmpty())
            refusal = purchaseLimitRefusal(line);
        emptyQuantity(line);
    }
    recalculateTotals();
    refuse(refusal);
}

void Sale::checkBeforePayment() const {
    if (generatesPrescription())
        generationTemplate(*FormDM->MainConnection);
    // The buyer may have bought more while this sale was held.
    for (int i = 0; i < lines.count(); ++i)
        if (const QString refusal = purchaseLimitRefusal(lines.at(i)); !refusal.isEmpty())
            throw CheckFailure(refusal, "XS", i);
}

bool Sale::isCorrected() const {
    return options.atCounter && !isAudited() && settlement.sum("YJSJE") != 0;
}

bool Sale::receivePayment(const std::function<bool()>& pay) {
    if (isMember())
        readCustomerAgain();
    if (isCorrected()) // each attempt begins with what had come before the correction
        SalePayment(*this).abandon();
    if (!lines.find({{"TSFL", ephedrine}})) {
        store();
        return pay();
    }
    head().set("FKSJ", FormDM->MainConnection->now());
    store();
    return storedAtLeast([&] {
        auto leave = qScopeGuard([this] { head().set("FKSJ", QVariant()); });
        checkBeforePayment(); // once more: he may stand at two tills
        if (!pay())
            return false;
        leave.dismiss();
        return true;
    });
}

void Sale::lineChanged(const Row& line) {
    applyPromotions();
    const QString refusal = purchaseLimitRefusal(line);
    if (!refusal.isEmpty())
        emptyQuantity(line);
    recalculateTotals();
    refuse(refusal);
}

// A signed discount holds for the quantities and prices that were signed. False when it is to stay.
bool Sale::dropSignature(Asker& asker) {
    if (head().isEmpty("QDR"))
        return true;
    if (!asker.confirm("该单已由[" + head().text("QDR") + "]签单优惠，修改将取消优惠，您确信吗？"))
        return false;
    head().set("QDR", "");
    repriceLines();
    discountOrdered();
    return true;
}

void Sale::requireEntered(const RowView& line, const QString& field) const {
    static const QStringList stock = {"SCPH", "SCRQ", "YXQZ", "CKBM", "HWBH"},
                             quantities = {"YPBM", "XS", "JS", "SS"};
    if (!givenWith(line).isEmpty() && !stock.contains(field) &&
        (isPricedByPromotion(line) || quantities.contains(field)))
        throw Failure("该行由促销或搭配生成，不能修改！");
}

Document::Entry Sale::enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) {
    requireEntered(line, field);
    static const QStringList signedFields = {"YPBM", "XS", "JS",    "SS", "ZP", "YJ", "YJ_HS",
                                             "ZK",   "DJ", "DJ_HS", "JE", "SE", "HJ"};
    if (head().isEmpty("QDR") || !signedFields.contains(field) || (field != "XS" && text == line.text(field)))
        return SalesDocument::enterCell(line, field, text, asker);
    const auto takeBack = undoing(); // what is refused changes nothing that was signed
    try {
        return dropSignature(asker) ? SalesDocument::enterCell(line, field, text, asker) : Entry();
    } catch (const Failure&) {
        takeBack();
        throw;
    }
}

void Sale::cellChanged(const Row& line, const QString& field) {
    if (field == "ZP") // what somebody gives away belongs to no promotion, nor does what was copied
        line.set("ZPCX", line.flag("ZP") || !line.isEmpty("LYID")
                             ? QString()
                             : promotionOf(line.text("YPBM"), stockDepartment(), schemes_));
    SalesDocument::cellChanged(line, field);
    if (field != "CKBM")
        return;
    // The goods that lie there: whoever has chosen the storehouse means it.
    if (followsPlace(line))
        proposeBatch(line);
    const bool isProposed = !keepsBatch(line);
    const Dataset there =
        isProposed ? batches_.of(line, {.storehouse = line.text("CKBM"), .saleable = true, .mayLack = true})
                   : Dataset();
    if (!there.isEmpty())
        takeStock(line, there);
    if (isProposed && !lacksStock(line))
        keepPlace(line);
    if (!there.isEmpty())
        return recalculateTotals();
    const Dataset stock =
        keyedRows(*FormDM->MainConnection, "KC_KCDTB",
                  {{stockDepartment(), line.text("CKBM"), line.text("YPBM"), line.text("SCPH")}});
    if (stock.isEmpty())
        return;
    takeCost(line, stock.at(0), FormDM->AllowNegativeStock);
    recalculateTotals();
}

// What nobody can hand out holds up no sale: what came with a drug and is lacking, and a piece more than this
// buyer may have.
bool Sale::mayRemove(const RowView& line) const {
    if (SalesDocument::mayRemove(line))
        return true;
    if (givenWith(line).isEmpty())
        return (line.text("LYLX") == "CFD" && lacksStock(line)) ||
               (line.number("SL") == 0 && !purchaseLimitRefusal(line, 1).isEmpty());
    if (!purchaseLimitRefusal(line).isEmpty())
        return true;
    if (FormDM->AllowNegativeStock) // then only a line without a batch is refused
        return lacksStock(line);
    const double left = batches_.of(line, {.saleable = true, .mayLack = true}).sum("KYSL");
    return line.text("CB") != "N" && snapped(left - line.number("SL")) < 0;
}

void Sale::removeLine(const Row& line) {
    const std::pair given(line ? givenWith(line) : QString(), line ? line.text("YPBM") : QString());
    const bool hasGoods = line && line.number("SL") != 0;
    const int before = lines.count();
    SalesDocument::removeLine(line);
    if (lines.count() == before || given.second.isEmpty())
        return;
    if (!given.first.isEmpty() && hasGoods) {
        declined_ << given;
        for (int i = lines.count() - 1; i >= 0; --i) // from other batches
            if (std::pair(givenWith(lines.at(i)), lines.at(i).text("YPBM")) == given)
                dropGiven(lines.at(i));
    }
    applyPromotions();
    // The next drug may be somebody else's; nobody comes for a correction.
    if (!hasLines() && head().isEmpty("SHR")) {
        dropPrescriptions(); // no line names one that has only photographs
        forgetBuyer();
    }
    recalculateTotals();
}

void Sale::recalculateTotals() {
    SalesDocument::recalculateTotals();
    double listValue = 0;
    for (int i = 0; i < lines.count(); ++i)
        listValue += RoundMoney(lines.at(i).number("DJ_LSJ") * lines.at(i).number("SL"));
    head().set("YHE", RoundMoney(listValue - lines.sum(typedAmount()))); // list prices are typed alike
}

// --- batches

Dataset Sale::saleableBatches(const RowView& line) const {
    return batches_.of(line, {.saleable = true});
}

// The first batch that has enough for the line, or else the first.
void Sale::takeStock(const Row& line, const Dataset& batches) {
    RowView stock = batches.isEmpty() ? RowView() : batches.at(0);
    for (int i = 0; i < batches.count(); ++i)
        if (batches.at(i).number("KYSL") >= line.number("SL")) {
            stock = batches.at(i);
            break;
        }
    if (stock)
        return takeBatch(line, stock, FormDM->AllowNegativeStock);
    places_.complete(line);
    takeCost(line, {}, FormDM->AllowNegativeStock);
}

void Sale::takeCost(const Row& line, const RowView& stock, bool orDrugCost) {
    line.set("CBJJ", costOf(stock, line.text("YPBM"), orDrugCost));
}

// What was sold before keeps its cost, unless nothing would be left for the rest of the batch.
static bool keepsCost(const RowView& line, const RowView& stock) {
    const bool leavesSome = stock.number("KCSL") > line.number("SL");
    return wasBooked(line) && (!leavesSome || stock.number("KCJE") > line.number("XSCB"));
}

// While a sale waits, the receipt of its goods may be corrected.
void Sale::renewCosts() {
    QList<QVariantList> batches;
    for (int i = 0; i < lines.count(); ++i)
        batches << QVariantList{stockDepartment(), lines.at(i).text("CKBM"), lines.at(i).text("YPBM"),
                                lines.at(i).text("SCPH")};
    const Dataset found = keyedRows(*FormDM->MainConnection, "KC_KCDTB", batches);
    bool isRenewed = false;
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        const RowView stock = found.find(
            {{"CKBM", line.text("CKBM")}, {"YPBM", line.text("YPBM")}, {"SCPH", line.text("SCPH")}});
        if (!stock || stock.number("KCSL") <= 0 || line.text("CB") == "N" || keepsCost(line, stock))
            continue;
        const double before = line.number("CBJJ");
        takeCost(line, stock, false);
        isRenewed |= line.number("CBJJ") != before;
    }
    if (isRenewed)
        recalculateTotals();
}

void Sale::takeBatch(const Row& line, const RowView& stock, bool orDrugCost) {
    setBatch(line, stock);
    places_.complete(line);
    takeCost(line, stock, orDrugCost);
}

void Sale::chooseBatch(const Row& line, const QString& batch, const QString& storehouse) {
    const Dataset stock = keyedRows(*FormDM->MainConnection, "KC_KCDTB",
                                    {{stockDepartment(), storehouse, line.text("YPBM"), batch}});
    if (stock.isEmpty())
        return;
    takeBatch(line, stock.at(0), false);
    keepBatch(line);
    lineChanged(line);
}

Document::Entry Sale::enterBatch(const Row& line, const QString& batch) {
    const Dataset found = batches_.stockOf(line, batch);
    const bool orDrugCost = options.atCounter || FormDM->AllowNegativeStock;
    if (found.isEmpty()) {
        for (const char* date : {"SCRQ", "YXQZ"})
            if (!line.isEmpty("SCPH")) // else they were typed first
                line.set(date, QVariant());
        takeCost(line, {}, orDrugCost);
        keepBatch(line);
        lineChanged(line);
        return batch;
    }
    if (found.at(0).integer("ZT") == 1)
        throw Failure("该批次的药品已禁售！");
    if (isExpired(found.at(0)))
        throw Failure("该批次的药品已过期！");
    takeBatch(line, found.at(0), orDrugCost);
    keepBatch(line);
    lineChanged(line);
    return line.value("SCPH");
}

// A quantity that the line's batch doesn't have is spread over the others; each gets a line like this one.
Document::Entry Sale::enterQuantity(const Row& line, const QString& text) {
    if (doses() > 1) // there may have been one when it was spread
        batches_.takeBackShares(line);
    if (doses() > 1 && line.text("CB") == "A" && line.isEmpty("SCPH")) // it has come from another shop
        if (const Dataset batches = batches_.of(line, {.saleable = true, .mayLack = true});
            !batches.isEmpty()) {
            placeQuantity(line, text.toDouble(), batches);
            return line.value("XS");
        }
    const auto take = [this](const Row& target, const BatchShare& share) { takeShare(target, share); };
    const bool isSpread =
        doses() == 1 && batches_.enterQuantity(line, text.toDouble(), {.saleable = true}, take);
    return isSpread ? line.value("XS") : text;
}

// The line of an order that this one was copied from. Others may have its number since the order was
// corrected.
static Dataset orderedLine(const RowView& line) {
    if (line.text("LYLX") != "XDD")
        return {};
    return FormDM->MainConnection->select("select * from XDD_MX where ID = ? and YPBM = ? order by case XH "
                                          "when ? then 0 else 1 end, XH limit 1",
                                          {line.value("LYID"), line.value("YPBM"), line.value("LYXH")},
                                          "XDD_MX");
}

// A discount on the whole slip lowers what was agreed, and never raises it.
void Sale::discountOrdered() {
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        const Dataset ordered = orderedLine(line);
        if (ordered.isEmpty())
            continue;
        line.copyFrom(ordered.at(0), {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS"});
        refuse(priceQuantity(line));
        const double percent = typedDiscount(); // 100 is none, also where more than the list price was agreed
        if (!line.flag("DZ") || percent >= 100 || percent >= line.number("ZK"))
            continue;
        Dataset agreed = Dataset::ofTable(lines.table());
        agreed.append().copyFrom(line);
        line.set("ZK", percent);
        refuse(CalcLineFromTrackedPrice("ZK_XS", line, lineRules()));
        if (line.number("HJ") > agreed.at(0).number("HJ")) // an amount was agreed, not a price
            line.copyFrom(agreed.at(0), {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "JE", "SE", "HJ"});
    }
    allLinesChanged();
}

// Part of what was ordered costs its part of what was agreed, unless it has got another price.
QString Sale::priceQuantity(const Row& line) const {
    const QString refusal = SalesDocument::priceQuantity(line);
    const Dataset found = orderedLine(line);
    const RowView ordered = found.isEmpty() ? RowView() : found.at(0);
    const auto isSame = [&](const char* field) { return line.value(field) == ordered.value(field); };
    const double whole = ordered ? ordered.number("SL") : 0;
    if (line.number("SL") < 0 || whole == 0 || !isSame("DJ") || !isSame("DJ_HS") || !isSame("ZP"))
        return refusal;
    double before = ordered.number("YFSL");
    Dataset others = before != 0 ? auditedCopies("XDD", line.text("LYID"), "XSD", line.integer("LYXH"))
                                 : Dataset::ofTable("XSD_MX");
    for (int i = 0; i < lines.count(); ++i) // from other batches
        if (const RowView other = lines.at(i); !(other == line) && other.text("LYLX") == "XDD" &&
                                               other.value("LYID") == line.value("LYID") &&
                                               other.value("LYXH") == line.value("LYXH")) {
            before += other.number("SL");
            others.append().copyFrom(other);
        }
    if (snapped(before + line.number("SL") - whole) > 0)
        return refusal;
    for (const char* amount : {"JE", "HJ"})
        line.set(amount, nextShare(ordered, amount, others, before / whole, line.number("SL") / whole,
                                   FormDM->AmountDecimals));
    line.set("SE", snapped(line.number("HJ") - line.number("JE")));
    return refusal;
}

// What each batch has for every one of so many doses.
static Dataset sharedOut(Dataset batches, double doses) {
    const double parts = std::pow(10, FormDM->QtyDecimals);
    for (int i = batches.count() - 1; i >= 0 && doses > 1; --i) {
        const Row batch = batches.at(i);
        batch.set("KYSL", std::floor(snapped(batch.number("KYSL") / doses * parts)) / parts);
        if (batch.number("KYSL") <= 0)
            batches.remove(batch);
    }
    return batches;
}

// What comes with a drug needn't be the same in each dose.
double Sale::dosesOf(const RowView& line) const {
    return givenWith(line).isEmpty() ? doses() : 1;
}

// Several doses stay together as long as a batch has enough for all.
void Sale::placeQuantity(const Row& line, double quantity, const Dataset& batches) {
    const Dataset shares = sharedOut(batches, dosesOf(line));
    const double ofDose = dosesOf(line) / doses();
    bool fitsOne = shares.isEmpty();
    for (int i = 0; i < shares.count(); ++i)
        fitsOne |= shares.at(i).number("KYSL") * ofDose >= quantity;
    if (line.text("CB") == "N" || (doses() > 1 && fitsOne)) {
        line.set("XS", quantity);
        const QString refusal = priceQuantity(line);
        CalcSalesLinePackages("XS", line, lineRules(), doses());
        takeStock(line, batches);
        return refuse(refusal);
    }
    batches_.spread(line, quantity / ofDose, shares, [&](const Row& target, BatchShare share) {
        share.quantity *= ofDose;
        takeShare(target, share);
    });
}

void Sale::takeShare(const Row& line, const BatchShare& share) {
    if (share.batch) {
        takeBatch(line, share.batch, FormDM->AllowNegativeStock);
    } else {
        setBatch(line, {});
        takeStock(line, {});
    }
    line.set("XS", share.quantity);
    refuse(priceQuantity(line));
    CalcSalesLinePackages("XS", line, lineRules(), doses());
}

bool Sale::followStock() {
    bool follows = false;
    for (int i = 0, before = lines.count(); i < before; ++i)
        follows |= followStock(lines.at(i));
    if (!follows)
        return false;
    placeMoneyOff();
    recalculateTotals();
    return true;
}

void Sale::placeMoneyOff() {
    for (int i = 0; i < lines.count(); ++i) {
        const Row off = lines.at(i);
        if (off.text("CB") != "A" || off.number("SL") != 0 || !isPricedByPromotion(off))
            continue;
        for (int j = 0; j < lines.count(); ++j)
            if (const RowView sold = lines.at(j); sold.text("YPBM") == off.text("YPBM"))
                placeMoneyOff(off, sold);
    }
}

// It names a batch of its drug, which may have lacked one when it came, as in another shop.
void Sale::placeMoneyOff(const Row& off, const RowView& sold) {
    if (off.isEmpty("SCPH"))
        off.copyFrom(sold, {"SCPH", "SCRQ", "YXQZ", "CKBM", "CKMC", "HWBH", "CBJJ"});
}

// The customer may have paid: whatever batches the line gets, its amounts stay.
bool Sale::followStock(const Row& line) {
    const double quantity = line.number("SL");
    const bool isChosen = keepsBatch(line) && !followsPlace(line);
    if (quantity <= 0 || line.text("CB") == "N" || isChosen || !line.isEmpty("UID"))
        return false;
    const Dataset batches = batches_.of(line, {.saleable = true, .mayLack = true});
    const auto hasEnough = [&](const RowView& batch) { return batch && batch.number("KYSL") >= quantity; };
    bool canServe = snapped(sharedOut(batches, dosesOf(line)).sum("KYSL") * dosesOf(line) - quantity) >= 0;
    for (int i = 0; i < batches.count(); ++i)
        canServe |= hasEnough(batches.at(i));
    if (!canServe || hasEnough(batchOfLine(batches, line)))
        return false;
    placeAgreed(line, line.number("XS"), batches, line);
    return true;
}

// The lines that it takes cost together what was agreed, however their prices are rounded.
void Sale::placeAgreed(const Row& line, double quantity, const Dataset& batches, const RowView& agreed) {
    QMap<QString, double> sums;
    for (const char* amount : {"JE", "SE", "HJ"})
        sums[amount] = lines.sum(amount) - line.number(amount) + agreed.number(amount);
    placeQuantity(line, quantity, batches);
    for (const auto& [amount, sum] : sums.asKeyValueRange())
        line.set(amount, line.number(amount) + sum - lines.sum(amount));
}

// Others may sell the last of a batch at any moment, also while a customer pays. What a reviewer has looked
// over is packed already.
void Sale::followingStock(const std::function<void()>& step) {
    if (underReview)
        return step();
    if (FormDM->AllowNegativeStock) // nothing is refused then
        followStock();
    for (int tries = 1;; ++tries)
        try {
            return step();
        } catch (const LineRefusal&) {
            if (tries == 10 || !followStock())
                throw;
        }
}

// --- checks

void Sale::check(SaveMode mode) {
    bool lacksAny = false;
    for (int i = 0; i < lines.count(); ++i)
        lacksAny |= lacksStock(lines.at(i));
    if (lacksAny)
        followStock(); // some may have arrived since
    if (mode == SaveMode::BeforeAudit)
        renewCosts();
    SalesDocument::check(mode);
    if (mode == SaveMode::BeforeAudit)
        requireOpenOrders();
}

void Sale::checkHeader() {
    const Row header = head();
    // One that was posted stays on its day, and so does one whose payment is still looked for.
    if (options.atCounter && header.isEmpty("SHR") && header.number("QQJE") == 0)
        header.set("RQ", FormDM->MainConnection->clock());
    header.set("SKQZ", header.date("RQ").addDays(header.integer("SKQX")));
    if (const double paid = paidElsewhere(), due = header.number("YJS"); due > 0 && snapped(paid - due) > 0)
        throw CheckFailure(
            QString("顾客已用手机或医保付款%1元，多于应收金额！\n请先按已付款的药品%2，再办理退货。")
                .arg(FormatNumber(2, paid), actionName(Posting::Audit)));
    SalesDocument::checkHeader();
}

void Sale::checkLine(const RowView& line, SaveMode mode) {
    const bool inStock = line.text("CB") != "N";
    const bool leaves = options.atCounter || mode != SaveMode::Button;
    const bool isMoreOfTheSame = givenWith(line) == line.text("YPBM");
    const bool lacksCode =
        line.flag("JG") && line.isEmpty("UID") && !isMoreOfTheSame && FormDM->SupervisionCodeRequired;
    // Of several faults the last one is reported.
    SalesDocument::checkLine(line, mode);
    if (leaves && lacksStockedExpiry(line))
        throw missingInLine(line, "YXQZ", "有效期至");
    if (options.atCounter && lacksCode)
        throw missingInLine(line, "XS", "电子监管码");
    if (line.text("CB") == "A" && line.isEmpty("SCPH"))
        throw missingInLine(line, "SCPH", "生产批号");
    if (lacksCode)
        throw missingInLine(line, "XS", "电子监管码");
    if (inStock && !line.flag("ZP") && line.number("SL") == 0)
        throw missingInLine(line, "XS", "数量");
    if (inStock && line.isEmpty("CKBM"))
        throw missingInLine(line, "CKBM", "仓库");
    if (mode == SaveMode::BeforeAudit && !mayChange(line.column("DJ")) && !wasBooked(line))
        requireAgreedQuantity(line);
}

// What was agreed for an order is no price for more than that, unless he may change prices himself.
void Sale::requireAgreedQuantity(const RowView& line) {
    const Dataset ordered = orderedLine(line);
    if (ordered.isEmpty())
        return;
    double sold = 0;
    for (int i = 0; i < lines.count(); ++i) // of several batches
        if (lines.at(i).value("LYID") == line.value("LYID") &&
            lines.at(i).value("LYXH") == line.value("LYXH"))
            sold += lines.at(i).number("SL");
    const double open = ordered.at(0).number("WFSL");
    if (snapped(sold - open) <= 0)
        return;
    Dataset usual = Dataset::ofTable(lines.table());
    const Row own = usual.append();
    own.copyFrom(line);
    own.set("ZP", "F");
    priceLine(own);
    if (line.flag("ZP") || line.number("DJ") < own.number("DJ"))
        throw CheckFailure(QString("[%1]的价格只用于订货单中未交的%2%3，超出的数量请另加一行！")
                               .arg(line.text("YPMC"), ShortestNumber(open), line.text("JLDW")),
                           "XS", lines.positionOf(line));
}

void Sale::completeHeader() {
    head().set("GD", options.atCounter ? "T" : "F");
    SalesDocument::completeHeader();
    noteContent();
}

void Sale::noteContent() {
    head().set("NR", head().isEmpty("ID_CFD") ? QString() : contentText(lines));
}

// --- posting

bool Sale::ask(Posting posting, Asker& asker) {
    if (posting == Posting::Unaudit)
        return SalesDocument::ask(posting, asker);
    if (!SalesDocument::ask(posting, asker))
        return false;
    const bool isAgreed = acceptArrears(asker);
    if (!isAgreed)
        continuesAt = "SK";
    return isAgreed;
}

// Members and passers-by pay at once; held sales of the counter come here, too.
bool Sale::acceptArrears(Asker& asker) const {
    const bool isPrivate = customer() && customer().integer("DWLX") >= 3;
    const double open = head().number("WJS");
    return !isPrivate || open == 0 ||
           asker.confirm("[" + head().text("DWMC") + "]" +
                         (open > 0 ? "有欠款" + ShortestNumber(open) + "元"
                                   : "还有" + ShortestNumber(-open) + "元没有退还") +
                         "，您确信要销售吗？");
}

// The counter asks this, too: it sells what the office has prepared.
bool Sale::askAboutStock(Asker& asker) {
    requireApproved();
    QSet<QString> soldAnew; // a correction may sell no more than before
    for (int i = 0; i < lines.count(); ++i)
        if (!wasBooked(lines.at(i)))
            soldAnew << lines.at(i).text("YPBM");
    Dataset sold = lines;
    sold.setFilter([&](const RowView& line) { return soldAnew.contains(line.text("YPBM")); });
    if (QString declined; !acceptExcess(asker, salesOrdered, sourcesOf("XDD"), lines, declined) ||
                          !acceptReserved(asker, stockDepartment(), sourcesOf("XDD"), sold, declined)) {
        goOnWithQuantityOf(declined);
        if (options.atCounter)
            continuesAt.clear();
        return false;
    }
    bool isAgreed = false;
    followingStock([&] { isAgreed = SalesDocument::askAboutStock(asker); });
    if (isAgreed || options.atCounter)
        continuesAt.clear(); // another batch serves what was refused at first
    return isAgreed;
}

void Sale::write(Posting posting) {
    if (posting == Posting::Unaudit)
        return SalesDocument::write(posting);
    followingStock([&] {
        noteTakenOff(); // before the transaction, as a lost answer makes the lines compare with the stored
                        // ones
        SalesDocument::write(posting);
    });
}

QString Sale::actionName(Posting posting) const {
    return options.atCounter ? "落单" : SalesDocument::actionName(posting);
}

// A typed amount makes a price of its own; one that follows from the price is only rounded.
static double soldAt(const RowView& line, const QString& priceField, const QString& amountField) {
    const double price = line.number(priceField), quantity = line.number("SL"),
                 amount = line.number(amountField);
    const bool isLower = quantity > 0 && amount < RoundDecimals(FormDM->AmountDecimals, price * quantity);
    return isLower ? std::min(price, RoundDecimals(FormDM->PriceDecimals, amount / quantity)) : price;
}

QList<StockMove> Sale::stockMoves(const RowView& line) const {
    if (line.number("SL") == 0) // money off
        return {};
    StockMove move{stockDepartment(), line.text("CKBM"), line.text("CKMC"), line.text("YPBM"),
                   line.text("SCPH")};
    move.onHand = move.available = -line.number("SL");
    move.value = -line.number("XSCB");
    move.details = {{"SCRQ", line.value("SCRQ")}, {"YXQZ", line.value("YXQZ")}};
    move.refusesStopped = !wasBooked(line);
    move.usableOn = usableOn(line);
    move.warnDays = wasBooked(line) ? 0 : line.integer("JXQX"); // whoever sold it has answered
    move.question = options.atCounter ? "，您确信要落单吗？" : "，您确信要销售吗？";
    if (line.flag("ZP"))
        return {move};
    move.price = soldAt(line, "DJ", "JE");
    // Like the other prices of a drug, the lowest one is with tax where those are.
    if (const double lowest = line.number("DJ_ZDJ"); soldAt(line, typedPrice(), typedAmount()) < lowest)
        move.lowestPrice = lowest;
    move.loss = !hasOtherRight("CanLowPrice") ? StockMove::Loss::Refused
                : FormDM->WarnBelowCost       ? StockMove::Loss::Asked
                                              : StockMove::Loss::Allowed;
    return {move};
}

// A prescription may be registered after the store has sent the sale.
bool Sale::bookNews(const Booking& booking, const RowView& copy) {
    const bool isNews = SalesDocument::bookNews(booking, copy);
    Dataset stored =
        copy.isEmpty("ID_CFD") ? Dataset() : lockedRows(booking.transaction, "XSD_ZB", {{copy.value("ID")}});
    if (stored.isEmpty() || stored.at(0).text("ID_CFD") == copy.text("ID_CFD"))
        return isNews;
    const Row sale = stored.at(0);
    booking.database().execute("delete from GG_DJLY where DJLX = 'XSD' and DJID = ? and LYLX = 'CFD'",
                               {sale.value("ID")});
    Dataset prescription = Dataset::ofTable("GG_DJLY");
    addSource(prescription, "XSD", sale.text("ID"), "CFD", copy.text("ID_CFD"));
    keepSources(booking.transaction, prescription);
    sale.copyFrom(copy, {"ID_CFD", "NR"});
    stored.apply(booking.transaction);
    return true;
}

void Sale::book(const Booking& booking) {
    if (booking.isAudit() && head().number("QQJE") != 0)
        throw Failure("顾客可能已用手机或医保付款，请先在[前台销售]中提单核对！");
    for (int i = 0; !booking.isAudit() && i < settlement.count(); ++i)
        settlement.at(i).set("YJSJE", settlement.at(i).value("JSJE"));
    head().set("GD", "F"); // whoever takes the audit back has it in the office
    keepHandedOver(booking);
    SalesDocument::book(booking);
    deliverSalesOrders(booking, sourcesOf("XDD"), lines);
    postToCustomer(booking, "YINSYE", MemberSale::Post);
    if (booking.isReceived)
        return;
    useVouchers(booking);
    for (int i = settlement.count() - 1; options.atCounter && booking.isAudit() && i >= 0; --i)
        if (settlement.at(i).number("SK") == 0 && settlement.at(i).number("YJSJE") != 0)
            settlement.remove(settlement.at(i)); // had come before a correction, and went back
    bookPrescription(booking);
    if (booking.isAudit()) // other batches may have been taken since it was checked
        noteContent();
}

void Sale::bookPrescription(const Booking& booking) {
    if (!booking.isAudit()) {
        if (makesPrescriptions() && dropGeneratedPrescription(booking.database(), head()))
            dropPrescriptions();
        return;
    }
    if (!needsGeneratedPrescription() && isPrescriptionGenerated())
        dropPrescriptions();
    const bool generates = generatesPrescription();
    if (!head().isEmpty("SHR"))
        dropReplacedPrescription(booking.database(), number(), head().text("ID_CFD"));
    if (generates)
        claimMade(booking.transaction, sources, kind.code, number(), "CFD",
                  GeneratePrescriptionDoc(booking.transaction, head(), lines));
    else
        correctGeneratedPrescription(booking.transaction, head(), lines);
}

// When it was posted before.
bool Sale::isPrescriptionGenerated() const {
    return !head().isEmpty("SHR") && !head().isEmpty("ID_CFD") &&
           isGeneratedFor(*FormDM->MainConnection, head().text("ID_CFD"), number());
}

bool Sale::needsGeneratedPrescription() const {
    return head().text("LX") == "零售" && hasPrescriptionDrugs(lines);
}

bool Sale::makesPrescriptions() const {
    return FormDM->Options().flag(options.atCounter ? "GenerateCFD_QT" : "GenerateCFD_HT");
}

// What the till has generated one for gets another in the office, too.
bool Sale::generatesPrescription() const {
    return head().isEmpty("ID_CFD") && needsGeneratedPrescription() &&
           (makesPrescriptions() ||
            (!head().isEmpty("SHR") && hasGeneratedPrescription(*FormDM->MainConnection, number())));
}

// The counter may have taken money while the sale was open here. What a store's counter took stays there.
void Sale::beforeRemoval(Database& database) const {
    if (head().text("ID_JBD") != otherShift &&
        database.value("select 1 from XSD_ZB Z where ID = ? and " + someMoneyCame, {number()}).isValid())
        throw Failure("该单已有手机或医保付款，不能删除！");
    dropReplacedPrescription(database, number(), {});
}

void Sale::useVouchers(const Booking& booking) {
    QStringList numbers;
    for (int i = 0; i < settlement.count(); ++i)
        if (settlement.at(i).integer("LX") == 4 && settlement.at(i).number("JSJE") != 0)
            numbers << settlement.at(i).text("PH").split(',', Qt::SkipEmptyParts);
    numbers.sort(); // so that nobody waits in a circle
    Database& database = booking.database();
    for (const QString& voucher : numbers)
        if (booking.isAudit())
            takeVoucher(database, number(), voucher);
        else
            database.execute("update DJQ_MX set ID = '', ZT = 0 where HM = ? and ID = ?",
                             {voucher, number()});
    // Corrected to less, the sale may do with fewer.
    const Row line = settlement.find({{"LX", int(PaidBy::Voucher)}});
    if (!booking.isAudit() || !line || line.number("JSJE") >= line.number("YJSJE"))
        return;
    QStringList left = line.text("PH").split(',', Qt::SkipEmptyParts);
    for (const QString& spare : releaseVouchers(database, {number()}, line.number("JSJE")))
        left.removeAll(spare);
    line.set("PH", left.join(','));
}
