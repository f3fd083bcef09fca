/*
 * Builds registers as descriptions of queries: a document, its columns as SQL expressions and
 * perhaps a further condition, which listOf turns into a select with matching grid columns. Each
 * column's field name is cut from its expression, so the SQL and the grid agree by that name.
 * Registers that depart from the pattern are changed on the finished list through with, and two
 * that need other joins are written out in full. All are built as the program starts, from the
 * constants above them, so the order of definitions counts.
 */
#include "core/rules/context.h"
#include "gsp/registers/registers.h"
#include "gsp/registers/splittrace.h"
#include "masterdata/lookup/patterns.h"

// Registers that are read from audited documents: Z is the document, M a line of it and Y the line's drug.

namespace {

// Without its time: the tables of lines don't say how RQ is shown.
const QString documentDay = "date(Z.RQ) as RQ";

// Takes a plain text without explicit, so that column lists can mix bare expressions with calls of
// as.
struct Shown {
    Shown(const char* expression) : expression(expression) {}
    QString expression; // "Z.RQ", "M.SCPH as MJPH"
    QString caption;    // empty: the usual one
    CellKind kind = CellKind::Usual;
};

Shown as(const char* expression, const QString& caption, CellKind kind = CellKind::Usual) {
    Shown shown(expression);
    shown.caption = caption;
    shown.kind = kind;
    return shown;
}

// The order of the members counts, because the registers fill them by position. An empty date
// leaves out the five usual columns, and the register then names its day and drug itself.
struct DocumentRegister {
    QString code; // of the window and of its print formats
    QString caption;
    QString document; // "DHD"
    QString date;     // caption of the document's day, which then comes first, with what names the drug
    QList<Shown> columns;
    QString which = {}; // of the lines
};

ListColumn listColumn(const Shown& shown) {
    // Greedy, so it removes all up to the last space or dot: "Z.RQ" gives RQ, "M.SCPH as MJPH"
    // gives MJPH, and a whole "case when … end as YSR" gives YSR. An expression with a space or
    // dot therefore has to end in its field name.
    static const QRegularExpression before("^.*[ .]");
    const QString field = QString(shown.expression).remove(before);
    const bool isLong = field == "YPMC" || field == "SCCJ" || field == "SFZH";
    // Goes by the ending, so SCRQ, DHRQ and FHRQ get the width of a day as well as RQ.
    const bool isDay = field.endsWith("RQ");
    // SL gets this caption only where the register gives none; acceptances, for one, call it 到货数量.
    const QString caption = field == "SL" && shown.caption.isEmpty() ? "数量" : shown.caption;
    return GridColumn{.field = field,
                      .caption = caption,
                      .width = isLong  ? 180
                               : isDay ? 100
                                       : 0,
                      .kind = shown.kind};
}

// The line tells what the drug was then; today's drug only what the line doesn't say.
QString asItWas(const QString& expression) {
    // Anchored at both ends, so only the bare column matches. "Y.PZWH as PZWH" doesn't, and stays
    // the value of today's drug.
    static const QRegularExpression kept("^[MY]\\.(SCCJ|PZWH|JLDW)$");
    const auto match = kept.match(expression);
    // "M.PZWH" and "Y.PZWH" both become coalesce(nullif(M.PZWH, ''), Y.PZWH) as PZWH. nullif turns
    // an empty text into null, without which coalesce would stop at it. The alias keeps the field
    // name that listColumn cuts from the expression.
    return match.hasMatch() ? QString("coalesce(nullif(M.%1, ''), Y.%1) as %1").arg(match.captured(1))
                            : expression;
}

// Marked drugs are in no register.
QualityListKind listOf(const DocumentRegister& is) {
    // The drug's code is selected in every register and has a hidden column at the front;
    // splitSales relies on that place.
    QStringList selected("M.YPBM");
    QList<ListColumn> columns = {hidden("YPBM")};
    const QList<Shown> usual = {as("Z.RQ", is.date), "M.YPMC", "Y.TYMC", "M.YPGG", "M.JXMC"};
    for (const Shown& shown : (is.date.isEmpty() ? QList<Shown>() : usual) + is.columns) {
        // Both lists grow together. The column is made from the expression as written, not from
        // the rewritten one, which ends in the same field name.
        selected << (shown.expression == "Z.RQ" ? documentDay : asItWas(shown.expression));
        columns << listColumn(shown);
    }
    // The two texts go into the select in a single arg call, so a percent sign within a column
    // expression isn't taken for a placeholder. The join with BM_YP drops lines whose drug isn't
    // there. The date range works on Z.RQ itself, though the column shows its day alone.
    return {
        .name = "TFormGSP_" + is.code + "_List",
        .caption = is.caption,
        .table = is.document + "_MX",
        .columns = columns,
        .date = "Z.RQ",
        .dateCaption = "日期范围",
        .department = "Z.BMBM",
        .withSections = true,
        .report = is.code,
        .conditions = "GSP_YP",
        .order = "Z.RQ, Z.ID, M.XH",
        .select = QString("select %1 from %2_ZB Z join %2_MX M on M.ID = Z.ID join BM_YP Y on Y.BM = M.YPBM")
                      .arg(selected.join(", "), is.document),
        // What a promotion takes off stands on a line without a quantity.
        .where = "Z.SH = 'T' and M.SL <> 0 and Y.BJ <> '*'" +
                 (is.which.isEmpty() ? QString() : " and " + is.which),
    };
}

// Conditions on the alias Y, so they fit only queries that join the drug's table under that name.
// The first two look for the word anywhere in YSSX, the others want the whole value. They have to
// stand above the registers that are built with them.
const QString medicines = "Y.YSSX like '%药品%'", healthProducts = "Y.YSSX like '%保健品%'",
              crudeDrugs = "Y.YSSX = '中药材'", herbalPieces = "Y.YSSX = '中药饮片'",
              devices = "Y.YSSX = '医疗器械'";

// The caller chooses the kind of drug by a condition; the columns are the same for all. PZWH is
// asked of Y, but listOf prefers what the line says.
QualityListKind purchases(const QString& code, const QString& caption, const QString& which) {
    return listOf({code,
                   caption,
                   "DHD",
                   "购进日期",
                   {"M.CDMC", "M.SCCJ", "Y.ZCSB", "Y.PZWH", "M.JLDW", "M.SL", "M.DJ", "M.JE",
                    as("Z.DWMC", "供货商"), as("Z.JBRMC", "采购人")},
                   which});
}

// Arrived and accepted quantity are two columns, SL and HGSL. The condition selects the kind of
// goods, as in purchases.
QualityListKind acceptances(const QString& code, const QString& caption, const QString& which) {
    return listOf({code,
                   caption,
                   "YSD",
                   "验收日期",
                   {"M.CDMC", "M.SCCJ", as("Z.DWMC", "供货商"), "Y.PZWH", as("Y.CCTJ", "存储条件"),
                    as("M.SCPH", "产品批号"), "M.SCRQ", "M.YXQZ", "M.JLDW", "M.DHRQ", as("M.SL", "到货数量"),
                    "M.HGSL", as("M.DJ", "购进价格"), "M.YSJL", as("Z.JBRMC", "验收人")},
                   which});
}

// Works on its own copy and returns it, so the registers can be const and still depart from the
// pattern. The change sees the finished list, with select and columns already built.
QualityListKind with(QualityListKind list, const std::function<void(QualityListKind& list)>& change) {
    change(list);
    return list;
}

const QString noPartner = "查询条件中不能有[往来单位]的限制条件！",
              noPartnerInTransfers = "按调拨单汇总时，" + noPartner;

// Also those who have left: their prescriptions remain.
QualityFilter staffFilter(const QString& column, const QString& caption, const QString& post) {
    // The alias C is that of the prescription in prescriptionSales; a query without it can't use
    // this filter.
    QualityFilter filter{.name = "ComboBox_" + column,
                         .caption = caption,
                         .column = "C." + column,
                         .whole = true,
                         .isPerson = true};
    // Without a post the filter gets no list of names. The lambda keeps its own copy of post,
    // since it is called after this function has returned.
    if (!post.isEmpty())
        filter.names = [post](const QString& department) {
            // The department is compared with like, so a pattern for several departments works as
            // well as a single code. containing makes the pattern for the post, with ! as escape
            // sign.
            const Dataset staff = FormDM->MainConnection->select(
                "select MC from BM_YG where GW like ? escape '!' and BMBM like ? order by BMBM, BM",
                {containing(post), department});
            QStringList names;
            for (int i = 0; i < staff.count(); ++i)
                names << staff.at(i).text("MC");
            return names;
        };
    return filter;
}

} // namespace

