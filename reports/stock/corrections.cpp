/*
 * Changes stock rows in four ways: deleting empty ones, storing a manual edit, setting a row to
 * the ledger's closing balance, and giving a document's lines another cost. Each way writes within
 * one transaction, and a Failure thrown inside abandons all of it. Where new figures rest on ones
 * read earlier, the rows are locked and compared or read again before anything is calculated or
 * stored. Recosting runs in two steps: check answers before the user is asked for a cost, and
 * apply repeats the same tests on the locked header.
 */
#include "reports/stock/corrections.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/document.h"
#include "documents/goods/stockposting.h"
#include "documents/lockedrows.h"
#include "documents/received.h"
#include "masterdata/lookup/places.h"

namespace {

const QString stockTable = "KC_KCDTB";

Database& database() {
    return *FormDM->MainConnection;
}

// KYSL is stored, not derived on reading, so this has to run after a change to one of the four
// quantities. With 100 in KCSL, 10 in YDSL, 5 in JCSL and 3 in JRSL it becomes 88.
void calculateAvailable(const Row& stock) {
    stock.set("KYSL",
              stock.number("KCSL") - stock.number("YDSL") - stock.number("JCSL") + stock.number("JRSL"));
}

// What postings have left below zero may stay.
void requireNotBelowZero(const RowView& stock) {
    // These four are tested in any case; AllowNegativeStock lifts the test for the other three
    // alone.
    QStringList fields = {"CBJJ", "YDSL", "JCSL", "JRSL"};
    if (!FormDM->AllowNegativeStock)
        fields << "KCSL"
               << "KYSL"
               << "KCJE";
    // The limit is the stored value if that is negative, otherwise 0. From a stored -5, a change
    // to -3 passes and one to -6 is refused; from a stored 2, anything below 0 is refused.
    for (const QString& field : std::as_const(fields))
        if (stock.number(field) < std::min(0.0, stock.stored(field).toDouble()))
            throw Failure("[" + stock.column(field).caption + "]不能为负数！");
}

// Whoever has a section has the stock that it sells.
bool keepsOwnStock(const QString& department) {
    // An empty condition means that the user isn't limited to certain departments, so no query is
    // needed.
    const Condition own = ofOwnStock("BM");
    return own.sql.isEmpty() ||
           database().value("select 1 from BM_BM where BM = ? and " + own.sql, {department}).isValid();
}

} // namespace

void deleteEmptyStock() {
    QStringList tests = {"coalesce(ZT, 0) <> 1"}; // what comes back of a stopped batch isn't sold either
    // A null counts as zero, and so does a remainder that rounds away at four places, such as
    // 0.00003. As all tests must hold, a row without quantities but with an amount left in KCJE
    // stays.
    for (const char* quantity : {"KCSL", "KYSL", "YDSL", "JCSL", "JRSL", "KCJE"})
        tests << QString("round(coalesce(%1, 0), 4) = 0").arg(quantity);
    database().write([&](Transaction& transaction) {
        transaction.database().execute("delete from KC_KCDTB where " + tests.join(" and "));
    });
}

// --- by hand

StockCorrection::StockCorrection(const QVariantList& key) : stock(keyedRows(database(), stockTable, {key})) {
    if (stock.isEmpty())
        throw Failure("该库存记录已不存在，请重新汇总！");
    // Reservations of sales orders are kept as stock rows too, but with CKBM empty.
    if (stock.at(0).isEmpty("CKBM"))
        throw Failure("该记录是销售订货单的预订数量，不在任何仓库，不能调整！");
    // fieldChanged, save and the dialog's boxes all work on the current row, so it must be set
    // here.
    stock.setCurrent(stock.at(0));
}

