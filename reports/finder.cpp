/*
 * Searches many kinds of documents in one window. A table of kinds describes the fields of each,
 * and the grid, the filters, the query and the rights are derived from it. Choosing a kind in the
 * tree calls showKind(), which sets up an empty grid; a run calls find(), which collects the
 * conditions and leaves the reading to documentsOf(). The request tells which kind is chosen now,
 * while asked() tells which one the last run was for. Listed documents can also be audited or
 * unaudited one after another, after which the search is run again.
 */
#include "reports/finder.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"

#include <QAction>
#include <QApplication>
#include <QPointer>
#include <QScopeGuard>
#include <QTreeView>

namespace {

// Bits that are combined with |, so a further trait has to take the next power of two.
enum Trait {
    AtCost = 1, // only some users see its amounts
    NoBulk = 2, // it opens in a dialog
};

struct Kind {
    // DHD stands for the header table DHD_ZB and the lines DHD_MX.
    QString code;    // of its tables
    QString partner; // his caption; empty: it has none
    QString columns; // behind the state; "FIELD" or "FIELD=caption"
    int traits = 0;
    // The position is the stored value, counted from 0, so the order must not change.
    QStringList types = {}; // the texts of LX

    QString table() const { return code + "_ZB"; }
    QString lines() const { return code + "_MX"; }
};

// Most pieces end with a space so that more names can follow; account does not and has to stand
// last. The list of amounts has two further uses: columnsOf() takes from it the columns that need
// a right, and showKind() the fields to be summed.
const QString totals = "ZSL ZJE ZSE ZHJ ", amounts = totals + "TJE YJS XJS EJS WJS ZZK ",
              stock = "BMMC CKMC ZSL ZJE JBRMC ", drug = "BMMC CKMC YPBM YPMC YPGG JXMC SCCJ=生产厂家(产地) ",
              account = "BMMC ZJE EJS WJS JSFSMC JBRMC PZH";

// The term is the one field in which these kinds differ, FKQZ or SKQZ. It has to be a single name
// or a list parted by spaces.
QString trade(const QString& term) {
    return "BMMC " + amounts + "JSFSMC JBRMC PZH ZDZK " + term + " PJLXMC PJHM";
}

// Puts one heading over three columns: 预付款 gives 预付款|应结算, 预付款|已结算 and 预付款|未结算.
QString advance(const QString& title) {
    return QString("YJS=%1|应结算 EJS=%1|已结算 WJS=%1|未结算 ").arg(title);
}

// The list is built on first use and stays unchanged, so pointers and references into it remain
// valid. Its first entry is also the kind that is taken when none is chosen.
const QList<Kind>& kinds() {
    static const QList<Kind> all = {
        {"DHD", "供货商", "ZZMC BMMC " + totals + advance("预付款") + "JBRMC=采购人 DHDD LXR LXDH HTH=合同号",
         AtCost},
        {"SHD", "供货商",
         "BMMC YSDW YSGJ FHDD QYSJ DHSJ SHTX_JL=收货结论|随货同行 YSGJ_JL=收货结论|运输工具 "
         "DHYP_JL=收货结论|到货药品 " +
             totals + "JBRMC=收货人",
         AtCost},
        {"YSD", "供货商", "BMMC " + totals + "JBRMC=验收人", AtCost},
        {"RKD", "供货商", trade("FKQZ"), AtCost},
        {"THD", "供货商", trade("SKQZ"), AtCost},
        {"XDD", "客户", "ZZMC BMMC ZSL ZJE " + advance("预收款") + "JBRMC"},
        {"XSD", "客户", "BMMC SFZH " + amounts + "ZCB ZML JSFSMC JBRMC QDR PZH ZDZK SKQZ PJLXMC PJHM JQH"},
        {"XTD", "客户", trade("FKQZ") + " JQH"},
        {"BHD", "", "BMMC ZSL ZJE JBRMC ID_XDD=销售订货单号", AtCost | NoBulk},
        {"CLD", "", drug + "SCPH YXQZ JLDW SL JBRMC"},
        {"ASS", "", drug + "JLDW SL JBRMC"},
        {"BSD", "", stock + "PZH", AtCost},
        {"BYD", "", stock + "PZH", AtCost},
        {"DBD", "", "QRMC YSMC DCBMMC DCCKMC DRBMMC DRCKMC ZSL ZJE ZCE=总调拨差额 JBRMC QRR=确认人 PZH",
         AtCost},
        {"PDD", "", stock + "PZH", AtCost},
        {"TZD", "", "BMMC CKMC ZJE JBRMC PZH"},
        {"TJD", "", "BMMC JBRMC"},
        {"CXD", "", "BMMC SSSJ1=起始日期 SSSJ2=终止日期 JBRMC"},
        {"ORD", "往来单位", "LXMC=入库类型 " + stock, 0, {"借入药品", "收到借出药品"}},
        {"OCD", "往来单位", "LXMC=出库类型 " + stock, 0, {"借出药品", "归还借入药品"}},
        {"FKD", "往来单位", "BMMC ZJE=实付金额 TJE EJS WJS JSFSMC BJMC=预付款 JBRMC PZH"},
        {"SKD", "往来单位", "BMMC ZJE=实收金额 TJE EJS WJS JSFSMC BJMC=预收款 JBRMC PZH"},
        {"HXD",
         "往来单位",
         "LXMC=核销类型 BMMC ZJE JBRMC PZH",
         0,
         {"预收冲应收", "预付冲应付", "应收冲应付", "应收冲应收", "应付冲应付"}},
        {"SRD", "往来单位", account},
        {"ZCD", "往来单位", account},
        {"ZZD", "", "ZC_KMQC=付款帐户 ZR_KMQC=收款帐户 JE ZPH=支票号 BMMC JBRMC PZH", NoBulk},
        {"FSD", "", "ZJE JSFSMC BMMC JBRMC PZH"},
        {"TXD", "", "KMQC=摊销帐户 ZJE=金额 BMMC JBRMC PZH"},
        {"CZD", "客户", "BMMC JE=充值金额 ZS=赠送金额 HJ=合计 JSFSMC JBRMC PZH", NoBulk},
        {"DFD", "客户", "BMMC DXJF=兑现积分 JBRMC", NoBulk},
        {"JBD", "",
         "SJ=交班时间 BMMC JBR=交班人 GBR=接班人 SL1=销售出库单|数量 XJ1=销售出库单|收现金 "
         "SL2=销售退货单|数量 XJ2=销售退货单|退现金 "
         "SL3=会员充值单|数量 XJ3=会员充值单|充现金 CSJE=初始现金 YYJE=营业现金 QXJE=现金合计 BBYE=留存现金",
         NoBulk}};
    return all;
}

// Expects the full name of the header table, such as XSD_ZB. Null means that this window does not
// handle the table, and listedKinds() filters by that.
const Kind* kindOf(const QString& table) {
    const auto found = std::ranges::find(kinds(), table, &Kind::table);
    return found == kinds().end() ? nullptr : &*found;
}

// Before anything is chosen in the tree the first kind stands in, so callers get a kind in any
// case.
const Kind& kindOf(const ReportRequest& asked) {
    const Kind* kind = kindOf(asked.value("Table"));
    return kind ? *kind : kinds().first();
}

// Asked for headers as well as for lines, as some kinds name their drug in the header. A table
// that the catalogue does not know has no drugs.
bool hasDrugs(const QString& table) {
    const TableInfo* lines = Catalogue::instance().table(table);
    return lines && lines->column("YPBM");
}

// --- columns

// A field that is shown in words.
struct Wording {
    // The field is the stored one behind the name used in the kinds: SHMC is shown, SH is read. An
    // empty caption means that the kind has to give its own, as in LXMC=入库类型.
    QString caption, field;
    QList<Choice> texts;
};

std::optional<Wording> wordingOf(const Kind& kind, const QString& name) {
    const auto numbered = [](const QStringList& texts) {
        QList<Choice> choices;
        // The size before the append is the value of the text: 收据 becomes 0, 普通发票 1 and 增值税发票 2.
        for (const QString& text : texts)
            choices << Choice{QString::number(choices.size()), text};
        return choices;
    };
    const auto flag = [](const QString& yes, const QString& no) {
        return QList<Choice>{{"T", yes}, {"F", no}, {"", no}};
    };
    const QHash<QString, Wording> all = {
        {"SHMC", {"单据状态", "SH", flag("已审核", "待审核")}},
        {"ZZMC", {"整单终止", "ZZ", flag("是", "否")}},
        {"QRMC", {"收货状态", "QR", flag("已收货", "待收货")}},
        {"YSMC", {"验收状态", "YS", flag("已验收", "待验收")}},
        {"BJMC", {"", "BJ", flag("是", "否")}},
        {"PJLXMC", {"票据类型", "PJLX", numbered({"收据", "普通发票", "增值税发票"})}},
        {"LXMC", {"", "LX", numbered(kind.types)}}};
    return all.contains(name) ? std::optional(all[name]) : std::nullopt;
}

QList<GridColumn> columnsOf(const Kind& kind) {
    // Dropping the first name leaves out ZSL, so that column needs no right even in kinds marked
    // AtCost.
    static const QStringList atCost = amounts.split(' ', Qt::SkipEmptyParts).mid(1),
                             moments = {"SJ", "QYSJ", "DHSJ"};
    const QString partner = kind.partner.isEmpty() ? QString() : "DWMC=" + kind.partner;
    // JBD gets neither date, state nor the ZDR and SHR columns. For a kind without a partner two
    // spaces meet, which the split below ignores.
    const QString named =
        kind.code == "JBD" ? "ID=单据编号 " + kind.columns + " BZ"
                           : "RQ=单据日期 ID=单据编号 SHMC " + partner + " " + kind.columns + " ZDR SHR BZ";
    QList<GridColumn> columns;
    for (const QString& name : named.split(' ', Qt::SkipEmptyParts)) {
        // "HTH=合同号" gives the field HTH with the caption 合同号. A name without "=" gets no caption
        // here.
        GridColumn column{.field = name.section('=', 0, 0), .caption = name.section('=', 1)};
        const QString& field = column.field;
        if (const auto wording = wordingOf(kind, field)) {
            // Appending works because just one side has a text: SHMC takes 单据状态 from the wording,
            // while LXMC keeps the caption given by its kind.
            column.caption += wording->caption;
            column.width = 90;
        }
        if (field == "ID" || field == "PZH")
            column.width = 140;
        // The date of sales and sales returns is shown with its time, that of other kinds as a
        // plain date column.
        if (moments.contains(field) || (field == "RQ" && (kind.code == "XSD" || kind.code == "XTD")))
            column.kind = CellKind::Moment;
        if (kind.traits & AtCost && atCost.contains(field))
            column.right = "SEE_CB";
        columns << column;
    }
    return columns;
}

// --- rows

Condition inOwnDepartments(const Kind& kind, const ReportRequest& asked) {
    // A transfer has a sending and a receiving department and is treated separately below. Other
    // kinds have the one in BMBM.
    if (kind.code != "DBD") {
        Condition own = inDepartments(asked, "Z.BMBM");
        // Left out when the user limits the department, who then sees just the promotions of that
        // choice. The added "or" means that this text has to be bracketed when it is joined to
        // other conditions.
        if (kind.code == "CXD" && !own.sql.isEmpty() && !asked.isLimited("BMBM"))
            own.sql += " or Z.BMBM = '%'"; // a promotion of all shops
        return own;
    }
    Condition where = withAllBelow(asked, "DCBMBM", "Z.DCBMBM");
    where += withAllBelow(asked, "DRBMBM", "Z.DRBMBM");
    // Either end is enough: a transfer from shop A to shop B is found by users of both. Without a
    // restriction the text stays empty, as a lone "or" would break the query. Only the text is
    // used, so ofOwnDepartments() must not depend on bound values.
    const QString sends = ofOwnDepartments("Z.DCBMBM").sql;
    return where += {sends.isEmpty() ? sends : sends + " or " + ofOwnDepartments("Z.DRBMBM").sql, {}};
}

Condition withDrugs(const Kind& kind, const ReportRequest& asked) {
    // The field has no alias, because the same text is used on the header itself and inside the
    // query on the lines.
    Condition drugs = sameAs(asked, "YPBM", "YPBM");
    if (const Condition category = withAllBelow(asked, "LB", "LB"); !category.sql.isEmpty())
        drugs += {"YPBM in (select BM from BM_YP where " + category.sql + ")", category.values};
    if (hasDrugs(kind.table())) { // unpacking and assembly
        // Where the header names the drug, this is added even if no drug was asked for. Kinds with
        // drugs in their lines are not restricted this way.
        if (const Condition visible = visibleDrugs("BJ"); !visible.sql.isEmpty())
            drugs += {"YPBM in (select BM from BM_YP where " + visible.sql + ")", visible.values};
        return drugs;
    }
    // Without a question about drugs the lines need not be read at all, and kinds without drugs
    // have nothing to compare.
    if (!hasDrugs(kind.lines()) || drugs.sql.isEmpty())
        return {};
    // With "exists" SQLite would go through the drug's lines once for every header.
    return {"Z.ID in (select ID from " + kind.lines() + " where " + drugs.sql + ")", drugs.values};
}

Dataset documentsOf(const Kind& kind, const Condition& where) {
    // The raw state is read besides the words of SHMC, because postAll() needs it as a flag.
    QStringList fields = {"Z.SH"};
    for (const GridColumn& column : columnsOf(kind)) {
        const auto wording = wordingOf(kind, column.field);
        QString cases;
        // SHMC thus becomes "case Z.SH when 'T' then '已审核' when 'F' then '待审核'" and so on. Values
        // and texts go into the statement as literals, so the texts in the kinds must not contain
        // an apostrophe.
        for (const Choice& choice : wording ? wording->texts : QList<Choice>())
            cases += QString(" when '%1' then '%2'").arg(choice.value, choice.text);
        fields << (wording ? QString("case Z.%1%2 else '' end as %3").arg(wording->field, cases, column.field)
                   : column.field == "DWMC" ? ofSeenPartner(kind.table()) + " as DWMC"
                                            : "Z." + column.field);
    }
    return FormDM->MainConnection->selectMany("select " + fields.join(", ") + " from " + kind.table() +
                                                  " Z where " + where.sql + " order by Z.RQ, Z.ID",
                                              where.values, kind.table());
}

Dataset find(const ReportRequest& asked) {
    const Kind& kind = kindOf(asked);
    // The parts have to hold together. An empty condition, such as withDrugs() returns when no
    // drug is asked for, adds nothing.
    Condition where = periodCondition("Z.RQ", asked.period);
    where += inOwnDepartments(kind, asked);
    where += withDrugs(kind, asked);
    where += sameAs(asked, "DWBM", "Z.DWBM");
    where += sameAs(asked, "SH", "Z.SH");
    where += asked.conditions;
    return documentsOf(kind, where);
}

// --- the window

Dataset listedKinds(const QString& above) {
    Dataset listed = FormDM->MainConnection->select(
        "select TableName as BM, BillName as MC from GG_TB_ZB where BillName <> '' order by ID");
    // The kinds form a single level, so a question for what lies below one of them gets no rows.
    // Tables without an entry in kinds() are hidden. The flag is captured by value, as the filter
    // is kept by the dataset after this function has ended.
    listed.setFilter(
        [atTop = above.isEmpty()](const RowView& row) { return atTop && kindOf(row.text("BM")); });
    return listed;
}

// Called when the window opens and whenever another kind is chosen, so that filters and columns
// fit the kind before a run.
void showKind(ReportForm& form) {
    const Kind& kind = kindOf(form.request());
    const bool isTransfer = kind.code == "DBD", isOfGoods = hasDrugs(kind.lines());
    // A transfer swaps the one department filter for two, matching the two fields that
    // inOwnDepartments() reads.
    form.showFilter("BMBM", !isTransfer);
    form.showFilter("DCBMBM", isTransfer);
    form.showFilter("DRBMBM", isTransfer);
    form.enableFilter("YPBM", isOfGoods);
    form.enableFilter("LB", isOfGoods);
    form.enableFilter("DWBM", !kind.partner.isEmpty());
    // Disabling a filter does not empty it. An answer left over from the former kind would go on
    // limiting the search, with no way for the user to change it.
    if (!isOfGoods)
        form.ask("YPBM", {});
    if (kind.partner.isEmpty())
        form.ask("DWBM", {});
    // The condition that is never true yields no rows but the right fields, which clears the
    // former kind from the grid. The names to be summed are a common list for the kinds other than
    // JBD, and a kind need not have them all.
    form.showOther(columnsOf(kind), documentsOf(kind, {"1 = 0", {}}),
                   kind.code == "JBD" ? QStringList{"XJ1", "XJ2", "XJ3", "YYJE"}
                                      : (amounts + "ZCB ZML ZS JE HJ SL").split(' '));
}

// As if the user opened each and pressed its button: the document's own window asks, checks and refuses.
void postAll(ReportForm& form, DocumentAction action) {
    const bool audits = action == DocumentAction::Audit;
    if (!Confirm(&form, audits ? "您确信要执行全部审核通过吗?" : "您确信要执行全部取消审核吗?"))
        return;
    // Taken from the last run, since the numbers below come from its rows.
    const Kind& kind = kindOf(form.asked());
    QStringList numbers;
    // Goes from the last row to the first, so later documents are handled before earlier ones.
    // Rows already in the wanted state are skipped: auditing takes those whose SH is not set.
    // Kinds with NoBulk give an empty list. The numbers are copied first, so that the loop below
    // does not depend on the rows.
    for (int i = form.rows().count() - 1; i >= 0 && !(kind.traits & NoBulk); --i)
        if (form.rows().at(i).flag("SH") != audits)
            numbers << form.rows().at(i).text("ID");

    const QPointer<ReportForm> finder = &form; // its tab can be closed meanwhile
    {
        form.setEnabled(false);
        // The messages of success are switched off while the guard is created, and the former
        // setting is kept in it. Leaving the block restores it, also after an exception and even
        // if the finder is gone.
        const auto restore = qScopeGuard([finder, before = std::exchange(FormDM->ShowSuccessMessage, false)] {
            FormDM->ShowSuccessMessage = before;
            if (finder)
                finder->setEnabled(true);
        });
        // The pointer is tested before each document and turns null when the form is destroyed,
        // which ends the loop.
        for (qsizetype i = 0; i < numbers.size() && finder; ++i) {
            OpenDocumentByKind(finder->parentWidget(), kind.table(), numbers[i], action);
            // Lets the windows repaint between documents, while keys and clicks wait until input
            // is handled again.
            QApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
        }
    }
    // The guard may have found the form gone, so it is tested again before it is used.
    if (!finder)
        return;
    // A finder that is a window of its own needs no tab to be opened for it.
    if (const WindowEntry* entry = windowEntry("CX_FindDJ"); entry && !finder->isWindow())
        openWindow(finder, *entry);
    finder->grid()->setFocus(); // nothing had it while all was off
    // Reads the new states. Under a filter for 待审核, documents that have just been audited drop out
    // of the list.
    finder->run();
}

} // namespace

