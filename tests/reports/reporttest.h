/*
 * Gives report tests a common ground: departments, a storehouse, partners and three drugs, plus a
 * hook that stands in for message boxes. Tests build on these rows, press a form's actions by name
 * and look at its rows and at what was said.
 */
#pragma once
#include "core/ui/messages.h"
#include "reportframe/reportform.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"

#include <QAction>
#include <QApplication>

// A small chain with drugs, on both databases. What the program says is remembered, and answered with Yes.
class ReportTest : public RunOnBothDatabases {
protected:
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        // A skip in the base only ends the base's SetUp, so this one has to leave by itself.
        if (IsSkipped())
            return;
        run->execute(
            "insert into BM_BM (BM, MC, FL, CC, LX, QY_FLAG) values ('0101', '中医科', '01', 1, '科室', "
            "'T'), ('02', '分店', '*', 0, '门店', 'T')");
        run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0102', '阴凉库', '01', 'T')");
        run->execute(
            "insert into BM_WLDW (BM, MC, JP, DWLX, LB, QY_FLAG) values ('10002', '华康医药', 'HKYY', 1, "
            "'101', 'T'), ('20001', '仁和诊所', 'RHZS', 2, '201', 'T')");
        // A1 has a supplier, a shelf life and limits of 10 to 100. A2 has none of them. A3 is
        // marked in BJ, which hides it from employees without the right.
        run->execute(
            "insert into BM_YP (BM, MC, JP, LB, BJ, GHSBM, CCTJ, YXQX, JXQX, PFJ, LSJ, HYJ, MIN_KC, MAX_KC, "
            "QY_FLAG) values "
            "('A1', '阿莫西林胶囊', 'AMXLJN', '0101', '', '10002', '常温', 730, 90, 10, 12, 11, 10, 100, "
            "'T'), "
            "('A2', '布洛芬片', 'BLFP', '0102', '', '', '阴凉', 0, 0, 7, 9, 8, 0, 0, 'T'), "
            "('A3', '冬虫夏草', 'DCXC', '02', '*', '', '常温', 0, 0, 700, 900, 800, 0, 5, 'T')");
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
            said << text;
            return QMessageBox::Yes;
        };
    }
    // The hook holds this fixture's address, so it must not outlast it.
    void TearDown() override { messageBoxHook = nullptr; }

    static void press(ReportForm& form, const char* command) { form.findChild<QAction*>(command)->trigger(); }

    QStringList said;
};
