#pragma once
#include "core/data/failure.h"

#include <QByteArray>
#include <QString>

#include <chrono>

// Somebody waited for the device in vain.
class DeviceSilent : public Failure {
public:
    using Failure::Failure;
};

// A port that devices of the counter hang on: "LPT1", "COM1", "USB1" and so on, or the path of a device.
// Nothing here waits longer than its time-out; every trouble is a Failure that says what to look for.
//
// "FILE:/path" appends to a file what the device would get, for tests and demonstrations.
class DevicePort {
public:
    explicit DevicePort(const QString& name, int baudRate = 9600); // the rate counts for serial ports only
    ~DevicePort();
    DevicePort(const DevicePort&) = delete;
    DevicePort& operator=(const DevicePort&) = delete;

    // Returns when the device has taken everything, however slowly it prints; the time-out is for a device
    // that takes nothing more.
    void write(const QByteArray& bytes, std::chrono::milliseconds timeout = std::chrono::seconds(3));

private:
    Failure failure(int error) const;

    QString name_;
    int file_;
};
