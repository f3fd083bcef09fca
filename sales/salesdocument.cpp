/*
 * Fills, prices, checks and posts the documents by which drugs go to a customer or come back. An
 * edited cell passes enterCell, which may refuse it, then cellChanged, which works out the line
 * and by way of lineChanged brings the totals up to date. checkSettlement turns the settlement
 * rows into the header figures CZJE, DXJF, J3 and BCJF; authorize decides by the first two whether
 * a card is needed, so it must run after it. postToCustomer later books the header onto the
 * customer's locked row. memberCard belongs to one document and is cleared with each change of
 * customer, while options.type and lastDepartment_ carry over to the next new document.
 */
#include "sales/salesdocument.h"

#include "core/net/bridge.h"
#include "core/print/formats.h"
#include "core/rules/context.h"
#include "core/rules/passwords.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/prices.h"
#include "masterdata/lookup/search.h"
#include "members/cards/cards.h"
#include "sales/saleasker.h"

namespace {

// A drug may earn points by a rule of its own, "2-0.5": a kind and a number. Any other text is no rule.
double pointsByRule(const QString& rule, const RowView& line) {
    // The number starts at the third character, so "2-0.5" gives 0.5. Text that is no number reads
    // as 0 and earns nothing, which also keeps kind 1 from dividing by zero and a text too short
    // to hold a kind from reaching the switch.
    const double number = rule.mid(2, 10).toDouble();
    if (number <= 0)
        return 0;
    // With JE 50, SL 4 and XSML 20, "1-10" gives 5 points, "2-0.5" gives 2, "3-10" gives 5 and
    // "4-10" gives 2.
    switch (rule.at(0).toLatin1()) {
    case '1': // one point for so much money
        return line.number("JE") / number;
    case '2': // for each piece
        return number * line.number("SL");
    case '3': // percent of the amount
        return number * line.number("JE") / 100;
    case '4': // percent of the margin
        return number * line.number("XSML") / 100;
    default:
        return 0;
    }
}

} // namespace

// The two added totals rest on XSCB and XSML, which recalculateTotals writes into each line before
// it calls sumLines.
SalesDocument::SalesDocument(const QString& code, const QString& findings)
    : CustomerDocument(
          {.code = code,
           .lines = drugLines(),
           .totals = tradeTotals() + QList<Total>{{"ZCB", "XSCB", "总成本"}, {"ZML", "XSML", "总毛利"}},
           .hasVoucher = true,
           .settledByOthers = true,
           .openWhenAudited = invoicedLater},
          {.quantity = "XS",
           .codes = code,
           .findings = findings,
           .fromStock = code == "XSD",
           .anyBatch = true}),
      PaymentLines(*this, {}), insurance(Dataset::ofTable("YB_JSXX")) {
    addPart(insurance, {}, code);
    remember(memberCard, lastDepartment_, options.type);
}

// An FS below 1 counts as one dose, so the line arithmetic never multiplies by zero.
double SalesDocument::doses() const {
    return std::max(1.0, head().number("FS"));
}

// --- header

QVariant SalesDocument::today() const {
    return FormDM->MainConnection->clock();
}

void SalesDocument::fillNewHeader(const Row& header) {
    header.set("LX", allowedType(header, options.type));
    applyPriceLevel();
    for (const char* amount : {"TJE", "YJS"})
        header.set(amount, 0);
    header.set("ZDZK", 100);
    header.set("FS", 1);
    header.set("JQH", FormDM->ComputerName);
    header.set("JSFSBM", usualMethod());
    // In the office, department and salesman are not set here, and the usual method goes through
    // methodChanged at once. At the counter methodChanged is left out: checkSettlement calls it
    // later if there is money to settle and still no settlement row.
    if (!options.atCounter) {
        takeUsualInvoiceKind();
        return methodChanged();
    }
    const RowView method = this->method(); // the payment decides how it is settled
    header.set("JSFSMC", method ? method.text("MC") : QString());
    // The department chosen last is tried first; if there is none or it is not accepted, the
    // user's own takes its place.
    if (lastDepartment_.isEmpty() || !setDepartment(lastDepartment_))
        setDepartment(FormDM->UserDeptCode);
    if (options.choosesSalesman)
        return;
    // The list depends on BMBM, so the department must be set before. An administrator gets the
    // first salesman of it; everybody else, or an administrator whose list is empty, gets the user
    // himself.
    const Dataset staff = LoadEmployeeList(header.text("BMBM"), "销售岗");
    const bool takesFirst = FormDM->IsAdministrator() && !staff.isEmpty();
    setHandler(takesFirst ? staff.at(0).text("BM") : FormDM->UserCode);
}

