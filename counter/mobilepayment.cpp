#include "counter/mobilepayment.h"

#include "core/device/program.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/busy.h"

#include <QDomDocument>
#include <QLockFile>
#include <QSaveFile>
#include <QUrl>
#include <QXmlStreamWriter>

namespace {

struct ServiceInfo {
    QString name, files, argument;
};

const ServiceInfo& infoOf(MobileService service) {
    static const ServiceInfo alipay{"支付宝支付", "AliPay", "Ali"}, weChatPay{"微信支付", "WxPay", "Wx"};
    return service == MobileService::Alipay ? alipay : weChatPay;
}

QString folder() {
    return FormDM->DataFolder + "/Ali_Wx_Pay/";
}

// The files of a payment. They stay until its end is known and stored.
struct Exchange {
    QString request, reply;

    // The two that the payment program knows.
    explicit Exchange(MobileService service)
        : request(folder() + infoOf(service).files + "In.xml"),
          reply(folder() + infoOf(service).files + "Out.xml") {}
    // Those of a sale whose payment was cut off, put aside when another sale was paid.
    Exchange(MobileService service, const QString& sale) : Exchange(service) {
        const QString mark = "-" + QString::fromLatin1(QUrl::toPercentEncoding(sale)) + ".xml";
        request.replace(".xml", mark);
        reply.replace(".xml", mark);
    }

    void remove() const {
        for (const QString& file : {request, reply})
            if (QFile::exists(file) && !QFile::remove(file))
                throw Failure("不能删除文件[" + file + "]！");
    }
};

// The values of a file by the names of their elements; none when it is missing or damaged.
std::optional<QHash<QString, QString>> readValues(const QString& path) {
    QFile file(path);
    QDomDocument document;
    if (!file.open(QIODevice::ReadOnly) || !document.setContent(&file))
        return {};
    QHash<QString, QString> values;
    for (QDomElement element = document.documentElement().firstChildElement(); !element.isNull();
         element = element.nextSiblingElement())
        values[element.tagName()] = element.text();
    return values;
}

QString saleOf(const Exchange& exchange) {
    return readValues(exchange.request).value_or(QHash<QString, QString>()).value("out_trade_no");
}

// The payment program knows one request at a time: one that was cut off gives way to the next sale's.
void putAside(MobileService service) {
    const Exchange exchange(service);
    const QString sale = saleOf(exchange);
    if (sale.isEmpty())
        return;
    const Exchange kept(service, sale);
    kept.remove();
    QFile::rename(exchange.reply, kept.reply);
    QFile::rename(exchange.request, kept.request);
}

struct Request {
    QString code;
    double amount;
};

void writeRequest(MobileService service, const RowView& header, const Request& request) {
    const bool alipay = service == MobileService::Alipay;
    QSaveFile file(Exchange(service).request);
    if (!file.open(QIODevice::WriteOnly))
        throw Failure("不能写入文件[" + file.fileName() + "]！");
    QXmlStreamWriter xml(&file);
    xml.setAutoFormatting(true);
    xml.writeStartDocument();
    xml.writeStartElement(infoOf(service).files + "In");
    xml.writeTextElement("out_trade_no", header.text("ID"));
    xml.writeTextElement("auth_code", request.code);
    xml.writeTextElement(alipay ? "total_amount" : "total_fee", ShortestNumber(request.amount));
    if (alipay)
        xml.writeTextElement("subject", "条码支付");
    xml.writeTextElement("body", header.text("ZY"));
    if (alipay) {
        xml.writeTextElement("operator_id", FormDM->UserCode);
        xml.writeTextElement("store_id", header.text("BMBM"));
    }
    xml.writeEndDocument();
    if (!file.commit())
        throw Failure("不能写入文件[" + file.fileName() + "]！");
}

// Returns when the money is there.
void collect(MobileService service, const QString& program) {
    const WaitCursor cursor;
    RunAndWait(program, {infoOf(service).argument});
    const Exchange exchange(service);
    if (!QFile::exists(exchange.reply))
        throw Failure("支付失败,请安装.net Framework4.0及以上版本");
    const auto reply = readValues(exchange.reply);
    if (!reply || !reply->contains("retCode"))
        throw Failure("支付程序的回复无法识别，请核对顾客是否已经付款！");
    if (reply->value("retCode") == "1") {
        exchange.remove();
        throw Failure(reply->value("retMessage"));
    }
}

void putOnLine(const Row& line, double amount) {
    line.set("SK", amount);
    line.set("JSJE", amount);
}

Row lineOf(MobileService service, const QString& sale, Dataset& settlement) {
    if (const Row line = settlement.find({{"LX", int(service)}}))
        return line;
    const Dataset methods = FormDM->MainConnection->select(
        "select * from BM_JSFS where LX = ? order by QY_FLAG desc, BM", {int(service)});
    const Row line = settlement.append();
    if (!methods.isEmpty())
        line.copyFrom(methods.at(0), {"BM", "MC", "KM1BM", "KM2BM", "KM3BM", "KMBM", "KMQC"});
    line.set("LX", int(service));
    line.set("ID", sale);
    line.set("XH", settlement.count());
    return line;
}

} // namespace

