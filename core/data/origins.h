#pragma once
#include <QHash>
#include <QStringList>

struct Column;

// What the columns of a query are taken from: an amount that it sums up itself, "sum(KCJE) as JE", is hidden
// from whom KCJE is hidden. A column that could be one of several is hidden like all of them.
class Origins {
public:
    // In an expression that leaves out by itself what its user may not see: the column is shown to him.
    static inline const QString hidesItself = "/*hides_itself*/";

    explicit Origins(const QString& sql);
    bool reads(const QString& table) const { return tables_.contains(table.toUpper()); }
    bool computes(const QString& column) const { return made_.contains(column.toUpper()); }
    QString rightsToSee(const QString& column) const; // as Column::see

private:
    void collect(const QString& word, QStringList& expanded, QStringList& rights) const;
    void add(const QString& table, const QString& column, QStringList& rights) const;

    QStringList words_;                             // with their dots, commas and parentheses
    QStringList tables_;                            // that it reads
    QMultiHash<QString, QString> aliases_;          // "Z" of RKD_ZB
    QMultiHash<QString, std::pair<int, int>> made_; // by the name it gets: where it is computed, in words
};
