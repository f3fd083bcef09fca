/*
 * Builds the windows for entering opening figures: drug stock, balances of trading partners, and
 * balances of ledger accounts. Each pairs a document with a layout describing its columns, boxes
 * and sums, and hands both to a shared template that adds a drop-down of document numbers to a
 * form base class. Clicks and cell buttons become calls on the document, which holds the rules,
 * and the form then shows the outcome. The constructors add their own widgets and commands first
 * and call refresh() after that. Code elsewhere reaches the windows through the three factory
 * functions at the end.
 */
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "reportframe/placetree.h"
#include "stock/opening/opening.h"
#include "stock/storehouseform.h"

#include <QBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>

namespace {

// Opening documents are few: the number box lists them all, and nothing browses or prints them.
template <class Form> class OpeningForm : public Form {
protected:
    template <class Kind>
    OpeningForm(std::unique_ptr<Kind> document, const DocumentLayout& layout, QWidget* parent)
        : Form(std::move(document), layout, parent) {
        QAction* list =
            this->numberBox()->addAction(QIcon::fromTheme("go-down"), QLineEdit::TrailingPosition);
        // With the widget context Alt+Down opens the list only while the number box has the focus,
        // so the grid and the other boxes keep the key for themselves.
        list->setShortcut(QKeySequence("Alt+Down"));
        list->setShortcutContext(Qt::WidgetShortcut);
        QObject::connect(list, &QAction::triggered, this,
                         [this] { this->perform({}, [this] { offerNumbers(); }); });
    }

    // Relies on numbers() being sorted by date, so that the last entry is the newest. Without
    // documents, or without the right to see them, it does nothing and the window keeps what it
    // shows. It is for the constructors of derived forms, after refresh().
    void showLatest() {
        if (const QStringList all = numbers();
            !all.isEmpty() && this->document().rightRefusal("See").isEmpty())
            this->showDocument(all.last());
    }
    // These three numbers are swallowed without a message; any other command goes on to the base
    // form.
    void runCommand(int command) override {
        if (command != 421 && command != 701 && command != 702)
            Form::runCommand(command);
    }

private:
    // Asks the database each time, so the list includes what others have saved meanwhile. The
    // table name is joined into the text because SQL can't bind it as a parameter. ID breaks ties
    // between documents of the same date.
    QStringList numbers() {
        const Dataset found = FormDM->MainConnection->select(
            "select ID from " + this->document().header.table() + " order by RQ, ID");
        QStringList all;
        for (int i = 0; i < found.count(); ++i)
            all << found.at(i).text("ID");
        return all;
    }
    void offerNumbers() {
        QMenu menu;
        for (const QString& number : numbers())
            menu.addAction(number)->setData(number);
        // exec() waits for the choice and returns null if the menu is dismissed. Only after a
        // choice does mayDropDocument() decide about the document on show, so merely looking at
        // the list costs nothing.
        const QAction* chosen =
            menu.exec(this->numberBox()->mapToGlobal(this->numberBox()->rect().bottomLeft()));
        if (chosen && this->mayDropDocument())
            this->showDocument(chosen->data().toString());
    }
};

// The common start of the three layouts. Callers add to it by position: header row 0 holds the
// date at 0 and the remark at 1.
DocumentLayout openingLayout(const QString& name, const QString& caption, const QString& firstCell) {
    DocumentLayout layout{.name = name, .caption = caption};
    layout.header = {{{.field = "RQ", .caption = "日期："}, remarkBox(1)}};
    layout.footer = {authorBoxes()};
    layout.firstCell = firstCell;
    layout.prints = false;
    return layout;
}

// --- stock

DocumentLayout stockLayout() {
    DocumentLayout layout = openingLayout("TFormQC_KCD", "期初药品库存单", "YPBM");
    // Index 1 puts the department between the date and the remark that openingLayout() placed
    // there.
    layout.header[0].insert(1, departmentBox("部门：", "BMBM", {.withSections = false}));
    layout.columns << GridColumn{.field = "XH"} << pickedColumn("YPBM")
                   << shownColumns({"YPTM", "YPMC", "YPGG", "JXMC", "CDMC", "SCCJ", "PZWH"})
                   << typedColumn("SCPH") << typedColumn("SCRQ") << typedColumn("YXQZ")
                   << GridColumn{.field = "JLDW"} << pickedColumn("SL");
    for (const char* field : {"DJ", "JE", "JS", "SS", "JCSL", "JRSL"})
        layout.columns << typedColumn(field);
    layout.columns << pickedColumn("CKBM") << GridColumn{.field = "CKMC"} << typedColumn("HWBH");
    layout.sums = {"SL", "JS", "SS", "JE", "JCSL", "JRSL"};
    return layout;
}

class OpeningStockForm : public OpeningForm<GoodsForm> {
public:
    // Unlike the other two forms it doesn't go to the latest document, but starts with the one it
    // was made with.
    explicit OpeningStockForm(QWidget* parent)
        : OpeningForm(std::make_unique<OpeningStock>(), stockLayout(), parent) {
        commands()->add("tbImport", "document-import", "导入[&I]",
                        [this] { importLines("SCPH SCRQ YXQZ SL JS SS DJ JE JCSL JRSL CKBM HWBH"); });
        // Has to be called here: while a base constructor runs, a virtual call doesn't reach the
        // override in this class.
        refresh();
    }

protected:
    // The storehouse columns are hidden only while the document is unaudited and its places()
    // report a storehouse. Both can change with the document shown, so the choice is made again at
    // each refresh.
    void refresh() override {
        OpeningForm::refresh();
        const bool shown = document().isAudited() || !document().places().hasStorehouse();
        for (const char* field : {"CKBM", "CKMC"})
            grid()->changeColumn(field, [shown](GridColumn& column) { column.visible = shown; });
    }
    // The quantity button opens the entry of supervision codes, and only for lines flagged JG; on
    // other lines it does nothing. Buttons of other fields are left to GoodsForm.
    void lineButton(const Row& line, const QString& field) override {
        if (field != "SL")
            return GoodsForm::lineButton(line, field);
        if (!line.flag("JG"))
            return;
        // Entering codes may change the quantity, and cellChanged() would then work out the amount
        // anew. With 10 pieces at 2.00 and an amount typed as 19.99, an unchanged quantity keeps
        // 19.99, while a change to 12 gives 24.00.
        const double before = line.number("SL");
        InputSupervisionCodesIn(this, "QCKCD", "PurchaseWareHouseIn", document().head(), line,
                                document().codes);
        if (line.number("SL") != before) // else its amount stays as it was entered
            document().cellChanged(line, field);
    }
};

// --- partners

DocumentLayout partnersLayout() {
    DocumentLayout layout = openingLayout("TFormQC_WLD", "期初往来余额单", "DWBM");
    // EJS can't be typed: the document's cellChanged() works it out for member kinds and clears it
    // when the kind changes. The choices for KXLX come from the same table that steers the
    // booking, so a kind can't be offered that booking doesn't know.
    layout.columns = {
        {.field = "XH"},
        {.field = "DWBM", .caption = "往来单位|编码", .editable = true, .button = CellButton::WhenCurrent},
        {.field = "DWMC", .caption = "往来单位|名称"},
        {.field = "KXLX",
         .editable = true,
         .kind = CellKind::Pick,
         .choices = choicesOf(OpeningPartnerBalances::kinds())},
        {.field = "YJS", .caption = "应结算金额", .editable = true},
        {.field = "EJS", .caption = "已结算金额"},
        {.field = "WJS", .caption = "未结算金额", .editable = true},
        typedColumn("JSQZ"),
        pickedColumn("BMBM"),
        {.field = "BMMC", .caption = "部门名称"},
        pickedColumn("JBRMC"),
        typedColumn("BZ")};
    layout.sums = {"WJS"};
    layout.countField = "DWMC";
    layout.keys.insert(401, {"DWBM", KeyTarget::CellPicker});
    layout.savesBeforeRight = true;
    return layout;
}

class OpeningPartnersForm : public OpeningForm<DocumentForm> {
public:
    explicit OpeningPartnersForm(QWidget* parent)
        : OpeningForm(std::make_unique<OpeningPartnerBalances>(), partnersLayout(), parent) {
        // The three amount columns change their meaning with the kind of line, and the captions
        // can't show that. The text has to agree with the counters listed for the member kinds in
        // balanceKinds.
        placeBelowLines(new QLabel("当[款项类型]为[累计消费]时,[应结算金额]、[已结算金额]及[结算期至]"
                                   "没有意义,[未结算金额]表示[累计消费]。\n"
                                   "当[款项类型]为[会员充值]时,[应结算金额]表示[累计充值]、[已结算金额]表示["
                                   "累计消费],[未结算金额]表示[当前余额],[结算期至]没有意义。\n"
                                   "当[款项类型]为[会员积分]时,[应结算金额]表示[累计积分]、[已结算金额]表示["
                                   "兑现积分],[未结算金额]表示[剩余积分],[结算期至]没有意义。"));
        // showLatest() may do nothing, so the form is drawn for the new document first.
        refresh();
        showLatest();
    }

protected:
    // Partner and department go through the document, because other fields follow from them:
    // names, kind, dates. The handler's name is set directly, as cellChanged() derives nothing
    // from it. The partner was picked from a list, hence the exact search by code.
    void lineButton(const Row& line, const QString& field) override {
        auto& balances = static_cast<OpeningPartnerBalances&>(document());
        if (field == "DWBM") {
            if (const auto partner = ChoosePartner(this, "GHS,KH"))
                balances.enterPartner(line, partner->code, true, asker());
        } else if (field == "BMBM") {
            if (const auto department = ChooseDepartment(this))
                balances.enter(line, field, department->code, asker());
        } else {
            // The staff offered are those of the line's department, so it has to be filled first;
            // requireDepartment() throws if it isn't.
            balances.requireDepartment(line);
            if (const auto handler = ChooseEmployee(this, "员工", {}, line.text("BMBM")))
                line.set(field, handler->name);
        }
    }
};

// --- accounts

DocumentLayout accountsLayout() {
    DocumentLayout layout = openingLayout("TFormQC_KMD", "期初会计科目余额单", "NC_JF");
    layout.columns = shownColumns({"KMBM", "KMMC", "FX"});
    for (const char* field : {"NC_JF", "NC_DF", "LJ_JF", "LJ_DF"})
        layout.columns << typedColumn(field);
    layout.columns << shownColumns({"YE_JF", "YE_DF"});
    for (GridColumn& column : layout.columns)
        if (column.field != "FX")
            column.width = column.field == "KMMC" ? 240 : 115;
    layout.countField = "KMMC";
    layout.savesBeforeRight = true;
    return layout;
}

// The lines are the accounts themselves, reached through the tree at the right. Whatever moves to
// another line must end in showCurrentLine(), which sets the typing column, the pull button and
// the totals.
class OpeningAccountsForm : public OpeningForm<DocumentForm> {
public:
    explicit OpeningAccountsForm(QWidget* parent)
        : OpeningForm(std::make_unique<OpeningAccountBalances>(), accountsLayout(), parent) {
        // Tells on demand whether the figures balance; showCurrentLine() displays the same
        // difference all along, without a message.
        addLineTool("试算平衡(&P)", "ButtonTest", [this] {
            if (!canEdit())
                return;
            if (accounts().trialBalance().difference != 0)
                throw Failure("期初会计科目余额不平,请认真核对！");
            MsgBox(this, "恭喜您，期初会计科目余额平衡！", "提示：", QMessageBox::Information);
        });
        // The caption here is provisional, as showCurrentLine() words it for the account. That
        // method uses pull_ without a null check, so the button is made before the tree, whose
        // selection can call it.
        pull_ = addLineTool("提取数据(&T)", "btGetData",
                            [this] { accounts().pull(accounts().lines.current().text("KMMC")); });
        placeBesideLines(buildTree(), Qt::RightEdge, 200);
        placeBelowLines(totals_);
        refresh();
        showLatest();
    }

protected:
    void showCurrentLine() override {
        const RowView line = accounts().lines.current();
        const QString name = line ? line.text("KMMC") : QString();
        // Accounts with a credit balance (贷) are typed into NC_DF, all others into NC_JF, which is
        // also the choice when there is no current line.
        grid()->typedInto = line && line.text("FX") == "贷" ? "NC_DF" : "NC_JF";
        pull_->setVisible(canEdit() && OpeningAccountBalances::canPull(name));
        pull_->setText(QString("从[%1]中提取期初[%2]")
                           .arg(name == "库存商品" ? "期初商品库存单" : "期初往来余额单", name));
        const auto trial = accounts().trialBalance();
        totals_->setText(QString("资产合计：%1　　负债合计：%2　　权益合计：%3　　资产－负债－权益：%4")
                             .arg(FormatNumber(2, trial.assets), FormatNumber(2, trial.liabilities),
                                  FormatNumber(2, trial.equity), FormatNumber(2, trial.difference)));
    }

private:
    OpeningAccountBalances& accounts() { return static_cast<OpeningAccountBalances&>(document()); }

