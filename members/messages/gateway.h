#pragma once
#include <QStringList>

#include <chrono>
#include <functional>

// The text-message gateway that [SMS] of this workstation's settings describes. Each function answers what
// to tell the user, perhaps nothing; a request that doesn't get through is a Failure.
class SmsGateway {
public:
    explicit SmsGateway(std::chrono::milliseconds timeout = std::chrono::seconds(10));
    bool hasAccount() const { return !id_.isEmpty(); }

    // Tells how each batch went, and how many numbers it took; one that is refused takes none and is the
    // last. Without a time the messages go at once.
    void send(const QStringList& numbers, const QString& text, const QString& time,
              const std::function<void(const QString& outcome, int accepted)>& tell) const;
    QString sentCount() const;
    QString balance() const;
    QString changePassword(const QString& password) const;

    struct Kind;

private:
    using Fields = QList<std::pair<const char*, QString>>;
    QStringList CallSMSGateway(const char* path, const Fields& fields, const QByteArray& more = {}) const;
    QString count(const Fields& fields, const QString& text) const;

    const Kind& kind_;
    const QString id_;
    const std::chrono::milliseconds timeout_;
};

QString lengthReport(const QString& text);
bool looksMobile(const QString& number);
// Of a partner's phone numbers; "" when none is a mobile's.
QString firstMobile(const QString& numbers);
