/*
 * A dialog for the message account, the provider and the two message templates, kept in section
 * SMS of the settings. Each box is entered in values_ with its key and a function that reads it,
 * and store() walks through that list, so a further setting needs just one more call of an add
 * method. Closing does not distinguish between accepting and rejecting: ShowSMSSettings stores the
 * values after the dialog has ended, whichever way that was.
 */
#include "core/rules/context.h"
#include "core/rules/passwords.h"
#include "core/ui/choicebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/memobox.h"
#include "members/listform.h"
#include "members/messages/notices.h"

#include <QApplication>
#include <QDialog>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>

namespace {

// The words in brackets are placeholders and must be spelled as in the list of variables below.
// One of them is split over two lines here, but adjacent literals are joined, so it stays whole.
const char topUpTemplate[] = "尊敬的[会员姓氏][会员称谓]，您本次成功充值[充值金额]元，本次充值时间是["
                             "业务时间]，截止本次充值时间，您的充值余额为[充值余额]元。【[公司简称]】";
const char saleTemplate[] =
    "尊敬的[会员姓氏][会员称谓]，您尾号为[卡号尾号]的会员卡于[业务时间]在[公司简称]消费[消费金额]"
    "元，预存余额为[充值余额]，本次积分为[本次积分]，剩余积分为[剩余积分]。";
const char terms[] = "短信请以“尊敬的会员：”或“尊敬的客户：”开头，以签名“【您公司的简称】”结尾。\n运营商会过"
                     "滤敏感词，群发前请先发给自己的手机测试。\n"
                     "只能向本店的会员和客户发送通知、问候类信息，内容的责任由发送者承担。";

class TFormSendSMS_Option : public QDialog {
public:
    explicit TFormSendSMS_Option(QWidget* owner) : QDialog(owner) {
        setObjectName("TFormSendSMS_Option");
        setWindowTitle("短信帐户设置");
        addLine("企业ID号：", "UserId");
        addLine("账号：", "UserName");
        // Opened with the data folder as the second argument, and sealed with the same one below;
        // the two calls have to stay a pair. The password is taken as typed, while the values of
        // addLine() are trimmed.
        auto* password = new QLineEdit(openSecret(stored("Pwd"), FormDM->DataFolder));
        password->setEchoMode(QLineEdit::Password);
        add("密码：", "Pwd", password,
            [password] { return sealSecret(password->text(), FormDM->DataFolder); });
        addChoice("供应商", "ProviderType", {{"0", "A类"}, {"1", "B类"}});
        // Also gives editor_ its first value. It has no initializer, and a variable may be
        // double-clicked before either template has had the focus.
        editor_ = addTemplate("充值短信模版", "1", topUpTemplate);
        addTemplate("消费短信模版", "2", saleTemplate);
        form_->addRow(new QLabel(terms));

        auto* variables = new QListWidget;
        variables->addItems({"[会员姓名]", "[会员姓氏]", "[会员称谓]", "[会员卡号]", "[卡号尾号]",
                             "[业务时间]", "[充值金额]", "[消费金额]", "[充值余额]", "[本次积分]",
                             "[累计积分]", "[剩余积分]", "[公司简称]"});
        variables->setFixedWidth(130);
        // The double click takes the focus to the list, so the target comes from editor_ and not
        // from the focus. The text goes in at that editor's cursor and replaces what is selected
        // there.
        connect(variables, &QListWidget::itemDoubleClicked, this,
                [this](QListWidgetItem* item) { editor_->insertPlainText(item->text()); });
        auto* halves = new QHBoxLayout(this);
        halves->addLayout(form_, 1);
        halves->addWidget(
            columnOf({variables, namedButton("btExit", "退出[&E]", [this] { reject(); })}, variables));
        EnterAsTab(this);
        resize(760, 500);
    }

    // The values are read from the boxes at this moment, so the dialog must still exist when this
    // is called.
    void store() const {
        FormDM->DefaultIni.begin();
        for (const auto& [key, value] : values_)
            FormDM->DefaultIni.set("SMS", key, value());
        FormDM->DefaultIni.commit();
    }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        // The cast gives null for an object that is not a text editor. The event is only noted and
        // then passed on, so the editor still gets its focus.
        if (auto* editor = qobject_cast<QPlainTextEdit*>(watched); editor && event->type() == QEvent::FocusIn)
            editor_ = editor;
        return QDialog::eventFilter(watched, event);
    }

private:
    static QString stored(const QString& key) { return FormDM->DefaultIni.text("SMS", key); }

    void add(const QString& caption, const QString& key, QWidget* box,
             const std::function<QString()>& value) {
        box->setObjectName(key);
        form_->addRow(caption, box);
        values_.append({key, value});
    }
    void addLine(const QString& caption, const QString& key) {
        auto* box = new QLineEdit(stored(key));
        add(caption, key, box, [box] { return box->text().trimmed(); });
    }
    void addChoice(const QString& caption, const QString& key, const QList<Choice>& choices) {
        auto* row = new ChoiceRow(choices);
        // Turned into a number and back, so that a setting that is missing or unreadable becomes
        // "0", which is the first choice in each of the lists used here.
        row->setValue(QString::number(stored(key).toInt()));
        add(caption, key, row, [row] { return row->value(); });
    }
    QPlainTextEdit* addTemplate(const QString& caption, const QString& number, const QString& usual) {
        const QString text = stored("Content" + number);
        // An emptied template does not stay empty: it is stored as an empty text, and the next
        // opening shows the usual one again, which is then stored on closing.
        auto* editor = new MemoBox(text.isEmpty() ? usual : text);
        editor->setTabChangesFocus(true);
        editor->installEventFilter(this);
        // A setting is one line.
        add(caption, "Content" + number, editor,
            [editor] { return editor->toPlainText().trimmed().replace('\n', ' '); });
        // The number ties the pair together: "1" gives the keys Content1 and SendWay1.
        addChoice("发送方式", "SendWay" + number,
                  {{"0", "从不发送"}, {"1", "直接发送"}, {"2", "确认后发送"}});
        return editor;
    }

    QFormLayout* form_ = new QFormLayout;
    QList<std::pair<QString, std::function<QString()>>> values_;
    QPlainTextEdit* editor_; // that had the focus last
};

} // namespace

void ShowSMSSettings(QWidget* owner) {
    TFormSendSMS_Option form(owner);
    runDialog(form);
    form.store();
}
