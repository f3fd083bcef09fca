/*
 * Builds the HTML templates that documents, reports and forms are printed with; their {{…}} names
 * are filled in later. documentTemplate() first asks the makers that bringTemplate() has stored,
 * which therefore must be brought before. Else tablesOf() finds the tables, pageOf() what is
 * special about the document, and templateOf() joins title, header cells, lines or form,
 * signatures and footer. reportTemplate() goes the same way with the columns of the report's own
 * data, or through registerTemplate() when the report answers searchedFor. sampleReport() fills
 * the tables of a document with examples.
 */
#include "core/print/layouts.h"

#include "core/data/catalogue.h"
#include "core/print/linestable.h"

namespace {

// A side that doesn't exist is null. templateOf() needs at least one of the two, since without
// lines it makes a form of the header.
struct Tables {
    const TableInfo* header = nullptr;
    const TableInfo* lines = nullptr;
};

Tables tablesOf(const QString& code) {
    const Catalogue& catalogue = Catalogue::instance();
    static const std::tuple<const char*, const char*, const char*> named[] = {
        {"YPTM", "", "YP_TMDY"},
        {"YPJQ", "", "YP_JQDY"},
        {"HYK", "BM_WLDW", "HY_CARD"},
        {"SYQYSPB", "GSP_FirstEnterprise", ""},
        {"HGGHFSPB", "GSP_FirstEnterprise", ""},
        {"SYPZSPB", "GSP_FirstMedicine", ""},
        {"GHFZZSPB", "GSP_Customer", ""},
        {"TSTZD", "GSP_TSTZD", ""},
        {"JTTZD", "GSP_JTTZD", ""},
        {"YPYSD", "GSP_YSD", ""},
        {"YPYHJH", "GSP_YHJH_ZB", "GSP_YHJH_MX"},
        {"YPJCJH", "GSP_JCJH_ZB", "GSP_JCJH_MX"},
    };
    for (const auto& [name, header, lines] : named)
        if (code == QLatin1String(name))
            return {catalogue.table(header), catalogue.table(lines)};
    // Both "XSD" and "XSD_2" lead to XSD_ZB and XSD_MX, whereas the codes above are compared as a
    // whole.
    const QString kind = code.section('_', 0, 0); // the counter's documents lie in the same tables
    return {catalogue.table(kind + "_ZB"), catalogue.table(kind + "_MX")};
}

// What differs from document to document; everything else follows from the columns.
struct Page {
    const char* code = "";
    bool subtotals = false;
    // The amount in words: a row at the end of the lines, or a paragraph after a form.
    bool inWords = false;
    const char* signature = ""; // by hand, of the other side or of who answers for it
    // Further ones above the lines; "name=caption" for those that the window answers, "name?" for those that
    // are left out when empty.
    const char* fields = "";
    const char* columns = ""; // of lines that aren't drugs; "name:millimetres" where many need the room
    int pictures = 0;         // "Picture1" and so on, each on a page of its own
};

constexpr char settledColumns[] = "XH DJID DJRQ ZY YJS WJS XJS";
constexpr char accountColumns[] = "XH KMQC JE BZ";

// The values follow the order of Page's members, and a row may end early; the rest keeps its
// defaults. Columns named here must exist in the lines table, because columnsOf() uses them
// without asking.
const Page pages[] = {
    {"DHD", true, true, "供货方确认", "JHRQ DHDD HTH SQL_ZB.YJS=预付"},
    {"SHD", false, true, "送货人签字", "YSDW YSGJ FHDD QYSJ DHSJ SHTX_JL SQL_ZB.YSGJ_JL=运输工具检查 DHYP_JL",
     "XH YPMC YPGG SCCJ SCPH YXQZ JLDW SL JE QYWD DHWD"},
    {"YSD", false, false, "", "",
     "XH:7 YPMC:22 YPGG:15 JXMC:10 SCCJ:20 PZWH:17 SCPH:18 SCRQ:16 YXQZ:16 DHRQ:16 SL:11 HGSL:11 YSJL:9 "
     "YSR2:11"},
    {"RKD", true, true, "送货人签字", ""},
    {"THD", true, true, "供货方签字", ""},
    {"XDD", true, true, "客户确认", "SQL_ZB.YJS=预收"},
    {"XSD", true, true, "客户签收", "WJS?"},
    {"XTD", true, true, "客户签字", "WJS?"},
    {"DBD", true, true, "收货人签字", ""},
    {"BSD", false, true, "质量负责人签字", ""},
    {"BYD", false, true, "负责人签字", ""},
    {"ORD", false, true, "对方签字", "LX=入库类型"},
    {"OCD", false, true, "对方签字", "LX=出库类型"},
    {"PDD", false, false, "负责人签字", "", "NB HWBH YPMC YPGG SCCJ SCPH YXQZ JLDW ZMSL SPSL SL DJ JE"},
    {"TZD", false, true, "负责人签字", "", "XH YPMC YPGG SCCJ SCPH YXQZ JLDW JE"},
    {"TJD", false, false, "", "TJLX=调价类型"},
    {"CXD", false, false, "", "SSSJ1 SSSJ2 TS"},
    {"CLD", false, false, "", "YPMC YPGG SCPH SL"},
    {"ASS", false, false, "", "YPMC YPGG SCPH SL"},
    {"CFD", false, false, "取药人签字",
     "XM XB NL DH? DZ? CFLY? CFYS TPRY SFYS SFRQ? ZDJG ZTMC=审方状态 CFLX? PZ? CB? TZ? SL? YYFW?", "", 5},
    {"SKD", false, true, "付款人签字", "ZY ZJE TJE", settledColumns},
    {"FKD", false, true, "收款人签字", "ZY ZJE TJE", settledColumns},
    {"HXD", false, true, "对方确认", "LX=核销类型 ZJE", "POS DJID DJRQ ZY YJS WJS XJS"},
    {"SRD", false, true, "付款人签字", "ZJE XJS", accountColumns},
    {"ZCD", false, true, "收款人签字", "ZJE XJS", accountColumns},
    {"ZZD", false, true, "负责人签字"},
    {"FSD", false, true, "负责人签字", "", "XH KMQC DTX BZ"},
    {"TXD", false, true, "负责人签字", "KMQC", "XH DJID DJRQ KMQC DTX WTX XTX"},
    {"YPYHJH", false, false, "", "JHSM"},
    {"YPJCJH", false, false, "", "JHSM"},
    {"CZD", false, true, "会员签字", "BM_WLDW.CARD_YE=卡内余额"},
    {"DFD", false, false, "会员签字", "BM_WLDW.SYJF=剩余积分"},
    {"HYK", false, false, "会员签字", "BM MC SJ HYJB=会员级别", "CARD FKRQ YXQZ STATE CZY"},
    {"JBD", false, false, "交班人、接班人签字",
     "SJ JBR GBR SQL_ZB.SL1=销售单数 SQL_ZB.XJ1=收现金 SQL_ZB.SL2=退货单数 SQL_ZB.XJ2=退现金 "
     "SQL_ZB.SL3=充值单数 SQL_ZB.XJ3=充现金 CSJE YYJE QXJE BBYE"},
    {"JZPZ", false, true, "会计主管", "PZZ FJS"},
};

Page pageOf(const QString& code) {
    for (const Page& page : pages)
        if (code.section('_', 0, 0) == QLatin1String(page.code))
            return page;
    // A code without a row of its own is printed with the defaults: no subtotals, no amount in
    // words, no signature by hand.
    return {};
}

// What a document of drugs shows, in this order; with its millimetres where the screen's width wouldn't do.
const char* const drugColumns[] = {"XH",      "YPMC:29", "YPGG",    "JXMC",  "SCCJ:32", "PZWH:21",
                                   "SCPH",    "YXQZ",    "JLDW",    "ZMSL",  "SPSL",    "SL",
                                   "HGSL",    "YSJL",    "DJ",      "JE:15", "BSYY",    "YFYL",
                                   "LSJ_OLD", "LSJ",     "HYJ_OLD", "HYJ",   "PFJ_OLD", "PFJ"};

struct PrintedColumn {
    const Column* column;
    int width; // in millimetres
};

// Keys, codes, flags and pictures mean nothing on paper.
bool isForReaders(const Column& column) {
    static const QStringList internal{"ID", "NB", "UID", "SH", "PZH", "MM", "DJLX"};
    return !internal.contains(column.name) && !column.caption.isEmpty() &&
           !column.caption.contains(u"编码") && !column.caption.startsWith(u"备用") &&
           column.type != FieldType::Blob && column.width != 1;
}

// Three ways, of which the first that applies wins: the names in page.columns, the list for drugs,
// or the readable columns of the table. Only the last one keeps to most.
QList<PrintedColumn> columnsOf(const TableInfo& lines, const Page& page, int most) {
    QList<PrintedColumn> columns;
    // A width of 0 means that none was given, which is what toInt() makes of a name without
    // ":millimetres".
    const auto add = [&](const Column* column, int width = 0) {
        columns.append({column, width > 0 ? width : millimetresOf(*column)});
    };
    for (const QString& named : QString(page.columns).split(' ', Qt::SkipEmptyParts))
        add(lines.column(named.section(':', 0, 0)), named.section(':', 1).toInt());
    if (!columns.isEmpty())
        return columns;
    // reportTemplate() gives its columns no table name, so a report that has YPMC shows its own
    // columns and not this list.
    if (lines.column(u"YPMC") && !lines.name.isEmpty()) {
        // With both of these there, DJ_HS and HJ take the places of DJ and JE, and HJ keeps the 15
        // mm given for JE.
        const bool withTax = lines.column(u"HJ") && lines.column(u"DJ_HS");
        // Columns that begin with LSJ, HYJ or PFJ are printed only for lines that have an LSJ_OLD
        // and no SL; elsewhere they are passed over even if the table has them.
        const bool isPriceList = lines.column(u"LSJ_OLD") && !lines.column(u"SL"),
                   isAcceptance = lines.column(u"HGSL");
        for (const char* field : drugColumns) {
            QString name = QString(field).section(':', 0, 0);
            if (withTax && (name == u"DJ" || name == u"JE"))
                name = name == u"DJ" ? "DJ_HS" : "HJ";
            const bool isListPrice =
                name.startsWith(u"LSJ") || name.startsWith(u"HYJ") || name.startsWith(u"PFJ");
            // Goes by the name after the exchange above: where HGSL is present, DJ_HS and HJ are
            // left out, but a plain DJ or JE stays.
            const bool isAmount = name == u"DJ_HS" || name == u"HJ";
            if (const Column* column = lines.column(name);
                column && (isPriceList || !isListPrice) && !(isAmount && isAcceptance) &&
                !(name == u"SCPH" && (lines.column(u"WFSL") || lines.column(u"WDSL"))) && // nobody orders one
                !(name == u"PZWH" && lines.column(u"BSYY"))) // the reason needs the room
                add(column, QString(field).section(':', 1).toInt());
        }
        return columns;
    }
    for (const Column& column : lines.columns)
        if (isForReaders(column) && columns.size() < most)
            add(&column);
    return columns;
}

// The room that is left isn't for the numbers of the lines.
void spread(QList<PrintedColumn>& columns, int paper) {
    // Shares out what is left in proportion to the widths, rounded down so that it never
    // overshoots the paper: with 196 mm, a number of 10 and texts of 30 and 60, the spare 96 makes
    // the texts 62 and 124. Columns that already fill the paper stay as they are. The division is
    // reached only for a column that counted towards growing, so widths above zero keep it from a
    // zero.
    int spare = paper, growing = 0;
    for (const PrintedColumn& printed : std::as_const(columns)) {
        spare -= printed.width;
        growing += printed.column->type == FieldType::Int ? 0 : printed.width;
    }
    for (PrintedColumn& printed : columns)
        if (spare > 0 && printed.column->type != FieldType::Int)
            printed.width += spare * printed.width / growing;
}

// Caption and value go in with one call, so that a % sign with a digit in the caption isn't taken
// for a place to fill.
QString captioned(const QString& caption, const QString& value, int percent) {
    return QStringLiteral("  <td width=\"%1%\">%2：%3</td>\n").arg(percent).arg(caption, value);
}

// A '|' in a caption marks where it may be parted. Here the parts are joined, whereas headerRows()
// shows the last part alone.
QString plain(QString caption) {
    return caption.remove('|');
}

// What stands above the lines or the form, and below them.
const QStringList elsewhere{"RQ",     "BMMC", "CKMC", "DWMC",   "LXMC", "ZDR", "JBRMC",
                            "JSFSMC", "SHR",  "BZ",   "ID_JBD", "JBJS", "SKR"};

QString headerRows(const TableInfo& header, const Page& page, bool hasLines) {
    QStringList fields;
    // Asked before the cell is added: the first of each row gets 42, the others 29, together 100.
    const auto percent = [&] { return fields.size() % 3 ? 29 : 42; };
    const auto add = [&](const QString& name) {
        if (const Column* column = header.column(name))
            fields.append(
                captioned(column->caption.section('|', -1), "{{SQL_ZB." + column->name + "}}", percent()));
    };
    // Puts the cell that add() has just appended between {{#SQL_ZB.WJS}} and {{/SQL_ZB.WJS}}, for
    // instance. The column is checked first, else fields.last() would be some other cell.
    const auto addUnlessEmpty = [&](const QString& name) { // the others close up
        if (const QString section = "SQL_ZB." + name + "}}"; header.column(name)) {
            add(name);
            fields.last() = "  {{#" + section + fields.last().trimmed() + "{{/" + section + "\n";
        }
    };
    if (!hasLines || !header.column(u"YPBM")) // what is made of a drug has no partner
        add("DWMC");
    // Only when DWMC gave no cell does BMMC take the wide first place.
    if (fields.isEmpty())
        add("BMMC");
    add("ID");
    add("RQ");
    // A name with "=" goes in as it is, without asking the header: "LX=入库类型" gives {{LX}}, while a
    // column of the header must be written as SQL_ZB.YJS. The other two forms take the caption
    // from the column and drop out where the header lacks it.
    for (const QString& further : QString(page.fields).split(' ', Qt::SkipEmptyParts)) {
        if (further.contains('='))
            fields.append(
                captioned(further.section('=', 1), "{{" + further.section('=', 0, 0) + "}}", percent()));
        else if (further.endsWith('?'))
            addUnlessEmpty(further.chopped(1));
        else
            add(further);
    }
    // A drug up here is what the document is about; without lines the form below names it.
    static const QStringList below{"JBRMC", "JXMC", "CDMC"}, seldom{"DWMC", "CKMC", "PJHM", "DJMC"};
    // Looked up with the dot and the brace, so that MC isn't found within YPMC, and a field that
    // is already there isn't shown twice.
    for (const Column& column : header.columns)
        if (column.name.endsWith(u"MC") && (hasLines || elsewhere.contains(column.name)) &&
            !below.contains(column.name) && !seldom.contains(column.name) &&
            !fields.join("").contains("." + column.name + "}"))
            add(column.name);
    // These come last, so that one which drops out when printed moves none of the cells above,
    // whose widths were chosen by their place in the row.
    for (const QString& name : seldom)
        if (!fields.join("").contains("." + name + "}"))
            addUnlessEmpty(name);

    QString rows;
    for (qsizetype i = 0; i < fields.size(); i += 3)
        rows += "<tr>\n" + fields.mid(i, 3).join("") + "</tr>\n";
    return rows;
}

// A record without lines: its fields in two columns.
QString form(const TableInfo& record) {
    QStringList cells;
    const auto add = [&](const QString& caption, const QString& name) {
        cells.append(QStringLiteral("  <th width=\"16%\">%1</th><td width=\"34%\">{{%2}}</td>\n")
                         .arg(plain(caption), name));
    };
    // Records that only hold the code of what they are about.
    if (record.column(u"DWBM") && !record.column(u"DWMC") && !record.column(u"ID"))
        for (const auto& [caption, name] : {std::pair("企业名称", "MC"),
                                            {"地址", "DZ"},
                                            {"联系人", "LXR"},
                                            {"电话", "DH"},
                                            {"经营范围", "JYFW"}})
            add(caption, QString("BM_WLDW.") + name);
    if (record.column(u"YPBM") && !record.column(u"YPMC"))
        for (const auto& [caption, name] : {std::pair("药品名称", "MC"),
                                            {"规格", "GG"},
                                            {"剂型", "JXMC"},
                                            {"生产厂家", "SCCJ"},
                                            {"批准文号", "PZWH"},
                                            {"单位", "JLDW"}})
            add(caption, QString("BM_YP.") + name);
    // A record with an ID gets header cells, remark and signatures from templateOf(), so what
    // stands there is left out here. One without an ID keeps these fields in the form.
    for (const Column& column : record.columns)
        if (isForReaders(column) && !(record.column(u"ID") && elsewhere.contains(column.name)))
            add(column.caption, "SQL_ZB." + column.name);
    // The loop takes cells in pairs; without this an odd last one would be lost.
    if (cells.size() % 2)
        cells.append("  <th></th><td></td>\n");
    QString html =
        "<table class=\"lines\" width=\"100%\" border=\"1\" cellspacing=\"0\" cellpadding=\"4\">\n";
    for (qsizetype i = 0; i + 1 < cells.size(); i += 2)
        html += "<tr>\n" + cells[i] + cells[i + 1] + "</tr>\n";
    return html + "</table>\n";
}

const QString amountInWords = "金额大写：{{DXJE}}&nbsp;&nbsp;&nbsp;（￥{{XXJE}}）";

QString linesTable(const Tables& tables, const Page& page, int most) {
    const QString amount = tables.lines->column(u"HJ") ? "HJ" : "JE";
    QHash<QString, QString> totals;
    // SL, JE and HJ take the total that the header holds, if it has the field; the columns after
    // them are summed from the lines.
    for (const auto& [field, total] : {std::pair("SL", "ZSL"), {"JE", "ZJE"}, {"HJ", "ZHJ"}})
        if (tables.header && tables.header->column(total))
            totals[field] = QString(" total=\"SQL_ZB.") + total + '"';
    for (const char* side : {"JFJE", "DFJE", "XJS", "DTX", "XTX", "HGSL"})
        totals[side] = QString(" total=\"SUM.") + side + '"';
    if (tables.header && tables.header->column(u"YPBM")) // its total is that of the drug, not of the parts
        totals["JE"] = " total=\"SUM.JE\"";
    if (tables.lines->column(u"POS")) // each of the two lists has the whole amount
        totals.remove("XJS");
    // Must come after the totals, as the JE of a header with YPBM is set anew above and would lose
    // it. The index operator also makes an entry where there was none, so a subtotal can stand
    // without a total.
    if (page.subtotals)
        totals[amount].prepend(" subtotal=\"CurrentXJ\"");

    QString html = "<lines>\n";
    QList<PrintedColumn> columns = columnsOf(*tables.lines, page, most);
    // The 210 mm of A4 less the two side margins of 7 mm in portrait.
    spread(columns, 196);
    for (const PrintedColumn& printed : std::as_const(columns))
        html += "  " + columnTag(*printed.column, printed.width, totals.value(printed.column->name));
    if (page.inWords && amount == u"HJ" && tables.header && tables.header->column(u"ZDZK") &&
        tables.header->column(u"TJE"))
        html += "  "
                "{{#DXJE}}{{#SQL_ZB.TJE}}<row>调减：{{SQL_ZB.TJE}}&nbsp;&nbsp;&nbsp;应结算：{{XXJE}}</row>{{/"
                "SQL_ZB.TJE}}{{/DXJE}}\n";
    if (page.inWords)
        html += "  {{#DXJE}}<row>" + amountInWords + "</row>{{/DXJE}}\n";
    return html + "</lines>\n";
}

QString signatures(const TableInfo& header, const Page& page) {
    QStringList cells;
    for (const char* name : {"ZDR", "SHR", "JBRMC"})
        if (const Column* column = header.column(name))
            cells.append(column->caption + "：{{SQL_ZB." + column->name + "}}");
    if (const QString byHand = page.signature; !byHand.isEmpty())
        cells.append(byHand + "：");
    if (cells.isEmpty())
        return {};
    const int width = 100 / int(cells.size());
    QString row;
    for (const QString& text : cells)
        row += QStringLiteral("  <td width=\"%1%\">%2</td>\n").arg(width).arg(text);
    return "<table class=\"signatures\" width=\"100%\" cellspacing=\"0\" cellpadding=\"2\">\n<tr>\n" + row +
           "</tr>\n</table>\n";
}

// The landscape sizes leave 297 - 18 = 279 mm and 420 - 18 = 402 mm, which registerTemplate()
// reckons with; a change of these margins has to be made there too.
const QString portrait = "size: A4; margin: 12mm 7mm 10mm 7mm", landscape = "size: A4 landscape; margin: 9mm",
              landscapeA3 = "size: A3 landscape; margin: 9mm";
const QString pageEnd =
    "<footer><p align=\"right\">第 {{PAGE}} 页&nbsp;&nbsp;共 {{PAGES}} 页</p></footer>\n</body>\n</html>\n";

// Leaves the body open for pageEnd to close. The classes lines, remark and signatures are those
// that the tables and paragraphs of the other functions carry.
QString pageBegin(const QString& paper) {
    return "<html>\n<head>\n<style>\n@page { " + paper + " }" + R"(
body { font-family: "Noto Sans CJK SC", "Microsoft YaHei", "SimSun"; font-size: 9pt }
.title { font-size: 15pt; font-weight: bold; margin: 0px 0px 3px 0px }
.lines { border-collapse: collapse; border-width: 1px; border-style: solid; border-color: #000000; font-size: 8pt }
td, th { vertical-align: middle }
.remark, .signatures { margin: 5px 0px 0px 0px }
</style>
</head>
<body>
<p class="title" align="center">{{TITLE}}</p>
)";
}

QString templateOf(const Tables& tables, const Page& page, const QString& paper, int mostColumns) {
    QString html = pageBegin(paper);
    // A member's cards have no number of their own, but must say whose they are.
    const bool isDocument = tables.header && (tables.header->column(u"ID") || *page.fields);
    if (isDocument)
        html += "<table width=\"100%\" cellspacing=\"0\" cellpadding=\"2\">\n" +
                headerRows(*tables.header, page, tables.lines) + "</table>\n";
    // Without lines there must be a header, as the form is made of its columns.
    html += tables.lines ? linesTable(tables, page, mostColumns) : form(*tables.header);
    // Remark and signatures stand in this section, so they don't repeat on each page that the
    // lines take.
    html += "{{#LastPage}}\n";
    if (page.inWords && !tables.lines)
        html += "<p class=\"remark\">" + amountInWords + "</p>\n";
    if (tables.header && tables.header->column(u"BZ"))
        html += "{{#SQL_ZB.BZ}}<p class=\"remark\">备注：{{SQL_ZB.BZ}}</p>{{/SQL_ZB.BZ}}\n";
    if (isDocument)
        html += signatures(*tables.header, page);
    html += "{{/LastPage}}\n";
    for (int number = 1; number <= page.pictures; ++number)
        html += QString("<appendix picture=\"Picture%1\">{{TITLE}} {{SQL_ZB.ID}} 图像%1</appendix>\n")
                    .arg(number);
    return html + pageEnd;
}

QString searchLine() {
    return "<p class=\"remark\">{{" + searchedFor + "}}</p>\n";
}

// Days, numbers, codes and batches can't be broken and get the millimetres they need; texts share the rest by
// their length, up to twice what they need.
QString registerTemplate(const Report& report) {
    const Dataset& lines = report.lines;
    const int paperWidth = report.onA3 ? 402 : 279;
    constexpr int narrowest = 8;
    // Printable ASCII without spaces, at most 20 characters; an empty text counts as a code, too.
    static const QRegularExpression code("^[!-~]{0,20}$");
    struct Share {
        Column column;
        int width;
        bool breaks;
    };
    QList<Share> shares;
    int whole = 0, wished = 0;
    for (const Column& column : lines.columns()) {
        if (column.caption.isEmpty())
            continue;
        qsizetype longest = 0;
        bool isCode = true;
        for (int i = 0; i < lines.count(); ++i) {
            const QString text = printedText(lines.at(i).value(column.name), column.name);
            longest = std::max(longest, text.size());
            isCode = isCode && code.match(text).hasMatch();
        }
        // A text column that is empty in each line would pass for codes by the pattern; without a
        // length to go by, it is treated as text.
        const bool breaks = column.isText() && (longest == 0 || !isCode);
        const qsizetype title = (column.caption.section('|', -1).size() + 1) / 2; // it may take two lines
        // In millimetres. A text counts 3 for each character and at most 14 of them, thus 42,
        // unless its title needs more. The others count 1.5 for each and 4 on top, so a date gets
        // at least 19 and the rest at least 11.
        const int width = breaks ? int(std::max(std::min<qsizetype>(longest, 14), title)) * 3
                                 : int(std::max<qsizetype>(longest, column.isDate() ? 10 : 5)) * 3 / 2 + 4;
        (breaks ? wished : whole) += width;
        shares.append({column, width, breaks});
    }
    // With 100 mm of unbreakable columns on A4 and 120 wished for, 179 mm remain, which is less
    // than twice 120; a text that wished 42 gets 42 * 179 / 120 = 62. When the unbreakable ones
    // take more than the paper, rest is negative and the texts get narrowest.
    const int rest = std::min(paperWidth - whole, 2 * wished);
    QString html = pageBegin(report.onA3 ? landscapeA3 : landscape) + searchLine() + "<lines dense>\n";
    for (Share& share : shares) {
        share.column.width = 0; // short texts may be broken, too
        html += "  " +
                columnTag(share.column,
                          share.breaks ? std::max(narrowest, share.width * rest / wished) : share.width,
                          report.sums.contains(share.column.name) ? " total=\"SUM." + share.column.name + '"'
                                                                  : QString());
    }
    return html + "</lines>\n" + pageEnd;
}

QString formRows(const FormGroup& group) {
    // Each place is a caption of 13% and a value of 17%; three of them and the 10% of the title
    // make 100.
    constexpr int places = 3;
    QList<QList<FormCell>> rows;
    int free = 0;
    for (const FormCell& cell : group.cells) {
        // A cell that doesn't fit starts a new row, and the one before it takes up the places
        // left: spans 1, 1, 2 become 1, 2 and then 3. A span has to lie between 1 and 3.
        if (cell.span > free) {
            if (free > 0)
                rows.last().last().span += free;
            rows.emplaceBack();
            free = places;
        }
        rows.last() << cell;
        free -= cell.span;
    }
    if (free > 0)
        rows.last().last().span += free;
    QString html;
    for (const QList<FormCell>& row : rows) {
        html += "<tr>\n";
        if (&row == &rows.constFirst())
            html += QString("  <th width=\"10%\" rowspan=\"%1\">%2</th>\n").arg(rows.size()).arg(group.title);
        // A place is two columns of the table, and the caption takes one: a span of 2 leaves 3 to
        // the value.
        for (const FormCell& cell : row)
            html += QString("  <th width=\"13%\">%1</th><td %2>{{%3}}</td>\n")
                        .arg(cell.caption,
                             cell.span == 1 ? QString("width=\"17%\"")
                                            : QString("colspan=\"%1\"").arg(2 * cell.span - 1),
                             cell.name);
        html += "</tr>\n";
    }
    return html;
}

// Made at the first call, so bringTemplate() can be used even while other files set up their
// globals.
QHash<QString, std::function<QString()>>& broughtTemplates() {
    static QHash<QString, std::function<QString()>> makers;
    return makers;
}

} // namespace

