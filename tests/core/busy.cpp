#include "core/ui/busy.h"
#include "core/data/pulse.h"
#include "core/rules/context.h"
#include "tests/core/program.h"

#include <QScopeGuard>
#include <QThread>

namespace {

using Hourglass = UiProgram;

TEST_F(Hourglass, ComesWithLongWorkAndGoesWhenTheUserIsHeardAgain) {
    showLongWorkByItself();
    const QScopeGuard off([] { databasePulse = nullptr; });
    const auto workLong = [] {
        FormDM->MainConnection->value("select 1");
        EXPECT_FALSE(QApplication::overrideCursor()) << "no flicker at every key";
        QThread::msleep(210);
        FormDM->MainConnection->value("select 2");
        EXPECT_TRUE(QApplication::overrideCursor());
    };
    workLong();
    QCoreApplication::processEvents();
    EXPECT_FALSE(QApplication::overrideCursor());

    workLong();
    {
        const NormalCursor question;
        QCoreApplication::processEvents();
    }
    QCoreApplication::processEvents();
    EXPECT_FALSE(QApplication::overrideCursor()) << "a question in between doesn't make it stay";
}

} // namespace
