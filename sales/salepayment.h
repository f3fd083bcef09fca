#pragma once
#include "sales/sale.h"

// How a settlement method pays: LX of the methods and of the settlement lines.
namespace PaidBy {
enum Kind {
    Cash = 0, // the only one that gives change
    Deposit = 1,
    StoredValue = 2,
    InsuranceCard = 3,
    Voucher = 4,
    Alipay = 5,
    WeChatPay = 6,
    Points = 8,
    SeveralAccounts = 9, // never on a line: the sale's method when several were used
};
}

// Points, vouchers and what lies on a card were never money in the drawer.
bool isMoney(const RowView& payment);
double moneyIn(const Dataset& payments);
// Of a sale that was corrected to less, or is deleted: "请退还顾客20元(现金12，存款8)！", or "".
QString moneyGoingBack(const Dataset& payments, bool isDeleted = false);
// Has come, whatever becomes of the sale. What somebody types in the office he may type again.
bool isFromPhone(const RowView& payment);

// What the office says that a sale has received which it corrects: the till doesn't ask for it again.
QVariant receivedBefore(const RowView& sale, const RowView& payment);

// What a customer may pay with vouchers.
struct VoucherOffer {
    bool inUse = false;    // else a voucher line is a line like others
    bool byNumber = false; // vouchers are entered one by one, amounts can't be typed
    bool open = false;     // to this customer and this amount
    double limit = 0;
    QString hint; // what he may use, and what buying more would bring
};
// From the options of the account set; the amount is that of the whole sale.
VoucherOffer offeredVouchers(const RowView& options, double amount, double nonDiscountable, bool isMember);
double mostByVoucher(const Sale& sale); // at a till; without limit where vouchers are like other payments

// Payments that somebody else collects. The request is stored with the sale (QQLX, QQJE) right before money
// can move, which makes the sale's number final, and stays until its end is known: every till sees that the
// customer may have paid.
struct PaymentServices {
    enum Request { Open, Refused, Paid };
    using Keep = std::function<void(Request)>;
    // Collects an amount by Alipay or WeChat Pay. False when the cashier gave up.
    std::function<bool(int kind, double amount, const Keep& keep)> payByPhone = {};
    // Settles the stored sale with the medical insurance and fills in who is insured, before the request is
    // kept, and what the insurance answered, a row of YB_JSXX.
    std::function<void(const Row& answer, const std::function<void()>& keep)> settleInsurance = {};
    // Fills in what the insurance has settled of this sale by its own account, if it has.
    std::function<bool(const Row& answer)> findSettlement = {};
};

// Money that came by phone or from the medical insurance, or may have come: a condition for "XSD_ZB Z".
extern const QString someMoneyCame;
// Ends the open request of a stored sale, if it has one. False when the sale knows of no such payment.
bool answerRequest(const QString& sale, int kind, bool paid);

// Splits the amount due of a sale over the settlement methods. The sale itself gets the lines with finish();
// until then it holds only what was collected for good: by phone, from the medical insurance, or before
// somebody began to correct it.
class SalePayment {
public:
    explicit SalePayment(Sale& sale, PaymentServices services = {});

    Dataset lines; // one for each method
    const Sale& sale() const { return sale_; }
    const VoucherOffer& vouchers() const { return vouchers_; }

    double due() const { return sale_.head().number("YJS"); }
    double received() const { return lines.sum("SK"); }
    double change() const { return lines.sum("ZL"); }
    double paid() const { return lines.sum("JSJE"); }
    double open() const { return snapped(due() - paid()); }
    double goesBack() const; // in money, of what a sale had received that was corrected to less
    Row usualLine();         // where the cashier most likely types

    // Before a typed SK or PH is stored; a Failure refuses it.
    void checkAmount(const RowView& line, double amount) const;
    void checkNumber(const RowView& line) const;
    void amountChanged(const Row& line); // after a typed SK was stored

    double pointsLeft() const; // of a member
    double cardValue() const;  // likewise
    bool takesPoints() const;
    double payWithPoints(); // answers how many were used
    void addVoucher(const QString& number);
    // These answer false when the cashier gave up.
    bool takesPhones() const { return bool(services_.payByPhone); }
    bool takesInsurance() const { return bool(services_.settleInsurance); }
    bool payByPhone(int kind);
    void settleInsurance();

    // "[微信支付]17.8元" was asked for, and nobody knows whether it came; "" without such a request. The
    // cashier finds out before anything else is paid, and the line notes who said that it came.
    QString openRequest() const;
    void answerRequest(bool paid);

    void reset();
    void finish();
    void leave(); // the dialog, without paying
    void abandon();

private:
    void offerMethods();
    Row lineOf(int kind);
    void recalculate();
    double toBePaid() const;                   // besides what was only filled in
    double leftFor(const RowView& line) const; // by all others
    double insuredAmount() const;
    bool isInsured() const;
    void forgetRequest();
    void learnSaved();
    void requireNoRequest();
    void keepRequest(const Row& line, double amount, PaymentServices::Request request);
    void takeInsurance(const RowView& answer);
    void takeBackWriteDown();
    bool isFromElsewhere(const RowView& line) const; // by phone or from the medical insurance
    bool isCollected(const RowView& line) const;
    void keepCollected();
    void dropSpentVouchers();
    void saveCollected();
    void chooseMethod();

    Sale& sale_;
    const Dataset before_; // how it was paid
    const PaymentServices services_;
    VoucherOffer vouchers_;
    QString filledIn_;       // the method whose amount nobody has typed
    bool isUnasked_ = false; // the request may have been stored, but nobody was asked for money
};
