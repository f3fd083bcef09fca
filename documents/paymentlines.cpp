/*
 * Keeps the lines a payment is booked on in step with the document's header. Header changes arrive
 * in `follow`: another method rebuilds the lines, another amount paid puts the whole sum on the
 * first of them, and another total recomputes what is open. When that undoes a split over several
 * accounts, a Failure asks the user to split again, after the data has been brought in order.
 */
#include "documents/paymentlines.h"

#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/names.h"
#include "core/rules/rounding.h"
#include "masterdata/lookup/lists.h"

#include <QRegularExpression>

QString takenBy(const RowView& header) {
    const QString taker = header.text("SKR");
    return taker.isEmpty() || isOwnName(taker) ? QString() : "\n该款计入[" + taker + "]的交班，请与其结清。";
}

// The document is given a callback that holds `this`, so this object has to stay in place for as
// long as the document can call it.
PaymentLines::PaymentLines(Document& document, const QList<int>& methodKinds, const QString& paid)
    : settlement(Dataset::ofTable(document.kind.code + "_JS")), document_(document), paid_(paid),
      methodKinds_(methodKinds), methods_(LoadSettlementMethods(methodKinds)) {
    document.addPart(settlement, "XH");
    document.followFields([this](const QString& field) { follow(field); });
}

// Empty when no document is open or its code isn't among the methods loaded; callers test for
// that.
RowView PaymentLines::method() const {
    return document_.isOpen() ? methods_.find({{"BM", document_.head().text("JSFSBM")}}) : RowView();
}

QString PaymentLines::usualMethod() const {
    const QString usual = FormDM->DefaultSettlementCode;
    // With no methods loaded there is nothing to check against, so the workstation's code is kept
    // as it is.
    const bool isOffered = usual.isEmpty() || methods_.isEmpty() || methods_.find({{"BM", usual}});
    return isOffered ? usual : methods_.at(0).text("BM");
}

void PaymentLines::takeUsualMethod() {
    // `methodChanged` reads the code back from the header, so it has to be set first.
    document_.head().set("JSFSBM", usualMethod());
    methodChanged();
}

void PaymentLines::requireMethod() const {
    // A chosen method that has no lines passes only while nothing is paid.
    if (settlement.isEmpty() && (!method() || document_.head().number(paid_) != 0))
        throw CheckFailure("请先填写[结算方式]！", "JSFSBM");
}

void PaymentLines::takeUsualInvoiceKind() {
    const int usual = FormDM->DefaultIni.integer(document_.kind.code, "PJLX", 0);
    // A kept number that the list of invoice kinds has no text for becomes 0.
    document_.head().set("PJLX", QString::number(InvoiceKindList().value(usual).isEmpty() ? 0 : usual));
}

bool PaymentLines::enterMethodCode(const QString& text, Asker& asker) {
    if (text.size() > 2 || !methods_.find({{"BM", text}}))
        return false;
    document_.enter("JSFSBM", text, asker);
    return true;
}

bool PaymentLines::takeMethodCode(const QString& text, Asker& asker) {
    // "05" is tried as a code, while "0", "0.5" and "50" stay amounts.
    static const QRegularExpression code("^0\\d$"); // no amount begins with a zero and another digit
    return code.match(text).hasMatch() && enterMethodCode(text, asker);
}

void PaymentLines::follow(const QString& field) {
    if (field.isEmpty())
        methods_ = LoadSettlementMethods(methodKinds_);
    else if (field == paid_)
        paidNowChanged();
    else if (field == "TJE" || field == "ZHJ")
        openAmountChanged();
    else if (field == "PJLX")
        FormDM->DefaultIni.keep(document_.kind.code, "PJLX", document_.head().integer("PJLX"));
    if (field != "JSFSBM")
        return;
    methodChanged();
    // The new lines have the whole amount on the first, so a split needs the user; with nothing
    // paid the question is dropped.
    if (settlement.count() > 1)
        askForAccounts("JSFSMC");
}

