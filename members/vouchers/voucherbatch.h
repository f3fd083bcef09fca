#pragma once
#include "core/data/dataset.h"

// A batch of cash vouchers while it is issued or changed. A stored one keeps its numbers.
class VoucherBatch {
public:
    explicit VoucherBatch(const QString& batch = {}) { open(batch); }
    Dataset rows;

    Row head() { return rows.at(0); }
    void open(const QString& batch); // none begins a new one
    QVariant enter(const QString& field, const QString& text);
    void save();

private:
    QStringList numbers();
};

void requireUnused(const QString& batch);
void removeBatch(const QString& batch);
