#pragma once
#include "core/print/report.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/fieldform.h"
#include "core/ui/windows.h"
#include "documents/document.h"

class QGridLayout;
class QHBoxLayout;
class QLineEdit;
class QMenu;
class QPushButton;

// Where the command of a hot key leads.
struct KeyTarget {
    enum Kind {
        Box,        // of the header or the footer
        BoxPicker,  // its "…"
        CellPicker, // that of a cell in the current line
        CellButton, // the same where it picks nothing for the cell
    };
    QString field;
    Kind kind = Box;
    bool picks() const { return kind == BoxPicker || kind == CellPicker; }
};
QHash<int, KeyTarget> usualKeys(); // by command

// What a document's window shows.
struct DocumentLayout {
    QString name;    // of the form, as in its settings
    QString caption; // "采购入库单"
    QList<QList<FieldBox>> header;
    QList<GridColumn> columns;
    QStringList sums; // columns with a sum below them
    QList<QList<FieldBox>> footer;
    QString amountField;         // of the header, printed in words
    QString partners;            // whom the button beside DWBM offers, "GHS" or "KH"
    QStringList balances;        // of the partner, shown above the lines: "YINSYE"
    QString posts;               // of the staff that JBRBM offers: "库管岗"
    QString code = {};           // of hot keys, columns and print format; empty: that of the document
    QString keyScope = {};       // where its hot keys alone go by another
    QString firstCell = "YPBM";  // where entry begins: in a line, or without lines in the header
    QString countField = "YPMC"; // the number of lines stands below it
    QString numberCaption = "单号：";
    QString noun = "单"; // in what is said about deleting it
    QHash<int, KeyTarget> keys = usualKeys();
    bool prints = true, exports = true;
    bool savesBeforeRight = false; // somebody who may not audit it saves it by that button
    bool scans = true;             // goods have a bar-code box
    bool reviewed = false;         // where the quality rules hold, it is audited in the approval centre alone
    bool logged = false;           // opening and closing the window go into the operation log
    bool isArranged = true;        // else the window places its parts itself, and has buttons of its own

    GridColumn& column(const QString& field) {
        return *std::ranges::find(columns, field, &GridColumn::field);
    }
};

// The window of one kind of document: number box, commands, header, lines, audit. A kind adds its own
// commands and buttons, and ends its constructor with a refresh(); what it does to the document is the
// document's own matter.
class DocumentForm : public QWidget, public DocumentHolder {
    Q_OBJECT
public:
    DocumentForm(std::unique_ptr<Document> document, const DocumentLayout& layout, QWidget* parent);
    ~DocumentForm() override;

    Document& document() { return *document_; }
    void startNew();
    void showDocument(const QString& number) override;
    QString documentNumber() const override { return document_->number(); }
    bool mayDropDocument() override;
    void pressAudit() override;
    void pressUnaudit() override;
    Report report(); // what a print format is filled from
    // For the approval centre, which shows a document to whoever looks it over: he audits it, and can change
    // nothing but his findings. `word` is what he does, "复核".
    virtual void review(const QString& number, const QString& word);

protected:
    // Called after every change of what is shown: another document, an audit, a department.
    virtual void refresh();
    bool event(QEvent* event) override;
    bool focusNextPrevChild(bool next) override;
    virtual void showCurrentLine() {} // after every change of the lines, too
    virtual void headerButton(const QString& /*field*/) {}
    virtual void lineButton(const Row&, const QString& /*field*/) {}
    virtual void runCommand(int command); // of a hot key
    QString keyOf(int command) const;
    virtual void beginEntry(); // of a new document
    virtual void focusOn(const CheckFailure& failure);
    virtual void audited() {}                      // by its button, once the user has been told
    virtual QString removalNotice() { return {}; } // what is left to do when the document is gone
    virtual void completeReport(Report&) {}
    virtual bool printNow(); // false when it was only shown
    virtual QString exportTitle();
    virtual Asker& asker() { return asker_; }

