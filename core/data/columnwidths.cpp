/*
 * Judges a column's typical width by its type first, then by its sizes.
 */
#include "core/data/columnwidths.h"

#include "core/data/column.h"

#include <algorithm>

int usualCharacters(const Column& column) {
    if (column.isDate())
        return 10;
    if (column.isNumber())
        return column.type == FieldType::Decimal ? 9 : 5;
    // Unbounded text, width 0, gets 4; width 200 gets 12.
    return column.shown > 0 ? column.shown : std::clamp(column.width, 4, 12);
}
