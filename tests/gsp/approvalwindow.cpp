#include "gsp/approvalwindows.h"
#include "gsp/certificatepictures.h"
#include "masterdata/capture.h"
#include "masterdata/dialogs.h"
#include "masterdata/pictures.h"
#include "tests/core/ui_program.h"

#include <QAbstractButton>
#include <QDialog>
#include <QLineEdit>
#include <QTest>

namespace {

struct ApprovalWindow : UiProgram {
    ApprovalWindow() {
        run.execute("insert into BM_WLDW (BM, MC, JP, DZ, JYFW, DWLX) values "
                    "('G1', '华康医药', 'HKYY', '杭州', '化学药', 1)");
        run.execute("insert into BM_YG (BM, MC, GW) values ('0007', '王五', '采购岗,质管岗,负责人')");
        QImage photo(200, 100, QImage::Format_RGB32);
        photo.fill(Qt::white);
        photo.save(FormDM->DataFolder + "/photo.jpg");
        dialogHook = [this](QDialog& dialog) { answer(dialog); };
    }
    ~ApprovalWindow() override { dialogHook = nullptr; }

    template <class Widget = QAbstractButton> static Widget* in(QDialog& dialog, const QString& name) {
        return dialog.findChild<Widget*>(name);
    }
    static void click(QDialog& dialog, const QString& name) { in(dialog, name)->click(); }
    static void type(QDialog& dialog, const QString& name, const QString& text) {
        auto* box = in<QLineEdit>(dialog, name);
        box->setFocus();
        box->selectAll();
        QTest::keyClicks(box, text);
        QTest::keyClick(box, Qt::Key_Return);
    }

    void answer(QDialog& dialog) {
        if (dialog.objectName() == "TFormSign")
            return dialog.findChild<QAbstractButton*>()->window()->isVisible() ? signAs(dialog) : void();
        QApplication::setActiveWindow(&dialog);
        act(dialog);
    }
    static void signAs(QDialog& dialog) {
        for (auto* button : dialog.findChildren<QAbstractButton*>())
            if (button->text() == "确定")
                button->click();
    }

    std::function<void(QDialog& dialog)> act;
};

TEST_F(ApprovalWindow, ASupplierIsFoundSignedAndApproved) {
}

} // namespace
