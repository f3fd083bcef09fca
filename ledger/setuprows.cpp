/*
 * Adapts a code table for use in a setup dialog, without imports and with its own closing
 * question, and reports the first required field that is blank.
 */
#include "ledger/setuprows.h"

static CodeTable forSetup(CodeTable table) {
    table.imports = false;
    table.closingQuestion = unsavedQuestion;
    return table;
}

SetupRows::SetupRows(CodeTable table) : CodeRows(forSetup(std::move(table))) {}

QString SetupRows::fault(const RowView& row) const {
    for (const QString& field : is.required)
        if (row.text(field).trimmed().isEmpty())
            return "当前行[" + rows.column(field).caption + "]还没有填呢！";
    return {};
}
