#pragma once
#include "core/data/database.h"
#include "masterdata/lookup/codes.h"

#include <map>

// One record of master data with the rows of other tables that belong to it, while somebody works on it. All
// of it is stored together.
class Record {
public:
    struct Side {
        QString table;
        QString link; // names the record
        QString title = {};
        QStringList required = {}; // a row without any of them is none
        QStringList unique = {};   // what may not come twice
        bool isCopied = false;     // with the record
        QString listed = {};       // lists and workbooks name the rows by this column, all in one cell
    };
    struct Kind {
        QString table;
        QString title;
        QString groupedBy = {}; // a column whose value begins the codes
        QString firstCode = "0001";
        QStringList required = {"BM", "MC"};
        QStringList unique = {}; // what two records can't share
        QList<Side> sides = {};  // edited with the record
        QList<Side> tails = {};  // only deleted with it
    };
    explicit Record(Kind kind);
    static Dataset emptyRows(const Kind& kind); // with what sides list
    virtual ~Record() = default;
    Record(const Record&) = delete;
    Record& operator=(const Record&) = delete;

    const Kind kind;
    Dataset rows; // the record alone
    Row head() { return rows.current(); }
    RowView head() const { return rows.current(); }
    Dataset& side(const QString& table) { return sides_.at(table); }

    void open(const QString& code);
    // In a category, as the list has it chosen; "" is none.
    void create(const QString& category = {});
    void copy(); // the open record becomes a new one

    bool isTouched() const { return touched_; } // by the user, since it was opened or saved
    bool getsDisabled() const;                  // once it is saved
    // The record that a new one seems to repeat: nobody can join the two later.
    virtual QString twin() const { return {}; }
    virtual QString looks() const { return {}; } // the same of twins; empty: it can have none
    // What the user types goes through enter…() and, once it is stored, through …Changed().
    virtual QVariant enter(const QString& field, const QString& text);
    virtual void changed(const QString& field);
    Row appendSide(const QString& table);
    void removeSide(const QString& table, const Row& row);
    virtual QVariant enterSide(const QString& table, const Row& row, const QString& field,
                               const QString& text);
    virtual void sideChanged(const QString& table, const Row& row, const QString& field);

    void save();
    void save(Transaction& transaction); // with what else the caller stores
    void remove();                       // with its side rows; refused while anything else names it

    // New records as a workbook brings them, of the sides only what is listed. The first gives each row what
    // it lacks in the fields that weren't imported and refuses it when it has a fault. A row that names no
    // category of its own gets `category`.
    std::function<void(const Row&)> completion(const QStringList& imported, const QString& category = {});
    void saveAll(Dataset& records); // a row with a fault becomes the current one

    void setEnabled(bool enabled);

protected:
    virtual void fillNew(const QString& category) = 0;
    virtual void fillImported() {} // fills in what follows from a workbook's row
    virtual void opened() {}
    virtual void copied() {}      // clears what only one record can have
    virtual void check() const {} // throws the first fault
    virtual void checkRemoval() const {}
    virtual void store(Transaction&) {} // what else is written with the record

    void proposeCode(); // for a new record whose code the user hasn't typed

private:
    void begin(const QString& category);
    void requireGroup(const QString& group) const;
    void checkHead() const;
    void checkUnlike(QSet<QString>& before) const;
    void openSides(const QString& code);
    void checkSide(const Side& side);
    void storeSide(Transaction& transaction, const Side& side);
    void storeListed(Transaction& transaction, const Side& side);

    std::map<QString, Dataset> sides_;
    ProposedCodes proposed_;
    bool touched_ = false;
};
