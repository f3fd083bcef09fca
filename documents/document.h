#pragma once
#include "documents/asker.h"
#include "documents/booking.h"

// For rules that answer "" or a refusal.
void refuse(const QString& refusal);
// "请先填写[caption]！" for an empty field of the header.
void requireFilled(const RowView& header, const QString& field, const QString& caption);
// For a window that shows a document otherwise than it is stored.
Failure changedElsewhere();

enum class SaveMode { Button = 0, BeforeAudit = 1, BeforeOutput = 2 };

// One document in memory with everything that its kind stores, saves and posts; the window only shows it.
// Nothing reaches the database before save(). Every step that writes is one transaction, which begins by
// locking the stored header: what somebody else has audited or deleted meanwhile is never written over.
class Document {
public:
    struct Lines {
        enum Source {
            Typed,   // the user adds and deletes them
            Offered, // the program finds them, the user deletes those he doesn't want
            Fixed,   // the program finds them, and all of them count
        };
        QString key;  // a line without this field is an empty one
        QString name; // "药品明细", asked for when there are none; empty: there may be none
        Source source = Typed;
        QString order = "XH";  // as they are read
        QString number = "XH"; // counts them from 1; empty: nothing does
        QString group = {};    // the count begins anew for each value of this field
    };
    struct Total {
        const char *header, *line; // fields
        QString caption;
    };
    struct Fields {
        QStringList header, lines;
        bool isEmpty() const { return header.isEmpty() && lines.isEmpty(); }
    };
    struct Kind {
        QString code;                    // of its tables, rights, numbers, print format and grid layout
        std::optional<Lines> lines = {}; // none: the header is all
        QList<Total> totals = {};
        bool hasVoucher = false;      // unaudit has to wait for the voucher's withdrawal
        bool settledByOthers = false; // receipts, payments and write-offs settle what it leaves open
        bool needsRights = true;      // to be seen, added, printed, audited …
        Fields openWhenAudited = {};  // can still be entered and saved then
    };
    explicit Document(Kind kind);
    virtual ~Document() = default;
    Document(const Document&) = delete;
    Document& operator=(const Document&) = delete;

    const Kind kind;
    Dataset header, lines;
    Dataset sources; // what it was copied from, where its lines keep that

    Row head() { return header.current(); }
    RowView head() const { return header.current(); }
    bool isOpen() const { return !header.isEmpty(); }
    bool isAudited() const { return isOpen() && head().flag("SH"); }
    bool isNew() const { return isOpen() && head().isNew(); }
    QString number() const { return isOpen() ? head().text("ID") : QString(); }
    // "" when the user may do this with such documents ("Print"), else the refusal.
    QString rightRefusal(const QString& action) const;
    QString departmentRefusal() const; // "" when the user may see what is open
    // The same as it stands now, and with it the options and the date that hold from here on.
    void requireRight(const QString& action) const;

    // Runs a step of the user. When the server is lost on the way, everything is as it was before, not half
    // done; what was stored or read anew meanwhile stays.
    void wholly(const std::function<void()>& step);
    // Answers what makes the document again as it is now, without the server.
    std::function<void()> undoing();

    // --- which document

    // Opens the document of this number, or begins a new one. Refused without the right to see it or to add
    // one.
    void open(const QString& number);
    // Begins one under the next free number. Should somebody else save that number first, this one gets
    // another.
    void startNew();
    // Windows stay open over night: a document begun on that day becomes one of today, unless something has
    // been entered.
    void followDay(const QDate& begun);
    void close();
    virtual bool hasUnsavedChanges() const; // a new document has none until something is entered
    void touch() { isTouched_ = true; }     // something was entered that changes neither header nor lines
    QString continuesAt; // after a question was declined or a line refused: the box or cell to mend

    // --- what is entered

