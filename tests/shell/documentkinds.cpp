#include "core/rules/documentkinds.h"
#include "core/data/catalogue.h"
#include "ledger/books/voucherrules.h"
#include "reports/money/moneyreports.h"
#include "tests/shell/program.h"

namespace {

bool isInCashFlow(const DocumentKind& kind) {
    return std::ranges::any_of(receiptsAndPayments().columns, [&](const GridColumn& column) {
        return column.field == "SK_" + kind.code || column.field == "FK_" + kind.code;
    });
}

// Whoever adds a kind and forgets a place reads here which.
TEST_F(LoggedIn, EveryKindOfDocumentIsKnownWhereItMustBe) {
    const Catalogue& catalogue = Catalogue::instance();
    const QString exchanged = "select BillName from GG_TB_ZB where TableName = ?";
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
        expect(context.MainConnection->value(exchanged, {kind.header}).isValid(), "GG_TB_ZB in rows.tsv");
    }
    EXPECT_EQ(missing.join(", ").toStdString(), "");
}

} // namespace
