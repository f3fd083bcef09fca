/*
 * Describes three approvals as data and opens each of them in the same ApprovalForm. A layout says
 * how the subject is chosen, which fields appear in which rows, where the remark is kept, and what
 * can be printed or pictured. Suppliers and buyers share their partner fields through two helpers
 * that take in what differs. A layout is built anew for each opening, so it follows the user's
 * rights at that moment. The menu entries open the dialogs without a code.
 */
#include "gsp/approvalwindows.h"

#include "core/rules/context.h"
#include "core/ui/windows.h"
#include "gsp/approvalform.h"
#include "masterdata/dialogs.h"

namespace {

// The returned function holds its own copy of kind, as it is called after this one has returned.
// It gives an empty code when no partner was chosen.
std::function<QString(QWidget*)> choosePartnerOf(const QString& kind) {
    return [kind](QWidget* owner) {
        const auto partner = ChoosePartner(owner, kind);
        return partner ? partner->code : QString();
    };
}

// Each inner list is a row of fields; the rows in others come below the shared ones.
QList<QList<FieldBox>> masterOfPartner(const QList<QList<FieldBox>>& others) {
    return QList<QList<FieldBox>>{
               {{.field = "MC", .caption = "企业名称", .name = "DBEdit_MC"},
                {.field = "DJRQ", .caption = "建档日期", .readOnly = true}},
               {{.field = "DZ", .name = "DBEdit_DZ", .span = 2}},
               {{.field = "KHYH"}, {.field = "YHZH"}},
               {{.field = "CZ"}, {.field = "EMAIL"}}} +
           others;
}

// The rows in others go between the shared details and the district fields, and products is only
// the caption of ZD10. A ZD column can mean different things from one layout to another: ZD11 is
// the salesman's name for suppliers but the tax number for buyers, so the captions have to be
// given here.
QList<QList<FieldBox>> detailsOfPartner(const QString& products, const QList<QList<FieldBox>>& others) {
    return QList<QList<FieldBox>>{{{.field = "QYLX",
                                    .caption = "企业类型",
                                    .kind = FieldKind::Combo,
                                    .name = "ComboBox_QYLX",
                                    .choices = enterpriseTypes},
                                   {.field = "ZD1", .caption = "邮编"}},
                                  {{.field = "ZD2", .caption = "法人代表"},
                                   {.field = "ZD6", .caption = "经营方式"}},
                                  {{.field = "ZD3", .caption = "质量负责人"},
                                   {.field = "ZD4", .caption = "质量负责人电话"}},
                                  {{.field = "ZD7", .caption = "依法经营情况"},
                                   {.field = "ZD8", .caption = "年销售额"}},
                                  {{.field = "ZD9", .caption = "质量认证情况"},
                                   {.field = "ZD10", .caption = products}}} +
           others +
           QList<QList<FieldBox>>{{{.field = "XQ1BM", .caption = "所属市辖区编码"},
                                   {.field = "XQ1MC", .caption = "名称"}},
                                  {{.field = "XQ2BM", .caption = "所属县辖区编码"},
                                   {.field = "XQ2MC", .caption = "名称"}}};
}

// The two template sets use the groups 0 and 1 with the letters A to E, so their places are 0A to
// 0E and 1A to 1E and never overlap. The letters also give the picture dialog its template name.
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
        .details = detailsOfPartner("拟供产品", {{{.field = "ZD11", .caption = "业务员姓名"},
                                                  {.field = "ZD14", .caption = "业务员电话"}},
                                                 {{.field = "ZD12", .caption = "业务员身份证"},
                                                  {.field = "ZD13", .caption = "业务员上岗证"}}}),
        .remark = "ZD15",
        .prints = {{"SYQYSPB", "首营企业审批表", "首营企业审批表打印", "首营企业审批表格式"},
                   {"HGGHFSPB", "合格供货方审批表", "合格供货方审批表打印", "合格供货方审批表格式"}},
        .pictures = {{"BitBtn5", "随货同行单模板", {"[随货同行单模板]图片", "0", "ABCDE"}},
                     {"BitBtn6", "印章印模签模板", {"[印章印模签模板]图片", "1", "ABCDE"}}},
    };
}

