#include "core/data/column.h"

#include <QDateTime>

#include <algorithm>
#include <cmath>

int Column::usualCharacters() const {
    if (isDate())
        return 10;
    if (isNumber())
        return type == FieldType::Decimal ? 9 : 5;
    return shown > 0 ? shown : std::clamp(width, 4, 12);
}

double snapped(double value) {
    // The quotient of two whole numbers is the double nearest to the decimal.
    const double scaled = std::round(value * 1e4);
    return std::abs(scaled) < 9e15 ? scaled / 1e4 : value;
}

QVariant bindable(const QVariant& value) {
    switch (value.typeId()) {
    case QMetaType::QDate:
        return value.toDate().isValid() ? value.toDate().toString(Qt::ISODate)
                                        : QVariant(QMetaType::fromType<QString>());
    case QMetaType::QDateTime:
        return value.toDateTime().isValid()
                   ? value.toDateTime().toString(QStringLiteral("yyyy-MM-dd HH:mm:ss"))
                   : QVariant(QMetaType::fromType<QString>());
    case QMetaType::QString:
        // A null text would be stored as null, and null is neither equal to '' nor allowed.
        return value.toString().isNull() ? QVariant(QStringLiteral("")) : value;
    case QMetaType::Bool:
        return value.toBool() ? QStringLiteral("T") : QStringLiteral("F");
    default:
        return value;
    }
}
