#pragma once
#include <QVariant>

// The pharmacy's rules, procedures and forms, as files in the account set that every workstation can open.
QVariant storeDocument(const QString& name, const QByteArray& content); // answers its key
QByteArray documentContent(const QVariant& id);
void removeDocument(const QVariant& id);
