/*
 * Lets the user text many partners at once: a tree of groups, a search row and extra conditions
 * decide which rows the grid shows, and ticked or typed numbers are gathered in a list that goes
 * out with one text through SmsGateway. A change of group, search, page or applied conditions ends
 * in load(), which builds the whole query anew. Ticks belong to the loaded rows alone, so they
 * count only after addMarked() has copied their numbers. send() drops from the list what the
 * gateway accepts, so the list shows who is still waiting.
 */
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/amountbox.h"
#include "core/ui/dialogs.h"
#include "core/ui/memobox.h"
#include "core/ui/messages.h"
#include "core/ui/newday.h"
#include "core/ui/searchrow.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/search.h"
#include "masterdata/pickers/grouptree.h"
#include "masterdata/records/recordwindows.h"
#include "members/cards/cardlist.h"
#include "members/conditionrows.h"
#include "members/list/members.h"
#include "members/listform.h"
#include "members/messages/gateway.h"
#include "members/messages/messageforms.h"
#include "members/messages/notices.h"
#include "members/messages/phrases.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QDateTimeEdit>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QPlainTextEdit>
#include <QShortcut>

namespace {

// A group's key is its kind and its code: "3.301", or "3.*" for the whole kind.
const QStringList kindNames = {"",         "供货商",   "经销商",       "VIP会员",
                               "普通客户", "会员级别", "会员生日提醒", "会员卡到期提醒"};
// These are positions in kindNames, and their order counts: kinds below byLevel are partner types
// themselves, and those from byBirthday on depend on the date.
constexpr int suppliers = 1, byLevel = 5, byBirthday = 6, byExpiredCard = 7;

// The subgroups of one kind, with keys that still lack the kind's prefix. Levels come from their
// code list; birthdays and expired cards get the same places as members of type 3.
QList<RecordGroup> placesOf(int kind, int partnerType) {
    if (kind != byLevel)
        return groupsOf("BM_DWLB", "LB", QString("LX = %1 and QY_FLAG = 'T'").arg(partnerType));
    QList<RecordGroup> places;
    for (const Choice& level : choicesOf(LoadCodeList("BM_HYJB")))
        places.append({level.value, "*", level.text, {"HYJB = ?", {level.value}}});
    return places;
}

// Each kind yields a group for all of it, followed by its places. A level with the value 2 leaves
// here with the key "5.2" under "5.*", and with the kind's own condition added to its own.
QList<RecordGroup> recipientGroups() {
    QList<RecordGroup> groups;
    for (int kind = suppliers; kind <= byExpiredCard; ++kind) {
        const QString prefix = QString::number(kind) + ".";
        // Kinds 1 to 4 equal their DWLX; 5, 6 and 7 are other views of members, so they query type
        // 3.
        const int type = kind < byLevel ? kind : 3;
        RecordGroup all{
            .key = prefix + "*", .caption = kindNames[kind], .rows = {"DWLX = ? and QY_FLAG = 'T'", {type}}};
        if (kind == byBirthday)
            all.caption += QString("(提前%1天)").arg(birthdayLookAhead());
        groups << all;
        for (RecordGroup place : placesOf(kind, type)) {
            place.key.prepend(prefix);
            place.above.prepend(prefix);
            place.rows += all.rows;
            groups << place;
        }
    }
    return groups;
}

// Of the groups that are others every day.
Condition ofToday(int kind, int birthdaysAhead) {
    // Taken when rows are loaded and not when the tree is built, so a window left open overnight
    // asks for the new day. With 3 days ahead on 10 May, birthdayCondition gets 13 May.
    const QDate& today = FormDM->BusinessDate;
    if (kind == byBirthday)
        return birthdayCondition(today.addDays(birthdaysAhead));
    return kind == byExpiredCard ? Condition{"C.YXQZ < ?", {today}} : Condition();
}

// Turns one row of the conditions into SQL: field and comparison become part of the statement, the
// value is bound. DJRQ with >= gives "DJRQ>=?"; a date that can't be read gives an empty
// condition, which doesn't narrow the list.
Condition summaryTest(const QString& field, const QString& comparison, const QString& value) {
    // Matched through sales: the partner needs a line with this name in a sale whose SH is 'T'.
    // The comparison plays no part.
    if (field == "YPMC")
        return {"BM in (select Z.DWBM from XSD_ZB Z join XSD_MX M on M.ID = Z.ID where Z.SH = 'T' and M.YPMC "
                "like ? escape '!')",
                {containing(value)}};
    if (!field.endsWith("RQ"))
        return ConditionRows::numberTest(field, comparison, value);
    const QDate day = readDate(value);
    return day.isValid() ? Condition{field + comparison + "?", {day}} : Condition();
}

QList<GridColumn> recipientColumns(bool cards) {
    const QList<GridColumn> person = {{"BM", cards ? "会员编码" : "编码", 75},
                                      {"MC", cards ? "会员名称" : "名称", 130},
                                      {"XB"},
                                      {"SR"},
                                      {"DZ", "地址", 130},
                                      {"DH", "电话", 105},
                                      {"SJ", "手机", 105}};
    const QList<GridColumn> card = {{"CARD", "卡号", 100}, {"FKRQ", "发卡日期"}, {"YXQZ", "有效期至"}},
                            totals = {{"LJXF"}, {"LJJF"}, {"DXJF"}, {"SYJF"}},
                            rest = {{"JWBS", "既往病史", 110}, {"DJRQ"}, {"ZJXFRQ"}};
    return QList<GridColumn>{markColumn()} + (cards ? card + person : person + totals) + rest;
}

class TFormSendSMS : public ListForm {
public:
    explicit TFormSendSMS(QWidget* parent) : ListForm("FormSendSMS", "短信群发", parent) {
        addAccountCommands();
        tree_->setRootIndex(tree_->model()->index(0, 0)); // the kinds have nothing in common
        // Opened before the signal is connected, so this choice doesn't load by itself; load(1)
        // below does it once, when the panels exist.
        tree_->openGroup("1.*");
        auto* halves = new QHBoxLayout;
        halves->addWidget(besideTree(tree_, listPanel()), 1);
        halves->addWidget(messagePanel());
        column->addLayout(halves, 1);
        connect(tree_, &QTreeWidget::currentItemChanged, this,
                [this] { attempt(this, {}, [this] { load(1); }); });
        search_->setFocus();
        load(1);
        countRecipients();
        // Only the birthday and expiry groups depend on the date. Other lists are left alone, as
        // load() would lose the ticks and the page.
        onNewDay(this, [this] {
            if (groupKind() >= byBirthday)
                load(1);
        });
    }

protected:
    bool hasUnsavedChanges() const override {
        return recipients_->count() > 0 || text_->document()->isModified();
    }

private:
    void addAccountCommands() {
        addCommand("btSetupAccount", "configure", "帐户设置[&Z]", {}, [this] { ShowSMSSettings(this); });
        addCommand("btAlreadySend", "mail-send", "已发短信[&A]", {}, [this] { ask(&SmsGateway::sentCount); });
        addCommand("btSurplusSMS", "view-statistics", "短信余量[&C]", {},
                   [this] { ask(&SmsGateway::balance); });
        addCommand("btPassword", "dialog-password", "修改密码[&M]", {}, [this] {
            if (!SmsGateway().hasAccount())
                return;
            if (const auto password = InputValue(this, "修改密码", "新密码：", {}, InputMode::Masked))
                ask([&](const SmsGateway& gateway) { return gateway.changePassword(*password); });
        });
        addExit();
    }

