/*
 * Describes the three proposals for an order as menu entries, each with a ready dialog
 * description. The caller supplies a function that tells the supplier; every proposal joins its
 * answer to the department and category asked for in the dialog, and passes that scope to the
 * matching query. Nothing is queried while the list is built.
 */
#include "purchase/orders/proposalkinds.h"

#include "core/rules/context.h"
#include "purchase/orders/proposals.h"

QList<ProposalKind> proposalKinds(const std::function<QString()>& supplier) {
    using Request = ProposalDialog::Request;
    // supplier is called when a proposal runs, not when the menu is built, so a supplier changed
    // on the order in between is taken into account. The captures are copies, because the
    // proposals are used after this function has returned.
    const auto scope = [=](const Request& asked) {
        return ProposalScope{asked.department, asked.category, supplier()};
    };
    // These two columns end the grid of each kind; their decimals are read anew with every call of
    // this function.
    const QList<GridColumn> proposed = {proposalQuantity("DHSL", "建议订货|数量"),
                                        {.field = "DHDJ",
                                         .caption = "建议订货|单价",
                                         .width = 70,
                                         .decimals = FormDM->PriceDecimals,
                                         .right = "SEE_CB"}};
    const ProposalDialog byModel = {
        .name = "TFormCG_DHD_ReferMX",
        .caption = "根据数学模型生成订单",
        .period = "日期",
        .numbers = {{"XS", "系数：", "0.75"}},
        .columns = QList{proposalQuantity("XSDHSL", "期间销售|订货数量"),
                         proposalQuantity("XSCKSL", "期间销售|出库数量"),
                         proposalQuantity("SJKCSL", "当前实际|库存数量"),
                         proposalQuantity("CGDHSL", "在途采购|订货数量")} +
                   proposed,
        .hint = "数学模型：建议订货数量=(期间销售订货数量+期间销售出库数量)×系数-当前实际库存数量-"
                "在途采购订货数量",
        .propose = [=](const Request& asked) {
            // A missing coefficient counts as 0, so sales and customers' orders then add nothing
            // to the need.
            return proposeByModel(scope(asked), asked.period, asked.numbers[0].value_or(0));
        }};
    const ProposalDialog bySales = {.name = "TFormCG_DHD_ReferXS",
                                    .caption = "根据期间销售数量生成订单",
                                    .numbers = {{"Days2", "根据近", "30", "天销售数量生成"},
                                                {"KCSL2", "库存数量<", "", "(值为空时不限制)"}},
                                    .columns = proposed,
                                    .propose = [=](const Request& asked) {
                                        // No number means 30 days. The range is enforced before
                                        // the cut to an int: 0 asks for today alone, and 7.9
                                        // becomes 7.
                                        const int days =
                                            int(std::clamp(asked.numbers[0].value_or(30), 0.0, 36500.0));
                                        return proposeBySales(scope(asked), days, asked.numbers[1]);
                                    }};
    const ProposalDialog byLimits = {
        .name = "TFormCG_DHD_ReferKC",
        .caption = "根据最高与最低库存设置生成订单",
        .columns = stockLimitColumns() + proposed,
        .propose = [=](const Request& asked) { return proposeByLimits(scope(asked)); }};
    return {{"MenuItem_Model", "A", byModel},
            {"MenuItem_Sales", "B", bySales},
            {"MenuItem_Stocks", "C", byLimits}};
}
