/*
 * Keeps one quality record from its creation or opening until it is saved, approved or removed,
 * following the rules of its kind. The record is the single row of rows; a notice may have drug
 * lines besides. After a field is set, changed has to be called, for it brings the parent, the
 * lines and the batch into step. Saving checks first and then writes through store, which compares
 * the database with what was read and afterwards renews the copies opened_, openedLines_ and
 * storedLines_. What was filled in from a batch is noted in described_, so that it can be taken
 * back when the batch changes but typed values stay.
 */
#include "gsp/frames/qualityrecord.h"

#include "core/data/catalogue.h"
#include "core/data/limits.h"
#include "core/rules/context.h"
#include "core/rules/names.h"
#include "core/rules/numbering.h"
#include "core/rules/rights.h"
#include "documents/document.h"
#include "documents/lockedrows.h"
#include "gsp/frames/batches.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/search.h"

FieldBox across(const char* field, const QString& caption) {
    return {.field = field, .caption = caption, .span = 2};
}

FieldBox memo(const char* field, const QString& caption) {
    return {.field = field, .caption = caption, .kind = FieldKind::Memo, .span = 2};
}

FieldBox fixed(const char* field) {
    return {.field = field, .readOnly = true};
}

FieldBox timeOf(const char* moment) {
    return {.field = moment, .caption = "时间", .kind = FieldKind::Time};
}

Offer always(const QStringList& texts) {
    return [texts](const RowView&) { return texts; };
}

Offer storedIn(const QString& table, const QString& column, const QString& alike) {
    // The names are captured by value because the offer is asked later, each time with the record
    // as it then is. With alike, only texts from rows with the same value in that column are
    // offered. The comparison with '' leaves out nulls, too.
    return [=](const RowView& record) {
        const QString also = alike.isEmpty() ? QString() : " and " + alike + " = ?";
        const Dataset found = FormDM->MainConnection->select(
            QString("select distinct %1 from %2 where %1 <> ''%3 order by %1").arg(column, table, also),
            alike.isEmpty() ? QVariantList() : QVariantList{record.value(alike)}, table);
        QStringList texts;
        for (int i = 0; i < found.count(); ++i)
            texts << found.at(i).text(column);
        return texts;
    };
}

Offer storekeepers(const QString& department) {
    return [department](const RowView& record) {
        // The list is read at each call, so it follows a change of the department.
        const Dataset staff = LoadEmployeeList(record.text(department), "库管岗");
        QStringList names;
        for (int i = 0; i < staff.count(); ++i)
            names << staff.at(i).text("MC");
        return names;
    };
}

QList<RecordBox> QualityRecordKind::allBoxes() const {
    QList<RecordBox> all;
    for (const QList<RecordBox>& line : boxes)
        all << line;
    for (const QList<BoxGroup>& column : groups)
        for (const BoxGroup& group : column)
            for (const QList<RecordBox>& line : group.boxes)
                all << line;
    return all;
}

Dataset linesWithDrugs(Dataset rows) {
    // Goes backwards, since removing a row shifts those after it. The dataset was passed by value:
    // the caller keeps its blank lines.
    for (int i = rows.count() - 1; i >= 0; --i)
        if (rows.at(i).isEmpty("YPBM"))
            rows.remove(rows.at(i));
    if (rows.isEmpty())
        throw CheckFailure("还没有填写药品明细呢！");
    return rows;
}

void forgetBatch(const Row& row) {
    for (const char* field : {"SCPH", "SCRQ", "YXQZ", "SL", "GHQY"})
        if (row.has(field))
            row.set(field, {});
}

static const QString departmentName = "BMMC";

QualityRecord::QualityRecord(const QualityRecordKind& kind) : kind(kind) {}

QString departmentOfStock() {
    // The owning department comes first, but only if hasDepartment accepts it for this user;
    // otherwise his own is taken.
    const QString& own = FormDM->UserDeptCode;
    const QString shop = OwningDeptCode(own);
    return hasDepartment(shop) ? shop : own;
}

