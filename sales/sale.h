#pragma once
#include "masterdata/lookup/search.h"
#include "sales/salesdocument.h"

struct Buyer;

// Drugs sold to a customer, by a slip of the back office or at the counter. The batch that expires first is
// sold first; promotions add and price lines of their own.
class Sale : public SalesDocument {
public:
    Sale();

    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    void removeLine(const Row& line) override;
    void recalculateTotals() override;
    void chooseBatch(const Row& line, const QString& batch, const QString& storehouse) override;
    void sourceDropped(const QString& sourceKind) override;
    void check(SaveMode mode) override;
    bool ask(Posting posting, Asker& asker) override;
    bool askAboutStock(Asker& asker) override;
    void checkBeforePayment() const override;
    void write(Posting posting) override;
    void book(const Booking& booking) override;
    bool bookNews(const Booking& booking, const RowView& copy) override;

    // What is open of a sales order ("XDD"), which this sale then delivers, or all of another slip ("XSD").
    void copyLines(const QString& code, const QString& number, Asker& asker);
    // Gives lines whose batch is only proposed others, where theirs has too little. False when nothing can
    // serve them better.
    bool followStock();
    // Its drugs take the place of all lines but those that deliver an order, for its patient. Refused or
    // given up, the lines stay as they are.
    void takePrescription(const QString& number, Asker& asker);
    // What comes with a drug by a promotion or in a kit follows it. Its batch alone can be chosen.
    void requireEntered(const RowView& line, const QString& field) const;
    // Stores the sale and lets the customer pay. What he is limited in counts at the other tills meanwhile.
    bool receivePayment(const std::function<bool()>& pay);
    // A till keeps the marks of what had come until the sale is posted again, whatever is tried before.
    bool isCorrected() const;
    // Of a corrected sale: what had come stays, and what is too much for this total goes back.
    void keepPaid(double due);
    double paidElsewhere() const; // by phone or by the medical insurance
    void dropChanges();           // since it was saved; the card that was read stays

protected:
    void fillNewHeader(const Row& header) override;
    void opened() override;
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    bool mayRemove(const RowView& line) const override;
    bool accepts(const RowView& customer, Asker& asker) override;
    void takePartner(const RowView& customer) override;
    void takePaymentTerm(const RowView& customer) override;
    void applyPriceLevel() override;
    void readDepartment() override;
    void renewLines() override;
    double pointsMultiple() const override;
    double usualDiscount() const override;
    double markup() const override { return head().isEmpty("ID_CFD") ? 0 : markup_; }
    DrugSearch drugSearch() const override;
    bool admits(const RowView& drug, Asker& asker) override;
    void describe(const Row& line, const RowView& drug) const override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    void takeImported(const Row& line, const RowView& drug) override;
    bool takeCode(const QString& code, DrugEntry entry, Asker& asker) override;
    Entry enterBatch(const Row& line, const QString& batch) override;
    Entry enterQuantity(const Row& line, const QString& text) override;
    QString priceQuantity(const Row& line) const override;
    void lineChanged(const Row& line) override;
    void allLinesChanged() override;
    bool isPricedByPromotion(const RowView& line) const override;
    void openAmountChanged() override;
    void methodChanged() override;
    bool needsCard() const override;

    void checkHeader() override;
    void requireAgreedQuantity(const RowView& line);
    void completeHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    QString actionName(Posting posting) const override;
    QList<StockMove> stockMoves(const RowView& line) const override;
    void beforeRemoval(Database& database) const override;
    void posted(Posting) override;

private:
    static inline const QString ephedrine = "含麻黄碱类复方制剂";
    static constexpr double ephedrineLimit = 2;  // units a day
    static constexpr int paymentLasts = 10 * 60; // seconds: a till that failed meanwhile blocks nobody

    using Bought = std::pair<double, double>; // quantity and amount
    struct Pack {                             // with a supervision code
        QString code, batch;
    };
    void sell(const RowView& drug, DrugEntry entry, const Pack& pack, Asker& asker);
    bool isUsedUp(const RowView& line) const;
    bool raiseRepeated(const RowView& drug, DrugEntry entry, const Pack& pack, Asker& asker);
    Row lineAwaiting(const RowView& drug, const Pack& pack);
    Row splitOff(const Row& line);
    void nameBuyer(const Buyer& buyer);
    void forgetBuyer();
    double boughtWith(const RowView& line, const char* common, const char* quantity) const;
    QString purchaseLimitRefusal(const RowView& line, double more = 0) const;
    Row lastLineOverLimit();
    void emptyQuantity(const Row& line);
    void enforceLimits();

