/*
 * Asks a web service for tables, stock and documents and sends it orders, with JSON posted over
 * HTTP. UpstreamCall carries the requests and sorts the failures; the functions above it build the
 * members, and local codes are first translated through the database. Sending an order also keeps
 * a row in DHD_TJ, written before the call and then confirmed, left in doubt or put back by its
 * outcome. UpstreamHasOrder reads that row to word the question before a second sending.
 */
#include "core/net/wholesaler.h"

#include "core/net/http.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"

#include <QJsonDocument>
#include <QJsonObject>

namespace {

// The service wants the members in their order, which QJsonObject doesn't keep.
using Members = QList<std::pair<const char*, QByteArray>>;

// QJsonDocument takes an array or an object but no bare value, so the value is wrapped in an array
// and the two brackets are cut off again: ["a"] becomes "a". Quotes and control characters come
// out escaped.
QByteArray json(const QJsonValue& value) {
    return QJsonDocument(QJsonArray{value}).toJson(QJsonDocument::Compact).sliced(1).chopped(1);
}

// The values must be JSON already, which lets a ready array such as the rows of an order go in
// unchanged.
QByteArray objectOf(const Members& members) {
    QByteArrayList lines;
    for (const auto& [name, value] : members)
        lines << "  " + json(name) + ": " + value;
    return "{\n" + lines.join(",\n") + "\n}";
}

QByteArray UpstreamCall(const QString& method, const Members& request,
                        std::chrono::seconds timeout = std::chrono::seconds(5)) {
    QNetworkRequest header(QUrl(BuildUpstreamServiceUrl() + "webService/" + method));
    header.setHeader(QNetworkRequest::ContentTypeHeader, "application/json; charset=utf-8");
    QByteArray answer;
    // A request that may have arrived keeps a type of its own, because UpstreamSendOrder must
    // treat it differently. Other failures, an HTTP error status among them, leave the answer
    // empty and end as UpstreamSilent.
    try {
        answer = httpPost(header, objectOf(request), timeout);
    } catch (const LostAnswer&) {
        throw UpstreamAnswerLost();
    } catch (const Failure&) { // told below, as an empty answer is
    }
    if (answer.trimmed().isEmpty())
        throw UpstreamSilent();
    return answer;
}

Failure nonsense() {
    return Failure("时空软件数据交换平台的应答无法识别！");
}

// Members without a value are sent too, as empty strings.
Members membersOf(const char* action, const UpstreamTable& table) {
    return {{"action", json(action)},
            {"table", json(table.name)},
            {"limit", json(table.condition)},
            {"listFields", json(table.fields)},
            {"orderFields", json(table.order)}};
}

// The condition is one text, in which a single quote would end the value early, so it is doubled:
// a'b becomes 'a''b'.
QString quoted(QString value) {
    return "'" + value.replace("'", "''") + "'";
}

// Translates the department's code into the value that the service compares with its dwbh.
QString DeptCustomerNumber(const QString& department) {
    return FormDM->MainConnection->value("select DWBH from BM_BM where BM = ?", {department}).toString();
}

// Translates a drug's code into the service's spid. Callers take an empty result as a drug that
// the service doesn't know.
QString goodsOf(const QString& drug) {
    return FormDM->MainConnection->value("select SKBM from BM_YP where BM = ?", {drug}).toString();
}

} // namespace

QString BuildUpstreamServiceUrl() {
    const QString address = FormDM->DefaultIni.text("SK", "ServerAddr").trimmed();
    if (address.isEmpty())
        return {};
    return (address.contains("http://", Qt::CaseInsensitive) ? "" : "http://") + address + ":9119/";
}

QJsonArray UpstreamGetAllTable(const UpstreamTable& table) {
    const auto reply = QJsonDocument::fromJson(UpstreamCall("GetAll", membersOf("GetAll_Table", table)));
    // Text that isn't JSON gives a null document, which is no array either and ends here too.
    if (!reply.isArray())
        throw nonsense();
    return reply.array();
}

UpstreamPage UpstreamGetPageTable(const UpstreamTable& table, int first, int count) {
    const Members request = membersOf("GetPage_Table", table) +
                            Members{{"startRecord", json(first)}, {"maxRecords", json(count)}};
    // If the answer is no object, this one is empty and both tests below fail. Going through
    // QVariant accepts the total as 12 or as "12".
    const QJsonObject reply = QJsonDocument::fromJson(UpstreamCall("GetPage", request)).object();
    bool isNumber = false;
    const int total = reply["total"].toVariant().toInt(&isNumber);
    if (!isNumber || !reply["rows"].isArray())
        throw nonsense();
    return {reply["rows"].toArray(), total};
}

QJsonArray UpstreamGetBills(const QString& department, const Period& period) {
    // Both days of the period are included, as between does in SQL.
    const QString condition = "dwbh=" + quoted(DeptCustomerNumber(department)) + " and rq between " +
                              quoted(period.from.toString(Qt::ISODate)) + " and " +
                              quoted(period.to.toString(Qt::ISODate));
    return UpstreamGetAllTable({"pf_ckhz", condition, "djbh,rq"});
}

