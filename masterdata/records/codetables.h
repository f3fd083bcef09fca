#pragma once
#include "core/data/database.h"
#include "masterdata/lookup/codes.h"

// A place in a tree of codes, and what the rows below it have in common.
struct CodeNode {
    QString id = "*";  // they name it as their parent (FL)
    QString code = {}; // their codes begin with it
    QString caption = {};
    int level = 0; // theirs (CC)
    QList<std::pair<QString, QVariant>> common = {};
};

// A small table of codes that users keep by themselves.
struct CodeTable {
    QString table;
    QString title;
    QStringList required = {"BM", "MC"};
    QString firstCode = "01";   // what the first code of a level ends with
    QList<CodeNode> roots = {}; // of a tree
    QString key = "BM";
    QString order = {};                                  // of the rows; empty: by their key
    std::function<QString(const RowView&)> refusal = {}; // why a row can't be stored, or ""
    bool fixed = false;                                  // rows are changed, but neither added nor removed
    bool imports = true;
    QString closingQuestion = "数据还没有保存，您确信要退出吗？";
};

// The rows below one place of a code table while somebody changes them. Everything waits for save().
class CodeRows {
public:
    explicit CodeRows(CodeTable table);
    virtual ~CodeRows() = default;

    const CodeTable is;
    Dataset rows;

    bool isTree() const { return !is.roots.isEmpty(); }
    const CodeNode& parent() const { return parent_; }
    void open(const CodeNode& parent = {});
    virtual QList<CodeNode> children(const CodeNode& parent) const;
    // For exports: the stored rows of the open place and of all below it.
    Dataset wholeTree() const;

    // Refusals are Failures.
    Row append(); // with the next code
    // For rows that come from a workbook: gives each what it lacks, and refuses it when it has a fault.
    std::function<void(const Row&)> completion();
    void remove(const Row& row);
    void removeAll();
    // What the user typed, before it is stored.
    QVariant enter(const Row& row, const QString& field, const QString& text);
    // Fields that follow from another one.
    virtual void changed(const Row& row, const QString& field);
    // The first row with a fault becomes the current one, and is the Failure.
    void check();
    void save(); // all in one transaction

protected:
    virtual void checkPlace() const {} // whether it takes new rows
    virtual void fillNew(const Row& row, const CodeNode& place) const;
    void fillNew(const Row& row) const { fillNew(row, parent_); }
    virtual CodeNode placeBelow(const RowView& row) const; // for rows that a workbook brings
    // "" or why the row can't go or lose its code: "该[剂型]在[药品资料]中已使用".
    virtual QString useOf(const RowView& row) const;
    virtual QString removalRefusal(const RowView& row) const;
    virtual QString fault(const RowView& row) const;
    virtual void complete(const Row&) {} // what is derived, before the row is written
    virtual void store(Transaction& transaction) { rows.apply(transaction); }

private:
    QString nextCode() const;
    bool isBlank(const RowView& row) const;

    CodeNode parent_;
    ProposedCodes proposed_;
};
