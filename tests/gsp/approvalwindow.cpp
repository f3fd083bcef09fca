/*
 * Drives the approval windows and their lists as a user would, by typing, clicking and triggering
 * toolbar actions. A dialog opened by an action is handed to a hook, which confirms signatures
 * itself and passes other dialogs to the function the test has put into inWindow. That function
 * has to be set before the action is triggered, because the dialog is dealt with during the
 * trigger. What the program said is then taken from the collected message boxes, and what it
 * stored is read from the list or the database.
 */
#include "core/rules/login.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "gsp/approvals/approvalwindows.h"
#include "gsp/approvals/certificatepictures.h"
#include "masterdata/dialogs.h"
#include "masterdata/pickers/capture.h"
#include "tests/core/program.h"

#include <QAbstractButton>
#include <QFileDialog>
#include <QLineEdit>
#include <QRadioButton>
#include <QTest>

namespace {

// A user who holds all posts signs whatever he is asked to.
struct ApprovalWindow : UiProgram {
    ApprovalWindow() {
        run.execute("insert into BM_WLDW (BM, MC, JP, DZ, JYFW, DWLX, LB) values "
                    "('G1', '华康医药', 'HKYY', '杭州', '化学药', 1, '101'), "
                    "('G2', '九安医药', 'JAYY', '杭州', '化学药', 1, '102')");
        run.execute("insert into GSP_FirstEnterprise (DWBM, SHR) values ('G2', '王五')");
        run.execute(
            "insert into BM_YG (BM, MC, DLMC, GW) values ('0007', '吴婷', 'wu', '采购岗,质管岗,负责人')");
        // A dialog other than the signature one is made the active window first, since focus and
        // typed keys depend on it. If inWindow is empty when such a dialog opens, calling it
        // throws.
        dialogHook = [this](QDialog& dialog) {
            if (dialog.objectName() == "TFormSign")
                return confirm(dialog);
            QApplication::setActiveWindow(&dialog);
            inWindow(dialog);
        };
    }
    // The hook holds a pointer to this fixture and must not be called once it is gone.
    ~ApprovalWindow() override { dialogHook = nullptr; }

    static void confirm(QDialog& dialog) {
        for (auto* button : dialog.findChildren<QAbstractButton*>())
            if (button->text() == "确定")
                button->click();
    }
    static QAbstractButton* button(const QWidget& window, const QString& name) {
        return window.findChild<QAbstractButton*>(name);
    }
    // Selecting the old text first makes the typed one replace it. Return then ends the entry,
    // which in Edit_BM starts the search.
    static void type(QDialog& dialog, const QString& name, const QString& text) {
        auto* box = dialog.findChild<QLineEdit*>(name);
        box->setFocus();
        box->selectAll();
        QTest::keyClicks(box, text);
        QTest::keyClick(box, Qt::Key_Return);
    }
    // Takes the message out, so that each is checked once and a later look at boxes shows just
    // what nobody asked for. Without a message the answer is an empty text.
    QString said() { return boxes.isEmpty() ? QString() : boxes.takeLast(); }

