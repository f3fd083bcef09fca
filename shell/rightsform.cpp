#include "shell/rightsform.h"

#include "core/data/failure.h"
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "shell/menus.h"

#include <QHeaderView>
#include <QListWidget>
#include <QMenu>
#include <QPushButton>
#include <QTabWidget>
#include <QTimer>
#include <QTreeWidget>

namespace {

constexpr int keyRole = Qt::UserRole;

const QStringList actions = {"查看", "新增", "删除", "导出", "打印", "审核", "反审"};

QString titleOf(const DocumentKind& kind) {
    return kind.atTill.isEmpty() ? kind.title : kind.title + "(含" + kind.atTill + ")";
}

QString textOf(const QStringList& keys) {
    return keys.isEmpty() ? QString() : "'" + keys.join("','") + "'";
}

// Calls `visit` with each cell that holds a right.
void forEachRight(QTreeWidget* tree, const std::function<void(QTreeWidgetItem*, int column)>& visit) {
    for (QTreeWidgetItemIterator item(tree); *item; ++item)
        for (int column = 0; column < tree->columnCount(); ++column)
            if ((*item)->data(column, keyRole).isValid())
                visit(*item, column);
}

void setKeys(QTreeWidget* tree, QStringList& keys) {
    forEachRight(tree, [&](QTreeWidgetItem* item, int column) {
        const bool held = keys.removeAll(item->data(column, keyRole).toString()) > 0;
        item->setCheckState(column, held ? Qt::Checked : Qt::Unchecked);
    });
}

QStringList keys(QTreeWidget* tree) {
    QStringList keys;
    forEachRight(tree, [&](QTreeWidgetItem* item, int column) {
        if (item->checkState(column) == Qt::Checked)
            keys << item->data(column, keyRole).toString();
    });
    return keys;
}

void setKeys(QListWidget* list, QStringList& keys) {
    for (int i = 0; i < list->count(); ++i) {
        const bool held = keys.removeAll(list->item(i)->data(keyRole).toString()) > 0;
        list->item(i)->setCheckState(held ? Qt::Checked : Qt::Unchecked);
    }
}

QStringList keys(QListWidget* list) {
    QStringList keys;
    for (int i = 0; i < list->count(); ++i)
        if (list->item(i)->checkState() == Qt::Checked)
            keys << list->item(i)->data(keyRole).toString();
    return keys;
}

void addItem(QListWidget* list, const QString& key, const QString& text) {
    auto* item = new QListWidgetItem(text, list);
    item->setData(keyRole, key);
    item->setCheckState(Qt::Unchecked);
}

QTreeWidget* menuTree() {
    auto* tree = new QTreeWidget;
    tree->setHeaderHidden(true);
    QHash<QString, QTreeWidgetItem*> branches;
    const std::function<QTreeWidgetItem*(const QString&)> branchOf = [&](const QString& path) {
        QTreeWidgetItem*& branch = branches[path];
        if (!branch) {
            QTreeWidgetItem* above = path.contains('/') ? branchOf(path.section('/', 0, -2)) : nullptr;
            branch = above ? new QTreeWidgetItem(above) : new QTreeWidgetItem(tree);
            branch->setText(0, plainCaption(path.section('/', -1)));
            branch->setFlags(branch->flags() | Qt::ItemIsAutoTristate | Qt::ItemIsUserCheckable);
        }
        return branch;
    };
    QHash<QString, QTreeWidgetItem*> items; // by key
    for (const QString& top : topMenus() + QStringList("前台"))
        for (const WindowEntry& entry : windowEntries()) {
            const QString menu = entry.till ? QString("前台") : entry.menu;
            if (menu.section('/', 0, 0) != top)
                continue;
            QTreeWidgetItem*& item = items[entry.key];
            if (item) { // one right for several windows
                item->setText(0, item->text(0) + "、" + plainCaption(entry.caption));
                continue;
            }
            item = new QTreeWidgetItem(branchOf(menu));
            item->setText(0, plainCaption(entry.caption));
            item->setData(0, keyRole, entry.key);
            item->setCheckState(0, Qt::Unchecked);
        }
    tree->expandAll();
    return tree;
}

QTreeWidget* documentTree() {
    auto* tree = new QTreeWidget;
    tree->setHeaderLabels(QStringList("单据") + actions);
    tree->setRootIsDecorated(false);
    tree->setAlternatingRowColors(true);
    tree->setSelectionBehavior(QAbstractItemView::SelectItems); // the arrow keys reach every right
    const auto add = [tree](const QString& key, const QString& title) {
        auto* item = new QTreeWidgetItem(tree, {title});
        for (int action = 1; action <= actions.size(); ++action) {
            item->setData(action, keyRole, key + QString::number(action));
            item->setCheckState(action, Qt::Unchecked);
        }
    };
    for (const DocumentKind& kind : documentKinds())
        if (!(kind.traits & DocumentKind::FollowsWindow))
            add(kind.code, titleOf(kind));
    for (const auto& [key, title] : {std::pair("SYQYSPB", "首营企业审批表"),
                                     {"SYPZSPB", "首营品种审批表"},
                                     {"GHFZZSPB", "购货方资质审批表"}})
        add(key, title);
    tree->header()->setStretchLastSection(false);
    tree->header()->setSectionResizeMode(0, QHeaderView::Stretch);
    for (int action = 1; action <= actions.size(); ++action)
        tree->setColumnWidth(action, 48);
    return tree;
}

} // namespace

