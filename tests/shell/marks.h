#pragma once
#include <QStringList>

class QWidget;

// For the question what a window shows to whom.

// Gives all costs an amount that nothing else reaches, and suppliers and members names of their own, in every
// table of the open account set.
void markSecrets();

// Where such marks stand in a window, its prints and exports, as "XS_XSD DBGridEh1.CBJJ: 7000014.20".
QStringList marksIn(const QWidget& window, const QString& key);

// The rights of somebody who may do everything and see no secret.
QString allMenus();
QString allDocuments();
QString rightsThatShowNothing();
