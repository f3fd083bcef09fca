#pragma once
#include "core/print/formats.h"
#include "core/print/pages.h"

#include <QDialog>

class PagesView;
class QCheckBox;
class QLabel;
class QListWidget;
class QPlainTextEdit;
class QPushButton;
class QSpinBox;
class QTimer;
class QTreeWidget;

// The formats of one document or report: choose one, edit its text, see the result beside it.
class TFormPrintFormat_ALL : public QDialog {
    Q_OBJECT
public:
    // The text's fields and the result are shown with the report; it outlives the window.
    TFormPrintFormat_ALL(QWidget* owner, const QString& kind, const QString& code, const Report& report);

    void reject() override; // asks before changes are lost

private:
    QWidget* makeLists();
    QWidget* makeResult();
    QLayout* makeBottomLine(bool takesRows);
    QPushButton* makeButton(const char* name, const QString& text, const std::function<void()>& action);

    QString current() const;
    QString defaultText(const QString& name) const;
    bool isChanged() const;
    bool leaveText(); // false when the user stays with his changes
    void listFormats(const QString& select);
    void openFormat(const QString& name);
    void showResult();
    void listFields();
    void insertField();
    void insertColumn(const Column& column);
    void save();
    void add(const QString& text);
    void rename();
    void remove();
    void restoreDefault();
    QString askName(const QString& caption, const QString& preset);

    PrintFormats formats_;
    const Report& report_;
    QString opened_, openedText_;
    std::unique_ptr<Pages> pages_;

    QListWidget* list_;
    QPlainTextEdit* text_;
    QTreeWidget* fields_;
    PagesView* view_;
    QLabel* message_;
    QCheckBox* preview_;
    QSpinBox *rows_, *copies_;
    QTimer* delay_;
};