QString nameOf(MobileService service) {
    return infoOf(service).name;
}

bool payByMobile(MobileService service, const RowView& header, Dataset& settlement,
                 const MobilePaymentSteps& steps) {
    const QString name = nameOf(service);
    const Row line = settlement.find({{"LX", int(service)}});
    if (!line)
        throw Failure("没有找到与[" + name + "]相对应的结算方式！");
    if (line.number("SK") > 0)
        throw Failure("已支付成功，不能重复支付！");
    if (!QDir(folder()).exists())
        throw Failure("请先配置[" + name + "]的相关参数！");
    const QString program = folder() + "Ali_Wx_Pay.exe";
    if (!QFile::exists(program))
        throw Failure("[" + program + "]文件不存在！");
    const double amount = RoundMoney(header.number("YJS") - settlement.sum("SK"));
    if (amount <= 0)
        throw Failure("没有需要支付的金额！");
    const auto code = steps.askCode();
    if (!code || code->isEmpty())
        return false;

    // The back office and the till of one workstation use the same files.
    QLockFile lock(folder() + "payment.lock");
    lock.setStaleLockTime(0);
    if (!lock.tryLock())
        throw Failure("另一笔支付正在进行，请稍后再试！");
    steps.save();
    putAside(service);
    // Before the request: a reply left behind must never answer for this sale.
    Exchange(service).remove();
    writeRequest(service, header, {*code, amount});
    collect(service, program);
    putOnLine(line, amount);
    try {
        steps.save();
    } catch (const Failure& failure) {
        throw Failure(QString("[%1]已收款%2元，请不要重复收款！\n销售单暂时没有保存：%3")
                          .arg(name, ShortestNumber(amount), failure.text()));
    }
    Exchange(service).remove();
    return true;
}

QString recoverMobilePayments(const RowView& header, Dataset& settlement, const std::function<void()>& save) {
    const QString sale = header.text("ID");
    QStringList unknown;
    for (const MobileService service : {MobileService::Alipay, MobileService::WeChatPay}) {
        for (const Exchange& exchange : {Exchange(service), Exchange(service, sale)}) {
            const auto request = readValues(exchange.request);
            if (!request || request->value("out_trade_no") != sale)
                continue;
            const RowView stored = settlement.find({{"LX", int(service)}});
            const auto reply = readValues(exchange.reply);
            if (!stored || stored.number("SK") <= 0) {
                const QString amount = request->value("total_amount", request->value("total_fee"));
                if (!reply || !reply->contains("retCode")) {
                    unknown << QString("[%1]%2元").arg(nameOf(service), amount);
                    continue;
                }
                if (reply->value("retCode") != "1") {
                    putOnLine(lineOf(service, sale, settlement), amount.toDouble());
                    save();
                }
            }
            exchange.remove();
        }
    }
    if (unknown.isEmpty())
        return {};
    return QString("本单发起过%1，但没有收到支付结果，请核对顾客是否已经付款！").arg(unknown.join("、"));
}
