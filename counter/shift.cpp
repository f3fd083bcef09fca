/*
 * Counts what the operator has audited and not yet handed over, and turns it into one row of
 * JBD_ZB with its settlement lines in JBD_MX. A Shift counts as soon as it is built. handOver()
 * counts again, compares that with what was shown, and only then lets store() stamp the documents,
 * recount them by their stamp and write everything in one transaction. The stamp is ID_JBD: empty
 * means that a document still waits for a handover. letReceiverIn() needs the receiver that a
 * successful handOver() leaves behind. The functions at the end stand apart from the class and
 * deal with cash and slips around the change of shift.
 */
#include "counter/shift.h"

#include "core/data/doubt.h"
#include "core/data/limits.h"
#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/rules/names.h"
#include "core/rules/numbering.h"
#include "core/rules/periods.h"
#include "core/rules/rounding.h"
#include "masterdata/lookup/lists.h"
#include "sales/salepayment.h"

namespace {

struct Kind {
    QString name, header, settlement;
    QStringList amounts; // of the header
    bool paysOut = false;
};
// The order is part of the stored data: count() writes the entry at index i to the head columns
// ending in i + 1, so cash from sales becomes XJ1, from returns XJ2 and from top-ups XJ3. A new
// kind belongs at the end and needs its own columns.
const QList<Kind> kinds = {
    {"销售出库单", "XSD_ZB", "XSD_JS", {"YJS", "EJS", "WJS", "TJE", "ZZK"}},
    {"销售退货单", "XTD_ZB", "XTD_JS", {"YJS", "EJS", "WJS", "TJE", "ZZK"}, true},
    {"会员充值单", "CZD_ZB", "CZD_JS"},
};

// A statement that uses this condition has to name the header table Z, as the update in store()
// does too.
Condition notHandedOver() {
    Condition where = takenBy(FormDM->UserCode);
    where += {"Z.ID_JBD = ''", {}};
    return where;
}

// Sums of nothing stay empty.
void add(const Row& row, const QString& field, double amount) {
    // The test for 0 comes after snapped(), on the sum that would be stored. With 30 received and
    // 30 paid back, YE goes from 30 to empty and not to 0.
    const double sum = snapped(row.number(field) + amount);
    row.set(field, sum == 0 ? QVariant() : sum);
}

// The aliases in the select are also the column names in `sums`, so an amount added to a Kind
// needs a column in figuresOf(). Without a group by, the query gives one row even when no document
// matches, which is why row 0 can be read unasked.
void countDocuments(const Kind& kind, const Condition& counted, const Row& sums) {
    QString sql = "select count(*) as SL";
    for (const QString& amount : kind.amounts)
        sql += ", sum(" + amount + ") as " + amount;
    const Dataset found = FormDM->MainConnection->select(
        sql + " from " + kind.header + " Z where " + counted.sql, counted.values, kind.header);
    for (const Column& column : found.columns())
        add(sums, column.name, found.at(0).number(column.name));
}

// Joins the payments to their headers, so that the same condition picks documents here and in
// countDocuments(). `settlement` is shared by all kinds and grows from call to call.
void countPayments(const Kind& kind, const Condition& counted, const Row& sums, Dataset& settlement) {
    const Dataset paid = FormDM->MainConnection->select(
        QString("select J.BM, J.MC, J.LX, sum(J.JSJE) as JSJE from %1 Z join %2 J on J.ID = Z.ID where %3 "
                "group by J.BM, J.MC, J.LX order by J.BM, J.MC, J.LX")
            .arg(kind.header, kind.settlement, counted.sql),
        counted.values, kind.settlement);
    for (int i = 0; i < paid.count(); ++i) {
        const RowView payment = paid.at(i);
        const double amount = payment.number("JSJE");
        // Cash is booked twice on purpose: here in the row of its kind, from which count() works
        // out the drawer, and below in the settlement line like any other method.
        if (payment.integer("LX") == PaidBy::Cash)
            add(sums, kind.paysOut ? "TXJ" : "SXJ", amount);
        // One line for each BM, whatever the kind of document. If sales brought 200 by a method
        // and returns gave back 50, the second call finds the line of the first and leaves SK 200,
        // TK 50 and YE 150.
        Row line = settlement.find({{"BM", payment.value("BM")}});
        if (!line) {
            line = settlement.append();
            line.copyFrom(payment, {"BM", "MC"});
            // The count already includes the new line, so numbering starts at 1.
            // showHandoverSettlement() sorts by it.
            line.set("XH", settlement.count());
        }
        add(line, kind.paysOut ? "TK" : "SK", amount);
        add(line, "YE", kind.paysOut ? -amount : amount);
    }
}

// Takes the condition from outside, so that the same sums can be made over the documents still
// open and, in store(), over those just stamped. Only then can the two results be compared.
ShiftFigures figuresOf(const Condition& counted) {
    QList<Column> columns = {{.name = "MC", .caption = "单据类型"},
                             {.name = "SL", .type = FieldType::Int, .caption = "开单数量"}};
    for (const auto& [name, caption] :
         {std::pair("SXJ", "收现金"), std::pair("TXJ", "退现金"), std::pair("YJS", "应结算"),
          std::pair("EJS", "已结算"), std::pair("WJS", "未结算"), std::pair("TJE", "调减额"),
          std::pair("ZZK", "总折扣")})
        columns << Column{.name = name, .type = FieldType::Decimal, .caption = caption};
    ShiftFigures figures{Dataset(columns), Dataset::ofTable("JBD_MX")};
    // Each kind gets its row, even with no documents, in the order of `kinds`; count() reads row i
    // as the kind at index i.
    for (const Kind& kind : kinds) {
        const Row sums = figures.documents.append();
        sums.set("MC", kind.name);
        countDocuments(kind, counted, sums);
        countPayments(kind, counted, sums, figures.settlement);
    }
    Database& database = *FormDM->MainConnection;
    // Inside the transaction of store() the lock keeps CSJE as it was read until the same
    // transaction sets it to 0.
    figures.initialCash =
        database.value("select CSJE from BM_YG where BM = ?" + database.forUpdate(), {FormDM->UserCode})
            .toDouble();
    return figures;
}

// Used twice on the way to a handover: the screen against a fresh count, then the fresh count
// against the documents really stamped.
void checkUnchanged(const ShiftFigures& now, const ShiftFigures& shown) {
    if (!now.documents.sameRows(shown.documents) || !now.settlement.sameRows(shown.settlement) ||
        now.initialCash != shown.initialCash)
        throw Failure("汇总之后单据又有变化，请核对后重新交班！");
}

} // namespace

