// A record is the same whether its cells were typed or imported. LEDGERWELL_SEED draws others.
#include "core/ui/entry.h"
#include "demonstration/demonstration.h"
#include "masterdata/pickers/importrows.h"
#include "masterdata/records/masterrecords.h"
#include "tests/support/areas.h"
#include "tests/support/pharmacy/hands.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"

namespace {

// An unset variable reads as 0, so runs without a seed draw the same values.
struct Records : RunOnBothDatabases {
    Hands hands{quint32(qEnvironmentVariableIntValue("LEDGERWELL_SEED"))};

    // The names of a column tell whether it refers to another table: "BM_WLDW.MC" leads to BM_WLDW
    // and draws one of its names, otherwise a code is drawn. Ordering by BM keeps the draw
    // repeatable for a given seed.
    QString textFor(const Column& column) {
        const QString named = column.names.section('.', 0, 0).section(' ', 0, 0);
        if (named.startsWith("BM_"))
            return hands.valueOf("select " + QString(column.names.contains(".MC") ? "MC" : "BM") + " from " +
                                 named + " where QY_FLAG = 'T' order by BM");
        if (column.isDate())
            return hands.oneOf({"2024-02-29", "2025.1.31", "20260105"});
        if (column.isNumber())
            return hands.oneOf({"0", "3", "13", "90"});
        if (column.defaultValue == "T" || column.defaultValue == "F")
            return hands.oneOf({"T", "F"});
        return hands.oneOf({"甲", "0012", "乙 丙", "1-"}) + QString::number(hands.any(1000, 99999));
    }

    // Reads the record back from the database, so what saving changes is compared too. The code is
    // left out, as the two records need not get the same one.
    static QStringList stored(const Record& record, const QString& code) {
        Dataset rows;
        rows.open(*FormDM->MainConnection, record.kind.table, "BM = ?", {code});
        QStringList cells;
        for (const Column& column : rows.columns())
            if (column.name != "BM")
                cells << column.name + "=" + rows.at(0).text(column.name);
        return cells;
    }

    // Draws one set of texts and enters it twice, typed field by field and then as an imported
    // row. Required fields are always among them, others by chance. The typed record is read and
    // then removed before the import, so that the second does not meet the first.
    template <class Kind> void compare(const QString& category, const QStringList& fields) {
        Kind typed, imported;
        typed.create(category);
        QList<ImportColumn> columns;
        QStringList names, cells;
        for (const QString& field : fields) {
            if (!typed.kind.required.contains(field) && hands.oneIn(2))
                continue;
            const Column& column = typed.rows.column(field);
            cells << textFor(column);
            typed.head().set(field, typed.enter(field, readEntry(column, 2, column.caption, cells.last())));
            typed.changed(field);
            // The index is the number of names so far, which is the position of the cell just
            // added; the name must therefore be appended after this.
            columns << ImportColumn{{field, column.caption}, int(names.size())};
            names << field;
        }
        typed.save();
        const QString code = typed.head().text("BM");
        const QStringList expected = stored(typed, code);
        typed.open(code);
        typed.remove();

        imported.create(category);
        Dataset rows = Record::emptyRows(imported.kind);
        const auto result = importRows({QVariantList(cells.begin(), cells.end())}, 0, columns, rows,
                                       imported.completion(names, category), [] { return true; });
        // A failure here leaves only this call of compare(), and the rounds in the test go on. The
        // message is built only on failure, so first() is not called on an empty list.
        ASSERT_TRUE(result->refused.isEmpty()) << qPrintable(result->refused.first().second);
        imported.saveAll(rows);
        EXPECT_EQ(stored(imported, rows.at(0).text("BM")), expected);
    }
};
INSTANTIATE_ON_BOTH(Records);

TEST_P(Records, AreTheSameTypedOrImported) {
    registerAreasOnce();
    makeDemonstration();
    // Each round goes on with the same generator, so ten rounds draw different fields and texts.
    for (int i = 0; i < 10; ++i) {
        compare<DrugRecord>("0101", {"MC", "JLDW", "LB", "TM", "GG", "SCCJ", "PZWH", "MJSL", "RT", "JJ",
                                     "LSJ", "HYJ", "TYMC", "HWBH", "JF_FLAG"});
        compare<PartnerRecord>("101", {"MC", "LXR", "DH", "XYTS", "XYJE", "DJRQ", "NSBH", "LLBM", "BZ"});
        compare<StaffRecord>("01", {"MC", "BMBM", "DLMC", "GW", "CSJE", "TCL_SL"});
    }
}

} // namespace