TFormSetupQX::TFormSetupQX(QWidget* parent, const QString& employee) : QDialog(parent) {
    setWindowTitle("权限设置");
    makePages();
    auto* right = new QVBoxLayout;
    right->addWidget(pages_);
    right->addLayout(makeCommands());
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(10, 10, 10, 10);
    layout->setSpacing(10);
    layout->addLayout(makeHolders());
    layout->addLayout(right, 1);
    resize(820, 560);
    listHolders("BM_YG", employee);
}

void TFormSetupQX::makePages() {
    menus_ = menuTree();
    menus_->setObjectName("menus");
    documents_ = documentTree();
    documents_->setObjectName("documents");
    departments_ = new QListWidget;
    departments_->setObjectName("departments");
    const Dataset departments =
        FormDM->MainConnection->select("select BM, MC, CC from BM_BM where QY_FLAG = 'T' order by BM");
    for (int i = 0; i < departments.count(); ++i) {
        const RowView row = departments.at(i);
        addItem(departments_, row.text("BM"), QString(4 * row.integer("CC"), ' ') + row.text("MC"));
    }
    others_ = new QListWidget;
    others_->setObjectName("others");
    const Dataset others = FormDM->MainConnection->select("select ZJF, MC from GG_QX order by XH");
    for (int i = 0; i < others.count(); ++i)
        addItem(others_, others.at(i).text("ZJF"), others.at(i).text("MC"));

    pages_ = new QTabWidget;
    pages_->addTab(menus_, "菜单");
    pages_->addTab(documents_, "单据");
    pages_->addTab(departments_, "部门");
    pages_->addTab(others_, "其它");
}

QPushButton* TFormSetupQX::makeButton(const QString& text, const std::function<void()>& run) {
    auto* button = new QPushButton(text);
    button->setAutoDefault(false);
    connect(button, &QPushButton::clicked, this, [this, run] { attempt(this, {}, run); });
    return button;
}

QLayout* TFormSetupQX::makeHolders() {
    holders_ = new QTreeWidget;
    holders_->setObjectName("holders");
    holders_->setHeaderHidden(true);
    holders_->setFixedWidth(200);
    connect(holders_, &QTreeWidget::currentItemChanged, this,
            [this](QTreeWidgetItem* item) { choose(item); });
    deleteGroup_ = makeButton("删除组(&D)", [this] { deleteGroup(); });
    auto* groups = new QHBoxLayout;
    groups->addWidget(makeButton("新增组(&N)…", [this] { addGroup(); }));
    groups->addWidget(deleteGroup_);
    auto* side = new QVBoxLayout;
    side->addWidget(holders_);
    side->addLayout(groups);
    return side;
}

QLayout* TFormSetupQX::makeCommands() {
    takeFromGroup_ = makeButton("取自权限组(&G)…", [this] { takeFromGroup(); });
    QPushButton* save = makeButton("保存(&S)", [this] {
        if (this->save())
            MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
    });
    save->setObjectName("btSave");
    auto* commands = new QHBoxLayout;
    commands->addWidget(makeButton("全选(&A)", [this] { tickAll(Qt::Checked); }));
    commands->addWidget(makeButton("全撤(&C)", [this] { tickAll(Qt::Unchecked); }));
    commands->addWidget(takeFromGroup_);
    commands->addStretch();
    commands->addWidget(save);
    commands->addWidget(makeButton("退出(&E)", [this] { reject(); }));
    return commands;
}

void TFormSetupQX::tickAll(Qt::CheckState state) {
    if (auto* tree = qobject_cast<QTreeWidget*>(pages_->currentWidget()))
        forEachRight(tree,
                     [state](QTreeWidgetItem* item, int column) { item->setCheckState(column, state); });
    else if (auto* list = qobject_cast<QListWidget*>(pages_->currentWidget()))
        for (int i = 0; i < list->count(); ++i)
            list->item(i)->setCheckState(state);
}

