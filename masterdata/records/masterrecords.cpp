/*
 * Keeps the rules for drugs, partners, staff, departments and storehouses, each as a class on top
 * of Record. fillNew(), copied() and opened() prepare a record, and changed() derives further
 * fields from the one just set. check() refuses by throwing, where possible with the field at
 * fault, and store() adds the statements that belong to the same transaction. Many checks look
 * only at what is new or differs from the stored value, so that old data doesn't block an
 * unrelated change. Where looks() and twin() both exist, they describe the same likeness and must
 * change together.
 */
#include "masterdata/records/masterrecords.h"

#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/login.h"
#include "core/rules/names.h"
#include "core/rules/rights.h"
#include "core/rules/texts.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/prices.h"
#include "masterdata/lookup/search.h"

namespace {

void clear(const Row& row, std::initializer_list<const char*> fields) {
    for (const char* field : fields)
        row.set(field, QVariant());
}

// Serves the drug's own TM and the further codes in YPTM alike; the failure names TM in both
// cases.
void requireOwnBarCode(const RowView& drug, const QString& barCode) {
    const QString refusal = barCodeRefusal(barCode, drug.text("BM"), drug.text("MC"));
    if (!refusal.isEmpty())
        throw CheckFailure(refusal, "TM");
}

void requirePartner(const RowView& record, const QString& field, bool isSupplier) {
    if (const QString refusal = partnerRefusal(record.text(field), isSupplier); !refusal.isEmpty())
        throw CheckFailure(refusal, field);
}

// A query without a row gives an invalid value. Callers select the constant 1, so a row that is
// found can't be mistaken for none.
bool exists(const QString& sql, const QVariantList& values) {
    return FormDM->MainConnection->value(sql, values).isValid();
}

// In a new record every field counts as entered, even one that was filled by default.
bool isEntered(const RowView& record, const QString& field) {
    return record.isNew() || record.value(field) != record.stored(field);
}

// An empty field passes, and so does a stored text outside the list as long as nobody changes it.
// "室温" for CCTJ would be refused in a new drug, but wouldn't keep an old one from getting a new
// price.
void requireListed(const RowView& record, const QString& field, const QStringList& texts) {
    if (isEntered(record, field) && !record.isEmpty(field) && !texts.contains(record.text(field)))
        throw CheckFailure("[" + record.column(field).caption + "]只能是" + texts.join("、") + "！", field);
}

} // namespace

// --- drugs

static const QMap<QString, QStringList> closedLists = {
    {"CCTJ", {"常温", "阴凉", "冷藏", "冷冻"}},
    {"YPLX", {"处方药", "双轨制处方药", "单轨制处方药", "甲类非处方药", "乙类非处方药"}},
    {"YSSX", {"进口药品", "特殊药品", "一般药品", "医疗器械", "中药饮片", "中药材", "保健品"}},
    {"BYFS", {"不需要养护", "常规养护", "重点养护"}},
};

// The other methods and the pages of the form know the side tables by these names, so renaming one
// here means renaming it there. All of them, and the tails, point to the drug through YPBM.
DrugRecord::DrugRecord()
    : Record(
          {.table = "BM_YP",
           .title = "药品",
           .groupedBy = "LB",
           .required = {"BM", "MC", "JLDW"},
           .unique = {"TM"},
           .sides = {{"YP_FB", "YPBM", "功能主治", {"YT"}, {}, true},
                     {"YP_Price", "YPBM", "部门售价", {"BMBM"}, {"BMBM"}},
                     {"YP_KCYJ", "YPBM", "库存上下限", {"BMBM"}, {"BMBM"}},
                     {"YP_HWBH", "YPBM", "货位", {"BMBM", "CKBM", "HWBH"}, {"BMBM", "CKBM"}},
                     {"YP_YPDM", "YPBM", "附加条码", {"YPTM"}, {"YPTM"}, false, "YPTM"},
                     {"YP_KB", "YPBM", "捆绑药品", {"KBBM", "KBSL"}, {"KBBM"}},
                     {"YP_ASS", "YPBM", "组装组件", {"ASS_YPBM", "ASS_NUM"}, {"ASS_YPBM"}},
                     {"GG_PWJJ", "YPBM", "配伍禁忌", {"JPBM"}, {"JPBM"}, true}},
           .tails = {{"YP_PIC", "YPBM"}, {"YP_SPLIT", "YPBM"}, {"YP_TMDY", "YPBM"}, {"YP_JQDY", "YPBM"}}}) {}

constexpr int usualWarning = 180; // days before it expires

