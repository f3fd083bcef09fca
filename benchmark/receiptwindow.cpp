// A delivery of 500 lines in the window of the goods receipt.
#include "benchmark/measurement.h"
#include "core/rules/context.h"
#include "core/ui/datagrid.h"
#include "core/ui/messages.h"
#include "demonstration/acting.h"
#include "purchase/goodsreceiptform.h"

#include <QScopeGuard>
#include <QTest>

namespace {

void fill(GoodsDocument& receipt) {
    enterHeader(receipt, {{"DWBM", "10001"}, {"JSFSBM", "01"}});
    // Only the first line goes through enterLine; the other 499 are copies with an SCPH of their
    // own, B1 to B499.
    const Row first =
        enterLine(receipt, "01020002", {{"SCPH", "B0"}, {"YXQZ", FormDM->BusinessDate.addYears(1)}});
    for (int i = 1; i < 500; ++i)
        receipt.appendCopy(first).set("SCPH", "B" + QString::number(i));
}

void press(Qt::Key key, Qt::KeyboardModifiers modifiers = Qt::NoModifier) {
    QTest::keyClick(QApplication::focusWidget(), key, modifiers);
}

void measure(const AccountSet&) {
    QString said;
    // Answers each box with No and keeps its text, so that no box waits for a user and pressFor
    // can check what was said.
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
        said = text;
        return QMessageBox::No;
    };
    // The hook refers to a local text, so it has to go before that does, also when a check throws.
    const QScopeGuard unhook([] { messageBoxHook = nullptr; });
    const auto pressFor = [&](const QString& answer, Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        press(key, modifiers);
        // Taking the text out empties it, so an old message can't pass for a new one. A key that
        // brings no box leaves it empty and fails as well.
        if (const QString text = std::exchange(said, {}); text != answer)
            throw Failure("The goods receipt says \"" + text + "\" instead of \"" + answer + "\".");
    };

    TFormCG_RKD form;
    // The form lives on the stack, so closing it must not delete it.
    form.setAttribute(Qt::WA_DeleteOnClose, false);
    form.resize(1366, 768);
    form.show();
    QApplication::setActiveWindow(&form);
    QCoreApplication::processEvents();
    press(Qt::Key_A, Qt::AltModifier);
    GoodsDocument& receipt = form.document();
    fill(receipt);

    auto* grid = form.findChild<DataGrid*>();
    grid->focusCell("SL");
    int quantity = 1;
    // Each run types another number, starting with 2, and the Return that ends the entry is timed
    // with it.
    const auto type = [&] {
        QTest::keyClicks(QApplication::focusWidget(), QString::number(++quantity));
        press(Qt::Key_Return);
    };
    print("receipt of 500 lines: typed cell", usualWait(9, type, [&] { grid->focusCell("SL"); }), 50, "ms");

    const auto save = [&] { pressFor("保存成功！", Qt::Key_S, Qt::AltModifier); };
    // Raises SL by one in every line, so that a repeated save again has 500 changed lines to
    // store.
    const auto changeAll = [&] {
        for (int i = 0; i < receipt.lines.count(); ++i)
            receipt.lines.at(i).set("SL", receipt.lines.at(i).number("SL") + 1);
    };
    print("receipt of 500 lines: save", usualWait(3, save, changeAll), 1000, "ms");

    const auto post = [&] { pressFor("审核通过成功！", Qt::Key_F9); };
    const auto takeBack = [&] { pressFor("取消审核成功！", Qt::Key_F9, Qt::ShiftModifier); };
    print("receipt of 500 lines: audit", usualWait(3, post, takeBack), 1000, "ms");
    print("receipt of 500 lines: open", usualWait(3, [&] { form.showDocument(receipt.number()); }), 1000,
          "ms");
}

const Measurement measurement("receiptwindow", measure);

} // namespace