    std::function<void(QDialog&)> inWindow;
};

TEST_F(ApprovalWindow, ASupplierIsSignedForAndApproved) {
    becomeUser("0007");
    // Two rights in one text, each in its own quotes. They cover beginning and approving;
    // withdrawing needs another, which is why btNotOK is refused further down.
    FormDM->DocumentRights = "'SYQYSPB2''SYQYSPB6'";
    QualityList list(supplierApprovals());
    show(list);
    // The one row is G2, whose approval the fixture has stored; G1 has none yet.
    EXPECT_EQ(list.grid()->dataset()->count(), 1) << "it searches as soon as it opens";

    inWindow = [this](QDialog& window) {
        type(window, "Edit_BM", "xyz");
        EXPECT_EQ(said(), "无符合条件的往来单位！");
        // The search goes by the short code JP and ignores case: hky finds HKYY, whereas xyz
        // before it found nothing.
        type(window, "Edit_BM", "hky");
        EXPECT_EQ(window.findChild<QLineEdit*>("DBEdit_MC")->text(), "华康医药");
        EXPECT_EQ(window.focusWidget()->objectName(), "DBEdit_MC");
        // Clicked out of turn on purpose: the second signature is refused while the first is
        // missing.
        button(window, "btQZ2")->click();
        EXPECT_EQ(said(), "[采购员]还没有签字！");
        for (const char* sign : {"btQZ1", "btQZ2", "btQZ3"})
            button(window, sign)->click();
        EXPECT_EQ(window.findChild<QLineEdit*>("QZ3")->text(), "吴婷");

        // Address and business scope came from BM_WLDW and the signatures are given, so the first
        // gap is the date XQ1, and the focus is led there.
        button(window, "btOK")->click();
        EXPECT_EQ(said(), "请先填写[药品经营许可证效期]！");
        EXPECT_EQ(window.focusWidget()->objectName(), "XQ1");
        // Eight digits are enough for a date: 20301231 is stored as 2030-12-31, as the last check
        // of this test shows.
        for (int i = 1; i <= 7; ++i)
            type(window, QString("XQ%1").arg(i), "20301231");
        for (const char* field : {"ZD7", "ZD9", "ZD10"})
            type(window, field, "ok");
        button(window, "btOK")->click();
        EXPECT_EQ(said(), "审核成功！");
        EXPECT_EQ(window.focusWidget()->objectName(), "Edit_BM") << "for the next one";
        EXPECT_TRUE(window.findChild<QLineEdit*>("ZD7")->isReadOnly());
        EXPECT_FALSE(button(window, "btDelete")->isEnabled());
        button(window, "btNotOK")->click();
        EXPECT_TRUE(said().startsWith("对不起")) << "that is another right";

        auto* code = window.findChild<QLineEdit*>("Edit_BM");
        // The box still holds the code G1. The click has to select it, or the search would be for
        // the old code and the typed text run together.
        QTest::mouseClick(code, Qt::LeftButton, {}, code->rect().center());
        QTest::keyClicks(code, "hky");
        QTest::keyClick(code, Qt::Key_Return);
        EXPECT_EQ(code->text(), "G1") << "the next one is typed over the last";
        window.reject();
        EXPECT_EQ(boxes, QStringList()) << "nothing is left to be saved";
    };
    // The whole of inWindow runs within this call. Afterwards the list stands on the new approval
    // without a further search.
    list.findChild<QAction*>("tbAdd")->trigger();
    EXPECT_EQ(list.grid()->dataset()->current().text("DWMC"), "华康医药");
    EXPECT_EQ(list.grid()->dataset()->current().text("SHMC"), "已审核");
    EXPECT_EQ(run.value("select XQ7 from GSP_FirstEnterprise where DWBM = 'G1'").toString(), "2030-12-31");
}

// One function serves the whole chain of dialogs, told apart by object name or type: the approval
// window opens the picture dialog, that one the file dialog, and the viewer leaves its picture in
// shown.
TEST_F(ApprovalWindow, PicturesOfAnApprovedSupplierBearTheSeal) {
    QImage paper(400, 300, QImage::Format_RGB32);
    paper.fill(Qt::white);
    paper.save(FormDM->DataFolder + "/licence.jpg");
    QualityList list(supplierApprovals());
    show(list);
    QImage shown;
    inWindow = [&](QDialog& dialog) {
        if (dialog.objectName() == "TFormGSP_FirstEnterPrise") {
            button(dialog, "btCapture8")->click();
            button(dialog, "btSave")->click();
        } else if (auto* files = qobject_cast<QFileDialog*>(&dialog)) {
            // fileNameEdit is the name Qt gives the input line of its own file dialog; a native
            // dialog has no such child.
            files->findChild<QLineEdit*>("fileNameEdit")->setText(FormDM->DataFolder + "/licence.jpg");
            // accept() is protected in QFileDialog but public in QDialog, so it is called through
            // the base class.
            static_cast<QDialog*>(files)->accept();
        } else if (dialog.objectName() == "TFormShowPic") {
            // dynamic_cast goes by the C++ type, so the viewer is found even if its class has no
            // meta-object of its own.
            for (auto* child : dialog.findChildren<QWidget*>())
                if (const auto* view = dynamic_cast<PictureView*>(child))
                    shown = view->picture();
        } else {
            EXPECT_EQ(dialog.windowTitle(), "[医疗器械经营许可证]图片");
            button(dialog, "btChoice2")->click();
            button(dialog, "btBrowse2")->click();
        }
    };
    // One clearly red pixel is enough. White paper has green at 255, far above the limit of 100,
    // and the distance between the limits leaves room for the small colour errors of JPEG.
    const auto isRed = [&] {
        for (int y = 0; y < shown.height(); ++y)
            for (int x = 0; x < shown.width(); ++x)
                if (qRed(shown.pixel(x, y)) > 150 && qGreen(shown.pixel(x, y)) < 100)
                    return true;
        return false;
    };
    // Three rounds with the same clicks. Approved and without a picture, G2 shows nothing; with
    // SHR emptied the picture is taken, saved and shown plain; approved again, the stored picture
    // appears with the seal.
    list.findChild<QAction*>("tbEdit")->trigger();
    EXPECT_TRUE(shown.isNull()) << "an approved record takes no pictures";
    run.execute("update GSP_FirstEnterprise set SHR = ''");
    list.findChild<QAction*>("tbEdit")->trigger();
    EXPECT_EQ(shown.size(), paper.size());
    EXPECT_FALSE(isRed());
    run.execute("update GSP_FirstEnterprise set SHR = '王五'");
    list.findChild<QAction*>("tbEdit")->trigger();
    EXPECT_TRUE(isRed());
}

TEST_F(ApprovalWindow, AQualityFileTakesFindingsOfPastDeliveries) {
    run.execute("insert into BM_YP (BM, MC, LB) values ('1', '阿莫西林', '01')");
    run.execute("insert into GSP_ZLDA (YPBM) values ('1')");
    // This acceptance line of the drug is what gives the grid a row; focusCell() and at(0) below
    // rely on it.
    run.execute("insert into YSD_MX (ID, XH, YPBM) values ('Y', 1, '1')");
    QString found;
    inWindow = [&](QDialog& dialog) {
        auto* grid = dialog.findChild<DataGrid*>();
        grid->focusCell("YYFX");
        grid->edit();
        if (auto* editor = grid->findChild<QLineEdit*>())
            editor->setText("受潮");
        // Ends the entry, so that the text of the editor is in the row before it is read.
        grid->finishEntry();
        found = grid->dataset()->at(0).text("YYFX");
    };
    QualityList list(qualityFiles());
    list.search();
    list.findChild<QAction*>("tbEdit")->trigger();
    EXPECT_EQ(found, "受潮");
}

TEST_F(ApprovalWindow, ADrugLosesItsPriceOnlyWhenThatIsMeant) {
    run.execute("insert into BM_YP (BM, MC, LB, JLDW, LSJ) values ('1', '阿莫西林', '01', '盒', 5)");
    run.execute("insert into GSP_FirstMedicine (YPBM) values ('1')");
    inWindow = [](QDialog& window) {
        window.findChild<QLineEdit*>("LSJ")->clear();
        button(window, "btSave")->click();
    };
    QualityList list(drugApprovals());
    // No has to come before Yes: it leaves the price at 5, so there is still a price to lose in
    // the second round.
    for (const auto& [answer, left] : {std::pair(QMessageBox::No, 5), {QMessageBox::Yes, 0}}) {
        QString asked;
        messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
            // Texts are joined, so the check with startsWith() also demands that the question
            // about the price comes first.
            asked += text;
            return answer;
        };
        list.findChild<QAction*>("tbEdit")->trigger();
        EXPECT_TRUE(asked.startsWith("[阿莫西林]的零售价将变为0，您确信要继续吗？"));
        EXPECT_EQ(run.value("select coalesce(LSJ, 0) from BM_YP").toInt(), left);
    }
}

