/*
 * Does what the people of a demonstration would do at the screen: fills documents, audits them,
 * pays at the counter, and adds master rows and rights. Everything works on the account set behind
 * FormDM, whose user and clock actAs exchanges for the length of one action. A document goes from
 * header and lines to audit, and postCounterSale puts the payment in between. A step that is
 * turned down ends in a Failure that names the field or document.
 */
#include "demonstration/acting.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/rules/rights.h"
#include "sales/salepayment.h"

#include <QFile>
#include <QScopeGuard>

namespace {

// The account set doesn't know from which group an employee got his rights.
const QHash<QString, QStringList> staffOfGroup = {{"店长", {"0001"}},
                                                  {"收银员", {"0004", "0005"}},
                                                  {"药师", {"0002", "0003", "0011"}},
                                                  {"库管员", {"0006"}},
                                                  {"采购员", {"0007"}},
                                                  {"会计", {"0008"}},
                                                  {"分店店员", {"0010"}},
                                                  {"医师", {"0009"}}};

Failure notTaken(const QString& field, const QString& text) {
    return Failure(QString("[%1]不接受[%2]！").arg(field, text));
}

// A holder's rights are one text of quoted keys parted by commas. Keys already held are passed
// over, so a second grant changes nothing: 'A' given A and B becomes 'A','B'. Table and column
// names go into the SQL as they are and must come from code; holder and rights are bound.
void grant(const QString& table, const QString& by, const QString& holder, const QString& column,
           const QStringList& keys) {
    Database& database = *FormDM->MainConnection;
    QString rights =
        database.value(QString("select %1 from %2 where %3 = ?").arg(column, table, by), {holder}).toString();
    for (const QString& key : keys)
        if (!holdsRight(rights, key))
            rights += (rights.isEmpty() ? "'" : ",'") + key + "'";
    // A false or zero result is what reports an unknown holder, as the select above isn't checked
    // for one.
    if (!database.execute(QString("update %1 set %2 = ? where %3 = ?").arg(table, column, by),
                          {rights, holder}))
        throw Failure(QString("没有权限组或员工[%1]！").arg(holder));
}

} // namespace

void actAs(const QString& employee, const QDateTime& moment, const std::function<void()>& action) {
    const LoginContext user = *FormDM;
    const QDateTime clock = FormDM->MainConnection->stopClock(moment);
    // The guard is set up before becomeUser, so user and clock also come back when that or the
    // action throws. As it restores what it found, calls can be nested.
    const QScopeGuard back([&] {
        FormDM->MainConnection->stopClock(clock);
        static_cast<LoginContext&>(*FormDM) = user;
    });
    becomeUser(employee);
    action();
}

void enterHeader(Document& document, const Typed& fields) {
    AgreeingAsker asker;
    for (const auto& [field, value] : fields)
        if (!document.enter(field, value.toString(), asker))
            throw notTaken(field, value.toString());
}

void enterCells(Document& document, const Row& line, const Typed& cells) {
    AgreeingAsker asker;
    for (const auto& [field, value] : cells)
        if (!document.enter(line, field, value.toString(), asker))
            throw notTaken(field, value.toString());
}

// A current line without a drug is filled first; only when there is none is another appended. The
// drug goes in before the cells, which then go to the line that is current after it.
Row enterLine(GoodsDocument& document, const QString& drug, const Typed& cells) {
    AgreeingAsker asker;
    if (!document.lines.current() || !document.lines.current().isEmpty("YPBM"))
        document.appendLine();
    if (!document.enterDrug(drug, DrugEntry::Picked, asker))
        throw notTaken("YPBM", drug);
    const Row line = document.lines.current();
    enterCells(document, line, cells);
    return line;
}

void audit(Document& document) {
    AgreeingAsker asker;
    refuse(document.rightRefusal("OK"));
    if (!document.post(Posting::Audit, asker))
        throw Failure(QString("单据[%1]没有审核通过！").arg(document.number()));
}

// The sale must offer a payment line whose LX is paidBy. That line takes the whole amount due, and
// since SK is set directly on the row, amountChanged has to be told before finish.
void payAll(Sale& sale, int paidBy) {
    SalePayment payment(sale);
    const Row method = payment.lines.find({{"LX", paidBy}});
    method.set("SK", payment.due());
    payment.amountChanged(method);
    payment.finish();
}

QString postCounterSale(int paidBy, const std::function<void(Sale&)>& fill) {
    Sale sale;
    // Set before startNew, so that the new document already begins as a counter sale.
    sale.options.atCounter = true;
    sale.startNew();
    fill(sale);
    payAll(sale, paidBy);
    audit(sale);
    return sale.number();
}

QByteArray bundledFile(const QString& name) {
    QFile file(":/demonstration/" + name);
    if (!file.open(QIODevice::ReadOnly))
        throw Failure("演示数据不存在！");
    return file.readAll();
}

void addRows(const QByteArray& lines, const QDate& today) {
    const QTime time = QTime::currentTime();
    // With today 2023-03-31, "@today-30" becomes 2023-03-01, and "@now-30" the same day with the
    // time at which addRows was called. Without a number the offset is 0, and text of another form
    // stays as it is.
    const auto resolveDay = [&](const QString& text) {
        static const QRegularExpression form("^@(today|now)([+-]\\d+)?$");
        const auto match = form.match(text);
        if (!match.hasMatch())
            return text;
        const QString day = today.addDays(match.captured(2).toInt()).toString(Qt::ISODate);
        return match.captured(1) == "now" ? day + time.toString(" HH:mm:ss") : day;
    };
    // Rows and passwords are written in one transaction, so the rows don't stay without the step
    // that follows them.
    FormDM->MainConnection->write([&](Transaction& transaction) {
        insertRows(transaction.database(), lines, Existing::Change, resolveDay);
        // No password may stand in the rows, and no employee be without one.
        transaction.database().execute(
            "update BM_YG set MM = (select AdminPassword from GG_XTBL) where MM = '' and BM <> ?",
            {AdministratorCode});
    });
}

// Rights stand with the group and with each employee, so both are changed. For a group that
// staffOfGroup doesn't list, only the group's own row is.
void grantToGroup(const QString& group, const QString& column, const QStringList& keys) {
    grant("GG_QXZ", "MC", group, column, keys);
    for (const QString& employee : staffOfGroup.value(group))
        grantToEmployee(employee, column, keys);
}

void grantToEmployee(const QString& employee, const QString& column, const QStringList& keys) {
    grant("BM_YG", "BM", employee, column, keys);
}