    // The one way of a value into the header or a line, whoever brings it: it is read as its column demands,
    // the kind accepts, replaces or refuses it, and all that depends on it follows. False when it wasn't
    // taken.
    bool enter(const QString& field, const QString& text, Asker& asker);
    bool enter(const Row& line, const QString& field, const QString& text, Asker& asker);
    // The same for a text that a box or a cell has read already.
    bool enterRead(const QString& field, const QString& text, Asker& asker);
    bool enterRead(const Row& line, const QString& field, const QString& text, Asker& asker);
    // What follows from a field's new value. Called from outside only for values that the program has made.
    virtual void fieldChanged(const QString& field);
    virtual void cellChanged(const Row&, const QString&) {}

    bool takesTypedLines() const { return kind.lines && kind.lines->source == Lines::Typed; }
    Row appendLine(); // numbered behind the others
    Row appendCopy(const RowView& line);
    void ensureLine();                                // to type into
    void tidyLines(SaveMode mode = SaveMode::Button); // leaves out empty ones and numbers the others
    virtual void removeLine(const Row& line);
    virtual void recalculateTotals();

    // --- copies

    // The line is a copy of another document's: that one is a source of this document until its last line has
    // gone.
    void tie(const Row& line, const QString& sourceKind, const QString& number, int position = 0);
    void tie(const Row& line, const QString& sourceKind, const RowView& original);
    void untie(const Row& line, const QString& drug = {});       // that it gets instead
    QStringList sourcesOf(const QString& sourceKind) const;      // their numbers
    virtual void sourceDropped(const QString& /*sourceKind*/) {} // with its last line

    // --- saving and posting

    // Checks and stores. A new document whose number somebody else took meanwhile gets the next one.
    void save(SaveMode mode);
    // Stores it as it is, when money has been taken that must not be forgotten.
    void store();
    // Checks, asks, writes. False when the user answered a question with No; what he entered is stored then
    // too.
    bool post(Posting posting, Asker& asker);
    void remove();

    // The steps of a posting, for those who do something in between, such as taking money.
    virtual void check(SaveMode mode);
    // Every question to the user, with no transaction open; what would be refused is best said now.
    virtual bool ask(Posting, Asker&) { return true; }
    // One transaction: stores what has changed, books, marks the header.
    virtual void write(Posting posting);
    // What the document does to everything else. Tables are locked in the order of lockedRows().
    virtual void book(const Booking&) {}
    // Whatever ends a posting early, the document is stored as it is.
    bool storedAtLeast(const std::function<bool()>& posting);
    // After a commit whose answer was lost with the connection: true when the server had stored it, and the
    // document is what the server has. To be asked before the user's next attempt.
    bool learnOutcome();
    bool lacksOutcome() const { return inDoubt_; }

    // --- copies from another account set, see Reception

    // Takes out what later documents have done to it, for they arrive too.
    virtual void rewind(const DocumentCopy& copy) const;
    // Holds it for book() alone, which will run on this database.
    virtual void takeCopy(Database& database, const DocumentCopy& copy);
    // Books what has happened to a document since an earlier copy of it came: what could still be entered, or
    // more. False when nothing has.
    virtual bool bookNews(const Booking& booking, const RowView& copy);

    // --- for what a kind is put together of, such as its payment lines

    // Rows of one more table that are opened, saved and deleted with the document. They name it by ID, or by
    // DJID with `owner` as their DJLX.
    void addPart(Dataset& rows, const QString& order = {}, const QString& owner = {});
    void followFields(std::function<void(const QString& field)> changed);
    // What a stored document shows now was entered by nobody, but made by opening it, by taking back its
    // audit or by an audit that was refused: whoever leaves it isn't asked.
    void takeAsProposed();

protected:
    // For what a kind keeps in memory besides its rows: it goes back with them.
    template <class... State> void remember(State&... state) {
        memory_ << [&state...] {
            return std::function<void()>(
                [&state..., now = std::tuple<State...>(state...)] { std::tie(state...) = now; });
        };
    }