bool hasPageSubtotals(const QString& code) {
    return pageOf(code).subtotals;
}

QString formTemplate(const QList<FormGroup>& groups, FormOf subject) {
    QString form =
        QString("<table class=\"lines\" width=\"100%\" border=\"1\" cellspacing=\"0\" cellpadding=\"%1\">\n")
            .arg(subject == FormOf::Header ? 4 : 2);
    for (const FormGroup& group : groups)
        form += formRows(group);
    form += "</table>\n";
    if (subject == FormOf::EachLine)
        form = searchLine() + "{{#SQL_MX}}\n" + form + "<p></p>\n{{/SQL_MX}}\n";
    return pageBegin(portrait) + form + pageEnd;
}

// A second maker for the same code replaces the first. It runs at each request, and its result
// isn't kept.
void bringTemplate(const QString& code, std::function<QString()> make) {
    broughtTemplates()[code] = std::move(make);
}

QString documentTemplate(const QString& code, Paper paper) {
    // Looked up by the whole code, with what follows the underscore. The paper isn't passed on, so
    // the maker decides on it alone.
    if (const auto make = broughtTemplates().value(code))
        return make();
    const Tables tables = tablesOf(code);
    if (!tables.header && !tables.lines)
        return {};
    // A form with more than 28 fields goes on A4 whatever paper was asked for.
    const bool isLong = !tables.lines && tables.header->columns.size() > 28;
    // Needle printers have holes at both sides of the paper and write 203 mm between them.
    return templateOf(
        tables, pageOf(code),
        paper == Paper::A4 || isLong ? portrait : "size: 241mm 140mm; margin: 6mm 19mm 5mm 19mm", 10);
}