QString beingCorrected() {
    QStringList numbers;
    const Condition own = isNameOf("SKR", FormDM->UserCode);
    for (const Kind& kind : kinds) {
        const Dataset found =
            FormDM->MainConnection->select("select ID from " + kind.header + " where " + own.sql +
                                               " and SH = 'F' and ID_JBD = '' order by ID",
                                           own.values, kind.header);
        for (int i = 0; i < found.count(); ++i)
            numbers << kind.name + found.at(i).text("ID");
    }
    return numbers.isEmpty() ? QString() : "[" + numbers.join("，") + "]正在更正，其收付款没有计入本班";
}

// Where he sold last.
static QString departmentOfShift() {
    // Goes by the latest open sale, with the higher ID deciding between equal RQ. Returns and
    // top-ups are not asked. Without such a sale, the user's own department stands in.
    const Condition open = notHandedOver();
    const QString department = FormDM->MainConnection
                                   ->value("select Z.BMBM from XSD_ZB Z where " + open.sql +
                                               " order by Z.RQ desc, Z.ID desc limit 1",
                                           open.values)
                                   .toString();
    return department.isEmpty() ? FormDM->UserDeptCode : department;
}

// The head row has to exist and be current before count(), which writes into it. What is set here
// stays for the life of the object; a recount does not touch it.
Shift::Shift() {
    handover = Dataset::ofTable("JBD_ZB");
    const Row head = handover.append();
    handover.setCurrent(head);
    head.set("SH", "T");
    head.set("RQ", FormDM->BusinessDate);
    head.set("BMBM", departmentOfShift());
    head.set("BMMC", LookupName("BM_BM", head.text("BMBM")));
    count();
}

