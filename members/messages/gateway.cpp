/*
 * Talks over HTTP to one of two text-message services whose differences lie in a table: paths,
 * field names, batch size and answer codes. Each request passes through CallSMSGateway(), which
 * adds the account, encodes the values as GBK and cuts the answer into fields; the public
 * functions then judge the first field. A refusal comes back as text for the user, while a missing
 * address or answer is thrown.
 */
#include "members/messages/gateway.h"

#include "core/data/doubt.h"
#include "core/net/http.h"
#include "core/rules/context.h"
#include "core/rules/passwords.h"

#include <QRegularExpression>
#include <QStringConverter>

struct SmsGateway::Kind {
    const char* setting; // of its address
    bool isCoded;        // gets a digest of the password by POST, and answers with the codes below
    int batch;
    char separator;
    const char *accepted, *wrongPassword;
    const char *sendPath, *balancePath, *passwordPath;
    const char *id, *name, *password, *content, *numbers, *newPassword; // fields of a request
};

namespace {

const SmsGateway::Kind kinds[] = {{"GatewayA", false, 100, ':', "1", "-5", "/", "/Balance.asp",
                                   "/Upassword.asp", "CORPID", "USERNAME", "PASSWORD", "CONTENT", "MOBILE",
                                   "NEWPASSWORD"},
                                  {"GatewayB", true, 200, '|', "100", "101", "/tx/", "/mm/", "/pw/", "uid",
                                   nullptr, "pwd", "content", "mobile", "newpwd"}};

const char notVerified[] = "不好意思，验证失败!可能帐号或密码填写错误。";

// Entry 0 stands for code 101, so the order matters: "112" gives entry 11, 号码错误. A code outside
// the table gives an empty string.
QString reasonOf(const QString& code) {
    static const QStringList from101 = {"验证失败",         "短信不足",
                                        "操作失败",         "非法字符",
                                        "内容过多",         "号码过多",
                                        "频率过快",         "号码内容空",
                                        "账号冻结",         "禁止频繁单条发送",
                                        "系统暂定发送",     "号码错误",
                                        "定时时间格式不对", "账号被锁，10分钟后登录"};
    return from101.value(code.toInt() - 101);
}

QString setting(const QString& key) {
    return FormDM->DefaultIni.text("SMS", key);
}

// A space is spared from percent encoding and then becomes '+'; a real plus is %2B by that time.
// "a b+c" gives "a+b%2Bc".
QByteArray encoded(const QString& text) {
    return QByteArray(QStringEncoder("GBK").encode(text))
        .toPercentEncoding("@!$'()* ", "~")
        .replace(' ', '+');
}

// Cut at the separator and at blanks, but not within double quotes.
QStringList fieldsOf(const QString& reply, char separator) {
    // Three cases: quoted text, a run without separators or blanks, and the empty spot between two
    // separators. The last keeps later fields in their places: 100||57 cut at | gives 100, an
    // empty field and 57.
    const QRegularExpression field(
        QString("\"([^\"]*)\"|([^%1\\x00-\\x20]+)|(?<=[%1])(?=[%1])").arg(separator));
    QStringList fields;
    for (const QRegularExpressionMatch& match : field.globalMatch(reply))
        fields << match.captured(1) + match.captured(2);
    return fields;
}

} // namespace

// The comparison serves as the index: "1" picks GatewayB, anything else GatewayA.
SmsGateway::SmsGateway(std::chrono::milliseconds timeout)
    : kind_(kinds[setting("ProviderType") == "1"]), id_(setting("UserId")), timeout_(timeout) {}

// Callers may read the first field unchecked, since an answer without fields is thrown as
// LostAnswer. What comes in more is appended as it is and must be encoded already.
QStringList SmsGateway::CallSMSGateway(const char* path, const Fields& fields, const QByteArray& more) const {
    const QString address = setting(kind_.setting);
    if (address.isEmpty())
        throw Failure(QString("还没有在Default.ini中设置短信网关的地址：[SMS] %1").arg(kind_.setting));
    const QString password = openSecret(setting("Pwd"), FormDM->DataFolder);
    const Fields account = {{kind_.id, id_},
                            {kind_.name, setting("UserName")},
                            {kind_.password, kind_.isCoded ? MD5Hex(password) : password}};
    QByteArrayList query;
    // GatewayB has no field for a user name; its null name is skipped here.
    for (const auto& [name, value] : account + fields)
        if (name)
            query << name + ('=' + encoded(value));
    QNetworkRequest request(QUrl::fromEncoded(address.toUtf8() + path + '?' + query.join('&') + more));
    request.setHeader(QNetworkRequest::ContentTypeHeader, "application/x-www-form-urlencoded");
    const QByteArray reply = kind_.isCoded ? httpPost(request, {}, timeout_) : httpGet(request, timeout_);
    const QStringList answer = fieldsOf(QStringDecoder("GBK").decode(reply), kind_.separator);
    if (answer.isEmpty())
        throw LostAnswer("短信网关没有应答。");
    return answer;
}

