/*
 * Gives documents their numbers and leads from one document to the next. A number is the day, the
 * user's number and the station, followed by a four-digit sequence; GG_LSH keeps the highest
 * sequence stored per user, kind and day. A number is first proposed without being stored, and
 * counts only once it is saved or claimed in the transaction that stores the document. Browsing
 * looks for existing documents first and steps through the user's own sequence when it finds none.
 */
#include "core/rules/numbering.h"

#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/names.h"
#include "core/rules/rights.h"

namespace {

// What the user's numbers of the day begin with; four digits follow.
QString ownPrefix() {
    return FormDM->BusinessDate.toString("yyMMdd") + FormDM->UserNo + FormDM->NumberingStation;
}

// The zeros keep all sequences equally long, so that comparing numbers as text, as max(ID) and
// min(ID) do, follows the sequence: 7 becomes 0007 and sorts before 0012.
QString ownNumber(int sequence) {
    return ownPrefix() + QString("%1").arg(sequence, 4, 10, QChar(u'0'));
}

// 0 when the number isn't one of the user's own of the day.
int ownSequence(const QString& number) {
    const QString prefix = ownPrefix();
    // Four last characters that are no number also give 0.
    return number.size() == prefix.size() + 4 && number.startsWith(prefix) ? number.right(4).toInt() : 0;
}

// Stores nothing. Without a row for today the count starts from 0. If 12 is stored and somebody
// has typed 0013 by hand, the answer ends in 0014.
QString nextNumber(Database& database, const QString& kind) {
    const DocumentKind& described = documentKind(kind);
    int sequence =
        database
            .value("select LSH from GG_LSH where YGBM = ? and DJLX = ? and RQ = ?",
                   {FormDM->UserCode, described.numberCode, FormDM->BusinessDate.toString("yyyyMMdd")})
            .toInt();
    QString number;
    do { // somebody may have typed the number that is due
        if (++sequence > 9999)
            throw Failure("今天的单据号码已经用完！");
        number = ownNumber(sequence);
    } while (database.value("select 1 from " + described.header + " where ID = ?", {number}).toInt());
    return number;
}

} // namespace

QString NextDocumentNumber(const QString& kind) {
    return nextNumber(*FormDM->MainConnection, kind);
}

bool looksNumbered(const QString& text) {
    // Only the length, measured on the user's own prefix, and the date in front are tested; the
    // characters after the date may be anything.
    return text.size() == ownPrefix().size() + 4 &&
           QDate::fromString("20" + text.left(6), "yyyyMMdd").isValid();
}

void SaveDocumentNumber(Transaction& transaction, const QString& kind, const QString& number) {
    const int sequence = ownSequence(number);
    if (!sequence)
        return;
    const QString code = documentKind(kind).numberCode;
    const QString day = FormDM->BusinessDate.toString("yyyyMMdd");
    Database& database = transaction.database();
    // The first number of a day clears away the counts of earlier days for this user and kind.
    if (sequence == 1)
        database.execute("delete from GG_LSH where YGBM = ? and DJLX = ? and RQ < ?",
                         {FormDM->UserCode, code, day});
    // A lower sequence leaves the row alone: with 12 stored, saving 9 keeps 12, so numbers already
    // given out don't come up again.
    database.execute(
        "insert into GG_LSH (YGBM, DJLX, RQ, LSH) values (?, ?, ?, ?) "
        "on conflict (YGBM, DJLX, RQ) do update set LSH = excluded.LSH where GG_LSH.LSH < excluded.LSH",
        {FormDM->UserCode, code, day, sequence});
}

QString ClaimDocumentNumber(Transaction& transaction, const QString& kind, const QString& number) {
    // Saving goes before the look into the documents. The write to the shared count makes a second
    // till wait; looking first, both could find the same number free.
    SaveDocumentNumber(transaction, kind, number);
    const QString taken = "select 1 from " + documentKind(kind).header + " where ID = ?";
    if (!transaction.database().value(taken, {number}).isValid())
        return number;
    // Asked through the transaction's own database, so that the count just saved is seen and the
    // search begins behind it.
    const QString next = nextNumber(transaction.database(), kind);
    SaveDocumentNumber(transaction, kind, next);
    return next;
}

// What he has made for his own department, or for the one that keeps its stock, he opens without a right.
static Condition madeAtHome(const QString& department) {
    Condition made = isNameOf("ZDR", FormDM->UserCode);
    return made += {department + " in (?, (select FL from BM_BM where BM = ? and LX = '科室'))",
                    {FormDM->UserDeptCode, FormDM->UserDeptCode}};
}

QString BrowseDocument(const QString& kind, const QString& current, Browse direction) {
    const DocumentKind& described = documentKind(kind);
    const bool back = direction == Browse::Prior;
    // Before none is the newest.
    Condition wanted{back && !current.isEmpty() ? "ID < ?" : "ID > ?", {current}};
    if (!hasOtherRight("SEE_ALL_DJ"))
        wanted += isNameOf("ZDR", FormDM->UserCode);
    if (const QString& department = described.department; !department.isEmpty())
        if (const QString own = DeptRightCondition(department, ""); !own.isEmpty()) {
            const Condition made = madeAtHome(department);
            // The codes in own are written into its text, so only the values of made are added.
            // For an administrator own is empty, and no limit by department applies.
            wanted += {own + " or " + department + " = '%' or " + made.sql, made.values};
        }
    // The nearest number is the greatest of the smaller ones or the smallest of the greater ones.
    const QString found = FormDM->MainConnection
                              ->value(QString("select %1(ID) from %2 where %3")
                                          .arg(back ? "max" : "min", described.header, wanted.sql),
                                      wanted.values)
                              .toString();
    if (!found.isEmpty())
        return found;
    // No wrapping from the first number to 9999: saved there, it would use up the day.
    const int sequence = ownSequence(current);
    // A number that isn't the user's own of today has sequence 0: going back keeps it, going on
    // leads to his 0001.
    return back ? (sequence > 1 ? ownNumber(sequence - 1) : current)
                : (sequence < 9999 ? ownNumber(sequence + 1) : current);
}
