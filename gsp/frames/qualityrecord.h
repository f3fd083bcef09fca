#pragma once
#include "core/data/database.h"
#include "core/ui/fieldform.h"
#include "gsp/frames/signing.h"

// A box of a dialog. Most need only their name: "XM".
struct RecordBox : FieldBox {
    RecordBox(const char* field) : FieldBox{.field = field} {}
    RecordBox(FieldBox box) : FieldBox(std::move(box)) {}
};
FieldBox across(const char* field, const QString& caption = {}); // as wide as two others
FieldBox memo(const char* field, const QString& caption = {});   // likewise, of several lines
FieldBox fixed(const char* field);                               // shown, never typed
FieldBox timeOf(const char* moment);                             // beside the box of its day

// What a box offers; other texts can be typed all the same. Asked anew when the department changes.
using Offer = std::function<QStringList(const RowView& record)>;
struct FieldOffer {
    QString field;
    Offer texts;
};
Offer always(const QStringList& texts);
// What the column holds already: in all records, or in those that agree with this one in a further column.
Offer storedIn(const QString& table, const QString& column, const QString& alike = {});
Offer storekeepers(const QString& department = "BMBM");

// Where a new record about stock belongs: to the shop that keeps it, so that its staff finds it. Who has no
// right there wouldn't find it again himself.
QString departmentOfStock();

// Boxes under a title. Pages that follow each other take the same place.
struct BoxGroup {
    QString title;
    QList<QList<RecordBox>> boxes;
    bool isPage = false;
};

// What a record takes over from the drug in its box YPBM, and the quantity that then becomes 1.
struct DrugCopy {
    QStringList fields;
    QString quantity = {};
    bool inStock = false;     // only those that the record's department has, with a batch where they have one
    QStringList batch = {};   // fields that follow from the batch in its box SCPH, see describeBatch
    bool fetchedBack = false; // the quantity is what has come back of the batch's sales, once anything has
};

// What a record takes over from the partner in its box DWBM.
struct PartnerCopy {
    QString caption = {};                           // "收货单位"
    QString kind = {};                              // "KH" customers, "GHS" suppliers
    QList<std::pair<QString, QString>> fields = {}; // of the record, and of the partner
};

// A record with a number of its own, which counts once somebody has approved it.
struct Notice {
    QString code = {}; // of its numbers, rights and print formats: "TSTZD"
    // What else follows from the approval, or from its withdrawal.
    std::function<void(Transaction&, const RowView& record, bool approved)> post = {};
    std::function<QString(const RowView& record)> remark =
        {}; // what whoever approved or withdrew it should know
    // What he may want to approve likewise, named in a question. Without one there is nothing.
    struct Likewise {
        QString question = {};
        std::function<void()> approve = {};
    };
    std::function<Likewise(const RowView& record)> likewise = {};
    QString lines = {};              // table of its drugs, which belong to the stock of its department
    QString report = {}, title = {}; // of its prints, where they differ from code and caption
    bool needsRights = true;
};

// The record of another register that this one belongs to, as a repair to its machine. It decides about the
// department, too.
struct RecordParent {
    QString table;           // "GSP_SBXX"
    QString link = {};       // the column that holds its ID: "SBID"
    QStringList shown = {};  // of its columns; the first tells it apart
    QString storedName = {}; // the record's own column that names it, if any
};

// What the button beside a box puts there; nothing when the user gave up.
struct FieldPicker {
    QString field;
    std::function<std::optional<QString>(QWidget* owner, const RowView& record)> pick;
};

// A kind of quality record, as its dialog enters it:
//     {.name = "TFormGSP_YGPXJL_Add", .caption = "员工培训记录", .table = "GSP_YGPXJL",
//      .boxes = {{"XM", "XB"}, {"NL", "PXSJ"}, …}, .required = {"BMBM", "XM"},
//      .offers = {{"XB", always({"男", "女"})}}}
// A new record has the defaults of its table, the user's department, the business date in all its days and
// the server's time in its moments.
struct QualityRecordKind {
    QString name; // of the window
    QString caption;
    QString table;
    QList<QList<RecordBox>> boxes;      // below that of the department
    QList<QList<BoxGroup>> groups = {}; // further ones, a list for each column of the dialog
    QStringList required;               // in the order in which they are asked for
    QList<FieldOffer> offers = {};
    DrugCopy drug = {};
    PartnerCopy partner = {};
    QList<FieldPicker> pickers = {};
    QList<SigningStep> steps = {};
    Notice notice = {};
    RecordParent parent = {};
    QString department = "BMBM"; // column; records without it belong to none

    std::function<void(const Row& record)> begin = {};                         // further defaults
    std::function<void(const RowView& record)> check = {};                     // throws a further fault
    std::function<void(const Row& record)> complete = {};                      // before it is stored
    std::function<void(const Row& record, const QString& field)> changed = {}; // what follows from a field
    std::function<QString(const RowView& record)> lock = {}; // why it can't be changed or deleted, or ""

    QList<RecordBox> allBoxes() const;
    bool isApproved(const RowView& record) const { return !notice.code.isEmpty() && record.flag("SH"); }
    // "" unless its approval or the kind's own lock forbids to change or delete the record.
    QString lockRefusal(const RowView& record) const;
};

// Without the rows that name no drug, which no list would show. Refused when none is left.
Dataset linesWithDrugs(Dataset rows);

// Empties what a row knows of the batch, for another drug has none of it.
void forgetBatch(const Row& row);

// Deletes a record as the user sees it in a list, unless the check throws.
void removeAsSeen(Transaction& transaction, const QString& table, const RowView& seen,
                  const std::function<void(const RowView& stored)>& check = {});

// One record while somebody works on it.
class QualityRecord {
public:
    explicit QualityRecord(const QualityRecordKind& kind);

    const QualityRecordKind& kind;
    Dataset rows;  // the record alone
    Dataset lines; // of a notice that has some

    Row head() { return rows.current(); }
    RowView head() const { return rows.current(); }
    bool isChanged() const;
    bool replacesSaved() const; // what was entered here just now, rather than adding to it
    bool beganNew() const { return beganNew_; }

    void create(const QVariant& parent = {});
    void open(const QVariant& id);
    QList<Choice> parents() const;      // that the record can belong to, in its department
    void changed(const QString& field); // by the user
    Dataset findDrugs(const QString& text, bool isCode) const;
    void takeDrug(const RowView& drug);
    void takePartner(const RowView& partner);
    bool isApproved() const { return kind.isApproved(head()); }
    bool isLocked() const { return !kind.lockRefusal(head()).isEmpty(); }
    void openNumber(const QString& number); // or begins a notice under it
    void save();
    void approve(bool approved);
    static void remove(const QualityRecordKind& kind, const RowView& record);

private:
    void take(Dataset record);
    void showParent();
    void batchFollows(const QString& field);
    void forgetDescribed(const QStringList& except = {});
    void noteDescribed(bool isKnown);
    QString captionOf(const QString& field) const;
    void check() const;
    void write();
    void writeLines(Transaction& transaction);

    Dataset readLines(Database& database, const QVariant& id) const;
    void checkStored(Transaction& transaction) const;
    void store(const std::function<void(Transaction&)>& work);

    Dataset opened_, openedLines_;       // as last opened or saved
    Dataset storedLines_;                // what the database held then
    QHash<QString, QVariant> described_; // of the batch, by field
    bool beganNew_ = true;
    bool hasOwnQuantity_ = false; // typed or stored, not that of the batch
};
