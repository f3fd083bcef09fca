#pragma once
#include "core/data/database.h"
#include "documents/asker.h"
#include "documents/stockposting.h"

struct BridgeBatch;

// For rules that answer "" or a refusal.
void refuse(const QString& refusal);
// "请先填写[caption]！" for an empty field of the header.
void requireFilled(const RowView& header, const QString& field, const QString& caption);

// What every line shows of its drug.
void copyDrugToLine(const Row& line, const RowView& drug);

enum class SaveMode { Button = 0, BeforeAudit = 1, BeforeOutput = 2 };
enum class Posting { Unaudit = 0, Audit = 1 };
QString actionText(Posting posting); // "审核通过", "取消审核"

// One document in memory with everything that its kind stores, saves and posts; the window only shows it.
// Nothing reaches the database before save(). Every step that writes is one transaction, which begins by
// locking the stored header: what somebody else has audited or deleted meanwhile is never written over.
class Document {
public:
    struct Total {
        const char *header, *line; // fields
        QString caption;
    };
    struct Kind {
        QString code;            // of its tables, rights, numbers, print format and grid layout
        bool settles = false;    // has settlement lines
        bool hasCodes = false;   // may carry supervision codes
        bool hasVoucher = false; // unaudit has to wait for the voucher's withdrawal
        QList<Total> totals = {};
        QString lineKey = "YPBM";       // a line without it is an empty one
        QString linesName = "药品明细"; // asked for when there are none; empty: there may be none
        bool linesOffered = false;      // the program finds the lines, the user adds none
    };
    explicit Document(Kind kind);
    virtual ~Document() = default;
    Document(const Document&) = delete;
    Document& operator=(const Document&) = delete;

    const Kind kind;
    Dataset header, lines, settlement, codes;

    Row head() { return header.current(); }
    RowView head() const { return header.current(); }
    bool isOpen() const { return !header.isEmpty(); }
    bool isAudited() const { return isOpen() && head().flag("SH"); }
    bool isNew() const { return isOpen() && head().isNew(); }
    QString number() const { return isOpen() ? head().text("ID") : QString(); }

    // Opens the document of this number, or begins a new one. Refused without the right to see it or to add
    // one.
    void open(const QString& number);
    // Begins one under the next free number. Should somebody else save that number first, this one gets
    // another.
    void startNew();
    void close();
    bool hasUnsavedChanges() const {
        return isOpen() && !isAudited() && (header.hasChanges() || lines.hasChanges());
    }

    // Checks and stores. A new document whose number somebody else took meanwhile gets the next one.
    void save(SaveMode mode);
    // Stores it as it is, when money has been taken that must not be forgotten.
    void store();
    // Checks (an audit), prepares, writes. False when the user answered a question with No; what he entered
    // is stored then too.
    bool post(Posting posting, Asker& asker);
    // The steps of a posting, for those who do something in between, such as taking money.
    void check(SaveMode mode);
    virtual void checkSettlement() {}            // a part of check()
    bool prepare(Posting posting, Asker& asker); // says what would be refused, and asks
    // What the user must prove or confirm of the stored document before it is posted.
    virtual bool authorize(Posting, Asker&) { return true; }
    void write(Posting posting); // stores what has changed in the same transaction
    // Whatever ends a posting early, the document is stored as it is.
    bool storedAtLeast(const std::function<bool()>& posting);
    // After a commit whose answer was lost with the connection: true when the server had stored it, and the
    // document is what the server has. To be asked before the user's next attempt.
    bool learnOutcome();
    void remove();

    Row appendLine(); // numbered behind the others
    Row appendCopy(const RowView& line);
    void ensureLine();                                // to type into
    void tidyLines(SaveMode mode = SaveMode::Button); // leaves out empty ones and numbers the others
    virtual void removeLine(const Row& line);
    virtual void recalculateTotals();
    void requireDrug(const RowView& line) const;
    const QString& stockDepartment() const { return stockDepartment_; } // whose stock the document uses