// The three purchase registers differ in code, caption and condition; a column for all of them
// belongs in purchases.
const QualityListKind drugPurchases = purchases("YPCGJL", "药品采购记录", medicines);
const QualityListKind crudeDrugPurchases = purchases("ZYCCGJL", "中药材采购记录", crudeDrugs);
const QualityListKind herbalPiecePurchases = purchases("ZYYPCGJL", "中药饮片采购记录", herbalPieces);

// Maker, approval and unit are asked of Y here, but asItWas turns them to the line first. ZCSB is
// not among those and comes from today's drug.
const QualityListKind purchaseReturns =
    listOf({"GJYPTCJL",
            "购进药品退出记录",
            "THD",
            "退出日期",
            {"Y.SCCJ", "Y.ZCSB", "Y.PZWH", as("M.SCPH", "产品批号"), "M.YXQZ", "Y.JLDW", "M.SL", "M.DJ",
             "M.JE", as("Z.DWMC", "供货商"), as("Z.JBRMC", "经办人"), as("Z.SHR", "复核人")}});

// The two times are given as moments because their field names don't tell it. Only the caption of
// the date range is changed afterwards: the column keeps 到货日期.
const QualityListKind arrivals =
    with(listOf({"LLYPDHJL",
                 "药品到货记录",
                 "SHD",
                 "到货日期",
                 {"Y.SCCJ", "Y.PZWH", as("Z.DWMC", "供货商"), "Y.JLDW", as("M.SCPH", "产品批号"), "M.YXQZ",
                  as("M.SL", "到货数量"), as("Z.QYSJ", "启运时间", CellKind::Moment), "Z.FHDD",
                  as("Z.DHSJ", "到货时间", CellKind::Moment), "M.QYWD", "M.DHWD", "Z.YSDW", "Z.YSGJ",
                  as("Z.JBRMC", "收货人")}}),
         [](QualityListKind& list) { list.dateCaption = "收货日期"; });

