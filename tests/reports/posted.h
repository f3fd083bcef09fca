/*
 * Writes finished documents straight into the _ZB and _MX tables, without the document classes,
 * and runs a report over them through its form. SetUp has to read the business date first, since
 * the tests date their documents from it. rowsOf asks the given filters, runs the report once and
 * hands back its rows.
 */
#pragma once
#include "tests/reports/reporttest.h"

struct Line {
    QString drug;
    double quantity, amount, tax, cost;
};

struct PostedTest : ReportTest {
    void SetUp() override {
        ReportTest::SetUp();
        if (!IsSkipped())
            today = FormDM->BusinessDate;
    }

    // Documents as their posting leaves them.
    void post(const QString& kind, const QString& number, const QDate& day, const QList<Line>& lines,
              const QString& department = "01", const QString& name = "仁和诊所", const QString& state = "T",
              const QString& partner = "20001") {
        // At 23:59:30 a document falls into its day only if the report's period runs to the very
        // end of that day.
        run->execute(
            "insert into " + kind + "_ZB (ID, RQ, SH, BMBM, BMMC, DWBM, DWMC) values (?, ?, ?, ?, ?, ?, ?)",
            {number, QDateTime(day, QTime(23, 59, 30)), state, department, department, partner, name});
        const bool isSale = kind == "XSD" || kind == "XTD";
        for (int i = 0; i < lines.size(); ++i) {
            const Line& line = lines[i];
            QVariantList values = {
                number, i + 1, line.drug, line.quantity, line.amount, line.tax, line.amount + line.tax};
            // Sales and returns alone store a cost; 24 sold at a cost of 28 leaves -4.
            if (isSale)
                values << line.cost << line.amount - line.cost;
            run->execute("insert into " + kind + "_MX (ID, XH, YPBM, SL, JE, SE, HJ" +
                             (isSale ? ", XSCB, XSML) values (?, ?, ?, ?, ?, ?, ?, ?, ?)"
                                     : ") values (?, ?, ?, ?, ?, ?, ?)"),
                         values);
        }
    }

    QDate today;
};

inline Dataset rowsOf(const ReportDefinition& report, const QHash<QString, QString>& values = {}) {
    ReportForm form(report);
    // A hash has no fixed order, so the values must not depend on which is asked first.
    for (const auto& [field, value] : values.asKeyValueRange())
        form.ask(field, value);
    form.run();
    return form.rows();
}
