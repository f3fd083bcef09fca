#pragma once
#include "core/data/dataset.h"

#include <functional>
#include <optional>

// Customers who pay with their phones. The money is collected by a program of its own in the data folder's
// "Ali_Wx_Pay": it finds a request file there and leaves a reply file.

enum class MobileService { Alipay = 5, WeChatPay = 6 }; // as settlement lines have it in LX
QString nameOf(MobileService service);                  // "支付宝支付", "微信支付"

struct MobilePaymentSteps {
    // The code on the customer's phone; nothing when the cashier gives up.
    std::function<std::optional<QString>()> askCode;
    // Brings the totals up to date and stores the sale with its settlement lines. Runs before the money is
    // asked for, which makes the sale's number final, and once more as soon as it is there.
    std::function<void()> save;
};

// Collects what the other settlement lines leave open and puts it on the line of this service. Answers false
// when the cashier gave up; a Failure says why nothing was paid.
bool payByMobile(MobileService service, const RowView& header, Dataset& settlement,
                 const MobilePaymentSteps& steps);

// For an unposted sale that is opened again: puts money on its line that was taken while the till went down,
// and saves. Answers what the cashier has to check, mostly "".
QString recoverMobilePayments(const RowView& header, Dataset& settlement, const std::function<void()>& save);