QString reportTemplate(const Report& report) {
    // The function may be unset, and calling an empty std::function would throw.
    if (report.value && report.value(searchedFor, {}))
        return registerTemplate(report);
    // templateOf() works with pointers into these two, so they must live until it returns. Once
    // there are lines, the header isn't shown.
    TableInfo header, lines;
    header.columns = report.header.columns();
    lines.columns = report.lines.columns();
    const bool isList = !lines.columns.isEmpty();
    if (!isList && header.columns.isEmpty())
        return {};
    return templateOf({isList ? nullptr : &header, isList ? &lines : nullptr}, {},
                      isList ? landscape : portrait, 14);
}

Report sampleReport(const QString& code) {
    // Lists of five belong together by position: the third line takes the third entry of each,
    // which makes one drug. The index wraps, so the seventh line takes the second entry, and a
    // list of one gives the same text in each line.
    static const QHash<QString, QStringList> texts{
        {"YPMC",
         {"阿莫西林胶囊", "复方氨酚烷胺片", "京都念慈菴蜜炼川贝枇杷膏", "维生素C片", "苯磺酸氨氯地平片"}},
        {"YPGG", {"0.25g*24粒", "12片", "300ml", "100mg*100片", "5mg*28片"}},
        {"JXMC", {"胶囊剂", "片剂", "煎膏剂", "片剂", "片剂"}},
        {"SCCJ",
         {"华北制药股份有限公司", "吉林省吴太感康药业有限公司", "京都念慈菴总厂有限公司",
          "东北制药集团沈阳第一制药有限公司", "江苏先声药业有限公司"}},
        {"PZWH",
         {"国药准字H20013024", "国药准字H22026193", "ZC20050004", "国药准字H21020713", "国药准字H20113372"}},
        {"YPBM", {"10001", "10002", "10003", "10004", "10005"}},
        {"YPTM", {"6901339924484", "6902401044109", "4891208021159", "6903544050231", "6921361200455"}},
        {"SCPH", {"20260301", "A260118", "P26040512", "2602077", "26030119"}},
        {"JLDW", {"盒", "盒", "瓶", "瓶", "盒"}},
        {"DWMC", {"华东医药有限公司"}},
        {"KHMC", {"王小明"}},
        {"BMMC", {"总店"}},
        {"CKMC", {"合格品库"}},
        {"JSFSMC", {"现金"}},
        {"JBRMC", {"李丽"}},
        {"ZDR", {"张敏"}},
        {"SHR", {"陈刚"}},
        {"BSYY", {"过期失效"}},
    };
    // 10 times 12.5 makes the 125 of JE, so a sample adds up.
    static const QHash<QString, double> numbers{{"SL", 10},   {"XS", 10},    {"DJ", 12.5},  {"DJ_HS", 12.5},
                                                {"YJ", 12.5}, {"LSJ", 15.8}, {"HYJ", 14.8}, {"PFJ", 13},
                                                {"JE", 125},  {"HJ", 125},   {"ZK", 100}};
    // A known name goes before the type of the column. A decimal that isn't listed becomes 0, and
    // columns that no rule covers remain unset. YXQZ lies two years ahead of today.
    const auto fill = [&](const Row& row, const TableInfo& table, int number) {
        for (const Column& column : table.columns) {
            if (column.type == FieldType::Blob)
                continue;
            if (const QStringList known = texts.value(column.name); !known.isEmpty())
                row.set(column.name, known[number % known.size()]);
            else if (column.name == u"XH" || column.name == u"NB")
                row.set(column.name, number + 1);
            else if (column.name == u"ID")
                row.set(column.name, "2606010001010001");
            else if (column.type == FieldType::Decimal)
                row.set(column.name, numbers.value(column.name, 0));
            else if (column.isDate())
                row.set(column.name, QDate::currentDate().addYears(column.name == u"YXQZ" ? 2 : 0));
        }
    };

    Report report;
    report.value = [](const QString& name, const RowView&) {
        if (name == u"TJLX")
            return std::optional<QVariant>("调整药品资料售价");
        if (name == u"ZTMC")
            return std::optional<QVariant>("审方通过");
        if (name == u"HYJB")
            return std::optional<QVariant>("普通会员");
        if (name == u"HWBH")
            return std::optional<QVariant>("A01-02");
        return name == u"LX" ? std::optional<QVariant>("借入药品") : std::nullopt;
    };
    const Tables tables = tablesOf(code);
    constexpr int lines = 9; // enough for a second page
    if (tables.lines) {
        report.lines = Dataset::ofTable(tables.lines->name);
        for (int i = 0; i < lines; ++i)
            fill(report.lines.append(), *tables.lines, i);
        report.lines.setCurrent(report.lines.at(0));
        // Nine lines of 125 give 1125. The header is filled afterwards because it takes this
        // amount.
        if (report.lines.has(report.summed()))
            report.amount = report.lines.sum(report.summed());
    }
    if (tables.header) {
        report.header = Dataset::ofTable(tables.header->name);
        const Row header = report.header.append();
        fill(header, *tables.header, 0);
        // Has to follow fill(), which puts 0 into decimals that it doesn't know and would wipe
        // these totals out.
        for (const char* total : {"ZJE", "ZHJ", "YJS"})
            if (header.has(total))
                header.set(total, report.amount);
        if (header.has("ZSL"))
            header.set("ZSL", 10 * lines);
        report.header.setCurrent(header);
    }
    return report;
}
