/*
 * Collects a phone payment through a separate program, with a request file and a reply file as the
 * only exchange of data. payByMobile takes the lock, settles what an earlier payment left behind,
 * stores the sale as open, writes the request, runs the program and stores the outcome before it
 * removes the files. That order lets a broken-off payment be picked up later: files that are still
 * there lead learnPayments back to the sale. Both ways in, payByMobile and learnMobilePayments,
 * need the lock before they touch the files of an earlier payment.
 */
#include "counter/mobilepayment.h"

#include "core/data/doubt.h"
#include "core/device/program.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/busy.h"

#include <QDomDocument>
#include <QSaveFile>
#include <QXmlStreamWriter>

#include <sys/file.h>

namespace {

// files begins the file names and the request's root element; argument tells the payment program
// which service to use.
struct ServiceInfo {
    QString name, files, argument;
};

// Whatever isn't Alipay is treated as WeChat, so a further service needs a case here.
const ServiceInfo& infoOf(MobileService service) {
    static const ServiceInfo alipay{"支付宝支付", "AliPay", "Ali"}, weChatPay{"微信支付", "WxPay", "Wx"};
    return service == MobileService::Alipay ? alipay : weChatPay;
}

QString folder() {
    return FormDM->DataFolder + "/Ali_Wx_Pay/";
}

// One payment at a time goes through the files, whose names are fixed. The payment program holds the turn
// too: when its till goes down, its reply mustn't answer for the next customer.
class Turn {
public:
    Turn() : file_(folder() + "payment.lock") {
        // LOCK_NB makes a second till fail at once instead of waiting. A file that can't be opened
        // counts as a turn not gained.
        isMine_ = file_.open(QIODevice::ReadWrite) && flock(file_.handle(), LOCK_EX | LOCK_NB) == 0;
    }
    bool isMine() const { return isMine_; }
    // A flock belongs to the open file, not to the process: a program that inherits this handle
    // keeps the lock after the till has gone.
    int handle() const { return file_.handle(); }

private:
    QFile file_;
    bool isMine_;
};

// They stay until the end of the payment is known and stored.
struct Exchange {
    QString request, reply;

    explicit Exchange(MobileService service)
        : request(folder() + infoOf(service).files + "In.xml"),
          reply(folder() + infoOf(service).files + "Out.xml") {}

