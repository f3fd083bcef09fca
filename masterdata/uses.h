#pragma once
#include <QList>
#include <QString>

// A column by which other records name a code.
struct CodeUse {
    QString column;
    QString table = {};  // empty: in every table that has the column
    bool isName = false; // holds the name, not the code
    bool isList = false; // holds several, joined by commas
};

// The title of a table in which the code is used, "" when none is. What is left out, as "YP_KB.YPBM", belongs
// to the record itself.
QString tableUsing(const QList<CodeUse>& uses, const QString& code, const QString& name = {},
                   const QStringList& leftOut = {});

// Letters by which a name is found; the account set's own readings go first.
QString initialsOf(const QString& name);

// The code that follows the greatest one of its kind: the last digits raised by one. Without any it is the
// prefix with the first code; "" when there is no next one.
QString codeAfter(const QString& greatest, const QString& prefix, const QString& first);