void QualityRecord::create(const QVariant& parent) {
    Dataset fresh = Dataset::ofTable(kind.table);
    fresh.append();
    // Adds the parent's columns, so it must come before anything is set through head().
    take(fresh);
    beganNew_ = true;
    // Until the user changes the quantity it counts as a suggestion, which a batch may overwrite.
    hasOwnQuantity_ = false;
    described_.clear();
    if (!kind.notice.lines.isEmpty()) {
        lines = Dataset::ofTable(kind.notice.lines);
        lines.setCurrent(lines.append());
    }
    const Row record = head();
    static const QStringList daysOfBatch = {"SCRQ", "YXQZ", "GJRQ"}; // which aren't today's
    // Boxes that can't be edited and days of the batch stay empty; other dates begin with the
    // business date, moments with the database's clock.
    for (const RecordBox& box : kind.allBoxes())
        if (const FieldType type = rows.column(box.field).type;
            box.readOnly || daysOfBatch.contains(box.field))
            continue;
        else if (type == FieldType::Date)
            record.set(box.field, FormDM->BusinessDate);
        else if (type == FieldType::DateTime)
            record.set(box.field, FormDM->MainConnection->now());
    if (record.has(kind.department)) {
        record.set(kind.department, kind.notice.lines.isEmpty() ? FormDM->UserDeptCode : departmentOfStock());
        // This clears the link to the parent, so the given parent can only be set after it.
        changed(kind.department);
    }
    if (parent.isValid()) {
        record.set(kind.parent.link, parent);
        changed(kind.parent.link);
    }
    if (!kind.notice.code.isEmpty())
        record.set("ID", NextDocumentNumber(kind.notice.code));
    if (kind.begin)
        kind.begin(record);
    // Copied last, so that the values filled in above don't count as changes.
    openedLines_ = lines;
    opened_ = rows;
}

// Approved, its lines can only be sorted.
bool QualityRecord::isChanged() const {
    return !rows.sameRows(opened_) || (!kind.isApproved(opened_.at(0)) && !lines.sameRows(openedLines_));
}

bool QualityRecord::replacesSaved() const {
    // Concerns only a record that was created here and has been stored since; an opened one is
    // expected to be edited.
    if (!beganNew_ || head().isNew())
        return false;
    const RowView saved = opened_.at(0);
    QStringList fields(kind.department);
    for (const RecordBox& box : kind.allBoxes())
        fields << box.field;
    return std::any_of(fields.begin(), fields.end(), [&](const QString& field) {
        // Filling an empty field replaces nothing: from "" to "B" is no, from "A" to "B" is yes.
        return !saved.isEmpty(field) && saved.text(field) != head().text(field);
    });
}

// Some lists show those of others, too.
static void requireOwnDepartment(const QualityRecordKind& kind, const QVariant& id) {
    // Tables without a department column are open to everybody.
    if (!Catalogue::instance().column(kind.table, kind.department))
        return;
    const Condition own = ofOwnDepartments(kind.department, {});
    // The query finds a row only if the record names a department outside the user's own. A record
    // with an empty department passes, and an empty condition means that there is nothing to
    // restrict.
    if (!own.sql.isEmpty() && FormDM->MainConnection
                                  ->value(QString("select 1 from %1 where ID = ? and %2 <> '' and not (%3)")
                                              .arg(kind.table, kind.department, own.sql),
                                          QVariantList{id} + own.values)
                                  .isValid())
        throw Failure("您没有该单据所属部门的权限！");
}

void QualityRecord::openNumber(const QString& number) {
    if (RecordExists(kind.table, "ID", number)) {
        requireOwnDepartment(kind, number);
        return open(number);
    }
    create();
    head().set("ID", number);
    // Copied again, so that the number given here isn't taken for a change by the user.
    opened_ = rows;
}

void QualityRecord::open(const QVariant& id) {
    Dataset found;
    found.open(*FormDM->MainConnection, kind.table, "ID = ?", {id});
    if (found.isEmpty())
        throw Failure("该记录已被删除！");
    storedLines_ = readLines(*FormDM->MainConnection, id);
    beganNew_ = false;
    // A stored quantity is treated like a typed one: looking up the batch won't replace it.
    hasOwnQuantity_ = true;
    take(found);
    showParent();
    lines = storedLines_;
    if (!lines.isEmpty())
        lines.setCurrent(lines.at(0));
    opened_ = rows;
    openedLines_ = lines;
    // describeBatch fills in the row that it gets, so it works on a copy and only its answer is
    // used. The noted values are those of the stored record.
    Dataset same = rows;
    noteDescribed(!kind.drug.batch.isEmpty() && describeBatch(same.current(), kind.drug.batch));
}

Dataset QualityRecord::readLines(Database& database, const QVariant& id) const {
    Dataset found;
    if (!kind.notice.lines.isEmpty())
        found.open(database, kind.notice.lines, "ID = ?", {id}, "XH");
    return found;
}

