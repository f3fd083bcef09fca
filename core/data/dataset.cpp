/*
 * Holds the rows of a table in memory and writes what was changed back to the database. Cells lie
 * in one list per column, indexed by a row id that stays the same while rows are sorted, filtered
 * or removed; order lists the ids of the visible rows, and a position is a place in it. Each id
 * has a state, and old keeps the first value of a changed field of a stored row. apply() turns
 * these marks into deletions, updates and insertions within a transaction, and an update or
 * deletion that misses its row is taken as somebody else's change. Listeners hear of a change
 * after the data has it.
 */
#include "core/data/dataset.h"

#include "core/data/catalogue.h"
#include "core/data/database.h"
#include "core/data/groupupdate.h"
#include "core/data/limits.h"
#include "core/data/references.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace {

// Stands for an empty cell in a column of numbers, dates or moments. It equals nothing, itself
// included, so such cells are compared through sameNumber().
constexpr double noNumber = std::numeric_limits<double>::quiet_NaN();
constexpr double secondsOfDay = 86400;

char16_t folded(char16_t c) {
    return c >= u'A' && c <= u'Z' ? char16_t(c + 32) : c;
}

// Field names are ASCII and compared without case, as both engines do.
quint32 nameHash(QAnyStringView name) {
    // FNV-1a over 16-bit units. As each kind of string is widened to the same units, an ASCII name
    // gives one hash whether it comes as QString, Latin-1 or UTF-8, and "Name" the same as "NAME".
    return name.visit([](auto view) {
        quint32 hash = 2166136261u;
        for (const auto& c : view) {
            char16_t unit;
            if constexpr (std::is_same_v<std::decay_t<decltype(c)>, QChar>)
                unit = c.unicode();
            else if constexpr (std::is_same_v<std::decay_t<decltype(c)>, QLatin1Char>)
                unit = char16_t(c.toLatin1());
            else
                unit = char16_t(uchar(c));
            hash = (hash ^ folded(unit)) * 16777619u;
        }
        return hash;
    });
}

// Gives the number under which a cell keeps a value. What can't be read as the column's type
// becomes noNumber, the same as an empty value.
double numberOf(const QVariant& value, FieldType type) {
    if (value.isNull())
        return noNumber;
    switch (type) {
    case FieldType::Date: {
        // A text may carry a time behind the date: of "2000-01-01T12:00:00" the first ten
        // characters are read, which gives Julian day 2451545.
        const QDate date = value.typeId() == QMetaType::QString
                               ? QDate::fromString(value.toString().left(10), Qt::ISODate)
                               : value.toDate();
        return date.isValid() ? double(date.toJulianDay()) : noNumber;
    }
    case FieldType::DateTime: {
        QDateTime moment = value.typeId() == QMetaType::QString
                               ? QDateTime::fromString(value.toString(), Qt::ISODate)
                               : value.toDateTime();
        if (!moment.isValid())
            return noNumber;
        // Seconds since Julian day 0, exact in a double: noon on 2000-01-01 is 2451545 * 86400 +
        // 43200 = 211813531200. The integer division drops parts of a second, and no time zone is
        // kept.
        return double(moment.date().toJulianDay()) * secondsOfDay +
               moment.time().msecsSinceStartOfDay() / 1000;
    }
    default: {
        bool ok = false;
        const double number = value.toDouble(&ok);
        // Infinity and NaN from outside count as empty too, so that NaN in a cell has the one
        // meaning.
        return ok && std::isfinite(number) ? snapped(number) : noNumber;
    }
    }
}

// The way back from numberOf(): 211813531200 divides into day 2451545 and a rest of 43200 seconds,
// which is 12:00 local time. The number must not be noNumber; valueOf() tests that before it comes
// here.
QDateTime momentOf(double number) {
    const qint64 seconds = qint64(number);
    return QDateTime(QDate::fromJulianDay(seconds / qint64(secondsOfDay)),
                     QTime::fromMSecsSinceStartOfDay(int(seconds % qint64(secondsOfDay)) * 1000));
}

// Two empty cells are the same, but an empty one and 0 are not.
bool sameNumber(double a, double b) {
    return a == b || (std::isnan(a) && std::isnan(b));
}

const TableInfo& tableNamed(const QString& name) {
    const TableInfo* table = Catalogue::instance().table(name);
    if (!table)
        throw Failure(QStringLiteral("数据表[%1]不存在！").arg(name));
    return *table;
}

bool isOfDocuments(const TableInfo& table) {
    return QStringList{"document", "lines", "settlement"}.contains(table.kind);
}

// These fields of the row as they are by now; empty when it is gone.
Dataset presentRow(Database& server, const TableInfo& table, const QStringList& fields, const RowView& row) {
    // By the stored key: if the user has edited a key field, the database still has the row under
    // the old one.
    QVariantList key;
    for (const QString& part : table.key)
        key << row.stored(part);
    // Joining the parts this way gives each its own mark: a key of A and B becomes "where A = ?
    // and B = ?".
    return server.select(QStringLiteral("select %1 from %2 where %3 = ?")
                             .arg(fields.join(", "), table.name, table.key.join(" = ? and ")),
                         key, table.name);
}

