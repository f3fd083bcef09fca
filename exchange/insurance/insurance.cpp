/*
 * Carries out the insurance side of a sale: reading the card, settling, cancelling and asking
 * about uncertain trades. Requests are built as XML from elements(), sent through the one shared
 * InsuranceComponent, and their answers are read with Reply. InsuranceReadCard() fills
 * insuranceCard, which InsuranceSettleSale() then uses, so the card has to be read before the sale
 * is settled. Settling and cancelling yield a sequence and a validation, with which the trade can
 * be confirmed or, by its sequence, cancelled.
 */
#include "exchange/insurance/insurance.h"

#include "core/data/doubt.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "exchange/insurance/component.h"

#include <QCoreApplication>
#include <QDomDocument>

namespace {

std::unique_ptr<InsuranceComponent> openComponent;

bool isConfigured() {
    return FormDM->InterfaceType == "银海";
}

// The setting is tested before anything is created, so without it no library is touched. The
// component itself is loaded and started only by its first request.
InsuranceComponent& component() {
    InsuranceAvailable();
    if (!openComponent) {
        openComponent = std::make_unique<InsuranceComponent>();
        // Qt runs this when the application object is destroyed, so the library is closed then and
        // not among the static objects at the very end. After a CloseInsurance() a new component
        // registers it once more; the extra run finds nothing to reset.
        qAddPostRoutine(CloseInsurance);
    }
    return *openComponent;
}

// The component wants all elements in their order, empty ones too.
using Element = std::pair<const char*, QString>;

// Values go in as they are, so callers have to escape free text first. Both are filled in by one
// arg(), so a "%1" inside a value stays as it is. An empty value gives an opening and a closing
// tag.
QString elements(std::initializer_list<Element> list) {
    QString xml;
    for (const auto& [name, value] : list)
        xml += QString("<%1>%2</%1>").arg(QString(name), value);
    return xml;
}

// The encoding named here has to match the conversion to GBK in InsuranceComponent::call().
QString request(const QString& content) {
    return "<?xml version=\"1.0\" encoding=\"GBK\" standalone=\"yes\" ?><input>" + content + "</input>";
}

// What an earlier query left must not pass for the answer to this one.
QString freshFile(const QString& name) {
    const QString path = FormDM->DataFolder + "/" + name;
    if (QFile::exists(path) && !QFile::remove(path))
        throw Failure("不能删除文件[" + path + "]！");
    return path;
}

// Names of drugs and people can contain "&" or "<", which would break the request's XML.
QString textOf(const RowView& row, const char* field) {
    return row.text(field).toHtmlEscaped();
}
QString numberOf(const RowView& row, const char* field) {
    return ShortestNumber(row.number(field));
}
QString momentOf(const RowView& row, const char* field) {
    return row.moment(field).toString("yyyy-MM-dd HH:mm:ss");
}

// A reply, read whole before anybody relies on a part of it.
class Reply {
public:
    explicit Reply(const QString& xml) {
        if (!document_.setContent(xml))
            throw Failure("医保接口的回复无法识别！");
    }
    QString text(const char* name) const { return textIn(document_.documentElement(), name); }
    // An empty element is refused like any other text that is no number, so a missing sum can't
    // pass for 0.
    double number(const char* name) const {
        bool ok = false;
        const double value = text(name).trimmed().toDouble(&ok);
        if (!ok)
            throw Failure(QString("医保接口回复的[%1]不是数字！").arg(name));
        return value;
    }
    QDomElement first() const { return document_.documentElement().firstChildElement(); }