// With ZHJ 100, TJE 10 and XJS 60, YJS becomes 90, WJS 30 and EJS 60. WJS needs the new YJS, so
// the order counts. A class whose paid field is YJS has to override this, as Order does, or its
// entry would be overwritten.
void PaymentLines::openAmountChanged() {
    const Row header = document_.head();
    header.set("YJS", header.number("ZHJ") - header.number("TJE"));
    header.set("WJS", header.number("YJS") - header.number("XJS"));
    header.set("EJS", header.number("XJS"));
}

// What was spread over several accounts can't be spread anew without the user.
void PaymentLines::paidNowChanged() {
    const RowView header = document_.head();
    const double paid = header.number(paid_);
    int accounts = 0;
    // Lines that already add up to the amount keep their split. With 60 and 40 on two lines and 80
    // paid now, both are cleared, the first gets 80 and the user is asked; a single filled line
    // just takes the new amount.
    if (snapped(settlement.sum("JSJE") - paid) != 0) {
        for (int i = 0; i < settlement.count(); ++i) {
            accounts += settlement.at(i).number("JSJE") != 0;
            settlement.at(i).set("JSJE", QVariant());
            settlement.at(i).set("PH", "");
        }
        if (!settlement.isEmpty())
            settlement.at(0).set("JSJE", paid);
    }
    // Has to come before the question, which throws.
    openAmountChanged();
    if (accounts > 1)
        askForAccounts(paid_);
}

void PaymentLines::askForAccounts(const QString& changed) const {
    const RowView header = document_.head();
    if (header.number(paid_) != 0)
        throw Failure("[" + header.column(changed).caption + "]已改变，现全部记在[" +
                      settlement.at(0).text("MC") + "]中，请重新进行[结算金额分配]！");
}

void PaymentLines::keepHandedOver(const Booking& booking) {
    const Row header = document_.head();
    if (header.isEmpty("ID_JBD") || booking.isReceived)
        return;
    // Sorted by name and summed, so neither the order of the lines nor two lines of one name
    // changes the text compared below.
    QMap<QString, double> ways;
    for (int i = 0; i < settlement.count(); ++i)
        if (const double amount = settlement.at(i).number("JSJE"); amount != 0)
            ways[settlement.at(i).text("MC")] += amount;
    QStringList paid;
    for (const auto [way, amount] : ways.asKeyValueRange())
        paid << way + ShortestNumber(snapped(amount));
    const QString now = paid.isEmpty() ? "无" : paid.join("，");
    // Taking back the audit writes the text down, and the next audit compares with it. "无" tells
    // that nothing was paid, while an empty JBJS means there is nothing to compare.
    if (!booking.isAudit())
        header.set("JBJS", now);
    else if (!header.isEmpty("JBJS") && header.text("JBJS") != now)
        throw CheckFailure("该单的收付款已交班，各结算方式的金额不能改变(" + header.text("JBJS") +
                           ")！其它更正请使用退货单。");
}

void PaymentLines::methodChanged() {
    const RowView chosen = method();
    document_.head().set("JSFSMC", chosen ? chosen.text("MC") : QString());
    settlement.removeAll();
    if (!chosen)
        return;
    const bool severalAccounts = chosen.integer("LX") == 9;
    for (int i = 0; i < methods_.count(); ++i) {
        const RowView method = methods_.at(i);
        // A method with LX 9 gives a line to each method that isn't of LX 9; another one gets a
        // line for itself alone.
        if (severalAccounts ? method.integer("LX") == 9 : !(method == chosen))
            continue;
        const Row row = settlement.append();
        row.copyFrom(method, {"BM", "MC", "KM1BM", "KM2BM", "KM3BM", "KMBM", "KMQC", "LX"});
        row.set("ID", document_.number());
        row.set("XH", settlement.count());
    }
    if (!settlement.isEmpty())
        settlement.at(0).set("JSJE", document_.head().number(paid_));
}
