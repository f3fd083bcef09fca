/*
 * Builds the window in which a member is registered and gets his cards, and hands the latest
 * number issued back to the caller. Boxes, ticks and grid all edit the two datasets of one
 * CardIssue, and these edits reach the database through save(). A code that is typed, swiped or
 * picked goes through open(), which loads another member into the same datasets. Writing a card,
 * topping up and printing save first, since the code and the card numbers are settled only then.
 */
#include "members/cards/cardissueform.h"

#include "core/device/cardreader.h"
#include "core/print/printing.h"
#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/rights.h"
#include "core/ui/amountbox.h"
#include "core/ui/fieldform.h"
#include "core/ui/formdialog.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/lists.h"
#include "members/cards/cardissue.h"
#include "members/cards/cardlist.h"
#include "members/cards/cards.h"
#include "members/list/memberform.h"
#include "members/list/members.h"
#include "members/listform.h"
#include "members/value/valueforms.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QLineEdit>

namespace {

// The name is indented by four spaces for each step of CC, so CC = 2 puts eight spaces before it
// and CC = 0 none. The code in front stays bare. Classes whose QY_FLAG is not 'T' are left out.
QList<Choice> memberClasses() {
    const Dataset rows = FormDM->MainConnection->select(
        "select BM, MC, CC from BM_DWLB where LX = 3 and QY_FLAG = 'T' order by BM", {}, "BM_DWLB");
    QList<Choice> classes;
    for (int i = 0; i < rows.count(); ++i)
        classes.append(
            {rows.at(i).text("BM"), QString(4 * rows.at(i).integer("CC"), ' ') + rows.at(i).text("MC")});
    return classes;
}

class TFormHY_Card_Sale : public ListForm {
public:
    explicit TFormHY_Card_Sale(const QString& member) : ListForm("TFormHY_Card_Sale", "发放会员卡", nullptr) {
        // Must come before open(), which may add a card at once and counts its YXQZ from this
        // number: with 365, the business date plus 365 days.
        issue_.validDays = FormDM->DefaultIni.integer("HY", "YXQX", 365);
        // Puts the one row into members on which member(), and so showMember(), relies. A code
        // that belongs to a partner whose DWLX is not 3 throws here, and then no window comes
        // about.
        issue_.open(member);
        addCommands();
        buildBoxes();
        buildGrid();
        column->addWidget(columnOf({boxes_, historyTicks(), grid}, grid), 1);
        EnterAsTab(this);
        showMember();
        setFocusProxy(member.isEmpty() ? static_cast<QWidget*>(code_) : grid);
    }
    ~TFormHY_Card_Sale() override {
        code_->disconnect(this); // it may lose the focus while the window is taken apart
        // The period follows the user: when YXQZ of a new card is edited, cardChanged() takes over
        // the days since FKRQ. From the 1st to the 31st of a month that is 30, and the next window
        // starts with 30, whether or not the cards were saved.
        FormDM->DefaultIni.keep("HY", "YXQX", issue_.validDays);
    }

    const QString& issued() const { return issue_.issued; }

protected:
    bool hasUnsavedChanges() const override { return issue_.hasUnsavedChanges(); }

private:
    void addCommands() {
        addCommand("tbSave", "document-save", "保存[&S]", {}, [this] { save(false); });
        addCommand("tbAdd", "list-add", "增加卡[&A]", {}, [this] {
            issue_.addCard();
            grid->focusCell("CARD");
        });
        addCommand("tbDelete", "list-remove", "删除卡[&D]", {}, [this] {
            // A new card exists only in the dataset, so anybody may drop it, and the right is not
            // even asked for. A stored one needs HY_Delete, and its row in the database stays
            // until save().
            if (const Row card = issue_.cards.current();
                card && (card.isNew() || !LacksRight(this, "HY_Delete")))
                issue_.cards.remove(card);
        });
        if (memberCardReader().model.startsWith("DKQ"))
            addCommand("tbRead", "document-import", "读卡[&R]", "HY_BJ", [this] {
                const auto identity = ReadIdCard(memberCardReader());
                const RowView shown = issue_.member();
                // A new member, or a stored one of the same name, takes the data without a
                // question. With another name the stored member would turn into somebody else
                // under his old code, hence the confirmation.
                if (identity &&
                    (shown.isNew() || shown.text("MC") == identity->name ||
                     Confirm(this, "会员[" + shown.text("BM") + "-" + shown.text("MC") + "]将改为[" +
                                       identity->name + "]，您确信吗?\n\n登记新会员请先清空[会员编码]。")))
                    issue_.takeIdentity(*identity);
            });
        addCommand("tbWrite", "document-edit", "写卡[&W]", {}, [this] {
            // The current card is looked up after saving, because save() removes cards without a
            // number and may change both the code and the number that was proposed from it.
            if (save(true) && issue_.cards.current())
                writeCard(this, issue_.cards.current().text("CARD"), issue_.member().text("BM"));
        });
        addCommand("tbCZ", "view-categories-incomes", "充值[&C]", {}, [this] {
            if (save(true) && !LacksRight(this, "HY_CZ"))
                topUpMember(this, issue_.member().text("BM"));
        });
        addCommand("tbPrint", "document-print", "打印[&P]", {}, [this] {
            if (save(true))
                printReport(this, GetDocumentPrintFormat("HYK"), report());
        });
        addCommand("tbFormat", "configure", "格式[&G]", {}, [this] {
            // Nothing is saved here: the sample shows the data as they stand in the window, stored
            // or not.
            const Report sample = report();
            DesignPrintFormat(this, "DJ", "HYK", &sample);
        });
        addExit();
    }

