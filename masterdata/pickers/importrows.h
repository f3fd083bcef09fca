#pragma once
#include "masterdata/dialogs.h"

QString cellText(const QVariant& cell); // as the sheet shows it

struct ImportColumn {
    ImportField field;
    int cell;           // of each row of the sheet, from 0
    QString title = {}; // may say what its numbers count: "保质期(月)", "含税进价"
};
struct ImportResult {
    int added = 0;
    QList<std::pair<int, QString>> refused; // line of the sheet, counted from 1, and the reason
    QHash<int, int> known;                  // ids of added rows whose key was there before, and their lines
};
// Adds the good rows of a sheet; sums below them are none. Nothing is added when `step`, called before each
// row, answers false.
std::optional<ImportResult> importRows(const QList<QVariantList>& sheet, int firstRow,
                                       const QList<ImportColumn>& columns, Dataset& rows,
                                       const CompleteRow& complete, const std::function<bool()>& step,
                                       const QStringList& key = {});
