#include "masterdata/pickers/fingerprint.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "tests/support/run.h"
#include "tests/support/standins.h"

namespace {

class Fingerprint : public testing::Test {
protected:
    Fingerprint() {
        installStandins();
        // Lets waiting events run once, instead of a user handling the dialog.
        dialogHook = [](QDialog&) { QCoreApplication::processEvents(); };
        messageBoxHook = [this](const QString& text, auto) {
            told = text;
            return QMessageBox::Ok;
        };
    }
    // The hooks outlive the fixture and one of them holds this, so they are cleared before told
    // and run are destroyed.
    ~Fingerprint() override {
        messageBoxHook = nullptr;
        dialogHook = nullptr;
    }
    void press(const QByteArray& finger) {
        writeFile(FormDM->DataFolder + "/Fingerprint/finger.txt", finger);
    }

    TestRun run{Database::Engine::Sqlite};
    QString told;
};

TEST_F(Fingerprint, OnlyTheRegisteredFingerPasses) {
    // Reader 1 accepts abcx for abcd, with three of four characters alike, but not abxx with two.
    // Reader 2 wants them all alike.
    const std::tuple<const char*, const char*, const char*, bool> cases[] = {
        {"设备(1)", "abcd", "abcx", true},   {"设备(1)", "abcd", "abxx", false}, // a score of just 50
        {"设备(1)", "\3xyz", "\3xyz", true}, {"设备(1)", "abcd", "", false},
        {"设备(1)", "a1", "a", false},       {"设备(2)", "abcd", "abcd", true},
        {"设备(2)", "abcd", "abcx", false}};
    for (const auto& [reader, registered, pressed, passes] : cases) {
        FormDM->DefaultIni.set("Public", "Fingerprint", reader);
        press(registered);
        const QString stored = RegisterFingerprint(nullptr);
        ASSERT_GT(stored.size(), 10) << reader << qPrintable(told);
        press(pressed);
        EXPECT_EQ(VerifyFingerprint(nullptr, stored), passes) << reader << pressed;
    }
}

// An answer file left from before must neither be taken as a finger nor stay behind.
TEST_F(Fingerprint, AFileThatTheToolDidNotWriteIsNoAnswer) {
    FormDM->DefaultIni.set("Public", "Fingerprint", "设备(2)");
    const QString file = FormDM->DataFolder + "/Fingerprint/Fingerprint.dat";
    writeFile(file, "the finger of somebody else");
    EXPECT_EQ(RegisterFingerprint(nullptr), "");
    EXPECT_FALSE(VerifyFingerprint(nullptr, "0001000000000"));
    EXPECT_FALSE(QFile::exists(file));
}

} // namespace