// The card was read for the document that was open before. If it stayed, authorize would check
// that card against this customer's document.
void SalesDocument::opened() {
    CustomerDocument::opened();
    memberCard.clear();
    offerPayment();
}

void SalesDocument::posted(Posting) {
    offerPayment();
}

// What was sold or taken back at the till without any money may get some in the office.
void SalesDocument::offerPayment() {
    // New office documents have been through methodChanged in fillNewHeader already, and audited
    // ones must not change, so this touches just saved, open ones without a settlement row.
    if (!isNew() && !isAudited() && !options.atCounter && settlement.isEmpty())
        methodChanged();
}

bool SalesDocument::choosesHandler() const {
    return !options.atCounter || options.choosesSalesman || hasOtherRight("POS_ChangeYYY");
}

void SalesDocument::fieldChanged(const QString& field) {
    // The base class goes first; what follows builds on the header it leaves.
    CustomerDocument::fieldChanged(field);
    if (field == "BMBM") {
        lastDepartment_ = head().text("BMBM");
    } else if (field == "LX") {
        // The type is kept in options as well, because fillNewHeader begins the next document with
        // it. The card has to be read again, and the price level is found anew for the new type.
        options.type = head().text("LX");
        memberCard.clear();
        takePriceLevel();
    } else if (field == "FS") {
        // Each line's amounts depend on the number of doses, so all are worked out again. Lines
        // without a drug have nothing to work out, and those priced by a promotion keep what it
        // gave them. The totals follow once, after the loop.
        for (int i = 0; i < lines.count(); ++i) {
            const Row line = lines.at(i);
            if (line.isEmpty("YPBM") || isPricedByPromotion(line))
                continue;
            refuse(priceQuantity(line));
            CalcSalesLinePackages("XS", line, lineRules(), doses());
        }
        allLinesChanged();
    }
}

// --- customer

bool SalesDocument::enterCard(const QString& member, const QString& card, Asker& asker) {
    // takePartner blanks SFZH, LXDH and LXDZ, so the header is kept as it was before the member is
    // entered.
    const Dataset before = header;
    if (!enterPartner(member, false, asker))
        return false;
    // A filled SFZH means that a buyer was named. His name, number, telephone and address come
    // back, while DWBM stays the member's, so points and prices are still the member's.
    if (before.has("SFZH") && !before.at(0).isEmpty("SFZH"))
        head().copyFrom(before.at(0), {"DWMC", "SFZH", "LXDH", "LXDZ"});
    // Must come last, since takePartner clears memberCard.
    memberCard = card;
    return true;
}

void SalesDocument::takePartner(const RowView& chosen) {
    // Read before DWBM is overwritten below, because takeType needs the customer who was there
    // before.
    const QString former = head().text("DWBM");
    // The whole row is read, as fields such as DWLX and SB_FLAG are asked of customer() later on.
    customer_.open(*FormDM->MainConnection, "BM_WLDW", "BM = ?", {chosen.text("BM")});
    memberCard.clear();
    for (const char* identity : {"SFZH", "LXDH", "LXDZ"}) // was the buyer's before
        if (head().has(identity))
            head().set(identity, "");
    if (options.atCounter) { // the department is the counter's, the salesman whoever stands there
        head().set("DWBM", chosen.text("BM"));
        head().set("DWMC", chosen.text("MC"));
    } else {
        GoodsDocument::takePartner(chosen);
    }
    // The price level comes last, when customer and type are both in place, just as after a change
    // of LX.
    takeType(chosen, former, options.type);
    takePaymentTerm(chosen);
    takePriceLevel();
}

// --- lines

void SalesDocument::fillNewLine(const Row& line) {
    GoodsDocument::fillNewLine(line);
    for (const char* field : {"XS", "ZK"}) // until there is a drug
        line.set(field, QVariant());
    if (options.atCounter) // nobody else looks at the goods there
        passLine(line);
}