void Shift::count() {
    FormDM->Renew(); // what he took lies under his present name
    figures = figuresOf(notHandedOver());
    const Row head = handover.current();
    head.set("JBR", FormDM->UserName);
    head.set("ID", NextDocumentNumber("JBD"));
    for (int i = 0; i < kinds.size(); ++i) {
        const RowView sums = figures.documents.at(i);
        // For the return at index 1 this is "2": its count goes to SL2, its cash to XJ2, taken
        // from TXJ, and its amounts to YJS2, EJS2 and so on.
        const QString kind = QString::number(i + 1);
        head.set("SL" + kind, sums.value("SL"));
        head.set("XJ" + kind, sums.value(kinds[i].paysOut ? "TXJ" : "SXJ"));
        for (const QString& amount : kinds[i].amounts)
            head.set(amount + kind, sums.value(amount));
    }
    // Cash from sales, less cash given back, plus top-ups: 500 - 80 + 100 gives 520. With 200 in
    // the drawer at the start, cashChanged() makes QXJE 720.
    head.set("YYJE", head.number("XJ1") - head.number("XJ2") + head.number("XJ3"));
    // If no initial cash is on record, the operator types CSJE himself, and the recount in
    // handOver() must not wipe out his entry. The first count still finds the field empty and
    // fills it in.
    if (!takesInitialCash() || head.isEmpty("CSJE"))
        head.set("CSJE", figures.initialCash);
    cashChanged();
}

// To be called whenever CSJE has been edited, or QXJE keeps the old sum.
void Shift::cashChanged() {
    const Row head = handover.current();
    head.set("QXJE", head.number("CSJE") + head.number("YYJE"));
}

void Shift::handOver(const QString& receiver) {
    Database& database = *FormDM->MainConnection;
    const QVariant name = database.value("select MC from BM_YG where BM = ?", {receiver});
    if (!name.isValid())
        throw Failure("没有该操作员！");
    if (const QString refusal = limitRefusal(head(), head().column("BBYE")); !refusal.isEmpty())
        throw Failure(refusal);
    // After an attempt whose outcome was unknown, the database is asked first. If that handover
    // did get stored, counting and storing are skipped; its documents are stamped by now, and a
    // recount would no longer find them.
    if (!learnOutcome()) {
        // count() overwrites `figures`, so what the operator saw has to be kept beforehand. If the
        // check then fails, the new figures are already in place for him to look at.
        const ShiftFigures shown = figures;
        count();
        checkUnchanged(figures, shown);
        handover.current().set("GBR", name);
        try {
            store(receiver);
        } catch (const DatabaseFailure& failure) {
            inDoubt_ = isInDoubt(failure);
            if (!inDoubt_)
                throw;
            // An answer of false means that the handover is certainly not stored, and the failure
            // is reported as a plain one. If the question itself fails, learnOutcome() throws and
            // inDoubt_ stays set for the next attempt.
            if (!learnOutcome())
                throw DatabaseFailure(failure.kind, "与数据库的连接已断开！");
        }
    }
    if (handover.current().text("GBR") != name.toString())
        throw Failure("已经交班给[" + handover.current().text("GBR") + "]，请选择该接班人！");
    // Set last, so that isHandedOver() turns true only when the row is known to be stored with
    // this receiver.
    receiver_ = receiver;
}

bool Shift::learnOutcome() try {
    if (!inDoubt_)
        return false;
    // The number alone would not prove it: it was only proposed by NextDocumentNumber(), so the
    // row must bear this operator's name as well.
    const bool isStored =
        FormDM->MainConnection
            ->value("select 1 from JBD_ZB where ID = ? and JBR = ?", {head().text("ID"), FormDM->UserName})
            .isValid();
    // Cleared only after the query has answered. A DatabaseFailure above jumps past this line and
    // leaves the doubt standing.
    inDoubt_ = false;
    return isStored;
} catch (const DatabaseFailure&) {
    throw LostCommit("与数据库的连接已断开，不能确定是否已经交班！\n请在重新连接后再按一次[确认交班]。");
}

