#pragma once
#include <QString>

class QWidget;

// The number is empty when the user cancelled.
struct UpstreamBill {
    QString number, type, enterprise;
};
UpstreamBill ChooseWholesalerBill(QWidget* owner, const QString& department);
UpstreamBill ChooseNetworkBill(QWidget* owner, const QString& enterprise);
