// Both kinds of text-message gateway. Messages are kept in sms.txt. The account "refuse" has a wrong
// password, and "silent" gets no answer.
#include "standins/net/server.h"

#include <QStringDecoder>

namespace {

QByteArray gbk(const QString& text) {
    return QStringEncoder("GBK").encode(text);
}

using Answer = std::function<QByteArray(const StandinRequest&)>;

// Wraps an answer in the check of the account, so a refused or silent request never reaches it and
// keeps no message. The lambda copies its values because it outlives this call.
StandinHandler forAccount(const QByteArray& idField, const QByteArray& refusal, const Answer& answer) {
    return [=](const StandinRequest& request) -> StandinReply {
        const QByteArray id = request.field(idField);
        if (id == "silent")
            return {.pace = StandinReply::Never};
        return {id == "refuse" ? refusal : answer(request)};
    };
}

// Writes a line for each number, so a message to "1,2" counts as two. Line breaks in the text
// become blanks, because counted takes each line for a message. The text arrives in GBK and is
// kept in UTF-8.
Answer keeping(const QByteArray& numbers, const QByteArray& content, const QByteArray& accepted) {
    return [=](const StandinRequest& request) {
        const QString text = QString(QStringDecoder("GBK").decode(request.field(content))).replace('\n', ' ');
        for (const QByteArray& number : request.field(numbers).split(','))
            request.keep("sms.txt", number + '\t' + text.toUtf8());
        return accepted;
    };
}

// Of the 10000 that an account has bought.
QByteArray counted(const StandinRequest& request) {
    QFile file(request.folder.filePath("sms.txt"));
    const qsizetype sent = file.open(QIODevice::ReadOnly) ? file.readAll().count('\n') : 0;
    // With 3 lines in the file, "send" gives 3 and anything else 9997. The file is shared, so the
    // messages of all accounts and of both gateways count together.
    return QByteArray::number(request.field("cmd") == "send" ? sent : 10000 - sent);
}

// Only looks whether the new password is there. Nothing is stored, so later requests are answered
// as before.
Answer changing(const QByteArray& field, const QByteArray& done, const QByteArray& missing) {
    return [=](const StandinRequest& request) { return request.field(field).isEmpty() ? missing : done; };
}

const StandinService
    service("sms", 9120,
            {{"/", forAccount("CORPID", "-5:" + gbk("验证失败"), keeping("MOBILE", "CONTENT", "1:OK"))},
             {"/Balance.asp", forAccount("CORPID", "-5", counted)},
             {"/Upassword.asp", forAccount("CORPID", "-5", changing("NEWPASSWORD", "1", "0"))},
             {"/tx/", forAccount("uid", "101", keeping("mobile", "content", "100"))},
             {"/mm/", forAccount("uid", "101||0",
                                 [](const StandinRequest& request) -> QByteArray {
                                     // With 3 messages sent and no "cmd" this is "100||9997".
                                     return "100||" + counted(request);
                                 })},
             {"/pw/", forAccount("uid", "101", changing("newpwd", "100", "103"))}});

} // namespace
