/*
 * Checks how a print format is found, chosen, saved and designed. PrintFormats stores texts and
 * choices for a kind and a code, the Get and Load functions return what holds for the current
 * user, and the designer window works on top of both. The tests therefore switch users between
 * writing and reading: an employee's own choice goes before the common one, and the common one
 * before the template.
 */
#include "core/data/failure.h"
#include "core/print/designer.h"
#include "core/print/layouts.h"
#include "core/print/printing.h"
#include "tests/print/painted.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"

#include <QApplication>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTest>
#include <QTimer>
#include <QTreeWidget>

namespace {

struct Formats : RunOnBothDatabases {
    // An employee who has formats of his own.
    void becomeDesigner(const QString& code) {
        // The flags are set after the change of user, directly in the employee's record.
        run->becomeEmployee(code);
        run->execute("update BM_YG set PrintFormatDJ='1', PrintFormatBB='1' where BM=?", {code});
    }
};
INSTANTIATE_ON_BOTH(Formats);

} // namespace

TEST_P(Formats, WhatTheAdministratorSetsHoldsForAllWithoutFormatsOfTheirOwn) {
    PrintFormats("DJ", "RKD").choose({"全店.html", "<p>全店</p>", false, 12, 3});
    run->becomeEmployee("0001");
    const PrintFormat format = GetDocumentPrintFormat("RKD");
    EXPECT_EQ(format.file, "全店.html");
    EXPECT_EQ(format.text, "<p>全店</p>");
    EXPECT_FALSE(format.preview);
    EXPECT_EQ(format.rows, 12);
    EXPECT_EQ(format.copies, 3);
    // An employee without the right to design still prints with the common format, but the
    // designer refuses to open for him.
    EXPECT_THROW(DesignPrintFormat(nullptr, "DJ", "RKD"), Failure);

    becomeDesigner("0002");
    EXPECT_EQ(GetDocumentPrintFormat("RKD").text, "<p>全店</p>") << "as long as he has chosen none";
    PrintFormats own("DJ", "RKD");
    own.save("全店.html", "<p>我改的</p>");
    // The text given here is empty, yet the saved one is found: for a format with a file, what
    // save() wrote counts. The name equals that of the common format, whose text must not show
    // through.
    own.choose({"全店.html", "", true, 0, 0});
    EXPECT_EQ(GetDocumentPrintFormat("RKD").text, "<p>我改的</p>");
    own.save("我的.html", "<p>我的</p>");
    own.choose({"我的.html", "", true, 0, 0});
    EXPECT_EQ(GetDocumentPrintFormat("RKD").text, "<p>我的</p>");
    // Zero rows and zero copies stand for "not set". Here they become 7 rows for RKD and one copy.
    EXPECT_EQ(GetDocumentPrintFormat("RKD").rows, 7);
    EXPECT_EQ(GetDocumentPrintFormat("BSD").rows, 0) << "without subtotals a page takes what fits";
    EXPECT_EQ(GetDocumentPrintFormat("RKD").copies, 1);
}

TEST_P(Formats, WhatAnEmployeeHasMadeOfTheUsualFormatIsHisAlone) {
    becomeDesigner("0001");
    PrintFormats his("DJ", "RKD");
    const QString usual = his.chosen().file;
    his.save(usual, "<p>我的</p>");
    his.choose({usual, "<p>我的</p>", true, 0, 0});
    EXPECT_EQ(GetDocumentPrintFormat("RKD").text, "<p>我的</p>");
    run->becomeEmployee("0002");
    EXPECT_EQ(GetDocumentPrintFormat("RKD").text, documentTemplate("RKD"));
    // Changing the user is enough to change whose formats are meant, but a PrintFormats object has
    // to be created anew after it.
    FormDM->UserLoginName = "admin";
    PrintFormats everybodys("DJ", "RKD");
    EXPECT_EQ(everybodys.text(usual), documentTemplate("RKD")) << "what he would change";
    everybodys.save(usual, "<p>全店</p>");
    everybodys.choose({usual, "<p>全店</p>", true, 0, 0});
    // Both saved under the same file name, so this shows that the two texts are kept apart.
    for (const auto& [employee, text] : {std::pair("0001", "<p>我的</p>"), {"0002", "<p>全店</p>"}}) {
        FormDM->UserLoginName = FormDM->UserCode = employee;
        EXPECT_EQ(GetDocumentPrintFormat("RKD").text, text);
    }
}