    void ask(const std::function<QString(const SmsGateway&)>& question) {
        useGateway(this, [&](const SmsGateway& gateway) {
            if (const QString answer = question(gateway); !answer.isEmpty())
                inform(this, answer);
        });
    }

    QWidget* listPanel() {
        auto* conditions = new ConditionRows({{"LJXF", "累计消费"},
                                              {"LJJF", "累计积分"},
                                              {"SYJF", "剩余积分"},
                                              {"DJRQ", "登记日期"},
                                              {"ZJXFRQ", "最近一次消费日期"},
                                              {"YPMC", "曾经购买过的药品"}},
                                             "LJXF", summaryTest);
        conditions->fieldChanged = [this] {
            search_->setText({});
            attempt(this, {}, [this] { load(1); });
        };
        search_->newFieldEmptiesText = true;
        search_->list = grid;
        search_->waitsForEnter = [] { return false; };
        search_->changed = [this] { load(1); };
        pager_->turned = [this](int page) { load(page); };
        new QShortcut(
            Qt::Key_F1, this, this, [this] { search_->setFocus(Qt::ShortcutFocusReason); },
            Qt::WidgetWithChildrenShortcut);
        // Conditions take effect here, not while they are being filled in. summary_ then holds for
        // later loads, whatever the group or page, until the button is pressed again.
        QWidget* sum = namedButton("BitBtn1", "汇总", [this, conditions] {
            summary_ = conditions->condition();
            load(1);
        });
        QWidget* beside =
            columnOf({rowOf({sum, nullptr}), search_,
                      rowOf({markButtons(rows_),
                             namedButton("btADD", "添加电话到[接收短信号码列表]中", [this] { addMarked(); }),
                             nullptr})},
                     nullptr);
        return columnOf({rowOf({conditions, beside, nullptr}), title_, grid, pager_}, grid);
    }