    void buildBoxes() {
        const auto combo = [](const char* field, const char* caption, const QList<Choice>& choices) {
            return FieldBox{.field = field, .caption = caption, .kind = FieldKind::Combo, .choices = choices};
        };
        code_->setObjectName("Edit_BM");
        code_->setMaxLength(22); // a card may be swiped here, with the two marks of its stripe
        connect(code_, &QLineEdit::editingFinished, this, [this] {
            const QSignalBlocker once(code_); // a question takes the focus
            open(cardNumberOf(code_->text()));
        });
        // With NoFocus a click on this button does not take the focus from code_, which would end
        // the editing there and run open() on a half typed code. Tab passes over the button as
        // well.
        QWidget* pick = namedButton("btTS", "…", [this] {
            focusWhole(code_);
            if (const auto partner = ChoosePartner(this, "KH"))
                open(partner->code);
        });
        pick->setFixedWidth(28);
        pick->setFocusPolicy(Qt::NoFocus);
        // The code is a plain widget here and not the field BM, so that typing another code opens
        // another member instead of renaming this one.
        boxes_ = new FieldForm(
            &issue_.members,
            {{{.caption = "会员编码：", .widget = rowOf({code_, pick})},
              combo("LB", "会员类别：", memberClasses()),
              {"MC", "会员名称："}},
             {combo("XB", "性别：", choicesOf({"男", "女"})), {"SR", "生日："}, {"DWZY", "单位职业："}},
             {{"SJ", "手机："}, {"DH", "电话："}, {"DZ", "地址："}},
             {combo("HYJB", "会员级别：", choicesOf(LoadCodeList("BM_HYJB"))),
              combo("SYJG", "适用价格：", choicesOf(PriceNameList(false))),
              {"SYZK", "适用折扣(%)："}},
             {{"BZ", "备注："},
              {"SB_FLAG", "双倍积分", FieldKind::Check},
              {"SJ_FLAG", "根据累计积分的多少自动升级", FieldKind::Check}},
             {{.field = "JWBS", .caption = "既往病史：", .span = 3}}});
        // Both steps are needed: a new LB gives a new member another proposed code, which the code
        // box must show, and an edited JWBS can alter the ticks.
        boxes_->changed = [this](const QString& field) {
            issue_.changed(field);
            showMember();
        };
        static_cast<QLineEdit*>(boxes_->box("SR"))->setPlaceholderText("农历不写“-”");
        for (const char* field : {"MC", "DZ", "DH", "SJ", "SYZK", "SYJG", "LB", "HYJB", "SR", "DWZY", "JWBS"})
            boxes_->setReadOnly(field, !hasOtherRight("HY_BJ"));
    }

    QWidget* historyTicks() {
        for (const char* complaint :
             {"糖尿病", "高血压", "心脏病", "皮肤病", "常用药", "保健品", "儿童用药"}) {
            auto* tick = new QCheckBox(complaint);
            // It must be clicked and not toggled: showMember() sets the ticks by setChecked(),
            // which would otherwise write back into JWBS. Unticking 高血压 in "高血压、皮肤病" leaves "皮肤病".
            connect(tick, &QCheckBox::clicked, this,
                    [this, complaint](bool on) { issue_.setHistory(complaint, on); });
            ticks_ << tick;
        }
        QWidget* row = rowOf(QList<QWidget*>(ticks_.begin(), ticks_.end()) << nullptr);
        // The ticks write the column JWBS, so they follow the rights of that column just as its
        // box should: hidden from those who may not see it, disabled for those who may not change
        // it.
        const Column& history = issue_.members.column("JWBS");
        row->setVisible(maySee(history));
        row->setEnabled(mayChange(history));
        return row;
    }

