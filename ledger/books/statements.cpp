/*
 * Fills the income statement and the balance sheet, whose lines, account codes and formulas are
 * rows of a table. Each statement starts from statementLines, sums opening balances and movements
 * by account code, and writes the amounts into those rows. For the balance sheet two SheetHalf
 * objects share the rows: each must take the opening and the movements before fill turns them into
 * amounts, from the top down, as totals read earlier lines. On request the caller also learns what
 * the lines miss, which unlisted and gapsOf search the chart of accounts for.
 */
#include "ledger/books/statements.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "ledger/books/balances.h"

#include <QRegularExpression>

namespace {

// Codes may be parted by Western or Chinese commas or by blanks: "1001，1002 , 1009" gives three.
// They are in lower case, as in pathOf, because the two are compared letter by letter.
QStringList accountCodes(const QString& list) {
    static const QRegularExpression between("[,，\\s]+");
    return list.toLower().split(between, Qt::SkipEmptyParts);
}

struct Figures {
    double start = 0, debit = 0, credit = 0, end = 0;

    void add(const Figures& other, int sign) {
        start += sign * other.start;
        debit += sign * other.debit;
        credit += sign * other.credit;
        end += sign * other.end;
    }
};

// Assets, or liabilities and equity. Its columns end with "1" or "2".
class SheetHalf {
public:
    SheetHalf(Dataset& rows, const QString& half, const QString& classes);

    void takeOpening(const Opening& opening);
    void takeMovement(const PathMovement& movement);
    void fill(const Dataset& chart);
    bool lists(const QString& code) const { return places_.contains(code); }
    QStringList outsideTotals(const Dataset& chart) const;

private:
    QStringList codesOf(const RowView& row) const { return accountCodes(row.text("KMBM" + half_)); }
    Figures figuresOf(int position, const Dataset& chart) const;

    Dataset& rows_;
    const QString half_;
    QHash<QString, int> places_; // the first row that lists a code
    // Both are kept by row position, not by code, so the codes of one row end up in one sum.
    QHash<int, Sides> start_, moved_;
};

SheetHalf::SheetHalf(Dataset& rows, const QString& half, const QString& classes) : rows_(rows), half_(half) {
    // Going upwards lets the first row that lists a code overwrite the later ones. Codes whose
    // first character isn't in classes are passed over: with "14", a code such as 2001 gets no
    // place in this half.
    for (int i = rows.count() - 1; i >= 0; --i)
        for (const QString& code : codesOf(rows.at(i)))
            if (classes.contains(code[0]))
                places_[code] = i;
}

void SheetHalf::takeOpening(const Opening& opening) {
    for (auto place = places_.cbegin(); place != places_.cend(); ++place) {
        start_[*place] += opening.yearStart.value(place.key());
        moved_[*place] += opening.moved.value(place.key());
    }
}

void SheetHalf::takeMovement(const PathMovement& movement) {
    // The first code on the path that has a line takes the whole movement. The return keeps
    // another listed account further along the path from counting it again.
    for (const QString& code : movement.path)
        if (places_.contains(code)) {
            moved_[places_[code]] += movement.sides;
            return;
        }
}

Figures SheetHalf::figuresOf(int position, const Dataset& chart) const {
    // The direction of the row's first code holds for all its codes, as their sums are no longer
    // apart. If the chart lacks that code, half "1" counts as debit and half "2" as credit.
    const RowView first = chart.find({{"BM", codesOf(rows_.at(position)).value(0)}});
    const bool isDebit = first ? first.text("FX") == "借" : half_ == "1";
    const double start = start_.value(position).balance(isDebit);
    const Sides moved = moved_.value(position);
    return {start, moved.debit, moved.credit, start + moved.balance(isDebit)};
}

void SheetHalf::fill(const Dataset& chart) {
    QHash<int, Figures> lines; // so far, by their number
    for (int i = 0; i < rows_.count(); ++i) {
        const Row row = rows_.at(i);
        const int number = row.integer("HC" + half_);
        // Rows without a positive number keep blank amounts.
        if (number <= 0)
            continue;
        const QList<int> terms = formulaTerms(row, half_);
        Figures line = terms.isEmpty() ? figuresOf(i, chart) : Figures();
        for (const int term : terms)
            line.add(lines.value(std::abs(term)), term < 0 ? -1 : 1);
        lines[number] = line;
        setAmount(row, "NC" + half_, line.start);
        setAmount(row, "JF" + half_, line.debit);
        setAmount(row, "DF" + half_, line.credit);
        setAmount(row, "YE" + half_, line.end);
    }
}

// Upwards from the last total, as a formula reads only what stands above it.
QStringList SheetHalf::outsideTotals(const Dataset& chart) const {
    QSet<int> counted;
    QStringList lines;
    for (int i = rows_.count() - 1; i >= 0; --i) {
        const RowView row = std::as_const(rows_).at(i);
        const int number = row.integer("HC" + half_);
        const QList<int> terms = formulaTerms(row, half_);
        if (number > 0 && (counted.isEmpty() || counted.contains(number)))
            for (const int term : terms)
                counted << std::abs(term);
        const double amount = terms.isEmpty() ? snapped(figuresOf(i, chart).end) : 0;
        // Rows below the last total are reported too, as nothing is counted yet when they are met.
        // Prepending restores the order of the sheet.
        if (amount != 0 && !counted.contains(number))
            lines.prepend(row.text("KMBM" + half_) + " " + row.text("KMMC" + half_) + " " +
                          FormatNumber(2, amount, true));
    }
    // Without a total there is nothing that a line could be left out of.
    return counted.isEmpty() ? QStringList() : lines;
}

Dataset chartOf(const QString& which) {
    // The condition becomes part of the SQL text, so it has to be complete; "1 = 1" asks for the
    // whole chart.
    return FormDM->MainConnection->select(
        "select ID, BM, MC, FX from BM_KM where FL <> '*' and " + which + " order by ID", {}, "BM_KM");
}

QStringList pathOf(const RowView& account) {
    // ID names the accounts from the top one down to the account itself. One element means a top
    // account, and the last is the account's own code.
    return account.text("ID").toLower().split(u',');
}

// The accounts of the chart that no line has, with their balances. One of which only parts are listed is
// named by the others of its parts.
QStringList unlisted(const Dataset& chart, const Sums& balances,
                     const std::function<bool(const QString&)>& isListed) {
    // Holds the codes on the path of each listed account, its own included. If 100101 is listed
    // and 1001 above it isn't, both are in here.
    QSet<QString> split;
    for (int i = 0; i < chart.count(); ++i)
        if (const QStringList path = pathOf(chart.at(i)); isListed(path.last()))
            split.unite(QSet(path.cbegin(), path.cend()));

    QStringList accounts;
    for (int i = 0; i < chart.count(); ++i) {
        const RowView account = chart.at(i);
        const QStringList path = pathOf(account);
        // In that example 1001 is passed over and its unlisted part 100102 is named. Were no part
        // listed, 1001 alone would be named, since its parts then have no split parent. The test
        // of the whole path drops the parts of a listed account.
        const bool isWhole = path.size() == 1 || split.contains(path[path.size() - 2]);
        const double balance = balances.value(path.last()).balance(account.text("FX") == "借");
        if (isWhole && !split.contains(path.last()) && std::ranges::none_of(path, isListed) && balance != 0)
            accounts << account.text("BM") + " " + account.text("MC") + " " + FormatNumber(2, balance, true);
    }
    return accounts;
}

} // namespace

