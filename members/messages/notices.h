#pragma once
#include <QStringList>

class QWidget;
class RowView;
class SmsGateway;

// Messages to a member about what has just been posted. They tell their own trouble and never throw.
void SendTopUpNotice(QWidget* owner, const RowView& topUp);
void SendConsumeNotice(QWidget* owner, const RowView& sale, const QString& card);

// Asks for the account first when there is none, and tells a request that fails.
void useGateway(QWidget* owner, const std::function<void(const SmsGateway&)>& use);
void ShowSMSSettings(QWidget* owner); // TFormSendSMS_Option