// Whoever has changed many records of a list can take back this one, and store the others.
Failure changedElsewhere(Database& server, const TableInfo& table, const RowView& row,
                         const QStringList& fields = {}) {
    if (isOfDocuments(table) || !row.has("MC"))
        return Failure(
            QStringLiteral("[%1]中的数据已被其他用户修改或删除，请重新打开后再试！").arg(table.title));
    // Without fields, or when the row is gone, this stays empty; the message then names the record
    // but proposes nothing to take back.
    const Dataset now = fields.isEmpty() ? Dataset() : presentRow(server, table, fields, row);
    QStringList before;
    for (const QString& field : fields) {
        // Lists the fields whose value in the database is no longer the one that was read. If 5
        // was read, 7 typed here and 6 stored by somebody else, the message proposes 5: once that
        // is typed again, apply() drops the field from the changes, and the others can be stored.
        if (now.isEmpty() || now.at(0).value(field) == row.stored(field))
            continue;
        const QString text = row.stored(field).toString();
        const bool isTick = table.column(field)->width == 1 && (text == "T" || text == "F");
        before << row.column(field).caption + "：" + (!isTick ? text : text == "T" ? "是" : "否");
    }
    // One call of arg() fills all four places, so a "%1" within a title or a record's name stays
    // text.
    return Failure(
        QStringLiteral("[%1]中的[%2 %3]已被其他用户修改或删除，请重新打开后再试%4！")
            .arg(table.title, row.stored(table.column(u"BM") ? "BM" : table.key.first()).toString(),
                 row.stored("MC").toString(),
                 before.isEmpty() ? QString() : "，或先改回[" + before.join("，") + "]，保存其它的修改"));
}

// Of what isn't as it was. Documents are asked as they are entered and checked: what was paid is stored as it
// is, and postings write what they have computed.
void requireLimits(const TableInfo& table, const QList<Column>& columns, const QList<RowView>& rows) {
    if (isOfDocuments(table))
        return;
    for (const Column& column : columns) {
        if (column.limits.isEmpty())
            continue;
        // A limit may depend on a second field, and a change there has to be checked as well. If
        // other is empty, both reads below answer an invalid value, which counts as untouched.
        const QString& other = Limits::of(column).other;
        for (const RowView& row : rows) {
            // A new row has no old values, so value() and stored() agree for it; isNew() makes
            // sure that it is checked.
            const bool isOwn = row.isNew() || row.value(column.name) != row.stored(column.name);
            const bool isTouched = isOwn || row.value(other) != row.stored(other);
            const QString refusal = isTouched ? limitRefusal(row, column) : QString();
            if (!refusal.isEmpty()) // he goes on at what he typed
                throw CheckFailure(refusal, isOwn ? column.name : other);
        }
    }
}

// What has to be written of a stored row.
struct Change {
    RowView row;
    QVariantList key; // as stored
    QStringList fields;

    // As numbers where they are numbers: a line that moves up from 10 to 9 waits until 9 has become 8.
    bool operator<(const Change& other) const {
        // The first part that differs decides: (3, 9) comes before (3, 10), where texts would put
        // 10 first. Both keys have the same length, as they are built from the same table.
        for (qsizetype i = 0; i < key.size(); ++i)
            if (const QPartialOrdering order = QVariant::compare(key[i], other.key[i]); order != 0)
                return order < 0;
        return false;
    }
};

// Of rows that were written together, the one that wasn't.
RowView firstLeft(Database& server, const TableInfo& table, const QStringList& fields,
                  const QList<RowView>& rows) {
    // Reads the row back; it counts as written when each field holds its new value.
    const auto isWritten = [&](const RowView& row) {
        const Dataset now = presentRow(server, table, fields, row);
        return !now.isEmpty() && std::ranges::all_of(fields, [&](const QString& field) {
            return now.at(0).value(field) == row.value(field);
        });
    };
    // If all rows look written by now, the last one is named, so that the message has a row to
    // speak of. The list must not be empty.
    const auto left = std::ranges::find_if_not(rows, isWritten);
    return left == rows.end() ? rows.last() : *left;
}

// Writes what many rows have in common, and answers the changes that are left.
QList<Change> writeGroups(Database& server, const TableInfo& table, const QList<Change>& changes) {
    // Rows that changed the same fields can share a statement. With changes in [A], [A] and [B],
    // the first two go out together, and the third is handed back.
    QMap<QStringList, QList<Change>> byFields;
    for (const Change& change : changes)
        byFields[change.fields] << change;
    // This runs before anything is written. If one change concerns a key or a Blob, the whole list
    // goes back in its order, and the caller writes row by row; keys that move up need that order.
    for (const QStringList& fields : byFields.keys())
        for (const QString& field : fields)
            if (table.isKey(field) || table.column(field)->type == FieldType::Blob)
                return changes;
    QList<Change> left;
    for (const QList<Change>& alike : byFields) {
        if (alike.size() == 1) {
            left << alike;
            continue;
        }
        QList<RowView> rows;
        for (const Change& change : alike)
            rows << change.row;
        const QStringList& fields = alike.first().fields;
        // A smaller number than asked for means that some row was no longer as it was read. The
        // exception leaves the earlier groups to be rolled back by the transaction.
        if (updateGroup(server, table, fields, rows) != rows.size())
            throw changedElsewhere(server, table, firstLeft(server, table, fields, rows), fields);
    }
    // The map goes by field lists, so the remaining rows have lost their order by key.
    std::sort(left.begin(), left.end());
    return left;
}

} // namespace

