/*
 * Keeps the payment fields of a document in step with each other. An edit arrives in
 * fieldChanged(), which either rebuilds the settlement rows for a newly chosen method or works out
 * again what is paid and what stays open in the header. The rows are copied from methods_, loaded
 * once by the constructor, and the first of them gets the amount from the header field that paid_
 * names.
 */
#include "documents/settleddocument.h"

#include "core/net/bridge.h"
#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "masterdata/lookup/lists.h"

SettledDocument::SettledDocument(Kind kind, const QList<int>& methodKinds, const QString& paid)
    : Document(std::move(kind)), paid_(paid), methods_(LoadSettlementMethods(methodKinds)) {}

void SettledDocument::takeUsualInvoiceKind(const Row& header) const {
    // Remembered for each kind of document. A number that the list of invoice kinds doesn't have
    // falls back to 0.
    const int usual = FormDM->DefaultIni.integer(kind.code, "PJLX", 0);
    header.set("PJLX", QString::number(InvoiceKindList().value(usual).isEmpty() ? 0 : usual));
}

QList<Document::Total> SettledDocument::goodsTotals() {
    return {{"ZSL", "SL", "总数量"},  {"ZJS", "JS", "总件数"}, {"ZSS", "SS", "总散数"},
            {"ZJE", "JE", "总金额"},  {"ZSE", "SE", "总税额"}, {"ZHJ", "HJ", "总合计"},
            {"ZZK", "ZKJE", "总折扣"}};
}

void SettledDocument::fieldChanged(const QString& field) {
    Document::fieldChanged(field);
    if (field == "JSFSBM")
        methodChanged();
    else if (field == paid_)
        paidNowChanged();
    else if (field == "TJE")
        openAmountChanged();
    else if (field == "PJLX")
        FormDM->DefaultIni.set(kind.code, "PJLX", head().integer("PJLX"));
}

// With ZHJ 100, TJE 5 and XJS 60, YJS becomes 95 and WJS 35. WJS is worked out from the YJS just
// set, so the order matters.
void SettledDocument::openAmountChanged() {
    const Row header = head();
    header.set("YJS", header.number("ZHJ") - header.number("TJE"));
    header.set("WJS", header.number("YJS") - header.number("XJS"));
    header.set("EJS", header.number("XJS"));
}

// Amounts already spread over several accounts are dropped: the whole new amount goes to the first
// row.
void SettledDocument::paidNowChanged() {
    for (int i = 0; i < settlement.count(); ++i) {
        settlement.at(i).set("JSJE", QVariant());
        settlement.at(i).set("PH", "");
    }
    if (!settlement.isEmpty())
        settlement.at(0).set("JSJE", head().number(paid_));
    openAmountChanged();
}

void SettledDocument::methodChanged() {
    const RowView chosen = method();
    head().set("JSFSMC", chosen ? chosen.text("MC") : QString());
    settlement.removeAll();
    if (!chosen)
        return;
    const bool severalAccounts = chosen.integer("LX") == 9;
    for (int i = 0; i < methods_.count(); ++i) {
        const RowView method = methods_.at(i);
        // A method with LX 9 brings a row for each method that has another LX; any other method
        // brings only its own row.
        if (severalAccounts ? method.integer("LX") == 9 : !(method == chosen))
            continue;
        const Row row = settlement.append();
        row.copyFrom(method, {"BM", "MC", "KM1BM", "KM2BM", "KM3BM", "KMBM", "KMQC", "LX"});
        row.set("ID", number());
        // The row is already appended, so numbering starts at 1.
        row.set("XH", settlement.count());
    }
    if (!settlement.isEmpty())
        settlement.at(0).set("JSJE", head().number(paid_));
}

// The code of a settlement method, or that of a pack.
bool SettledDocument::enterOtherScan(const QString& text, Asker& asker) {
    if (text.size() <= 2 && methods().find({{"BM", text}})) {
        if (const Entry method = enterField("JSFSBM", text, asker)) {
            head().set("JSFSBM", *method);
            fieldChanged("JSFSBM");
        }
        // The text was the code of a method, so it counts as handled even when the entry gave
        // nothing.
        return true;
    }
    if (!IsSupervisionCode(text))
        return false;
    enterSupervisionCode(text, DrugEntry::Scanned, asker);
    return true;
}