Dataset statementLines(const QString& table) {
    Dataset rows;
    rows.open(*FormDM->MainConnection, table, {}, {}, "ID");
    // Decimal columns are emptied whatever they hold, other numbers only where they are zero: the
    // line numbers must survive, as fill and the formulas go by them.
    for (int i = 0; i < rows.count(); ++i)
        for (const Column& column : rows.columns())
            if (column.type == FieldType::Decimal ||
                (column.isNumber() && rows.at(i).number(column.name) == 0))
                rows.at(i).set(column.name, {});
    return rows;
}

QList<int> formulaTerms(const RowView& row, const QString& half) {
    static const QRegularExpression ignored("[Hh\\s]"), whole("^([+-]?\\d{1,9}([+-]\\d{1,9})*)?$"),
        term("[+-]?\\d+");
    const QString written = row.text("GS" + half), formula = QString(written).remove(ignored);
    // At most nine digits a number keep toInt from overflowing. An empty formula matches too and
    // gives no terms, which tells SheetHalf that the line gets its amounts from accounts.
    if (!whole.match(formula).hasMatch())
        throw Failure(QString("行次%1[%2]的计算公式[%3]不正确！")
                          .arg(row.text("HC" + half), row.text("KMMC" + half), written));
    QList<int> terms;
    for (auto found = term.globalMatch(formula); found.hasNext();)
        terms << found.next().captured().toInt();
    return terms;
}