// --- rows

// Whoever looks for a row in vain must say what that means. Should he have forgotten to, his step is given
// up, not the program.
static const Dataset& present(const Dataset* rows) {
    if (rows)
        return *rows;
    qCritical("A row is used that wasn't found");
    throw Failure("所需的记录已不存在，请重新打开后再试！");
}

// Rows may lack a field that others have, and it reads as empty. A name that no table knows is misspelt: that
// fails every test, and must not stop a sale.
static int columnRead(const Dataset& rows, QAnyStringView field) {
    // Answers -1 for a field that this dataset lacks; the callers turn that into an empty value,
    // an empty text or 0.
    const int column = rows.indexOf(field);
    if (column >= 0 || field.empty())
        return column;
    // Collected at the first miss and kept from then on, so that reading a field that is there
    // costs nothing more.
    static const QSet<QString> known = [] {
        QSet<QString> names;
        for (const TableInfo& table : Catalogue::instance().tables())
            for (const Column& column : table.columns)
                names << column.name.toLower();
        return names;
    }();
    if (!known.contains(field.toString().toLower()))
        qCritical("No table has a field %s", qPrintable(field.toString()));
    return column;
}

QVariant RowView::value(QAnyStringView field) const {
    return dataset_->valueOf(id_, columnRead(present(dataset_), field));
}

// Text cells are answered directly, without the way through a QVariant. Others are turned into
// text by way of bindable(), and empty ones become an empty string.
QString RowView::text(QAnyStringView field) const {
    const int column = columnRead(present(dataset_), field);
    if (column >= 0 && dataset_->data_.columns[column].isText())
        return dataset_->data_.cells[column].texts.at(id_);
    const QVariant value = dataset_->valueOf(id_, column);
    return value.isNull() ? QString() : bindable(value).toString();
}

// Empty, absent and unreadable values all answer 0, so callers can calculate without asking first.
// Whoever must tell empty from 0 asks isEmpty().
double RowView::number(QAnyStringView field) const {
    const int column = columnRead(present(dataset_), field);
    if (column < 0)
        return 0;
    if (dataset_->data_.columns[column].isText())
        return dataset_->data_.cells[column].texts.at(id_).toDouble();
    // The list is empty for a Blob column, whose cells lie in blobs.
    const auto& numbers = dataset_->data_.cells[column].numbers;
    return numbers.isEmpty() || std::isnan(numbers.at(id_)) ? 0 : numbers.at(id_);
}

QDate RowView::date(QAnyStringView field) const {
    const QVariant value = this->value(field);
    // A field of type text may hold a date as well, and then its first ten characters count.
    return value.typeId() == QMetaType::QString ? QDate::fromString(value.toString().left(10), Qt::ISODate)
                                                : value.toDate();
}

QDateTime RowView::moment(QAnyStringView field) const {
    const QVariant value = this->value(field);
    return value.typeId() == QMetaType::QString ? QDateTime::fromString(value.toString(), Qt::ISODate)
                                                : value.toDateTime();
}

// A 0 isn't empty, while a text without characters is.
bool RowView::isEmpty(QAnyStringView field) const {
    const QVariant value = this->value(field);
    return value.isNull() || (value.typeId() == QMetaType::QString && value.toString().isEmpty());
}

const Column& RowView::column(QAnyStringView field) const {
    return present(dataset_).column(field);
}

bool RowView::has(QAnyStringView field) const {
    return present(dataset_).has(field);
}
bool RowView::isNew() const {
    return present(dataset_).data_.states[id_] == Dataset::New;
}
bool RowView::isChanged() const {
    // isNew() goes first, since it also throws for a row that wasn't found. A field that was set
    // and set back still counts as changed, because its entry in old stays until apply() or
    // acceptChanges().
    return isNew() || dataset_->data_.old.contains(id_);
}

// The value as the database had it when the row was read. Fields that weren't changed have no
// entry in old and answer their present value, as do all fields of a new row.
QVariant RowView::stored(QAnyStringView field) const {
    const int column = present(dataset_).indexOf(field);
    const auto old = dataset_->data_.old.constFind(id_);
    if (old != dataset_->data_.old.cend() && old->contains(column))
        return old->value(column);
    return dataset_->valueOf(id_, column);
}

// Reading an absent field is forgiven, but writing to one throws, as the value would be lost.
void Row::set(QAnyStringView field, const QVariant& value) const {
    const int column = present(dataset_).indexOf(field);
    if (column < 0)
        throw Failure(QStringLiteral("数据表[%1]没有字段[%2]！").arg(dataset_->table(), field.toString()));
    dataset()->setValue(id_, column, value);
}