// Makes sure that neither the record nor its lines were altered by others since they were read.
// The lines are looked up by the stored number, and a new record has nothing to compare.
void QualityRecord::checkStored(Transaction& transaction) const {
    if (head().isNew())
        return;
    rowAsSeen(transaction, kind.table, head());
    if (!readLines(transaction.database(), head().stored("ID")).sameRows(storedLines_))
        throw changedElsewhere();
}

void QualityRecord::store(const std::function<void(Transaction&)>& work) {
    Dataset written;
    FormDM->MainConnection->write([&](Transaction& transaction) {
        transaction.protect(rows);
        transaction.protect(lines);
        checkStored(transaction);
        work(transaction);
        // Read within the transaction, after the work, so that the next check compares with
        // exactly what this one wrote.
        written = readLines(transaction.database(), head().value("ID"));
    });
    // Reached only if the write succeeded. After a failure the copies still describe the earlier
    // state, and what was entered still counts as changed.
    storedLines_ = written;
    opened_ = rows;
    openedLines_ = lines;
}

// What is shown of the parent stands beside the record's own columns and isn't stored with them.
void QualityRecord::take(Dataset record) {
    if (const TableInfo* parent = Catalogue::instance().table(kind.parent.table))
        for (const QString& field : QStringList{kind.department, departmentName} + kind.parent.shown)
            if (const Column* column = parent->column(field))
                record.addColumn(*column);
    record.setCurrent(record.at(0));
    rows = record;
}

void QualityRecord::showParent() {
    if (kind.parent.link.isEmpty())
        return;
    const Dataset found =
        FormDM->MainConnection->select("select * from " + kind.parent.table + " where ID = ?",
                                       {head().value(kind.parent.link)}, kind.parent.table);
    // Without a parent, or when it is gone, its fields are emptied. The department is left alone
    // then, as it may just have been chosen by itself.
    for (const QString& field : kind.parent.shown)
        head().set(field, found.isEmpty() ? QVariant() : found.at(0).value(field));
    if (!found.isEmpty() && rows.has(kind.department))
        head().copyFrom(found.at(0), {kind.department, departmentName});
}

QList<Choice> QualityRecord::parents() const {
    // The first shown field gives the order, so a kind that offers parents must show at least one.
    const QString name = kind.parent.shown.first();
    const bool ofDepartment = rows.has(kind.department);
    const Dataset found = FormDM->MainConnection->select(
        "select * from " + kind.parent.table + (ofDepartment ? " where " + kind.department + " = ?" : "") +
            " order by " + name,
        ofDepartment ? QVariantList{head().value(kind.department)} : QVariantList(), kind.parent.table);
    QList<Choice> choices;
    for (int i = 0; i < found.count(); ++i) {
        QStringList names;
        // Two fields at most make the caption: "01" and "North" become "01 North".
        for (const QString& field : kind.parent.shown.first(std::min<qsizetype>(2, kind.parent.shown.size())))
            names << found.at(i).text(field);
        choices.append({found.at(i).text("ID"), names.join(' ')});
    }
    return choices;
}

void QualityRecord::changed(const QString& field) {
    // Stays true once the quantity was changed; only takeDrug and create set it back.
    hasOwnQuantity_ |= field == kind.drug.quantity;
    if (field == kind.department) {
        if (head().has(departmentName))
            head().set(departmentName, LookupName("BM_BM", head().text(field)));
        if (!kind.parent.link.isEmpty())
            head().set(kind.parent.link, {}); // it was another department's
        // The lines start over with one blank line when the department changes.
        if (!kind.notice.lines.isEmpty()) {
            lines.removeAll();
            lines.setCurrent(lines.append());
        }
    }
    if (field == kind.department || field == kind.parent.link)
        showParent();
    // Runs after the parent's values are in place, so the kind's rule can use them, and before the
    // batch is looked up.
    if (kind.changed)
        kind.changed(head(), field);
    if (QStringList{"YPBM", "SCPH", kind.department}.contains(field))
        batchFollows(field);
}

