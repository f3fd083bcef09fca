/*
 * Translates the setting for the drawer's signal into bytes and sends them either through the
 * receipt printer or straight to a port. The whole text is translated before a device is touched,
 * so a wrong one sends nothing at all.
 */
#include "core/device/cashdrawer.h"

#include "core/data/failure.h"
#include "core/device/port.h"
#include "core/device/printer.h"

#include <QRegularExpression>

QByteArray kickBytes(const QString& kick) {
    static const QRegularExpression number(R"(^\s*\d+\s*:)");
    // \G ties each match to the end of the one before, so nothing in between is skipped. Both ways
    // to write a number land in group 1, quoted text in group 2 and the separator in group 3.
    static const QRegularExpression part(
        R"(\G\s*(?:(?|chr\(\s*(\d{1,3})\s*\)|(\d{1,3}))|'([ -&(-~]*)')\s*([+,]|$))",
        QRegularExpression::CaseInsensitiveOption);
    const QString text = QString(kick).remove(number);
    QByteArray bytes;
    // "02:Chr(27)+'p'+Chr(0)" loses its "02:" and gives the bytes 27, 112 and 0, the same as
    // "27,112,0". An empty text, or one that ends with a separator, is a Failure because another
    // part is expected.
    for (qsizetype at = 0;;) {
        const QRegularExpressionMatch match = part.match(text, at);
        if (!match.hasMatch() || match.captured(1).toInt() > 255)
            throw Failure(QString("钱箱的控制符[%1]不正确！").arg(kick));
        if (match.hasCaptured(1))
            bytes += char(match.captured(1).toInt());
        else
            bytes += match.captured(2).toLatin1();
        if (match.captured(3).isEmpty())
            return bytes;
        at = match.capturedEnd();
    }
}

void OpenCashDrawer(const CashDrawer& drawer) {
    const QString connection = drawer.connection.trimmed();
    if (connection.isEmpty())
        throw Failure("没有设置钱箱的端口！");
    const QByteArray bytes = kickBytes(drawer.kick);
    if (connection == "指令" || connection == "驱动")
        SendToPrinter(drawer.receiptPort, drawer.receiptPrinter, bytes);
    else
        DevicePort(connection, drawer.baudRate.isEmpty() ? 9600 : drawer.baudRate.toInt()).write(bytes);
}
