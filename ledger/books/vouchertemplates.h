#pragma once
#include "documents/asker.h"
#include "masterdata/records/codetables.h"

// Templates for vouchers, with the lines that each of them brings. Everything waits for save().
class VoucherTemplates : public CodeRows {
public:
    VoucherTemplates();

    Dataset lines; // of the current template

    void showLines(); // after the user went to another template
    Row appendLine();
    void removeTemplate();                   // the current one
    QVariant enterCode(const QString& code); // of the current template; its lines go with it
    void changed(const Row&, const QString&) override {}

protected:
    QString fault(const RowView& row) const override;
    void complete(const Row& row) override;
    void store(Transaction& transaction) override;

private:
    void showLinesOf(const QString& code);
    void moveLines(const QString& from, const QString& to);

    QHash<int, QString> codes_; // by row, as its lines name it
};