// Salesman's name and telephone are the partner's own LXR and DH here, while the supplier's layout
// keeps them in ZD11 and ZD14. That leaves ZD11 free for the tax number.
ApprovalLayout buyerLayout() {
    return {
        .kind = buyerApproval,
        .name = "TFormGSP_Customer",
        .caption = "购货方资质审批表",
        .codeCaption = "企业编码：",
        .noneFound = "无符合条件的往来单位！",
        .choose = choosePartnerOf("KH"),
        .chooseFound = PickPartnerFromResults,
        .subject = masterOfPartner({{{.field = "WEBSITE", .span = 2}},
                                    {{.field = "LXR", .caption = "业务员姓名"},
                                     {.field = "DH", .caption = "业务员电话"}}}),
        .details = detailsOfPartner("拟购产品", {{{.field = "ZD12", .caption = "业务员身份证"},
                                                  {.field = "ZD13", .caption = "业务员上岗证"}},
                                                 {{.field = "ZD11", .caption = "税号", .span = 2}}}),
        .remark = "ZD15",
        .prints = {{"GHFZZSPB", "购货方资质审批表", "打印报表", "设计格式"}},
    };
}

// The remark is in ZD10 here, a column that holds the products in the partner layouts, where the
// remark is in ZD15.
ApprovalLayout drugLayout() {
    QList<FieldBox> prices = {{.field = "YXQX", .caption = "有效期"}, {.field = "LSJ"}};
    // The cost price goes between the other two: the row reads YXQX, JJ, LSJ, or just YXQX, LSJ
    // when costs are hidden from the user.
    if (!FormDM->HideCost())
        prices.insert(1, {.field = "JJ", .caption = "出厂价"});
    // value(0) gives an empty entry when no drug was chosen, where plain indexing would read past
    // the end of the list. The picture set gives only its title, so its places are the default 1
    // to 5.
    return {
        .kind = drugApproval,
        .name = "TFormGSP_FirstMedicine",
        .caption = "首营品种审批表",
        .codeCaption = "药品编码：",
        .noneFound = "无符合条件的药品！",
        .choose = [](QWidget* owner) { return ChooseDrugs(owner, {.single = true}).value(0); },
        .chooseFound = [](QWidget* owner,
                          const Dataset& found) { return PickDrugFromResults(owner, found); },
        .subject = {{{.field = "TYMC", .span = 2}, {.field = "MC", .span = 2}},
                    {{.field = "JXMC"}, {.field = "GG"}, {.field = "BZGG", .caption = "装箱规格"}, {.field = "CDMC"}},
                    {{.field = "SCCJ", .caption = "生产企业", .span = 2}, {.field = "PZWH"}, {.field = "PWXQ"}},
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

} // namespace

// The form is a local object and ends with this call, so runDialog has to last until the dialog is
// closed.
void showSupplierApproval(QWidget* owner, const QString& partner) {
    ApprovalForm form(owner, supplierLayout(), partner);
    runDialog(form);
}

void showDrugApproval(QWidget* owner, const QString& drug) {
    ApprovalForm form(owner, drugLayout(), drug);
    runDialog(form);
}

void showBuyerApproval(QWidget* owner, const QString& partner) {
    ApprovalForm form(owner, buyerLayout(), partner);
    runDialog(form);
}

// The lambdas are needed because run passes only the owner, and a default argument is not part of
// a function's type. Calling without a code makes the user choose the subject.
void registerApprovalWindows() {
    registerWindow({.key = "GSP_FirstEnterPrise", .caption = "首营企业审批记录", .menu = "GSP管理(&G)/GSP购销管理",
                    .run = [](QWidget* owner) { showSupplierApproval(owner); }});
    registerWindow({.key = "GSP_FirstMedicine", .caption = "首营品种审批记录", .menu = "GSP管理(&G)/GSP购销管理",
                    .run = [](QWidget* owner) { showDrugApproval(owner); }});
    registerWindow({.key = "GSP_Customer", .caption = "购货方资质审批表", .menu = "GSP管理(&G)/GSP购销管理",
                    .run = [](QWidget* owner) { showBuyerApproval(owner); }});
}
