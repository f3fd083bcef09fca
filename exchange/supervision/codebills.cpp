/*
 * Finds posted documents whose drug codes in JG_JGDTB still have to be reported, and sends them,
 * writes them as XML or exports them to Excel. The table in codeBills says for each kind which
 * document it reads and how it is labelled, and the other functions follow that entry. StoredBill
 * reads the document afresh before an upload or an XML file. An upload first claims its codes by
 * setting Upload to 2, then sends, and ends with 1, with the old values, or with 2 if the answer
 * was lost.
 */
#include "exchange/supervision/codebills.h"

#include "core/data/doubt.h"
#include "core/excel/excelwriter.h"
#include "core/net/bridge.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "documents/lockedrows.h"

#include <QSaveFile>
#include <QUrl>
#include <QXmlStreamWriter>

// The list is static, so pointers and references to its entries stay valid. A value in braces is a
// placeholder that attributeOf fills in for each document; other values are written as they stand.
// The order of the attributes is their order in the XML. Both transfer kinds read the same
// document DBD, and their codes are told apart by the kind in DJLX.
const QList<CodeBill>& codeBills() {
    using Attributes = QList<std::pair<QString, QString>>;
    static const Attributes name{{"Name", "{code}"}};
    static const Attributes who{
        {"BillID", "{id}"}, {"CorpOrderID", "{id}"}, {"Actor", "{actor}"}, {"ActDate", "{time}"}};
    static const QList<CodeBill> bills = {
        {.kind = "QCKCD", .caption = "期初库存单", .document = "QCKCD", .department = "BMBM"},
        {.kind = "RKD",
         .caption = "采购入库单",
         .document = "RKD",
         .department = "BMBM",
         .billCode = "102",
         .comesIn = true,
         .uploads = true,
         .partner = "From",
         .attributes = name + who + Attributes{{"FromCorpID", "{partner}"}}},
        {.kind = "THD",
         .caption = "采购退货单",
         .document = "THD",
         .department = "BMBM",
         .billCode = "202",
         .uploads = true,
         .partner = "To",
         .attributes = name + who +
                       Attributes{{"UpperCorpOrderID", "{PJHM}"},
                                  {"ToCorpID", "{partner}"},
                                  {"ReturnType", "??"},
                                  {"ReturnCase", "??"}},
         .eventAttribute = "Name"},
        {.kind = "XSD",
         .caption = "销售出库单",
         .document = "XSD",
         .department = "BMBM",
         .billCode = "321",
         .uploads = true,
         .customer = true,
         .attributes = name + who,
         .encoding = "UTF-8"},
        {.kind = "XTD",
         .caption = "销售退货单",
         .document = "XTD",
         .department = "BMBM",
         .billCode = "103",
         .comesIn = true,
         .uploads = true,
         .customer = true,
         .attributes = name + who +
                       Attributes{{"FromCorpID", "{partner}"}, {"ReturnType", "9"}, {"ReturnCase", "其他"}},
         .encoding = "UTF-8"},
        {.kind = "DCD",
         .caption = "调拨单(调出)",
         .document = "DBD",
         .department = "DCBMBM",
         .billCode = "203",
         .attributes = who + name,
         .encoding = "UTF-8",
         .separator = "__"},
        {.kind = "DRD",
         .caption = "调拨单(调入)",
         .document = "DBD",
         .department = "DRBMBM",
         .billCode = "104",
         .comesIn = true,
         .attributes = name + who + Attributes{{"FromCorpID", "{DRCKBM}"}}},
    };
    return bills;
}

// Answers nullptr for an unknown kind.
const CodeBill* codeBill(const QString& kind) {
    const auto found = std::ranges::find(codeBills(), kind, &CodeBill::kind);
    return found == codeBills().end() ? nullptr : &*found;
}

namespace {

constexpr char timeFormat[] = "yyyy-MM-dd hh:mm:ss";

Database& database() {
    return *FormDM->MainConnection;
}

// One document as it is stored now.
struct StoredBill {
    StoredBill(const CodeBill& bill, const QString& number) {
        // Only a posted document is read. Otherwise the codes stay empty too, so callers test the
        // codes before they touch the header.
        header.open(database(), bill.document + "_ZB", "ID = ? and SH = 'T'", {number});
        if (header.isEmpty())
            return;
        // The order by time matters: attributeOf takes user and time from the first code, uploadOf
        // takes the time from the last.
        codes.open(database(), "JG_JGDTB", "DJLX = ? and DJID = ?", {bill.kind, number}, "SJ, CODE");
        if (header.has("DWBM"))
            partner.open(database(), "BM_WLDW", "BM = ?", {header.at(0).text("DWBM")});
    }
    // Without an identity number he is anybody.
    QList<std::pair<QString, QString>> customer() const {
        // Not every header has this column; a missing one counts as an empty number.
        const QString identity = header.has("SFZH") ? header.at(0).text("SFZH") : QString();
        return {{"CustomerID", identity.isEmpty() ? "1" : identity},
                {"CustomerIDType", identity.isEmpty() ? "9" : "1"}};
    }

