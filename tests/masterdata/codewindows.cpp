/*
 * Tests the code tables at two levels. CodeRows is called directly on both databases to check
 * entering, importing, saving and removing rows. CodeTableForm and the registered windows are then
 * driven as a user would, with keys, toolbar actions and the tree. Rows change in memory first and
 * reach the table on save, so many checks compare the dataset with what run reads back. In the
 * window tests boxes gathers the texts of the message boxes, and takeLast ties each one to the
 * step just before it.
 */
#include "masterdata/records/codewindows.h"
#include "masterdata/records/codetableform.h"

#include "core/ui/commandbar.h"
#include "core/ui/windows.h"
#include "masterdata/pickers/importrows.h"
#include "tests/core/program.h"
#include "tests/support/refusal.h"

#include <QMdiArea>
#include <QMdiSubWindow>
#include <QTest>
#include <QTreeWidget>

namespace {

struct CodeTables : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(CodeTables);

TEST_P(CodeTables, RowsAreCheckedAndSavedTogether) {
    CodeRows forms({.table = "BM_JX", .title = "剂型"});
    const int before = forms.rows.count();
    const Row row = forms.append();
    EXPECT_EQ(refusalOf([&] { forms.enter(row, "BM", "01"); }), "该编码已存在!");
    // A valid change beside a row that lacks its name: the refused save must not store this one
    // either.
    forms.rows.at(0).set("MC", "普通片");
    row.set("JP", "TGJ");
    EXPECT_EQ(refusalOf([&] { forms.save(); }), "请先填写[名称]！");
    EXPECT_NE(run->value("select MC from BM_JX where BM = '01'").toString(), "普通片");
    row.set("MC", "贴膏剂");
    forms.changed(row, "MC");
    EXPECT_EQ(row.text("JP"), "TGJ");
    // An untouched new row is dropped in silence when saving, while the row above, which had
    // initials but no name, was refused. So the table grows by one and not by two.
    forms.append(); // Enter in the last cell
    forms.save();
    EXPECT_EQ(run->value("select count(*) from BM_JX").toInt(), before + 1);

    // Drugs refer to their form by name, in JXMC, so the use has to be found by 贴膏剂 and not by the
    // code.
    run->execute("insert into BM_YP (BM, MC, JXMC) values ('1', '伤湿止痛膏', '贴膏剂')");
    EXPECT_EQ(refusalOf([&] { forms.remove(row); }), "该[剂型]在[药品资料]中已使用，不能删除！");
    run->execute("delete from BM_YP");
    forms.remove(row);
    forms.save();
    EXPECT_EQ(run->value("select count(*) from BM_JX").toInt(), before);
}

TEST_P(CodeTables, AWorkbookAddsToTheRowsThatWait) {
    CodeRows units({.table = "BM_JLDW", .title = "计量单位"});
    const int before = units.rows.count();
    units.append().set("MC", "板");
    // Row 1 has no code and is still accepted. Row 2 meets a stored code; row 4 meets X7 from row
    // 3, as case makes no difference. Row 5 lacks a name and is refused, which leaves 88 free for
    // row 6. That makes three added, and the refusals carry row numbers counted from 1.
    const auto result = importRows(
        {{{}, "联"}, {"01", "箱"}, {"X7", "听"}, {"x7", "桶"}, {"88", {}}, {"88", "瓶"}}, 0,
        {{{"BM", "编码"}, 0}, {{"MC", "名称"}, 1}}, units.rows, units.completion(), [] { return true; });
    EXPECT_EQ(result->added, 3);
    EXPECT_EQ(result->refused, (QList<std::pair<int, QString>>{
                                   {2, "该编码已存在!"}, {4, "该编码已存在!"}, {5, "请先填写[名称]！"}}));
    EXPECT_EQ(units.rows.find({{"MC", "联"}}).text("JP"), "L");
    // The import fills the dataset and leaves the table alone. The save then stores four rows: the
    // three imported ones and 板, which was waiting before.
    EXPECT_EQ(run->value("select count(*) from BM_JLDW").toInt(), before);
    units.save();
    EXPECT_EQ(run->value("select count(*) from BM_JLDW").toInt(), before + 4);
}

TEST_P(CodeTables, PostsAreFoundAmongTheOthersOfAnEmployee) {
    CodeRows posts({.table = "BM_GW", .title = "岗位"});
    const Row post = posts.append();
    post.set("MC", "管岗");
    posts.save();
    // 管岗 is contained in 库管岗, which an employee holds. A plain search for the text would refuse to
    // delete a post that nobody has.
    EXPECT_EQ(refusalOf([&] { posts.remove(post); }), "") << "only a part of 库管岗";
    EXPECT_EQ(refusalOf([&] {
                  posts.remove(posts.rows.find({{"MC", "库管岗"}}));
              }),
              "该[岗位]在[员工]中已使用，不能删除！");
}

struct EmptyCategories : UiProgram {
    // A base class is built before the members of the class derived from it, so the table is
    // already empty when CodeWindow creates its form, and the first code is 01.
    EmptyCategories() { run.execute("delete from BM_YPLB"); }
};
// Holds the category window with two editable columns. Since the name is the last one, Enter
// behind it begins another row.
struct CodeWindow : EmptyCategories {
    CodeTableForm form{std::make_unique<CodeRows>(CodeTable{
                           .table = "BM_YPLB", .title = "药品类别", .roots = {{.caption = "药品类别"}}}),
                       {{.field = "BM", .editable = true}, {.field = "MC", .editable = true}},
                       "ZL_YPLB"};
    // Adds a row and types its name. The Enter leaves a further empty row behind as the current
    // one, which is why the tests press tbDelete before they save.
    void type(const char* name) {
        form.add();
        QTest::keyClicks(form.grid(), name);
        QTest::keyClick(form.grid(), Qt::Key_Return);
    }
    // The command is the object name of an action on the command bar.
    void press(const char* command) { form.commands()->findChild<QAction*>(command)->trigger(); }
};

TEST_F(CodeWindow, LeavingAPlaceSavesUnderIt) {
    show(form);
    type("West");
    EXPECT_EQ(form.rows().rows.current().text("BM"), "02") << "Enter in the last cell begins the next row";
    press("tbDelete");
    press("tbSave");
    EXPECT_EQ(boxes.takeLast(), "保存成功！");
    auto* tree = form.findChild<QTreeWidget*>();
    tree->setCurrentItem(tree->topLevelItem(0)->child(0));
    // Lets the form finish moving to the new place, so that the next row is entered below West and
    // not beside it.
    QCoreApplication::processEvents();
    type("Pills");
    press("tbDelete");
    // Leaving with an unsaved row asks first, and the box is answered so that the row is saved. It
    // must go under the place being left.
    tree->setCurrentItem(tree->topLevelItem(0));
    QCoreApplication::processEvents();
    EXPECT_EQ(boxes.takeLast(), "数据没有保存，现在保存吗？");
    // The joined text is 0101, then 01, then 1: the first code below West, with West as its
    // parent.
    EXPECT_EQ(run.value("select BM || FL || CC from BM_YPLB where MC = 'Pills'").toString(), "0101011");
    // Back at the root the grid shows West alone, as Pills belongs one level down.
    EXPECT_EQ(form.rows().rows.count(), 1);

    type("Other");
    form.close();
    EXPECT_EQ(boxes.takeLast(), "数据还没有保存，您确信要退出吗？");
}

TEST_F(CodeWindow, ANameThatIsThereIsAskedAboutBeforeBothHaveIt) {
    show(form);
    type("West");
    type("East");
    press("tbDelete");
    press("tbSave");
    // Set directly in the dataset, so the doubled name is first met by the save. The box is looked
    // for among the others, because it need not be the last one to appear.
    form.rows().rows.at(1).set("MC", "West");
    press("tbSave");
    EXPECT_TRUE(boxes.contains("名称[West]已经有了，保存后两条资料不能再区分，您要继续吗？"));
}

TEST_F(CodeWindow, TheTreeShowsWhatWasSavedOnTheWay) {
    show(form);
    // Fetched anew on each call, since saving may rebuild the tree and an item kept from before
    // could be gone.
    const auto root = [this] { return form.findChild<QTreeWidget*>()->topLevelItem(0); };
    const auto enter = [](QTreeWidgetItem* place) {
        place->treeWidget()->setCurrentItem(place);
        QCoreApplication::processEvents();
    };
    // Sets the name without keys, so no further row is begun and nothing has to be deleted before
    // saving.
    const auto add = [this](const char* name) {
        form.add();
        form.rows().rows.current().set("MC", name);
    };
    add("West");
    form.save();
    add("East");
    // East is still unsaved. Going to West saves it on the way, and the tree has to show it while
    // the form still arrives at 01.
    enter(root()->child(0));
    EXPECT_EQ(root()->childCount(), 2) << "or nothing could be entered below it";
    EXPECT_EQ(form.rows().parent().code, "01");
    enter(root());
    // Removes West without saving and then heads for its place. The deletion is saved on the way,
    // so the target is gone on arrival, and the form must not keep 01 as the parent of new rows.
    form.rows().remove(form.rows().rows.at(0));
    enter(root()->child(0));
    EXPECT_EQ(root()->childCount(), 1);
    EXPECT_NE(form.rows().parent().code, "01") << "nobody adds to what is deleted";
}

TEST_F(CodeWindow, ExitTakesItsTabAlong) {
    QMdiArea area;
    area.setViewMode(QMdiArea::TabbedView);
    auto* window = new CodeTableForm(std::make_unique<CodeRows>(CodeTable{.table = "BM_ZY", .title = "摘要"}),
                                     {{.field = "BM", .editable = true}}, "ZL_ZY");
    // QPointer turns null once the sub window is destroyed, which is how the last check can tell
    // that the tab is gone.
    const QPointer<QMdiSubWindow> tab = area.addSubWindow(window);
    tab->setAttribute(Qt::WA_DeleteOnClose);
    show(area);
    // An unsaved row, so that leaving has something to ask about.
    window->add();
    window->commands()->findChild<QAction*>("tbExit")->trigger();
    // Deletion on close waits for the event loop, which doesn't run here, so the waiting deletions
    // are carried out by hand.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_EQ(boxes, QStringList("数据还没有保存，您确信要退出吗？"));
    EXPECT_FALSE(tab);
}

// The registry outlives a single test, and more than one test needs it. The entry of ZL_GW serves
// as the sign that it has been filled.
void registerOnce() {
    if (!windowEntry("ZL_GW"))
        registerCodeWindows();
}

TEST_F(CodeWindow, APostIsRenamedByWhoMayGiveRights) {
    registerOnce();
    // This employee may open the posts and has no right to 权限设置, so adding a post succeeds but
    // giving it another name is refused.
    run.becomeEmployee("0001", "'ZL_GW'");
    const std::unique_ptr<QWidget> window(windowEntry("ZL_GW")->create(nullptr));
    // The registry hands out plain widgets; the cast holds because the window of ZL_GW is a
    // CodeTableForm.
    CodeRows& posts = static_cast<CodeTableForm&>(*window).rows();
    const Row post = posts.append();
    post.set("MC", "夜班岗");
    posts.save();
    post.set("MC", "处方审核岗");
    EXPECT_TRUE(refusalOf([&] { posts.save(); }).contains("权限设置"));
}

TEST_F(CodeWindow, EveryTableOpens) {
    registerOnce();
    for (const WindowEntry& entry : windowEntries()) {
        std::unique_ptr<QWidget> window(entry.create(nullptr));
        const auto* grid = window->findChild<DataGrid*>();
        // A column whose field is missing from its dataset is caught here, with the key of the
        // window and the field named in the failure.
        for (const GridColumn& column : grid->columns())
            EXPECT_TRUE(grid->dataset()->has(column.field))
                << entry.key.toStdString() << column.field.toStdString();
    }
}

} // namespace
