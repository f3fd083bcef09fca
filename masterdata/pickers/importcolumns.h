#pragma once
#include "masterdata/dialogs.h"

// The columns of a sheet, and which fields they are.
class SheetColumns {
public:
    // The row of titles is counted from 1; 0 when the sheet has none.
    SheetColumns(const QList<QVariantList>& sheet, int titleRow);
    // Where most cells are called like one of the fields.
    static int titleRowOf(const QList<QVariantList>& sheet, const QList<ImportField>& fields);

    QStringList names() const; // titles, or letters where titles are missing or not the only ones
    // The name of each field's column, "" without one. What was chosen for an earlier workbook counts where
    // no title says it.
    QStringList namesOf(const QList<ImportField>& fields, const QStringList& earlier) const;

private:
    struct Title {
        QString own, whole; // "余额", and with what stands above it "会员卡余额"
    };
    QList<int> columnsOf(const QList<ImportField>& fields) const; // -1: no title says it

    QList<Title> titles_;
    bool isTitled_;
};

QString columnLetter(int column); // 27 is "AB"
