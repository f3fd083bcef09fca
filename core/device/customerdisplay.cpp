/*
 * Shows amounts on a serial customer display. open() takes port and model from the settings, and
 * show() sends what displayBytes() composes for the model. An empty port_ stands for no display,
 * whether none is set, it couldn't be opened or it failed later, and show() then does nothing.
 */
#include "core/device/customerdisplay.h"

#include "core/device/port.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"

namespace {

constexpr char Lanpos[] = "LANPOS IC-851";

// 0 marks an unknown model, for which open() opens nothing and displayBytes() returns nothing.
int baudRateOf(const QString& model) {
    if (model == "DIY PD-LED8" || model == "VT-LED8CV")
        return 2400;
    if (model == Lanpos || model == "HK-VC110")
        return 9600;
    return 0;
}

} // namespace

// Defined here because the header only declares DevicePort, and unique_ptr needs the whole class
// to delete it.
CustomerDisplay::CustomerDisplay() = default;
CustomerDisplay::~CustomerDisplay() = default;

void CustomerDisplay::open() {
    const QString port = FormDM->CustomerDisplayPort;
    model_ = FormDM->CustomerDisplayType;
    const int baudRate = baudRateOf(model_);
    if (port_ || port.isEmpty() || baudRate == 0)
        return;
    try {
        port_ = std::make_unique<DevicePort>(port, baudRate);
    } catch (const Failure&) {
        throw Failure("打开" + port + "端口(顾显)失败！");
    }
}

void CustomerDisplay::show(Lamp lamp, double amount) {
    if (!port_)
        return;
    try {
        // The short time-out keeps a silent display from holding up the sale.
        port_->write(displayBytes(model_, lamp, amount), std::chrono::milliseconds(300));
    } catch (const Failure&) {
        port_.reset();
    }
}

QByteArray displayBytes(const QString& model, CustomerDisplay::Lamp lamp, double amount) {
    if (baudRateOf(model) == 0)
        return {};
    // The displays have eight places.
    const QByteArray number = "\x1bQA" + FormatNumber(2, amount, true).right(8).toLatin1() + '\r';
    // This model's lamps are switched one by one, so the other one is put out explicitly. Received
    // and Clear send the number alone.
    if (model == Lanpos) {
        const QByteArray totalLamp = QByteArray::fromHex("1b0c1b7302"),
                         changeLamp = QByteArray::fromHex("1b0c1b7305");
        // Built by length, since a zero byte would end a literal.
        const QByteArray on(1, '\1'), off(1, '\0');
        if (lamp == CustomerDisplay::Total)
            return totalLamp + on + changeLamp + off + number;
        if (lamp == CustomerDisplay::Change)
            return changeLamp + on + totalLamp + off + number;
        return number;
    }
    if (lamp == CustomerDisplay::Clear)
        return "\f";
    // The value of the lamp is itself the digit sent, "2" for Total, so the numbers of the enum
    // must not change.
    return number + "\x1bs" + char('0' + lamp);
}