void Shift::store(const QString& receiver) {
    Database& database = *FormDM->MainConnection;
    const Row head = handover.current();
    const QString number = head.text("ID");
    database.write([&](Transaction& transaction) {
        const Condition open = notHandedOver();
        // Stamps whatever is open now, which may be more than was counted. If 12 sales were
        // counted and a 13th was audited since, it gets the stamp too, the recount below finds 13,
        // and checkUnchanged() throws out of the transaction.
        for (const Kind& kind : kinds)
            database.execute("update " + kind.header + " as Z set ID_JBD = ? where " + open.sql,
                             QVariantList{number} + open.values);
        // Has to come before the updates of BM_YG, because figuresOf() reads the CSJE that the
        // next statement sets to 0.
        checkUnchanged(figuresOf({"Z.ID_JBD = ?", {number}}), figures);

        // First the operator's cash is cleared, then the receiver's is raised. If both are the
        // same person and 300 stays in the drawer, this order leaves 300; the reverse would leave
        // 0.
        database.execute("update BM_YG set CSJE = 0 where BM = ?", {FormDM->UserCode});
        if (!head.isEmpty("BBYE"))
            database.execute("update BM_YG set CSJE = coalesce(CSJE, 0) + ? where BM = ?",
                             {head.value("BBYE"), receiver});
        head.set("SJ", database.now());
        handover.apply(transaction);
        Dataset lines = figures.settlement;
        // The counted lines carry no handover number until now. It is what ties them to the head
        // row, and showHandoverSettlement() finds them by it.
        for (int i = 0; i < lines.count(); ++i)
            lines.at(i).set("ID", number);
        lines.apply(transaction);
        SaveDocumentNumber(transaction, "JBD", number);
    });
}

// Only after a successful handOver(), since receiver_ is empty before. The order matters: the
// leaving is logged before the user changes, the entering after.
void Shift::letReceiverIn(const QString& program) const {
    WriteLog("退出[" + program + "]-交班");
    becomeUser(receiver_);
    WriteLog("进入[" + program + "]-接班");
}

// Positive cash is what the customer paid on top, which is owed to the first cashier; negative
// cash is what was given back, to be reclaimed from him. With -12.5 the text asks for 12.5 back.
// Nothing is owed if the amount snaps to 0 or the sale is the user's own.
QString owedToOther(const RowView& sale, double cash) {
    const QString taker = sale.text("SKR");
    if (snapped(cash) == 0 || isOwnName(taker))
        return {};
    return QString("该单的现金计入[%1]的交班，" +
                   QString(cash > 0 ? "多收的%2元请交给他！" : "退还顾客的%2元请向他收回！"))
        .arg(taker, ShortestNumber(snapped(std::abs(cash))));
}

int deleteHeldSales() {
    int kept = 0;
    FormDM->MainConnection->write([&](Transaction& transaction) {
        Database& database = transaction.database();
        // Whoever saves a payment locks the sale first: from here on none comes in.
        const Condition own = isNameOf("ZDR", FormDM->UserCode);
        const Dataset held = database.select("select ID from XSD_ZB where " + own.sql +
                                                 " and SH = 'F' and SHR = '' and ID_JBD = '' order by ID" +
                                                 database.forUpdate(),
                                             own.values, "XSD_ZB");
        // Set back inside the body, so that another run of it would not add to the count of an
        // earlier one.
        kept = 0;
        for (int i = 0; i < held.count(); ++i) {
            const QString number = held.at(i).text("ID");
            if (database.value("select 1 from XSD_ZB Z where ID = ? and " + someMoneyCame, {number})
                    .isValid()) {
                ++kept;
                continue;
            }
            // These tables hold rows under a document type and a number, so both are needed to hit
            // only those of this sale.
            for (const QString table : {"JG_JGDTB", "GG_DJLY"})
                database.execute("delete from " + table + " where DJLX = 'XSD' and DJID = ?", {number});
            for (const QString table : {"XSD_JS", "XSD_MX", "XSD_ZB"})
                database.execute("delete from " + table + " where ID = ?", {number});
        }
    });
    return kept;
}
