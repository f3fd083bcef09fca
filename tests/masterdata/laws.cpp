// Two ways to one record store the same, whatever is entered.
#include "core/ui/entry.h"
#include "masterdata/records/masterrecords.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"

#include <QRandomGenerator>

namespace {

using Typed = QList<std::pair<QString, QString>>;

// What may be typed about a drug, right or wrong.
const QMap<QString, QStringList> texts = {
    {"LB", {"01", "02"}},         {"GG", {"10片", "24粒"}},       {"TM", {"6901", "6902"}},
    {"RT", {"0", "13"}},          {"LSJ", {"9.99", "0.07"}},      {"CB_FLAG", {"A", "M", "N"}},
    {"YPLX", {"处方药", "别的"}}, {"JFGZ", {"2-10", "10分"}},     {"GHSBM", {"S1", "S2", "20001"}},
    {"QY_FLAG", {"T", "F"}},      {"MC", {"甘草", " 菊花 ", ""}}, {"YXQX", {"365", "730"}}};

// Each law runs two ways of entering a drug, one after the other, and compares the complete lines
// they leave in BM_YP. The ways share nothing but the helpers below, and the draws come from one
// seeded generator.
struct RecordLaws : RunOnBothDatabases {
    QRandomGenerator random;

    void SetUp() override {
        RunOnBothDatabases::SetUp();
        // The suppliers S1 and S2 that a draw may enter as GHSBM.
        if (!IsSkipped())
            run->execute(
                "insert into BM_WLDW (BM, MC, DWLX) values ('S1', '甲医药', 1), ('S2', '乙医药', 1)");
    }
    // With a few draws. LEDGERWELL_SEED tries a thousand others from there on.
    void hold(const std::function<void()>& law) {
        // Unset counts as 0 and gives seeds 0 to 11; 5000 would give 5000 to 5999. The first
        // failure ends the run.
        const int seed = qEnvironmentVariableIntValue("LEDGERWELL_SEED");
        for (int i = seed; i < seed + (seed ? 1000 : 12) && !HasFailure(); ++i) {
            // The generator is seeded anew for each draw, so the number shown with a failure is
            // enough to repeat that draw by itself.
            SCOPED_TRACE("LEDGERWELL_SEED=" + std::to_string(i));
            random.seed(quint32(i));
            law();
        }
    }
    QString oneOf(const QStringList& values) { return values[random.bounded(int(values.size()))]; }
    // Draws distinct fields, each with one of its texts. A drawn field leaves the list, so most
    // must not exceed the twelve fields of texts, or oneOf would get an empty list.
    Typed draw(int most) {
        Typed typed;
        for (QStringList fields = texts.keys(); most > 0; --most) {
            const QString field = oneOf(fields);
            typed << std::pair(field, oneOf(texts[field]));
            fields.removeAll(field);
        }
        return typed;
    }

    static QString read(const Dataset& rows, const QString& field, const QString& text) {
        return readEntry(rows.column(field), 2, field, text);
    }
    // Goes through the same two steps as a form: enter checks and converts the value, then changed
    // lets other fields follow. The order of the list matters, since a later field meets what
    // earlier ones have set.
    static void type(DrugRecord& drug, const Typed& typed) {
        for (const auto& [field, text] : typed) {
            drug.head().set(field, drug.enter(field, read(drug.rows, field, text)));
            drug.changed(field);
        }
    }
    static QString add(const Typed& typed) {
        DrugRecord drug;
        drug.create("01");
        // Name and unit come first so that a record can be saved at all. A drawn name comes later
        // and replaces 山楂, even with an empty text.
        type(drug, Typed{{"MC", "山楂"}, {"JLDW", "盒"}} + typed);
        drug.save();
        return drug.head().text("BM");
    }
    static void correct(const QString& code, const Typed& typed) {
        DrugRecord drug;
        drug.open(code);
        type(drug, typed);
        drug.save();
    }
    // What a way leaves behind; "" when it is refused.
    QString after(const std::function<void()>& way) {
        const QString refusal = refusalOf(way);
        const QString stored = linesOf(*FormDM->MainConnection, "select * from BM_YP order by BM");
        // Runs after a refusal too: the next way must start from an empty table, or its codes
        // would count on and the lines would differ.
        run->execute("delete from BM_YP");
        // Refusals compare as equal whatever their texts say, so two ways also agree when both are
        // refused.
        return refusal.isEmpty() ? stored : QString();
    }
};
INSTANTIATE_ON_BOTH(RecordLaws);

TEST_P(RecordLaws, AWorkbookBringsWhatWouldBeTyped) {
    hold([this] {
        // One to six fields, as the upper bound is left out.
        Typed typed = draw(random.bounded(1, 7));
        typed.removeIf([](const auto& entry) { return entry.second.isEmpty(); }); // says nothing there
        const QString imported = after([&] {
            DrugRecord drug;
            drug.create("01");
            Dataset rows = Record::emptyRows(drug.kind);
            const Row row = rows.append();
            // Null marks a cell as not given. Any default left standing here would look like
            // something the workbook had said.
            for (const Column& column : rows.columns())
                row.set(column.name, QVariant());
            QStringList fields;
            for (const auto& [field, text] : Typed{{"MC", "山楂"}, {"JLDW", "盒"}} + typed) {
                row.set(field, read(rows, field, text));
                fields << field;
            }
            // The completion is told which fields the workbook brings and fills in the rest of the
            // row, as create and changed do for a typed record.
            drug.completion(fields, "01")(row);
            drug.saveAll(rows);
        });
        EXPECT_EQ(imported, after([&] { add(typed); }));
    });
}

TEST_P(RecordLaws, WhatIsCorrectedIsAsIfEnteredSo) {
    hold([this] {
        const Typed right = draw(random.bounded(1, 7));
        // Covers the same fields as right, so that correcting replaces each wrong text. With RT
        // entered as 0 and corrected to 13, the record must equal one entered with 13 at once.
        Typed wrong;
        for (const auto& [field, text] : right) // the code goes by the first category, once and for all
            wrong << std::pair(field, field == "LB" ? text : oneOf(texts[field]));
        const QString corrected = after([&] { correct(add(wrong), right); });
        // A correction that is refused leaves nothing to compare, so the law is silent about it.
        if (!corrected.isEmpty()) {
            EXPECT_EQ(corrected, after([&] { add(right); }));
        }
    });
}

TEST_P(RecordLaws, TwoWhoCorrectARecordAtOnceDoSoInTurnOrOneIsRefused) {
    hold([this] {
        const Typed one = draw(2);
        Typed other = draw(2);
        const QString together = after([&] {
            const QString code = add({});
            // Both open the record before either saves, so hers still shows the old values when
            // his are stored.
            DrugRecord his, hers;
            his.open(code);
            hers.open(code);
            // If T stands there, he enters F and she enters T, then together she changes nothing
            // and F stays, but in turn T would win. The trimmed list is used again by inTurn, so
            // this part has to run first.
            other.removeIf([&](const auto& entry) { // changes nothing
                return entry.second == hers.head().text(entry.first);
            });
            type(his, one);
            type(hers, other);
            his.save();
            hers.save();
        });
        const QString inTurn = after([&] {
            const QString code = add({});
            correct(code, one);
            correct(code, other);
        });
        if (!together.isEmpty()) {
            EXPECT_EQ(together, inTurn);
        }
    });
}

} // namespace