// With a list, these fields are set whatever their type, and one that the source lacks is set to
// empty. Without one, the columns that both sides have are copied, except Auto, whose number the
// database draws for each row.
void Row::copyFrom(const RowView& source, const QStringList& fields) const {
    if (!fields.isEmpty()) {
        for (const QString& field : fields)
            set(field, source.value(field));
        return;
    }
    for (const Column& column : dataset_->columns())
        if (column.type != FieldType::Auto && source.has(column.name))
            set(column.name, source.value(column.name));
}

// --- columns

Dataset::Dataset(QList<Column> columns, QString table) {
    data_.table = std::move(table);
    for (const Column& column : columns)
        addColumn(column);
}

// Blob columns are left out, so open() doesn't fetch them; whoever needs them has to select them
// or add the column.
Dataset Dataset::ofTable(const QString& table) {
    const TableInfo& info = tableNamed(table);
    QList<Column> columns;
    for (const Column& column : info.columns)
        if (column.type != FieldType::Blob)
            columns << column;
    return Dataset(columns, info.name);
}

void Dataset::open(Database& database, const QString& table, const QString& where, const QVariantList& values,
                   const QString& orderBy) {
    const Dataset columns = ofTable(table);
    QStringList names;
    for (const Column& column : columns.columns())
        names << column.name;
    QString sql = QStringLiteral("select %1 from %2").arg(names.join(QStringLiteral(", ")), columns.table());
    if (!where.isEmpty())
        sql += QStringLiteral(" where ") + where;
    if (!orderBy.isEmpty())
        sql += QStringLiteral(" order by ") + orderBy;
    // Read into a dataset of its own: if the statement throws, the former rows are still here and
    // no listener has heard anything.
    Dataset rows = database.select(sql, values, columns.table());
    rows.data_.table = columns.table();
    data_ = rows.data_;
    // A filter outlives the opening and is applied to the new rows as well.
    if (filter_)
        rebuildOrder();
    current_ = isEmpty() ? -1 : data_.order.first();
    notifyReset();
}

// Listeners and the protecting transaction aren't taken along: a copy is a snapshot that nobody
// watches.
Dataset::Dataset(const Dataset& other)
    : data_(other.data_), current_(other.current_), filter_(other.filter_) {}

// The listeners of this dataset stay and are told that all its content is new.
Dataset& Dataset::operator=(const Dataset& other) {
    if (this != &other) {
        data_ = other.data_;
        current_ = other.current_;
        filter_ = other.filter_;
        notifyReset();
    }
    return *this;
}

// A window's members die before the controls that show them.
Dataset::~Dataset() {
    for (DatasetListener* listener : listeners_)
        listener->datasetDestroyed();
    // The transaction keeps a pointer to this dataset, which must not be used after this.
    if (protectedBy_)
        protectedBy_->forget(*this);
}

// Goes by the hash alone. hashes runs parallel to columns and cells, so the place found is valid
// in all three.
int Dataset::indexOf(QAnyStringView field) const {
    const quint32 hash = nameHash(field);
    const auto found = std::find(data_.hashes.cbegin(), data_.hashes.cend(), hash);
    return found == data_.hashes.cend() ? -1 : int(found - data_.hashes.cbegin());
}

// For an unknown field this answers one shared, empty Column instead of failing. The reference to
// a real one holds until the columns change.
const Column& Dataset::column(QAnyStringView field) const {
    static const Column none;
    const int index = indexOf(field);
    return index < 0 ? none : data_.columns.at(index);
}

// A name that is already there, in whatever case, is skipped. Rows that exist get the default
// value, removed ones too, because the used list of each column must be as long as states. This
// isn't a change to be stored.
void Dataset::addColumn(const Column& column) {
    if (has(column.name))
        return;
    data_.columns << column;
    data_.hashes << nameHash(column.name);
    Cells cells;
    for (qsizetype row = 0; row < data_.states.size(); ++row)
        appendDefaults(cells, column);
    data_.cells << cells;
}

// Meant for captions and the like: hashes and cells aren't adapted, so a name or a type must stay
// as it is.
void Dataset::describe(const std::function<void(Column&)>& change) {
    std::for_each(data_.columns.begin(), data_.columns.end(), change);
}

// Of the three lists in Cells, the one that fits the column's type grows by one. The caller has to
// see to it that states grows by as much.
void Dataset::appendDefaults(Cells& cells, const Column& column) {
    if (column.isText())
        cells.texts << column.defaultValue;
    else if (column.type == FieldType::Blob)
        cells.blobs << QByteArray();
    else
        cells.numbers << (column.defaultValue.isEmpty() ? noNumber
                                                        : numberOf(column.defaultValue, column.type));
}

// --- values