// Keeps the derived figures in step while the user types. KCJE follows quantity and cost, but not
// the other way round: an amount typed by hand stays until KCSL or CBJJ changes again.
void StockCorrection::fieldChanged(const QString& field) {
    const Row row = stock.current();
    if (QStringList{"KCSL", "YDSL", "JCSL", "JRSL"}.contains(field))
        calculateAvailable(row);
    if (field == "KCSL" || field == "CBJJ") {
        const double amount = RoundMoney(row.number("CBJJ") * row.number("KCSL"));
        const QString refusal = rangeRefusal("库存金额", amount);
        // An amount out of range is replaced by 0 before the refusal is raised, so that the row
        // doesn't keep one that belongs to the former quantity or cost.
        row.set("KCJE", refusal.isEmpty() ? amount : 0);
        refuse(refusal);
    }
}

void StockCorrection::save() {
    const Row row = stock.current();
    // Only a date that differs from the stored one is copied to XQGZ; saving other fields leaves
    // XQGZ alone.
    if (row.value("YXQZ") != row.stored("YXQZ"))
        row.set("XQGZ", row.value("YXQZ"));
    // A date that was there can be changed but not removed. A row that never had one may be saved
    // without it.
    if (row.integer("YXQX") > 0 && !row.stored("YXQZ").isNull())
        requireFilled(row, "YXQZ", "有效期至");
    requireNotBelowZero(row);
    database().write([&](Transaction& transaction) {
        // Has to come before apply: the edited figures were worked out from the row as it was
        // read, and would overwrite whatever was posted since.
        rowAsSeen(transaction, stockTable, row); // its figures depend on each other
        stock.apply(transaction);
    });
}

// --- from the ledger's balance

namespace {

Dataset stockRowsOf(const ReportRequest& ledger) {
    return database().select("select SCPH from KC_KCDTB where BMBM = ? and CKBM = ? and YPBM = ?",
                             {ledger.value("BMBM"), ledger.value("CKBM"), ledger.value("YPBM")});
}

// Without a batch condition this takes the batch of the first stock row, which is unambiguous only
// after requireOneStockRow has refused several. If there is no row yet, the batch is empty, and
// restoreStock creates the row under that.
QString batchOfStockRow(const ReportRequest& ledger) {
    if (ledger.isLimited("SCPH"))
        return ledger.value("SCPH") == noBatch ? QString() : ledger.value("SCPH");
    const Dataset rows = stockRowsOf(ledger);
    return rows.isEmpty() ? QString() : rows.at(0).text("SCPH");
}

Holding presentBalance(const ReportRequest& ledger) {
    ReportRequest all = ledger;
    // With the start of the period moved this far ahead, all documents count as earlier, whatever
    // period the ledger shows. A ledger that ends in June thus differs from this sum once goods
    // have moved in July.
    all.period.from = QDate(9999, 1, 1);
    Holding balance;
    for (const MovementSum& sum : earlierSums(all))
        balance += sum.change();
    return balance;
}

} // namespace

void requireOneStockRow(const ReportRequest& ledger) {
    if (!ledger.isLimited("BMBM"))
        throw Failure("请先选择具体的[部门]作为条件汇总！");
    if (!keepsOwnStock(ledger.value("BMBM"))) // the ledger of another one is empty
        throw Failure("对不起，您没有该部门的权限，不能更改其库存！");
    if (!ledger.isLimited("CKBM"))
        throw Failure("请先选择具体的[仓库]作为条件汇总！");
    // Drugs with method N have no stock to correct. With method A a batch must be named even if
    // there is a single row; with other methods it may be left out while there is at most one row.
    const QString method = costMethodOf(ledger.value("YPBM"));
    if (method == "N")
        throw Failure("该药品不管理库存！");
    if (!ledger.isLimited("SCPH") && (method == "A" || stockRowsOf(ledger).count() > 1))
        throw Failure("请先选择具体的[生产批号]作为条件汇总！");
}

