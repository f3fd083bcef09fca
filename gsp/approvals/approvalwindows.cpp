/*
 * Describes the approval windows of suppliers, buyers and drugs and that of the quality file, with
 * their printed forms and lists, and registers them. The layout functions name the boxes once:
 * ApprovalForm shows them, and formOf() turns the same rows into a print template, so a changed
 * box changes both. The lists start from approvalList(), to which the callers add a select, search
 * fields and groups. Adding or opening an entry builds a new layout and runs the form on it.
 */
#include "gsp/approvals/approvalwindows.h"

#include "core/print/layouts.h"
#include "core/rules/context.h"
#include "core/ui/dialogs.h"
#include "core/ui/windows.h"
#include "gsp/approvals/approvalform.h"
#include "masterdata/dialogs.h"
#include "masterdata/records/recordwindows.h"

namespace {

// The kind is copied into the function, which is called long after this one has returned. No
// partner becomes "", which the form takes as giving up.
std::function<QString(QWidget*)> choosePartnerOf(const QString& kind) {
    return [kind](QWidget* owner) {
        const auto partner = ChoosePartner(owner, kind);
        return partner ? partner->code : QString();
    };
}

// The first box of the first line is where ApprovalForm::load() puts the cursor, so it should stay
// one that can be entered. Lines hold two places; a box alone on its line spans both.
QList<QList<FieldBox>> masterOfPartner(const QList<QList<FieldBox>>& others) {
    return QList<QList<FieldBox>>{{{.field = "MC", .caption = "企业名称", .name = "DBEdit_MC"},
                                   {.field = "DJRQ", .caption = "建档日期", .readOnly = true}},
                                  {{.field = "DZ", .name = "DBEdit_DZ", .span = 2}},
                                  {{.field = "KHYH"}, {.field = "YHZH"}},
                                  {{.field = "CZ"}, {.field = "EMAIL"}}} +
           others;
}

// Holds the lines that suppliers and buyers share, with the others put before the districts.
// Fields whose meaning differs belong in others: ZD11 is the salesman's name for a supplier but
// the tax number for a buyer.
QList<QList<FieldBox>> detailsOfPartner(const QString& products, const QList<QList<FieldBox>>& others) {
    return QList<QList<FieldBox>>{
               {{.field = "QYLX",
                 .caption = "企业类型",
                 .kind = FieldKind::Combo,
                 .name = "ComboBox_QYLX",
                 .choices = enterpriseTypes()},
                {.field = "ZD1", .caption = "邮编"}},
               {{.field = "ZD2", .caption = "法人代表"}, {.field = "ZD6", .caption = "经营方式"}},
               {{.field = "ZD3", .caption = "质量负责人"}, {.field = "ZD4", .caption = "质量负责人电话"}},
               {{.field = "ZD7", .caption = "依法经营情况"}, {.field = "ZD9", .caption = "质量认证情况"}},
               {{.field = "ZD10", .caption = products, .span = 2}}} +
           others +
           QList<QList<FieldBox>>{
               {{.field = "XQ1BM", .caption = "所属市辖区编码"}, {.field = "XQ1MC", .caption = "名称"}},
               {{.field = "XQ2BM", .caption = "所属县辖区编码"}, {.field = "XQ2MC", .caption = "名称"}}};
}

// Both prints show the same approval under different titles. Their format codes must also be
// listed in registerApprovalWindows() to get a template.
ApprovalLayout supplierLayout() {
    return {
        .kind = supplierApproval,
        .name = "TFormGSP_FirstEnterPrise",
        .caption = "首营企业审批表",
        .codeCaption = "企业编码：",
        .noneFound = "无符合条件的往来单位！",
        .choose = choosePartnerOf("GHS"),
        .chooseFound = PickPartnerFromResults,
        .subject = masterOfPartner({{{.field = "WEBSITE"}, {.field = "NSBH"}}}),
        .details = detailsOfPartner(
            "拟供产品",
            {{{.field = "ZD8", .caption = "年销售额", .span = 2}},
             {{.field = "ZD11", .caption = "业务员姓名"}, {.field = "ZD14", .caption = "业务员电话"}},
             {{.field = "ZD12", .caption = "业务员身份证"}, {.field = "ZD13", .caption = "业务员上岗证"}}}),
        .remark = "ZD15",
        .prints = {{"SYQYSPB", "首营企业审批表", "首营企业审批表打印", "首营企业审批表格式"},
                   {"HGGHFSPB", "合格供货方审批表", "合格供货方审批表打印", "合格供货方审批表格式"}},
        .pictures = {{"BitBtn5", "随货同行单模板", {"[随货同行单模板]图片", "0", "ABCDE"}},
                     {"BitBtn6", "印章印模签模板", {"[印章印模签模板]图片", "1", "ABCDE"}}},
    };
}

// The salesman's name and phone are LXR and DH of the master row here, while for a supplier they
// are ZD11 and ZD14 of the approval itself.
ApprovalLayout buyerLayout() {
    return {
        .kind = buyerApproval,
        .name = "TFormGSP_Customer",
        .caption = "购货方资质审批表",
        .codeCaption = "企业编码：",
        .noneFound = "无符合条件的往来单位！",
        .choose = choosePartnerOf("KH"),
        .chooseFound = PickPartnerFromResults,
        .subject = masterOfPartner(
            {{{.field = "WEBSITE", .span = 2}},
             {{.field = "LXR", .caption = "业务员姓名"}, {.field = "DH", .caption = "业务员电话"}}}),
        .details = detailsOfPartner(
            "拟购产品",
            {{{.field = "ZD8", .caption = "年销售额"}, {.field = "ZD11", .caption = "税号"}},
             {{.field = "ZD12", .caption = "业务员身份证"}, {.field = "ZD13", .caption = "业务员上岗证"}}}),
        .remark = "ZD15",
        .prints = {{"GHFZZSPB", "购货方资质审批表", "打印报表", "设计格式"}},
    };
}

// The four choices are suggestions, since freeText lets other conditions be typed.
FieldBox storageBox() {
    return {.field = "CCTJ",
            .kind = FieldKind::Combo,
            .choices = choicesOf(QStringList{"常温", "阴凉", "冷藏", "冷冻"}),
            .freeText = true};
}

// Lines hold up to four places, so a span of 2 twice, or 2 + 1 + 1, fills one. value(0) gives ""
// when no drug was chosen, the sign for giving up that the form expects.
ApprovalLayout drugLayout() {
    return {
        .kind = drugApproval,
        .name = "TFormGSP_FirstMedicine",
        .caption = "首营品种审批表",
        .codeCaption = "药品编码：",
        .noneFound = "无符合条件的药品！",
        .choose = [](QWidget* owner) { return ChooseDrugs(owner, {.single = true}).value(0); },
        .chooseFound = [](QWidget* owner, const Dataset& found) { return PickDrugFromResults(owner, found); },
        .subject = {{{.field = "TYMC", .span = 2}, {.field = "MC", .span = 2}},
                    {{.field = "JXMC"},
                     {.field = "GG"},
                     {.field = "BZGG", .caption = "装箱规格"},
                     {.field = "CDMC"}},
                    {{.field = "SCCJ", .caption = "生产企业", .span = 2},
                     {.field = "PZWH"},
                     {.field = "PWXQ"}},
                    {{.field = "ZCZH", .span = 2}, storageBox()},
                    {{.field = "YXQX", .caption = "有效期"},
                     {.field = "JJ", .caption = "出厂价"},
                     {.field = "LSJ"}}},
        .details = {{{.field = "ZD1", .caption = "GMP证书号"},
                     {.field = "ZD3", .caption = "品种类别"},
                     {.field = "ZD8", .caption = "质量状况"},
                     {.field = "ZD9", .caption = "质量标准"}},
                    {{.field = "ZD4", .caption = "供货联系人"},
                     {.field = "ZD5", .caption = "电话"},
                     {.field = "ZD6", .caption = "传真"},
                     {.field = "ZD7", .caption = "邮箱"}},
                    {{.field = "ZD2", .caption = "适用症", .kind = FieldKind::Memo, .span = 4}}},
        .remark = "ZD10",
        .prints = {{"SYPZSPB", "首营品种审批表", "打印报表", "设计格式"}},
        .pictures = {{"btCapture", "相关图片", {"首营品种审批表相关图片"}}},
    };
}

// Choosing and finding a drug are taken from the approval of drugs, so both windows search alike.
// The remark may stay empty because an unsigned kind gets no opinions, and without prints there is
// no template either: formOf() isn't registered for this layout.
ApprovalLayout fileLayout() {
    const ApprovalLayout drug = drugLayout();
    return {
        .kind = qualityFile,
        .name = "TFormGSP_ZLDA_Add",
        .caption = "药品质量档案表",
        .codeCaption = drug.codeCaption,
        .noneFound = drug.noneFound,
        .choose = drug.choose,
        .chooseFound = drug.chooseFound,
        .subject = {{{"MC"}, {"TYMC"}, {"GG"}},
                    {{"JXMC"}, {"YXQX", "有效期"}, {"PZWH"}},
                    {{"SCCJ", "生产企业"}, storageBox(), {"GHSMC"}}},
        .details = {{{"PZLB"}, {"ZLBZ"}, {"GMPZH"}},
                    {{"GSPZH"}, {"XKZH"}, {"XKZXQ"}},
                    {{"YYZZH"}, {"SYQYSHBH"}, {"SYQYSHRQ", "审核日期"}},
                    {{"SDKCRY"}, {"SYPZSPBH"}, {"SYPZSPRQ", "审批日期"}},
                    {{"SCQYDH"}, {"SCQYCZ", "传真"}, {"SCQYEMAIL", "E_mail"}},
                    {{"SPJHRY"}, {"JDYYMD"}, {"GFQK"}}},
        .remark = {},
        .prints = {},
    };
}

// --- prints

QList<FormCell> cellsOf(const QList<QList<FieldBox>>& lines, const QString& table, const QString& source) {
    // Only the captions of this row are used. A box without one of its own takes that of its
    // column, so its field must exist in the table.
    const Dataset row = Dataset::ofTable(table);
    QList<FormCell> cells;
    // A box alone on its line gets a span of 3, others at most 2. So the drug's ZD2, which spans 4
    // in the window, gets 3 here, and TYMC and MC get 2 each. The table supplies the captions,
    // while the source is the name that the report knows the row by.
    for (const QList<FieldBox>& line : lines)
        for (const FieldBox& box : line)
            cells.append({box.caption.isEmpty() ? row.column(box.field).caption : box.caption,
                          source + "." + box.field, line.size() == 1 ? 3 : std::min(box.span, 2)});
    return cells;
}

QString formOf(const ApprovalLayout& layout) {
    const ApprovalKind& kind = layout.kind;
    // chopped(1) takes the colon off the window's caption: "药品编码：" becomes "药品编码".
    FormGroup data{"基本信息", {{layout.codeCaption.chopped(1), "SQL_ZB." + kind.key}}};
    data.cells << cellsOf(layout.subject, kind.subjects, kind.subjects)
               << cellsOf(layout.details, kind.table, "SQL_ZB");
    // The papers stay empty for drugs, since certificates are added for partners alone.
    FormGroup papers{"证件及效期", {}}, opinions{"审批意见", {}};
    if (kind.subjects == "BM_WLDW") {
        // The scopes aren't in layout.subject, because the window shows them in a form of their
        // own, so they have to be added by hand.
        data.cells.append({"经营范围", "BM_WLDW.JYFW", 3});
        for (const Certificate& is : certificates)
            papers.cells << FormCell{is.caption, QString("SQL_ZB.ZH%1").arg(is.number), 2}
                         << FormCell{"有效期限", QString("SQL_ZB.XQ%1").arg(is.number)};
    }
    for (int step = 1; step <= kind.steps.size(); ++step) {
        // Step 2 gives SQL_ZB.YJ2, SQL_ZB.QZ2 and SQL_ZB.RQ2, the fields that makeOpinions()
        // shows.
        const auto name = [step](const char* field) { return QString("SQL_ZB.%1%2").arg(field).arg(step); };
        opinions.cells << QList<FormCell>{{kind.steps[step - 1].signer + "意见", name("YJ")},
                                          {"签字人", name("QZ")},
                                          {"签字日期", name("RQ")}};
    }
    // SHZT has no source because it is no column: ApprovalForm::report() answers it with the text
    // of the state label. The remark must be named in the layout, or its cell would refer to no
    // field.
    opinions.cells << QList<FormCell>{{"审核状态", "SHZT"},
                                      {"审核人", "SQL_ZB.SHR"},
                                      {"审核日期", "SQL_ZB.SHRQ"},
                                      {"备注", "SQL_ZB." + layout.remark}};
    return formTemplate({data, papers, opinions}, FormOf::Header);
}

// --- lists

const QString state = "case when A.SHR <> '' then '已审核' else '待审核' end";
// Stands below state because globals of one file are set up in their order. The select must call
// the approval's table A. A null SHR makes the comparison unknown, so such a row falls to the else
// and counts as not approved.
const QString signatures = "A.QZ1, A.QZ2, A.QZ3, A.SHR, " + state + " as SHMC";
// The fields must match the names that signatures selects, SHMC among them.
const QList<GridColumn> signatureColumns = {{.field = "QZ1", .caption = "签字|采购员", .width = 70},
                                            {.field = "QZ2", .caption = "签字|质管员", .width = 70},
                                            {.field = "QZ3", .caption = "签字|负责人", .width = 70},
                                            {.field = "SHR", .caption = "审核人", .visible = false},
                                            {.field = "SHMC", .caption = "审核状态", .width = 80}};

// Answers whom the window was about in the end.
QString runApproval(QWidget* owner, const ApprovalLayout& layout, const QString& code = {}) {
    // The form is still alive when code() reads its approval, so a list learns the code that was
    // open last, even if the user went on to another one.
    ApprovalForm form(owner, layout, code);
    runDialog(form);
    return form.code();
}

// Takes the layout as a function, so that one is built when a window opens and not along with the
// list. The order and the filter fix the aliases for the selects that callers add: S for the
// master row, A for the approval.
QualityListKind approvalList(const QString& name, const QString& caption, const ApprovalKind& approval,
                             ApprovalLayout (*layout)(), const QList<GridColumn>& ofSubject) {
    const QList<GridColumn> columns = approval.isSigned() ? ofSubject + signatureColumns : ofSubject;
    QualityListKind list = {
        .name = name,
        .caption = caption,
        .table = approval.table,
        .columns = {columns.begin(), columns.end()},
        .department = {},
        .order = "S.BM",
        .filters = {{.name = "rb",
                     .caption = "审核状态：",
                     .column = state,
                     .whole = true,
                     .choices = {{"", "全部"}, {"已审核", "已审核"}, {"待审核", "待审核"}},
                     .sideBySide = true}},
        .key = approval.key,
        .searchesAtOnce = true,
        .documentRight = approval.right,
        .add = [layout](QWidget* owner) { return runApproval(owner, layout()); },
        .edit =
            [layout, key = approval.key](QWidget* owner, Dataset& records) {
                // The code is read from the list's row, so the select has to answer a column with
                // the name in approval.key.
                runApproval(owner, layout(), records.current().text(key));
            },
    };
    // An unsigned kind selects no signatures and has no state to filter by, so the filter set
    // above is taken out again.
    if (!approval.isSigned()) {
        list.filters.clear();
        list.searchesAtOnce = false;
    }
    return list;
}

// The inner join leaves out approvals whose partner is missing in BM_WLDW. JP is selected for the
// search in found though no column shows it.
QualityListKind partnerApprovals(const QString& name, const QString& caption, const ApprovalKind& approval,
                                 ApprovalLayout (*layout)(), const QString& partnerKind,
                                 const QString& categories) {
    QualityListKind list = approvalList(name, caption, approval, layout,
                                        {{.field = "DWBM", .caption = "企业编码", .visible = false},
                                         {.field = "DWMC", .caption = "企业名称", .width = 220},
                                         {.field = "DZ", .caption = "通讯地址", .width = 220},
                                         {.field = "DH", .caption = "联系电话", .width = 110},
                                         {.field = "LXR", .width = 80}});
    list.select = "select S.BM as DWBM, S.MC as DWMC, S.JP, S.DZ, S.DH, S.LXR, S.JYFW, " + signatures +
                  " from " + approval.table + " A join BM_WLDW S on S.BM = A.DWBM";
    list.found = {"DWBM", "DWMC", "JP", "DZ", "DH", "LXR"};
    // partnerKind goes into the condition without quotes, so it has to be a number: "1" gives LX =
    // 1. The brackets matter, because without them the or would let in categories of any LX. It is
    // captured by value, as the list keeps the function.
    list.groups = [partnerKind] {
        return groupsOf("BM_DWLB", "S.LB", "LX = " + partnerKind + " and (FL = '*' or QY_FLAG = 'T')");
    };
    list.allGroups = categories;
    return list;
}

QualityListKind listOfDrugs(const QString& name, const QString& caption, const ApprovalKind& approval,
                            ApprovalLayout (*layout)()) {
    QualityListKind list = approvalList(name, caption, approval, layout,
                                        {{.field = "YPBM", .visible = false},
                                         {.field = "YPMC", .width = 170},
                                         {.field = "TYMC", .width = 120},
                                         {.field = "YPGG"},
                                         {.field = "JXMC"},
                                         {.field = "CDMC"},
                                         {.field = "SCCJ", .width = 170},
                                         {.field = "PZWH"},
                                         {.field = "JLDW"}});
    // Serves the signed approvals and the unsigned quality file. The brackets around the choice
    // are needed because + binds tighter than ?:. JP and TM are there for the search and have no
    // column.
    list.select = "select S.BM as YPBM, S.MC as YPMC, S.TYMC, S.JP, S.GG as YPGG, S.JXMC, S.CDMC, S.SCCJ, "
                  "S.PZWH, S.JLDW, S.TM" +
                  (approval.isSigned() ? ", " + signatures : QString()) + " from " + approval.table +
                  " A join BM_YP S on S.BM = A.YPBM";
    list.found = {"YPBM", "YPMC", "TYMC", "YPGG", "JXMC", "SCCJ", "PZWH", "JP", "TM"};
    list.groups = [] { return groupsOf("BM_YPLB", "S.LB", "QY_FLAG = 'T'"); };
    list.allGroups = "药品类别";
    return list;
}

} // namespace