TEST_P(Formats, NobodyOverwritesACommonFormatThatHeHasNotSeen) {
    // Both objects start from the same state. Once the first has chosen, the second is out of date
    // and is refused, while the first may choose again because it knows its own change.
    PrintFormats first("DJ", "RKD"), second("DJ", "RKD");
    first.choose({"全店.html", "<p>一</p>"});
    EXPECT_NE(refusalOf([&] { second.choose({"全店.html", "<p>二</p>"}); }), "");
    EXPECT_EQ(GetDocumentPrintFormat("RKD").text, "<p>一</p>");
    first.choose({"全店.html", "<p>三</p>"});
    EXPECT_EQ(GetDocumentPrintFormat("RKD").text, "<p>三</p>");
}

TEST_P(Formats, AReportWithoutATemplateIsPrintedAsATable) {
    EXPECT_EQ(LoadPrintFormat("CG102").file, "");
    EXPECT_EQ(LoadGspPrintFormat("YGPXJL").file, "");
    EXPECT_EQ(GetDocumentPrintFormat("nix").file, "");
    // The 7 rows are given up on purpose: for this report the number comes back as 0.
    PrintFormats("BB", "CG102").choose({"表.html", "<p>表</p>", true, 7, 1});
    EXPECT_EQ(LoadPrintFormat("CG102").text, "<p>表</p>");
    EXPECT_EQ(LoadPrintFormat("CG102").rows, 0) << "as many rows as fit";
    PrintFormats("GSP", "NEW").choose({"表.html", "<p>表</p>"});
    EXPECT_EQ(LoadGspPrintFormat("NEW").text, "<p>表</p>") << "though no row was prepared for it";
}

TEST_P(Formats, FileNamesStayInTheirFolder) {
    const QString outside = FormDM->DataFolder + "/secret.html";
    QFile file(outside);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("secret");
    file.close();
    becomeDesigner("0001");
    const PrintFormats formats("DJ", "RKD");
    for (const QString& name :
         {outside, QString("../../../secret.html"), QString("..\\..\\..\\secret.html")}) {
        // The name is written past choose(), as a changed settings file could hold it. Reading,
        // saving and the template's picture must each keep to the folder, for absolute paths and
        // for both kinds of slash.
        FormDM->PrintFormatIni.set("RKD", "FileName", name);
        EXPECT_FALSE(GetDocumentPrintFormat("RKD").text.contains("secret")) << name.toStdString();
        EXPECT_THROW(formats.save(name, "x"), Failure) << name.toStdString();
        EXPECT_FALSE(QFile::exists(templatePicture(name))) << name.toStdString();
    }
    // The folder alone isn't enough; the ending of the name is checked as well.
    EXPECT_THROW(formats.save("x.exe", "x"), Failure);
}

TEST_P(Formats, ASummaryNamesTheKindOfDocument) {
    Dataset headers = Dataset::ofTable("RKD_ZB");
    const Row header = headers.append();
    // All three cases use the same header. The last kind is unknown, so the summary of the case
    // before it remains, and an empty suffix leaves no brackets.
    for (const auto& [kind, suffix, summary] :
         {std::tuple("RKD", "阿莫西林", "采购入库[阿莫西林]"),
          {"XSD", "", "销售出库"},
          {"QCKCD", "x", "销售出库"}}) { // not registered: stays as it was
        FillDocumentSummary(kind, header, suffix);
        EXPECT_EQ(header.text("ZY"), summary) << kind;
    }
    // Kind and suffix together would be longer than 80 characters; the summary is cut to 50.
    FillDocumentSummary("RKD", header, QString(80, u'长'));
    EXPECT_EQ(header.text("ZY").size(), 50);
}