void restoreStock(const ReportRequest& ledger, const Holding& shown) {
    database().write([&](Transaction& transaction) {
        // Asked again although the form has done so before its question, because rows may have
        // been added in the meantime.
        requireOneStockRow(ledger);
        // Carries neither quantity nor value, so posting it leaves the figures of an existing row
        // as they are.
        const StockMove nothing{ledger.value("BMBM"), ledger.value("CKBM"), ledger.names.value("CKBM"),
                                ledger.value("YPBM"), batchOfStockRow(ledger)};
        postStock({transaction, Posting::Audit}, {nothing.unguarded()}, {}); // makes a row that is missing
        Dataset rows = lockedRows(transaction, stockTable,
                                  {{nothing.department, nothing.storehouse, nothing.drug, nothing.batch}});
        // Whoever posts from here on waits for the row, and adds his goods to the corrected figures.
        if (presentBalance(ledger) != shown)
            throw Failure("台帐的结存不是当前结存，请重新汇总！");
        const Row row = rows.at(0);
        row.set("KCSL", shown.quantity);
        row.set("KCJE", shown.amount);
        // Reservations and loans keep their figures and KYSL follows the new KCSL: 50 shown with
        // 10 in YDSL, and nothing lent or borrowed, gives 40.
        calculateAvailable(row);
        // A balance from which no cost can be worked out leaves the former CBJJ in place.
        if (const auto cost = shown.cost())
            row.set("CBJJ", *cost);
        requireNotBelowZero(row);
        rows.apply(transaction);
    });
}

// --- another cost for a document's lines

namespace {

// Says which fields of a kind of document hold its cost. The defaults suit kinds whose own price
// and amount are the cost; the others name separate cost fields and a margin. The code is also the
// stem of the table names, _ZB for the header and _MX for the lines.
struct CostedKind {
    QString title, code;
    int sign; // of what a line's amount did to the stock
    QString price = "DJ", amount = "JE", total = "ZJE";
    QString margin = {}, totalMargin = {}; // what is left of the amount that was charged
    QString side = {};                     // before the header's BMBM and CKBM
};

const QList<CostedKind> costedKinds = {{"销售出库单", "XSD", -1, "CBJJ", "XSCB", "ZCB", "XSML", "ZML"},
                                       {"销售退货单", "XTD", 1, "CBJJ", "XSCB", "ZCB", "XSML", "ZML"},
                                       {"调拨单", "DBD", -1, "CBJJ", "DBCB", "ZCB", "DBCE", "ZCE", "DC"},
                                       {"报损单", "BSD", -1},
                                       {"报溢单", "BYD", 1},
                                       {"盘点单", "PDD", 1},
                                       {"期初库存单", "QCKCD", 1}};

const QString documentChanged = "该单已被其他用户修改，请重新汇总！";

const CostedKind& costedKind(const QString& title) {
    const auto found = std::ranges::find(costedKinds, title, &CostedKind::title);
    if (found == costedKinds.end())
        throw Failure("[重摊成本]仅适用于销售出库单.销售退货单.调拨单.报损单.报溢单.盘点单及期初库存单！");
    return *found;
}

void requireOwnStock(const RowView& header, const QString& side) {
    // Asks about the owning department because moveOf posts to that one, not to the section named
    // in the document.
    if (!keepsOwnStock(OwningDeptCode(header.text(side + "BMBM"))))
        throw Failure(
            QString("对不起，您没有部门[%1]的权限，不能更改其库存的成本！").arg(header.text(side + "BMMC")));
}

void requireRecostable(const CostedKind& kind, const Dataset& header) {
    // The document was audited when the ledger was run, so a missing or no longer audited one must
    // have changed since.
    if (header.isEmpty() || !header.at(0).flag("SH"))
        throw Failure(documentChanged);
    requireOwnStock(header.at(0), kind.side);
    if (kind.code != "QCKCD" && !header.at(0).isEmpty("PZH"))
        throw Failure("该单据已记帐,不能再重新分摊成本！");
}

// Moves an amount from cost to margin, keeping their sum. Cost 100 and margin 30 with 20 saved
// become 80 and 50; a negative saving raises the cost and lowers the margin.
void shift(const Row& row, const QString& amount, const QString& margin, double saved) {
    row.set(amount, RoundMoney(row.number(amount) - saved));
    if (!margin.isEmpty())
        row.set(margin, RoundMoney(row.number(margin) + saved));
    refuse(rangeRefusal("金额", row.number(amount)));
}

StockMove moveOf(const QString& side, const RowView& header, const RowView& line, double value) {
    // Lines with a CKBM column of their own decide the storehouse, otherwise the header does. The
    // department comes from the header in both cases.
    const RowView& place = line.has("CKBM") ? line : header;
    StockMove move{OwningDeptCode(header.text(side + "BMBM")), place.text(side + "CKBM"),
                   place.text(side + "CKMC"), line.text("YPBM"), line.text("SCPH")};
    move.value = value;
    return move.unguarded();
}

// Goods that were transferred at cost arrived at it. At another price, that stays.
void followCost(const Row& header, const Row& line, double saved) {
    line.set("DJ", line.value("CBJJ"));
    line.set("DBCE", 0);
    shift(line, "JE", {}, saved);
    header.set("ZCE", RoundMoney(header.number("ZCE") - saved));
    shift(header, "ZJE", {}, saved);
}

} // namespace