    void remove() const {
        // A file that can't be deleted is an error, because an old reply would be read as the
        // answer to the next request.
        for (const QString& file : {request, reply})
            if (QFile::exists(file) && !QFile::remove(file))
                throw Failure("不能删除文件[" + file + "]！");
    }
};

using Values = QHash<QString, QString>;

// The values of a file by the names of their elements; none when it is missing or damaged.
Values readValues(const QString& path) {
    QFile file(path);
    QDomDocument document;
    Values values;
    if (!file.open(QIODevice::ReadOnly) || !document.setContent(&file))
        return values;
    for (QDomElement element = document.documentElement().firstChildElement(); !element.isNull();
         element = element.nextSiblingElement())
        values[element.tagName()] = element.text();
    return values;
}

void writeRequest(const MobilePayment& payment, const QString& code) {
    const bool alipay = payment.service == MobileService::Alipay;
    // QSaveFile puts the file in place only at commit, so the payment program can't find a
    // half-written request.
    QSaveFile file(Exchange(payment.service).request);
    if (!file.open(QIODevice::WriteOnly))
        throw Failure("不能写入文件[" + file.fileName() + "]！");
    QXmlStreamWriter xml(&file);
    xml.setAutoFormatting(true);
    xml.writeStartDocument();
    xml.writeStartElement(infoOf(payment.service).files + "In");
    // Leads back to the sale when learnPayment reads this file after a breakdown.
    xml.writeTextElement("out_trade_no", payment.sale.text("ID"));
    xml.writeTextElement("auth_code", code);
    xml.writeTextElement(alipay ? "total_amount" : "total_fee", ShortestNumber(payment.amount));
    if (alipay)
        xml.writeTextElement("subject", "条码支付");
    xml.writeTextElement("body", payment.sale.text("ZY"));
    if (alipay) {
        xml.writeTextElement("operator_id", FormDM->UserCode);
        xml.writeTextElement("store_id", payment.sale.text("BMBM"));
    }
    xml.writeEndDocument();
    if (!file.commit())
        throw Failure("不能写入文件[" + file.fileName() + "]！");
}

// Answers why nothing was paid, "" once the money is there.
QString collect(const MobilePayment& payment, const QString& program, const Turn& turn) {
    const WaitCursor cursor;
    RunAndWait(program, {infoOf(payment.service).argument}, turn.handle());
    const Values reply = readValues(Exchange(payment.service).reply);
    const QString result = reply.value("retCode").trimmed();
    // Thrown past the rest of payByMobile: the sale stays open and the files stay, so a later
    // learnPayments can still settle it.
    if (result.isEmpty())
        throw LostAnswer("没有收到支付结果，请核对顾客是否已经付款！");
    // Only "1" is a refusal; any other code that isn't empty counts as paid, here as in
    // learnPayment.
    if (result != "1")
        return {};
    // A refusal without a message needs a text of its own, since "" would mean paid.
    const QString reason = reply.value("retMessage");
    return reason.isEmpty() ? "支付失败！" : reason;
}

// Once the turn is there, no reply comes any more: without one, the sale goes on keeping its request.
QString learnPayment(MobileService service) {
    const Exchange exchange(service);
    const Values request = readValues(exchange.request), reply = readValues(exchange.reply);
    const QString sale = request.value("out_trade_no"), result = reply.value("retCode").trimmed();
    bool isKnown = true;
    if (!sale.isEmpty() && !result.isEmpty())
        isKnown = answerRequest(sale, int(service), result != "1");
    // Comes after answerRequest: if that throws, both files are still there for another try.
    exchange.remove();
    if (isKnown || result == "1")
        return {};
    // The request holds total_amount for Alipay and total_fee for WeChat, so the second is the
    // fallback.
    return QString("单据[%1]的顾客已用[%2]付款%3元，但该单没有记录这笔收款，请核对后退还顾客！")
        .arg(sale, nameOf(service), request.value("total_amount", request.value("total_fee")));
}

QString learnPayments() {
    QStringList texts;
    for (const MobileService service : {MobileService::Alipay, MobileService::WeChatPay})
        if (const QString text = learnPayment(service); !text.isEmpty())
            texts << text;
    return texts.join('\n');
}

} // namespace

QString nameOf(MobileService service) {
    return infoOf(service).name;
}

bool payByMobile(const MobilePayment& payment) {
    const QString name = nameOf(payment.service);
    if (!QDir(folder()).exists())
        throw Failure("请先配置[" + name + "]的相关参数！");
    const QString program = folder() + "Ali_Wx_Pay.exe";
    if (!QFile::exists(program))
        throw Failure("[" + program + "]文件不存在！");
    // Asked before the lock is taken, so waiting for the customer's phone blocks no other till,
    // and giving up leaves nothing to undo.
    const auto code = payment.askCode();
    if (!code || code->isEmpty())
        return false;

    const Turn turn;
    if (!turn.isMine())
        throw Failure("上一笔支付还没有结束，请稍后再试！");
    // Stops the new payment so that the cashier reads the message. The old files are gone by then,
    // and nothing of this sale has been stored.
    if (const QString text = learnPayments(); !text.isEmpty())
        throw Failure(text);
    // Stored before the request exists: if the till goes down from here on, the sale already shows
    // an open payment.
    payment.keep(PaymentServices::Open);
    writeRequest(payment, *code);
    const QString refusal = collect(payment, program, turn);
    // Stored before the files go. After a breakdown between the two steps, the files give the same
    // answer again.
    payment.keep(refusal.isEmpty() ? PaymentServices::Paid : PaymentServices::Refused);
    Exchange(payment.service).remove();
    if (!refusal.isEmpty())
        throw Failure(refusal);
    return true;
}

QString learnMobilePayments() {
    const bool anyLeft = QFile::exists(Exchange(MobileService::Alipay).request) ||
                         QFile::exists(Exchange(MobileService::WeChatPay).request);
    // The temporary Turn lives until the end of the whole statement, so the lock is held while
    // learnPayments runs; moving isMine() into a variable of its own would release it too early.
    // When another till has the turn, the files are left alone.
    return anyLeft && Turn().isMine() ? learnPayments() : QString();
}