// The list is built at the first call and kept until the program ends, so references to it stay
// good. That call must not come before the globals it uses, such as supplierApproval and
// signatures, are set up.
const QualityListKind& supplierApprovals() {
    static const QualityListKind list = partnerApprovals("TFormGSP_FirstEnterPrise_List", "首营企业审批记录",
                                                         supplierApproval, supplierLayout, "1", "供货商类别");
    return list;
}

const QualityListKind& buyerApprovals() {
    static const QualityListKind list = partnerApprovals("TFormGSP_Customer_List", "购货方资质审批记录",
                                                         buyerApproval, buyerLayout, "2", "经销商类别");
    return list;
}

const QualityListKind& drugApprovals() {
    static const QualityListKind list =
        listOfDrugs("TFormGSP_FirstMedicine_List", "首营品种审批记录", drugApproval, drugLayout);
    return list;
}

// Shares listOfDrugs() with the approvals of drugs, but as its kind is unsigned it shows neither
// signatures nor a filter by state.
const QualityListKind& qualityFiles() {
    static const QualityListKind list =
        listOfDrugs("TFormGSP_ZLDA_List", "药品质量档案表", qualityFile, fileLayout);
    return list;
}

void registerApprovalWindows() {
    // The codes must equal the formats in the layouts' prints; both prints of a supplier start
    // from the same template. The first entry is written as a pair so that the type of the others
    // follows from it. The function pointer is copied into make because the entries are gone after
    // the loop, while the template is made when it is asked for.
    for (const auto& [code, layout] : {std::pair("SYQYSPB", &supplierLayout),
                                       {"HGGHFSPB", &supplierLayout},
                                       {"GHFZZSPB", &buyerLayout},
                                       {"SYPZSPB", &drugLayout}})
        bringTemplate(code, [make = layout] { return formOf(make()); });
    struct Entry {
        int code;
        QString key, caption;
        const QualityListKind& list;
    };
    // An entry lives only during the loop, but its list is a reference to a static object.
    // Capturing by reference therefore binds to that object and not to the entry, and the window
    // can be created at any later time.
    for (const Entry& entry :
         std::initializer_list<Entry>{{9102, "GSP_FirstEnterPrise", "首营企业审批记录", supplierApprovals()},
                                      {9103, "GSP_FirstMedicine", "首营品种审批记录", drugApprovals()},
                                      {9104, "GSP_Customer", "购货方资质审批表", buyerApprovals()},
                                      {9105, "GSP_ZLDA", "药品质量档案表", qualityFiles()}})
        registerWindow(
            {.key = entry.key,
             .caption = entry.caption,
             .menu = "GSP管理(&G)/GSP购销管理",
             .code = entry.code,
             .create = [&list = entry.list](QWidget* parent) { return new QualityList(list, parent); },
             .icon = "view-list-details"});
}