Dataset incomeStatement(const Period& period, QStringList* leftOut) {
    requireOneYear(period);
    const QDate newYear(period.from.year(), 1, 1);
    const Opening opening = openingDocuments({newYear, newYear.addYears(1).addDays(-1)});
    // The two ranges meet at period.from. For March, this one takes January and February and the
    // next one March, so after addSums booked holds the year up to the end of the period.
    Sums booked = movements(newYear, period.from, {}, Closing::LeftOut);
    const Sums current = movements(period.from, period.to.addDays(1), {}, Closing::LeftOut);
    addSums(booked, current);

    Dataset rows = statementLines("GG_LRB");
    QSet<QString> listed;
    double periodTotal = 0, yearTotal = 0;
    for (int i = 0; i < rows.count(); ++i) {
        const Row row = rows.at(i);
        const QStringList codes = accountCodes(row.text("KMBM"));
        // Whatever isn't "+" counts on the debit side and is subtracted from the totals, even an
        // "=" line if it has account codes.
        const bool isExpense = row.text("YSF") != "+";
        double inPeriod = 0, inYear = 0;
        for (const QString& code : codes) {
            // Of the opening documents' movements only the line's own side counts. An expense with
            // 80 debit and 80 credit adds 80 to the year, where its balance would add nothing.
            const Sides before = opening.moved.value(code);
            inPeriod += current.value(code).balance(isExpense);
            inYear += opening.yearStart.value(code).balance(isExpense) +
                      (isExpense ? before.debit : before.credit) + booked.value(code).balance(isExpense);
            listed << code;
        }
        periodTotal += isExpense ? -inPeriod : inPeriod;
        yearTotal += isExpense ? -inYear : inYear;
        // The totals run on from the first row and are not reset: 100 of income and 60 of expenses
        // above an "=" line without codes show as 40 there.
        const bool isTotal = codes.isEmpty() && row.text("YSF") == "=";
        setAmount(row, "BQ", isTotal ? periodTotal : inPeriod);
        setAmount(row, "LJ", isTotal ? yearTotal : inYear);
    }
    // By now booked includes current, so an account is named for what it moved anywhere from New
    // Year to the end of the period.
    if (leftOut)
        *leftOut = unlisted(chartOf("ID like '5%'"), booked,
                            [&](const QString& code) { return listed.contains(code); });
    return rows;
}

static SheetGaps gapsOf(const std::array<SheetHalf, 2>& halves, const Dataset& chart, const Sums& yearStart,
                        const Sums& balances, const Opening& documents) {
    SheetGaps gaps;
    // Only top accounts are added up, as their amounts include those of the accounts below them.
    for (int i = 0; i < chart.count(); ++i)
        if (const QStringList path = pathOf(chart.at(i)); path.size() == 1) {
            const Sides sides = balances.value(path.first());
            gaps.opening += sides.balance(true); // vouchers balance
            gaps.yearStart += yearStart.value(path.first()).balance(true);
            if (!path.first().startsWith(u'5'))
                continue;
            Sides opened = documents.yearStart.value(path.first());
            opened += documents.moved.value(path.first());
            gaps.opened += opened.balance(false);
            // If an income account has 500 on the credit side and 100 of it come from the opening
            // documents, opened grows by 100 and profit by 400.
            gaps.profit += sides.balance(false) - opened.balance(false);
        }
    // Rounding waits until everything is added up. Without it, the remainders of floating-point
    // sums would pass for gaps.
    gaps.profit = snapped(gaps.profit);
    gaps.opened = snapped(gaps.opened);
    gaps.opening = snapped(gaps.opening);
    gaps.yearStart = snapped(gaps.yearStart);
    // Accounts that begin with 5 are left out, as their balances are already told by profit and
    // opened.
    gaps.accounts = unlisted(chartOf("ID not like '5%'"), balances, [&](const QString& code) {
        return halves[0].lists(code) || halves[1].lists(code);
    });
    gaps.lines = halves[0].outsideTotals(chart) + halves[1].outsideTotals(chart);
    return gaps;
}

Dataset balanceSheet(const QDate& day, SheetGaps* gaps) {
    const QDate newYear(day.year(), 1, 1);
    const Opening opening = openingAt(newYear);
    const QList<PathMovement> moved = pathMovements(newYear, day.addDays(1));
    const Dataset chart = chartOf("1 = 1");

    Dataset rows = statementLines("GG_ZCFZB");
    // Both halves write into the same rows, which therefore have to outlive them. The first takes
    // codes that begin with 1 or 4, the second those with 2 or 3.
    std::array halves = {SheetHalf(rows, "1", "14"), SheetHalf(rows, "2", "23")};
    for (SheetHalf& half : halves) {
        half.takeOpening(opening);
        for (const PathMovement& movement : moved)
            half.takeMovement(movement);
        half.fill(chart);
    }
    if (gaps) {
        // Here each code on a path gets the movement, unlike in takeMovement, because gapsOf needs
        // the balances of top accounts as well as of their parts.
        Sums balances = opening.yearStart;
        addSums(balances, opening.moved);
        for (const PathMovement& movement : moved)
            for (const QString& code : movement.path)
                balances[code] += movement.sides;
        *gaps = gapsOf(halves, chart, opening.yearStart, balances,
                       openingDocuments({theBeginning, newYear.addYears(1).addDays(-1)}));
    }
    return rows;
}