const QualityListKind drugAcceptances = acceptances("GJYPYSJL", "购进药品验收记录", medicines);
const QualityListKind healthProductAcceptances =
    acceptances("GJBJPYSJL", "购进保健品验收记录", healthProducts);
const QualityListKind crudeDrugAcceptances = acceptances("GJZYCYSJL", "购进中药材验收记录", crudeDrugs);
const QualityListKind herbalPieceAcceptances =
    acceptances("GJZYYPYSJL", "购进中药饮片验收记录", herbalPieces);

// Without a date caption the usual columns are left out, because devices have their own words for
// name and model. SCPH is read twice, the second time as MJPH, so that the two columns have
// different fields.
const QualityListKind deviceAcceptances =
    listOf({"GJQXYSJL",
            "购进医疗器械验收记录",
            "YSD",
            {},
            {as("Z.RQ", "验收日期"), as("M.YPMC", "产品名称"), as("M.YPGG", "型号规格"),
             as("Y.SCCJ", "生产企业"), as("Y.PZWH", "生产许可证"), as("Y.ZCZH", "注册证号"), "Y.ZCSB",
             as("Y.CPBZ", "产品标准"), as("Z.DWMC", "供货单位"), as("M.SCPH", "生产批号"), "M.YXQZ",
             as("M.SCPH as MJPH", "灭菌批号"), "Y.JLDW", "M.HGSL", "M.YSJL", as("Z.JBRMC", "验收人")},
            devices});

// What one department took in from another. YSR also names whoever took an acceptance back.
const QualityListKind transferAcceptances =
    with(listOf({"DBYPYSJL",
                 "调拨药品验收记录",
                 "DBD",
                 {},
                 {"case when Z.YS = 'T' then Z.YSRQ end as YSRQ",
                  "M.YPMC",
                  "Y.TYMC",
                  "M.YPGG",
                  "M.JXMC",
                  "M.CDMC",
                  "M.SCCJ",
                  "Y.PZWH",
                  as("Y.CCTJ", "存储条件"),
                  as("M.SCPH", "产品批号"),
                  "M.SCRQ",
                  "M.YXQZ",
                  "Y.JLDW",
                  as("Z.RQ", "到货日期"),
                  as("M.SL", "到货数量"),
                  as("case when Z.YS = 'T' then M.SL end as HGSL", "验收合格数量"),
                  "M.DJ",
                  as("case when Z.YS = 'T' then '合格' end as YSJL", "验收结论"),
                  "Z.DCBMMC",
                  "case when Z.YS = 'T' then Z.YSR end as YSR"}}),
         [](QualityListKind& list) {
             // The receiving department is the one selected by, not Z.BMBM. Transfers not yet
             // accepted are listed, too: with 10 sent, the arrived quantity is 10, while accepted
             // quantity, day, verdict and acceptor stay empty through their case expressions.
             list.department = "Z.DRBMBM";
             list.departmentCaption = "调入部门";
             list.partnerRefusal = noPartnerInTransfers;
         });