bool SalesDocument::followsCustomer(const RowView& line) const {
    // A line tied to a prescription (CFD) still follows the customer's prices; one with an LYID of
    // any other kind keeps the price it came with.
    const bool isCopied = !line.isEmpty("LYID") && line.text("LYLX") != "CFD";
    return !isCopied && !isPricedByPromotion(line);
}

void SalesDocument::beginLine(const Row& line, const RowView& drug) {
    describe(line, drug);
    setBatch(line, {});
    line.set("XS", 1);
    refuse(CalcSalesLineAmounts("XS", line, lineRules(), doses())); // a typed price may stay
    // Packages are worked out after the amounts, in the same order as when XS is typed.
    CalcSalesLinePackages("XS", line, lineRules(), doses());
}

// Each passer-by is somebody else.
static bool isPasserBy(const RowView& customer) {
    // With a usual customer set, another customer of DWLX 4 is no passer-by and may get his last
    // price. With none set, everyone of DWLX 4 is one.
    const QString usual = FormDM->DefaultCustomerCode;
    return customer.integer("DWLX") == 4 && (usual.isEmpty() || customer.text("BM") == usual);
}

// For whoever may change prices.
bool SalesDocument::takesLastPrice(const Row& line) const {
    // LastSalePrice stands at the end so that it is handed the line only when option, right and
    // customer allow it. A result of 0 or less means there is no such price, and priceLine then
    // goes the usual way.
    return options.lastPrices && hasOtherRight("SJTZ") && customer() && !isPasserBy(customer()) &&
           LastSalePrice(head(), line, kind.code == "XSD" ? number() : QString()) > 0;
}

void SalesDocument::priceLine(const Row& line) {
    // With a last price only the amounts are worked out again; the pricing of CustomerDocument is
    // passed over, or it would replace that price.
    if (takesLastPrice(line))
        return refuse(CalcSalesLineAmounts("XS", line, lineRules(), doses()));
    CustomerDocument::priceLine(line);
}

QDate SalesDocument::priceDay() const {
    return options.atCounter ? FormDM->BusinessDate : CustomerDocument::priceDay();
}

bool SalesDocument::mayRemoveDrugs() const {
    return !options.atCounter || hasOtherRight("POS_DeleteYP");
}

// A line that may not be removed just stays, without a message. Empty lines, and no line at all,
// need no right and go straight to the base class.
void SalesDocument::removeLine(const Row& line) {
    if (line && !line.isEmpty("YPBM") && !mayRemove(line))
        return;
    GoodsDocument::removeLine(line);
}

bool SalesDocument::enterOtherScan(const QString& text, Asker& asker) {
    return !options.atCounter && enterMethodCode(text, asker);
}

// Checks what may be typed before it reaches the line. At the counter an XS of 0, or text that is
// no number, is refused, while JS and SS may be 0, as a quantity can consist of only one of them.
Document::Entry SalesDocument::enterCell(const Row& line, const QString& field, const QString& text,
                                         Asker& asker) {
    // Typing another drug over one is as good as removing it, so it needs the same right.
    if (field == "YPBM" && !line.isEmpty("YPBM") && !mayRemoveDrugs())
        refuse(otherRefusal("POS_DeleteYP"));
    if (field == "ZK" && !line.flag("DZ"))
        throw Failure("该药品不允许打折！");
    // Goods come back there by a return alone.
    if (options.atCounter && ((field == "XS" && text.toDouble() <= 0) ||
                              ((field == "JS" || field == "SS") && text.toDouble() < 0)))
        throw Failure("[" + line.column(field).caption + "]必须大于零！");
    if (field == "SCPH") {
        requireDrug(line);
        // Only lines with CB "A" take a typed batch; for the others an empty Entry goes back.
        return line.text("CB") == "A" ? enterBatch(line, text) : Entry();
    }
    if (field == "XS") {
        requireDrug(line);
        return enterQuantity(line, text);
    }
    return GoodsDocument::enterCell(line, field, text, asker);
}

// Hands back the reason and does not throw, so that cellChanged can bring the totals up to date
// before it refuses.
QString SalesDocument::priceQuantity(const Row& line) const {
    return CalcSalesLineAmounts("XS", line, lineRules(), doses());
}