// Quality registers list drugs by it: without one, a delivery would be in none.
void DrugRecord::takeUsualClass() {
    // The first two characters of LB are the top category. If its name is one of the texts allowed
    // for YSSX, that becomes the class, otherwise "一般药品": LB "0203" looks up "02", and if that is
    // called "医疗器械", so is the class. classes_ remembers the answer, so each top category is
    // looked up once.
    const QString top = head().text("LB").left(2);
    if (!classes_.contains(top)) {
        const QString name = LookupName("BM_YPLB", top);
        classes_[top] = closedLists.value("YSSX").contains(name) ? name : "一般药品";
    }
    // usualClass_ keeps what was set here, so that changed() can tell it from a class that
    // somebody chose.
    head().set("YSSX", usualClass_ = classes_[top]);
}

void DrugRecord::fillNew(const QString& category) {
    // Has to be set first, because takeUsualClass() reads it.
    head().set("LB", category);
    takeUsualClass();
    head().set("YXQX", guessedShelfLife); // receipts take no expiry dates without one; the first corrects it
    head().set("JXQX", usualWarning);
    if (FormDM->DefaultTaxRate > 0)
        head().set("RT", FormDM->DefaultTaxRate);
}

// An imported row brings the supplier's code; the name is stored beside it and has to be fetched.
void DrugRecord::fillImported() {
    if (!head().isEmpty("GHSBM"))
        head().set("GHSMC", LookupName("BM_WLDW", head().text("GHSBM")));
}

void DrugRecord::opened() {
    // What was typed for the drug opened before must not make store() touch the catalogues for
    // this one.
    typedCodes_.clear();
    Dataset& notes = side("YP_FB");
    if (notes.isEmpty())
        notes.setCurrent(notes.append());
    // These tables keep only the code of the other drug. Name and specification are added as
    // columns for display, and stay empty when the code is no longer found.
    for (const auto& [table, field] : {std::pair("YP_KB", "KBBM"), std::pair("GG_PWJJ", "JPBM")}) {
        Dataset& others = side(table);
        others.addColumn({"DRUG_MC", FieldType::Text, 50, "药品名称"});
        others.addColumn({"DRUG_GG", FieldType::Text, 50, "规格"});
        for (int i = 0; i < others.count(); ++i) {
            const Dataset drug = FormDM->MainConnection->select("select MC, GG from BM_YP where BM = ?",
                                                                {others.at(i).text(field)}, "BM_YP");
            if (drug.isEmpty())
                continue;
            others.at(i).set("DRUG_MC", drug.at(0).text("MC"));
            others.at(i).set("DRUG_GG", drug.at(0).text("GG"));
        }
        // The looked-up names would otherwise count as changes that the user made.
        others.acceptChanges();
    }
}

// What identifies the original, such as its bar code and its codes in the catalogues, can't belong
// to a second drug and is emptied.
void DrugRecord::copied() {
    clear(head(), {"TM", "ID", "SKBM", "YBBM", "GZJ", "CBJJ", "GHSBM", "GHSMC"});
    if (!maySee(head().column("JJ"))) // nor can he correct it, and deliveries would be owed at it
        clear(head(), {"JJ"});
    // takeUsualClass() has to run so that usualClass_ fits this category, but it overwrites YSSX;
    // the class of the original is put back afterwards. If the two differ, a later change of LB
    // leaves the class alone.
    const QString chosen = head().text("YSSX");
    takeUsualClass();
    if (!chosen.isEmpty())
        head().set("YSSX", chosen);
}

// Orders and reports go by the supplier's code: whoever enters a name means the record behind it.
QVariant DrugRecord::enter(const QString& field, const QString& text) {
    const QString name = text.trimmed(); // or the code of the next drug, or the same pack scanned again
    // A text that merely looks like a code is refused only if a drug really has it, so a short
    // name in letters and digits can still be entered.
    const bool isNone =
        looksLikeBarCode(name) || (looksLikeCode(name) && !LookupName("BM_YP", name).isEmpty());
    if (isNone && (field == "MC" || field == "TYMC"))
        throw Failure("[" + name + "]是编码或条码，不是药品名称！");
    const QVariant value = Record::enter(field, text);
    const QString supplier = text.trimmed();
    // The same name entered again changes nothing. A new search could end at another supplier of
    // that name and replace the code.
    if (field != "GHSMC" || supplier == head().text(field))
        return value;
    // When several match, one in use comes before one that is not, and then the lowest code wins.
    const Dataset found = FormDM->MainConnection->select(
        "select BM, MC from BM_WLDW where DWLX = 1 and (MC = ? or BM = ?) order by QY_FLAG desc, BM limit 1",
        {supplier, supplier}, "BM_WLDW");
    if (found.isEmpty() && !supplier.isEmpty())
        throw Failure("没有名称为[" + supplier + "]的供货商！");
    // An empty text clears code and name together. Otherwise the name of the record found is
    // returned, so typing a supplier's code puts his name into the field.
    head().set("GHSBM", found.isEmpty() ? QString() : found.at(0).text("BM"));
    return found.isEmpty() ? QString() : found.at(0).text("MC");
}