// 250 numbers at 100 each make requests of 100, 100 and 50. Each outcome is told before the next
// request, so the caller knows what was accepted even if a later one throws.
void SmsGateway::send(const QStringList& numbers, const QString& text, const QString& time,
                      const std::function<void(const QString&, int)>& tell) const try {
    Fields fields{{kind_.content, text}};
    if (!time.isEmpty())
        fields.append({"sendtime", time});
    for (qsizetype done = 0; done < numbers.size(); done += kind_.batch) {
        QByteArrayList batch;
        for (const QString& number : numbers.mid(done, kind_.batch))
            batch << encoded(number);
        const QStringList reply =
            CallSMSGateway(kind_.sendPath, fields, QByteArray("&") + kind_.numbers + '=' + batch.join(','));
        if (reply[0] != kind_.accepted)
            return tell("不好意思，" + (kind_.isCoded ? reasonOf(reply[0]) : reply.value(1)), 0);
        tell(QString("恭喜你第%1次成功发送%2条短信！").arg(done / kind_.batch + 1).arg(batch.size()),
             int(batch.size()));
    }
} catch (const LostAnswer&) {
    // The request may have arrived though its answer did not, so simply repeating it could send
    // twice.
    throw LostAnswer("短信网关没有应答，短信可能已经发出，请先用[短信余量]核对！");
}

QString SmsGateway::count(const Fields& fields, const QString& text) const {
    const QStringList reply = CallSMSGateway(kind_.balancePath, fields);
    if (reply[0] == kind_.wrongPassword)
        return notVerified;
    // GatewayA's whole answer is shown; of GatewayB's, the third field is the figure, so
    // "100|x|57" reports 57.
    if (!kind_.isCoded)
        return text.arg(reply.join(' '));
    return reply[0] == kind_.accepted && reply.size() > 2 ? text.arg(reply[2]) : QString();
}

QString SmsGateway::sentCount() const {
    return kind_.isCoded ? count({{"cmd", "send"}}, "到目前为止,您已发短信%1条。")
                         : "不好意思，暂不支持该功能!";
}

QString SmsGateway::balance() const {
    return count({}, "到目前为止,您还剩余短信%1条。");
}

QString SmsGateway::changePassword(const QString& password) const {
    const QString code = CallSMSGateway(kind_.passwordPath, {{kind_.newPassword, password}}).first();
    if (code == kind_.accepted)
        return "修改密码成功!";
    if (code == kind_.wrongPassword)
        return notVerified;
    return !kind_.isCoded || code == "103" ? "请填写新密码!" : QString();
}

// The additions round up: 65 characters make (65 + 63) / 64 = 2 messages at 64 each, but (65 + 69)
// / 70 = 1 at 70 each. For 300 the report names the 20 too many instead.
QString lengthReport(const QString& text) {
    const qsizetype length = text.size();
    const QString verdict = length <= 280 ? QString("。移动手机按%1条发送；电信和联通手机按%2条发送。")
                                                .arg((length + 63) / 64)
                                                .arg((length + 69) / 70)
                                          : QString("\n\n，超出规定长度%1个字，需要精简。").arg(length - 280);
    return QString("检查结果：当前短信内容一共包含%1个字").arg(length) + verdict +
           "\n\n计费标准：1.移动手机，短信内容最多280个字，每64个字1条，计费1次。"
           "\n\n          2.电信和联通手机，短信内容最多280个字，每70个字1条，计费1次。";
}

// Looks at the first two digits alone; the length is left to the caller.
bool looksMobile(const QString& number) {
    return number.startsWith("13") || number.startsWith("15") || number.startsWith("18");
}

// Splits at blanks and at |, and takes the first piece that passes; one with another prefix, such
// as a landline, is passed over.
QString firstMobile(const QString& numbers) {
    static const QRegularExpression gap("[\\s|]");
    const QStringList pieces = numbers.split(gap);
    const auto found = std::ranges::find_if(pieces, looksMobile);
    return found == pieces.end() ? QString() : *found;
}
