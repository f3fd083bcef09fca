#pragma once
#include "core/device/customerdisplay.h"
#include "counter/counterform.h"
#include "sales/salepayment.h"

// The cashier's screen: one sale after the other, scanned, paid and posted without a mouse.
class TFormXS_XSD_POS : public CounterForm {
public:
    explicit TFormXS_XSD_POS(QWidget* parent);

    void begin(const QString& number) override;
    void showDocument(const QString& number) override;
    // Nobody keeps a queue waiting for a question: what was scanned waits among the held sales.
    bool mayDropDocument() override;

protected:
    void startNext() override;
    void runCommand(int command) override;
    void showCurrentLine() override;

private:
    Sale& sale() { return static_cast<Sale&>(document()); }
    QWidget* buildLastSale();

    void finishSale();
    bool takePayment();
    PaymentServices paymentServices();
    void showSettlement();
    void afterPosting(double cash);
    void showLastSale(const RowView& header);
    QString giveBack();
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
    Rests<> drawer_;
    double shownDue_ = 0;
    QString goesBack_;        // once the sale is posted
    double toGiveBack_ = 0;   // until the sale is put aside, which may take several attempts
    QString insuredCustomer_; // whose insurance card was read for this sale
    QLabel* insured_;
    QLineEdit *lastDue_, *lastReceived_, *lastChange_;
    QCheckBox* sound_;
};
