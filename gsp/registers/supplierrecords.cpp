/*
 * Describes two registers kept per supplier: the people who sell for him and the drugs he
 * delivers. Both lists share one supplier filter, and both forms share one supplier box and one
 * rule for copying the supplier's name. The registers meet in the GHRY field of a drug, whose
 * offers are the salespeople on file for the same supplier. Approval of a salesperson runs as a
 * command of the first list and is switched by whether SHR is filled.
 */
#include "core/ui/messages.h"
#include "gsp/registers/registers.h"
#include "gsp/registers/salespeople.h"
#include "masterdata/lookup/search.h"

// Who sells for a supplier and what he may sell, and the drugs that come from there.

static std::optional<CodeName> findSupplier(QWidget* owner, const QString& text) {
    // Without text the user picks from a dialog; with text a search runs first. Finding nothing
    // throws, whereas closing the choice without a pick returns nullopt, so callers can tell a
    // failed search from a cancelled one.
    if (text.isEmpty())
        return ChoosePartner(owner, "GHS");
    const Dataset found = FindPartners(text, {.disabled = true});
    if (found.isEmpty())
        throw Failure("无符合条件的往来单位！");
    const RowView partner = PickPartnerFromResults(owner, found);
    return partner ? std::optional(CodeName{partner.text("BM"), partner.text("MC")}) : std::nullopt;
}

std::optional<CodeName> lookUpDrug(QWidget* owner, const QString& text) {
    const QStringList chosen = text.isEmpty() ? ChooseDrugs(owner, {.single = true}) : QStringList(text);
    if (chosen.isEmpty())
        return std::nullopt;
    // The search mode depends on where the text came from, not on what it looks like: a dialog
    // yields a code and is searched by Code, typed text is searched by Record. Both then pass
    // through the same pick. `first()` is sound because an empty choice has already returned.
    const Dataset found =
        FindDrugs(chosen.first(), {.by = text.isEmpty() ? DrugSearch::Code : DrugSearch::Record});
    if (found.isEmpty())
        throw Failure("无符合条件的药品！");
    const RowView drug = PickDrugFromResults(owner, found);
    return drug ? std::optional(CodeName{drug.text("BM"), drug.text("MC")}) : std::nullopt;
}

// DWBM holds a code, so it is compared as a whole; by parts, 12 would also bring up 123.
static const QualityFilter bySupplier = {
    .name = "Edit_WLDW", .caption = "供应商：", .column = "DWBM", .whole = true, .lookUp = findSupplier};
// The pair reads target, then source: the partner's MC goes into DWMC, the field that
// `supplierBox` shows beside the code.
static const PartnerCopy supplier = {"供货商", "GHS", {{"DWMC", "MC"}}};
static const FieldBox supplierBox = {
    .field = "DWBM", .caption = "供应商", .name = "DBEdit_DW", .span = 2, .nameField = "DWMC"};

// A text that is composed in a dialog of its own.
static FieldPicker composed(const QString& field,
                            std::optional<QString> (*compose)(QWidget* owner, const QString& present)) {
    // The picker is called long after this function has returned, so the lambda must hold `field`
    // and `compose` by copy; references would dangle.
    return {field, [=](QWidget* owner, const RowView& record) { return compose(owner, record.text(field)); }};
}

// The two memos with a button belong to the two pickers through the field name, so a renamed field
// has to change in both places.
static const QualityRecordKind salesperson = {
    .name = "TFormGSP_RYZZ_Add",
    .caption = "供货方人员资质",
    .table = "GSP_RYZZ",
    .boxes = {{supplierBox},
              {"XM", "ZW"},
              {"SFZH", "ZGZH"},
              {"SQR", "SQQY"},
              {"SQQSRQ", "SQJSRQ"},
              {"BAJSRQ", "RYBZ"},
              {memo("SQSPFW")},
              {FieldBox{.field = "TSYPJYQ", .kind = FieldKind::Memo, .span = 2, .button = "btChoice1"}},
              {FieldBox{.field = "YPJYFWKZ", .kind = FieldKind::Memo, .span = 2, .button = "btChoice2"}},
              {"CXHSR", "HSRQ"},
              {across("HSBZ")}},
    .required = {"DWBM", "XM"},
    .partner = supplier,
    .pickers = {composed("TSYPJYQ", ChooseSpecialDrugKinds), composed("YPJYFWKZ", ChooseBusinessScopes)},
};

