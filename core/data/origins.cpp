/*
 * Splits a query into upper-case words and records which tables it reads, their aliases and which
 * words compute each AS name. To find the rights for a column, it follows computed names back to
 * columns of the catalogue and gathers what their see texts list, without repeats. A name whose
 * table isn't clear is looked up in all tables that the query reads, so doubt adds rights rather
 * than dropping them.
 */
#include "core/data/origins.h"

#include "core/data/catalogue.h"

#include <QRegularExpression>

Origins::Origins(const QString& sql) {
    static const QRegularExpression word(QStringLiteral("'[^']*'|[A-Z_]\\w*(?:\\.\\w+)?|[(),]"));
    // String literals are matched whole and then dropped, so that names inside them don't count.
    for (const auto& match : word.globalMatch(sql.toUpper()))
        if (!match.capturedView().startsWith(u'\''))
            words_ << match.captured();
    for (int i = 0; i < words_.size(); ++i) {
        const QString next = words_.value(i + 1);
        if (Catalogue::instance().table(words_[i])) {
            tables_ << words_[i];
            aliases_.insert(words_[i], words_[i]);
            aliases_.insert(next, words_[i]);
        } else if (words_[i] == u"AS" && next != u"(") {
            // Goes back to the start of the expression: in "SELECT SUM(KCJE) AS JE" it stops at
            // SELECT, and JE gets the words from 1 up to but not including 5.
            int first = i - 1;
            for (int depth = 0; first >= 0; --first) {
                depth += words_[first] == u")" ? 1 : words_[first] == u"(" ? -1 : 0;
                if (depth < 0 || (depth == 0 && (words_[first] == u"," || words_[first] == u"SELECT")))
                    break;
            }
            made_.insert(next, {first + 1, i});
        }
    }
    tables_.removeDuplicates();
}

QString Origins::rightsToSee(const QString& column) const {
    const QString name = column.toUpper(), member = u'.' + name;
    const bool isMade = made_.contains(name);
    QStringList expanded, rights;
    bool isNamed = false;
    // A qualified word such as Z.JE narrows the search to the tables of its alias.
    for (const QString& word : words_)
        if (!isMade && word.endsWith(member)) {
            isNamed = true;
            collect(word, expanded, rights);
        }
    if (!isNamed)
        collect(name, expanded, rights);
    return rights.join(u',');
}

void Origins::collect(const QString& word, QStringList& expanded, QStringList& rights) const {
    const QString alias = word.contains(u'.') ? word.section(u'.', 0, 0) : QString();
    const QString name = word.section(u'.', -1);
    const auto addFrom = [&](const QStringList& tables) {
        for (const QString& table : tables)
            add(table, name, rights);
    };
    if (!alias.isEmpty() && aliases_.contains(alias))
        return addFrom(aliases_.values(alias));
    const auto made = made_.values(name);
    if (made.isEmpty() || expanded.contains(name)) // "sum(JE) as JE" names the column of a table, too
        return addFrom(tables_);
    // Noted before the recursion, which would otherwise not end for a name inside its own
    // expression.
    expanded << name;
    for (const auto& [first, end] : made)
        if (!words_.mid(first, end - first).contains("HIDES_ITSELF"))
            for (int i = first; i < end; ++i)
                collect(words_[i], expanded, rights);
}

void Origins::add(const QString& table, const QString& column, QStringList& rights) const {
    const Column* origin = Catalogue::instance().column(table, column);
    for (const QString& right : origin ? origin->see.split(u',', Qt::SkipEmptyParts) : QStringList())
        if (!rights.contains(right))
            rights << right;
}