    // Only direct children are searched. An element that is absent is a failure, while one that is
    // empty gives an empty text.
    static QString textIn(const QDomElement& parent, const char* name) {
        const QDomElement element = parent.firstChildElement(name);
        if (element.isNull())
            throw Failure(QString("医保接口的回复中没有[%1]！").arg(name));
        return element.text();
    }

private:
    QDomDocument document_;
};

QString saleLine(const RowView& header, const RowView& line) {
    // A drug can have several entries; the one with the lowest ID counts. One without an entry
    // goes out under the fixed code and the name 自费药品 below.
    const Dataset insured = FormDM->MainConnection->select(
        "select YbCode, YbName from YB_YPXX where YdCode = ? order by ID", {line.text("YPBM")});
    const QString drug = textOf(line, "YPBM"), name = textOf(line, "YPMC"), moment = momentOf(header, "RQ");
    return "<row>" +
           elements({{"yka105", textOf(line, "XH")},
                     {"ykd125", drug},
                     {"ykd126", name},
                     {"yka266", drug},
                     {"yka268", name},
                     {"yka002", insured.isEmpty() ? "1240000000000000000" : textOf(insured.at(0), "YbCode")},
                     {"yka003", insured.isEmpty() ? "自费药品" : textOf(insured.at(0), "YbName")},
                     {"aka074", textOf(line, "YPGG")},
                     {"akc226", numberOf(line, "SL")},
                     {"akc225", numberOf(line, "DJ_HS")},
                     {"yka315", numberOf(line, "HJ")},
                     {"yka097", {}},
                     {"yka098", {}},
                     {"ykd102", {}},
                     {"yka099", {}},
                     {"yka100", {}},
                     {"yka101", {}},
                     {"ykd106", {}},
                     {"yka102", {}},
                     {"yke123", moment},
                     {"ykc141", textOf(header, "JBRMC")},
                     {"aae036", moment},
                     {"aae013", {}},
                     {"ykd007", {}}}) +
           "</row>";
}

void readSettlement(const Reply& reply, const Row& settlement) {
    // Adds up several elements of the reply, so 10, 5 and 0.5 make 15.5. If one of them is missing
    // or no number, the whole sum fails.
    const auto sum = [&](std::initializer_list<const char*> parts) {
        double total = 0;
        for (const char* part : parts)
            total += reply.number(part);
        return total;
    };
    // All values are read before the first is set. A reply that lacks one therefore leaves these
    // fields as they were, not half filled.
    const std::initializer_list<std::pair<const char*, QVariant>> values{
        {"VisitNumber", reply.text("akc190")},
        {"SettlementNumber", reply.text("yka103")},
        {"JBTC", sum({"ykb302", "ykb305", "ykb308"})},
        {"DETC", sum({"ykb102", "ykb105", "ykb108", "ykb111"})},
        {"TCZF", reply.number("ykb001")},
        {"GRZF", reply.number("ykb904")},
        {"ZFZF", reply.number("ykb902")},
        {"GRZHYE", reply.number("akc087")}};
    for (const auto& [field, value] : values)
        settlement.set(field, value);
}

} // namespace

void InsuranceAvailable() {
    if (!isConfigured())
        throw Failure("请在[系统维护-帐套选项-其它]中设置[医保接口类型]！");
}

// To be used after the setting has changed too: it starts the component or, if another type is
// set, closes the one that is open.
void InitInsurance() {
    if (isConfigured())
        component().open();
    else
        CloseInsurance();
}

void CloseInsurance() {
    // The component's destructor tells the library to end. With nothing open this does nothing,
    // and the next request creates a new component.
    openComponent.reset();
}

InsuredMember InsuranceReadCard() {
    const Reply reply(component().call("03", request({})).output);
    const InsuranceCard card{.personCode = reply.text("aac001"),
                             .personName = reply.text("aac003"),
                             .personNumber = reply.text("yac005"),
                             .personType = reply.text("akc021"),
                             .personUnit = reply.text("aab004"),
                             .accountBalance = reply.number("ykc194")};
    // The number on the insurance card is looked up among the members' cards. If nobody has it,
    // the text is empty and the sale goes to the default customer, without a card.
    const QString member =
        FormDM->MainConnection->value("select KHBM from HY_CARD where CARD = ?", {card.personNumber})
            .toString();
    // Assigned only after the reply and the query have succeeded; a failure leaves the card that
    // was read before.
    insuranceCard = card;
    if (member.isEmpty())
        return {FormDM->DefaultCustomerCode, {}};
    return {member, card.personNumber};
}

