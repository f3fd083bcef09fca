/*
 * Enters the balances with which the pharmacy begins: stock, partners and accounts. Each function
 * starts one opening document, fills its lines and audits it at once.
 */
#include "stock/opening/opening.h"
#include "tests/support/pharmacy/work.h"

void openStock() {
    OpeningStock stock;
    stock.startNew();
    enterHeader(stock, {{"BMBM", "01"}});
    for (const QString& drug : drugs)
        enterBatch(stock, enterLine(stock, drug, {{"CKBM", "0101"}, {"SL", 150}}), "QC1");
    audit(stock);
}

void openPartners() {
    // The statement has no condition, so it clears these four balances for all partners, not just
    // for those entered below.
    FormDM->MainConnection->execute("update BM_WLDW set LJXF = 0, LJJF = 0, DXJF = 0, SYJF = 0");
    OpeningPartnerBalances balances;
    balances.startNew();
    for (const auto& [partner, kind, amount] : {std::tuple(clinics[0], "应收账款", 360),
                                                {suppliers[0], "应付账款", 420},
                                                {members[0], "会员充值", 300},
                                                {members[0], "会员积分", 3000},
                                                {members[1], "会员积分", 800},
                                                {members[0], "累计消费", 3000}})
        enterCells(balances, balances.appendLine(),
                   {{"DWBM", partner}, {"KXLX", kind}, {"YJS", amount}, {"BMBM", "01"}, {"JBRMC", "0001"}});
    audit(balances);
}

void openAccounts() {
    OpeningAccountBalances accounts;
    accounts.startNew();
    for (const char* name : {"库存商品", "应收账款", "应付账款", "预收账款"})
        accounts.pull(name);
    enterCells(accounts, accounts.lines.find({{"KMBM", "1002"}}), {{"NC_JF", 200000}});
    // The difference is read only after the 200000 on 1002 has been entered. Whatever debit is
    // still unmatched then goes to the credit of 3101, so any further line has to be entered
    // before this one.
    enterCells(accounts, accounts.lines.find({{"KMBM", "3101"}}),
               {{"NC_DF", accounts.trialBalance().difference}});
    audit(accounts);
}