const QualityListKind drugSales =
    listOf({"YPXSJL",
            "药品销售记录",
            "XSD",
            "销售日期",
            {"Y.SCCJ", "Y.ZCSB", "Y.PZWH", as("M.SCPH", "产品批号"), "M.YXQZ", "Y.JLDW", "M.SL", "M.DJ",
             "M.JE", as("Z.DWMC", "客户"), as("Z.JBRMC", "经办人")}});

// Read from documents of their own, XTD, and not from the sales with a sign. The partner is
// captioned as the one who returns.
const QualityListKind drugSaleReturns =
    listOf({"XSTHJL",
            "销售退回记录",
            "XTD",
            "退回日期",
            {"Y.SCCJ", "Y.ZCSB", "Y.PZWH", as("M.SCPH", "产品批号"), "M.YXQZ", "Y.JLDW", "M.SL", "M.DJ",
             "M.JE", as("Z.DWMC", "退货单位")}});

const QualityListKind restrictedSales =
    with(listOf({"HMHJLFFZJXSDJB",
                 "含特殊药品复方制剂销售登记表",
                 "XSD",
                 {},
                 {"Z.BMMC", as("Z.RQ", "登记日期"), "M.YPMC", "M.YPGG", "M.JXMC", "M.SCCJ", "M.JLDW",
                  as("M.SCPH", "生产批号"), "M.SL", as("Z.DWMC", "购买人"), "Z.SFZH", "Z.LXDZ", "Z.LXDH",
                  as("Z.JBRMC", "销售员"), as("Z.ZDR", "操作员")},
                 "Y.TSFL = '含麻黄碱类复方制剂'"}),
         [](QualityListKind& list) {
             // The department's name is the first column, and the order starts with its code, so
             // the rows of a department stand together, by day within it.
             list.dateCaption = "登记日期";
             list.withSections = false;
             list.order = "Z.BMBM, Z.RQ, Z.ID, M.XH";
         });

// Also of drugs that the pharmacy doesn't know.
const QualityListKind shortages = {
    .name = "TFormGSP_QHDJJL_List",
    .caption = "缺货登记记录",
    .table = "BHD_MX",
    .columns = {"BMMC", GridColumn{"RQ", "登记日期", 100}, hidden("YPBM"), wide("YPMC"), "YPGG", "JXMC",
                wide("SCCJ"), "JLDW", "SL", wide("BZ")},
    .date = "Z.RQ",
    .dateCaption = "登记日期",
    .department = "Z.BMBM",
    .report = "QHDJJL",
    .order = "Z.BMBM, Z.RQ, Z.ID",
    .select = "select " + documentDay +
              ", Z.BMMC, M.YPBM, M.YPMC, M.YPGG, M.JXMC, M.SCCJ, M.JLDW, M.SL, M.BZ "
              "from BHD_ZB Z join BHD_MX M on M.ID = Z.ID",
    .where = "Z.SH = 'T'",
};

