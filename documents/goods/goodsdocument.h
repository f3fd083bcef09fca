#pragma once
#include "core/data/rest.h"
#include "documents/departmentdocument.h"
#include "documents/goods/linebatches.h"
#include "documents/goods/lineplaces.h"
#include "documents/goods/stockposting.h"

struct BridgeBatch;
struct BridgeSilent;

// How a drug got into the document: it decides what is looked for and which line takes the drug.
enum class DrugEntry {
    Picked,          // a code from the picker, into the current line
    Typed,           // a text in the code cell, into the current line
    Scanned,         // a text from the bar-code box, into a line of its own
    SupervisionCode, // the drug that a supervision code stands on, likewise
};

Document::Lines drugLines();
QList<Document::Total> tradeTotals(); // of what is bought or sold

// Of two records under the same code, or of a line: a drug that was renamed keeps its approval number or its
// bar code.
bool isSameDrug(const RowView& drug, const RowView& drugOrLine);
// False when a line says more of its drug than a name, which can change, and nothing of it fits.
bool isOfDrug(const RowView& line, const RowView& drug);

// A document whose lines are drugs, often of a batch and in a place, and whose posting moves the stock.
class GoodsDocument : public DepartmentDocument {
public:
    struct Goods {
        QString department = "BMBM"; // the field that says whose stock it uses
        QString quantity = "SL";     // the field that users type into
        QString codes = {};          // DJLX of its supervision codes; empty: it carries none
        // Somebody looks each line over: "FH" when goods go out, "YS" when they come back. The fields of his
        // findings begin so.
        QString findings = {};
        bool takesUnfit = false;     // what he finds unfit is what the document is for
        bool readsCodes = false;     // keeps none, but finds a drug by one
        bool offersNewDrugs = false; // one that isn't found can be added on the spot
        bool postsUnmanaged = false; // also drugs that no stock is kept of move a stock row
        bool fromStock = false;      // batch, cost or price of its lines are those of the department
        bool anyBatch = false;       // a quantity counts as a whole, from whatever batches it was handed out
        bool isOpening = false;      // a head office and its store enter it both
    };

    const Goods goods;
    Dataset codes;
    bool hasUnsavedChanges() const override { // a further pack changes no line
        return (isOpen() && !isAudited() && codes.hasChanges()) || DepartmentDocument::hasUnsavedChanges();
    }
    bool underReview = false; // opened by the approval centre: the findings must be filled in

    const LinePlaces& places() const { return places_; }

    // --- the ways of a drug onto a line. Each passes admits() and describe().

    // Refuses while the header lacks what a drug needs, such as its department.
    virtual void requireHeaderForDrugs() const {}
    // Finds a drug and puts it on a line. False when the user cancelled.
    bool enterDrug(const QString& text, DrugEntry entry, Asker& asker);
    // The same for the supervision code on a pack, which often names the batch too.
    bool enterSupervisionCode(const QString& code, DrugEntry entry, Asker& asker);
    // The bar-code box: "+3" is a quantity, "12.5" a price, anything else a drug.
    void enterScan(const QString& text, Asker& asker);
    // Scanned where a batch is typed, it is the next drug: no batch has such a number.
    bool isDrugCode(const QString& text) const;
    // A quantity that was typed one column too early: no batch that is here has so short a number.
    bool isNoBatch(const RowView& line, const QString& text) const;
    virtual QString typedPrice() const { return "DJ"; } // its field
    // The further batches that the line's quantity comes from, as long as they cost the same: a price holds
    // for all of it.
    QList<Row> pricedAlike(const RowView& line, const QString& price) const;
    // Gives a line from a workbook what that doesn't say. Refused when it names no drug, or two.
    void completeImported(const Row& line, Asker& asker);

    void requireDrug(const RowView& line) const;
    void removeLine(const Row& line) override;
    void passLine(const Row& line) const; // all findings are "合格"
    void cellChanged(const Row& line, const QString& field) override;

    // Says what the stock would refuse, and asks about goods that expire soon or sell at a loss.
    bool ask(Posting posting, Asker& asker) override;
    void book(const Booking& booking) override;
    QList<StockMove> allStockMoves(Posting posting) const;
    void check(SaveMode mode) override;

protected:
    GoodsDocument(Kind kind, Goods goods);

    void opened() override;
    void departmentChanged() override;
    void renewLines() override;
    void fillNewLine(const Row& line) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void checkLine(const RowView& line, SaveMode mode) override; // the stock at hand, and the findings
    void storeMore(Transaction& transaction) override;
    QString summaryDetail(const RowView& firstLine) const override;
    // What the kind keeps in memory of its department, for every document and after every change.
    virtual void readDepartment();

