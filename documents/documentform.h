#pragma once
#include "core/print/report.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/fieldform.h"
#include "core/ui/windows.h"
#include "documents/document.h"

class QHBoxLayout;
class QLabel;
class QLineEdit;
class QPushButton;

// What a document's window shows.
struct DocumentLayout {
    QString name;    // of the form, as in its settings
    QString caption; // "采购入库单"
    QList<QList<FieldBox>> header;
    QList<GridColumn> columns;
    QStringList sums;    // columns with a sum below them
    QString costColumns; // "[DJ][JE]": hidden from users who may not see cost
    QList<QList<FieldBox>> footer;
    QString amountField;         // of the header, printed in words
    QString partners;            // whom the button beside DWBM offers, "GHS" or "KH"
    QStringList balances;        // of the partner, shown above the lines: "YINSYE"
    QString posts;               // of the staff that JBRBM offers: "库管岗"
    QString code = {};           // of hot keys, columns and print format; empty: that of the document
    QString firstCell = "YPBM";  // where the entry of a line begins
    QString countField = "YPMC"; // the number of lines stands below it
    QString numberCaption = "单号：";
};

// For the header of documents that come with an invoice.
FieldBox invoiceKindBox();

// The window of one kind of document: number box, commands, header, lines, audit. A kind adds its own
// commands and buttons; what it does to the document is the document's own matter.
class DocumentForm : public QWidget, public DocumentHolder {
    Q_OBJECT
public:
    DocumentForm(std::unique_ptr<Document> document, const DocumentLayout& layout, QWidget* parent);

    void showDocument(const QString& number) override;
    QString documentNumber() const override { return document_->number(); }
    void pressAudit() override;
    void pressUnaudit() override;
    Document& document() { return *document_; }

protected:
    // For windows that arrange their parts otherwise, and end with a refresh().
    struct NotArranged {};
    DocumentForm(std::unique_ptr<Document> document, const DocumentLayout& layout, QWidget* parent,
                 NotArranged);

    // Called after every change of what is shown: another document, an audit, a department.
    virtual void refresh();
    virtual void headerButton(const QString& field);
    virtual void lineButton(const Row&, const QString&) {}
    virtual void runCommand(int command); // of a hot key
    virtual void beginEntry();            // of a new document
    virtual void leaveScanBox();          // by the Enter key, when all drugs are scanned
    virtual void showCurrentLine();       // after every change of the lines, too
    virtual void completeReport(Report&) {}
    virtual Asker& asker() { return asker_; }
    virtual bool mayAudit() { return canEdit(); }

    // Runs an action of the user on the open document; a check that fails takes him to the place to mend.
    bool perform(const QString& failurePrefix, const std::function<void()>& action);
    // The same for an action that saves the document, perhaps under another number.
    bool performSave(const QString& failurePrefix, const std::function<void()>& action);
    void startNew();
    virtual bool canEdit() const { return document_->isOpen() && !document_->isAudited(); }
    void print();
    virtual bool printNow(); // false when it was only shown
    Report report();
    void addCustomizing(); // the commands for columns and hot keys
    const QString& code() const { return layout_.code; }
    CommandBar* commands() { return commands_; }
    QLineEdit* numberBox() { return number_; }
    QLineEdit* scanBox() { return barCode_; }
    QLabel* drugName() { return drugName_; }
    void addAuditButton(const QString& text, const QString& name, const std::function<void()>& run);
    QPushButton* addLineTool(const QString& text, const QString& name, const std::function<void()>& run);
    QHBoxLayout* lineTools() { return lineTools_; }
    DataGrid* grid() { return grid_; }
    FieldForm* headerForm() { return header_; }
    FieldForm* footerForm() { return footer_; }
    void enterDiscount(); // of the whole document
    void focusAudit(); // the step that is left, unless it is done
    // Takes codes from a picker for the current line and those after it.
    void enterPickedDrugs(const QStringList& drugs);

    void closeEvent(QCloseEvent* event) override;

private:
    void buildNumberBox();
    void buildLineTools();
    void buildGrid();
    QLayout* buildCommands();
    QLayout* buildBottom();
    void follow(FieldForm* form);
    void followGrid();
    void loadDepartmentLists();
    void showBalances();
    void showPictures();
    void leaveNumberBox();
    void browse(bool back);
    void save();
    void post(Posting posting);
    void removeDocument();
    void exportLines();
    void designPrint();
    void deleteLine();
    void enterScan();
    void goToField(int command);
    void focusOn(const CheckFailure& failure);

    std::unique_ptr<Document> document_;
    WindowAsker asker_{this};
    DocumentLayout layout_;
    QLineEdit* number_;
    CommandBar* commands_;
    QHBoxLayout* lineTools_;
    QHBoxLayout* auditButtons_;
    FieldForm* header_;
    FieldForm* footer_;
    DataGrid* grid_;
    QLineEdit* barCode_ = nullptr; // only for lines of drugs, as the next one
    QLabel* drugName_ = nullptr;
    QLabel* balances_;
    QString balancesOf_;
    QPushButton* audit_ = nullptr; // only in the usual arrangement, as the next one
    QPushButton* unaudit_ = nullptr;
    QList<QPushButton*> whenAudited_;
    QString listsOf_; // the department whose staff and storehouses are offered
    class HotKeys* hotKeys_;
};