void TFormSetupQX::listHolders(const QString& table, const QString& code) {
    const QSignalBlocker blocker(holders_);
    holders_->clear();
    showHolder({});
    QTreeWidgetItem* chosen = nullptr;
    for (const auto& [caption, from, sql] :
         {std::tuple("员工", "BM_YG", "select BM, MC from BM_YG where QY_FLAG = 'T' order by BMBM, BM"),
          std::tuple("权限组", "GG_QXZ", "select BM, MC from GG_QXZ where QY_FLAG = 'T' order by BM")}) {
        auto* branch = new QTreeWidgetItem(holders_, {caption});
        branch->setFlags(Qt::ItemIsEnabled);
        const Dataset rows = FormDM->MainConnection->select(sql);
        for (int i = 0; i < rows.count(); ++i) {
            const QString bm = rows.at(i).text("BM");
            if (bm == AdministratorCode) // he may do everything
                continue;
            auto* item = new QTreeWidgetItem(branch, {rows.at(i).text("MC") + "  " + bm});
            item->setData(0, keyRole, QStringList{from, bm});
            if ((!chosen && code.isEmpty()) || (table == from && code == bm)) // never somebody else
                chosen = item;
        }
    }
    holders_->expandAll();
    holders_->setCurrentItem(chosen);
    choose(chosen);
}

void TFormSetupQX::choose(QTreeWidgetItem* holder) {
    const QStringList key = holder ? holder->data(0, keyRole).toStringList() : QStringList();
    if (key == shownHolder())
        return;
    // The list has moved on already, and marks the clicked one only after this.
    if (!mayLeave() || !attempt(this, {}, [&] { showHolder(key); }))
        QTimer::singleShot(0, this, &TFormSetupQX::markShownHolder);
}

QStringList TFormSetupQX::shownHolder() const {
    return {held_.table(), held_.code()};
}

void TFormSetupQX::markShownHolder() {
    QTreeWidgetItemIterator item(holders_);
    while (*item && (*item)->data(0, keyRole).toStringList() != shownHolder())
        ++item;
    holders_->clearSelection();
    holders_->setCurrentItem(*item);
}

// Reads before it changes anything: the pages must never show the rights of one under the name of another.
void TFormSetupQX::showHolder(const QStringList& key) {
    held_ = key.isEmpty() ? HeldRights() : HeldRights(key[0], key[1]);
    pages_->setEnabled(!key.isEmpty());
    deleteGroup_->setEnabled(held_.table() == "GG_QXZ");
    takeFromGroup_->setEnabled(held_.table() == "BM_YG");
    showRights(held_.texts());
    opened_ = rights();
}

void TFormSetupQX::showRights(const QStringList& texts) {
    given_.clear();
    const auto show = [&](auto* page, const QString& text) {
        QStringList keys = keysOf(text);
        setKeys(page, keys);
        keys.removeAll("-"); // stands for "none"
        given_ << textOf(keys);
    };
    show(menus_, texts[0]);
    show(documents_, texts[1]);
    show(departments_, texts[2]);
    show(others_, texts[3]);
}

QStringList TFormSetupQX::rights() const {
    const QStringList ticked[] = {keys(menus_), keys(documents_), keys(departments_), keys(others_)};
    QStringList texts;
    for (int i = 0; i < 4; ++i)
        texts << textOf(ticked[i] + keysOf(given_.value(i)));
    if (texts[0].isEmpty())
        texts[0] = "'-'"; // an empty text opens every menu
    return texts;
}

bool TFormSetupQX::save() {
    if (held_.table().isEmpty())
        return false;
    const QStringList texts = rights();
    bool isAgreed = false;
    const bool isDone = attempt(this, "保存失败！", [&] {
        const QString doubt = held_.doubtAbout(texts);
        isAgreed = doubt.isEmpty() || Confirm(this, doubt);
        if (isAgreed)
            held_.save(texts);
    });
    if (!isDone || !isAgreed)
        return false;
    opened_ = texts;
    return true;
}

bool TFormSetupQX::mayLeave() {
    return held_.table().isEmpty() || rights() == opened_ ||
           OfferSaving(this, "权限已修改，保存吗?", [this] { return save(); });
}

void TFormSetupQX::reject() {
    if (mayLeave())
        QDialog::reject();
}

void TFormSetupQX::addGroup() {
    if (!mayLeave())
        return;
    const auto name = InputValue(this, "新增权限组", "权限组名称：");
    if (!name || name->trimmed().isEmpty())
        return;
    attempt(this, "新增失败！", [&] { listHolders("GG_QXZ", addPermissionGroup(name->trimmed().left(50))); });
}

void TFormSetupQX::deleteGroup() {
    if (!Confirm(this, "您确信要删除该权限组吗？\n已取得这些权限的员工不受影响。"))
        return;
    attempt(this, "删除失败！", [&] {
        removePermissionGroup(held_.code());
        listHolders({}, {});
    });
}

void TFormSetupQX::takeFromGroup() {
    const Dataset groups =
        FormDM->MainConnection->select("select * from GG_QXZ where QY_FLAG = 'T' order by BM", {}, "GG_QXZ");
    QMenu menu;
    for (int i = 0; i < groups.count(); ++i)
        menu.addAction(groups.at(i).text("MC"))->setData(i);
    const QAction* chosen = menu.exec(takeFromGroup_->mapToGlobal(QPoint(0, takeFromGroup_->height())));
    if (!chosen)
        return;
    showRights(HeldRights("GG_QXZ", groups.at(chosen->data().toInt()).text("BM")).texts());
}