void SalesDocument::cellChanged(const Row& line, const QString& field) {
    GoodsDocument::cellChanged(line, field);
    static const QStringList amounts = {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "JE", "RT", "SE", "HJ"};
    // Held until lineChanged has run: the sums then fit the line even when the new value is
    // refused.
    QString refusal;
    if (field == "SCRQ" || field == "YXQZ")
        return completeDates(line, field);
    // XS is given, so the amounts come first and the packages are derived from it.
    if (field == "XS" || field == "ZP") {
        refusal = priceQuantity(line);
        CalcSalesLinePackages("XS", line, lineRules(), doses());
    } else if (field == "JS" || field == "SS") {
        // The other way round: JS and SS have to give the quantity before it can be priced.
        CalcSalesLinePackages(field, line, lineRules(), doses());
        refusal = priceQuantity(line);
    } else if (amounts.contains(field)) {
        refusal = CalcSalesLineAmounts(field, line, lineRules());
    } else if (field != "JF") {
        return;
    }
    lineChanged(line);
    refuse(refusal);
}

void SalesDocument::recalculateTotals() {
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        const bool inStock = line.text("CB") != "N";
        // Goods outside the stock have no cost. With CBJJ emptied the cost comes to 0, and the
        // margin is the whole of JE.
        if (!inStock)
            line.set("CBJJ", QVariant());
        const double cost = RoundMoney(line.number("CBJJ") * line.number("SL"));
        line.set("XSCB", inStock ? QVariant(cost) : QVariant());
        line.set("XSML", RoundMoney(line.number("JE") - cost));
        // With YJ 10, SL 3 and JE 27 the discount is 3. The undiscounted amount is rounded by
        // itself first, so that a fraction lost in rounding JE does not show up as a discount.
        const double discount =
            RoundMoney(RoundMoney(line.number("YJ") * line.number("SL")) - line.number("JE"));
        // A price above YJ would give a negative discount; that stays empty, as it does for lines
        // marked ZP.
        line.set("ZKJE", discount > 0 && !line.flag("ZP") ? QVariant(discount) : QVariant());
    }
    // Kept until openAmountChanged has followed the new sums.
    const QString refusal = sumLines();
    openAmountChanged();
    refuse(refusal);
}

// By its amount, or by a rule of its own.
double SalesDocument::pointsOf(const RowView& line) {
    if (!line.flag("JF"))
        return 0;
    // A rule takes the place of the amount altogether, even when it comes to 0, and its points are
    // rounded line by line.
    if (const QString rule = line.text("JFGZ"); rule.contains('-'))
        return RoundDecimals(FormDM->PointsDecimals, pointsByRule(rule, line));
    // PointsPerAmount is the money that earns one point: JE 50 at 10 gives 5. The fraction stays,
    // since pointsEarned rounds the sum.
    return line.number("JE") / FormDM->PointsPerAmount;
}

double SalesDocument::pointsEarned(double paidWithoutPoints) const {
    // Starts below zero by what the money paid in kind would have earned. At 10 for a point, goods
    // for 100 with 20 paid in kind give 10 - 2 = 8. The result may be negative.
    double points = -paidWithoutPoints / FormDM->PointsPerAmount;
    for (int i = 0; i < lines.count(); ++i)
        points += pointsOf(lines.at(i));
    return RoundDecimals(FormDM->PointsDecimals, points);
}

double SalesDocument::undiscountedAmount() const {
    double amount = 0;
    for (int i = 0; i < lines.count(); ++i)
        if (!lines.at(i).flag("DZ"))
            amount += lines.at(i).number("JE");
    return amount;
}

// --- checks

void SalesDocument::requireFilledForSale(const QString& salesman) {
    requireFilled(head(), "DWBM", "客户");
    requireFilled(head(), "BMBM", "部门");
    requireFilled(head(), "JBRBM", salesman);
}

void SalesDocument::checkHeader() {
    // No settlement method is asked for here at the counter; checkSettlement does so when there is
    // money but no settlement row.
    if (options.atCounter)
        return requireFilledForSale("营业员");
    requireFilledForSale("业务员");
    requireMethod();
    if (!isMember() && method() && method().integer("LX") == 2)
        throw CheckFailure("普通客户不能使用[储值卡]结算方式！", "JSFSBM");
}

