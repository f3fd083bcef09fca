#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"

// "20", the drug's code in ten digits, and a check digit; a code with other characters is its own bar code.
QString inStoreBarCode(const QString& drug);

// What one user is going to print: bar-code labels (YP_TMDY) or price tags (YP_JQDY).
class LabelQueue {
public:
    explicit LabelQueue(const QString& table);
    Dataset rows;
    QString department; // whose stock, prices and shelves count
    void renew();       // the drugs may have changed since the rows were put together

    bool hasBarCodes() const { return rows.has("YPTM"); }
    void describe(const Row& row, const QString& drug) const;
    // `limited`: labels only for drugs without a maker's bar code, tags only for those in stock.
    void addFromStock(const QString& category, bool limited);
    void addFromReceipt(const QString& number); // its marked lines

    // These write the drug's record at once. What another drug has is refused, in a Failure or in the answer.
    void setBarCode(const Row& row, const QString& barCode);
    QStringList generateBarCodes(bool replacesOthers = true); // else only for drugs that have none

    void save();
    void clear();
    Dataset copies() const; // a row for each label
    QString shelfOf(const QString& drug) const;

private:
    Dataset drugs(const QString& count, const Condition& joined, const Condition& where,
                  const QString& order = "Y.LB, Y.BM") const;
    void add(const Dataset& found);
};

// The lines of a goods receipt, to be marked in FLAG.
Dataset receiptLines(const QString& number);
void storeMarks(Dataset& lines);
