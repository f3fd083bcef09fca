#pragma once
#include "core/data/column.h"

#include <QAnyStringView>
#include <QDateTime>
#include <QHash>
#include <QList>

#include <functional>
#include <vector>

class Database;
class Dataset;
class Transaction;
struct TableInfo;

// One row of a dataset, for reading. Stays on its row when the dataset is sorted, filtered or gets other
// rows.
class RowView {
public:
    RowView() = default;
    RowView(const Dataset* dataset, int id) : dataset_(dataset), id_(id) {}

    explicit operator bool() const { return dataset_ != nullptr; }
    bool operator==(const RowView& other) const { return dataset_ == other.dataset_ && id_ == other.id_; }
    int id() const { return id_; }

    QVariant value(QAnyStringView field) const;
    QString text(QAnyStringView field) const;
    double number(QAnyStringView field) const; // an empty number counts as 0
    int integer(QAnyStringView field) const { return int(number(field)); }
    bool flag(QAnyStringView field) const { return text(field) == u"T"; }
    QDate date(QAnyStringView field) const;
    QDateTime moment(QAnyStringView field) const;
    bool isEmpty(QAnyStringView field) const; // no value, or an empty text

    bool has(QAnyStringView field) const;
    const Column& column(QAnyStringView field) const;
    bool isNew() const;
    bool isChanged() const;
    // The value as the database has it.
    QVariant stored(QAnyStringView field) const;

protected:
    const Dataset* dataset_ = nullptr;
    int id_ = -1;
};

class Row : public RowView {
public:
    Row() = default;
    Row(Dataset* dataset, int id) : RowView(dataset, id) {}

    void set(QAnyStringView field, const QVariant& value) const;
    // Copies the fields that both rows have; with names, only those.
    void copyFrom(const RowView& source, const QStringList& fields = {}) const;

private:
    Dataset* dataset() const { return const_cast<Dataset*>(dataset_); }
};

// Told after the change. Positions are those of the shown rows.
class DatasetListener {
public:
    virtual ~DatasetListener() = default;
    virtual void datasetReset() = 0;                  // other rows
    virtual void rowsRearranged() { datasetReset(); } // the same ones, in another order or fewer
    virtual void rowInserted(int position) = 0;
    virtual void rowRemoved(int position) = 0;
    virtual void rowChanged(int position) = 0;
    virtual void currentRowChanged() {}
    virtual void datasetDestroyed() {}
};

// A table in memory with a current row and with changes that wait until apply() writes them. Values set by
// code run nothing.
class Dataset {
public:
    Dataset() = default;
    explicit Dataset(QList<Column> columns, QString table = {});
    // Empty, with the catalogue's columns of a table, pictures left out.
    static Dataset ofTable(const QString& table);
    // A copy shares its rows until one of both changes; listeners stay with the original.
    Dataset(const Dataset& other);
    Dataset& operator=(const Dataset& other);
    ~Dataset();

    // The rows of one table, pictures left out; apply() writes them back.
    void open(Database& database, const QString& table, const QString& where = {},
              const QVariantList& values = {}, const QString& orderBy = {});
    void close(); // no rows; columns stay

    const QList<Column>& columns() const { return data_.columns; }
    int indexOf(QAnyStringView field) const; // -1 when there is none
    bool has(QAnyStringView field) const { return indexOf(field) >= 0; }
    const Column& column(QAnyStringView field) const;
    void addColumn(const Column& column);
    void describe(const std::function<void(Column&)>& change); // what isn't its name or type
    QString table() const { return data_.table; }

    // Rows in their shown order: without deleted ones and those the filter hides.
    int count() const { return int(data_.order.size()); }
    bool isEmpty() const { return data_.order.isEmpty(); }
    Row at(int position) { return isShown(position) ? Row(this, data_.order.at(position)) : Row(); }
    RowView at(int position) const {
        return isShown(position) ? RowView(this, data_.order.at(position)) : RowView();
    }
    int positionOf(const RowView& row) const { return int(data_.order.indexOf(row.id())); }

    Row append() { return insert(count()); }
    Row insert(int position); // with the columns' defaults
    void remove(const RowView& row);
    void removeAll();
    void addStored(const Dataset& rows); // behind the others; both have the same columns

    using Key = QList<std::pair<QString, QVariant>>;
    Row find(const Key& key); // the first shown row with these values; texts regardless of case
    RowView find(const Key& key) const { return const_cast<Dataset*>(this)->find(key); }

    Row current() { return current_ < 0 ? Row() : Row(this, current_); }
    RowView current() const { return current_ < 0 ? RowView() : RowView(this, current_); }
    void setCurrent(const RowView& row);
    void setCurrentAt(int position); // once a row has gone, the next one takes its place

    void sort(const QString& field, bool descending = false);
    void setFilter(std::function<bool(const RowView&)> accepts);
    double sum(QAnyStringView field) const;

    // Whether both show the same values in the same order.
    bool sameRows(const Dataset& other) const;
    bool hasChanges() const;
    // Writes the waiting changes: deletions, then changes in key order, then new rows. A row that somebody
    // else changed or deleted is a Failure. When the transaction rolls back, the changes wait again.
    void apply(Transaction& transaction);
    // Only stores the new rows, but for those that somebody else has made meanwhile.
    void insertMissing(Database& database) { writeNewRows(database, " on conflict do nothing"); }
    // Takes the present values for those of the database.
    void acceptChanges();

    void listen(DatasetListener* listener) { listeners_.push_back(listener); }
    void unlisten(DatasetListener* listener) { std::erase(listeners_, listener); }

private:
    friend class RowView;
    friend class Row;
    friend class Transaction;
    friend class Database;

    enum State : quint8 { Stored, New, Deleted, Gone };
    // One of the lists is used, by the column's type. Numbers hold days and moments too; no value is NaN.
    struct Cells {
        QList<double> numbers;
        QList<QString> texts;
        QList<QByteArray> blobs;
    };
    // All implicitly shared, so that a copy costs next to nothing until something changes.
    struct Data {
        QString table;
        QList<Column> columns;
        QList<quint32> hashes;
        QList<Cells> cells;
        QList<quint8> states;
        QHash<int, QHash<int, QVariant>> old; // by row, then column: the stored values of changed fields
        QList<int> order;
    };

    bool isShown(int position) const { return position >= 0 && position < count(); }
    QVariant valueOf(int row, int column) const;
    bool store(int row, int column, const QVariant& value); // false when nothing changed
    void setValue(int row, int column, const QVariant& value);
    void appendDefaults(Cells& cells, const Column& column);
    void rebuildOrder();
    QString conditionOf(int row, const TableInfo& table, QVariantList& values) const;
    void writeDeletions(Database& database, const TableInfo& table) const;
    void writeChanges(Database& database, const TableInfo& table) const;
    bool writeNewRows(Database& database, const QString& ending = {}); // true when rows got their identity
    void restore(const Dataset& saved);
    void notifyReset();
    void notifyRearranged();

    Data data_;
    int current_ = -1;
    std::function<bool(const RowView&)> filter_;
    std::vector<DatasetListener*> listeners_;
    Transaction* protectedBy_ = nullptr;
};
