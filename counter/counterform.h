#pragma once
#include "core/data/rest.h"
#include "core/device/port.h"
#include "counter/scanner.h"
#include "sales/salesform.h"

#include <QPointer>

class QGridLayout;

// What fits a counter's full screen: the header, the widths of the columns and the amounts below them.
DocumentLayout counterLayout(const QList<GridColumn>& columns, const QString& dueCaption,
                             const QString& salesmanRight = {}); // without which he is the user himself

// A window of the counter: customer after customer, scanned, settled and posted without a mouse.
class CounterForm : public SalesForm {
public:
    virtual void begin(const QString& number); // "" for a new document
    void showDocument(const QString& number) override;
    bool mayDropDocument() override;
    void pressAudit() override;
    void pressUnaudit() override {} // that is for the back office

protected:
    bool printNow() override;
    CounterForm(std::unique_ptr<SalesDocument> document, const DocumentLayout& layout, QWidget* parent,
                int stepsInRow);

    static int scaled(int pixels); // for the size of this screen
    // The steps stand in the lower right corner, beginning with the one that posts.
    enum class Offered { Always, Unaudited, Audited };
    QPushButton* addStep(const QString& text, const QString& name, Offered when,
                         const std::function<void()>& run);
    QCheckBox* addChoice(const QString& text, const QString& name, const QString& key, bool preset);
    QHBoxLayout* bottom() { return bottom_; } // its left is free

    virtual void startNext();
    void tell(const QString& text); // without a question
    void printReceipt();            // offered again until it is there or nobody wants it
    void refresh() override;
    void runCommand(int command) override;
    void beginEntry() override;
    void lineButton(const Row& line, const QString& field) override;
    void leaveScanBox() override;
    void focusLines() override { focusScanBox(); }
    bool event(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent*) override { focusScanBox(); }
    void closeEvent(QCloseEvent* event) override;

private:
    SalesDocument& sales() { return static_cast<SalesDocument&>(document()); }
    // Where the cursor returns after every dialog, step and finished cell.
    void focusScanBox() { scanBox()->setFocus(); }
    bool isLate(); // nothing could begin while the server was away: whatever the cashier does next begins it
    bool takeScan(const QString& code);
    bool enterScan(const QString& text);
    bool enterTypedScan();
    bool typeIntoScanBox(QKeyEvent& key);
    void enlargeFonts();
    QLayout* buildCommands();
    QWidget* buildAmounts();

    const int stepsInRow_;
    QHBoxLayout *choices_, *bottom_;
    QGridLayout* steps_;
    QList<std::pair<QPushButton*, Offered>> offers_;
    QLabel* date_;
    QPointer<QLabel> notice_;
    bool beganHere_ = false;      // the document, rather than being taken up again
    Rests<DeviceSilent> printer_; // one that is stopped says so at once
    Scanner scanner_{scanBox(), [this](const QString& code) { return takeScan(code); }};
};
