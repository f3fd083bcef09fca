#pragma once
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "documents/goods/goodsdocument.h"

// All opening documents are of one day: a new one keeps the date that was shown.
template <class Base> class KeepingDate : public Base {
public:
    void fieldChanged(const QString& field) override {
        Base::fieldChanged(field);
        day_ = this->head().date("RQ");
    }

protected:
    using Base::Base;
    void opened() override {
        Base::opened();
        if (this->isNew() && day_.isValid() && mayChange(this->head().column("RQ")))
            this->head().set("RQ", day_);
        day_ = this->head().date("RQ");
    }

private:
    QDate day_;
};

// Asks when the accounts have been opened already, with other figures than the opening documents will have.
// `amounts` is what this one adds to them, or takes away, by the account's name.
bool confirmOpenedAccounts(const QDate& day, Posting posting, const QMap<QString, double>& amounts,
                           Asker& asker);

// The stock that a department starts with.
class OpeningStock : public KeepingDate<GoodsDocument> {
public:
    OpeningStock();
    void requireHeaderForDrugs() const override { requireFilled(head(), "BMBM", "部门"); }
    void cellChanged(const Row& line, const QString& field) override;
    bool ask(Posting posting, Asker& asker) override;
    void book(const Booking& booking) override;

protected:
    void fillNewHeader(const Row& header) override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    void takeImported(const Row& line, const RowView& drug) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void checkHeader() override { requireHeaderForDrugs(); }
    void checkLine(const RowView& line, SaveMode mode) override;
    void completeHeader() override;
    QList<StockMove> stockMoves(const RowView& line) const override;

private:
    void requireNowhereElse(const RowView& line) const;
};

// What partners owe and are owed at the start, and what members have saved up.
class OpeningPartnerBalances : public KeepingDate<Document> {
public:
    OpeningPartnerBalances();
    static QStringList kinds();
    bool enterPartner(const Row& line, const QString& text, bool exact, Asker& asker);
    void requireDepartment(const RowView& line) const; // before its handler is chosen
    void cellChanged(const Row& line, const QString& field) override;
    void removeLine(const Row& line) override;
    bool ask(Posting posting, Asker& asker) override;
    void book(const Booking& booking) override;

protected:
    void fillNewLine(const Row& line) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    void completeHeader() override;
    void beforeRemoval(Database& database) const override;
    void storeMore(Transaction& transaction) override;

private:
    QStringList countedAlready() const;
    QMap<QString, double> byAccount() const;
};

// From rows that go where these documents don't, and will be entered anew.
void takeOffOpeningBalances(Database& database, const QList<Row>& partners);

// The figures that the ledgers begin with. They are typed on the lowest accounts and summed up the chart.
class OpeningAccountBalances : public KeepingDate<Document> {
public:
    OpeningAccountBalances();

    struct Trial {
        double assets, liabilities, equity, difference;
    };
    Trial trialBalance() const;
    Row lineOf(const QString& account); // by its path; added when the document lacks it
    // The accounts whose figures the other opening documents have.
    static bool canPull(const QString& name);
    void pull(const QString& name);

    void cellChanged(const Row& line, const QString& field) override;
    void removeLine(const Row& line) override;
    bool ask(Posting posting, Asker& asker) override;

protected:
    void fillNewHeader(const Row& header) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void completeHeader() override {}

private:
    Row insertLine(const QString& path);
    Row addAccount(const RowView& account);
    void addAccountsBelow(const QString& path);
    bool isParent(const RowView& line) const;
    void sumUp(const QString& path);
    bool hasOpenIncome() const;
    QString differences() const; // from the other opening documents
    bool hasPulledLines(const QString& path) const;
    QStringList doubts() const;
};

QWidget* openingStockForm(QWidget* parent);    // TFormQC_KCD
QWidget* openingPartnersForm(QWidget* parent); // TFormQC_WLD
QWidget* openingAccountsForm(QWidget* parent); // TFormQC_KMD
