/*
 * Checks how pictures of drugs are stored, shown and taken. The first group drives DrugPictures
 * directly on both databases and flips PicturesInFiles, which decides where a new picture is
 * written, while reading and deleting must cope with pictures lying in either place. The second
 * group opens the real windows: each dialog is handed to dialogHook, which clicks its buttons and
 * checks what it shows. An image file named in the settings stands in for the camera, so a whole
 * round from taking to deleting runs without a device.
 */
#include "core/ui/dialogs.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/pictures.h"
#include "masterdata/pickers/capture.h"
#include "tests/core/program.h"
#include "tests/support/refusal.h"

#include <QAbstractButton>
#include <QDialog>
#include <QImageWriter>
#include <QPlainTextEdit>

namespace {

// The helpers are static because the window tests below use them too, without being on this
// fixture.
struct Pictures : RunOnBothDatabases {
    static QByteArray coloured(Qt::GlobalColor colour) {
        QImage picture(40, 30, QImage::Format_RGB32);
        picture.fill(colour);
        return jpegOf(picture);
    }
    // JPEG loses detail, so the colour is compared with a tolerance. Only the red channel of one
    // pixel counts: black (0) and white (255) are told apart, but red and white would both pass as
    // 255. A missing picture matches no colour.
    static bool is(const QImage& picture, Qt::GlobalColor colour) {
        return !picture.isNull() && std::abs(picture.pixelColor(5, 5).red() - QColor(colour).red()) < 8;
    }
    static QString folder() { return FormDM->DataFolder + "/Picture/"; }
};
INSTANTIATE_ON_BOTH(Pictures);

TEST_P(Pictures, LieInTheAccountSetOrAsFiles) {
    for (const bool inFiles : {false, true}) {
        FormDM->PicturesInFiles = inFiles;
        // The slash can't stand in a file name, so number 2 of drug B/1 is expected as B_1-2.JPG.
        DrugPictures pictures(inFiles ? "B/1" : "A1");
        EXPECT_TRUE(pictures.picture(2).isNull());
        pictures.store(2, coloured(Qt::white));
        // Storing under a number already taken replaces the picture, so black must come back and
        // not white.
        pictures.store(2, coloured(Qt::black));
        EXPECT_TRUE(is(pictures.picture(2), Qt::black));
        EXPECT_FALSE(pictures.has(1));
        EXPECT_EQ(QFile::exists(folder() + "B_1-2.JPG"), inFiles);
        pictures.remove(2);
        EXPECT_FALSE(pictures.has(2));
    }
    EXPECT_TRUE(QDir(folder()).isEmpty());
}

TEST_P(Pictures, StayInViewWhenNewOnesGoElsewhere) {
    DrugPictures pictures("A1");
    // From here number 1 exists twice, white as a file and black in the database. The place chosen
    // by PicturesInFiles is looked at first and the other one is the fallback, which is why white
    // still shows after the first switch to false, when the database has none yet.
    FormDM->PicturesInFiles = true;
    pictures.store(1, coloured(Qt::white));
    FormDM->PicturesInFiles = false;
    EXPECT_TRUE(is(pictures.picture(1), Qt::white));
    pictures.store(1, coloured(Qt::black));
    EXPECT_TRUE(is(pictures.picture(1), Qt::black));
    FormDM->PicturesInFiles = true;
    EXPECT_TRUE(is(pictures.picture(1), Qt::white));
    pictures.remove(1);
    EXPECT_TRUE(is(pictures.picture(1), Qt::black)) << "only what was shown is deleted";
    pictures.remove(1);
    EXPECT_FALSE(pictures.has(1));
}

TEST_P(Pictures, GoWithTheirDrugWhereverTheyLie) {
    DrugPictures pictures("A1");
    pictures.removeAll(); // most drugs have none
    // One picture goes to each place under the same number, so removeAll has to clear both
    // whatever the option says at that moment; one left behind would still be found by has.
    for (const bool inFiles : {false, true}) {
        FormDM->PicturesInFiles = inFiles;
        pictures.store(1, coloured(Qt::white));
    }
    pictures.removeAll();
    EXPECT_FALSE(pictures.has(1));
}

TEST_P(Pictures, NoRecordLeadsOutOfTheirFolder) {
    FormDM->PicturesInFiles = true;
    // Opening a file for writing doesn't create its folder, so the folder has to exist first.
    QDir().mkpath(folder());
    for (const char* name : {"/outside.jpg", "/Picture/outside.jpg", "/Picture/A1-3.JPG"}) {
        QFile file(FormDM->DataFolder + name);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        // The colours tell which file was read: black is the one outside the picture folder, white
        // are those inside it.
        file.write(coloured(name == QString("/outside.jpg") ? Qt::black : Qt::white));
    }
    // The record of A1 points one folder up, yet the white picture is expected: only the last part
    // of the name counts, looked up inside the picture folder. A2 names that same file, so
    // deleting the picture of A1 must not take it away from A2.
    run->execute("insert into YP_PIC (YPBM, XH, FileName) values ('A1', 1, '..\\outside.jpg'), ('A2', 1, "
                 "'outside.jpg')");
    DrugPictures pictures("A1");
    EXPECT_TRUE(is(pictures.picture(1), Qt::white));
    EXPECT_TRUE(pictures.has(3)) << "a file may lie there without a record";
    pictures.remove(1);
    EXPECT_TRUE(QFile::exists(FormDM->DataFolder + "/outside.jpg"));
    EXPECT_TRUE(DrugPictures("A2").has(1)) << "another drug shows the same file";
}

TEST_P(Pictures, OfAnUprightPhoneStandUpright) {
    const QString file = FormDM->DataFolder + "/phone.jpg";
    // Writes a 40 by 30 picture with the given turn and returns the size after readPicture. Only
    // the size is checked, so the pixels stay unfilled. With a quarter turn 40 by 30 must become
    // 30 by 40, which shows that the turn was applied to the pixels.
    const auto chosen = [&](QImageIOHandler::Transformation turn) {
        QImageWriter writer(file, "jpg");
        writer.setTransformation(turn); // only noted in the file
        EXPECT_TRUE(writer.write(QImage(40, 30, QImage::Format_RGB32)));
        return QImage::fromData(readPicture(file)).size();
    };
    EXPECT_EQ(chosen(QImageIOHandler::TransformationRotate90), QSize(30, 40));
    EXPECT_EQ(chosen(QImageIOHandler::TransformationNone), QSize(40, 30));
}

TEST_P(Pictures, HaveTheNotesOfTheirDrugBelow) {
    run->execute("insert into BM_YP (BM, MC) values ('A1', '布洛芬片')");
    // The notes are loaded afresh on every call, so these saves never work on an outdated copy.
    const auto note = [](const QString& text) {
        Dataset notes = drugNotes("A1");
        notes.current().set("YT", text);
        storeDrugNotes(notes);
    };
    // A text of blanks counts as no note and must not leave a row behind.
    note(" ");
    EXPECT_EQ(run->value("select count(*) from YP_FB").toInt(), 0);
    note("止痛");
    note("退热");
    EXPECT_EQ(run->value("select YT from YP_FB").toString(), "退热");
    // This copy is loaded before the note is emptied, so it is out of date by the time it is
    // saved. The save must be refused, or it would silently undo the other change.
    Dataset old = drugNotes("A1");
    note("");
    old.current().set("YT", "退热、止痛");
    EXPECT_NE(refusalOf([&] { storeDrugNotes(old); }), "");
}

// Supplies a red picture of 64 by 48 as the camera's image and a stock of 12 for drug A1 in
// department 01, the figure the window title is checked against. The hook is shared beyond one
// test and its lambdas refer to locals of the test, so the destructor clears it.
struct PictureWindow : UiProgram {
    PictureWindow() {
        QImage picture(64, 48, QImage::Format_RGB32);
        picture.fill(Qt::red);
        picture.save(FormDM->DataFolder + "/camera.png");
        FormDM->DefaultIni.set("Public", "CaptureFile", FormDM->DataFolder + "/camera.png");
        run.execute(
            "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('01', '0101', 'A1', '1', 12)");
    }
    ~PictureWindow() override { dialogHook = nullptr; }
    // The name must belong to a button of the dialog, as the result of the search is used
    // unchecked.
    static void click(QDialog& dialog, const char* name) {
        dialog.findChild<QAbstractButton*>(name)->click();
    }
    static void takePhoto(QDialog& dialog) {
        click(dialog, "btCapture");
        click(dialog, "btSave");
    }
};

TEST_F(PictureWindow, TakesShowsAndDeletesPictures) {
    dialogHook = [&](QDialog& dialog) {
        // Pressing btCapture in the picture window opens the capture window, which arrives at this
        // same hook while the outer call is still running. It is told apart by its object name.
        if (dialog.objectName() == "TFormCapture")
            return takePhoto(dialog);
        EXPECT_EQ(dialog.windowTitle(), "药品图片(例) - 库存数量:12.00");
        // The width of 300 stored before opening doesn't shrink the window below 512.
        EXPECT_EQ(dialog.size(), QSize(512, 445));
        const auto view = static_cast<PictureView*>(dialog.findChild<QWidget*>("Image1"));
        const auto number = [&](int i) {
            return dialog.findChild<QAbstractButton*>(QString("RadioButton%1").arg(i));
        };
        number(3)->click();
        EXPECT_TRUE(view->picture().isNull());
        click(dialog, "btCapture");
        // The size of 64 by 48 identifies the fixture's image, so the photo went through the
        // capture window into the view.
        EXPECT_EQ(view->picture().size(), QSize(64, 48));
        EXPECT_EQ(run.value("select count(*) from YP_PIC where XH = 3").toInt(), 1);
        click(dialog, "btDelete");
        EXPECT_EQ(boxes, QStringList("您确信要删除该图片吗?"));
        // With picture 3 gone, the selection moves on to number 2.
        EXPECT_TRUE(number(2)->isChecked());
        // The new width must be written back even though the window is left by reject.
        dialog.resize(800, 600);
        dialog.reject();
    };
    FormDM->DefaultIni.set("FormShowPicture", "width", 300);
    ShowDrugPictures(nullptr, "A1", "01");
    EXPECT_EQ(FormDM->DefaultIni.integer("FormShowPicture", "width", 0), 800);

    run.becomeEmployee("0009");
    dialogHook = [&](QDialog& dialog) {
        EXPECT_EQ(dialog.windowTitle(), "药品图片(例)") << "stock is shown to those who may see it";
        // The question from the first window is still in the list, so it is emptied to count only
        // the message this click brings.
        boxes.clear();
        click(dialog, "btCapture");
        EXPECT_EQ(boxes.size(), 1);
        EXPECT_TRUE(dialog.findChild<QPlainTextEdit*>("YT")->isReadOnly());
    };
    ShowDrugPictures(nullptr, "A1", "01");
}

TEST_F(PictureWindow, AColleaguesPictureIsSeenBeforeItGoes) {
    dialogHook = [&](QDialog& dialog) {
        if (dialog.objectName() == "TFormCapture")
            return takePhoto(dialog);
        DrugPictures pictures("A1");
        for (const auto& [command, colour] : {std::pair("btDelete", Qt::white), {"btCapture", Qt::black}}) {
            // The picture changes behind the open window, so what the user sees is outdated.
            // Deleting or replacing must then be refused with a message and leave the other
            // picture in place. Black in the second round can be told from the red photo, which
            // white could not.
            pictures.store(1, Pictures::coloured(colour)); // elsewhere
            click(dialog, command);
            EXPECT_EQ(boxes.last(), "该图片已被其他用户修改，请确认后再试！") << command;
            EXPECT_TRUE(Pictures::is(pictures.picture(1), colour)) << command;
        }
        // After the refusal the window knows the current picture, so the same command now goes
        // through.
        click(dialog, "btDelete");
        EXPECT_FALSE(pictures.has(1));
    };
    ShowDrugPictures(nullptr, "A1", "01");
}

TEST_F(PictureWindow, APhotoWaitsInTheRecord) {
    dialogHook = takePhoto;
    Dataset record(QList<Column>{{"PIC2", FieldType::Blob}});
    const Row row = record.append();
    // The last argument selects the field PIC2 of the row. The photo is put into the record
    // itself, and the result says whether one was taken.
    EXPECT_TRUE(CapturePicture(nullptr, row, "2"));
    EXPECT_EQ(QImage::fromData(row.value("PIC2").toByteArray()).size(), QSize(64, 48));
    dialogHook = [](QDialog& dialog) { click(dialog, "btSave"); };
    EXPECT_FALSE(CapturePicture(nullptr, row, "2")) << "none was taken";
    // Without a readable camera image the button must be disabled, and closing the window then
    // counts as no photo.
    FormDM->DefaultIni.set("Public", "CaptureFile", "/nowhere.png");
    dialogHook = [](QDialog& dialog) {
        EXPECT_FALSE(dialog.findChild<QAbstractButton*>("btCapture")->isEnabled());
    };
    EXPECT_FALSE(CapturePicture(nullptr, row, "2"));
}

} // namespace