QVariant Dataset::valueOf(int row, int column) const {
    if (column < 0 || row < 0)
        return {};
    const Cells& cells = data_.cells[column];
    const FieldType type = data_.columns[column].type;
    if (data_.columns[column].isText())
        return cells.texts.at(row);
    // A null byte array is an empty cell, while one of length zero is a value.
    if (type == FieldType::Blob)
        return cells.blobs.at(row).isNull() ? QVariant() : cells.blobs.at(row);
    const double number = cells.numbers.at(row);
    if (std::isnan(number))
        return {};
    switch (type) {
    case FieldType::Date:
        return QDate::fromJulianDay(qint64(number));
    case FieldType::DateTime:
        return momentOf(number);
    case FieldType::Decimal:
        return number;
    // What is neither a date nor Decimal is a whole number for the callers: 3.0 is answered as 3.
    default:
        return qlonglong(number);
    }
}

// Writes the bare cell and answers whether that changed it. It notes no old value and tells no
// listener; that is setValue()'s part.
bool Dataset::store(int row, int column, const QVariant& value) {
    Cells& cells = data_.cells[column];
    const FieldType type = data_.columns[column].type;
    if (data_.columns[column].isText()) {
        const QString text = bindable(value).toString();
        if (cells.texts.at(row) == text)
            return false;
        cells.texts[row] = text;
    } else if (type == FieldType::Blob) {
        if (cells.blobs.at(row) == value.toByteArray())
            return false;
        cells.blobs[row] = value.toByteArray();
    } else {
        // Compared after the conversion, so "5" typed over 5 is no change.
        const double number = numberOf(value, type);
        if (sameNumber(cells.numbers.at(row), number))
            return false;
        cells.numbers[row] = number;
    }
    return true;
}

void Dataset::setValue(int row, int column, const QVariant& value) {
    const QVariant before = valueOf(row, column);
    if (!store(row, column, value))
        return;
    // The first old value is kept: after 5, 6 and 7 it is still 5, which is what the database has
    // and what conditionOf() asks for. New rows need none, as they are inserted whole.
    if (data_.states[row] == Stored && !data_.old[row].contains(column))
        data_.old[row].insert(column, before);
    // A row that the filter hides has no position, and nobody is told. The filter isn't asked
    // again here, so a visible row stays visible whatever is set.
    if (!listeners_.empty()) // from behind, where the rows are that are being filled
        if (const int position = int(data_.order.lastIndexOf(row)); position >= 0)
            for (DatasetListener* listener : listeners_)
                listener->rowChanged(position);
}

// Adds up the visible rows; empty cells are passed over, and a text or Blob column gives 0. For
// example, 0.1 and 0.2 are added as 1000 and 2000, and 3000 / 10000 is 0.3.
double Dataset::sum(QAnyStringView field) const {
    long double total = 0; // of whole ten-thousandths: exact in any order
    const int column = indexOf(field);
    if (column < 0 || data_.cells[column].numbers.isEmpty())
        return 0;
    const auto& numbers = data_.cells[column].numbers;
    for (int row : data_.order)
        if (!std::isnan(numbers.at(row)))
            total += std::round(numbers.at(row) * 1e4);
    return double(total) / 1e4;
}

// --- rows of the dataset

Row Dataset::insert(int position) {
    // The new id is the next free place in the lists. Ids of removed rows aren't used again, so a
    // Row held elsewhere doesn't come to mean another record until the dataset is closed or filled
    // anew.
    const int row = int(data_.states.size());
    for (qsizetype column = 0; column < data_.columns.size(); ++column)
        appendDefaults(data_.cells[column], data_.columns[column]);
    data_.states << New;
    // A position beyond the end appends, and a negative one puts the row first. The filter isn't
    // asked: the row is seen until the order is next rebuilt.
    position = std::clamp(position, 0, count());
    data_.order.insert(position, row);
    for (DatasetListener* listener : listeners_)
        listener->rowInserted(position);
    return Row(this, row);
}

// A row that isn't visible, because it is already removed or the filter hides it, is left alone.
void Dataset::remove(const RowView& row) {
    const int position = positionOf(row);
    if (position < 0)
        return;
    // The database knows nothing of a new row, so it is simply Gone; a stored one is Deleted and
    // waits for apply(). The cells stay, since conditionOf() still reads them.
    data_.states[row.id()] = data_.states[row.id()] == New ? Gone : Deleted;
    data_.order.removeAt(position);
    // The row that moves up becomes current, or the last one if there is none: of three rows,
    // removing position 2 leaves two, and min(2, 1) picks position 1. Listeners hear rowRemoved()
    // alone, not currentRowChanged().
    if (current_ == row.id())
        current_ = isEmpty() ? -1 : data_.order.at(std::min(position, count() - 1));
    for (DatasetListener* listener : listeners_)
        listener->rowRemoved(position);
}

// Takes the visible rows; those hidden by the filter stay.
void Dataset::removeAll() {
    for (int row : std::as_const(data_.order))
        data_.states[row] = data_.states[row] == New ? Gone : Deleted;
    data_.order.clear();
    current_ = -1;
    notifyRearranged();
}