    // --- drugs
    virtual DrugSearch drugSearch() const { return {}; } // which of them are offered
    // Whether the document may have this drug. A Failure says why not; false: the user gave up.
    virtual bool admits(const RowView& /*drug*/, Asker&) { return true; }
    virtual void describe(const Row& line, const RowView& drug) const; // what a line shows of its drug
    // Puts an admitted drug on lineFor(entry) and gives it quantity, batch and price.
    virtual void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) = 0;
    // An imported line is described: batch, place and amounts follow from what it has.
    virtual void takeImported(const Row& /*line*/, const RowView& /*drug*/) {}
    // The one drug that a text means, once it is admitted; no row when the user cancelled.
    Dataset findDrug(const QString& text, DrugSearch::By by, Asker& asker);
    Row lineFor(DrugEntry entry, const QString& drug = {});
    virtual void forgetFindings(const Row& line); // when it gets another drug or batch
    static void forgetSigner(const Row& line);    // when the goods change
    void setBatch(const Row& line, const RowView& stock,
                  const QStringList& fields = {"SCPH", "SCRQ", "YXQZ", "CKBM", "CKMC", "HWBH"});
    // For copies and generators: a new line that describes the drug. None when the user gave up.
    Row addLineOf(const RowView& drug, Asker& asker);
    int placeOfNext() const;                    // where lines that are added now begin
    Dataset drugsOf(const Dataset& rows) const; // the records of all their YPBM

    // --- the bar-code box
    virtual void enterScannedQuantity(const Row& line, const QString& text, Asker& asker);
    // Texts that mean something else in this kind of document.
    virtual bool enterOtherScan(const QString&, Asker&) { return false; }

    // --- supervision codes. Unless the kind says otherwise, they come in with goods that were bought.
    virtual bool takeCode(const QString& code, DrugEntry entry, Asker& asker);
    // A pack that came in with its code is known; of any other the platform may know the batch.
    struct OutgoingPack {
        Dataset drug; // as findDrug() answers
        QString batch;
    };
    OutgoingPack findOutgoingPack(const QString& code, const QString& dataType, Asker& asker);
    // A pack that is scanned after its line was copied or typed is counted there already, and only leaves its
    // code. False when there is no such line.
    bool leaveCode(const QString& code, DrugEntry entry, const RowView& drug, const QString& batch,
                   const QString& state);
    virtual double packsOf(const RowView& line) const; // whose codes were scanned
    virtual void keepCode(const Row& line, const QString& code, const QString& state);
    // What the supervision platform knows of the pack that was scanned for the current line.
    void takePlatformBatch(const QString& code, const QString& dataType);
    virtual bool customerWaits() const { return false; } // and no box is to hold him up

    // --- batches
    bool lacksStock(const RowView& line) const; // nothing could be proposed to it
    // Production date and expiry follow from each other, once more when the typed one is corrected.
    void completeDates(const Row& line, const QString& changed);
    // A copied line gets another batch: its dates are those of the former one.
    void expectNewDates(const Row& line);
    QDate usableOn(const RowView& line) const; // the day on which it mustn't have expired
    bool isPastExpiry(const RowView& line) const;

    // --- what the audit does to the stock: first because of the header, then of each line from the last on
    virtual QList<StockMove> headerMoves() const { return {}; }
    virtual QList<StockMove> stockMoves(const RowView& /*line*/) const { return {}; }
    virtual QString actionName(Posting posting) const { return actionText(posting); } // in refusals
    bool acceptsShop(Asker& asker) const;
    void goOnWithQuantityOf(const QString& drug); // which was declined, so that another is typed next
    QString amended(Amends by) const;             // the cell where a declined line goes on

    LinePlaces places_; // where lines name their own storehouses
    LineBatches batches_;

private:
    void requireSameDrugs() const;
    void enterScannedPrice(const Row& line, const QString& text, Asker& asker);
    bool isCode(const QString& text) const;
    // Nothing while it is out of order, which is told once: the user types the batches then.
    std::optional<BridgeBatch> askPlatform(const QString& code, const QString& dataType);
    void takePlatformBatch(const QString& code, const BridgeBatch& batch);
    bool takesFromStock(const RowView& line) const;
    void requireInStock(const RowView& line, SaveMode mode) const;
    QString verdict() const { return goods.findings == "YS" ? "验收结论" : "复核结论"; }
    bool acceptsFindings(Posting posting, Asker& asker) const;

    Rests<BridgeSilent> platform_;
    QHash<int, std::pair<QString, QDate>> impliedDates_; // by line: the date that nobody typed
};
