#pragma once
#include "core/ui/entry.h"

#include <QWidget>

#include <vector>

enum class FieldKind {
    Usual, // by the column's type: text, number or date box
    Memo,  // Ctrl+Enter begins a new line
    Check, // "T" or "F"
    Combo, // one of `choices`
    Radio, // likewise, for two or three of them
    Time,  // of a moment whose day has a box of its own
};

// What a window says about a box. Only the field is needed; a box that shows no field brings its own widget:
//     {.field = "DWBM", .caption = "供应商", .button = "btTS", .nameField = "DWMC"}
struct FieldBox {
    QString field = {};
    QString caption = {}; // empty: that of the dataset
    FieldKind kind = FieldKind::Usual;
    QString name = {};   // objectName; empty: the field
    int width = 0;       // pixels; 0: what the column needs
    int span = 1;        // how many places of its row the box takes
    int lines = 1;       // of the form that it covers, for a memo beside other boxes
    QString button = {}; // objectName of a "…" beside the box, see buttonPressed
    QString buttonText = "…";
    bool pickedOnly = false; // nothing can be typed: the button fills the box
    QString typedWith = {};  // or so for whoever lacks this right
    QString nameField = {};  // shown read-only beside a code
    QList<Choice> choices = {};
    std::function<QList<Choice>()> list = {}; // instead of them: others may add to it, see renewLists()
    bool freeText = false;                    // a Combo takes other texts too
    int decimals = -1;                        // -1: what the account set gives the field
    bool readOnly = false;
    QString changedWith = {};  // likewise the right to change it
    QWidget* widget = nullptr; // a control of the window's own; setEditable() leaves it alone
};

// Captioned boxes for the current row of a dataset, one list of boxes for each line of the form. They follow
// the row by themselves. Handlers run for what the user does, never for what code does, and may throw a
// Failure. Enter stores a box and goes on to the next; Alt+Down presses its button.
class FieldForm : public QWidget, private DatasetListener {
    Q_OBJECT
public:
    FieldForm(Dataset* rows, const QList<QList<FieldBox>>& lines, QWidget* parent = nullptr);
    ~FieldForm() override;

    EntryRule entryRule;                               // before a typed value is stored
    std::function<void(const QString& field)> changed; // after it was stored, once
    std::function<void(const QString& field)> buttonPressed;

    // False for audited documents, which may have some fields that stay open.
    void setEditable(bool editable, const QStringList& stillOpen = {});
    void setReadOnly(const QString& field, bool readOnly);
    void setShown(const QString& field, bool shown); // with its caption, button and name
    void setChoices(const QString& field, const QList<Choice>& choices);
    void renewLists();
    QWidget* box(const QString& field) const;
    void focusBox(const QString& field);
    void pressButton(const QString& field); // what is being typed there gives way to what is picked
    bool finishEntry(); // stores what is being typed; false when it was refused. Commands call it first.

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    struct Box {
        FieldBox is;
        Column data;
        QString caption;
        int decimals = 2;
        QWidget* control = nullptr;
        QWidget* button = nullptr;
        class QLineEdit* name = nullptr;
        QList<QWidget*> places = {};                    // what it puts into the form
        QString loaded;                                 // the row's value
        QString shown;                                  // the text the user found in the box
        std::optional<std::pair<bool, bool>> open = {}; // to the user, and to what he types
    };

    void datasetReset() override { refresh(true); }
    void rowInserted(int) override { refresh(true); }
    void rowRemoved(int) override { refresh(true); }
    void rowChanged(int position) override;
    void currentRowChanged() override { refresh(true); }
    void datasetDestroyed() override;

    QWidget* makeControl(Box& box);
    QWidget* withButtonAndName(Box& box);
    void refresh(bool otherRow);
    void show(Box& box);
    void showName(Box& box);
    QString rowText(const Box& box) const;
    void updateLocks();
    void frameFocus();
    QString textOf(const Box& box) const;
    QString readBox(const Box& box, const RowView& row, const QString& text) const;
    void leave(Box& box);
    bool store(Box& box);

    Dataset* rows_;
    std::vector<Box> boxes_;
    bool editable_ = true;
    QStringList stillOpen_;
};

// A read-only box keeps its text readable and takes the colour of the window.
void SetEditable(class QLineEdit* edit, bool editable);
