/*
 * Tests what the user sees during long work: the wait cursor, set by database calls, and the
 * progress bar, moved by steps. Both depend on elapsed time, so the tests really sleep.
 */
#include "core/ui/busy.h"
#include "core/data/hooks.h"
#include "core/rules/context.h"
#include "tests/core/program.h"

#include <QProgressDialog>
#include <QScopeGuard>
#include <QTest>
#include <QThread>

namespace {

using Hourglass = UiProgram;

TEST_F(Hourglass, ComesWithLongWorkAndGoesWhenTheUserIsHeardAgain) {
    showLongWorkByItself();
    // The pulse is a global hook; left set, it would reach into later tests.
    const QScopeGuard off([] { databasePulse = nullptr; });
    const auto workLong = [] {
        FormDM->MainConnection->value("select 1");
        EXPECT_FALSE(QApplication::overrideCursor()) << "no flicker at every key";
        // The first query comes too early for the cursor; after 210 ms the second one brings it.
        QThread::msleep(210);
        FormDM->MainConnection->value("select 2");
        EXPECT_TRUE(QApplication::overrideCursor());
    };
    workLong();
    QCoreApplication::processEvents();
    EXPECT_FALSE(QApplication::overrideCursor());

    workLong();
    {
        // The events are processed while the normal cursor is on top, so the wait cursor must
        // still be found and removed afterwards.
        const NormalCursor question;
        QCoreApplication::processEvents();
    }
    QCoreApplication::processEvents();
    EXPECT_FALSE(QApplication::overrideCursor()) << "a question in between doesn't make it stay";
}

TEST_F(Hourglass, AQuestionStaysAboveTheProgressBar) {
    QWidget window;
    show(window);
    Progress progress(&window, "正在导入……", 3);
    QThread::msleep(1050);
    const auto isShown = [&] {
        QTest::qWait(10);
        return window.findChild<QProgressDialog*>()->isVisible();
    };
    EXPECT_FALSE(isShown()) << "it comes with a step alone";
    EXPECT_TRUE(progress.step());
    EXPECT_TRUE(isShown());
    {
        QDialog question(&window);
        question.setModal(true);
        question.show();
        EXPECT_FALSE(isShown());
    }
    // The closed question doesn't bring the bar back by itself in this test; the next step is what
    // it is checked after.
    QThread::msleep(60);
    EXPECT_TRUE(progress.step());
    EXPECT_TRUE(isShown());
}

} // namespace
