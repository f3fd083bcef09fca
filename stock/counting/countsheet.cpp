/*
 * Keeps a storehouse's counting rows in memory and writes them to PDD_FB in one transaction. Drugs
 * come in by typing, by scanning or from a terminal's file; describe() copies a found drug's data
 * into a row, and scans and file rows go through add(), which sums up repeated drugs. rows is the
 * working copy, saved_ the state last read or saved. save() compares saved_ with the table under a
 * lock and, where somebody else has changed it, carries the differences between saved_ and rows
 * over to the newer state.
 */
#include "stock/counting/countsheet.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/entry.h"
#include "documents/document.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/importeddrug.h"
#include "masterdata/lookup/places.h"

namespace {

// The view may point into found, so callers keep that dataset in a local variable for as long as
// they use the drug. They also test the view, as a choice may yield no drug.
RowView oneOf(const Dataset& found, Asker& asker) {
    if (found.isEmpty())
        throw Failure("无符合条件的药品！");
    return found.count() == 1 ? found.at(0) : asker.pickDrug(found);
}

// A numeric code can arrive as a double. Written with 'f' and no decimals, 6901234567890 keeps its
// 13 digits and gets neither exponent nor fraction.
QString barCodeIn(const QVariant& cell) {
    return cell.typeId() == QMetaType::Double ? QString::number(cell.toDouble(), 'f', 0)
                                              : cell.toString().trimmed();
}

// A terminal that only scans has none.
double countIn(const QVariant& cell, const Column& column) {
    const double quantity = cell.toDouble();
    if (quantity == 0 || !std::isfinite(quantity))
        return 1;
    // Called for what it refuses; the number it returns isn't used.
    readEntry(column, FormDM->QtyDecimals, "数量", cell.toString());
    return quantity;
}

} // namespace

// The order of the members matters: stored() needs storehouse, and saved_ copies the rows just
// read.
CountSheet::CountSheet(const QString& department, const QString& storehouse)
    : department(department), storehouse(storehouse), rows(stored(*FormDM->MainConnection)), saved_(rows) {}

Dataset CountSheet::stored(Database& database) const {
    Dataset found;
    found.open(database, "PDD_FB", "CKBM = ?", {storehouse}, "XH");
    return found;
}

void CountSheet::leaveOutUsed(Asker& asker) {
    if (!rows.find({{"YSY", "T"}}) ||
        !asker.confirm("盘点准备表中还有已盘点完的药品，再次登记时数量将累加。\n\n您要清空它们吗？"))
        return;
    // Backwards, as each removal moves the later rows up.
    for (int i = rows.count() - 1; i >= 0; --i)
        if (rows.at(i).flag("YSY"))
            rows.remove(rows.at(i));
    // Leaves a blank row to type in, even if every row has gone.
    appendRow();
}

Row CountSheet::appendRow() {
    if (rows.isEmpty() || !rows.at(rows.count() - 1).isEmpty("YPBM")) {
        const Row added = rows.append();
        // Counted after append(), so the first row gets 1. renumber() closes the gaps that
        // removals leave.
        added.set("XH", rows.count());
    }
    rows.setCurrent(rows.at(rows.count() - 1));
    return rows.current();
}

// The drug's BM, TM, MC and GG land in YPBM, YPTM, YPMC and YPGG. SPSL isn't touched, so a row can
// change its drug and keep its count.
void CountSheet::describe(const Row& row, const RowView& drug) const {
    for (const char* field : {"BM", "TM", "MC", "GG"})
        row.set(QString("YP") + field, drug.value(field));
    row.copyFrom(drug, {"JXMC", "CDMC", "SCCJ", "YXQX", "JLDW"});
    row.set("CB", drug.value("CB_FLAG"));
    row.set("HWBH", DefaultShelf(department, storehouse, drug.text("BM"), {}, drug.text("HWBH")));
}

Dataset CountSheet::find(const QString& text, DrugSearch::By by) const {
    return FindDrugs(text, {.by = by, .department = department, .storehouse = storehouse, .disabled = true});
}

// False means that no drug was chosen and the row is as before. A text that finds nothing throws
// from oneOf() instead.
bool CountSheet::enterDrug(const Row& row, const QString& text, DrugSearch::By by, Asker& asker) {
    const Dataset found = find(text, by);
    const RowView drug = oneOf(found, asker);
    if (drug)
        describe(row, drug);
    return bool(drug);
}

// Adds to the drug's row if there is one: 5 counted and 3 more make 8. The sum is checked before a
// row is made or changed, so a refusal leaves the sheet as it was.
void CountSheet::add(const RowView& drug, double quantity) {
    Row row = rows.find({{"YPBM", drug.text("BM")}});
    refuse(rangeRefusal("实盘数量", quantity + (row ? row.number("SPSL") : 0)));
    if (!row) {
        describe(row = appendRow(), drug);
        row.set("SPSL", {}); // what was typed before there was a drug
    }
    row.set("SPSL", row.number("SPSL") + quantity);
    rows.setCurrent(row);
}

bool CountSheet::scan(const QString& barCode, Asker& asker) {
    const Dataset found = find(barCode, DrugSearch::BarCode);
    const RowView drug = oneOf(found, asker);
    if (drug)
        add(drug, 1);
    return bool(drug);
}

void CountSheet::completeImported(const Row& row) {
    const Dataset found = importedDrug(row);
    describe(row, found.at(0));
}