void Recosting::check() const {
    const CostedKind& is = costedKind(kind);
    requireRecostable(is, keyedRows(database(), is.code + "_ZB", {{number}}));
}

void Recosting::apply(double cost) const {
    const CostedKind& is = costedKind(kind);
    if (cost < 0)
        throw Failure("[成本均价]不能为负数！");
    database().write([&](Transaction& transaction) {
        Dataset header = lockedRows(transaction, is.code + "_ZB", {{number}});
        requireRecostable(is, header);
        Condition wanted{"ID = ? and YPBM = ?", {number, drug}};
        // Without a batch, the lines of all batches of the drug get the new cost.
        if (!batch.isEmpty())
            wanted += Condition{"SCPH = ?", {batch}};
        Dataset lines;
        lines.open(transaction.database(), is.code + "_MX", wanted.sql, wanted.values);
        if (lines.isEmpty())
            throw Failure(documentChanged);

        // For a drug without managed stock the document is still recosted, but nothing is posted.
        const bool keepsStock = costMethodOf(drug) != "N";
        QList<StockMove> moves;
        for (int i = 0; i < lines.count(); ++i) {
            const Row line = lines.at(i);
            // Positive when the new cost is lower: 10 pieces that cost 120, now at 10 each, save
            // 20. The product is rounded first, so that the line ends at exactly that amount.
            const double saved = RoundMoney(line.number(is.amount) - RoundMoney(line.number("SL") * cost));
            // Must be read before shift changes DBCB, or the two amounts would no longer match.
            const bool arrivesAtCost = is.code == "DBD" && line.number("JE") == line.number("DBCB");
            line.set(is.price, cost);
            shift(line, is.amount, is.margin, saved);
            shift(header.at(0), is.total, is.totalMargin, saved);
            // What an issue saves goes back into the stock: with sign -1 a saving of 20 adds 20 to
            // its value. With sign 1 it takes 20 away.
            QList<StockMove> changed{moveOf(is.side, header.at(0), line, -is.sign * saved)};
            if (arrivesAtCost) {
                followCost(header.at(0), line, saved);
                if (header.at(0).flag("YS")) {
                    // The receiving stock changes as well, so the user needs the right to that
                    // department too.
                    requireOwnStock(header.at(0), "DR");
                    changed << moveOf("DR", header.at(0), line, -saved);
                }
            }
            // Rows without a storehouse are reservations.
            if (keepsStock && line.text("CB") != "N" && !changed.first().storehouse.isEmpty())
                moves << changed;
        }
        // Tests the moves of all lines together, before the first one is posted.
        if (!planStock(transaction.database(), moves, {}, {}).isEmpty())
            throw Failure("按此成本均价，库存金额将为负数！");
        postStock({transaction, Posting::Audit}, moves, {});
        lines.apply(transaction);
        header.apply(transaction);
        markChanged(transaction.database(), header.table(), number); // the head office has the former cost
    });
}