// The record decides the direction: an empty SHR means approve, a filled one means withdraw. Just
// the withdrawal asks first. The success message comes after the call, so it does not appear if
// that throws.
static void toggleApproval(QWidget* owner, const RowView& person) {
    const bool approves = person.isEmpty("SHR");
    if (!approves && !Confirm(owner, "您确信要取消审核吗?"))
        return;
    approveSalesperson(person, approves);
    MsgBox(owner, approves ? "审核成功！" : "取消审核成功！", "提示：", QMessageBox::Information);
}

const QualityListKind salespeople = {
    .name = "TFormGSP_RYZZ_List",
    .caption = "供货方人员资质",
    .table = "GSP_RYZZ",
    .columns = {hidden("DWBM"), wide("DWMC"), "XM", "ZW", wide("SFZH"), "ZGZH", "SQQY", "SQQSRQ", "SQJSRQ",
                "BAJSRQ", "SQR", "CXHSR", "HSRQ", "HSBZ", "SHR", "SHRQ"},
    .department = {},
    .filters = {bySupplier, {.name = "Edit_XM", .caption = "姓名：", .column = "XM"}},
    .record = &salesperson,
    .commands = {{"btAudit", "dialog-ok-apply",
                  [](const RowView& person) {
                      // This test has to agree with the one in `toggleApproval`, or the button
                      // would announce the opposite of what it does. It also copes with no current
                      // row, for which it offers approval.
                      return person && !person.isEmpty("SHR") ? "取消审核[&Q]" : "审核[&S]";
                  },
                  toggleApproval}},
};

// Asks the same source that fills the offers, with `alike` naming the field in which the stored
// rows must match this drug.
static bool isOnFile(const RowView& drug, const char* alike) {
    return storedIn("GSP_RYZZ", "XM", alike)(drug).contains(drug.text("GHRY"));
}

static const QualityRecordKind suppliedDrug = {
    .name = "TFormGSP_JYPZ_Add",
    .caption = "供货方品种管理",
    .table = "GSP_JYPZ",
    .boxes = {{supplierBox},
              {FieldBox{"GHRY", "供方人员"}},
              {"YPBM", "YPMC"},
              {"TYMC", "YPGG"},
              {"JXMC", "CDMC"},
              {across("SCCJ", "生产厂家")},
              {across("BZ")}},
    .required = {"DWBM", "YPBM", "YPMC"},
    .offers = {{"GHRY", storedIn("GSP_RYZZ", "XM", "DWBM")}},
    .drug = {{"YPMC", "TYMC", "YPGG", "JXMC", "CDMC", "SCCJ"}},
    .partner = supplier,
    .changed =
        [](const Row& drug, const QString& field) {
            // A name that is not on file at all is kept, since it may have been typed freely. If
            // Li is on file for supplier A alone, changing DWBM from A to B empties GHRY; if he is
            // on file for both, he stays.
            if (field == "DWBM" && isOnFile(drug, "") && !isOnFile(drug, "DWBM"))
                drug.set("GHRY", {}); // who sells for other suppliers only
        },
};

// The codes DWBM and YPBM are hidden columns, with the names shown in their place, yet both
// filters work on the codes.
const QualityListKind suppliedDrugs = {
    .name = "TFormGSP_JYPZ_List",
    .caption = "供货方品种管理",
    .table = "GSP_JYPZ",
    .columns = {hidden("DWBM"), wide("DWMC"), "GHRY", hidden("YPBM"), wide("YPMC"), "TYMC", "YPGG", "JXMC",
                "CDMC", wide("SCCJ"), "CZY", "BZ"},
    .department = {},
    .filters =
        {bySupplier,
         {.name = "Edit_YPBM", .caption = "品种：", .column = "YPBM", .whole = true, .lookUp = lookUpDrug}},
    .record = &suppliedDrug,
};
