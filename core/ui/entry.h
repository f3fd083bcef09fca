#pragma once
#include "core/data/dataset.h"

#include <QDate>

#include <functional>
#include <optional>

// How values are shown and how typed texts become values: the same in grids and in boxes.

// What a field's entry rule answers: the value to store (the text as it was read, or another one), or
// nothing, and the old value stays. A Failure refuses too and tells the user why.
using EntryResult = std::optional<QVariant>;
inline constexpr std::nullopt_t refused = std::nullopt;

// Runs before a typed value is stored. The text is already read: days as "yyyy-MM-dd", numbers without
// blanks, check boxes as "T" or "F", choices as their code.
using EntryRule = std::function<EntryResult(Row row, const QString& field, const QString& text)>;

// One line of a drop-down list: what is stored and what is shown.
struct Choice {
    QString value;
    QString text;
};
QList<Choice> choicesOf(const QStringList& texts);
// Code and name of every row; the code "%" ("all") shows only its name.
QList<Choice> choicesOf(const Dataset& rows, const QString& code = "BM", const QString& name = "MC");

// 20261231, 2026-12-31, 26.12.31, 261231; invalid for anything else.
QDate readDate(const QString& text);
// 18:30, 1830, 8:30, 830; invalid for anything else.
QTime readTime(const QString& text);

// A typed text as entry rules get it. Failure when the column can't hold it.
QString readEntry(const Column& column, int decimals, const QString& caption, const QString& text);

// A value as grids and boxes show it. Moments show their day, with their time only when that is asked for.
QString shownText(const RowView& row, const Column& column, int decimals, bool withTime = false);
