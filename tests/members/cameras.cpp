#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "masterdata/pickers/capture.h"
#include "tests/support/run.h"
#include "tests/support/standins.h"

TEST(DocumentCameras, EachTakesItsPhotoOnceItsLibraryIsThere) {
    TestRun run(Database::Engine::Sqlite);
    QString told;
    messageBoxHook = [&](const QString& text, auto) {
        told = text;
        return QMessageBox::Ok;
    };
    dialogHook = [](QDialog& dialog) {
        // Capture comes before save, as a user would do it.
        for (const char* button : {"btCapture", "btSave"})
            dialog.findChild<QPushButton*>(button)->click();
    };
    const QStringList kinds = {"远程审方专用高拍仪(1)", "远程审方专用高拍仪(2)", "远程审方专用高拍仪(3)"};
    for (const QString& kind : kinds) {
        FormDM->DefaultIni.set("Public", "CaptureDevice", kind);
        // Without the library there is no photo, and the message must name the chosen camera.
        EXPECT_FALSE(TakePhoto(nullptr));
        EXPECT_TRUE(told.startsWith("打开【" + kind + "】")) << qPrintable(told);
    }
    installStandins();
    // An odd size, so that a picture of just some default size would not pass.
    QImage page(33, 21, QImage::Format_RGB32);
    page.fill(Qt::red);
    page.save(FormDM->DataFolder + "/camera.bmp");
    for (const QString& kind : kinds) {
        FormDM->DefaultIni.set("Public", "CaptureDevice", kind);
        EXPECT_EQ(QImage::fromData(TakePhoto(nullptr).value_or("")).size(), page.size()) << qPrintable(kind);
    }
    messageBoxHook = nullptr;
    dialogHook = nullptr;
}