    Dataset header, codes, partner;
};

// Numbers are typed by users: none may lead out of the folder.
QString fileIn(const QString& folder, const QString& prefix, const QString& number) {
    if (!QDir().mkpath(folder))
        throw Failure("不能创建文件夹[" + folder + "]！");
    // The dot is encoded as well, which Qt would otherwise leave alone: "../A7" becomes
    // "%2E%2E%2FA7", a plain file name. The prefix isn't encoded, as it comes from the table of
    // kinds.
    return folder + "/" + prefix + QString::fromLatin1(QUrl::toPercentEncoding(number, {}, "."));
}

// Needs at least one code, since the time of the last one becomes the date of the bill. The number
// gets the bill code in front, so document A7 of kind RKD is sent as "102_A7".
QJsonObject uploadOf(const CodeBill& bill, const StoredBill& stored, const Dataset& codes) {
    const RowView header = stored.header.at(0);
    QStringList list;
    for (int i = 0; i < codes.count(); ++i)
        list << codes.at(i).text("CODE");
    QJsonObject request{{"SoftType", FormDM->DrugCodeInterfaceType},
                        {"BillID", bill.billCode + "_" + header.text("ID")},
                        {"BillName", bill.billCode},
                        {"CodeList", list.join(',')},
                        {"ActDate", codes.at(codes.count() - 1).moment("SJ").toString(timeFormat)}};
    if (!bill.partner.isEmpty()) {
        // Refused before claimCodes has run, so no code is left marked as being sent.
        if (stored.partner.isEmpty() || stored.partner.at(0).isEmpty("DWBH"))
            throw BillRefusal("未在[往来单位]资料中填写该单据中往来单位的[单位编号]");
        // The table's word becomes the start of the name: "From" gives FromCorpID and
        // FromCorpName, "To" gives ToCorpID and ToCorpName.
        request[bill.partner + "CorpID"] = stored.partner.at(0).text("DWBH");
        request[bill.partner + "CorpName"] = header.text("DWMC");
    }
    // In the table this holds for XSD only; the XML file names the customer for returns as well.
    if (bill.customer && !bill.comesIn)
        for (const auto& [name, value] : stored.customer())
            request[name] = value;
    return request;
}

// Resolves one value of the table: "{id}" becomes the prefixed number, "{partner}" the partner's
// number, and a name that isn't known here, such as "{PJHM}", is read from the header column so
// called.
QString attributeOf(const CodeBill& bill, const StoredBill& stored, const QString& value) {
    if (!value.startsWith('{'))
        return value;
    const QString name = value.sliced(1).chopped(1);
    const RowView header = stored.header.at(0), first = stored.codes.at(0);
    if (name == "partner") {
        if (stored.partner.isEmpty())
            throw BillRefusal("该单据的往来单位已不存在");
        // A partner without DWBH is named by BM here, whereas uploadOf refuses such a bill.
        return stored.partner.at(0).text(stored.partner.at(0).isEmpty("DWBH") ? "BM" : "DWBH");
    }
    const QHash<QString, QString> known{{"code", bill.billCode},
                                        {"id", bill.billCode + "_" + header.text("ID")},
                                        {"actor", first.text("CZY")},
                                        {"time", first.moment("SJ").toString(timeFormat)}};
    return known.contains(name) ? known[name] : header.text(name);
}

QByteArray dropFileOf(const CodeBill& bill, const StoredBill& stored) {
    QString text;
    QXmlStreamWriter xml(&text);
    xml.setAutoFormatting(true);
    xml.writeStartElement("Document");
    xml.writeStartElement("Event");
    xml.writeAttribute(bill.eventAttribute, bill.comesIn ? "StockIn" : "StockOut");
    xml.writeStartElement("Bill");
    for (const auto& [name, value] : bill.attributes)
        xml.writeAttribute(name, attributeOf(bill, stored, value));
    xml.writeStartElement("DataField");
    for (int i = 0; i < stored.codes.count(); ++i) {
        xml.writeEmptyElement("Data");
        xml.writeAttribute("Code", stored.codes.at(i).text("CODE"));
        // The customer is repeated at each code, not written once for the bill.
        if (bill.customer)
            for (const auto& [name, value] : stored.customer())
                xml.writeAttribute(name, value);
    }
    // Also closes the four elements that are still open, from DataField out to Document.
    xml.writeEndDocument();
    return ("<?xml version=\"1.0\" encoding=\"" + bill.encoding + "\"?>\n" + text.trimmed() + "\n").toUtf8();
}

// 1 once uploaded, 2 when nobody knows; none: as it was read. One by one: the document may have got others
// meanwhile.
void setUploadState(const CodeBill& bill, const Dataset& codes, std::optional<int> state) {
    // One transaction for all codes, so that a bill isn't left half marked.
    database().write([&](Transaction&) {
        for (int i = 0; i < codes.count(); ++i)
            database().execute("update JG_JGDTB set Upload = ? where DJLX = ? and DJID = ? and CODE = ?",
                               {state.value_or(codes.at(i).integer("Upload")), bill.kind,
                                codes.at(i).text("DJID"), codes.at(i).text("CODE")});
    });
}

// True for an empty list as well: a bill whose codes are all filtered out in UploadBillJson is
// marked without sending anything.
bool areUploaded(const Dataset& codes) {
    for (int i = 0; i < codes.count(); ++i)
        if (codes.at(i).integer("Upload") != 1)
            return false;
    return true;
}

BillRefusal beingSent() {
    return BillRefusal("其他工作站正在上传该单据");
}

BillRefusal nothingLeft() {
    return BillRefusal("该单据已不是审核通过的单据，或已没有监管码");
}

// Until the answer has come nobody knows, and no other workstation sends them.
void claimCodes(const Dataset& codes) {
    QList<QVariantList> keys;
    for (int i = 0; i < codes.count(); ++i)
        keys << QVariantList{codes.at(i).value("DJLX"), codes.at(i).value("DJID"), codes.at(i).value("CODE")};
    // The rows are locked before they are compared with what was read. If two workstations both
    // read 0, the first sets 2, and the second then finds 2 instead of 0 and refuses.
    database().write([&](Transaction& transaction) {
        Dataset stored = lockedRows(transaction, "JG_JGDTB", keys);
        for (int i = 0; i < stored.count(); ++i) {
            // CODE is enough to find the row, because the codes passed in belong to one document.
            const RowView read = codes.find({{"CODE", stored.at(i).value("CODE")}});
            if (stored.at(i).integer("Upload") != read.integer("Upload"))
                throw beingSent();
            stored.at(i).set("Upload", 2);
        }
        stored.apply(transaction);
    });
}

} // namespace

