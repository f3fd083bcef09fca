/*
 * Holds one quality record as a single row and carries it from creation or opening through checks
 * to the database. What differs between registers comes from a QualityRecordKind: its boxes,
 * required fields, offers and hooks. opened_ keeps the state last loaded or saved and is renewed
 * only after a step has succeeded. The functions at the top help to describe boxes and the texts
 * offered for them.
 */
#include "gsp/qualityrecord.h"

#include "core/rules/context.h"
#include "masterdata/lists.h"

FieldBox across(const char* field, const QString& caption) {
    return {.field = field, .caption = caption, .span = 2};
}

FieldBox memo(const char* field, const QString& caption) {
    return {.field = field, .caption = caption, .kind = FieldKind::Memo, .span = 2};
}

FieldBox timeOf(const char* moment) {
    return {.field = moment, .caption = "时间", .kind = FieldKind::Time};
}

// The texts are copied into the function, so the caller's list need not live on.
Offer always(const QStringList& texts) {
    return [texts](const RowView&) { return texts; };
}

// Asks the database each time the offer is made, so newly saved texts show up. Table and column
// are put into the SQL as they are and must be names fixed in the code.
Offer storedIn(const QString& table, const QString& column) {
    return [=](const RowView&) {
        const Dataset found = FormDM->MainConnection->select(
            QString("select distinct %1 from %2 where %1 <> '' order by %1").arg(column, table), {}, table);
        QStringList texts;
        for (int i = 0; i < found.count(); ++i)
            texts << found.at(i).text(column);
        return texts;
    };
}

// Reads the department from the record, so the names must be fetched again when BMBM changes.
Offer storekeepers() {
    return [](const RowView& record) {
        const Dataset staff = LoadEmployeeList(record.text("BMBM"), "库管岗");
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

QualityRecord::QualityRecord(const QualityRecordKind& kind)
    : kind(kind), rows(Dataset::ofTable(kind.table)) {}

// Goes from general to special: dates, then the user's department, then the kind's own `begin`,
// which can therefore override the rest. opened_ is taken last, so the defaults belong to the
// starting state.
void QualityRecord::create() {
    rows = Dataset::ofTable(kind.table);
    const Row record = rows.append();
    rows.setCurrent(record);
    // A pure date gets the business date, a date with time the server's clock.
    for (const RecordBox& box : kind.allBoxes())
        if (const FieldType type = rows.column(box.field).type; type == FieldType::Date)
            record.set(box.field, FormDM->BusinessDate);
        else if (type == FieldType::DateTime)
            record.set(box.field, FormDM->ReadServerDate());
    if (record.has("BMBM")) {
        record.set("BMBM", FormDM->UserDeptCode);
        changed("BMBM");
    }
    if (kind.begin)
        kind.begin(record);
    opened_ = rows;
}

void QualityRecord::open(const QVariant& id) {
    Dataset found;
    // Loaded into `found` first, so that a deleted record leaves the present one in place.
    found.open(*FormDM->MainConnection, kind.table, "ID = ?", {id});
    if (found.isEmpty())
        throw Failure("该记录已被删除！");
    found.setCurrent(found.at(0));
    rows = found;
    opened_ = rows;
}

// The department's name is updated before the kind's hook runs, so the hook sees both in step.
void QualityRecord::changed(const QString& field) {
    if (field == "BMBM")
        head().set("BMMC", LookupName("BM_BM", head().text("BMBM")));
    if (kind.changed)
        kind.changed(head(), field);
}

void QualityRecord::takeDrug(const RowView& drug) {
    static const QHash<QString, QString> columns = {
        {"YPMC", "MC"}, {"YPGG", "GG"}, {"CPBZ", "BZGG"}, {"GHDW", "GHSMC"}};
    head().set("YPBM", drug.text("BM"));
    // Fields missing from the table above have the same name in the drug: YPMC is read from MC,
    // but TYMC from TYMC.
    for (const QString& field : kind.drug.fields)
        head().set(field, drug.value(columns.value(field, field)));
    if (!kind.drug.quantity.isEmpty())
        head().set(kind.drug.quantity, 1);
}

// Locked means signed by someone else. An unsigned record, one signed by the user, or a kind
// without a signature stays open.
bool QualityRecord::isLocked() const {
    const QString& field = kind.signature.field;
    return !field.isEmpty() && !head().isEmpty(field) && head().text(field) != FormDM->UserName;
}

QString QualityRecord::captionOf(const QString& field) const {
    for (const RecordBox& box : kind.allBoxes())
        if (box.field == field && !box.caption.isEmpty())
            return box.caption;
    return rows.column(field).caption;
}

// Stops at the first fault, in the order of `required`. Numbers are rounded by snapped() before
// the test, so a remainder that rounds to nothing counts as zero; text of blanks counts as empty.
void QualityRecord::check() const {
    for (const QString& field : kind.required) {
        const bool isNumber = head().column(field).isNumber();
        if (isNumber && snapped(head().number(field)) == 0)
            throw CheckFailure("[" + captionOf(field) + "]不能为零！", field);
        if (field == "BMBM" && head().isEmpty(field))
            throw CheckFailure("请先选择[部门]！", field);
        if (!isNumber && head().text(field).trimmed().isEmpty())
            throw CheckFailure("请先填写[" + captionOf(field) + "]！", field);
    }
}

// The check comes before the transaction, so a faulty record never reaches the database. If the
// write throws, opened_ keeps the old state.
void QualityRecord::save() {
    check();
    FormDM->MainConnection->write([this](Transaction& transaction) {
        transaction.protect(rows);
        head().set("CZY", FormDM->UserName);
        rows.apply(transaction);
    });
    opened_ = rows;
}

void QualityRecord::remove(const QualityRecordKind& kind, const RowView& record) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        transaction.database().execute("delete from " + kind.table + " where ID = ?", {record.value("ID")});
    });
}
