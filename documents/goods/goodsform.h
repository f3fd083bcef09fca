#pragma once
#include "documents/departmentform.h"
#include "documents/goods/goodsdocument.h"

// The window of a document with drugs: bar-code box, pickers, pictures, and the findings of a review.
class GoodsForm : public DepartmentForm {
public:
    GoodsForm(std::unique_ptr<GoodsDocument> document, const DocumentLayout& layout, QWidget* parent);
    GoodsDocument& document() { return static_cast<GoodsDocument&>(DocumentForm::document()); }
    void review(const QString& number, const QString& word) override;

protected:
    void edit(const std::function<void()>& action) override;
    void refresh() override;
    void showCurrentLine() override;
    void focusOn(const CheckFailure& failure) override;
    void lineButton(const Row& line, const QString& field) override; // of drug and storehouse
    void runCommand(int command) override;
    virtual QStringList pickDrugs();
    virtual void leaveScanBox();                      // by the Enter key, when all drugs are scanned
    virtual void focusLines() { grid()->setFocus(); } // once a command has put drugs there

    QLineEdit* scanBox() { return scanBox_; } // none when the layout has none
    QLabel* drugName() { return drugName_; }
    void enterDiscount();                     // of the whole document
    void enterOutgoingCodes(const Row& line); // of its packs, by the supervision's dialog
    // Adds the lines of a workbook, by the kept mapping of the document's kind. It may say what drug it is
    // and these fields, which users type.
    void importLines(const QString& typed);

    FieldForm* findings_ = nullptr; // about the current line, from whoever looks it over

private:
    void buildScanBox();
    void enterScan();
    void goBehindDrug(const RowView& line);
    void enterPickedDrugs(const QStringList& drugs); // into the current line and new ones
    void showPictures();
    void addFindings(const QString& word);

    QLineEdit* scanBox_ = nullptr;
    QLabel* drugName_;
};
