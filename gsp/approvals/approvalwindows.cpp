#include "gsp/approvals/approvalwindows.h"

#include "core/rules/context.h"
#include "core/ui/dialogs.h"
#include "core/ui/windows.h"
#include "gsp/approvals/approvalform.h"
#include "masterdata/dialogs.h"
#include "masterdata/records/recordwindows.h"

namespace {

std::function<QString(QWidget*)> choosePartnerOf(const QString& kind) {
    return [kind](QWidget* owner) {
        const auto partner = ChoosePartner(owner, kind);
        return partner ? partner->code : QString();
    };
}

QList<QList<FieldBox>> masterOfPartner(const QList<QList<FieldBox>>& others) {
    return QList<QList<FieldBox>>{{{.field = "MC", .caption = "企业名称", .name = "DBEdit_MC"},
                                   {.field = "DJRQ", .caption = "建档日期", .readOnly = true}},
                                  {{.field = "DZ", .name = "DBEdit_DZ", .span = 2}},
                                  {{.field = "KHYH"}, {.field = "YHZH"}},
                                  {{.field = "CZ"}, {.field = "EMAIL"}}} +
           others;
}

QList<QList<FieldBox>> detailsOfPartner(const QString& products, const QList<QList<FieldBox>>& others) {
    return QList<QList<FieldBox>>{
               {{.field = "QYLX",
                 .caption = "企业类型",
                 .kind = FieldKind::Combo,
                 .name = "ComboBox_QYLX",
                 .choices = enterpriseTypes},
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

ApprovalLayout drugLayout() {
    QList<FieldBox> prices = {{.field = "YXQX", .caption = "有效期"}, {.field = "LSJ"}};
    if (!FormDM->HideCost())
        prices.insert(1, {.field = "JJ", .caption = "出厂价"});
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
                    {{.field = "ZCZH", .span = 2},
                     {.field = "CCTJ",
                      .kind = FieldKind::Combo,
                      .choices = choicesOf(QStringList{"常温", "阴凉", "冷藏", "冷冻"}),
                      .freeText = true}},
                    prices},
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

// --- lists

const QString state = "case when A.SHR <> '' then '已审核' else '待审核' end";
const QString signatures = "A.QZ1, A.QZ2, A.QZ3, A.SHR, " + state + " as SHMC";
const QList<GridColumn> signatureColumns = {{.field = "QZ1", .caption = "签字|采购员", .width = 70},
                                            {.field = "QZ2", .caption = "签字|质管员", .width = 70},
                                            {.field = "QZ3", .caption = "签字|负责人", .width = 70},
                                            {.field = "SHR", .caption = "审核人", .visible = false},
                                            {.field = "SHMC", .caption = "审核状态", .width = 80}};

// Answers whom the window was about in the end.
QString runApproval(QWidget* owner, const ApprovalLayout& layout, const QString& code = {}) {
    ApprovalForm form(owner, layout, code);
    runDialog(form);
    return form.code();
}

QualityListKind approvalList(const QString& name, const QString& caption, const ApprovalKind& approval,
                             ApprovalLayout (*layout)(), const QList<GridColumn>& ofSubject) {
    const QList<GridColumn> columns = ofSubject + signatureColumns;
    return {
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
                runApproval(owner, layout(), records.current().text(key));
            },
    };
}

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
    list.groups = [partnerKind] {
        return groupsOf("BM_DWLB", "S.LB", "LX = " + partnerKind + " and (FL = '*' or QY_FLAG = 'T')");
    };
    list.allGroups = categories;
    return list;
}

QualityListKind listOfDrugs() {
    QualityListKind list =
        approvalList("TFormGSP_FirstMedicine_List", "首营品种审批记录", drugApproval, drugLayout,
                     {{.field = "YPBM", .visible = false},
                      {.field = "YPMC", .width = 170},
                      {.field = "TYMC", .width = 120},
                      {.field = "YPGG"},
                      {.field = "JXMC"},
                      {.field = "CDMC"},
                      {.field = "SCCJ", .width = 170},
                      {.field = "PZWH"},
                      {.field = "JLDW"}});
    list.select = "select S.BM as YPBM, S.MC as YPMC, S.TYMC, S.JP, S.GG as YPGG, S.JXMC, S.CDMC, S.SCCJ, "
                  "S.PZWH, S.JLDW, " +
                  signatures + " from GSP_FirstMedicine A join BM_YP S on S.BM = A.YPBM";
    list.found = {"YPBM", "YPMC", "TYMC", "YPGG", "JXMC", "SCCJ", "PZWH", "JP"};
    list.groups = [] { return groupsOf("BM_YPLB", "S.LB", "QY_FLAG = 'T'"); };
    list.allGroups = "药品类别";
    return list;
}

} // namespace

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
    static const QualityListKind list = listOfDrugs();
    return list;
}

void registerApprovalWindows() {
    struct Entry {
        int code;
        QString key, caption;
        const QualityListKind& list;
    };
    for (const Entry& entry :
         std::initializer_list<Entry>{{9102, "GSP_FirstEnterPrise", "首营企业审批记录", supplierApprovals()},
                                      {9103, "GSP_FirstMedicine", "首营品种审批记录", drugApprovals()},
                                      {9104, "GSP_Customer", "购货方资质审批表", buyerApprovals()}})
        registerWindow(
            {.key = entry.key,
             .caption = entry.caption,
             .menu = "GSP管理(&G)/GSP购销管理",
             .code = entry.code,
             .create = [&list = entry.list](QWidget* parent) { return new QualityList(list, parent); },
             .icon = "view-list-details"});
}