// Builds one select for each wanted kind and joins them, so a transfer can appear twice, once
// going out and once coming in. An empty kind means all kinds. Codes with 2 are listed too, and WZ
// marks their documents.
Dataset billsToUpload(const Period& period, const QString& department, const QString& kind) {
    QStringList selects;
    QVariantList values;
    for (const CodeBill& bill : codeBills()) {
        if (!kind.isEmpty() && kind != bill.kind)
            continue;
        Condition where = periodCondition("Z.RQ", period);
        // "%" stands for every department that the user has rights to, not for every department
        // there is.
        const QString column = "Z." + bill.department;
        where += department == "%" ? Condition{DeptRightCondition(column, "")}
                                   : Condition{column + " = ?", {department}};
        const bool isTransfer = bill.document == "DBD";
        selects
            << QString(
                   "select case when exists (select 1 from JG_JGDTB J where J.DJLX = '%1' and J.DJID = Z.ID "
                   "and J.Upload = 2) then 'T' else 'F' end as WZ, Z.RQ, '%1' as DJLX, '%2' as DJMC, Z.ID as "
                   "DJID, %3 as BMMC, %4 as DWMC, "
                   "Z.ZDR, "
                   "Z.SHR, Z.BZ from %5_ZB Z where Z.SH = 'T' and %6 and exists (select 1 from JG_JGDTB J "
                   "where J.DJLX = '%1' and J.DJID = Z.ID and coalesce(J.Upload, 0) <> 1)")
                   .arg(bill.kind, bill.caption, isTransfer ? "Z.DCBMMC" : "Z.BMMC",
                        bill.uploads ? ofSeenPartner(bill.document + "_ZB") : "''", bill.document, where.sql);
        // The placeholders are filled by position, so the values must be added in the same order
        // as the selects, period before department.
        values << where.values;
    }
    // SH is derived from WZ here and isn't the posting mark of the document: it is 'F' when a code
    // is in doubt, although each listed document is posted.
    return database().select("select B.*, case WZ when 'T' then 'F' else 'T' end as SH from (" +
                                 selects.join(" union all ") + ") B order by RQ, DJLX, DJID",
                             values, "RKD_ZB");
}