TEST_P(Formats, TheDesignerPutsOnlyPrintableTextsIntoUse) {
    Report report = sampleReport("RKD");
    TFormPrintFormat_ALL designer(nullptr, "DJ", "RKD", report);
    auto* text = designer.findChild<QPlainTextEdit*>("MemoText");
    auto* save = designer.findChild<QPushButton*>("btSave");
    EXPECT_EQ(text->toPlainText(), documentTemplate("RKD"));

    auto* fields = designer.findChild<QTreeWidget*>("TreeFields");
    // Column 1 of the tree holds the field's name. Activating the entry puts the field into the
    // text as a double click would.
    fields->setCurrentItem(fields->findItems("LSJ", Qt::MatchExactly | Qt::MatchRecursive, 1).first());
    emit fields->itemActivated(fields->currentItem(), 0);
    save->click();
    const auto printed = layOut(GetDocumentPrintFormat("RKD"), report);
    EXPECT_TRUE(PaintedText::of(*printed, 0).remove(' ').contains("零售价"))
        << "a field of the lines becomes a column";

    text->setPlainText("<p>新的</p>");
    save->click();
    EXPECT_EQ(GetDocumentPrintFormat("RKD").text, "<p>新的</p>");

    text->setPlainText("<p>{{#SQL_MX}}</p>");
    // The message box blocks inside click(), so its closing must be scheduled beforehand. The
    // timer fires in the box's own event loop.
    QTimer::singleShot(0, [] { QApplication::activeModalWidget()->close(); }); // the box that says why
    save->click();
    EXPECT_EQ(GetDocumentPrintFormat("RKD").text, "<p>新的</p>");

    text->clear();
    QTimer::singleShot(0, [] { QApplication::activeModalWidget()->close(); });
    save->click();
    EXPECT_EQ(GetDocumentPrintFormat("RKD").text, "<p>新的</p>") << "nothing is no format";

    // The button only brings the template back into the editor; it takes a save to put it into
    // use.
    designer.findChild<QPushButton*>("btDefault")->click();
    save->click();
    EXPECT_EQ(GetDocumentPrintFormat("RKD").text, documentTemplate("RKD"));
}

TEST_P(Formats, TheListMarksTheFormatThatIsBeingChanged) {
    PrintFormats("DJ", "RKD").save("第二种.html", "<p>旧的</p>");
    const Report report = sampleReport("RKD");
    TFormPrintFormat_ALL designer(nullptr, "DJ", "RKD", report);
    auto* list = designer.findChild<QListWidget*>("ListFormats");
    const QString changed = list->currentItem()->text();
    // Any row but the current one will do, as long as clicking it would leave the changed text.
    QListWidgetItem* other = list->item(list->currentRow() == 0 ? 1 : 0);
    designer.findChild<QPlainTextEdit*>("MemoText")->setPlainText("<p>新的</p>");
    designer.show();
    QTimer::singleShot(0, [] { QApplication::activeModalWidget()->close(); }); // changes are kept
    // A real click is needed, since the list selects the clicked row by itself. When the question
    // is closed without an answer, the selection must return to the format still in the editor.
    QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, list->visualItemRect(other).center());
    QApplication::processEvents();
    ASSERT_EQ(list->selectedItems().size(), 1);
    EXPECT_EQ(list->selectedItems().first()->text(), changed);
}

TEST_P(Formats, AFormatCanBeDesignedBeforeAnythingIsFound) {
    Report report;
    report.lines.addColumn({.name = "XM", .caption = "姓名"});
    QString proposed;
    // DesignPrintFormat() returns only when its window is closed, so the window is read and closed
    // from a timer set before the call.
    QTimer::singleShot(0, [&] {
        QWidget* designer = QApplication::activeModalWidget();
        proposed = designer->findChild<QPlainTextEdit*>("MemoText")->toPlainText();
        designer->close();
    });
    DesignPrintFormat(nullptr, "GSP", "YGPXJL", &report);
    // The report has a column but no rows, so the proposal can only come from the column's
    // caption.
    EXPECT_TRUE(proposed.contains("姓名"));
}

TEST_P(Formats, ANewRegisterIsOfferedAFormatThatStays) {
    Report report{.title = "冷藏箱验证记录"};
    report.lines.addColumn({.name = "SBMC", .caption = "设备名称"});
    QTimer::singleShot(0, [] {
        QWidget* designer = QApplication::activeModalWidget();
        designer->findChild<QPushButton*>("btSave")->click();
        designer->close();
    });
    DesignPrintFormat(nullptr, "GSP", "NEW", &report);
    const PrintFormat chosen = LoadGspPrintFormat("NEW");
    // The name is made from the report's title, and saving puts the format into use without a
    // separate choice.
    EXPECT_EQ(chosen.file, "冷藏箱验证记录打印格式1.html");
    EXPECT_TRUE(chosen.text.contains("设备名称"));
}

TEST_P(Formats, WhatTheProgramBringsStaysBesideACopy) {
    const PrintFormats formats("GSP", "NEW", "验证记录");
    formats.save("盘点用.html", "x");
    // The second name was never saved. It comes from the title given to the constructor and stays
    // on offer beside the saved file.
    EXPECT_EQ(formats.names(), QStringList({"盘点用.html", "验证记录打印格式1.html"}));
}
