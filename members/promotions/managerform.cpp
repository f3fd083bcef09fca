/*
 * A window that puts drugs into a department's gift scheme and takes them out again. Its two tabs
 * show the same kind of list from opposite sides: the drugs in the chosen scheme, and those not
 * yet in it. The tab, the department and the scheme decide in read() what is listed and in move()
 * what is written. Another department reads its schemes anew, while another scheme or tab only
 * reloads the drugs. Moves are written at once, so there is no save command.
 */
#include "core/rules/context.h"
#include "core/ui/choicebox.h"
#include "core/ui/messages.h"
#include "core/ui/searchrow.h"
#include "members/prices/druglistform.h"
#include "members/prices/pricelist.h"
#include "members/promotions/promotionforms.h"
#include "members/promotions/schemes.h"

#include <QAction>
#include <QLabel>
#include <QTabBar>

namespace {

class TFormZpcxManager : public DrugListForm {
public:
    explicit TFormZpcxManager(QWidget* parent)
        : DrugListForm("FormZpcxManager", "赠品促销管理", "过滤(F1)：", parent) {
        // Kept in a member because read() changes its text with the tab. It must exist before
        // loadSchemes() at the end of the constructor leads to the first read.
        moveAll_ = commands->add("btAddOrMoveAll", "go-jump", "全部移出[&Y]", [this] { moveAll(); });
        addCommand("btModify", "document-edit", "编辑赠品促销方案[&B]", {}, [this] {
            editSchemes(this);
            // The scheme chosen before is asked for again, and stays chosen if it still exists and
            // is enabled after the editing.
            loadSchemes(schemes_->value());
        });
        addCommand("btAll", "configure", "编辑全场打折方案[&Q]", {}, [this] { editStoreDiscount(this); });
        addExit();
        schemes_->setObjectName("ComboBox_ZPCX");
        schemes_->setMinimumWidth(300);
        // The order is fixed, since isAdding() goes by index 1. The tabs are added before
        // currentChanged is connected, because the first one added already emits that signal and
        // would start a load too early.
        tabs_->addTab("&1.当前方案适用药品");
        tabs_->addTab("&2.待添加药品");
        tabs_->setExpanding(false);
        arrange({rowOf({new QLabel("部门："), departments, nullptr}),
                 rowOf({new QLabel("方案："), schemes_, nullptr})},
                nullptr, tabs_);
        // Reading the schemes is a query that may fail outside load(), which catches only its own
        // failures, so it gets its own attempt here.
        connect(departments, &ChoiceBox::valueChanged, this,
                [this] { attempt(this, {}, [this] { loadSchemes({}); }); });
        connect(schemes_, &ChoiceBox::valueChanged, this, [this] { load(); });
        connect(tabs_, &QTabBar::currentChanged, this, [this] { load(); });
        // move() has already written the change, so the row only has to leave the list. That
        // spares a reload and keeps the other rows in place.
        grid->activated = [this](Row drug, const QString&) {
            if (!move("本品", {drug.text("BM")}))
                return;
            drugs.remove(drug);
        };
        focusByKey(Qt::Key_F1, search);
        loadSchemes({});
    }

protected:
    Dataset read(const Condition& chosen) override {
        moveAll_->setText(isAdding() ? "全部添加[&T]" : "全部移出[&Y]");
        // The shortcut follows the letter in the new text: [&T] gives Alt+T and [&Y] gives Alt+Y.
        moveAll_->setShortcut(QKeySequence::mnemonic(moveAll_->text()));
        grid->setToolTip(isAdding() ? "双击=>将本品添加到当前方案" : "双击=>将本品移出当前方案");
        search->setAutoFillBackground(isAdding());
        search->setBackgroundRole(QPalette::ToolTipBase);
        // Without a scheme there is nothing to list. load() has closed drugs just before, so what
        // goes back is empty.
        if (schemes_->value().isEmpty())
            return drugs;
        // One test serves both tabs: with "not " in front it finds the drugs outside the scheme.
        // The two question marks take the department and the scheme in this order.
        Condition where = chosen;
        where += {QString(isAdding() ? "not " : "") +
                      "exists (select 1 from YP_ZPCX where BMBM = ? and YPBM = BM_YP.BM and ZPCX = ?)",
                  {department(), schemes_->value()}};
        // No department is passed, so the prices shown are those of the drugs' records.
        return listedDrugs(where);
    }

private:
    bool isAdding() const { return tabs_->currentIndex() == 1; }
    // Used for reading the schemes, listing the drugs and writing the moves alike, so that they
    // all mean the same department.
    QString department() const { return schemeDepartment(departments->value()); }

    void loadSchemes(const QString& chosen) {
        const Dataset schemes = FormDM->MainConnection->select(
            "select BM, MC from BM_ZPCX where BMBM = ? and QY_FLAG = 'T' order by BM", {department()},
            "BM_ZPCX");
        schemes_->setChoices(choicesOf(schemes));
        // A scheme that is no longer among the enabled ones of this department gives an empty
        // choice, and the list then stays empty.
        schemes_->setValue(schemes.find({{"BM", chosen}}) ? chosen : QString());
        load();
    }

    // True only after the move has been written. With no codes it returns false without a
    // question, and likewise when the user declines, so callers leave their list alone.
    bool move(const QString& what, const QStringList& codes) {
        if (codes.isEmpty() ||
            !Confirm(this, "您确信要将" + what + (isAdding() ? "添加到" : "移出") + "当前方案吗?"))
            return false;
        // Adding needs the scheme as its target; removing goes by department and drugs alone.
        isAdding() ? addToScheme(department(), schemes_->value(), codes)
                   : removeFromSchemes(department(), codes);
        return true;
    }

    // Collects the rows the search leaves visible, so a search limits what is moved.
    void moveAll() {
        QStringList codes;
        for (int i = 0; i < drugs.count(); ++i)
            codes << drugs.at(i).text("BM");
        if (move("全部商品", codes))
            load(); // those that were filtered out stay
    }

    ChoiceBox* schemes_ = new ChoiceBox;
    QTabBar* tabs_ = new QTabBar;
    QAction* moveAll_;
};

} // namespace

QWidget* promotionManager(QWidget* parent) {
    return new TFormZpcxManager(parent);
}