// Sends one bill as JSON. The order is fixed: read, build the request, claim, send, then store the
// outcome. `again` lets a bill through whose codes stand at 2.
void UploadBillJson(const CodeBill& bill, const QString& number, const QString& baseUrl, bool again) {
    const StoredBill stored(bill, number);
    if (stored.codes.isEmpty())
        throw nothingLeft();
    Dataset sent = stored.codes;
    // Codes with ZT from 9 up aren't sent, but the last line marks them as uploaded with the rest,
    // or the document would stay in the list of billsToUpload.
    sent.setFilter([](const RowView& code) { return code.integer("ZT") < 9; });
    if (!again && sent.find({{"Upload", 2}}))
        throw beingSent();
    // A bill names all its codes, also those that went before a correction added others. Another workstation
    // may have sent them since the list was read.
    if (!areUploaded(sent)) {
        const QJsonObject request = uploadOf(bill, stored, sent);
        // Claimed after the request is built and before the network call, so a refusal for missing
        // data changes nothing and a second workstation is stopped while this one waits.
        claimCodes(sent);
        try {
            const BridgeReply reply = BridgeUpload(baseUrl, request);
            if (!UploadAccepted(reply.code))
                throw BillRefusal(reply.message.toString());
        } catch (const BridgeAnswerLost&) {
            // The codes keep their 2, as the bill may have arrived. Somebody then has to send it
            // again or use markUploaded.
            throw LostAnswer(bill.caption + "[" + number +
                             "]可能已经上传，但没有收到应答。\n请在平台上核对，再重新上传或标记为已上传！");
        } catch (const Failure&) {
            // This bill didn't get through, so its codes return to the values read before the
            // claim: those at 0 go back to 0 and can be sent anew.
            setUploadState(bill, sent, {});
            throw;
        }
    }
    setUploadState(bill, stored.codes, 1);
}

// Sends nothing. If the document isn't posted, StoredBill has no codes and no row changes.
void markUploaded(const CodeBill& bill, const QString& number) {
    setUploadState(bill, StoredBill(bill, number).codes, 1);
}

// Leaves Upload as it is: writing the file doesn't count as having uploaded the bill.
void WriteBillXml(const CodeBill& bill, const QString& number, const QString& folder) {
    const StoredBill stored(bill, number);
    if (stored.codes.isEmpty())
        throw nothingLeft();
    const QByteArray content = dropFileOf(bill, stored);
    // QSaveFile writes to a temporary file and puts it in place on commit, so a reader never meets
    // half a file, and a failure leaves an earlier one untouched.
    QSaveFile file(fileIn(folder, bill.billCode + bill.separator, number) +
                   ".XML"); // the client reads the folder meanwhile
    if (!file.open(QIODevice::WriteOnly) || file.write(content) != content.size() || !file.commit())
        throw Failure("不能写入文件[" + file.fileName() + "]：" + file.errorString());
}

// One row for each code, so a document line with 10 codes appears 10 times with the same quantity
// and amount; adding up those columns would count them repeatedly.
void exportBill(const CodeBill& bill, const QString& number, const QString& folder) {
    const Dataset rows = database().select("select M.YPBM, M.YPMC, M.YPGG, M.JXMC, M.SCCJ, M.SCPH, J.CODE, "
                                           "M.YXQZ, M.JLDW, M.SL, M.DJ, M.JE from " +
                                               bill.document +
                                               "_MX M join JG_JGDTB J on J.DJID = M.ID and J.UID = M.UID "
                                               "where J.DJLX = ? and M.ID = ? order by M.XH, J.CODE",
                                           {bill.kind, number}, bill.document + "_MX");
    QList<ExcelColumn> columns{{"YPBM", "药品编码"},
                               {"YPMC", "药品名称", 180},
                               {"YPGG", "规格"},
                               {"JXMC", "剂型"},
                               {"SCCJ", "生产厂家", 180},
                               {"SCPH", "生产批号"},
                               {"CODE", "电子监管码", 170},
                               {"YXQZ", "有效期至", 90},
                               {"JLDW", "单位"},
                               {"SL", "数量"}};
    // The amount goes with the price, since amount and quantity together would give it away.
    if (maySee(rows.column("DJ")))
        columns << ExcelColumn{"DJ", "单价"} << ExcelColumn{"JE", "金额"};
    TCovExcel{rows, columns, fileIn(folder, bill.caption + "_", number), bill.caption + "_" + number}
        .Export();
}

// A code that came in and didn't go out counts as in stock, so its way out stays as long as its way in.
void purgeUploadedCodes() {
    // Today and the 89 days before it are kept: on 2026-03-31 the limit is 2026-01-01, and rows
    // from that day on stay.
    const QDate kept = database().now().date().addDays(-89);
    // Rows with ZT = 1 go by their own age and state. The others go only when no row with ZT = 1
    // for the same code remains, and the inner condition must mirror what the outer one keeps: not
    // uploaded, or not older than the limit. Both therefore use the same date.
    database().execute(
        "delete from JG_JGDTB where SJ < ? and Upload = 1 and (ZT = 1 or not exists (select 1 from JG_JGDTB "
        "I "
        "where I.CODE = JG_JGDTB.CODE and I.ZT = 1 and (coalesce(I.Upload, 0) <> 1 or I.SJ >= ?)))",
        {kept, kept});
}
