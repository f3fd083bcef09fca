#pragma once
#include "exchange/supervision/codebills.h"

#include <QWidget>

class ChoiceBox;
class ChoiceRow;
class CommandBar;
class PeriodBar;
class QAction;
class QPlainTextEdit;
class QPushButton;

// Hands the supervision codes of audited documents to the platform, and looks after its client.
class TFormGSP_Export : public QWidget {
public:
    explicit TFormGSP_Export(QWidget* parent = nullptr);

private:
    CommandBar* makeCommands();
    QLayout* makeFilters();
    QLayout* makeSettings();
    QWidget* makeGrid();
    void hostChanged();

    void search();
    void searchAgain();
    void SetAllSelected(bool selected);
    void requireBills() const;
    // What is refused of one document goes into the list of errors. False when the user stopped it.
    bool forEachBill(const QString& doing, const std::function<void(const CodeBill&, const RowView&)>& work);
    void upload();
    void markBills();
    void writeDropFiles();
    void exportBills();
    void createClient();

    Dataset bills_;
    bool wasSearched_ = false;
    PeriodBar* period_;
    ChoiceBox *department_, *kind_, *host_;
    ChoiceRow* interface_;
    QAction* upload_;
    QPushButton *test_, *create_;
    QPlainTextEdit* errors_;
};