void DrugRecord::changed(const QString& field) {
    Record::changed(field);
    if (field == "LB")
        proposeCode();
    // The class follows the category only in a new drug, and only while it is empty or still the
    // one proposed. A class chosen by hand survives a change of LB.
    if (field == "LB" && head().isNew() && (head().isEmpty("YSSX") || head().text("YSSX") == usualClass_))
        takeUsualClass();
    if (field == "JJ")
        followPurchasePrice(head());
    if (field == "RT")
        followTaxRate(head());
    if (field == "GHSBM")
        head().set("GHSMC", LookupName("BM_WLDW", head().text("GHSBM")));
    // Remembered even when the field was emptied, because store() then has to release the entry in
    // the catalogue.
    if (field == "YBBM" || field == "SKBM")
        typedCodes_ << field;
}

QVariant DrugRecord::enterSide(const QString& table, const Row& row, const QString& field,
                               const QString& text) {
    // The check throws when the code is refused; otherwise the text is returned below unchanged,
    // as for any field that doesn't name a drug.
    if (field == "YPTM")
        requireOwnBarCode(head(), text);
    // These three fields name another drug, each in its own side table.
    const bool isDrug = field == "KBBM" || field == "ASS_YPBM" || field == "JPBM";
    if (!isDrug || text.isEmpty())
        return text;
    // Compared without regard to case, before any query.
    if (text.trimmed().compare(head().text("BM"), Qt::CaseInsensitive) == 0)
        throw Failure("不能选择药品本身！");
    Dataset found =
        FormDM->MainConnection->select("select * from BM_YP where BM = ?", {text.trimmed()}, "BM_YP");
    // The exact code comes first, so a bar code can't win over a drug that has this very code.
    if (found.isEmpty()) // or its pack was scanned
        found = FindDrugs(text.trimmed(), {.by = DrugSearch::BarCode, .byCodeOnly = true});
    // Nothing found and several found are refused alike: a bar code that two drugs share doesn't
    // say which one is meant.
    if (found.count() != 1)
        throw Failure("没有编码为[" + text + "]的药品！");
    const RowView drug = found.at(0);
    // Assembly parts have columns of their own for what is known of the drug; the other two tables
    // use those that opened() added.
    if (table == "YP_ASS") {
        row.copyFrom(drug, {"JXMC", "CDMC", "SCCJ", "JLDW"});
        row.set("YPMC", drug.text("MC"));
        row.set("YPGG", drug.text("GG"));
    } else {
        row.set("DRUG_MC", drug.text("MC"));
        row.set("DRUG_GG", drug.text("GG"));
    }
    // The code of the drug found is returned and not the text, so a scanned pack ends up as its
    // code.
    return drug.text("BM");
}

void DrugRecord::sideChanged(const QString& table, const Row& row, const QString& field) {
    Record::sideChanged(table, row, field);
    // Entering a bundled drug is enough to mark this one; nobody has to tick the box as well.
    if (field == "KBBM")
        head().set("KB_FLAG", true);
    // The storehouse decides the department. The column also takes free text, and for a place that
    // isn't in BM_CK the department stays as it is.
    if (field == "CKBM")
        if (const QVariant department =
                FormDM->MainConnection->value("select BMBM from BM_CK where BM = ?", {row.text("CKBM")});
            department.isValid())
            row.set("BMBM", department);
    if (field == "BMBM" && row.has("BMMC"))
        row.set("BMMC", LookupName("BM_BM", row.text("BMBM")));
}

QStringList DrugRecord::closedList(const QString& field) {
    return closedLists.value(field);
}

