// The refrigerator is counted, a price is to go up, and opening figures are drafted. Nothing is audited: an
// audited opening document would hide the documents of earlier years.
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "stock/counting/countsheet.h"
#include "stock/counting/stocktaking.h"
#include "stock/opening/opening.h"
#include "stock/prices/pricedocument.h"

namespace {

void countRefrigerator() {
    Stocktaking count;
    count.startNew();
    enterHeader(count, {{"BMBM", "01"}, {"CKBM", "0103"}, {"JBRBM", "0001"}});
    // The book's goods are fetched after the storehouse is entered, so that the count is of 0103.
    count.generateFromBook({});
    // One piece less than the book says, so that the count shows a difference: a ZMSL of 12 is
    // counted as 11. The storehouse must have stock, or there is no first line.
    enterCells(count, count.lines.at(0), {{"SPSL", count.lines.at(0).number("ZMSL") - 1}});
    count.save(SaveMode::Button);

    AgreeingAsker asker;
    CountSheet sheet("01", "0103");
    // The sheet gets the drugs and counted amounts of the stocktaking line by line, so the missing
    // piece is missing here too. The drug is entered before its amount.
    for (int i = 0; i < count.lines.count(); ++i) {
        const Row row = sheet.appendRow();
        sheet.enterDrug(row, count.lines.at(i).text("YPBM"), DrugSearch::Code, asker);
        row.set("SPSL", count.lines.at(i).value("SPSL"));
    }
    sheet.save();
}

void draftPrice() {
    PriceDocument prices(adjustmentKind);
    prices.startNew();
    enterHeader(prices, {{"BMBM", "01"}, {"JBRBM", "0001"}});
    enterLine(prices, "01010001");
    prices.markUp("LSJ", 60);
    prices.save(SaveMode::Button);
}

void draftOpening() {
    OpeningStock stock;
    stock.startNew();
    enterHeader(stock, {{"BMBM", "02"}});
    enterLine(stock, "01010001",
              {{"SCPH", "QC001"}, {"SCRQ", stock.head().date("RQ").addDays(-90)}, {"SL", 20}});
    stock.save(SaveMode::Button);

    OpeningPartnerBalances partners;
    partners.startNew();
    // This relies on startNew giving the document a first line; the account balances below find
    // theirs by account instead.
    enterCells(partners, partners.lines.at(0),
               {{"DWBM", "1010001"}, {"YJS", 3600}, {"BMBM", "01"}, {"JBRMC", "0001"}});
    partners.save(SaveMode::Button);

    OpeningAccountBalances accounts;
    accounts.startNew();
    // The opening figures agree: 20000 + 280000 on one side, 300000 on the other.
    enterCells(accounts, accounts.lineOf("1001"), {{"NC_JF", 20000}});
    enterCells(accounts, accounts.lineOf("1002"), {{"NC_JF", 280000}});
    enterCells(accounts, accounts.lineOf("3101"), {{"NC_DF", 300000}});
    accounts.save(SaveMode::Button);
}

void tell(Story& story) {
    // At the end of the story, so that the book amounts take in the receipts and sales of the
    // other chapters.
    story.atLast(countRefrigerator);
    story.atLast(draftPrice);
    story.atLast(draftOpening);
}

const Chapter chapter("counting", tell);

} // namespace