// What nobody knows of a batch stays as it was typed, unless it is what the batch before had, or the
// department before.
void QualityRecord::batchFollows(const QString& field) {
    if (kind.drug.batch.isEmpty() || head().isEmpty("YPBM"))
        return;
    // Another batch number, or any trigger for a kind that works from stock, makes the noted
    // values outdated.
    if (field == "SCPH" || kind.drug.inStock)
        forgetDescribed();
    else if (field == kind.department) {
        forgetDescribed({"SCRQ", "YXQZ"}); // which the batch has everywhere
        // forgetDescribed passes over the quantity, so one that came from the former department's
        // batch is cleared here, unless the user typed it.
        if (!hasOwnQuantity_ && described_.contains(kind.drug.quantity))
            head().set(kind.drug.quantity, {});
    }
    QStringList known = kind.drug.batch;
    if (hasOwnQuantity_)
        known.removeOne(kind.drug.quantity);
    // If only the department changed and the batch is unknown there, the old notes are kept, so
    // that the dates left standing can still be taken back with a later batch.
    if (const bool isKnown = describeBatch(head(), known); isKnown || field != kind.department)
        noteDescribed(isKnown);
    if (kind.drug.fetchedBack && !hasOwnQuantity_) {
        // With XSSL 10 and WZHSL 4 this suggests 6. With 10 and 10 nothing would be left, so it
        // suggests 1.
        const double returned = snapped(head().number("XSSL") - head().number("WZHSL"));
        head().set(kind.drug.quantity, returned > 0 ? returned : 1);
    }
}

void QualityRecord::noteDescribed(bool isKnown) {
    described_.clear();
    for (const QString& field : isKnown ? kind.drug.batch : QStringList())
        described_[field] = head().value(field);
}

void QualityRecord::forgetDescribed(const QStringList& except) {
    for (const auto& [field, value] : described_.asKeyValueRange())
        if (field != kind.drug.quantity && !except.contains(field) && head().value(field) == value)
            head().set(field, {});
}

Dataset QualityRecord::findDrugs(const QString& text, bool isCode) const {
    // Kinds that don't work from stock search without a department.
    if (!kind.drug.inStock)
        return FindDrugs(text, {.by = isCode ? DrugSearch::Code : DrugSearch::Record});
    const QString department = head().text(kind.department);
    if (department.isEmpty())
        throw Failure("请先填写[部门]！");
    DrugSearch search{.by = isCode ? DrugSearch::Code : DrugSearch::Text,
                      .department = OwningDeptCode(department),
                      .offer = DrugSearch::InStock,
                      .disabled = true};
    const Dataset found = FindDrugs(text, search);
    if (!found.isEmpty())
        return found;
    search.offer = DrugSearch::All; // the last box may come back
    return FindDrugs(text, search);
}

void QualityRecord::takeDrug(const RowView& drug) {
    // Maps columns of the record to differently named ones of the drug; a field that isn't listed
    // has the same name in both.
    static const QHash<QString, QString> columns = {{"YPMC", "MC"},    {"YPGG", "GG"},    {"CPBZ", "BZGG"},
                                                    {"GHDW", "GHSMC"}, {"GJQY", "GHSMC"}, {"CB", "CB_FLAG"}};
    const bool isFirst = head().isEmpty("YPBM");
    // The batch belonged to the former drug. Choosing the same drug again keeps it.
    if (!isFirst && head().text("YPBM") != drug.text("BM")) {
        forgetBatch(head());
        forgetDescribed();
    }
    head().set("YPBM", drug.text("BM"));
    for (const QString& field : kind.drug.fields)
        head().set(field, drug.value(columns.value(field, field)));
    // If 5 was typed before the first drug, 5 stays. Changing to another drug later sets 1, which
    // counts as a suggestion again.
    if (isFirst && hasOwnQuantity_)
        return; // it was typed before the drug
    if (!kind.drug.quantity.isEmpty())
        head().set(kind.drug.quantity, 1);
    hasOwnQuantity_ = false;
}

void QualityRecord::takePartner(const RowView& partner) {
    head().set("DWBM", partner.text("BM"));
    for (const auto& [field, source] : kind.partner.fields)
        head().set(field, partner.value(source));
}

QString QualityRecordKind::lockRefusal(const RowView& record) const {
    // Approval is asked before the kind's own lock; an empty text means that nothing forbids the
    // change.
    if (isApproved(record))
        return "该记录已审核，不能修改或删除！";
    return lock ? lock(record) : QString();
}

QString QualityRecord::captionOf(const QString& field) const {
    if (field == kind.department)
        return "部门";
    for (const RecordBox& box : kind.allBoxes())
        if (box.field == field && !box.caption.isEmpty())
            return box.caption;
    return rows.column(field).caption;
}