void Dataset::addStored(const Dataset& rows) {
    // Cells are copied by column number, so both sides need the same fields in the same order.
    Q_ASSERT(data_.hashes == rows.data_.hashes);
    // Takes the visible rows of the source with their present values. They count as stored here,
    // whatever their state was there, and their old values aren't taken along.
    for (int row : rows.data_.order) {
        for (qsizetype column = 0; column < data_.columns.size(); ++column) {
            const Cells& from = rows.data_.cells[column];
            Cells& to = data_.cells[column];
            if (data_.columns[column].isText())
                to.texts << from.texts.at(row);
            else if (data_.columns[column].type == FieldType::Blob)
                to.blobs << from.blobs.at(row);
            else
                to.numbers << from.numbers.at(row);
        }
        data_.order << int(data_.states.size());
        data_.states << Stored;
    }
    notifyRearranged();
}

// Columns, table and filter stay, so the dataset can be filled again. Changes that weren't stored
// are dropped.
void Dataset::close() {
    data_.states.clear();
    data_.old.clear();
    data_.order.clear();
    for (Cells& cells : data_.cells)
        cells = {};
    current_ = -1;
    notifyReset();
}

// Answers the first visible row in which all the fields match: texts without regard to case,
// numbers after conversion, and empty with empty. An unknown field finds nothing. A Blob can't be
// part of the key, as it has neither texts nor numbers to compare.
Row Dataset::find(const Key& key) {
    struct Wanted {
        const Cells* cells;
        bool isText;
        QString text;
        double number;
    };
    // The wanted values are converted once, ahead of the search through the rows.
    std::vector<Wanted> wanted;
    for (const auto& [field, value] : key) {
        const int column = indexOf(field);
        if (column < 0)
            return {};
        const Column& described = data_.columns[column];
        wanted.push_back({&data_.cells[column], described.isText(), bindable(value).toString(),
                          described.isText() ? noNumber : numberOf(value, described.type)});
    }
    for (int row : std::as_const(data_.order))
        if (std::all_of(wanted.begin(), wanted.end(), [row](const Wanted& w) {
                return w.isText ? w.cells->texts.at(row).compare(w.text, Qt::CaseInsensitive) == 0
                                : sameNumber(w.cells->numbers.at(row), w.number);
            }))
            return Row(this, row);
    return {};
}

void Dataset::setCurrentAt(int position) {
    if (!isEmpty())
        setCurrent(std::as_const(*this).at(std::clamp(position, 0, count() - 1)));
}

// A row that wasn't found means no current row. Setting the same one again tells nobody, which
// also ends the round when a listener sets the row in its turn.
void Dataset::setCurrent(const RowView& row) {
    const int id = row ? row.id() : -1;
    if (id == current_)
        return;
    current_ = id;
    for (DatasetListener* listener : listeners_)
        listener->currentRowChanged();
}

// Only the ids in order are moved; cells, states and Row handles are untouched.
void Dataset::sort(const QString& field, bool descending) {
    const int column = indexOf(field);
    if (column < 0)
        return;
    const Cells& cells = data_.cells[column];
    const bool isText = data_.columns[column].isText();
    auto before = [&](int a, int b) {
        if (isText)
            return cells.texts.at(a).compare(cells.texts.at(b), Qt::CaseInsensitive) < 0;
        // For a Blob column the list is empty and all rows count as equal, so their order stays.
        const double x = cells.numbers.value(a, noNumber), y = cells.numbers.value(b, noNumber);
        // NaN is neither less nor greater than any number, which wouldn't give the sort a
        // consistent order; so it gets its fixed place here.
        return std::isnan(x) ? !std::isnan(y) : x < y; // empty ones first, as in the databases
    };
    // Stable, so sorting by a second field and then by the first orders by both. Descending swaps
    // the arguments instead of negating the answer, so that equal rows still count as equal and
    // keep their order.
    std::stable_sort(data_.order.begin(), data_.order.end(),
                     [&](int a, int b) { return descending ? before(b, a) : before(a, b); });
    notifyRearranged();
}

// An empty function shows all rows again.
void Dataset::setFilter(std::function<bool(const RowView&)> accepts) {
    filter_ = std::move(accepts);
    rebuildOrder();
    notifyRearranged();
}

// The order is built anew by id, so an earlier sort() is lost and has to be repeated.
void Dataset::rebuildOrder() {
    data_.order.clear();
    // The comparison relies on the order of the states: up to New a row is alive, and beyond it is
    // removed.
    for (int row = 0; row < int(data_.states.size()); ++row)
        if (data_.states[row] <= New && (!filter_ || filter_(RowView(this, row))))
            data_.order << row;
    // When the current row is hidden now, the first visible one takes its place, without
    // currentRowChanged().
    if (!data_.order.contains(current_))
        current_ = isEmpty() ? -1 : data_.order.first();
}

void Dataset::notifyReset() {
    for (DatasetListener* listener : listeners_)
        listener->datasetReset();
}

void Dataset::notifyRearranged() {
    for (DatasetListener* listener : listeners_)
        listener->rowsRearranged();
}

// --- changes

