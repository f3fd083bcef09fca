#pragma once
#include <QString>

class Database;

// "[甘草]的[零售价]是0.035": what a drug in use has with more decimals than these. "" when there is none.
QString finerPrice(Database& database, int decimals);
QString finerQuantity(Database& database, int decimals);
