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

Offer always(const QStringList& texts) {
    return [texts](const RowView&) { return texts; };
}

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

QualityRecord::QualityRecord(const QualityRecordKind& kind)
    : kind(kind), rows(Dataset::ofTable(kind.table)) {}

void QualityRecord::create() {
    rows = Dataset::ofTable(kind.table);
    const Row record = rows.append();
    rows.setCurrent(record);
    for (const QList<RecordBox>& line : kind.boxes)
        for (const RecordBox& box : line)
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
    found.open(*FormDM->MainConnection, kind.table, "ID = ?", {id});
    if (found.isEmpty())
        throw Failure("该记录已被删除！");
    found.setCurrent(found.at(0));
    rows = found;
    opened_ = rows;
}

void QualityRecord::changed(const QString& field) {
    if (field == "BMBM")
        head().set("BMMC", LookupName("BM_BM", head().text("BMBM")));
    if (kind.changed)
        kind.changed(head(), field);
}

QString QualityRecord::captionOf(const QString& field) const {
    for (const QList<RecordBox>& line : kind.boxes)
        for (const RecordBox& box : line)
            if (box.field == field && !box.caption.isEmpty())
                return box.caption;
    return rows.column(field).caption;
}

void QualityRecord::check() const {
    for (const QString& field : kind.required) {
        if (field == "BMBM" && head().isEmpty(field))
            throw CheckFailure("请先选择[部门]！", field);
        if (head().text(field).trimmed().isEmpty())
            throw CheckFailure("请先填写[" + captionOf(field) + "]！", field);
        if (head().column(field).isNumber() && snapped(head().number(field)) == 0)
            throw CheckFailure("[" + captionOf(field) + "]不能为零！", field);
    }
}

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