ReportDefinition documentFinder() {
    // The three department filters share the choices of the ordinary one and differ in field and
    // caption.
    const auto department = [](const QString& field, const QString& caption) {
        return choiceFilter(field, caption, departmentFilter().box.choices);
    };
    ReportFilter own = department("BMBM", "部    门：");
    own.all = ownDepartments();
    ReportFilter partner = partnerFilter({});
    partner.pick = [](QWidget* owner) {
        // The caption in kinds() decides who can be picked: 供货商 offers suppliers, 客户 customers,
        // anything else both. Changing a caption there changes this choice as well. The cast
        // requires that the owner is the report form.
        const QString caption = kindOf(static_cast<ReportForm*>(owner)->request()).partner;
        return ChoosePartner(owner, caption == "供货商" ? "GHS" : caption == "客户" ? "KH" : "GHS,KH");
    };
    const ReportFilter state =
        radioFilter("SH", "单据状态", {{"%", "全部"}, {"T", "已审核"}, {"F", "待审核"}});
    return {.name = "TFormCX_FindDJ",
            .caption = "业务单据查找",
            .conditionList = publicConditions,
            .period = "今天",
            .filters = {{state},
                        {drugFilter("药品名称："), partner, drugCategoryFilter()},
                        {own, department("DCBMBM", "调出部门："), department("DRBMBM", "调入部门：")}},
            .tree = ReportTree{.field = "Table",
                               .name = "DBGridEh0",
                               .places = listedKinds,
                               .runs = false,
                               .activated = [](ReportForm& form) { form.run(); },
                               .hint = "双击 － 汇总"},
            .changed =
                [](ReportForm& form, const QString& field) {
                    if (field == "Table")
                        showKind(form);
                },
            .opened =
                [](ReportForm& form) {
                    form.findChild<QTreeView*>()->setRootIsDecorated(false); // kinds have nothing below them
                    // Nothing has been chosen yet, so this sets up the first kind.
                    showKind(form);
                    // Bulk auditing is left to administrators. The two names have to match those
                    // under commands.
                    for (const char* name : {"btAuditALL", "btCancelALL"})
                        form.findChild<QAction*>(name)->setEnabled(FormDM->IsAdministrator());
                },
            .lacksRight =
                [](ReportForm& form, const QString& action) {
                    // Rights belong to a kind of document, so the answer follows what is chosen in
                    // the tree now.
                    return LacksDocumentRight(&form, kindOf(form.request()).table(), action);
                },
            .rows = find,
            .sortable = true,
            .countField = "ID",
            .commands = {{"btAuditALL", "dialog-ok-apply", "全部审核通过",
                          [](ReportForm& form) { postAll(form, DocumentAction::Audit); }},
                         {"btCancelALL", "edit-undo", "全部取消审核",
                          [](ReportForm& form) { postAll(form, DocumentAction::Unaudit); }}},
            .hint = "双击 － 打开单据",
            .activated =
                [](ReportForm& form, const RowView& row) {
                    // The number belongs to a row of the last run, so the table has to come from
                    // there too.
                    OpenDocumentByKind(&form, kindOf(form.asked()).table(), row.text("ID"));
                },
            .title =
                [](const ReportRequest& asked) {
                    // The title is the name of the kind as stored in the database, the same text
                    // that the tree shows.
                    return FormDM->MainConnection
                        ->value("select BillName from GG_TB_ZB where TableName = ?", {kindOf(asked).table()})
                        .toString();
                },
            .landscape = true};
}
