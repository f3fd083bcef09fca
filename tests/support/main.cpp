#include "tests/support/worker.h"

#include <QApplication>

#include <gtest/gtest.h>

namespace {

QtMessageHandler standardHandler;

// Windows that are never shown on a screen say so again and again, and bury what matters after a failure.
void withoutScreenNoise(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    if (!text.startsWith(u"This plugin does not support "))
        standardHandler(type, context, text);
    if (type == QtCriticalMsg)
        ADD_FAILURE() << text.toStdString();
}

} // namespace

int main(int argc, char** argv) {
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    standardHandler = qInstallMessageHandler(withoutScreenNoise);
    QApplication application(argc, argv);
    if (const auto result = Worker::runFrom(application.arguments()))
        return *result;
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