void QualityRecord::check() const {
    for (const QString& field : kind.required) {
        if ((field == kind.department || field == kind.parent.link) && head().isEmpty(field))
            throw CheckFailure("请先选择[" + captionOf(field) + "]！", field);
        const Column& column = head().column(field);
        const Limits& limits = Limits::of(column);
        // Known by its limits, from zero without an upper end. Other numbers may be zero and only
        // have to be filled in.
        const bool isQuantity = limits.least == 0 && std::isinf(limits.most); // a temperature may be 0
        if (column.isNumber() && isQuantity && snapped(head().number(field)) == 0)
            throw CheckFailure("[" + captionOf(field) + "]不能为零！", field);
        if (head().text(field).trimmed().isEmpty())
            throw CheckFailure("请先填写[" + captionOf(field) + "]！", field);
    }
    if (!kind.notice.code.isEmpty()) // stored like documents, whose limits are asked before
        for (const Column& column : rows.columns())
            if (const QString refusal = limitRefusal(head(), column); !refusal.isEmpty())
                throw CheckFailure(refusal, column.name);
    // Comes last, so the kind's rule can count on the required fields being filled.
    if (kind.check)
        kind.check(head());
}

void QualityRecord::save() {
    // Judged by the record as it was opened or last stored, not by what has been entered since.
    refuse(kind.lockRefusal(opened_.current()));
    if (!head().isNew())
        requireOwnDepartment(kind, head().stored("ID"));
    check();
    // Leaves by return on success. Only a duplicate number of a new notice is tried again, and the
    // fifth failure is passed on like any other error.
    for (int tries = 1;; ++tries) {
        try {
            return write();
        } catch (const DatabaseFailure& failure) {
            // Another workstation took the same number: this notice gets the next one.
            if (failure.kind != DatabaseFailure::Duplicate || !head().isNew() || kind.notice.code.isEmpty() ||
                tries == 5)
                throw;
            head().set("ID", NextDocumentNumber(kind.notice.code));
        }
    }
}

void QualityRecord::write() {
    store([this](Transaction& transaction) {
        // Records other than notices get the name of whoever saves them last.
        if (rows.has("CZY") && (kind.notice.code.isEmpty() || head().isNew())) // a notice names its maker
            head().set("CZY", FormDM->UserName);
        if (kind.complete)
            kind.complete(head());
        // Recorded in the same transaction as the notice, so that the number and the record are
        // stored together.
        if (head().isNew() && !kind.notice.code.isEmpty())
            SaveDocumentNumber(transaction, kind.notice.code, head().text("ID"));
        rows.apply(transaction);
        if (!kind.notice.lines.isEmpty())
            writeLines(transaction);
    });
}

void QualityRecord::writeLines(Transaction& transaction) {
    // Lines without a drug are dropped and the rest numbered without gaps: a drug, a blank and a
    // drug get XH 1 and 2.
    const Dataset filled = linesWithDrugs(lines);
    Dataset numbered = Dataset::ofTable(kind.notice.lines);
    for (int i = 0; i < filled.count(); ++i) {
        const Row line = numbered.append();
        line.copyFrom(filled.at(i));
        // Set after the copy, which may have brought an old number along.
        line.set("ID", head().value("ID"));
        line.set("XH", i + 1);
    }
    // The lines are replaced as a whole. Deleting comes first, or the new ones would stand beside
    // the old under the same ID.
    transaction.database().execute("delete from " + kind.notice.lines + " where ID = ?",
                                   {head().value("ID")});
    numbered.apply(transaction);
    numbered.setCurrentAt(lines.positionOf(lines.current()));
    lines = numbered;
}

void QualityRecord::approve(bool approved) {
    if (approved)
        save();
    else if (!lines.isEmpty())
        lines.sort("XH"); // whatever it was read by
    store([&](Transaction& transaction) {
        head().set("SH", approved);
        head().set("SHR", approved ? FormDM->UserName : QString());
        rows.apply(transaction);
        // Shares the transaction with the approval. The kind is told the direction, so the same
        // function serves for posting and for taking it back.
        if (kind.notice.post)
            kind.notice.post(transaction, head(), approved);
    });
}

void QualityRecord::remove(const QualityRecordKind& kind, const RowView& record) {
    requireOwnDepartment(kind, record.value("ID"));
    FormDM->MainConnection->write([&](Transaction& transaction) {
        removeAsSeen(transaction, kind.table, record,
                     [&](const RowView& stored) { refuse(kind.lockRefusal(stored)); });
        if (!kind.notice.lines.isEmpty())
            transaction.database().execute("delete from " + kind.notice.lines + " where ID = ?",
                                           {record.value("ID")});
    });
}

void removeAsSeen(Transaction& transaction, const QString& table, const RowView& seen,
                  const std::function<void(const RowView&)>& check) {
    // Fetches the row by what the caller saw of it. The check may throw, which ends the removal
    // before anything is deleted.
    Dataset stored = rowAsSeen(transaction, table, seen);
    if (check)
        check(stored.at(0));
    stored.removeAll();
    stored.apply(transaction);
}