void DrugRecord::check() const {
    const RowView drug = head();
    for (const auto& [field, texts] : closedLists.asKeyValueRange())
        requireListed(drug, field, texts);
    // These names come from a table that users keep, so they are read at the time of the check and
    // can't stand among the closed lists.
    if (isEntered(drug, "TSFL") && !drug.isEmpty("TSFL")) { // sales go by it
        QStringList kinds;
        const Dataset listed = LoadCodeList("BM_TSFL");
        for (int i = 0; i < listed.count(); ++i)
            kinds << listed.at(i).text("MC");
        requireListed(drug, "TSFL", kinds);
    }
    // A digit from 1 to 4, a hyphen and a number: "2-10" and "1-0.5" pass, "5-10" and "2-" don't.
    // The whole is optional, so an empty rule passes too.
    static const QRegularExpression pointsRule("^([1-4]-\\d+(\\.\\d+)?)?$");
    if (isEntered(drug, "JFGZ") && !pointsRule.match(drug.text("JFGZ")).hasMatch())
        throw CheckFailure("积分规则由方式和数值组成，例如[2-10]：\n1-每满多少元积一分\n2-每单位积多少分\n"
                           "3-按金额的百分之几积分\n4-按毛利的百分之几积分",
                           "JFGZ");
    if (isEntered(drug, "GHSBM"))
        requirePartner(drug, "GHSBM", true);
    if (isEntered(drug, "TM"))
        requireOwnBarCode(drug, drug.text("TM"));
}

// Herbs and devices share their maker's licence, or have "无".
static bool isOwnApproval(const QString& number) {
    return number.contains(u"药准字");
}

QString DrugRecord::looks() const {
    // The text by which two drugs count as the same, made of the fields that twin() compares. With
    // an approval number these are number, specification and package, otherwise name,
    // specification and maker. Unless the number is the drug's own, name and maker are added, so
    // that two devices under one licence stay apart.
    const RowView drug = head();
    const bool isApproved = !drug.isEmpty("PZWH");
    return QStringList{
        drug.text(isApproved ? "PZWH" : "MC"), drug.text("GG"), drug.text(isApproved ? "BZGG" : "SCCJ"),
        isOwnApproval(drug.text("PZWH")) ? QString() : drug.text("MC") + '\n' + drug.text("SCCJ")}
        .join('\n');
}

QString DrugRecord::twin() const {
    const RowView drug = head();
    // Only a new drug is compared; changing a stored one never finds a twin.
    if (!drug.isNew())
        return {};
    const bool isApproved = !drug.isEmpty("PZWH"), isOwn = isOwnApproval(drug.text("PZWH"));
    // The order has to follow the placeholders: three for the likeness, one for the drug's own
    // code, and then name and maker if the query asks for them.
    QVariantList values{drug.text(isApproved ? "PZWH" : "MC"), drug.text("GG"),
                        drug.text(isApproved ? "BZGG" : "SCCJ"), drug.text("BM")};
    if (!isOwn)
        values << drug.text("MC") << drug.text("SCCJ");
    const Dataset found = FormDM->MainConnection->select(
        QString("select BM, MC from BM_YP where %1 and BM <> ? %2 order by BM limit 1")
            .arg(isApproved ? "PZWH = ? and GG = ? and BZGG = ?" : "MC = ? and GG = ? and SCCJ = ?",
                 isOwn ? "" : "and MC = ? and SCCJ = ?"),
        values, "BM_YP");
    return found.isEmpty() ? QString()
                           : QString("已有%1相同的药品[%2-%3]！")
                                 .arg(isApproved ? "批准文号和规格" : "名称、规格和生产厂家",
                                      found.at(0).text("BM"), found.at(0).text("MC"));
}

// The catalogues of the insurance and of the wholesaler name the drug that has their code, and nobody else
// has it.
void DrugRecord::store(Transaction& transaction) {
    Database& database = transaction.database();
    const QString drug = head().text("BM");
    // Both catalogues are treated alike and differ only in these names: the drug's field, the
    // table, its column for the drug and its column for the code.
    for (const auto& [field, catalogue, itsDrug, itsCode] :
         {std::array<QString, 4>{"YBBM", "YB_YPXX", "YdCode", "YbCode"},
          {"SKBM", "SK_YPXX", "ypbm", "spid"}}) {
        const QString code = head().text(field);
        // An untouched code in a stored drug is skipped. A new drug with a code goes on even if
        // nobody typed it, and so does a code that was typed and is now empty.
        if (!typedCodes_.contains(field) && (!head().isNew() || code.isEmpty())) // an imported row stays new
            continue;
        // The old link is released first; done later, this would wipe the new one as well. If the
        // code was emptied, this is all there is to do.
        database.execute(QString("update %1 set %2 = '' where %2 = ?").arg(catalogue, itsDrug), {drug});
        if (code.isEmpty())
            continue;
        database.execute(QString("update %1 set %2 = ? where %3 = ?").arg(catalogue, itsDrug, itsCode),
                         {drug, code});
        // When code "A1" moves from drug 001 to 002, the catalogue names 002 from now on, and 001
        // loses the code here.
        database.execute(QString("update BM_YP set %1 = '' where %1 = ? and BM <> ?").arg(field),
                         {code, drug});
    }
}