void SalesDocument::completeHeader() {
    FillDocumentSummary(kind.code + (options.atCounter ? "_POS" : ""), head(), summaryDetail(lines.at(0)));
    checkSettlement();
}

// Such money earns no points.
double SalesDocument::paidInKind(const Dataset& payments) {
    // Rows of LX 8 always count, those of LX 4 only while VoucherEarnsPoints is off.
    double paid = 0;
    for (int i = 0; i < payments.count(); ++i)
        if (const int method = payments.at(i).integer("LX");
            method == 8 || (method == 4 && !FormDM->VoucherEarnsPoints))
            paid += payments.at(i).number("JSJE");
    return paid;
}

double SalesDocument::pointsMultiple() const {
    return customer() && customer().flag("SB_FLAG") ? 2 : 1;
}

double SalesDocument::points(double paidWithoutPoints) const {
    // The multiple applies after the deduction, so money paid in kind also takes away twice the
    // points when goods earn double.
    return snapped(pointsEarned(paidWithoutPoints) * pointsMultiple());
}

// checkSettlement multiplies by this rate; at zero a member would pay with points and lose none.
void requirePointsRate() {
    if (FormDM->PointsPerCashUnit <= 0)
        throw CheckFailure("系统中没有设置积分兑现金的比例，不能使用[积分兑现金]结算方式！");
}

void SalesDocument::checkSettlement() {
    // At the counter the payment says how; where none was asked for, the header does. The books need to know.
    if (settlement.isEmpty() && head().number("XJS") != 0) {
        requireFilled(head(), "JSFSBM", "结算方式");
        methodChanged();
    }
    double storedValue = 0, byPoints = 0, points = 0;
    // The sums are built from the rows each time, so a repeated call does not add up twice. Rows
    // without money are passed over before any check for a member.
    for (int i = 0; i < settlement.count(); ++i) {
        const Row row = settlement.at(i);
        const double amount = row.number("JSJE");
        if (amount == 0)
            continue;
        const int method = row.integer("LX");
        if (method == 2) {
            if (!isMember())
                throw CheckFailure("普通客户不能使用[储值卡]结算方式！");
            if (amount < 0) // the card would get nothing of it
                throw CheckFailure("[储值卡]的结算金额不能小于零！");
            storedValue += amount;
        } else if (method == 8) {
            if (!isMember())
                throw CheckFailure("普通客户不能使用[积分兑现金]结算方式！");
            const bool isKnown = row.number("DXJF") != 0; // from the sale, whatever points are worth now
            if (!isKnown) {
                requirePointsRate();
                // Whole points: 12.34 at 10 points for each unit of cash gives 123. Kept in the
                // row, it is not worked out again at a later rate.
                row.set("DXJF", RoundDecimals(0, amount * FormDM->PointsPerCashUnit));
            }
            byPoints += amount;
            points += row.number("DXJF");
        }
    }
    const double earned = isMember() ? this->points(paidInKind(settlement)) : 0;
    // needsCard reads CZJE and DXJF, so both are written even when they are 0. J3 and BCJF stay
    // empty when there is nothing to show, BCJF also when the points come out negative.
    head().set("CZJE", storedValue);
    head().set("DXJF", points);
    head().set("J3", byPoints != 0 ? QVariant(byPoints) : QVariant());
    head().set("BCJF", earned > 0 ? QVariant(earned) : QVariant());
}

bool SalesDocument::ask(Posting posting, Asker& asker) {
    // Taking back an audit asks for no card password. For the other postings the card comes before
    // the stock, and a false from either stops the posting.
    if (posting == Posting::Unaudit)
        return GoodsDocument::ask(posting, asker);
    return authorize(asker) && askAboutStock(asker);
}

bool SalesDocument::askAboutStock(Asker& asker) {
    // The limits count by buyer, and lines that weren't entered here may have come without one.
    const RowView limited = lines.find({{"TSFL", "含麻黄碱类复方制剂"}});
    // Only a retail document without SFZH gets the question, and the first such line is enough for
    // it.
    if (limited && head().text("LX") == "零售" && head().isEmpty("SFZH")) {
        const Dataset drug = keyedRows(*FormDM->MainConnection, "BM_YP", {{limited.text("YPBM")}});
        if (!drug.isEmpty() && !admits(drug.at(0), asker))
            return false;
    }
    // Stands before the stock questions, so that nobody answers them for a document that would be
    // refused anyway.
    checkBeforePayment();
    return GoodsDocument::ask(Posting::Audit, asker);
}