    using Entry = std::optional<QVariant>; // the value to store; none: the old one stays

    // The one place where what a kind keeps in memory is set anew, for every stored and every new document.
    // A new one is blank then, and filled afterwards.
    virtual void opened() {}
    virtual QVariant today() const; // as a new one is dated
    virtual void fillNewHeader(const Row&) {}
    virtual void fillNewLine(const Row&) {}
    // These accept, replace or refuse a value and may do more, such as adding lines.
    virtual Entry enterField(const QString&, const QString& text, Asker&) { return text; }
    virtual Entry enterCell(const Row&, const QString&, const QString& text, Asker&) { return text; }
    // For a way in that the kind wants without the rule of the cell: the text is still read, and all follows.
    void enterAsItIs(const Row& line, const QString& field, const QString& text);

    virtual bool isEmptyLine(const RowView& line, SaveMode) const { return line.isEmpty(kind.lines->key); }
    // The kind's checks; the first that fails is thrown. checkLine() gives the last failure of a line.
    virtual void checkHeader() {}
    virtual void checkLine(const RowView&, SaveMode) {}
    // Once all lines are right: the document's summary names the first of them.
    virtual void completeHeader();
    virtual QString summaryDetail(const RowView& /*firstLine*/) const { return {}; }
    // Besides the voucher, which always has to be withdrawn first.
    virtual void checkUnaudit(Database& database, const RowView& storedHeader) const;
    virtual void checkBeforeVoucher(const RowView& /*storedHeader*/) const {} // what is undone even earlier
    virtual void beforeRemoval(Database&) const {} // in its transaction: refuses it, or deletes more
    virtual void storeMore(Transaction&) {}        // behind its rows: what they leave out, such as pictures
    virtual void posted(Posting) {}                // once everything is stored
    // What follows from fields that were entered after the audit, in the transaction that stores them.
    virtual void openFieldsChanged(Transaction&, const Row& /*header*/, Dataset& /*lines*/) const {}

    // Fills in the kind's totals. Answers "" or the refusal to show for one that got too large; it is 0 then.
    [[nodiscard]] QString sumLines();
    void numberLines(); // as they stand
    // "当前行的[caption]还没有填写呢！"
    CheckFailure missingInLine(const RowView& line, const QString& field, const QString& caption) const;
    void reload(); // as it is stored now
    void goToLine(int position);
    // Refuses when another workstation has posted or deleted the document, or a guard of the unaudit holds.
    void requirePostable(Posting posting) const;
    // One transaction on the document, which gets the stored header, locked. Should somebody else have taken
    // a new document's number, it gets the next one.
    void change(const std::function<void(Transaction&, const Dataset& stored)>& work);
    void applyParts(Transaction& transaction);

private:
    struct Part {
        Dataset* rows;
        QString order, owner;
        QString where() const { return owner.isEmpty() ? "ID = ?" : "DJLX = ? and DJID = ?"; }
        QVariantList values(const QString& number) const;
    };

    void begin(const QString& number);
    void tellPosted(Posting posting);
    void load(const Dataset& stored);
    QList<Dataset*> datasets();
    Dataset storedLines(Database& database) const;
    Dataset lockedHeader(Transaction& transaction) const;
    void renumber(const QString& number);
    bool hasChangedOpenFields() const;
    void storeOpenFields();
    void checkStored(Database& database, const Dataset& storedHeader, Posting posting) const;
    void requireStored(Transaction& transaction);
    void checkBeforeAudit();

    QList<Part> parts_;
    QList<std::function<void(const QString&)>> followers_;
    QList<std::function<std::function<void()>()>> memory_; // each answers what brings it back
    int exchanges_ = 0;                                    // with the server: what is stored or read anew
    Dataset blank_;                          // the header of a new document before the user entered anything
    Dataset proposedHeader_, proposedLines_; // see takeAsProposed()
    bool isTouched_ = false;
    bool inDoubt_ = false; // whether the last transaction was committed
};
