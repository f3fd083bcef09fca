#pragma once
#include "sales/salepayment.h"

// Customers who pay with their phones. The money is collected by a program of its own in the data folder's
// "Ali_Wx_Pay": it finds a request file there and leaves a reply file.

enum class MobileService { Alipay = PaidBy::Alipay, WeChatPay = PaidBy::WeChatPay };
QString nameOf(MobileService service); // "支付宝支付", "微信支付"

struct MobilePayment {
    MobileService service;
    RowView sale; // its header
    double amount;
    // The code on the customer's phone; nothing when the cashier gives up.
    std::function<std::optional<QString>()> askCode;
    PaymentServices::Keep keep;
};
// Answers false when the cashier gave up. A Failure says why nothing was paid, or that nobody knows.
bool payByMobile(const MobilePayment& payment);

// Brings into the stored sales what the payment program answered after its till had gone down. Answers what
// the cashier has to be told, mostly "".
QString learnMobilePayments();