QJsonArray UpstreamGetBillLines(const QString& number) {
    return UpstreamGetAllTable({"pf_ckmx", "djbh=" + quoted(number),
                                "spid,pihao,baozhiqi,sxrq,shl,dj,hshj,koul,je,shlv,she,hsje", "dj_sort"});
}

double UpstreamDrugStock(const QString& drug) {
    const QString goods = goodsOf(drug);
    if (goods.isEmpty())
        return -1;
    // This method answers a bare number instead of JSON. Text that can't be read as one counts as
    // 0.
    const double stock = UpstreamCall("GetString", {{"action", json("Get_Table_Recorders")},
                                                    {"table", json("hwspgx")},
                                                    {"limit", json("spid=" + quoted(goods))}})
                             .trimmed()
                             .toDouble();
    return std::isfinite(stock) ? stock : 0;
}

QList<RowView> UpstreamSendOrder(const RowView& header, const Dataset& lines) {
    const auto of = [&](const char* field) { return json(header.text(field)); };
    QByteArrayList rows;
    QList<RowView> unknown;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        // Sent as text, and used twice: as the number of the line and as its place in the order.
        const QByteArray position = json(QString::number(line.integer("XH")));
        // A line without a translated code isn't sent; the caller gets it back to tell the user.
        if (const QString goods = goodsOf(line.text("YPBM")); goods.isEmpty())
            unknown << line;
        else
            rows << objectOf({{"djbh", of("ID")},
                              {"dj_sn", position},
                              {"spid", json(goods)},
                              {"shl", json(ShortestNumber(line.number("SL")))},
                              {"dj_sort", position}});
    }
    const QByteArray day = json(header.date("RQ").toString(Qt::ISODate));
    const Members order{{"action", json("Save_SK_DHD")},
                        {"djbh", of("ID")},
                        {"duifbsh", of("BMBM")},
                        {"rq", day},
                        {"bm", of("BMMC")},
                        {"ywy", of("JBRMC")},
                        {"username", of("ZDR")},
                        {"ydhrq", day},
                        {"bendian", of("BMBM")},
                        {"ywbmid", of("BMBM")},
                        {"ywyid", of("JBRBM")},
                        {"is_zx", json("否")},
                        {"dwbh", json(DeptCustomerNumber(header.text("BMBM")))},
                        {"rows", "[" + rows.join(",\n") + "]"}};
    Database& database = *FormDM->MainConnection;
    const auto forget = [&] { database.execute("delete from DHD_TJ where ID = ?", {header.value("ID")}); };
    // Kept so that a refusal can put the former state back.
    const Dataset before =
        database.select("select SJ, ZT from DHD_TJ where ID = ?", {header.value("ID")}, "DHD_TJ");
    // The row is there before anything is sent. Should the program end during the call, the 'F'
    // remains and the user is asked before he sends the order again.
    forget();
    database.execute("insert into DHD_TJ (ID, SJ, ZT) values (?, ?, 'F')",
                     {header.value("ID"), database.now()});
    try {
        const QJsonObject reply =
            QJsonDocument::fromJson(UpstreamCall("ExecSave", order, std::chrono::seconds(30))).object();
        // Without both members it can't be told whether the order was saved, so this counts as a
        // lost answer and not as a refusal.
        if (!reply.contains("message") || !reply.contains("code"))
            throw UpstreamAnswerLost();
        if (reply["code"].toVariant().toInt() != 1)
            throw Failure(reply["message"].toString());
    } catch (const UpstreamAnswerLost&) {
        // The row stays at 'F'. This handler must come before the one for Failure, from which
        // UpstreamAnswerLost descends; that one would remove the row.
        throw LostAnswer("没有收到上游企业的应答，订货信息可能已经提交，请先与上游企业核对！");
    } catch (const Failure&) {
        // Here the order counts as not placed: the new row goes, and an earlier one returns with
        // its own time and state.
        forget();
        if (!before.isEmpty()) // an earlier sending may have arrived
            database.execute("insert into DHD_TJ (ID, SJ, ZT) values (?, ?, ?)",
                             {header.value("ID"), before.at(0).value("SJ"), before.at(0).value("ZT")});
        throw;
    }
    // 'T' stands for a confirmed order, which UpstreamHasOrder words as submitted; with 'F' it
    // says that the order may have been received.
    database.execute("update DHD_TJ set ZT = 'T' where ID = ?", {header.value("ID")});
    return unknown;
}

QString UpstreamHasOrder(const QString& order) {
    const Dataset sent =
        FormDM->MainConnection->select("select SJ, ZT from DHD_TJ where ID = ?", {order}, "DHD_TJ");
    if (sent.isEmpty())
        return {};
    const QString when = sent.at(0).moment("SJ").toString("yyyy-MM-dd HH:mm");
    return sent.at(0).flag("ZT") ? "该单已于" + when + "提交，您确信要再次提交吗？"
                                 : "该单于" + when + "提交过，上游企业可能已经收到，您确信要再次提交吗？";
}
