#pragma once
#include <QString>

#include <optional>

class QWidget;

// What suppliers say they have sent. Both lists are empty until the user asks for a period.

QString chooseWholesalerBill(QWidget* owner, const QString& department); // TFormCX_SK_CKD

struct NetworkBill {
    QString type, id, enterprise;
};
std::optional<NetworkBill> chooseNetworkBill(QWidget* owner, const QString& enterprise); // TFormCX_UperBill