    void buildGrid() {
        showRows(issue_.cards, {{.field = "CARD", .width = 180, .editable = true},
                                {.field = "FKRQ", .editable = true},
                                {.field = "YXQZ", .editable = true},
                                {.field = "STATE",
                                 .width = 80,
                                 .editable = true,
                                 .kind = CellKind::Pick,
                                 .choices = choicesOf({"在用", "挂失", "作废"}),
                                 .freeText = true},
                                {.field = "CZY", .width = 90},
                                {.field = "BZ", .width = 220, .editable = true}});
        grid->entryRule = [this](Row card, const QString& field, const QString& text) -> EntryResult {
            if (field != "CARD")
                return text;
            const QString number = cardNumberOf(text);
            // This test must precede requireFree(), which also searches the cards in the grid and
            // would report the card's own number as used.
            if (number.isEmpty() || number == card.text("CARD"))
                return refused;
            // Throws when the number is taken, be it by a card of a member, as the code of another
            // member or by a card in this grid. save() asks the database again inside its
            // transaction, as somebody may have taken the number meanwhile.
            issue_.requireFree(number);
            if (!card.isNew() && !Confirm(this, "会员卡[" + card.text("CARD") + "]将改为[" + number +
                                                    "]，原卡号不能再使用，您确信吗?"))
                return refused;
            return number;
        };
        grid->changed = [this](Row card, const QString& field) { issue_.cardChanged(card, field); };
    }

    void open(const QString& code) {
        // The editing also ends when nothing was changed. Then there is no question and no
        // reloading, which would discard unsaved entries.
        const bool isOther = code != issue_.member().text("BM");
        // Whoever declines keeps the present member, and showMember() below puts his code back
        // into the box.
        if (isOther && (!hasUnsavedChanges() || Confirm(this, "数据还没有保存，您确信要放弃吗？")))
            attempt(this, {}, [&] { issue_.open(code); });
        showMember();
        const RowView member = issue_.member();
        // Moves on to the cards only if a stored member was really found under this code and the
        // user is still in the code box. The call is queued so that the event that ended the
        // editing is finished before the focus moves.
        if (isOther && !member.isNew() && member.text("BM") == code && window()->focusWidget() == code_)
            QMetaObject::invokeMethod(
                this, [this] { grid->focusCell("CARD"); }, Qt::QueuedConnection); // who has none gets one
    }

    // Neither setText() nor setChecked() sets off the handlers connected here, so this may be
    // called from within them. A tick looks for its word anywhere in JWBS: "高血压三年" ticks 高血压, and
    // unticking it leaves "三年".
    void showMember() {
        code_->setText(issue_.member().text("BM"));
        for (QCheckBox* tick : std::as_const(ticks_))
            tick->setChecked(issue_.member().text("JWBS").contains(tick->text()));
    }

    bool save(bool silently) {
        if (!mayRegister(this, issue_.member()))
            return false;
        const bool saved = attemptChecked(
            this, "保存失败！", [this] { issue_.save(); },
            [this](const CheckFailure& failure) {
                // A missing LB or MC leads to its box; a refused number leads to the grid.
                if (boxes_->box(failure.field))
                    boxes_->focusBox(failure.field);
                else if (failure.field == "CARD") {
                    // The line is an index into cards and fits the rows in the grid, because
                    // save() removes the empty cards before it counts. A negative one names no
                    // particular row.
                    if (failure.line >= 0)
                        issue_.cards.setCurrentAt(failure.line);
                    grid->focusCell("CARD");
                }
            });
        showMember(); // his code may be another now
        // Commands that save on their way to something else pass true: they get neither the
        // message nor the jump to the code box.
        if (saved && !silently) {
            inform(this, "保存成功！");
            focusWhole(code_); // the next card
        }
        return saved;
    }

    Report report() {
        const QString level = LookupName("BM_HYJB", issue_.member().text("HYJB"));
        return {.title = "会员卡",
                .header = issue_.members,
                .lines = issue_.cards,
                .value = [level](const QString& name, const RowView&) {
                    // Prints the name of the level instead of its code; nullopt leaves the other
                    // fields as they are. The name is captured by value because the report
                    // outlives this function.
                    return name == "HYJB" ? std::optional<QVariant>(level) : std::nullopt;
                }};
    }

    CardIssue issue_;
    QLineEdit* code_ = new WholeBox;
    FieldForm* boxes_;
    QList<QCheckBox*> ticks_;
};

} // namespace

// The answer is empty if no new or altered number was saved. If one save stored several, it is the
// last of them in the order of the grid.
QString showCardIssue(QWidget* owner, const QString& member) {
    TFormHY_Card_Sale form(member);
    showModally(owner, form, {960, 500});
    return form.issued();
}
