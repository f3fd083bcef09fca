// A shelf of 5,000 batches is counted in the window of the stocktaking.
#include "stock/counting/stocktaking.h"

#include "benchmark/measurement.h"
#include "core/rules/context.h"
#include "core/ui/datagrid.h"
#include "core/ui/messages.h"
#include "demonstration/acting.h"
#include "documents/documentform.h"

#include <QLineEdit>
#include <QPushButton>
#include <QScopeGuard>
#include <QTest>

namespace {

constexpr int Batches = 5000;

// Puts the shelf's name on the first 5,000 pairs of YPBM and SCPH. The same condition stands
// inside and outside, since a pair may also have stock rows that don't meet it; arg fills in both
// places at once.
void fillShelf(const QString& shelf) {
    const QString counted = "BMBM = '01' and CKBM = '0101' and KCSL > 0 and SCPH <> ''";
    FormDM->MainConnection->execute(
        QString("update KC_KCDTB set HWBH = ? where %1 and (YPBM, SCPH) in "
                "(select YPBM, SCPH from KC_KCDTB where %1 order by YPBM, SCPH limit %2)")
            .arg(counted)
            .arg(Batches),
        {shelf});
}

void measure(const AccountSet&) {
    QString said;
    // Answers each box with Yes, so that questions on the way don't stop the run, and keeps the
    // last text for expect.
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
        said = text;
        return QMessageBox::Yes;
    };
    const QScopeGuard unhook([] { messageBoxHook = nullptr; });
    // Empties the text as it reads it, so each message can serve for one check only.
    const auto expect = [&](const QString& answer) {
        if (const QString text = std::exchange(said, {}); text != answer)
            throw Failure("The stocktaking says \"" + text + "\" instead of \"" + answer + "\".");
    };

    const std::unique_ptr<DocumentForm> form(static_cast<DocumentForm*>(stocktakingForm(nullptr)));
    form->resize(1366, 768);
    form->show();
    QApplication::setActiveWindow(form.get());
    form->startNew();
    Document& count = form->document();
    enterHeader(count, {{"BMBM", "01"}, {"CKBM", "0101"}, {"JBRBM", "0001"}});
    // The shelf has to be labelled before lines are generated, because the window is asked for
    // just this shelf.
    fillShelf("PD");
    form->findChild<QLineEdit*>("Edit_HWBH")->setText("PD");
    const auto generate = [&] { form->findChild<QPushButton*>("btFromBook")->click(); };
    print("stocktaking of 5,000 lines: generate", usualWait(3, generate) / 1000, 3, "s");
    // After three generations there must still be 5,000 lines, so one that added to the lines
    // before it would be noticed.
    if (count.lines.count() != Batches)
        throw Failure(QString("The stocktaking has %1 lines.").arg(count.lines.count()));

    auto* grid = form->findChild<DataGrid*>();
    grid->focusCell("SPSL");
    int quantity = 1;
    // Types a different number each time, from 2 on, and counts the Return as part of the entry.
    const auto type = [&] {
        QTest::keyClicks(QApplication::focusWidget(), QString::number(++quantity));
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    };
    print("stocktaking of 5,000 lines: typed cell", usualWait(9, type, [&] { grid->focusCell("SPSL"); }), 50,
          "ms");

    // Fills the rows directly instead of typing 5,000 cells. A line with a ZMSL of 20 gets an SPSL
    // of 21, so SL is 1 and JE equals the DJ of one piece.
    const auto findOneMore = [&] {
        for (int i = 0; i < Batches; ++i) {
            const Row line = count.lines.at(i);
            line.set("FLAG", "T");
            line.set("SPSL", line.number("ZMSL") + 1);
            line.set("SL", 1);
            line.set("JE", line.value("DJ"));
        }
    };
    const auto save = [&] {
        form->findChild<QAction*>("tbSave")->trigger();
        expect("保存成功！");
    };
    // Builds the lines again and changes them all, so that each further save has the full 5,000 to
    // store. The first save gets its changes from the call below.
    const auto countAnew = [&] {
        generate();
        findOneMore();
    };
    findOneMore();
    print("stocktaking of 5,000 lines: save", usualWait(3, save, countAnew) / 1000, 3, "s");

    const auto post = [&] {
        form->pressAudit();
        expect("审核通过成功！");
    };
    // An audited stocktaking can't show the cost of an audit again, so it is taken back between
    // the runs.
    const auto takeBack = [&] {
        form->pressUnaudit();
        expect("取消审核成功！");
    };
    print("stocktaking of 5,000 lines: audit", usualWait(3, post, takeBack) / 1000, 3, "s");
    takeBack(); // the others find the stock as it was
}

const Measurement measurement("stocktaking", measure);

} // namespace
