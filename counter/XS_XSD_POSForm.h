/*
 * Declares a sales window for the till, driven through the hooks it overrides from SalesForm. The
 * base holds the document and sale() gives the window's own steps typed access to it. begin() or
 * showDocument() chooses the sale to work on; the private steps cover payment, holding and picking
 * up, printing and insurance. The customer display, the amount last shown on it and the insured
 * customer are state of the window.
 */
#pragma once
#include "core/device/customerdisplay.h"
#include "sales/salepayment.h"
#include "sales/salesform.h"

// The cashier's screen: one sale after the other, scanned, paid and posted without a mouse.
class TFormXS_XSD_POS : public SalesForm {
    Q_OBJECT
public:
    explicit TFormXS_XSD_POS(QWidget* parent);
    ~TFormXS_XSD_POS() override;

    void begin(const QString& number); // "" for a new sale
    void showDocument(const QString& number) override;
    void pressAudit() override;
    void pressUnaudit() override {} // that is for the back office

protected:
    void refresh() override;
    void runCommand(int command) override;
    void beginEntry() override;
    void showCurrentLine() override;
    void completeReport(Report& report) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void closeEvent(QCloseEvent* event) override;

private:
    // The cast is unchecked, so the document given to the base has to be a Sale; any other kind
    // would be undefined behaviour.
    Sale& sale() { return static_cast<Sale&>(document()); }
    void enlarge();
    QLayout* buildTools();
    QLayout* buildBottom();
    QWidget* buildAmounts();
    QWidget* buildLastSale();
    QLayout* buildButtons();
    // Writing `class` here declares QGridLayout on the spot, so no include is needed for it.
    QPushButton* addStep(class QGridLayout* grid, const QString& text, const QString& name,
                         const std::function<void()>& run);

    void startNext();
    void finishSale();
    bool takePayment();
    PaymentServices paymentServices();
    void recoverPayments();
    void showSettlement();
    void afterPosting();
    void hold();
    void pickUp();
    void printSale();
    void readInsuranceCard();
    void showInsuranceBalance(double balance);
    void forgetInsurance();

    void showDue();
    void showCustomer(CustomerDisplay::Lamp lamp, double amount);
    void say(const QString& word, double amount);

    CustomerDisplay display_;
    double shownDue_ = 0;
    QString insuredCustomer_; // whose insurance card was read for this sale
    QLabel *date_, *insured_;
    QPushButton *post_, *hold_, *pickUp_, *settlement_;
    QLineEdit *lastDue_, *lastReceived_, *lastChange_;
    QCheckBox *sound_, *fastSearch_;
};
