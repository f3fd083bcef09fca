#include "counter/insurancerefund.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"

namespace {

// Nothing that the insurance says now can change what was posted or not.
void tellFailure(Asker& asker, const QString& consequence, const std::function<void()>& step) {
    try {
        step();
    } catch (const Failure& failure) {
        asker.inform(consequence + "\n" + failure.text());
    }
}

// The return with which the insurance took back a settlement: whole, whatever part of the goods came back.
QString refundOf(const RowView& settled) {
    return FormDM->MainConnection
        ->value("select Z.ID from YB_JSXX J join XTD_ZB Z on Z.ID = J.DJID where J.DJLX = 'XTD' and "
                "Z.SH = 'T' and J.SettlementNumber = ? and J.VisitNumber = ?",
                {settled.value("SettlementNumber"), settled.value("VisitNumber")})
        .toString();
}

} // namespace

InsuranceRefund::InsuranceRefund(SalesReturn& goods, Asker& asker)
    : goods_(goods), asker_(asker), settled_(Dataset::ofTable("YB_JSXX")) {
    for (const QString& sale : goods.sourcesOf("XSD")) {
        const Dataset found = keyedRows(*FormDM->MainConnection, "YB_JSXX", {{"XSD", sale}});
        if (!found.isEmpty() && refundOf(found.at(0)).isEmpty()) // else the rest was paid in money
            settled_ = found;
    }
    // Its share couldn't be told from what others paid.
    for (int i = 0; i < goods.lines.count() && !settled_.isEmpty(); ++i)
        if (goods.lines.at(i).value("LYID") != settled_.at(0).value("DJID"))
            throw Failure("医保结算的销售单须单独退货，不能与其它药品在同一张退货单中！");
    if (!settled_.isEmpty() && snapped(amount() + goods.unpaid() - goods.head().number("YJS")) > 0)
        throw Failure("医保支付的" + ShortestNumber(amount()) +
                      "元只能整笔退回，不能大于[应付]！请退回整单，留下的药品重新销售。");
}

InsuranceRefund::~InsuranceRefund() {
    if (trade_.sequence.isEmpty())
        return;
    tellFailure(asker_, "医保退费没有撤销，请与医保中心核对！", [this] {
        // When the server is gone, perhaps with the return posted, this fails and the trade stays open.
        if (goods_.learnOutcome() && goods_.isAudited())
            confirm();
        else
            InsuranceCancelTrade(trade_.sequence);
    });
}

void InsuranceRefund::open() {
    if (settled_.isEmpty())
        return;
    if (const QString other = refundOf(settled_.at(0)); !other.isEmpty()) // at another till, just now
        throw Failure("该销售单的医保结算已由退货单[" + other + "]退费，不能再次退费！");
    trade_ = InsuranceCancelSettlement(settled_.at(0), goods_.head());
}

void InsuranceRefund::record() {
    if (trade_.sequence.isEmpty())
        return;
    const Row row = goods_.insurance.append();
    row.copyFrom(settled_.at(0));
    row.set("DJLX", goods_.kind.code);
    row.set("DJID", goods_.number());
    row.set("BusinessSequence", trade_.sequence);
    row.set("BusinessValidate", trade_.validation);
}

void InsuranceRefund::post() {
    record();
    auto forget = qScopeGuard([this] { goods_.insurance.removeAll(); });
    goods_.write(Posting::Audit);
    forget.dismiss();
    confirm();
}

void InsuranceRefund::confirm() {
    trade_ = {};
    const Dataset& recorded = goods_.insurance;
    if (recorded.isEmpty() || recorded.at(0).isEmpty("BusinessSequence"))
        return;
    const RowView row = recorded.at(0);
    tellFailure(asker_, "退货已审核，但医保退费没有确认，请与医保中心核对！", [&] {
        InsuranceConfirmTrade({row.text("BusinessSequence"), row.text("BusinessValidate")});
    });
}