// --- partners

PartnerRecord::PartnerRecord()
    : Record({.table = "BM_WLDW", .title = "往来单位", .groupedBy = "LB", .required = {"BM", "MC", "LB"}}) {}

void PartnerRecord::fillNew(const QString& category) {
    const int usual = hasOtherRight("SEE_GHS") ? 1 : 2;
    // The codes of categories begin with the kind of partner, so the first character is enough:
    // "201" gives kind 2. Without a category, the right SEE_GHS decides between suppliers and
    // customers.
    const int kind = category.isEmpty() ? usual : category.left(1).toInt();
    head().set("DWLX", kind);
    // A single character is the root of a kind and no category itself, so the lowest one in use
    // below it is taken. If there is none, LB stays empty and, being required, has to be chosen.
    head().set("LB", category.size() > 1
                         ? category
                         : FormDM->MainConnection
                               ->value("select min(BM) from BM_DWLB where LX = ? and QY_FLAG = 'T'", {kind})
                               .toString());
    head().set("DJRQ", FormDM->BusinessDate);
}

// Name and kind together, as in twin(): a supplier and a customer may share a name.
QString PartnerRecord::looks() const {
    return head().text("MC") + '\n' + head().text("DWLX");
}

QString PartnerRecord::twin() const {
    if (!head().isNew())
        return {};
    const Dataset found = FormDM->MainConnection->select(
        "select BM, MC from BM_WLDW where MC = ? and DWLX = ? and BM <> ? order by BM limit 1",
        {head().text("MC"), head().value("DWLX"), head().text("BM")}, "BM_WLDW");
    return found.isEmpty() ? QString()
                           : QString("已有名称相同的往来单位[%1-%2]！")
                                 .arg(found.at(0).text("BM"), found.at(0).text("MC"));
}

void PartnerRecord::copied() {
    // Numbers and accounts that belong to one partner alone are emptied, and the amounts below
    // start at zero, because the copy has had no dealings yet.
    clear(head(), {"DWBH", "NSBH", "YHZH", "ZJXFRQ"});
    for (const char* amount : {"YINSYE", "YINFYE", "YUSYE", "YUFYE", "WLYE", "LJXF", "LJJF", "DXJF", "SYJF",
                               "CARD_CZ", "CARD_XF", "CARD_YE"})
        head().set(amount, 0);
    head().set("DJRQ", FormDM->BusinessDate);
}

// Nobody becomes a member here or ceases to be one.
void PartnerRecord::check() const {
    const bool isMember = head().integer("DWLX") == 3;
    // Refuses both directions: a new record with kind 3, and a stored one that changes to or from
    // it. A new record counts as no member before.
    if (isMember != (!head().isNew() && head().stored("DWLX").toInt() == 3))
        throw CheckFailure("会员只能在[会员管理]中登记！", "LB");
    if (!head().isNew() && head().integer("DWLX") != head().stored("DWLX").toInt())
        throw CheckFailure("供货商、客户和零散客户不能互相改变，请选择同一种单位的类别！", "LB");
    // Reached by a member only if he was one already; changing him takes the right HY_BJ.
    if (const QString refusal = isMember ? otherRefusal("HY_BJ") : QString(); !refusal.isEmpty())
        throw Failure(refusal);
    requireListed(head(), "SYJG", PriceNameList(false));
}

void PartnerRecord::changed(const QString& field) {
    Record::changed(field);
    if (field != "LB")
        return;
    // The kind is never entered by itself but follows from the category. check() then refuses a
    // category of another kind for a stored partner.
    head().set("DWLX",
               FormDM->MainConnection->value("select LX from BM_DWLB where BM = ?", {head().text("LB")}));
    proposeCode();
}

// --- staff

StaffRecord::StaffRecord()
    : Record({.table = "BM_YG",
              .title = "员工",
              .required = {"BM", "MC", "BMBM"},
              .unique = {"MC", "DLMC", "ID"},
              .tails = {{"GG_LSH", "YGBM"}}}) {}

void StaffRecord::fillNew(const QString& department) {
    head().set("BMBM", department.isEmpty() ? FormDM->UserDeptCode : department);
}