// What can fail without the centre comes first: building the request, finding the branch code and
// starting the component. Then keep() runs, and only after it the request that may charge the
// card. Whoever changes this order risks a charge for a sale that was never kept.
void InsuranceSettleSale(const RowView& header, const Dataset& lines, const Row& settlement,
                         const std::function<void()>& keep) {
    QString rows;
    for (int i = 0; i < lines.count(); ++i)
        rows += saleLine(header, lines.at(i));
    const QString head = elements({{"akc190", {}},
                                   {"aac001", insuranceCard.personCode.toHtmlEscaped()},
                                   {"ykc173", {}},
                                   {"yka026", {}},
                                   {"hisfyze", numberOf(header, "ZHJ")},
                                   {"aka130", "10"},
                                   {"yka110", {}},
                                   {"aae013", {}},
                                   {"aae011", textOf(header, "JBRBM")},
                                   {"ykc141", textOf(header, "JBRMC")},
                                   {"aae036", momentOf(header, "RQ")},
                                   {"yab003", component().subCentre()}});
    // The person is stored with the settlement, because InsuranceCancelSettlement() takes the code
    // from there and not from the card read last.
    for (const auto& [field, value] : {std::pair("PersonCode", insuranceCard.personCode),
                                       std::pair("PersonName", insuranceCard.personName),
                                       std::pair("PersonNumber", insuranceCard.personNumber),
                                       std::pair("PersonType", insuranceCard.personType),
                                       std::pair("PersonUnit", insuranceCard.personUnit)})
        settlement.set(field, value);
    // subCentre() above only reads the ini file. Opening here lets a library that won't start fail
    // before keep().
    component().open();
    // If this throws, no request has gone out and nothing is charged.
    keep();
    const auto answer = component().call("48", request(head + "<dataset>" + rows + "</dataset>"));
    // Set before the reply is read, so that the settlement has them even if the reply can't be
    // understood.
    settlement.set("BusinessSequence", answer.sequence);
    settlement.set("BusinessValidate", answer.validation);
    try {
        readSettlement(Reply(answer.output), settlement);
    } catch (const Failure& failure) {
        // The centre has answered, so the charge may stand although its figures are unknown. The
        // separate type lets callers tell this doubt from a plain refusal, after which they could
        // simply try again.
        throw LostAnswer(failure.text() + "\n医保卡可能已经扣款，请与医保中心核对！");
    }
    // The card was read before the charge; from here on its balance is the one after it.
    insuranceCard.accountBalance = settlement.number("GRZHYE");
}

// Visit, settlement and person come from the stored settlement, so the card needn't be read again;
// the clerk and the moment are those of the return. The answer identifies the cancellation itself
// as a trade, which can be confirmed in its turn.
InsuranceTrade InsuranceCancelSettlement(const RowView& settlement, const RowView& returnHeader) {
    const auto answer =
        component().call("42", request(elements({{"akc190", textOf(settlement, "VisitNumber")},
                                                 {"yab003", component().subCentre()},
                                                 {"aka130", "31"},
                                                 {"aac001", textOf(settlement, "PersonCode")},
                                                 {"yka103", textOf(settlement, "SettlementNumber")},
                                                 {"aae011", textOf(returnHeader, "JBRBM")},
                                                 {"ykc141", textOf(returnHeader, "JBRMC")},
                                                 {"aae036", momentOf(returnHeader, "RQ")},
                                                 {"aae013", "用户取消结算"},
                                                 {"ykb065", "1"},
                                                 {"update_flag", "update"}})));
    return {answer.sequence, answer.validation};
}

void InsuranceConfirmTrade(const InsuranceTrade& trade) {
    // Unlike component(), this doesn't throw if the interface isn't set: there is then nothing to
    // confirm, and the caller goes on. InsuranceCancelTrade() does the same.
    if (isConfigured())
        component().confirm(trade.sequence, trade.validation);
}

void InsuranceCancelTrade(const QString& sequence) {
    if (isConfigured())
        component().cancel(sequence);
}

QList<UncertainTrade> GetUncertainTrades(const QString& day) {
    const Reply reply(component().uncertainTrades(day));
    QList<UncertainTrade> trades;
    // Each child of the root is one trade. If one lacks either element, the whole query fails and
    // no shortened list is returned; a root without children gives an empty list.
    for (QDomElement trade = reply.first(); !trade.isNull(); trade = trade.nextSiblingElement())
        trades << UncertainTrade{Reply::textIn(trade, "yke014"), Reply::textIn(trade, "yke015")};
    return trades;
}

QString QueryDetailToFile(const QString& from, const QString& to, const QString& personCode) {
    // Has to come before the request, since the component writes its result to this path.
    // QuerySummaryToFile() works the same way with a file of its own, so the two don't overwrite
    // each other, but a second query of the same kind replaces the first.
    const QString file = freshFile("46.txt");
    component().call("46", request(elements({{"begindate", from},
                                             {"enddate", to},
                                             {"yab003", component().subCentre()},
                                             {"aac001", personCode.toHtmlEscaped()},
                                             {"outputfile", file.toHtmlEscaped()}})));
    return file;
}

QString QuerySummaryToFile(const QString& from, const QString& to) {
    const QString file = freshFile("Q99A.txt");
    component().call("Q99A", request(elements({{"begindate", from},
                                               {"enddate", to},
                                               {"yab003", component().subCentre()},
                                               {"ykd140", {}},
                                               {"outputfile", file.toHtmlEscaped()}})));
    return file;
}
