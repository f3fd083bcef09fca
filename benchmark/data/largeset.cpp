/*
 * Makes the large account set in two stages, mostly with SQL that multiplies rows inside the
 * database. Temporary bench_ tables first plan days, drugs, sale lines, batches and receipts from
 * running numbers and remainders, with no random source. The permanent rows are then inserted by
 * joining these plans with the base data. The plans build on one another, as received stock is
 * worked out from what was sold, so the order in run is fixed. The temporary tables last as long
 * as the connection, and addLastYear reads them too.
 */
#include "benchmark/data/largeset.h"

#include "benchmark/data/indexes.h"
#include "benchmark/data/lastyear.h"
#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/rules/texts.h"
#include "demonstration/base/base.h"

namespace {

// The SQL below repeats some of these as plain figures, such as 50000, 411 and 10, so a change
// here needs the same change there.
constexpr int Drugs = 50'000, Members = 50'000, Lines = 1'000'000;
constexpr int SalesADay = 411, ReceiptDays = 10;
// They add up to 20, so every 20 lines make six sales, and 1,000,000 lines make 300,000.
constexpr int SaleSizes[] = {1, 2, 3, 3, 4, 7}; // lines of six sales in a row

// Rows are counted out and multiplied within the database: sending a million of them would take many times as
// long. Amounts are whole cents until they are stored, so that both databases get the same.
class Generator {
public:
    explicit Generator(Database& database)
        : database_(database), isServer_(database.engine() == Database::Engine::Postgres) {}

    // chooseBatches and makeMembers add up what chooseSales planned, and storeSales joins the
    // members, so a sale whose member isn't stored yet would get no header. addLastYear copies
    // stored documents, and the indexes return after the last insert.
    void run() {
        prepare();
        makeCalendar();
        makeDrugs();
        chooseSales();
        chooseBatches();
        makeMembers();
        storeSales();
        storeStock();
        addLastYear(database_);
        restoreIndexes(database_);
        if (isServer_)
            database_.execute("vacuum analyze");
    }

private:
    void prepare();
    void makeCalendar();
    void makeDrugs();
    void chooseSales();
    void chooseBatches();
    void makeMembers();
    void storeSales();
    void storeStock();

    void addWords(const QString& kind, const QString& words);
    // A moment some seconds after the one in a column.
    QString after(const QString& column, const QString& seconds) const {
        // The result is SQL text, not a time: for d.opening and n * 113 the server gets "d.opening
        // + (n * 113) * interval '1 second'".
        return (isServer_ ? QString("%1 + (%2) * interval '1 second'")
                          : QString("datetime(%1, (%2) || ' seconds')"))
            .arg(column, seconds);
    }