bool Dataset::sameRows(const Dataset& other) const {
    // Compares what is seen, position by position; states and old values don't count.
    if (count() != other.count() || data_.hashes != other.data_.hashes)
        return false;
    for (int column = 0; column < int(data_.columns.size()); ++column) {
        const Column& described = data_.columns[column];
        // Cells of the same type are compared directly. Blobs and columns of differing types go
        // through QVariant.
        const bool isPlain =
            described.type == other.data_.columns[column].type && described.type != FieldType::Blob;
        const Cells &mine = data_.cells[column], &others = other.data_.cells[column];
        for (int position = 0; position < count(); ++position) {
            const int a = data_.order[position], b = other.data_.order[position];
            if (!isPlain             ? valueOf(a, column) != other.valueOf(b, column)
                : described.isText() ? mine.texts[a] != others.texts[b]
                                     : !sameNumber(mine.numbers[a], others.numbers[b]))
                return false;
        }
    }
    return true;
}

// Answers yes also for a field that was set back to its old value. A row that was inserted and
// removed again is Gone and counts for nothing.
bool Dataset::hasChanges() const {
    return !data_.old.isEmpty() || std::any_of(data_.states.cbegin(), data_.states.cend(),
                                               [](quint8 state) { return state == New || state == Deleted; });
}

void Dataset::acceptChanges() {
    data_.old.clear();
    for (quint8& state : data_.states)
        state = state == New ? quint8(Stored) : state == Deleted ? quint8(Gone) : state;
}

// Unlike an assignment, this leaves the filter as it is and tells the listeners of rearranged
// rows, not of a reset.
void Dataset::restore(const Dataset& saved) {
    data_ = saved.data_;
    current_ = saved.current_;
    notifyRearranged();
}

void Dataset::apply(Transaction& transaction) {
    const TableInfo& table = tableNamed(data_.table);
    if (!hasChanges())
        return;
    QList<RowView> removed, changed;
    // Goes through states and not through order, so rows that the filter hides are stored too.
    for (int row = 0; row < int(data_.states.size()); ++row)
        if (data_.states[row] == Deleted)
            removed << RowView(this, row);
        else if (data_.states[row] == New || (data_.states[row] == Stored && data_.old.contains(row)))
            changed << RowView(this, row);
    // Comes before the first statement, so that a refusal leaves the database and the marks as
    // they were.
    requireLimits(table, data_.columns, changed);
    for (auto row = data_.old.begin(); row != data_.old.end(); ++row) // what was taken back
        row->removeIf([&](const std::pair<const int&, QVariant&>& field) {
            return field.second == valueOf(row.key(), field.first);
        });
    // Has to precede the writing: acceptChanges() below clears the marks, and if the transaction
    // were rolled back later, rows would otherwise pass for stored that the database doesn't have.
    transaction.protect(*this);
    Database& database = transaction.database();
    writeDeletions(database, table);
    writeChanges(database, table);
    const bool identitiesDrawn = writeNewRows(database);
    // Must come before acceptChanges(), after which stored() answers the new values and the states
    // no longer tell what happened.
    keepReferences(transaction, table, removed, changed);
    acceptChanges();
    // The drawn numbers went into the cells by store(), of which no listener has heard yet.
    if (identitiesDrawn)
        notifyRearranged();
}

// Finds a row by its stored key, and by the stored values of what changed: nobody else's work is overwritten.
// A line doesn't go either once somebody else has entered an amount there.
QString Dataset::conditionOf(int row, const TableInfo& table, QVariantList& values) const {
    // If K identifies the row and the Decimal P went from 5 to 6, the result is "K = ? and
    // round(P,4) = ?" with the old 5 for P. The values are appended, so an update can put its new
    // ones in front.
    QStringList parts;
    const auto changed = data_.old.value(row);
    const bool removesLine = data_.states[row] == Deleted && table.kind == u"lines";
    // A changed field is asked for by its old value, unless its limits mark it as recounted. When
    // a line is removed, its Decimal fields are asked for in the same way. Of the rest, those
    // count that identify the row.
    const auto counts = [&](int column) {
        const Column& described = data_.columns[column];
        if (changed.contains(column) || (removesLine && described.type == FieldType::Decimal))
            return table.column(described.name) && !Limits::of(described).isRecounted;
        return table.identifies(described.name);
    };
    for (int column = 0; column < int(data_.columns.size()); ++column) {
        const Column& described = data_.columns[column];
        if (described.type == FieldType::Blob || !counts(column))
            continue;
        const QVariant stored = changed.contains(column) ? changed.value(column) : valueOf(row, column);
        // In SQL "= null" is true for no row, so an empty value needs its own wording and binds
        // nothing.
        if (stored.isNull()) {
            parts << described.name + QStringLiteral(" is null");
            continue;
        }
        // Amounts that SQL computed may lie a hair beside the four decimals kept here.
        parts << (described.type == FieldType::Decimal ? QStringLiteral("round(%1,4) = ?").arg(described.name)
                                                       : described.name + QStringLiteral(" = ?"));
        values << stored;
    }
    return parts.join(QStringLiteral(" and "));
}

void Dataset::writeDeletions(Database& database, const TableInfo& table) const {
    for (int row = 0; row < int(data_.states.size()); ++row) {
        if (data_.states[row] != Deleted)
            continue;
        QVariantList values;
        const QString where = conditionOf(row, table, values);
        // No row touched means that it was changed or removed since it was read; the exception
        // keeps the transaction from being committed halfway.
        if (database.execute(QStringLiteral("delete from %1 where %2").arg(table.name, where), values) != 1)
            throw changedElsewhere(database, table, RowView(this, row));
    }
}