const QualityListKind splitSales =
    with(listOf({"YPCLXSJL",
                 "药品拆零记录",
                 "CLD",
                 {},
                 {"Z.BMMC", as("Z.ID", "拆零单号"), as("Z.RQ", "拆零日期"), "M.YPMC", "M.YPGG", "M.JXMC",
                  "M.SCCJ", "Y.PZWH as PZWH", as("M.SCPH", "产品批号"), as("M.YXQZ", "有效期"), "M.JLDW",
                  as("M.SL", "拆零数量"), as("Z.JBRMC", "拆零人"), as("Z.SHR", "复核人")}}),
         [](QualityListKind& list) {
             // Makes the drug's code visible. It has to be done before the move, after which the
             // first column is another one.
             list.columns.first().visible = true;
             // From code, department, number, day to department, number, day, code: the code then
             // stands right before the drug's name.
             list.columns.move(0, 3);
             // Two more fields for each row that have no column in the grid. The text "select "
             // occurs once in the query, so the replacement hits its beginning alone.
             list.select.replace("select ", "select Z.BMBM, Y.TYMC, ");
             // Only the print format changes; the window keeps the name made from the register's
             // code, and that code goes to the trace below.
             list.report = "YPCLJL";
             list.partnerRefusal = noPartner;
             list.trace = {"药品拆零销售记录", "YPCLXSJL", "双击当前行 => 汇总拆零销售记录", traceSplitSales};
         });

const QualityListKind outboundReviews =
    with(listOf({"YPCKFHJL",
                 "药品出库复核记录",
                 "XSD",
                 {},
                 {as("Z.RQ", "出库日期"), as("M.FHRQ", "复核日期"), "M.YPMC", "Y.TYMC", "M.YPGG", "M.JXMC",
                  "Y.SCCJ", as("M.SCPH", "产品批号"), as("M.YXQZ", "有效期"), "Y.JLDW", "M.SL", "M.DJ",
                  "M.JE", as("M.BZQK", "包装"), as("M.ZLZK", "质量状况"), as("Z.DWMC", "购货单位"),
                  as("Z.JBRMC", "经办人"), as("Z.SHR", "复核人")}}),
         [](QualityListKind& list) {
             // A review is dated on the line, so the range goes by M.FHRQ. The rows are still
             // ordered by the document's day.
             list.date = "M.FHRQ";
             list.dateCaption = "复核日期";
             // The same register read from transfers. The select is copied first, since replace
             // changes the text it works on. XSD_ZB and XSD_MX become DBD_ZB and DBD_MX, and the
             // receiving department is given the name DWMC so that the grid's column still finds
             // its field. Here the department is the sending one, Z.DCBMBM.
             list.other = {"按调拨单汇总",
                           QString(list.select).replace("XSD_", "DBD_").replace("Z.DWMC", "Z.DRBMMC as DWMC"),
                           "Z.DCBMBM", "配送门店", noPartnerInTransfers};
         });

// One row for each sale.
const QualityListKind prescriptionSales = {
    .name = "TFormGSP_CFYXSJL_List",
    .caption = "处方药销售记录",
    .table = "CFD_ZB",
    .columns = {GridColumn{"RQ", "日期", 110}, GridColumn{"CFLY", "处方来源"}, GridColumn{"XM", "患者姓名"},
                "XB", "NL", GridColumn{"DZ", "住址"}, "DH", wide("SFZH"), hidden("CFYS"),
                GridColumn{"NR", "处方内容", 240}, GridColumn{"YJS", "金额"}, hidden("SFYS"), "TPRY",
                GridColumn{"SHR", "核对人"}, "BZ"},
    .date = "Z.RQ",
    .dateCaption = "日期范围",
    .department = "Z.BMBM",
    .withSections = true,
    .report = "CFYXSJL",
    .order = "Z.RQ, C.ID",
    .filters =
        {staffFilter("CFYS", "处方医师：", "处方开据岗"),
         staffFilter("SFYS", "审方药师：", {}),
         staffFilter("TPRY", "调配人员：", "处方调配岗"),
         {.name = "Edit_YPBM",
          .caption = "药品名称：",
          .column = {},
          .lookUp = lookUpDrug,
          .condition =
              [](const QString& drug, const Condition&) {
                  // exists instead of a join keeps one row for each sale, even if the drug stands
                  // on several of its lines. The drug's code is bound as a parameter.
                  return Condition{"exists (select 1 from XSD_MX where ID = Z.ID and YPBM = ?)", {drug}};
              }}},
    .select = "select Z.RQ, C.XM, C.XB, C.NL, C.DZ, C.DH, C.SFZH, C.CFYS, Z.NR, Z.YJS, C.SFYS, C.TPRY, "
              "C.CFLY, C.BZ, Z.SHR "
              "from XSD_ZB Z join CFD_ZB C on C.ID = Z.ID_CFD",
    .where = "Z.SH = 'T'",
    .sums = {"YJS"},
};