    QWidget* buildTree() {
        // An empty parent asks for the root, a single made-up row '*'. Any other parent is matched
        // against FL to find the accounts beneath it.
        auto* tree = new PlaceTree([](const QString& above) {
            if (above.isEmpty())
                return FormDM->MainConnection->select("select '*' as BM, '会计科目快速定位' as MC");
            // The sort column must be written BM_KM.BM: a bare BM would mean the output column of
            // that name, which here holds ID.
            return FormDM->MainConnection->select(
                "select ID as BM, BM || '.' || replace(replace(MC, '<<', ''), "
                "'>>', '') as MC from BM_KM where FL = ? order by BM_KM.BM",
                {above});
        });
        tree->setObjectName("tv_km");
        // The selection can change before a document is open, and then there is no line to go to.
        // A place for which lineOf() finds no line leaves the current line as it is.
        connect(tree, &QTreeWidget::currentItemChanged, this, [this, tree] {
            if (!accounts().isOpen())
                return;
            perform({}, [&] {
                if (const Row line = accounts().lineOf(tree->place()))
                    accounts().lines.setCurrent(line);
            });
            showCurrentLine();
        });
        // Only a click on an account without children moves the focus to the grid, so one can
        // still walk through the tree with the arrow keys.
        connect(tree, &QTreeWidget::itemClicked, this, [this](const QTreeWidgetItem* item) {
            if (canEdit() && item->childCount() == 0) // its amounts are typed next
                grid()->setFocus();
        });
        return tree;
    }

    QPushButton* pull_ = nullptr;
    // Made by this initializer, before the constructor's body runs, so placeBelowLines() already
    // finds it there.
    QLabel* totals_ = new QLabel(this);
};

} // namespace

// The parent given owns the form, as usual in Qt; without a parent the caller has to delete it.
QWidget* openingStockForm(QWidget* parent) {
    return new OpeningStockForm(parent);
}
QWidget* openingPartnersForm(QWidget* parent) {
    return new OpeningPartnersForm(parent);
}
QWidget* openingAccountsForm(QWidget* parent) {
    return new OpeningAccountsForm(parent);
}