void StaffRecord::opened() {
    password_.reset();
    // Where the employee started. changed() always works from these two, so choosing several
    // departments one after another doesn't pile up their rights.
    department_ = head().text("BMBM");
    rights_ = head().text("QX_BM");
    if (head().text("BM") == AdministratorCode && !FormDM->IsAdministrator())
        throw Failure("只有管理员才能修改管理员的资料！");
}

void StaffRecord::copied() {
    // Login name, password and fingerprint belong to one person and must not pass to a copy.
    clear(head(), {"ID", "DLMC", "MM", "Fingerprint", "CSJE"});
    // Whoever may not give rights can't hand them on by copying somebody who has them.
    if (!givingRefusal().isEmpty())
        clear(head(), {"QX_CD", "QX_DJ", "QX_BM", "QX_QT", "GW", "ZC"});
    // Taken after the clearing, so that changed() can't bring the removed rights back. department_
    // remains that of the original, which changed() needs to find the former shop.
    rights_ = head().text("QX_BM");
}

// Who is copied for another shop works in that one, not in the former one's. Who moves there may have to
// finish something in his former one.
void StaffRecord::changed(const QString& field) {
    Record::changed(field);
    // The rights of a stored employee move along only if the user may give rights; for a new one
    // they always follow.
    if (field != "BMBM" || (!head().isNew() && !givingRefusal().isEmpty()))
        return;
    QStringList rights = rights_.split(',', Qt::SkipEmptyParts);
    const QString shop = OwningDeptCode(department_), chosen = head().text("BMBM");
    if (!head().isNew()) {
        // Who moves from 01 to 02 keeps the old right and gets the new one: '01' becomes
        // '01','02'.
        rights << "'" + chosen + "'";
    } else if (OwningDeptCode(chosen) != shop) { // a section has the stock of its shop
        // Every department of the former shop is replaced by the chosen one. If 01 and 0101 belong
        // to it, '01','0101','05' becomes '02','02','05' and, without duplicates, '02','05'. The
        // quotes keep 01 from matching inside 0101.
        const Dataset former = FormDM->MainConnection->select(
            "select BM from BM_BM where " + owningDepartment + " = ?", {shop}, "BM_BM");
        for (int i = 0; i < former.count(); ++i)
            rights.replaceInStrings("'" + former.at(i).text("BM") + "'", "'" + chosen + "'");
    }
    rights.removeDuplicates();
    head().set("QX_BM", rights.join(','));
}

void StaffRecord::checkMaySetCredentials() const {
    // Everybody may set his own password. A new record is never one's own, even if it bears the
    // user's code.
    const bool isOwn = !head().isNew() && head().text("BM") == FormDM->UserCode;
    if (!isOwn)
        requireGiver();
}

void StaffRecord::setPassword(const QString& password) {
    checkMaySetCredentials();
    checkNewPassword(head().text("BM"), password);
    // Only kept here and written by store(), so leaving the form without saving changes no
    // password.
    password_ = password;
    Record::changed("MM");
}

