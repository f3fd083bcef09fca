// What the services outside know the pharmacy, its suppliers and its drugs by, and a sale to report to them.
#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "exchange/catalogues/drugcatalogue.h"
#include "sales/sale.h"
#include "sales/saleasker.h"

namespace {

const QByteArray numbers = R"(
BM_WLDW	{"BM":"10001","DWBH":"E10001"}
BM_WLDW	{"BM":"1010003","DWBH":"E10003"}
BM_BM	{"BM":"01","DWBH":"K01"}
BM_BM	{"BM":"02","DWBH":"K02"}
)";

// Two in three of the medicines that it lists are mapped.
void listInsuredDrugs() {
    const Dataset drugs = FormDM->MainConnection->select(
        "select BM, MC, JXMC from BM_YP where BM like '01%' order by BM limit 18");
    DrugCatalogue catalogue(insuranceCatalogue);
    for (int i = 0; i < drugs.count(); ++i) {
        const Row row = catalogue.rows.append();
        row.set("YbCode", QString("X%1").arg(10001 + i));
        row.set("YbName", drugs.at(i).text("MC"));
        row.set("YbForm", drugs.at(i).text("JXMC"));
        row.set("YbType", i % 2 ? "乙类" : "甲类");
        if (i % 3 != 2)
            catalogue.map(row, drugs.at(i).text("BM"));
    }
    catalogue.save();
}

// A pack that came in with its code leaves with it, and its buyer has to show his identity card.
void sellSupervisedPack() {
    struct : AgreeingAsker, SaleAsker {
        std::optional<Buyer> identifyBuyer(const QString&, const QString&, const QString&) override {
            return Buyer{"吴志远", "990101198207150014", "13900004001", "江州市和平路26号"};
        }
    } asker;
    Sale sale;
    sale.startNew();
    enterHeader(sale, {{"BMBM", "01"}, {"JBRBM", "0004"}, {"JSFSBM", "01"}});
    sale.enterScan("81990010100000000001", asker);
    enterHeader(sale, {{"SK", sale.head().number("YJS")}});
    audit(sale);
}

void tell(Story& story) {
    story.atFirst([today = story.today()] {
        addRows(numbers, today);
        for (const auto& [name, goods] : {std::pair("阿莫西林胶囊", "SP001"),
                                          {"布洛芬缓释胶囊", "SP004"},
                                          {"对乙酰氨基酚片", "SP005"},
                                          {"板蓝根颗粒", "SP016"}})
            FormDM->MainConnection->execute(
                "update BM_YP set SKBM = ? where BM = (select min(BM) from BM_YP where MC = ?)",
                {goods, name});
        listInsuredDrugs();
        grantToGroup("店长", "QX_CD",
                     {"SK_YPXX", "GSP_Export", "GSP_JgmQuery", "YB_YPXX", "YB_HZB", "YB_MXB", "YB_BQD"});
    });
    story.daysAgo(7, "10:35", "0004", sellSupervisedPack);
}

const Chapter chapter("outside", tell);

} // namespace