    Database& database_;
    const bool isServer_;
};

// A query that follows has the numbers from 0 on, as i.
QString numbers(int count) {
    // A count of 3 yields 0, 1 and 2; it must be at least 1, since 0 is always there. A caller
    // goes on with a select or, after a comma, with more named queries.
    return QString("with recursive numbers (i) as "
                   "(select 0 union all select i + 1 from numbers where i < %1) ")
        .arg(count - 1);
}

void Generator::prepare() {
    if (isServer_) {
        database_.execute("set synchronous_commit = off");
        database_.execute("set work_mem = '256MB'");
        database_.execute("set maintenance_work_mem = '256MB'");
    } else {
        // A file that is being made needn't survive a power cut; the next connection is careful again.
        database_.execute("pragma journal_mode = off");
        database_.execute("pragma synchronous = off");
        // A negative size counts KiB, so this is about 400 MB.
        database_.execute("pragma cache_size = -400000");
    }
    dropIndexes(database_, {"XSD_ZB", "XSD_MX", "XSD_JS", "JZPZ_ZB", "JZPZ_MX"});
}

// Some days of receipts, then two years of sales, until yesterday.
void Generator::makeCalendar() {
    const int sales = Lines / 20 * int(std::size(SaleSizes));
    // 300,000 sales at 411 a day need 730 days, rounded up, which makes 740 with the receipt days.
    // Day 0 is then 740 days back and day 739 is yesterday.
    const int days = ReceiptDays + (sales + SalesADay - 1) / SalesADay;
    database_.execute("create temp table bench_day (n int primary key, code text, opening timestamp)");
    for (int n = 0; n < days; ++n) {
        const QDate day = FormDM->BusinessDate.addDays(n - days);
        database_.execute("insert into bench_day values (?, ?, ?)",
                          {n, day.toString("yyMMdd"), QDateTime(day, QTime(8, 0))});
    }
}

void Generator::addWords(const QString& kind, const QString& words) {
    // Numbered from 0 within each kind, because the joins choose a word by remainder: 40 for
    // drugs, 20 each for surnames and names. With fewer words the inner joins would drop rows.
    int n = 0;
    for (const QString& word : words.split(' '))
        database_.execute("insert into bench_word values (?, ?, ?, ?)",
                          {kind, n++, word, PinyinInitials(word)});
}

// Variants of the demonstration's drugs.
void Generator::makeDrugs() {
    database_.execute("create temp table bench_word (kind text, n int, word text, initials text)");
    addWords("drug", "复方 盐酸 硫酸 磷酸 醋酸 乳酸 枸橼酸 富马酸 酒石酸 马来酸 小儿 浓缩 速效 长效 双效 "
                     "强力 精制 特制 缓释 肠溶 "
                     "清热 养阴 益气 活血 通络 健脾 润肺 安神 祛风 除湿 明目 利咽 滋阴 温经 化瘀 止痛 消炎 "
                     "退热 固本 舒肝");
    addWords("surname", "王 李 张 刘 陈 杨 黄 赵 吴 周 徐 孙 马 朱 胡 郭 何 高 林 罗");
    addWords("name", "建国 秀英 桂兰 志强 丽华 海燕 文静 国栋 晓明 淑珍 玉梅 永康 雅琴 德明 春梅 家豪 雨欣 "
                     "子涵 思远 明辉");

    // Numbered from 0 without gaps, so that i % count finds exactly one model for each new drug.
    database_.execute("create temp table bench_model as "
                      "select row_number() over (order by BM) - 1 as n, BM from BM_YP "
                      "where CB_FLAG = 'A' and JG_FLAG = 'F' and TSFL = '' and QY_FLAG = 'T'");
    const QString models = database_.value("select cast(count(*) as text) from bench_model").toString();
    // Drug 42 gets its model's LB and then 00042 as its code. Its cost is 200 + 42 * 37 % 4800 =
    // 1754 cents and its price 1754 / 7 * 10 = 2500, since whole division drops the rest. The word
    // moves on after each full turn of the models, so a model has a different word in each of 40
    // turns.
    database_.execute("create temp table bench_drug as " + numbers(Drugs) +
                      "select i as n, y.LB || substr(cast(100000 + i as text), 2) as BM, m.BM as model, "
                      "i / " +
                      models +
                      " % 40 as word, 200 + i * 37 % 4800 as cost, "
                      "(200 + i * 37 % 4800) / 7 * 10 as price "
                      "from numbers join bench_model m on m.n = i % " +
                      models + " join BM_YP y on y.BM = m.BM");
    database_.execute("create unique index bench_drug_n on bench_drug (n)");
    // The barcode is 69 and eleven digits of the drug's number, so no two new drugs share one.
    // Dividing by 100.0 and not by 100 keeps the cents.
    database_.execute(
        "insert into BM_YP (BM, TM, MC, TYMC, JP, GG, JXMC, CDMC, SCCJ, PZWH, JLDW, MJSL, LB, JYFL, YPLX, "
        "YSSX, BYFS, "
        "CCTJ, YXQX, JXQX, RT, JJ, GZJ, CBJJ, PFJ, LSJ, HYJ, GHSBM, GHSMC, HWBH) "
        "select d.BM, '69' || substr(cast(100000000000 + d.n as text), 2), w.word || y.MC, y.MC, w.initials "
        "|| y.JP, "
        "y.GG, y.JXMC, y.CDMC, y.SCCJ, '国药准字H' || cast(30000000 + d.n as text), y.JLDW, y.MJSL, y.LB, "
        "y.JYFL, "
        "y.YPLX, y.YSSX, y.BYFS, y.CCTJ, y.YXQX, y.JXQX, 0, d.cost / 100.0, d.cost / 100.0, d.cost / 100.0, "
        "d.price * 9 / 10 / 100.0, d.price / 100.0, d.price / 100.0, y.GHSBM, y.GHSMC, y.HWBH "
        "from bench_drug d join BM_YP y on y.BM = d.model "
        "join bench_word w on w.kind = 'drug' and w.n = d.word order by d.n");
}

// Which batch every line takes and what each sale comes to. A few drugs sell most; every tenth sale is made
// in the second shop.
void Generator::chooseSales() {
    database_.execute("create temp table bench_place (n int, sale int, line int)");
    int place = 0;
    for (int sale = 0; sale < int(std::size(SaleSizes)); ++sale)
        for (int line = 1; line <= SaleSizes[sale]; ++line)
            database_.execute("insert into bench_place values (?, ?, ?)", {place++, sale, line});

    // Batches 2n and 2n + 1 are those of drug n. Every fifth drug has its second batch in the second shop.
    database_.execute(
        "create temp table bench_line as " + numbers(Lines) +
        ", drawn as (select i, cast(i as bigint) * 48271 % 1000003 as chance from numbers), "
        "chosen as (select i, i / 20 * 6 + p.sale as sale, p.line, "
        "cast(chance * chance / 1000003 * 50000 / 1000003 as int) as drug "
        "from drawn join bench_place p on p.n = i % 20) "
        "select sale, line, 1 + i * 7 % 11 / 5 as quantity, "
        "case when sale % 10 = 9 then (drug - drug % 5) * 2 + 1 when drug % 5 = 0 then drug * 2 "
        "else drug * 2 + i % 2 end as batch from chosen");
    // Sale 1000 falls on day 10 + 1000 / 411 = 12 with 178 sales before it that day, so it is made
    // 178 * 113 seconds after eight, at 13:35:14. Five sellers take turns, and the last four
    // digits count the seller's own sales of the day, here 178 / 5 + 1 = 36. Two in five sales are
    // a member's; as 37 and 50000 have no common factor, every member gets some.
    database_.execute(
        "create temp table bench_sale as "
        "select s.*, d.code || y.ID || '" +
        FormDM->NumberingStation + "' || substr(cast(10001 + s.n % 411 / 5 as text), 2) as ID, " +
        after("d.opening", "s.n % 411 * 113") +
        " as RQ, y.BM as seller, y.MC as sellerName, "
        "case when s.n % 5 < 2 then '301' || substr(cast(100000 + s.n / 5 * 37 % 50000 as text), 2) "
        "else '40001' end as customer, "
        "case when s.n % 20 < 9 then '01' when s.n % 20 < 15 then '07' when s.n % 20 < 18 then '06' else "
        "'04' end "
        "as method "
        "from (select sale as n, sum(l.quantity) as quantity, sum(l.quantity * g.price) as total, "
        "sum(l.quantity * g.cost) as cost from bench_line l join bench_drug g on g.n = l.batch / 2 group by "
        "sale) s "
        "join bench_day d on d.n = 10 + s.n / 411 "
        "join BM_YG y on y.BM = '000' || cast(1 + s.n % 411 % 5 as text)");
    database_.execute("create unique index bench_sale_n on bench_sale (n)");
}

// Where each batch lies, and how much of it came, with which receipt, and is left.
void Generator::chooseBatches() {
    const QDate today = FormDM->BusinessDate;
    // Sixty production dates, 1000 to 941 days back, all before the first receipt 740 days back.
    // With five years to run, none of the batches has expired.
    database_.execute("create temp table bench_age (n int, SCRQ date, YXQZ date)");
    for (int n = 0; n < 60; ++n) {
        const QDate produced = today.addDays(-1000 + n);
        database_.execute("insert into bench_age values (?, ?, ?)", {n, produced, produced.addYears(5)});
    }
    // Batches with i % 10 = 1 lie in 0201. They are the second batches of drugs 0, 5, 10 and so
    // on, the same that chooseSales sells in the second shop, and the two rules must agree. From 5
    // to 60 pieces are left; received adds what was sold, or 0 for an unsold batch. Places go
    // through one department after the other, 100 to a receipt, and with 90,000 and 10,000 batches
    // no receipt mixes departments.
    database_.execute(
        "create temp table bench_batch as "
        "select p.*, p.remaining + coalesce(l.sold, 0) as received, k.MC as CKMC, "
        "p.place / 100 as receipt, p.place % 100 + 1 as line, a.SCRQ, a.YXQZ, "
        "'B' || cast(240000 + p.n * 7 % 9973 as text) as SCPH "
        "from (select i as n, 5 + i * 13 % 56 as remaining, c.BMBM, c.BM as CKBM, "
        "row_number() over (order by c.BMBM, i) - 1 as place "
        "from (" +
        numbers(2 * Drugs) +
        "select i from numbers) x "
        "join BM_CK c on c.BM = case when i % 10 = 1 then '0201' else '0101' end) p "
        "join BM_CK k on k.BM = p.CKBM join bench_age a on a.n = p.n % 60 "
        "left join (select batch, sum(quantity) as sold from bench_line group by batch) l on l.batch = p.n");
    database_.execute("create unique index bench_batch_n on bench_batch (n)");
    // Receipt 237 comes on day 7 with counter 0024 from supplier 1010002. All receipts fall on
    // days 0 to 9, before the first sale. The min only picks a value that the batches of a receipt
    // share.
    database_.execute("create temp table bench_receipt as "
                      "select b.*, d.code || '0006" +
                      FormDM->NumberingStation +
                      "' || substr(cast(10001 + b.n / 10 as text), 2) as ID, "
                      "d.opening as RQ, '101000' || cast(1 + b.n % 4 as text) as supplier "
                      "from (select receipt as n, min(BMBM) as BMBM, min(CKBM) as CKBM, min(CKMC) as CKMC, "
                      "sum(received) as received, sum(received * g.cost) as total "
                      "from bench_batch join bench_drug g on g.n = bench_batch.n / 2 group by receipt) b "
                      "join bench_day d on d.n = b.n % 10");
}

void Generator::makeMembers() {
    // Each sale is cut to whole hundreds of cents before the points are added: 1.60 and 2.70 give
    // 1 + 2 = 3, which agrees with BCJF in the sales' headers. Names recur after 400 members.
    database_.execute(
        "insert into BM_WLDW (BM, MC, JP, DWLX, LB, SJ, DZ, XB, HYJB, SYJG, SYZK, SJ_FLAG, LJXF, LJJF, SYJF, "
        "DJRQ, "
        "ZJXFRQ) " +
        numbers(Members) +
        "select b.customer, f.word || g.word, f.initials || g.initials, 3, '301', "
        "'139' || cast(20000000 + i as text), '江州市和平路' || cast(i + 1 as text) || '号', "
        "case when i % 3 = 0 then '男' else '女' end, "
        "case when b.total < 100000 then '1' when b.total < 500000 then '2' else '3' end, '零售价', 100, "
        "'T', "
        "b.total / 100.0, b.points, b.points, (select date(min(opening)) from bench_day), date(b.latest) "
        "from numbers "
        "join (select customer, sum(total) as total, sum(cast(total as bigint) / 100) as points, max(RQ) as "
        "latest "
        "from bench_sale group by customer) b "
        "on b.customer = '301' || substr(cast(100000 + i as text), 2) "
        "join bench_word f on f.kind = 'surname' and f.n = i % 20 "
        "join bench_word g on g.kind = 'name' and g.n = i / 20 % 20");
    // The codes made above have eight characters, 301 and five digits; the card number puts an 8
    // before them.
    database_.execute(
        "insert into HY_CARD (CARD, KHBM, KHMC, FKRQ, YXQZ, STATE) "
        "select '8' || BM, BM, MC, DJRQ, ?, '在用' from BM_WLDW where length(BM) = 8 and DWLX = 3",
        {FormDM->BusinessDate.addYears(3)});
}

void Generator::storeSales() {
    database_.execute(
        "insert into XSD_MX (ID, XH, YPBM, YPTM, YPMC, YPGG, JXMC, CDMC, SCCJ, PZWH, SCPH, SCRQ, YXQX, JXQX, "
        "YXQZ, "
        "JLDW, MJSL, XS, SL, JS, SS, YJ, YJ_HS, ZK, DJ, DJ_HS, DJ_LSJ, JE, RT, SE, HJ, ZKJE, CBJJ, XSCB, "
        "XSML, CKBM, "
        "CKMC, HWBH, DZ, JF, CB, YPLX, BZQK, ZLZK, FHJL) "
        "select s.ID, l.line, y.BM, y.TM, y.MC, y.GG, y.JXMC, y.CDMC, y.SCCJ, y.PZWH, b.SCPH, b.SCRQ, "
        "y.YXQX, "
        "y.JXQX, b.YXQZ, y.JLDW, y.MJSL, l.quantity, l.quantity, 0, l.quantity, d.price / 100.0, d.price / "
        "100.0, "
        "100, d.price / 100.0, d.price / 100.0, d.price / 100.0, l.quantity * d.price / 100.0, 0, 0, "
        "l.quantity * d.price / 100.0, 0, d.cost / 100.0, l.quantity * d.cost / 100.0, "
        "l.quantity * (d.price - d.cost) / 100.0, b.CKBM, b.CKMC, y.HWBH, 'T', 'T', 'A', y.YPLX, '合格', "
        "'合格', "
        "'合格' "
        "from bench_line l join bench_sale s on s.n = l.sale join bench_batch b on b.n = l.batch "
        "join bench_drug d on d.n = l.batch / 2 join BM_YP y on y.BM = d.BM");
    // The test n % 10 = 9 must be the one by which chooseSales picked the batches, or the header
    // would name another department than the stock.
    database_.execute(
        "insert into XSD_ZB (ID, RQ, LX, DWBM, DWMC, BMBM, BMMC, JBRBM, JBRMC, JSFSBM, JSFSMC, SKQX, ZDZK, "
        "ZSL, ZJS, "
        "ZSS, ZJE, ZSE, ZHJ, ZZK, ZCB, ZML, TJE, YJS, XJS, EJS, WJS, SK, BCJF, FS, ZY, ZDR, SHR, SH) "
        "select s.ID, s.RQ, '零售', w.BM, w.MC, b.BM, b.MC, s.seller, s.sellerName, j.BM, j.MC, 0, 100, "
        "s.quantity, 0, "
        "s.quantity, s.total / 100.0, 0, s.total / 100.0, 0, s.cost / 100.0, (s.total - s.cost) / 100.0, 0, "
        "s.total / 100.0, s.total / 100.0, s.total / 100.0, 0, s.total / 100.0, cast(s.total as bigint) / "
        "100, 1, "
        "'销售出库', s.sellerName, s.sellerName, 'T' "
        "from bench_sale s join BM_WLDW w on w.BM = s.customer join BM_JSFS j on j.BM = s.method "
        "join BM_BM b on b.BM = case when s.n % 10 = 9 then '02' else '01' end");
    database_.execute(
        "insert into XSD_JS (ID, XH, BM, MC, LX, KM1BM, KM2BM, KM3BM, KMBM, KMQC, JSJE, SK) "
        "select s.ID, 1, j.BM, j.MC, j.LX, j.KM1BM, j.KM2BM, j.KM3BM, j.KMBM, j.KMQC, s.total / 100.0, "
        "s.total / 100.0 from bench_sale s join BM_JSFS j on j.BM = s.method");
}

// Every batch came with one receipt; some of it is left.
void Generator::storeStock() {
    // Stock gets only what remains, while RKD_MX below gets what was received: batch 5 has 14
    // left, so with 12 sold it came as 26.
    database_.execute(
        "insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, SCRQ, YXQX, YXQZ, KCSL, KYSL, KCJE, CBJJ, HWBH, "
        "RKRQ, "
        "DWBM, DWMC) "
        "select b.BMBM, b.CKBM, b.CKMC, y.BM, b.SCPH, b.SCRQ, y.YXQX, b.YXQZ, b.remaining, b.remaining, "
        "b.remaining * d.cost / 100.0, d.cost / 100.0, y.HWBH, date(r.RQ), w.BM, w.MC "
        "from bench_batch b join bench_drug d on d.n = b.n / 2 join BM_YP y on y.BM = d.BM "
        "join bench_receipt r on r.n = b.receipt join BM_WLDW w on w.BM = r.supplier");
    database_.execute(
        "insert into RKD_MX (ID, XH, YPBM, YPTM, YPMC, YPGG, JXMC, CDMC, SCCJ, PZWH, SCPH, SCRQ, YXQX, YXQZ, "
        "JLDW, "
        "MJSL, SL, JS, SS, YJ, YJ_HS, ZK, DJ, DJ_HS, JE, RT, SE, HJ, ZKJE, PFJ, LSJ, HYJ, CKBM, CKMC, HWBH, "
        "CB) "
        "select r.ID, b.line, y.BM, y.TM, y.MC, y.GG, y.JXMC, y.CDMC, y.SCCJ, y.PZWH, b.SCPH, b.SCRQ, "
        "y.YXQX, b.YXQZ, "
        "y.JLDW, y.MJSL, b.received, 0, b.received, d.cost / 100.0, d.cost / 100.0, 100, d.cost / 100.0, "
        "d.cost / 100.0, b.received * d.cost / 100.0, 0, 0, b.received * d.cost / 100.0, 0, y.PFJ, y.LSJ, "
        "y.HYJ, "
        "b.CKBM, b.CKMC, y.HWBH, 'A' "
        "from bench_batch b join bench_drug d on d.n = b.n / 2 join BM_YP y on y.BM = d.BM "
        "join bench_receipt r on r.n = b.receipt");
    // These receipts are settled in full, so WJS is 0; RKD_JS holds the same total under the same
    // method, 02.
    database_.execute(
        "insert into RKD_ZB (ID, RQ, DWBM, DWMC, BMBM, BMMC, CKBM, CKMC, JBRBM, JBRMC, JSFSBM, JSFSMC, ZDZK, "
        "ZSL, ZJS, "
        "ZSS, ZJE, ZSE, ZHJ, ZZK, TJE, YJS, XJS, EJS, WJS, ZY, ZDR, SHR, SH) "
        "select r.ID, r.RQ, w.BM, w.MC, b.BM, b.MC, r.CKBM, r.CKMC, y.BM, y.MC, j.BM, j.MC, 100, r.received, "
        "0, "
        "r.received, r.total / 100.0, 0, r.total / 100.0, 0, 0, r.total / 100.0, r.total / 100.0, r.total / "
        "100.0, 0, "
        "'采购入库', y.MC, y.MC, 'T' "
        "from bench_receipt r join BM_WLDW w on w.BM = r.supplier join BM_BM b on b.BM = r.BMBM "
        "join BM_YG y on y.BM = '0006' join BM_JSFS j on j.BM = '02'");
    database_.execute(
        "insert into RKD_JS (ID, XH, BM, MC, LX, KM1BM, KM2BM, KM3BM, KMBM, KMQC, JSJE) "
        "select r.ID, 1, j.BM, j.MC, j.LX, j.KM1BM, j.KM2BM, j.KM3BM, j.KMBM, j.KMQC, r.total / 100.0 "
        "from bench_receipt r join BM_JSFS j on j.BM = '02'");
}

} // namespace

AccountSet makeLargeAccountSet(NewAccountSet wanted) {
    // The base rows come first, because the generator takes its models, sellers, suppliers and
    // ways of paying from them.
    wanted.populate = [] {
        addBaseRows(FormDM->BusinessDate);
        Generator(*FormDM->MainConnection).run();
    };
    return createAccountSet(wanted);
}
