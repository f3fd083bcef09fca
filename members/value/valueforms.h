#pragma once
#include <QString>

class QWidget;

// TFormJS_CZD and TFormHY_DFD, both modal: a new document for a member, or the one of a number.
void topUpMember(QWidget* owner, const QString& member);
void showTopUp(QWidget* owner, const QString& number);
void redeemForMember(QWidget* owner, const QString& member);
void showRedemption(QWidget* owner, const QString& number);