// Documents, shifts and sign-offs keep the name only, and the login finds its employee by the login name.
void StaffRecord::check() const {
    const QString code = head().text("BM"), login = head().text("DLMC").trimmed();
    // Looks at other employees in use only; one who is disabled doesn't block a login name or an
    // ID.
    const auto isTaken = [&](const QString& field, const QString& value) {
        return exists("select 1 from BM_YG where " + field + " = ? and BM <> ? and QY_FLAG = 'T'",
                      {value, code});
    };
    const bool isAdministrator = isAdministratorLogin(login);
    // Login name and code must agree in both directions: nobody else may be called admin, and the
    // administrator may be called nothing else.
    if (isAdministrator != (code == AdministratorCode))
        throw Failure(isAdministrator ? "登录名称[admin]只能由管理员使用！"
                                      : "管理员的登录名称只能是[admin]！");
    // Posts and titles let him sign and review.
    for (const char* field : {"GW", "ZC"})
        if (head().isNew() ? !head().isEmpty(field) : head().value(field) != head().stored(field))
            requireGiver();
    // Nobody needs a right for the department that he works in.
    if (!head().isNew() && head().value("BMBM") != head().stored("BMBM") &&
        !hasDepartment(head().text("BMBM")))
        requireGiver();
    // A new name is none that somebody else ever had: his documents would be taken for the new one's.
    const QString name = head().text("MC");
    // A name that stays as it was is not compared with those of disabled employees, nor with
    // former names.
    const bool isNamed = head().isNew() || head().value("MC") != head().stored("MC");
    if ((head().flag("QY_FLAG") && isTaken("MC", name)) ||
        (isNamed && exists("select 1 from BM_YG where MC = ? and BM <> ?", {name, code})))
        throw CheckFailure("已有名称为[" + name + "]的员工，请加以区别！", "MC");
    // GG_SCBM keeps a former name in BM, under a TableName such as "BM_YG.0012"; what follows the
    // first six characters is the employee's code. His own entries are excluded, so he can take an
    // earlier name back.
    const QVariant former =
        !isNamed
            ? QVariant()
            : FormDM->MainConnection->value("select substr(TableName, 7) from GG_SCBM "
                                            "where TableName like 'BM_YG.%' and BM = ? and TableName <> ?",
                                            {name, "BM_YG." + code});
    if (former.isValid())
        throw CheckFailure(QString("[%1]是员工[%2]%3的曾用名，请加以区别！")
                               .arg(name, former.toString(), LookupName("BM_YG", former.toString())),
                           "MC");
    // What follows concerns login and new documents, and doesn't matter for somebody who is
    // disabled.
    if (!head().flag("QY_FLAG"))
        return;
    // Without a password, whoever gives him a login name or enables him can log in with his rights.
    const bool letsHimIn = head().value("DLMC") != head().stored("DLMC") || head().stored("QY_FLAG") != "T";
    if (!head().isNew() && letsHimIn && !login.isEmpty() && head().isEmpty("MM"))
        checkMaySetCredentials();
    // The partner in MRKH has to pass as a customer, not as a supplier.
    if (isEntered(head(), "MRKH"))
        requirePartner(head(), "MRKH", false);
    if (!login.isEmpty() && isTaken("DLMC", login))
        throw CheckFailure("登录名称[" + login + "]已被使用！", "DLMC");
    // The head office gets the documents of all stores, and every account set begins with this administrator.
    if (FormDM->AccountSetType != 0 && !login.isEmpty() &&
        (head().isEmpty("ID") || head().text("ID") == AdministratorCode))
        throw CheckFailure("请填写[单据号码标识]，它不能与总店和其它门店的相同！", "ID");
    if (!head().isEmpty("ID") && isTaken("ID", head().text("ID")))
        throw CheckFailure("单据号码标识[" + head().text("ID") + "]已被使用！", "ID");
}

// Covers disabling as well as deleting, as the messages say.
void StaffRecord::checkRemoval() const {
    if (head().text("BM") == AdministratorCode)
        throw Failure("不能删除或停用管理员！");
    if (head().text("BM") == FormDM->UserCode)
        throw Failure("不能删除或停用自己！");
    // The stored name is shown, because the one in the form may have been changed without being
    // saved.
    if (hasMoneyToHandOver(head().text("BM"))) // nobody else could
        throw Failure("[" + head().stored("MC").toString() + "]还有没有交班的单据，请先交班！");
}

void StaffRecord::store(Transaction& transaction) {
    // An empty text would open every menu.
    transaction.database().execute("update BM_YG set QX_CD = ? where BM = ? and QX_CD = ''",
                                   {"'-'", head().text("BM")});
    // Set only by setPassword(), which has checked the right and the password itself; opened()
    // resets it, so it can't reach the next employee.
    if (password_)
        ChangeEmployeePassword(head().text("BM"), *password_);
}

// --- departments and storehouses

DepartmentRecord::DepartmentRecord()
    : Record({.table = "BM_BM", .title = "部门", .groupedBy = "FL", .firstCode = "01"}) {}

void DepartmentRecord::takeLevel() {
    // A department at the top has "*" above it, which is no department's code, so no row is found
    // and the level is 0. Below a department of level 1 it is 2.
    const QVariant above =
        FormDM->MainConnection->value("select CC from BM_BM where BM = ?", {head().text("FL")});
    head().set("CC", above.isValid() ? above.toInt() + 1 : 0);
}

void DepartmentRecord::fillNew(const QString& above) {
    // Has to be set before takeLevel(), which reads it.
    head().set("FL", above.isEmpty() ? "*" : above);
    takeLevel();
}

void DepartmentRecord::copied() {
    clear(head(), {"DWBH", "DataFile"});
}

void DepartmentRecord::changed(const QString& field) {
    Record::changed(field);
    if (field != "FL")
        return;
    takeLevel();
    // The code must begin with that of the department above, so a new place calls for a new
    // proposal.
    proposeCode();
}