bool SalesDocument::needsCard() const {
    // Relies on the figures that checkSettlement wrote. Zero or negative ones ask for no card.
    return head().number("CZJE") > 0 || head().number("DXJF") > 0;
}

bool SalesDocument::authorize(Asker& asker) {
    // A card that was read is checked even when nothing is paid with it.
    if (!needsCard() && memberCard.isEmpty())
        return true;
    // Without a card that was read, any of his own.
    const Dataset cards = memberCard.isEmpty()
                              ? usableCardsOf(head().text("DWBM"))
                              : keyedRows(*FormDM->MainConnection, "HY_CARD", {{memberCard}});
    QStringList passwords;
    for (int i = 0; i < cards.count(); ++i) {
        checkCard(cards.at(i));
        if (!cards.at(i).isEmpty("MM"))
            passwords << cards.at(i).text("MM");
    }
    if (passwords.isEmpty())
        return true;
    // Any one of the collected passwords will do. A wrong one throws; giving up the question
    // leaves typed empty and returns false without an error.
    const std::optional<QString> typed = SaleAsker::of(asker).enterCardPassword();
    if (typed && std::ranges::none_of(
                     passwords, [&](const QString& password) { return passwordMatches(*typed, password); }))
        throw CheckFailure("密码错!");
    return typed.has_value();
}

void SalesDocument::requireCustomer() const {
    if (customer_.isEmpty())
        throw Failure("客户[" + head().text("DWMC") + "]已不存在！");
}

void SalesDocument::readCustomerAgain() {
    customer_.open(*FormDM->MainConnection, "BM_WLDW", "BM = ?", {head().value("DWBM")});
    requireCustomer();
}

// --- posting

// Most customers are the same walk-in one: his row is locked only when something in it changes.
void SalesDocument::postToCustomer(const Booking& booking, const QString& balance, MemberSale atAudit) {
    // The customer of a copy is only known once he is read here.
    if (head().number("WJS") == 0 && !isMember() && !booking.isReceived)
        return;
    Transaction& transaction = booking.transaction;
    // Must come before customer_ is replaced by the locked row in the next statement.
    transaction.protect(customer_);
    // Read afresh under the lock, so the new balance builds on the figure that stands in the
    // database now and not on the one from when the document was opened.
    customer_ = lockedRows(transaction, "BM_WLDW", {{head().text("DWBM")}});
    // A received document may name a customer who does not exist here; then there is nothing to
    // book. For any other document requireCustomer throws.
    if (customer_.isEmpty() && booking.isReceived)
        return;
    requireCustomer();
    customer_.setCurrent(customer_.at(0));
    // Taking back the audit does the opposite: what posts at audit is reversed, and what reverses
    // at audit is posted.
    const MemberSale atUnaudit = atAudit == MemberSale::Post ? MemberSale::Reverse : MemberSale::Post;
    UpdatePartnerBalance(customer_.current(), balance, booking.sign() * head().number("WJS"));
    const Dataset levels =
        isMember() ? transaction.database().select("select * from BM_HYJB order by BM", {}, "BM_HYJB")
                   : Dataset();
    MemberSale mode = booking.isAudit() ? atAudit : atUnaudit;
    // Only posting has an unchecked form; a reversal stays the same for received documents.
    if (booking.isReceived && mode == MemberSale::Post)
        mode = MemberSale::PostUnchecked;
    const bool isNew = !booking.isReceived && head().isEmpty("SHR"); // nobody comes for a correction
    // Outside a first audit the later of the two days counts, so ZJXFRQ is not set back: a
    // document of 5 March for a customer last seen on 9 March gives 9 March.
    const QDate day = isNew ? FormDM->BusinessDate : std::max(head().date("RQ"), customer().date("ZJXFRQ"));
    UpdateMemberOnSale(customer_.current(), head(), mode, day, levels);
    // Balance and member figures are changed in memory first and written together here, within the
    // transaction.
    customer_.apply(transaction);
}
