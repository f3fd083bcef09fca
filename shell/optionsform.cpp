#include "shell/optionsform.h"

#include "core/data/catalogue.h"
#include "core/data/failure.h"
#include "core/rules/context.h"
#include "core/ui/amountbox.h"
#include "core/ui/choicebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/memobox.h"
#include "core/ui/messages.h"
#include "exchange/insurance/insurance.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/records/accountsform.h"
#include "shell/optionlist.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QScrollArea>
#include <QStackedWidget>
#include <QToolButton>

namespace {

using enum OptionKind;

QList<Choice> choicesOf(const Option& option) {
    const QString text = option.choices;
    if (text.startsWith("select")) {
        QList<Choice> choices = choicesOf(FormDM->MainConnection->select(text));
        choices.prepend({"", "第一种现金方式"});
        return choices;
    }
    QList<Choice> choices;
    if (option.kind == Device)
        choices << Choice{"", "无"};
    for (const QString& choice : text.split('|'))
        choices << Choice{choice.section('=', 0, 0), choice.section('=', -1)};
    return choices;
}

QString valueOf(const QWidget* control) {
    if (const auto* check = qobject_cast<const QCheckBox*>(control))
        return check->isChecked() ? "T" : "F";
    if (const auto* choice = qobject_cast<const ChoiceBox*>(control))
        return choice->chosen();
    if (const auto* memo = qobject_cast<const QPlainTextEdit*>(control))
        return memo->toPlainText();
    return qobject_cast<const QLineEdit*>(control)->text().trimmed();
}

QWidget* withPicker(const Option& option, QLineEdit* code) {
    const auto choose = [code, kind = option.kind] {
        return kind == LedgerAccount ? ChooseLeafAccount(code, code->text().left(1))
                                     : ChoosePartner(code, kind == Supplier ? "GHS" : "KH");
    };
    auto* row = new QWidget;
    auto* button = new QToolButton;
    button->setText("…");
    auto* name = new QLabel(LookupName(option.table(), code->text()));
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(code);
    layout->addWidget(button);
    layout->addWidget(name, 1);
    QObject::connect(code, &QLineEdit::textChanged, name,
                     [name, table = option.table()](const QString& text) {
                         attempt(name, {}, [&] { name->setText(LookupName(table, text)); });
                     });
    QObject::connect(button, &QToolButton::clicked, code, [code, choose] {
        if (const auto chosen = choose())
            code->setText(chosen->code);
    });
    return row;
}

} // namespace

TFormZT_Option::TFormZT_Option(QWidget* parent) : QDialog(parent) {
    setWindowTitle("帐套选项");
    auto* pages = new QListWidget;
    pages->setObjectName("pages");
    pages->setFixedWidth(130);
    auto* stack = new QStackedWidget;
    const auto addHeading = [&](const QString& text) {
        auto* heading = new QListWidgetItem(text, pages);
        heading->setFlags(Qt::NoItemFlags);
        stack->addWidget(new QWidget);
    };
    QHash<QString, QFormLayout*> forms;
    bool isLocal = false;
    for (const Option& option : allOptions()) {
        if (!std::exchange(isLocal, option.isLocal()) && isLocal)
            addHeading("── 本机设置 ──");
        QFormLayout*& form = forms[option.page];
        if (!form) {
            pages->addItem(option.page);
            auto* page = new QWidget;
            auto* top = new QVBoxLayout(page);
            top->setContentsMargins(14, 10, 14, 10);
            form = new QFormLayout;
            top->addLayout(form);
            top->addStretch();
            form->setVerticalSpacing(8);
            form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
            auto* area = new QScrollArea;
            area->setWidgetResizable(true);
            area->setFrameShape(QFrame::NoFrame);
            area->setWidget(page);
            stack->addWidget(area);
        }
        QWidget* control = makeControl(option, options_.value(option.key));
        control->setObjectName(option.key);
        boxes_.push_back({&option, control, pages->count() - 1});
        form->addRow(option.kind == Check ? QString() : QString(option.caption) + "：",
                     option.kind >= Supplier ? withPicker(option, static_cast<QLineEdit*>(control))
                                             : control);
    }
    connect(pages, &QListWidget::currentRowChanged, stack, &QStackedWidget::setCurrentIndex);
    pages->setCurrentRow(0);

    auto* middle = new QHBoxLayout;
    middle->addWidget(pages);
    middle->addWidget(stack, 1);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(10, 10, 10, 10);
    layout->setSpacing(10);
    layout->addLayout(middle);
    layout->addWidget(new QLabel("新开的单据按新的选项处理；已经打开的窗口请重新打开。"));
    layout->addWidget(okAndCancel(this, [this] { save(); }));

    auto* forced = findChild<QCheckBox*>("GG_XTBL ForcePage");
    for (const Box& box : boxes_)
        if (QString(box.option->key).startsWith("GG_XTBL PageSize")) {
            box.control->setEnabled(forced->isChecked());
            connect(forced, &QCheckBox::toggled, box.control, &QWidget::setEnabled);
        }
    resize(680, 440);
    EnterAsTab(this);
}

QWidget* TFormZT_Option::makeControl(const Option& option, const QString& value) {
    if (option.kind == Check) {
        auto* check = new QCheckBox(option.caption);
        check->setChecked(value == "T");
        return check;
    }
    if (option.kind == List || option.kind == OpenList || option.kind == Device) {
        auto* choice = new ChoiceBox;
        choice->setEditable(option.kind == OpenList);
        choice->setChoices(choicesOf(option));
        choice->setValue(value);
        choice->setSizeAdjustPolicy(QComboBox::AdjustToContents);
        choice->setMinimumWidth(
            std::max(180, choice->sizeHint().width() + 8)); // the hint cuts the last letter
        choice->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
        return choice;
    }
    if (option.kind == Memo) {
        auto* memo = new MemoBox(value);
        memo->setTabChangesFocus(true);
        memo->setMaximumHeight(96);
        return memo;
    }
    QLineEdit* edit =
        option.kind == Text || option.kind == Secret ? new QLineEdit(value) : new WholeBox(value);
    if (option.kind == Secret)
        edit->setEchoMode(QLineEdit::Password);
    else if (option.kind != Text)
        edit->setFixedWidth(option.kind >= Supplier ? 110 : 80);
    if (const Column* column = Catalogue::instance().column(option.place(), option.name());
        column && option.kind == Text)
        edit->setMaxLength(column->width);
    return edit;
}

void TFormZT_Option::takeEntries() {
    for (const Box& box : boxes_)
        options_.enter(box.option->key, valueOf(box.control));
}

void TFormZT_Option::reject() {
    takeEntries();
    if (!options_.isChanged() || Confirm(this, "数据还没有保存，您确信要退出吗？"))
        QDialog::reject();
}

void TFormZT_Option::save() {
    const auto goTo = [this](const CheckFailure& failure) {
        const auto box =
            std::ranges::find(boxes_, failure.field, [](const Box& box) { return box.option->name(); });
        if (box == boxes_.end())
            return;
        findChild<QListWidget*>("pages")->setCurrentRow(box->page);
        focusWhole(box->control);
    };
    takeEntries();
    if (!attemptChecked(
            this, {}, [this] { options_.check(); }, goTo) ||
        !std::ranges::all_of(options_.questions(),
                             [this](const QString& question) { return Confirm(this, question); }))
        return;
    if (attemptChecked(
            this, "保存失败！", [this] { options_.save(); }, goTo)) {
        attempt(this, {}, InitInsurance);
        accept();
    }
}