void CountSheet::takeTerminalRows(const QList<QVariantList>& file, Asker& asker) {
    const bool hasCounts = !rows.isEmpty() && !rows.at(0).isEmpty("YPBM");
    if (hasCounts && !asker.confirm("盘点准备表中已有的药品将被盘点机数据替换，您确信要继续吗？"))
        return;
    rows.removeAll();
    QStringList unknown, refused;
    for (int i = 1; i < file.size(); ++i) {
        const QString barCode = barCodeIn(file[i].value(0));
        if (barCode.isEmpty())
            continue;
        const Dataset found = drugOfBarCode(barCode);
        if (found.isEmpty()) {
            unknown << barCode;
            continue;
        }
        // A refused quantity costs only its own line, and the import goes on. A database failure
        // ends it at once, which is why its handler stands first.
        try {
            add(found.at(0), countIn(file[i].value(1), rows.column("SPSL")));
        } catch (const DatabaseFailure&) {
            throw;
        } catch (const Failure& failure) {
            // Lines are numbered from 1 with the headings included: index 1, the first line below
            // them, is told as 2.
            refused << QString("第%1行[%2]：%3").arg(i + 1).arg(found.at(0).text("MC"), failure.text());
        }
    }
    if (!unknown.isEmpty())
        refused.prepend("该条码(" + unknown.join("、") + ")无符合条件的药品与之对应！");
    // Thrown after the loop, so what could be taken is already in rows and stays there.
    if (!refused.isEmpty())
        throw Failure("其余已导入，" + refused.join('\n'));
}

// Blank rows are filtered out of a copy first, so that the one appendRow() keeps for typing
// doesn't pass for a change.
bool CountSheet::hasUnsavedChanges() const {
    Dataset filled = rows;
    filled.setFilter([](const RowView& row) { return !row.isEmpty("YPBM"); });
    return !filled.sameRows(saved_);
}

void CountSheet::renumber(Dataset& rows) const {
    for (int i = 0; i < rows.count(); ++i) {
        rows.at(i).set("CKBM", storehouse);
        rows.at(i).set("XH", i + 1);
    }
}

void CountSheet::tidy() {
    for (int i = rows.count() - 1; i >= 0; --i)
        if (rows.at(i).isEmpty("YPBM"))
            rows.remove(rows.at(i));
    renumber(rows);
}

// Others count in the same storehouse, too: their rows stay, and what was done here is done to them.
Dataset CountSheet::joinedWith(Dataset others) const {
    QHash<int, RowView> mine; // by their number when they were read
    // tidy() has already given the rows new numbers, so it is the stored XH that still matches
    // saved_.
    for (int i = 0; i < rows.count(); ++i)
        if (!rows.at(i).isNew())
            mine.insert(rows.at(i).stored("XH").toInt(), rows.at(i));
    QSet<int> changedBack; // removed, and entered again as they were
    for (int i = 0; i < saved_.count(); ++i) {
        const RowView before = saved_.at(i), now = mine.value(before.integer("XH"));
        Dataset::Key count = {{"YPBM", before.value("YPBM")}, {"SPSL", before.value("SPSL")}};
        // Nothing was done to this row here, so whatever the others made of it stands.
        if (now && now.value("YPBM") == count[0].second && now.value("SPSL") == count[1].second)
            continue;
        if (!now) // the same drug may have been counted anew, with the same result
            count << std::pair<QString, QVariant>("YSY", before.value("YSY"));
        // Example: read as 5 and changed here to 7. If the table still has 5, that row becomes 7.
        // If it has 6, no row matches and the save is refused with the advice to go back to 5. A
        // row removed here and gone there as well needs nothing more.
        const Row theirs = others.find(count);
        const bool isElsewhere = // or somebody else has removed it, too
            !before.flag("YSY") && others.find({{"YPBM", before.value("YPBM")}, {"YSY", "F"}});
        if (!theirs && !now && !isElsewhere)
            continue;
        // Removed here, changed elsewhere, but entered here again with the old count: in effect
        // nothing was changed here, so their row stands and the new one isn't appended.
        if (const RowView again = rows.find({{"YPBM", before.value("YPBM")}, {"SPSL", before.value("SPSL")}});
            !theirs && !now && again && again.isNew()) {
            changedBack << again.id();
            continue;
        }
        if (!theirs)
            throw Failure(QString("[%1]的实盘数量已被其他用户修改，请先改回%2！")
                              .arg(before.text("YPMC"), ShortestNumber(before.number("SPSL"))));
        if (now)
            theirs.copyFrom(now);
        else
            others.remove(theirs);
    }
    for (int i = 0; i < rows.count(); ++i)
        if (rows.at(i).isNew() && !changedBack.contains(rows.at(i).id()))
            others.append().copyFrom(rows.at(i));
    renumber(others);
    return others;
}

// Blank rows go first, so that none is stored. The table is then read again under the lock, so no
// other save of this storehouse's sheet can come between the comparison and the write.
void CountSheet::save() {
    tidy();
    // A new or changed count is open again and belongs to no document, even if an audited one had
    // used the row before.
    for (int i = 0; i < rows.count(); ++i)
        if (const Row row = rows.at(i);
            row.value("SPSL") != row.stored("SPSL") || row.value("YPBM") != row.stored("YPBM")) {
            row.set("YSY", "F");
            row.set("ID_PDD", "");
        }
    FormDM->MainConnection->write([this](Transaction& transaction) {
        lockedRows(transaction, "BM_CK", {{storehouse}}); // an empty sheet has no row to lock
        transaction.protect(rows);
        if (const Dataset now = stored(transaction.database()); !saved_.sameRows(now))
            rows = joinedWith(now);
        rows.apply(transaction);
    });
    // Only once write() has returned: if it throws, saved_ must remain what the next attempt
    // compares with.
    saved_ = rows;
}
