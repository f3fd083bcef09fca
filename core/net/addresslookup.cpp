#include "core/net/addresslookup.h"

#include "core/net/http.h"
#include "core/rules/context.h"

#include <QCoreApplication>
#include <QThread>

namespace {

QString QueryIpService(const QString& service, const QString& name) {
    QNetworkRequest request(QUrl::fromEncoded(
        QUrl(service).toEncoded() +
        "?method=GetString&action=GetServerInternetIP&userId=" + QUrl::toPercentEncoding(name)));
    request.setHeader(QNetworkRequest::UserAgentHeader,
                      "Mozilla/5.0 (compatible; MSIE 9.0; Windows NT 6.1; Win64; x64; Trident/5.0)");
    try {
        return QString::fromUtf8(httpGet(request, std::chrono::seconds(3))).trimmed();
    } catch (const Failure&) {
        return {};
    }
}

bool isAccount(const QString& server) {
    return server.contains(".org", Qt::CaseInsensitive) || server.contains(".top", Qt::CaseInsensitive);
}

} // namespace

QString LastServerAddress(const QString& server, const QString& answered) {
    IniFile& ini = FormDM->DefaultIni;
    const QString key = "LastAddress_" + server.trimmed().toLower().section(',', 0, 0);
    const QString known = isAccount(server) ? ini.text("Public", key) : QString();
    // The file belongs to the thread of the windows.
    if (!answered.isEmpty() && answered != known && isAccount(server) &&
        QThread::currentThread() == QCoreApplication::instance()->thread())
        ini.keep("Public", key, answered);
    return known;
}

QString ResolveServerAddress(const QString& server) {
    const QString given = server.trimmed().toLower();
    const QString service = isAccount(given) ? FormDM->DefaultIni.text("Public", "IpServiceUrl") : QString();
    if (service.isEmpty())
        return server.trimmed();
    const QString name = given.section(',', 0, 0);
    const QString address = QueryIpService(service, name);
    // Whatever else comes back is somebody's error page.
    static const QRegularExpression host("^(?=.*[.:])[0-9A-Za-z][0-9A-Za-z.:-]{0,252}$");
    if (!host.match(address).hasMatch())
        throw Failure("地址查询服务没有给出[" + name + "]的地址！");
    return address + given.mid(name.size());
}