    QWidget* messagePanel() {
        auto* number = new WholeBox;
        connect(number, &QLineEdit::returnPressed, this, [this, number] {
            addTyped(number->text().trimmed());
            focusWhole(number);
        });
        recipients_->setObjectName("tv2");
        text_->setObjectName("Memo1");
        text_->setContextMenuPolicy(Qt::ActionsContextMenu);
        for (const auto& [caption, part] : {std::pair("插入公司名称", &Sender::name),
                                            {"插入公司地址", &Sender::address},
                                            {"插入公司电话", &Sender::phone}})
            connect(text_->addAction(caption), &QAction::triggered, this,
                    [this, which = part] { text_->insertPlainText(Sender().*which); });
        // More than display: send() passes the box's text on as the gateway's sendtime, so another
        // format here changes the request.
        time_->setDisplayFormat("yyyy-MM-dd HH:mm:ss");
        QWidget* panel = columnOf(
            {count_, recipients_, number,
             rowOf({namedButton("tbADD", "添加", [this, number] { addTyped(number->text().trimmed()); }),
                    namedButton("tbDelete", "删除",
                                [this] {
                                    // Deleting an item takes it out of the list; with nothing
                                    // selected the pointer is null and nothing happens.
                                    delete recipients_->currentItem();
                                    countRecipients();
                                }),
                    namedButton("tbClear", "清空",
                                [this] {
                                    recipients_->clear();
                                    countRecipients();
                                })}),
             new QLabel("发送内容"), text_,
             rowOf({namedButton("btChoice", "选择短语", [this] { takePhrase(); }),
                    namedButton("btSave", "保存短语", [this] { keepText(); })}),
             rowOf({namedButton("btClear", "清空内容", [this] { text_->clear(); }),
                    namedButton("btCheck", "内容检查",
                                [this] {
                                    if (!text().isEmpty())
                                        inform(this, lengthReport(text()));
                                })}),
             rowOf({later_, time_}), namedButton("btSend", "发送短信[&S]", [this] { send(); })},
            recipients_);
        panel->setFixedWidth(254);
        return panel;
    }

    // "3.301" gives 3. A key without a number gives 0, for which kindNames holds an empty name.
    int groupKind() const { return tree_->group().section('.', 0, 0).toInt(); }

    void load(int page) {
        const int kind = groupKind();
        const bool cards = kind == byExpiredCard;
        const auto searched = cards ? PartnerSearchKind::Cards : PartnerSearchKind::Members;
        // showsCards_ starts empty, which differs from both true and false, so the first load sets
        // up fields and columns too. Later only a move between cards and partners does.
        const bool isOtherList = std::exchange(showsCards_, cards) != cards;
        // Has to come before field() and text() are read below, or the query could use a field of
        // the other list.
        if (isOtherList)
            search_->setFields(PartnerSearchFields(searched));
        Condition where = tree_->condition();
        // Without the right the query still runs but finds nothing, so numbers can still be typed
        // by hand.
        if (!hasOtherRight(kind == suppliers ? "SEE_GHS" : "HY_SEE"))
            where += {"1 = 0"};
        where += ofToday(kind, birthdaysAhead_);
        where += summary_;
        where += PartnerSearchCondition(search_->field(), search_->text(), {}, searched);
        // Kept apart from rows_ at first: if the query fails, rows_ still holds what it had.
        Dataset found = pager_->OpenPagedQuery(
            cards ? cardQuery(where) : PagedQuery{.table = "BM_WLDW", .where = where}, page);
        markAll(found, false);
        // The columns go before the rows change and come back after, so the grid doesn't look for
        // a card's fields in partner rows.
        if (isOtherList)
            grid->setColumns({});
        rows_ = found;
        if (isOtherList) {
            grid->setDataset(&rows_);
            grid->setColumns(recipientColumns(cards));
        }
        // The total appears only when the page size is 0; otherwise rows_ is merely one page and
        // its count would mislead.
        title_->setText("<< 当前目录：" + kindNames[kind] + " -> " +
                        (tree_->group().endsWith('*') ? "全部" : tree_->currentItem()->text(0)) +
                        (pager_->pageSize() == 0 ? QString("(共%1条记录)").arg(rows_.count()) : QString()) +
                        " >>");
    }

