/*
 * Walks through all kinds of documents and checks that each is also entered in the other tables
 * and rules that its nature calls for. What a kind needs is read from the catalogue: a table of
 * settlements calls for a voucher rule and a column in the cash flow, a WJS column for a source of
 * open documents. Gaps are gathered and compared at the end, so one run names them all.
 */
#include "core/rules/documentkinds.h"
#include "core/data/catalogue.h"
#include "ledger/books/voucherrules.h"
#include "reports/finder.h"
#include "reports/money/moneyreports.h"
#include "settlement/opendocuments.h"
#include "tests/shell/program.h"

namespace {

bool isInCashFlow(const DocumentKind& kind) {
    // One column is enough, for money received or for money paid.
    return std::ranges::any_of(receiptsAndPayments().columns, [&](const GridColumn& column) {
        return column.field == "SK_" + kind.code || column.field == "FK_" + kind.code;
    });
}

bool staysOpen(const DocumentKind& kind) {
    return std::ranges::any_of(openSources(),
                               [&](const OpenSource& source) { return source.kind == kind.code; });
}

// Whoever adds a kind and forgets a place reads here which.
TEST_F(LoggedIn, EveryKindOfDocumentIsKnownWhereItMustBe) {
    const Catalogue& catalogue = Catalogue::instance();
    const QString titleInLists = "select BillName from GG_TB_ZB where TableName = ?";
    const Dataset listed = documentFinder().tree->places({});
    QStringList missing;
    for (const DocumentKind& kind : documentKinds()) {
        const auto expect = [&](bool isThere, const char* what) {
            if (!isThere)
                missing << kind.code + ": " + what;
        };
        expect(catalogue.table(kind.header), "tables.tsv");
        if (catalogue.table(kind.code + "_JS")) { // money changes hands
            expect(voucherRule(kind.code), "ledger/books/voucherrules.cpp");
            expect(isInCashFlow(kind), "reports/money/cashflow.cpp");
        }
        if (const TableInfo* header = catalogue.table(kind.header); header && header->column("WJS"))
            expect(staysOpen(kind), "settlement/opendocuments.cpp");
        // An invalid value means that there is no row at all. A row with an empty title is
        // accepted, and then the finder needn't list the kind.
        const QVariant title = context.MainConnection->value(titleInLists, {kind.header});
        expect(title.isValid(), "GG_TB_ZB in rows.tsv");
        if (!title.toString().isEmpty() && kind.code != "CFD") // prescriptions have a list of their own
            expect(bool(listed.find({{"BM", kind.header}})), "reports/finder.cpp");
    }
    EXPECT_EQ(missing.join(", ").toStdString(), "");
}

} // namespace
