/*
 * A window for picking a stored phrase, with editing of phrases and their categories along the
 * way. The list of categories leads: when its current line changes, open() first settles unsaved
 * edits and then replaces the phrases that the grid and the memo show. Choosing closes the window
 * and hands over a text only when the closing was accepted. The caller therefore gets an empty
 * string if the user leaves in another way.
 */
#include "core/ui/fieldform.h"
#include "core/ui/formdialog.h"
#include "core/ui/messages.h"
#include "members/listform.h"
#include "members/messages/messageforms.h"
#include "members/messages/phrases.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QLineEdit>
#include <QListWidget>

namespace {

class TFormSendSMS_Choice : public ListForm {
public:
    TFormSendSMS_Choice() : ListForm("TFormSendSMS_Choice", "常用短语选择", nullptr) {
        showRows(phrases_, {{"ID", "序号", 50}, {"NR", "内容", 480}, {"ZZ", "作者", 80}});
        auto* memo = new FieldForm(
            &phrases_, {{{.field = "NR", .caption = "内容：", .kind = FieldKind::Memo, .lines = 3}}});
        addCommand("btOK", "dialog-ok", "选中[&O]", {}, [this] { choose(); });
        addCommand("tbAdd", "list-add", "增加[&A]", {}, [this, memo] {
            // A phrase is found again only by its category, so none is added while no category is
            // open.
            if (category_.isEmpty())
                return;
            // The new row must become the current one before the memo gets the focus, or the
            // typing would go into another phrase.
            phrases_.setCurrent(appendPhrase(phrases_, category_));
            memo->focusBox("NR");
        });
        addCommand("tbDelete", "list-remove", "删除[&D]", {}, [this] {
            if (phrases_.current())
                phrases_.remove(phrases_.current());
        });
        addCommand("tbSave", "document-save", "保存[&S]", {}, [this] { save(); });
        addExit();
        grid->activated = [this](Row, const QString&) { choose(); };
        auto* halves = new QHBoxLayout;
        halves->addWidget(categoryPanel());
        halves->addWidget(columnOf({grid, memo, signed_}, grid), 1);
        column->addLayout(halves, 1);
        loadCategories();
    }

    QString chosen;

protected:
    bool hasUnsavedChanges() const override { return phrases_.hasChanges(); }

private:
    QWidget* categoryPanel() {
        auto* name = new QLineEdit;
        // Each phrase repeats the name of its category in LB, so a name may be no longer than that
        // column.
        name->setMaxLength(phrases_.column("LB").width);
        connect(categories_, &QListWidget::currentTextChanged, this,
                [this](const QString& category) { attempt(this, {}, [&] { open(category); }); });
        QWidget* add = namedButton("btAddLB", "增加分类", [this, name] {
            if (name->text().trimmed().isEmpty())
                return;
            addPhraseCategory(name->text().trimmed());
            name->clear();
            loadCategories();
        });
        QWidget* remove = namedButton("btDeleteLB", "删除分类", [this] {
            if (category_.isEmpty() || !Confirm(this, "您确信要删除当前类别及其所属的短信吗?"))
                return;
            removePhraseCategory(category_);
            // The phrases are dropped before the categories are read again. Otherwise open() could
            // offer to save edits to phrases that have just been deleted.
            phrases_.close();
            loadCategories();
        });
        QWidget* panel = columnOf({categories_, name, rowOf({add, remove})}, categories_);
        panel->setFixedWidth(200);
        return panel;
    }

    void loadCategories() {
        // Clearing and filling the list would emit currentTextChanged and call open() for lines in
        // between. With the signals held back it is called once, at the end. With no categories it
        // gets an empty name, and that stops adding and deleting.
        const QSignalBlocker quiet(categories_);
        categories_->clear();
        categories_->addItems(phraseCategories());
        categories_->setCurrentRow(0);
        open(categories_->count() ? categories_->item(0)->text() : QString());
    }

    void open(const QString& category) {
        if (hasUnsavedChanges() &&
            !OfferSaving(this, "数据没有保存，现在保存吗？", [this] { return save(); })) {
            const QSignalBlocker quiet(categories_); // the phrases shown are still those of the one before
            categories_->setCurrentItem(categories_->findItems(category_, Qt::MatchExactly).value(0));
            return;
        }
        category_ = category;
        phrases_ = phrasesOf(category);
    }

    bool save() {
        return saveBy([this] { savePhrases(phrases_); });
    }

    void choose() {
        if (!phrases_.current())
            return;
        // The text is put together before close(), while the current phrase is sure to be there.
        // If the closing is refused, chosen stays empty and the window goes on.
        const Sender sender;
        const QString text =
            phrases_.current().text("NR") +
            (signed_->isChecked() ? " " + sender.name + sender.address + sender.phone + "。" : QString());
        if (close())
            chosen = text;
    }

    // Has the columns of the table but no rows yet, because the constructor asks for the width of
    // LB before a category is opened.
    Dataset phrases_ = Dataset::ofTable("SMS_ZB");
    QString category_;
    QListWidget* categories_ = new QListWidget;
    QCheckBox* signed_ = new QCheckBox("在短信中加入本公司名称.地址.电话");
};

} // namespace

QString choosePhrase(QWidget* owner) {
    TFormSendSMS_Choice form;
    showModally(owner, form, {900, 500});
    return form.chosen;
}
