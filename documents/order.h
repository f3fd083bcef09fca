#pragma once
#include "documents/paymentlines.h"

#include <algorithm>

// What purchase and sales orders share, on top of the class of their side: an advance (YJS) that may be paid
// with them, and that stays open (WJS) from the audit on until a later document settles it.
template <class Side> class Order : public Side, public PaymentLines {
public:
    bool ask(Posting, Asker&) override { return true; }

    void rewind(const DocumentCopy& copy) const override {
        copy.header.set("EJS", 0);
        copy.header.set("WJS", copy.header.number("YJS"));
    }

protected:
    template <class... More>
    Order(Document::Kind kind, More... more)
        : Side(std::move(kind), std::move(more)...), PaymentLines(*this, {0, 1}, "YJS") {}

    void checkAdvance(const QString& caption) const {
        const double advance = this->head().number("YJS");
        if (advance > std::max(0.0, this->head().number("ZHJ")))
            throw CheckFailure("[" + caption + "]不能大于[总合计]！", "YJS");
    }
    void bookAdvance(const Booking& booking, const QString& balance, const QString& role) {
        const double advance = this->head().number("YJS");
        if (booking.isAudit())
            this->head().set("WJS", advance != 0 ? QVariant(advance) : QVariant());
        if (advance != 0)
            bookBalances(booking, this->head(), {{balance, advance}}, role);
    }

    void openAmountChanged() override {}
    void checkLine(const RowView& line, SaveMode) override {
        if (line.number("SL") <= 0)
            throw this->missingInLine(line, "SL", "数量(必须大于零)");
    }
    void checkUnaudit(Database&, const RowView& storedHeader) const override {
        if (storedHeader.number("WJS") != storedHeader.number("YJS"))
            throw CheckFailure("该单已有其它相关结算记录，不能取消审核！");
    }
};