    // --- what the user enters. The first step accepts, replaces or refuses a value and may do more, such as
    // adding lines; the second follows once the value is stored.
    using Entry = std::optional<QVariant>;
    virtual Entry enterField(const QString& field, const QString& text, Asker& asker);
    virtual void fieldChanged(const QString& field);
    virtual Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker);
    virtual void cellChanged(const Row&, const QString&) {}
    // Puts a partner, as a typed text or an exact code means him, into the header with all that follows from
    // him. False when the user cancelled.
    virtual bool enterPartner(const QString& text, bool typed, Asker& asker);
    // Finds a drug and puts it on a line. False when the user cancelled.
    virtual bool enterDrug(const QString&, DrugEntry, Asker&) { return false; }
    // The same for the supervision code on a pack, which often names the batch too.
    virtual bool enterSupervisionCode(const QString&, DrugEntry, Asker&) { return false; }
    // The bar-code box: "+3" is a quantity, "12.5" a price, anything else a drug.
    virtual void enterScan(const QString& text, Asker& asker);

protected:
    virtual void fillNewHeader(const Row& header) = 0;
    virtual void opened(); // also after a new header was filled
    // The header has another department, whose staff doesn't know the handler so far.
    virtual void departmentChanged();
    void setHandler(const QString& employee);
    // Into the header, with the department and the employee who deal with him. None: the text meant nobody.
    virtual void takePartner(const RowView& partner);
    virtual void fillNewLine(const Row&) {}
    virtual bool isEmptyLine(const RowView& line, SaveMode) const { return line.isEmpty(kind.lineKey); }
    virtual QString quantityField() const { return "SL"; } // that users type into
    virtual bool mayTypePrice() const { return true; }
    // What the supervision platform knows of the pack that was scanned for the current line.
    void takePlatformBatch(const QString& code, const QString& dataType);
    virtual std::optional<BridgeBatch> askPlatform(const QString& code, const QString& dataType);
    // Texts of the bar-code box that mean something else in this kind of document.
    virtual bool enterOtherScan(const QString&, Asker&) { return false; }
    // The line that an entered drug belongs on.
    Row lineFor(DrugEntry entry);
    // The kind's checks; the first that fails is thrown. checkLine() gives the last failure of a line.
    virtual void checkHeader() = 0;
    virtual void checkLine(const RowView& line, SaveMode mode) = 0;
    // Once all lines are right: the document's summary names the first of them.
    virtual void completeHeader();
    virtual QString summaryDetail(const RowView& firstLine) const;
    virtual QString summaryCode() const { return kind.code; }
    virtual QString actionName(Posting posting) const { return actionText(posting); } // in refusals

    // Fills in the kind's totals. Answers "" or the refusal to show for one that got too large; it is 0 then.
    [[nodiscard]] QString sumLines();
    // "当前行的[caption]还没有填写呢！"
    CheckFailure missingInLine(const RowView& line, const QString& field, const QString& caption) const;

    // What the audit does to the stock because of one line. Not asked for drugs that no stock is kept of.
    virtual QList<StockMove> stockMoves(const RowView&) const { return {}; }
    // Everything else that posting writes, around the stock rows, so that tables are locked in one order.
    virtual void postBeforeStock(Transaction&, Posting) {}
    virtual void postAfterStock(Transaction&, Posting) {}
    virtual void checkUnaudit(const RowView& storedHeader) const;
    virtual void checkRemoval(Database&) const {}
    virtual void posted(Posting) {} // once everything is stored

    // Everything that is stored with the document; a kind may add tables that name it by DJLX and DJID.
    virtual QList<Dataset*> parts();

    QString stockDepartment_; // that of BMBM, unless the kind has another field for it

private:
    void begin(const QString& number);
    void load(const Dataset& stored);
    // One transaction on the document, which gets the stored header, locked. Should somebody else have taken
    // a new document's number, it gets the next one.
    void change(const std::function<void(Transaction&, const Dataset& stored)>& work);
    void applyParts(Transaction& transaction);
    void requireStored(Transaction& transaction, Posting posting) const;
    bool learnedNow();
    Dataset lockedHeader(Transaction& transaction) const;
    void checkLines(SaveMode mode);
    void checkStored(const Dataset& storedHeader, Posting posting) const;
    QList<StockMove> allStockMoves(Posting posting) const;
    QList<StockQuestion> plan(Posting posting, const QList<StockMove>& moves) const;
    void goToLine(int position);
    void renumber(const QString& number);

    bool inDoubt_ = false; // whether the last transaction was committed
};