void Dataset::writeChanges(Database& database, const TableInfo& table) const {
    // Columns that the table lacks, such as computed ones, get an empty name here, so that the
    // numbers still match and the loop below can skip them.
    QStringList names; // of the columns that the table has
    for (const Column& column : data_.columns)
        names << (table.column(column.name) ? column.name : QString());
    QList<int> rows = data_.old.keys();
    std::sort(rows.begin(), rows.end());
    QList<Change> changes;
    for (int row : std::as_const(rows)) {
        // A row that was changed and then removed still has old values, but writeDeletions() has
        // dealt with it.
        if (data_.states[row] != Stored)
            continue;
        Change change{RowView(this, row)};
        for (const QString& part : table.key)
            change.key << change.row.stored(part);
        // A hash gives its keys in no fixed order. Sorted, rows with the same changes get the same
        // field list, which writeGroups() groups by, and the same SQL text, which stays prepared.
        QList<int> columns = data_.old[row].keys();
        std::sort(columns.begin(), columns.end());
        for (int column : std::as_const(columns))
            if (!names[column].isEmpty())
                change.fields << names[column];
        if (!change.fields.isEmpty())
            changes << change;
    }
    if (!std::is_sorted(changes.cbegin(), changes.cend())) // as they mostly were read
        std::sort(changes.begin(), changes.end());
    if (database.engine() == Database::Engine::Postgres)
        changes = writeGroups(database, table, changes);
    for (const Change& change : std::as_const(changes)) {
        // The order must follow the marks in the text: first the new values of "set A = ?, B = ?",
        // then what conditionOf() appends for "where".
        QVariantList values;
        for (const QString& field : change.fields)
            values << change.row.value(field);
        const QString where = conditionOf(change.row.id(), table, values);
        const QString sql = QStringLiteral("update %1 set %2 = ? where %3")
                                .arg(table.name, change.fields.join(QStringLiteral(" = ?, ")), where);
        if (database.execute(sql, values) != 1)
            throw changedElsewhere(database, table, change.row, change.fields);
    }
}

// Answers whether the database has given numbers to new rows, so that the caller can tell the
// listeners. ending goes behind the statements for tables without such a number.
bool Dataset::writeNewRows(Database& database, const QString& ending) {
    const TableInfo& table = tableNamed(data_.table);
    QStringList names;
    QList<int> columns, rows;
    int identity = -1;
    for (int column = 0; column < int(data_.columns.size()); ++column) {
        const Column& described = data_.columns[column];
        if (!table.column(described.name))
            continue;
        // Left out of the insert, so that the database draws the number; it is read back by
        // "returning" below.
        if (described.type == FieldType::Auto) {
            identity = column;
            continue;
        }
        names << described.name;
        columns << column;
    }
    // By id, which is the order in which the rows were inserted, not the one in which they are
    // seen.
    for (int row = 0; row < int(data_.states.size()); ++row)
        if (data_.states[row] == New)
            rows << row;

    const QString into = QStringLiteral("insert into %1 (%2) ").arg(table.name, names.join(", "));
    const bool hasPictures = std::ranges::any_of(
        columns, [&](int column) { return data_.columns[column].type == FieldType::Blob; });
    // Many rows go to PostgreSQL as one list per column, whose statement doesn't grow with the
    // number of rows. Up to 8 rows, pictures and drawn numbers take the way below.
    if (database.engine() == Database::Engine::Postgres && identity < 0 && !hasPictures && rows.size() > 8) {
        constexpr qsizetype most = 5000; // whose texts fit into memory
        // 12000 rows go in parts of 5000, 5000 and 2000; mid() stops at the end by itself.
        for (qsizetype first = 0; first < rows.size(); first += most) {
            ServerList list;
            for (int column : std::as_const(columns)) {
                QVariantList values;
                for (int row : rows.mid(first, most))
                    values << valueOf(row, column);
                list.add(*table.column(data_.columns[column].name), values);
            }
            database.execute(into + "select * from " + list.sql() + ending, list.values());
        }
        return false;
    }
    const QString sql = into + "values ";
    const QString one = marksFor(names.size());
    bool identitiesDrawn = false;
    for (qsizetype first = 0; first < rows.size();) {
        // Without a drawn number, 100 rows go in groups of 40, 40, 8, 8 and 4, so that few
        // different texts occur. With one, each row goes alone, as the number that comes back must
        // reach its own row.
        const int group = identity < 0 ? groupOf(rows.size() - first) : 1;
        QVariantList values;
        for (int i = 0; i < group; ++i)
            for (int column : std::as_const(columns))
                values << valueOf(rows[first + i], column);
        // store() and not setValue(), since the number comes from the database and is no change by
        // the user.
        if (identity < 0)
            database.execute(sql + QStringList(group, one).join(", ") + ending, values);
        else
            identitiesDrawn |=
                store(rows[first], identity,
                      database.value(sql + one + " returning " + data_.columns[identity].name, values));
        first += group;
    }
    return identitiesDrawn;
}
