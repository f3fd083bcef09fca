/*
 * Shows a dialog in which the text of a print format is edited between the list of formats and the
 * pages that it yields. DesignPrintFormat chooses the report to show and opens it; formats_ reads
 * and stores the formats. Typing starts a short delay that ends in showResult, while a change of
 * format goes through openFormat. opened_ and openedText_ hold the name and the text last loaded
 * or accepted, and leaveText asks whenever the editor differs from that text. Methods that have
 * already settled the matter therefore set openedText_ before they call listFormats.
 */
#include "core/print/designer.h"

#include "core/data/catalogue.h"
#include "core/data/failure.h"
#include "core/print/layouts.h"
#include "core/print/linestable.h"
#include "core/print/preview.h"
#include "core/print/printing.h"
#include "core/rules/rights.h"
#include "core/ui/memobox.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QFileInfo>
#include <QInputDialog>
#include <QLabel>
#include <QListWidget>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScreen>
#include <QSpinBox>
#include <QSplitter>
#include <QSyntaxHighlighter>
#include <QTimer>
#include <QTreeWidget>

namespace {

// Fields stand out from the text around them: they are what the user works with.
class Highlighter : public QSyntaxHighlighter {
public:
    using QSyntaxHighlighter::QSyntaxHighlighter;

private:
    // The rules run in this order and a later one replaces the format of an earlier one. In a
    // quoted attribute that holds a field, the quotes keep the colour of the second rule and the
    // field gets that of the fourth.
    void highlightBlock(const QString& line) override {
        static const std::tuple<QRegularExpression, QColor, bool> rules[] = {
            {QRegularExpression(R"(</?[\w:]+|/?>)"), QColor(0x1f, 0x4e, 0x99), false},
            {QRegularExpression(R"("[^"]*")"), QColor(0x70, 0x60, 0x20), false},
            {QRegularExpression(R"(^\s*\[\w+\]|^[TDF]?\w+=)"), QColor(0x1f, 0x4e, 0x99), true},
            {QRegularExpression(R"(\{\{[^}]*\}\})"), QColor(0xa0, 0x20, 0x60), true},
        };
        for (const auto& [pattern, colour, bold] : rules)
            for (const auto& match : pattern.globalMatch(line)) {
                QTextCharFormat format;
                format.setForeground(colour);
                if (bold)
                    format.setFontWeight(QFont::Bold);
                setFormat(int(match.capturedStart()), int(match.capturedLength()), format);
            }
    }
};

// With its dot and in lower case, so "A.HTML" gives ".html" and comparisons needn't mind the case.
QString endingOf(const QString& name) {
    return '.' + QFileInfo(name).suffix().toLower();
}

} // namespace

// The three parts of the window must exist before listFormats runs, because it opens a format and
// so uses the editor, the spin box for rows, the pages and the message. The signals are connected
// last, so that the first filling isn't taken for input by the user.
TFormPrintFormat_ALL::TFormPrintFormat_ALL(QWidget* owner, const QString& kind, const QString& code,
                                           const Report& report)
    : QDialog(owner, Qt::Window), formats_(kind, code, report.title), report_(report) {
    setObjectName("TFormPrintFormat_ALL");
    setWindowTitle(QStringLiteral("打印格式设置 - ") + formats_.fullName());
    resize(QSize(1280, 800).boundedTo(screen()->availableSize() * 0.92));

    text_ = new MemoBox;
    text_->setObjectName("MemoText");
    text_->setFont(QFont(QStringList{"Noto Sans Mono CJK SC", "NSimSun"}, 10));
    text_->setLineWrapMode(QPlainTextEdit::NoWrap);
    // The document owns the highlighter and deletes it.
    new Highlighter(text_->document());
    // Starting a running timer begins its 300 ms anew, so the pages are laid out after a pause in
    // the typing and not at each key.
    delay_ = new QTimer(this);
    delay_->setSingleShot(true);
    delay_->setInterval(300);

    auto* split = new QSplitter;
    split->addWidget(makeLists());
    split->addWidget(text_);
    split->addWidget(makeResult());
    split->setSizes({260, 480, 540});
    auto* box = new QVBoxLayout(this);
    box->addWidget(split, 1);
    box->addLayout(makeBottomLine(hasPageSubtotals(code)));

    const PrintFormat chosen = formats_.chosen();
    preview_->setChecked(chosen.preview);
    copies_->setValue(chosen.copies);
    // The number of copies can be set for the kind DJ alone; elsewhere the stored one is shown and
    // kept.
    copies_->setEnabled(kind == u"DJ");
    listFields();
    listFormats(chosen.file);

    // The name that is open already is passed over, otherwise selecting it again would load it
    // afresh.
    connect(list_, &QListWidget::currentTextChanged, this, [this](const QString& name) {
        if (name != opened_ && !name.isEmpty())
            attemptIn(this, [&] { openFormat(name); });
    });
    connect(text_, &QPlainTextEdit::textChanged, delay_, qOverload<>(&QTimer::start));
    connect(rows_, &QSpinBox::valueChanged, delay_, qOverload<>(&QTimer::start));
    connect(delay_, &QTimer::timeout, this, &TFormPrintFormat_ALL::showResult);
    connect(fields_, &QTreeWidget::itemActivated, this, &TFormPrintFormat_ALL::insertField);
}

// The action runs within attemptIn because most of these actions can throw a Failure. Without
// autoDefault, Enter in a spin box doesn't press a button.
QPushButton* TFormPrintFormat_ALL::makeButton(const char* name, const QString& text,
                                              const std::function<void()>& action) {
    auto* button = new QPushButton(text);
    button->setObjectName(name);
    button->setAutoDefault(false);
    connect(button, &QPushButton::clicked, this, [this, action] { attemptIn(this, action); });
    return button;
}

// The formats, what can be done with them, and the fields.
QWidget* TFormPrintFormat_ALL::makeLists() {
    list_ = new QListWidget;
    list_->setObjectName("ListFormats");
    fields_ = new QTreeWidget;
    fields_->setObjectName("TreeFields");
    fields_->setHeaderLabels({QStringLiteral("可用字段(双击插入)"), QStringLiteral("名称")});
    auto* buttons = new QGridLayout;
    // A new format replaces the text in the editor, so unsaved changes are asked about first.
    // Copying needs no question, as the copy takes them along.
    buttons->addWidget(makeButton("btNew", "新建(&N)",
                                  [this] {
                                      if (leaveText())
                                          add(defaultText(current()));
                                  }),
                       0, 0);
    buttons->addWidget(makeButton("btCopy", "复制(&C)", [this] { add(text_->toPlainText()); }), 0, 1);
    buttons->addWidget(makeButton("btRename", "改名(&R)", [this] { rename(); }), 1, 0);
    buttons->addWidget(makeButton("btDelete", "删除(&D)", [this] { remove(); }), 1, 1);

    auto* side = new QWidget;
    auto* box = new QVBoxLayout(side);
    box->setContentsMargins(0, 0, 0, 0);
    box->addWidget(new QLabel(QStringLiteral("打印格式：")));
    box->addWidget(list_, 2);
    box->addLayout(buttons);
    box->addWidget(fields_, 3);
    return side;
}

QWidget* TFormPrintFormat_ALL::makeResult() {
    view_ = new PagesView;
    message_ = new QLabel;
    message_->setObjectName("lbMessage");
    message_->setWordWrap(true);
    message_->setMargin(4);
    auto* side = new QWidget;
    auto* box = new QVBoxLayout(side);
    box->setContentsMargins(0, 0, 0, 0);
    box->addWidget(view_);
    box->addWidget(message_);
    return side;
}

QLayout* TFormPrintFormat_ALL::makeBottomLine(bool takesRows) {
    preview_ = new QCheckBox(QStringLiteral("打印前预览(&V)"));
    preview_->setObjectName("CheckPreview");
    rows_ = new QSpinBox;
    rows_->setObjectName("EditAllRows");
    // Qt shows this text in place of the minimum. Where rows can't be set, the minimum is 0 and
    // reads as automatic; where they can, it is 1 and shows as a number.
    rows_->setSpecialValueText(takesRows ? "" : "自动");
    rows_->setRange(takesRows ? 1 : 0, 999);
    rows_->setEnabled(takesRows);
    copies_ = new QSpinBox;
    copies_->setObjectName("EditAllCopies");
    copies_->setRange(1, 99);

    auto* line = new QHBoxLayout;
    line->addWidget(preview_);
    line->addSpacing(16);
    line->addWidget(new QLabel(QStringLiteral("每页行数：")));
    line->addWidget(rows_);
    line->addSpacing(16);
    line->addWidget(new QLabel(QStringLiteral("打印份数：")));
    line->addWidget(copies_);
    line->addStretch();
    line->addWidget(makeButton("btDefault", "恢复默认(&F)", [this] { restoreDefault(); }));
    line->addWidget(makeButton("btSave", "保存并使用(&S)", [this] { save(); }));
    line->addWidget(makeButton("btExit", "退出(&E)", [this] { reject(); }));
    return line;
}

// A report has no page of its own until one is designed: it begins with the columns that the window shows.
QString TFormPrintFormat_ALL::defaultText(const QString& name) const {
    // The format's own default comes first. The table made from the report's columns stands in for
    // .html alone, as it is a page of that type.
    const QString text = formats_.defaultText(name);
    return text.isEmpty() && endingOf(name) == u".html" ? reportTemplate(report_) : text;
}

// With nothing open, the bare ending still lets endingOf() and defaultText() work as for an HTML
// format.
QString TFormPrintFormat_ALL::current() const {
    return opened_.isEmpty() ? QStringLiteral(".html") : opened_;
}

// The texts themselves are compared, so a change that was typed back counts as none.
bool TFormPrintFormat_ALL::isChanged() const {
    return text_->toPlainText() != openedText_;
}

// True when the text may be given up: it is unchanged, or the user agrees. No is the preset
// answer, so a hasty Enter loses nothing.
bool TFormPrintFormat_ALL::leaveText() {
    return !isChanged() ||
           QMessageBox::question(this, QStringLiteral("提示"),
                                 QStringLiteral("格式还没有保存，您确信要放弃修改吗？"),
                                 QMessageBox::Yes | QMessageBox::No, QMessageBox::No) == QMessageBox::Yes;
}

// Escape and the window's close button end here as well as the exit button, so they all ask.
void TFormPrintFormat_ALL::reject() {
    if (leaveText())
        QDialog::reject();
}

void TFormPrintFormat_ALL::listFormats(const QString& select) {
    // Clearing and selecting would otherwise open formats through the connected signal. The list
    // is filled quietly, and the selected format is opened once at the end.
    const QSignalBlocker quiet(list_);
    const QString used = formats_.chosen().file;
    list_->clear();
    for (const QString& name : formats_.names()) {
        auto* item = new QListWidgetItem(name, list_);
        if (name == used) {
            QFont font = item->font();
            font.setBold(true);
            item->setFont(font);
            item->setToolTip(QStringLiteral("正在使用"));
        }
        if (name == select)
            list_->setCurrentItem(item);
    }
    // The wanted name may be empty or no longer there; then the first format is opened.
    if (!list_->currentItem())
        list_->setCurrentRow(0);
    if (list_->currentItem())
        openFormat(list_->currentItem()->text());
}

void TFormPrintFormat_ALL::openFormat(const QString& name) {
    if (!leaveText()) {
        // The list already marks the new row, so the mark has to go back to the format that stays
        // open. The signals are blocked lest this counts as another choice.
        QTimer::singleShot(0, list_, [this] { // the click that asked marks its own row only after this
            const QSignalBlocker quiet(list_);
            if (const auto stay = list_->findItems(opened_, Qt::MatchExactly); !stay.isEmpty())
                list_->setCurrentItem(stay.first());
        });
        return;
    }
    opened_ = name;
    openedText_ = formats_.text(name);
    // A format without stored text shows its default, which also becomes the text to compare with.
    // Just looking at it therefore leaves nothing to save.
    if (openedText_.isEmpty())
        openedText_ = defaultText(name);
    if (text_->toPlainText() != openedText_) // else the cursor stays where he writes
        text_->setPlainText(openedText_);
    const PrintFormat used = formats_.chosen();
    // The stored number of rows belongs to the format in use; others start with their usual
    // number.
    rows_->setValue(name == used.file ? used.rows : formats_.usualRows(name));
    // Setting the text or the rows may have started the delay. The pages are laid out right below,
    // so a second run is dropped.
    delay_->stop();
    showResult();
}

// Lays out the text as it stands in the editor, saved or not, and returns to the page that was in
// view.
void TFormPrintFormat_ALL::showResult() {
    const int page = view_->page();
    try {
        auto pages = layOut({opened_, text_->toPlainText(), true, rows_->value(), 1}, report_);
        // The view gets the new pages before pages_ lets go of the old ones, so it doesn't point
        // to deleted pages. If layOut throws, neither has been touched.
        view_->setPages(pages.get());
        pages_ = std::move(pages);
        view_->goTo(page);
        message_->setText(pages_->unknownNames.isEmpty()
                              ? QString()
                              : QStringLiteral("没有这些字段：") + pages_->unknownNames.join("、"));
    } catch (const Failure& failure) {
        message_->setText(failure.text()); // the last good result stays in sight
    }
    // Without a message the label is hidden and the pages get its room.
    message_->setVisible(!message_->text().isEmpty());
}

// The second column of an entry holds what insertField works with: the name of a field, or a ready
// piece of text. The captions of the groups have no parent, by which insertField tells them apart.
void TFormPrintFormat_ALL::listFields() {
    const auto group = [this](const QString& caption) {
        auto* item = new QTreeWidgetItem(fields_, {caption});
        item->setFirstColumnSpanned(true);
        return item;
    };
    const auto add = [](QTreeWidgetItem* parent, const QString& caption, const QString& name) {
        new QTreeWidgetItem(parent, {caption, name});
    };
    const auto addColumns = [&](const QString& caption, const QList<Column>& columns, const QString& prefix) {
        if (columns.isEmpty())
            return;
        QTreeWidgetItem* parent = group(caption);
        for (const Column& column : columns) {
            // Pictures and the like can't stand in a text, and columns that the user may not see
            // aren't offered either.
            if (column.type == FieldType::Blob || !maySee(column))
                continue;
            QString shown = column.caption.isEmpty() ? column.name : column.caption;
            // A caption can contain a field of its own: from "{{A}} price" this takes A, and if
            // the report gives "Retail" for it, "Retail price" is shown. Without a value the
            // caption stays as it is.
            const QString asked = shown.section("{{", 1).section("}}", 0, 0); // a title known when it prints
            const auto title =
                asked.isEmpty() || !report_.value ? std::nullopt : report_.value(asked, RowView());
            if (title)
                shown.replace("{{" + asked + "}}", title->toString());
            add(parent, shown, prefix + column.name);
        }
    };
    QTreeWidgetItem* common = group(QStringLiteral("常用"));
    for (const auto& [caption, name] : {std::pair("标题", "TITLE"),
                                        {"金额大写", "DXJE"},
                                        {"金额小写", "XXJE"},
                                        {"本页小计", "CurrentXJ"},
                                        {"页码", "PAGE"},
                                        {"总页数", "PAGES"},
                                        {"每页行数", "AllRows"},
                                        {"打印时间", "NOW"},
                                        {"操作员编码", "CZYBM"},
                                        {"记录数", "RECORDCOUNT"}}) {
        // Both amounts are offered only when the report has a header, and the page subtotal only
        // when the lines have the column that is summed.
        const bool isAmount = QStringList{"DXJE", "XXJE"}.contains(name);
        if (isAmount ? report_.header.isEmpty() // only documents have one
                     : QString(name) == "CurrentXJ" && !report_.lines.has(report_.summed()))
            continue;
        add(common, caption, name);
    }
    if (!report_.names.isEmpty()) {
        QTreeWidgetItem* own = group(QStringLiteral("报表"));
        for (const QString& name : report_.names)
            add(own, name, name);
        own->setExpanded(true);
    }
    // These entries are inserted as they stand, since they contain braces already.
    QTreeWidgetItem* parts = group(QStringLiteral("版面"));
    for (const auto& [caption, text] :
         {std::pair("仅在末页", "{{#LastPage}}\n{{/LastPage}}"),
          {"仅在多页时", "{{#ManyPages}}\n{{/ManyPages}}"},
          {"条码", "<img src=\"barcode:{{SQL_ZB.ID}}\" width=\"200\" height=\"40\">"},
          {"二维码", "<img src=\"qrcode:{{SQL_ZB.ID}}\" width=\"80\" height=\"80\">"}})
        add(parts, caption, text);
    common->setExpanded(true);
    // Fields of the header carry the prefix SQL_ZB. and those of a table its name; fields of the
    // lines have none, by which insertField finds them among the columns.
    addColumns(QStringLiteral("单据"), report_.header.columns(), "SQL_ZB.");
    addColumns("明细(双击增加一栏)", report_.lines.columns(), {});
    // A table that the catalogue doesn't have is left out.
    for (const char* table : {"BM_WLDW", "BM_BM", "BM_YP", "BM_YG", "GG_XTBL"})
        if (const TableInfo* info = Catalogue::instance().table(table))
            addColumns(info->title, info->columns, QString(table) + '.');
    fields_->setColumnWidth(0, 150);
}

void TFormPrintFormat_ALL::insertField() {
    const QTreeWidgetItem* item = fields_->currentItem();
    if (!item || !item->parent())
        return;
    const QString name = item->text(1);
    // In a page with column tags a field of the lines adds a whole column. Elsewhere the name is
    // put in braces, so PAGE is inserted as {{PAGE}}.
    if (report_.lines.has(name) && text_->toPlainText().contains("</column>"))
        insertColumn(report_.lines.column(name));
    else
        text_->insertPlainText(name.contains('{') ? name : "{{" + name + "}}");
    text_->setFocus();
}

// Behind the column that the cursor stands on, else behind the last one.
void TFormPrintFormat_ALL::insertColumn(const Column& column) {
    QTextCursor cursor = text_->textCursor();
    // The search runs backwards from the end of the text and so finds the last column. It relies
    // on insertField, which has made sure that there is one.
    if (!cursor.block().text().contains("</column>")) {
        cursor.movePosition(QTextCursor::End);
        cursor = text_->document()->find("</column>", cursor, QTextDocument::FindBackward);
    }
    // The new tag goes to a line of its own behind the whole line found, so it can't split a tag.
    cursor.movePosition(QTextCursor::EndOfBlock);
    cursor.insertText("\n  " + columnTag(column).trimmed());
    text_->setTextCursor(cursor);
}

void TFormPrintFormat_ALL::save() {
    if (opened_.isEmpty())
        return;
    // Nothing is stored until the checks below have passed, so a refused text leaves the format in
    // use as it was.
    const PrintFormat format{opened_, text_->toPlainText(), preview_->isChecked(), rows_->value(),
                             copies_->value()};
    // A list that has no page of its own is then printed as its table again.
    const bool becomesTable =
        format.text.isEmpty() && endingOf(opened_) == u".html" && formats_.defaultText(opened_).isEmpty();
    if (!becomesTable && format.text.trimmed().isEmpty()) // it would be printed without a format
        throw Failure("打印格式不能为空，可用[恢复默认]重新开始！");
    // The result isn't needed; layOut is called for the Failure that it throws.
    layOut(format, report_); // a faulty text isn't let into use
    // What everybody had until now can still be chosen here.
    if (const PrintFormat used = formats_.chosen(); !formats_.isOwn() && !used.file.isEmpty() &&
                                                    used.file != format.file &&
                                                    used.text != formats_.defaultText(used.file))
        formats_.save(used.file, used.text);
    // The text is stored before the format is chosen, so that the choice refers to a text that is
    // there.
    formats_.save(format.file, format.text);
    formats_.choose(format);
    // Must precede listFormats, which opens the format again and would ask about the changes just
    // saved.
    openedText_ = format.text;
    listFormats(opened_);
    // Set last, because listFormats ends in showResult, which writes its own message to this
    // label.
    message_->setText("已保存，以后按此格式打印。");
    message_->show();
}

QString TFormPrintFormat_ALL::askName(const QString& caption, const QString& preset) {
    static const QStringList endings{".html", ".svg", ".mbf"};
    const QString ending = endingOf(current());
    // The usual ending is hidden in the box and added afterwards: "A" becomes "A.html" while an
    // HTML format is open. "A.svg" keeps its ending, but "A.1" becomes "A.1.html", as .1 isn't a
    // known one. Cancelling gives an empty name, which callers take as a withdrawal.
    const QString name = QInputDialog::getText(this, caption, QStringLiteral("格式名称："), QLineEdit::Normal,
                                               preset.chopped(preset.endsWith(ending) ? ending.size() : 0))
                             .trimmed();
    return name.isEmpty() || endings.contains(endingOf(name)) ? name : name + ending;
}

void TFormPrintFormat_ALL::add(const QString& text) {
    const QStringList taken = formats_.names();
    const auto numbered = [this](qsizetype number) {
        return formats_.fullName() + "打印格式" + QString::number(number) + endingOf(current());
    };
    // With three formats the count begins at 4 and goes on while that name is taken, which happens
    // after one was deleted.
    qsizetype number = taken.size() + 1;
    while (taken.contains(numbered(number)))
        ++number;
    const QString name = askName(QStringLiteral("新建打印格式"), numbered(number));
    if (name.isEmpty())
        return;
    if (taken.contains(name))
        throw Failure(QStringLiteral("打印格式[%1]已经存在！").arg(name));
    // A text fits its own type alone, so a name with another ending starts from the default of
    // that type.
    formats_.save(name, endingOf(name) == endingOf(current()) ? text : defaultText(name));
    // Makes isChanged() false, so listFormats can switch to the new format without a question.
    openedText_ = text_->toPlainText(); // the copy holds what was on the screen
    listFormats(name);
}

void TFormPrintFormat_ALL::rename() {
    // Afterwards the format is read again from the store under its new name, so changes that
    // weren't saved would be lost; hence the question comes first.
    if (opened_.isEmpty() || !leaveText())
        return;
    // He has agreed to give up the changes and isn't asked a second time when the list is filled.
    openedText_ = text_->toPlainText();
    const QString name = askName(QStringLiteral("改名"), opened_);
    if (name.isEmpty() || name == opened_)
        return;
    if (endingOf(name) != endingOf(opened_))
        throw Failure(QStringLiteral("改名不能改变格式的类型！"));
    // Read before the renaming, while the choice still matches the old name. If it was this
    // format, the choice is stored again with the new name, together with its rows, copies and
    // preview.
    PrintFormat used = formats_.chosen();
    formats_.rename(opened_, name);
    if (used.file == opened_) {
        used.file = name;
        formats_.choose(used);
    }
    listFormats(name);
}

void TFormPrintFormat_ALL::remove() {
    if (opened_.isEmpty())
        return;
    // The choice would otherwise point to a format that is gone.
    if (opened_ == formats_.chosen().file)
        throw Failure(QStringLiteral("正在使用的打印格式不能删除！"));
    if (QMessageBox::question(this, QStringLiteral("提示："),
                              QStringLiteral("您确信要删除[%1]吗？").arg(opened_),
                              QMessageBox::Yes | QMessageBox::No, QMessageBox::No) != QMessageBox::Yes)
        return;
    // False means that the format comes with the program; it stays, and so does the text in the
    // editor.
    if (!formats_.remove(opened_))
        throw Failure("程序自带的打印格式不能删除！");
    // The text of a deleted format is given up without a question; then the first one in the list
    // is opened.
    openedText_ = text_->toPlainText();
    listFormats({});
}

void TFormPrintFormat_ALL::restoreDefault() {
    // Selecting and inserting keeps the history of the editor, which setPlainText would clear. The
    // store isn't touched until the user saves.
    text_->selectAll(); // can be undone
    text_->insertPlainText(defaultText(current()));
}

void DesignPrintFormat(QWidget* owner, const QString& kind, const QString& code, const Report* report) {
    const PrintFormats formats(kind, code);
    // Asked before the window is made, so that a user who may not design sees the reason and no
    // dialog.
    if (const QString refusal = formats.refusal(); !refusal.isEmpty())
        throw Failure(refusal);
    const auto hasRows = [](const Report& is) { return !is.header.isEmpty() || !is.lines.isEmpty(); };
    // Real data are preferred. A report with neither header nor lines gives way to a sample, and
    // returns below if the sample is empty as well.
    Report shown = report && hasRows(*report) ? *report : sampleReport(code);
    if (report && !hasRows(shown))
        shown = *report; // a list that found nothing still has its columns
    // Formats take part of their name from the title, so an untitled report borrows the full name.
    if (shown.title.isEmpty())
        shown.title = formats.fullName();
    // exec() returns when the window is closed, so the local report outlives it.
    TFormPrintFormat_ALL(owner, kind, code, shown).exec();
}