struct ApprovalLists : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(ApprovalLists);

TEST_P(ApprovalLists, ShowWhatIsApprovedAndWhatIsNot) {
    // Partners and drugs bear the same codes G1 and G2, so one loop with one expected text serves
    // the three lists, which differ in table and key.
    run->execute("insert into BM_WLDW (BM, MC, DWLX, LB) values ('G1', '华康医药', 1, '10101'), "
                 "('G2', '九安医药', 1, '201')");
    run->execute(
        "insert into BM_YP (BM, MC, LB) values ('G1', '阿莫西林', '0101'), ('G2', '阿司匹林', '02')");
    for (const QualityListKind* kind : {&supplierApprovals(), &buyerApprovals(), &drugApprovals()}) {
        run->execute("insert into " + kind->table + " (" + kind->key +
                     ", SHR) values ('G1', ''), ('G2', '王')");
        QualityList list(*kind);
        // Joins code and state of the rows in the order shown, so a wrong order fails as well. An
        // empty SHR reads 待审核, a name in it 已审核.
        const auto found = [&] {
            const Dataset& rows = *list.grid()->dataset();
            QStringList codes;
            for (int i = 0; i < rows.count(); ++i)
                codes << rows.at(i).text(kind->key) + rows.at(i).text("SHMC");
            return codes.join(" ");
        };
        EXPECT_EQ(found(), "G1待审核 G2已审核") << "as soon as it opens";
        // The radio buttons are found by position: 1 shows the approved, 2 the waiting. The click
        // alone must search again.
        list.findChildren<QRadioButton*>()[1]->click();
        EXPECT_EQ(found(), "G2已审核");
        list.findChildren<QRadioButton*>()[2]->click();
        EXPECT_EQ(found(), "G1待审核");
    }
}

} // namespace