    Dataset saleableBatches(const RowView& line) const;
    double dosesOf(const RowView& line) const;
    void placeQuantity(const Row& line, double quantity,
                       const Dataset& batches); // on as many lines as it takes
    void placeAgreed(const Row& line, double quantity, const Dataset& batches, const RowView& agreed);
    void takeShare(const Row& line, const BatchShare& share);
    bool followStock(const Row& line);
    void placeMoneyOff();
    static void placeMoneyOff(const Row& off, const RowView& sold);
    void followingStock(const std::function<void()>& step);
    void takeStock(const Row& line, const Dataset& batches);
    void takeBatch(const Row& line, const RowView& stock, bool orDrugCost);
    static void takeCost(const Row& line, const RowView& stock, bool orDrugCost);
    void renewCosts();
    void receivedChanged();
    void learnMultiple();
    void keepAgreed(const Dataset& told, double discount);
    bool dropSignature(Asker& asker);
    bool isPaidElsewhere() const;

    void takeCustomerOf(const QString& order, Asker& asker);
    void replacePrescribed(const RowView& ordered);
    void requireOpenOrders() const;
    void discountOrdered();
    bool acceptArrears(Asker& asker) const;

    // --- prescriptions
    QStringList notPrescribed(const Dataset& drugs) const;
    std::optional<Buyer> buyerOf(const RowView& prescription, const Dataset& drugs, Asker& asker) const;
    void leaveOutOrdered(Dataset& prescribed) const;
    void addLines(const Dataset& prescribed, const Dataset& drugs);
    void addPrescribed(const RowView& drug, const RowView& prescribed);
    void dropPrescriptions();
    bool isPrescriptionGenerated() const;
    bool needsGeneratedPrescription() const;
    bool makesPrescriptions() const;
    bool generatesPrescription() const;
    void bookPrescription(const Booking& booking);
    void noteContent(); // of the prescription, as it was handed out
    bool needsPrescription(const RowView& drug) const;
    QString prescriptionRefusal(const RowView& drug, const QString& code, double quantity) const;
    void requireSaleable(const RowView& drug) const;

    // --- promotions
    void readPromotions();
    QStringList begunPromotions() const;
    void renewPromotions();
    QString givenWith(const RowView& line) const;
    void applyPromotions();
    Bought boughtOf(const QString& drug) const;
    double takenOff(const QList<RowView>& bought, const std::function<double(double)>& off) const;
    void applyGift(const QString& drug);
    void giveSameDrug(const RowView& sold, double pieces, double off);
    void giveOtherDrug(const QString& drug, const RowView& scheme, double times);
    void dropGiven(const Row& line);
    void removeGifts(const QString& drug);
    bool setGivenQuantity(const Row& line, double quantity);
    Row lineBesides(const QString& owner, const QString& drug);
    void applyKit(const QString& drug);
    void learnDeclined();
    bool hasAgreedGoods() const;
    void applySpendTiers();
    double spendTiersOff() const;
    void noteTakenOff(); // by them, for returns

    void useVouchers(const Booking& booking);

    Dataset schemes_;                            // promotions that run now in the department, or did for it
    QHash<QString, Bought> stored_;              // of drugs that are as they were when it was opened
    QSet<std::pair<QString, QString>> declined_; // gifts that somebody took off the sale, with what they came
    double tiersOff_ = 0;                        // of the write-down, what promotions gave
    struct WriteDown {
        double amount = 0;
        QHash<QString, double> goods;    // quantities by drug
    } agreed_;                           // what was typed besides, and for which goods, when it was opened
    bool isPaidAnew_ = false;            // since it was opened or posted
    std::optional<double> soldMultiple_; // of the points, once it was posted
    double markup_ = 0;                  // percent that the prescription adds to each price
    struct DiscountDay {
        double rate = 100, pointsMultiple = 1;
        bool membersOnly = false;
        bool operator==(const DiscountDay&) const = default;
    } discountDay_;
};
