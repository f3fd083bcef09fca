// The pharmacy enters its equipment, depreciates it month by month, and scraps a printer.
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "ledger/assets/assetcard.h"
#include "ledger/assets/depreciation.h"
#include "ledger/books/voucher.h"

namespace {

const char accountant[] = "0008";

// TypeCode in the assets below refers to these codes, so the rows go in at the start of the story,
// before the first card.
const QByteArray categories = R"(
FA_Type	{"BM":"01","MC":"经营设备"}
FA_Type	{"BM":"02","MC":"电子设备"}
FA_Type	{"BM":"03","MC":"运输工具"}
)";

// GD003 and GD005 are named again in depreciate and scrapPrinter, so a change of code has to be
// made there too.
const QList<std::pair<QString, Typed>> assets = {
    {"GD001",
     {{"Name", "药品阴凉柜"}, {"TypeCode", "01"}, {"OrgValue", 12600}, {"NetValue", 600}, {"LifeSpan", 60}}},
    {"GD002",
     {{"Name", "中药煎药机"},
      {"TypeCode", "01"},
      {"OrgValue", 10000},
      {"NetValue", 400},
      {"LifeSpan", 48},
      {"LastDepPerid", 12},
      {"LastDepValue", 2000}}},
    {"GD003",
     {{"Name", "送货车"},
      {"TypeCode", "03"},
      {"Unit", "辆"},
      {"DepMode", "工作量法"},
      {"WorkUnit", "公里"},
      {"OrgValue", 56000},
      {"NetValue", 3500},
      {"LifeSpan", 150000}}},
    {"GD004", {{"Name", "红木药柜"}, {"TypeCode", "01"}, {"DepMode", "不计提折旧"}, {"OrgValue", 8000}}},
    {"GD005", {{"Name", "针式打印机"}, {"TypeCode", "02"}, {"OrgValue", 2160}, {"LifeSpan", 36}}},
};

// What the accountant completes by hand: the bank pays the rest.
void completeVoucher(const QString& number) {
    Voucher voucher;
    voucher.open(number);
    enterCells(voucher, voucher.appendLine(), {{"ZY", "购入固定资产"}, {"KMBM", "1002"}});
    // Balancing comes after the line has its account and before the audit, so that the new line
    // can take what the generated ones leave open.
    voucher.balance();
    audit(voucher);
}

void addAssets() {
    const Typed common = {{"Unit", "台"},
                          {"UseDept", "总店"},
                          {"FaSubCode", "1501"},
                          {"FaSubName", "固定资产"},
                          {"AccDepSubCode", "1502"},
                          {"AccDepSubName", "累计折旧"},
                          {"DepExpSubCode", "5501"},
                          {"DepExpSubName", "营业费用"}};
    for (const auto& [code, fields] : assets) {
        AssetCard card(AssetCard::Add);
        card.open(code);
        // The asset's own fields come after the common ones, so where both give a field the
        // asset's value is entered last: the Unit of GD003 ends as 辆, not 台.
        for (const auto& [field, value] : common + fields)
            card.enter(field, value);
        // makeVoucher answers the number of the voucher, which completeVoucher opens again,
        // completes and audits.
        completeVoucher(card.makeVoucher());
    }
}

// The steps build on each other: generate makes the rows that stored reads, the work of GD003,
// which is depreciated by use, is entered and saved before the audit, and the voucher is made
// last.
void depreciate(const QDate& day) {
    const Depreciation month(day);
    month.generate();
    Dataset rows = month.stored();
    Depreciation::enterWork(rows.find({{"FaCode", "GD003"}}), 1260);
    month.saveWork(rows);
    month.audit();
    Voucher voucher;
    voucher.open(month.makeVoucher());
    audit(voucher);
}

void scrapPrinter() {
    AssetCard card(AssetCard::Reduce);
    card.open("GD005");
    card.enter("CutMode", "报废");
    card.save();
}

void tell(Story& story) {
    // Day 0 of this month is the last day of the month before. If today is 15 May, monthEnd is 30
    // April and the assets are entered on 31 March, so that April is a whole month to depreciate.
    const QDate today = story.today(), monthEnd = today.addDays(-today.day());
    story.atFirst([today] { addRows(categories, today); });
    story.on(monthEnd.addDays(-monthEnd.day()), "16:00", accountant, addAssets);
    story.on(monthEnd, "22:30", accountant, [monthEnd] { depreciate(monthEnd); });
    story.on(today, "09:00", accountant, scrapPrinter);
}

// Constructing this object at program start is what makes the chapter known to Chapter::all(),
// from which makeDemonstration takes it.
const Chapter chapter("assets", tell);

} // namespace