// The department above may have come with the same workbook.
void DepartmentRecord::store(Transaction& transaction) {
    // takeLevel() gives 0 while the department above isn't stored yet; here the level is worked
    // out again inside the transaction. Departments at the top are left out, as they have no row
    // above them.
    transaction.database().execute("update BM_BM set CC = (select A.CC + 1 from BM_BM A where A.BM = "
                                   "BM_BM.FL) where BM = ? and FL <> '*'",
                                   {head().text("BM")});
}

void DepartmentRecord::check() const {
    const QString code = head().text("BM"), above = head().text("FL");
    // Rights list the codes between quotes.
    static const QRegularExpression plain("^[\\w.-]+$", QRegularExpression::UseUnicodePropertiesOption);
    // Letters of any script pass, Chinese ones included. Quotes and commas don't, since they would
    // break the lists that rights are kept in.
    if (!plain.match(code).hasMatch())
        throw Failure("部门编码只能由文字、数字、[.]和[-]组成！");
    // Below "01" the code "0102" passes; "02" begins differently, and "01" adds nothing to the
    // code above.
    if (above != "*" && (!code.startsWith(above, Qt::CaseInsensitive) || code.size() == above.size()))
        throw Failure(QString("部门编码必须以上级部门的编码[%1]开头！").arg(above));
    // Its goods would lie with a section, whose own lie with the department above.
    if (isEntered(head(), "LX") && head().text("LX") == "科室" &&
        exists("select 1 from BM_BM where LX = '科室' and (BM = ? or FL = ?)", {above, code}))
        throw CheckFailure("科室的上级只能是部门！", "LX");
}

StorehouseRecord::StorehouseRecord()
    : Record({.table = "BM_CK",
              .title = "仓库",
              .groupedBy = "BMBM",
              .firstCode = "01",
              .required = {"BM", "MC", "BMBM"}}) {}

void StorehouseRecord::fillNew(const QString& department) {
    // If the user works in a section, or one is open in the list, the department that owns it is
    // taken, as check() demands.
    head().set("BMBM", OwningDeptCode(department.isEmpty() ? FormDM->UserDeptCode : department));
}

// The goods of a section lie in the storehouses of the department above it; nobody would be offered its own.
void StorehouseRecord::check() const {
    const QString department = head().text("BMBM");
    // A department that owns its stock is its own owner, so a different answer means a section. A
    // storehouse that is already stored with one is left alone until BMBM changes.
    if (isEntered(head(), "BMBM") && OwningDeptCode(department).compare(department, Qt::CaseInsensitive) != 0)
        throw CheckFailure("科室没有自己的仓库，请选择其上级部门！", "BMBM");
}

QString StorehouseRecord::looks() const {
    return head().text("BMBM") + '\n' + head().text("MC");
}

QString StorehouseRecord::twin() const {
    if (!head().isNew())
        return {};
    // The record's own code needs no exclusion, because only new storehouses get this far.
    const QVariant other = FormDM->MainConnection->value("select BM from BM_CK where BMBM = ? and MC = ?",
                                                         {head().text("BMBM"), head().text("MC")});
    return other.isValid() ? QString("该部门已有名称相同的仓库[%1]！").arg(other.toString()) : QString();
}

// What lay in the department's usual storehouse before it was entered bears no name of its own.
void StorehouseRecord::store(Transaction& transaction) {
    // The usual storehouse has the department's code with "01" behind it: for department 02 it is
    // 0201. If goods lie there and it has no row yet, it gets one as "默认仓库"; an existing row is
    // kept by the conflict clause.
    const QString department = head().text("BMBM"), usual = department + "01";
    if (isNew_ && head().text("BM") != usual) // which stays, beside the new one
        transaction.database().execute(
            "insert into BM_CK (BM, MC, BMBM, CCTJ, QY_FLAG) select ?, '默认仓库', ?, '常温', 'T' "
            "where exists (select 1 from KC_KCDTB where BMBM = ? and CKBM = ?) on conflict do nothing",
            {usual, department, department, usual});
    // Stock rows keep a copy of the storehouse's name, so a new name has to be carried there. Rows
    // that have it already are not written again.
    transaction.database().execute("update KC_KCDTB set CKMC = ? where CKBM = ? and CKMC <> ?",
                                   {head().value("MC"), head().value("BM"), head().value("MC")});
}

void StorehouseRecord::changed(const QString& field) {
    Record::changed(field);
    // The code is proposed for the department, so another department needs another one.
    if (field == "BMBM")
        proposeCode();
}