    void countRecipients() { count_->setText(QString("接收短信号码(%1个)").arg(recipients_->count())); }

    // SJ is put before DH, so a mobile number there wins, and DH serves only when SJ has none.
    // Rows on other pages aren't looked at.
    void addMarked() {
        QStringList numbers;
        for (int i = 0; i < rows_.count(); ++i)
            if (const RowView row = rows_.at(i); row.flag("XZ_FLAG"))
                numbers << firstMobile(row.text("SJ") + " " + row.text("DH"));
        // Drops partners without a mobile number and numbers already listed. Of three ticked rows,
        // two sharing a number and one listed before, a single number is added in the end.
        numbers.removeIf([this](const QString& number) {
            return number.isEmpty() || !recipients_->findItems(number, Qt::MatchExactly).isEmpty();
        });
        numbers.removeDuplicates(); // a family may have one telephone
        recipients_->addItems(numbers);
        countRecipients();
    }

    // A number that is there already is selected instead of added twice. Other text goes in as
    // typed, without the test that firstMobile() makes.
    void addTyped(const QString& number) {
        if (const auto same = recipients_->findItems(number, Qt::MatchExactly); !same.isEmpty()) {
            recipients_->setCurrentItem(same.first());
            recipients_->setFocus();
        } else if (!number.isEmpty()) {
            recipients_->addItem(number);
        }
        countRecipients();
    }

    QString text() const { return text_->toPlainText(); }
    bool lacksText() { return WarnIf(this, text().trimmed().isEmpty(), "请先填写[发送内容]!"); }

    void takePhrase() {
        if (const QString phrase = choosePhrase(this); !phrase.isEmpty())
            text_->setPlainText(phrase);
    }

    void keepText() {
        if (lacksText())
            return;
        keepPhrase(text());
        inform(this, "保存成功!");
    }

    void send() {
        if (hasLostRight(this) || !Confirm(this, "您确信要发送短信吗?") || lacksText() ||
            WarnIf(this, recipients_->count() == 0, "请先填写[接收短信号码]!"))
            return;
        QStringList numbers;
        for (int i = 0; i < recipients_->count(); ++i)
            numbers << recipients_->item(i)->text();
        useGateway(this, [&](const SmsGateway& gateway) {
            // Batches follow the order of the list, so the accepted numbers are its first ones;
            // the copy above stays whole while the list shrinks. With 250 numbers in batches of
            // 100 and the third refused, the calls bring 100, 100 and 0, and the last 50 stay.
            gateway.send(numbers, text(), later_->isChecked() ? time_->text() : QString(),
                         [this](const QString& outcome, int accepted) {
                             // Pressed again after a break, the others get theirs.
                             while (accepted-- > 0)
                                 delete recipients_->takeItem(0);
                             countRecipients();
                             // With everyone served, the text is no longer something to lose;
                             // while some remain, it is.
                             text_->document()->setModified(recipients_->count() > 0);
                             inform(this, outcome);
                         });
        });
    }

    // The grid and the mark buttons refer to this very object, so new rows are assigned into it.
    Dataset rows_;
    Condition summary_;
    std::optional<bool> showsCards_;
    const int birthdaysAhead_ = birthdayLookAhead(); // as the tree says
    GroupTree* tree_ = new GroupTree(recipientGroups);
    SearchRow* search_ = new SearchRow({}, "过滤(F1)：");
    Pager* pager_ = new Pager("FormSendSMS", "PageSize7", 0);
    QLabel *title_ = new QLabel, *count_ = new QLabel;
    QListWidget* recipients_ = new QListWidget;
    QPlainTextEdit* text_ = new MemoBox;
    QCheckBox* later_ = new QCheckBox("定时发送：");
    QDateTimeEdit* time_ = new QDateTimeEdit(QDateTime::currentDateTime());
};

} // namespace

QWidget* bulkMessageWindow(QWidget* parent) {
    return new TFormSendSMS(parent);
}