    // Who may add no documents is shown them; he may audit them as they are.
    bool canEdit() const { return isDraft() && document_->rightRefusal("Add").isEmpty(); }
    void learnRights(); // whoever missed one may have got it since
    // For what stores it: whoever has lost the right since he began is told so.
    bool isDraft() const { return document_->isOpen() && !document_->isAudited() && !inReview_; }
    bool needsReview() const;
    bool mayAudit() const;
    // Runs an action of the user on the open document; a check that fails takes him to the place to mend.
    bool perform(const QString& failurePrefix, const std::function<void()>& action);
    // The same for an action that saves the document, perhaps under another number.
    bool performSave(const QString& failurePrefix, const std::function<void()>& action);
    // The same for one that changes it: nothing happens while it can't be edited, and all is shown
    // afterwards.
    virtual void edit(const std::function<void()>& action);
    void print();
    void focusAudit(); // the step that is left, unless it is done

    const DocumentLayout& described() const { return layout_; }
    const QString& code() const { return layout_.code; }
    CommandBar* commands() { return commands_; }
    QLineEdit* numberBox() { return number_; }
    FieldForm* headerForm() { return header_; }
    FieldForm* footerForm() { return footer_; }
    FieldForm* formOf(const QString& field); // the one of both with its box; none without
    DataGrid* grid() { return grid_; }       // none without lines
    // The row above the lines. Its middle takes the room that is left.
    QHBoxLayout* lineTools() { return lineTools_; }
    QHBoxLayout* lineToolsMiddle() { return lineToolsMiddle_; }
    QPushButton* addLineTool(const QString& text, const QString& name, const std::function<void()>& run);
    QPushButton* addAuditButton(const QString& text, const QString& name, const std::function<void()>& run);
    // A command that offers several ways of changing the document.
    QMenu* addCommandMenu(const QString& name, const QString& icon, const QString& text);
    QAction* addMenuItem(QMenu* menu, const QString& name, const QString& text,
                         const std::function<void()>& run);
    void addCustomizing(); // the commands for columns and hot keys
    void placeBesideLines(QWidget* panel, Qt::Edge edge, int width);
    void placeBelowLines(QWidget* panel, int stretch = 0);

    void closeEvent(QCloseEvent* event) override;

private:
    void buildNumberBox();
    void buildLineTools();
    void buildGrid();
    QLayout* buildCommands();
    QLayout* buildBottom();
    QPushButton* placeAuditButton(const QString& text, const QString& name);
    void follow(FieldForm* form);
    void followGrid();
    void numberEdited();
    void showOpened();
    void leaveNumberBox();
    bool run(const QString& failurePrefix, const std::function<void()>& action);
    bool isNumberMeant(const QString& text);
    void browse(bool back);
    bool lacksRight(const QString& action);
    void save();
    void post(Posting posting);
    void removeDocument();
    void exportLines();
    void designPrint();
    void showVoucher();
    void addLine();
    void deleteLine();
    void goTo(const KeyTarget& target);

    std::unique_ptr<Document> document_;
    WindowAsker asker_{this};
    DocumentLayout layout_;
    QLineEdit* number_;
    CommandBar* commands_;
    FieldForm* header_;
    FieldForm* footer_;
    QHBoxLayout* lineTools_;
    QHBoxLayout* lineToolsMiddle_;
    QList<QPushButton*> whenEditable_, whenAudited_;
    QList<QAction*> menus_; // likewise
    DataGrid* grid_ = nullptr;
    QGridLayout* auditButtons_ = nullptr; // only in the usual arrangement, as the next three
    QPushButton* audit_ = nullptr;
    QPushButton* unaudit_ = nullptr;
    QPushButton* voucher_ = nullptr;
    class HotKeys* hotKeys_;
    bool inReview_ = false;
};

// Shows a document's window as a dialog, until it is closed. Without a number it begins a new document.
void showInDialog(QWidget* owner, DocumentForm& form, const QString& number = {});
