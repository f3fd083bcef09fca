#include "gsp/qualityrecord.h"

#include "core/rules/context.h"
#include "masterdata/lists.h"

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
    for (const QList<FieldBox>& line : kind.boxes)
        for (const FieldBox& box : line)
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

void QualityRecord::check() const {
    for (const RequiredField& required : kind.required) {
        const Column& column = head().column(required.field);
        const QString caption = required.caption.isEmpty() ? column.caption : required.caption;
        if (column.isNumber() && snapped(head().number(required.field)) == 0)
            throw CheckFailure("[" + caption + "]不能为零！", required.field);
        if (head().text(required.field).trimmed().isEmpty())
            throw CheckFailure((required.field == "BMBM" ? "请先选择[" : "请先填写[") + caption + "]！",
                               required.field);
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
