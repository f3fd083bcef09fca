#pragma once
#include <QByteArray>
#include <QString>

#include <memory>

// The small display that faces the customer.
class CustomerDisplay {
public:
    enum Lamp { Total = 2, Received = 3, Change = 4, Clear = 5 };

    CustomerDisplay();
    ~CustomerDisplay();

    // The display of this workstation, when it has one. A Failure says that its port can't be opened; show()
    // then does nothing.
    void open();
    // A display that fails while it is used is given up: selling goes on without it.
    void show(Lamp lamp, double amount);

private:
    QString model_;
    std::unique_ptr<class DevicePort> port_;
};

// What a model is sent; nothing for an unknown one.
QByteArray displayBytes(const QString& model, CustomerDisplay::Lamp lamp, double amount);
