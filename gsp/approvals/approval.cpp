/*
 * Keeps the approval of a partner or drug, or a drug's quality file, together with the master
 * record it is about. Four ApprovalKind constants name the tables, required fields, signers and
 * extra steps, and the methods of Approval follow whichever they were given. open loads the form
 * or begins a new one, and sign enters an opinion's signer. save, approve and withdraw differ in
 * the approver they pass to store, which checks rights and changes by others before it writes
 * everything in one transaction.
 */
#include "gsp/approvals/approval.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "documents/document.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/codes.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/search.h"
#include "masterdata/records/masterrecords.h"

// The number is part of field names such as XQ1, so it must stay with its certificate wherever
// that stands in the list.
const QList<Certificate> certificates = {
    {1, "药品生产/经营许可证", "药品经营许可证"},
    {2, "GSP/GMP认证证书", "GSP/GMP认证证书"},
    {3, "工商营业执照", "工商营业执照"},
    {4, "税务登记证", "税务登记证"},
    {5, "组织机构代码证", "组织机构代码证"},
    {6, "质量保证协议书", "质量保证协议书"},
    {7, "法人授权委托书", "法人授权委托书"},
    {8, "医疗器械生产/经营许可证", "医疗器械经营许可证"},
    {0, "食品流通许可证", "食品流通许可证"},
    {9, "蛋白同化制剂、肽类激素批发经营批准文件", "蛋白同化制剂、肽类激素批发经营批准文件"},
};

const QStringList enterpriseTypeNames = {"生产企业", "批发企业", "零售企业", "医疗机构", "其他"};

// Tables other than BM_YP are taken for partners; the kinds here use just BM_YP and BM_WLDW.
std::unique_ptr<Record> masterRecord(const QString& table) {
    if (table == "BM_YP")
        return std::make_unique<DrugRecord>();
    return std::make_unique<PartnerRecord>();
}

namespace {

// Every partner that deals in drugs has the first seven certificates.
QList<ApprovalKind::Field> neededOfPartner(const QString& products) {
    QList<ApprovalKind::Field> fields;
    // Certificate 3, for example, asks for XQ3 under the caption 工商营业执照效期. Numbers 0, 8 and 9
    // aren't required.
    for (const Certificate& certificate : certificates)
        if (certificate.number >= 1 && certificate.number <= 7)
            fields << ApprovalKind::Field{QString("XQ%1").arg(certificate.number), certificate.name + "效期"};
    return fields << ApprovalKind::Field{"ZD7", "依法经营情况"} << ApprovalKind::Field{"ZD9", "质量认证情况"}
                  << ApprovalKind::Field{"ZD10", products};
}

const QList<ApprovalKind::Field> neededOfPartnerRecord = {
    {"MC", "企业名称"}, {"DZ", "地址"}, {"JYFW", "经营范围"}};

Dataset findPartners(const QString& text) {
    return FindPartners(text, {.disabled = true, .phones = false});
}

Dataset findDrugs(const QString& text) {
    // Code and barcode fields BM and TM must match exactly, the other three need only contain the
    // text. The values are bound by position, so the two for BM and TM come before those of the
    // condition.
    const Condition similar = anyContains({"JP", "MC", "PZWH"}, text);
    return FormDM->MainConnection->select("select * from BM_YP where BM = ? or TM = ? or " + similar.sql +
                                              " order by LB, BM limit 200",
                                          QVariantList{text, text} + similar.values, "BM_YP");
}

void fillNewDrug(const Row& approval, const RowView& drug) {
    approval.set("ZD2",
                 FormDM->MainConnection->value("select YT from YP_FB where YPBM = ?", {drug.text("BM")}));
    approval.set("ZD3", LookupName("BM_YPLB", drug.text("LB")));
}

// What a drug is good for stands with the drug, too, where others may have corrected it since.
void storeIndications(Database& database, const RowView& approval) {
    const QVariant drug = approval.value("YPBM");
    // A new form or a changed ZD2 overwrites the drug's text. Otherwise the text is written only
    // where the drug has none, so saving an old form for a signature alone doesn't undo a later
    // correction. An empty ZD2 leaves the drug's text as it is.
    const bool isTyped = approval.isNew() || approval.value("ZD2") != approval.stored("ZD2");
    if (approval.isEmpty("ZD2") ||
        (!isTyped &&
         !database.value("select YT from YP_FB where YPBM = ?", {drug}).toString().trimmed().isEmpty()))
        return;
    database.execute("insert into YP_FB (YPBM, YT) values (?, ?) on conflict (YPBM) do update set YT = "
                     "excluded.YT",
                     {drug, approval.text("ZD2")});
}

void fillNewFile(const Row& file, const RowView& drug) {
    file.set("PZLB", LookupName("BM_YPLB", drug.text("LB")));
    Dataset approval;
    approval.open(*FormDM->MainConnection, "GSP_FirstMedicine", "YPBM = ?", {drug.text("BM")});
    // The drug's approval, if there is one, takes precedence: its ZD3 replaces the category name
    // set above. Fields that are empty there are not copied.
    for (const auto& [field, source] : {std::pair("PZLB", "ZD3"), {"ZLBZ", "ZD9"}, {"GMPZH", "ZD1"}})
        if (!approval.isEmpty() && !approval.at(0).isEmpty(source))
            file.set(field, approval.at(0).text(source));
}

} // namespace

const ApprovalKind supplierApproval = {
    .table = "GSP_FirstEnterprise",
    .key = "DWBM",
    .subjects = "BM_WLDW",
    .right = "SYQYSPB",
    .neededOfSubject = neededOfPartnerRecord,
    .needed = neededOfPartner("拟供产品"),
    .steps = {{"采购员", "采购岗"}, {"质管员", "质管岗"}, {"负责人", "负责人"}},
    .find = findPartners,
};

const ApprovalKind buyerApproval = {
    .table = "GSP_Customer",
    .key = "DWBM",
    .subjects = "BM_WLDW",
    .right = "GHFZZSPB",
    .neededOfSubject = neededOfPartnerRecord,
    .needed = neededOfPartner("拟购产品"),
    .steps = {{"销售员", "销售岗"}, {"质管员", "质管岗"}, {"负责人", "负责人"}},
    .find = findPartners,
};

// fillNew and alsoStore belong together: the first brings the drug's YT into ZD2 of a new form,
// the second takes ZD2 back to the drug.
const ApprovalKind drugApproval = {
    .table = "GSP_FirstMedicine",
    .key = "YPBM",
    .subjects = "BM_YP",
    .right = "SYPZSPB",
    .neededOfSubject = {{"MC", "药品名称"},
                        {"GG", "规格    "},
                        {"SCCJ", "生产单位"},
                        {"CCTJ", "储存条件"},
                        {"PZWH", "批准文号"},
                        {"ZCZH", "注册证号"},
                        {"PWXQ", "批文效期"}},
    .needed = {{"ZD1", "GMP证书号"}, {"ZD8", "质量情况"}, {"ZD9", "质量标准"}},
    .steps = {{"采购员", "采购岗"}, {"质管员", "质管岗"}, {"负责人", "负责人"}},
    .find = findDrugs,
    .fillNew = fillNewDrug,
    .alsoStore = storeIndications,
};

// With no right named, changeRefusal has nothing to object to, and with no steps checkApproval
// asks for no signatures.
const ApprovalKind qualityFile = {
    .table = "GSP_ZLDA",
    .key = "YPBM",
    .subjects = "BM_YP",
    .right = {},
    .neededOfSubject = {{"MC", "药品名称"},
                        {"TYMC", "通用名称"},
                        {"GG", "规格"},
                        {"JXMC", "剂型"},
                        {"PZWH", "批准文号"},
                        {"CCTJ", "储存条件"},
                        {"SCCJ", "生产企业"}},
    .needed = {{"GMPZH", "GMP证书号"}, {"GSPZH", "GSP证书号"}},
    .steps = {},
    .find = findDrugs,
    .fillNew = fillNewFile,
    .withAcceptances = true,
};

// subject is taken from master->rows, so master has to be constructed before it.
Approval::Approval(const ApprovalKind& kind)
    : kind(kind), master(masterRecord(kind.subjects)), subject(master->rows),
      record(Dataset::ofTable(kind.table)), acceptances(Dataset::ofTable("YSD_MX")) {}

void Approval::open(const QString& code) {
    close();
    Database& database = *FormDM->MainConnection;
    // An unknown code leaves the form closed, as close has already run.
    if (!RecordExists(kind.subjects, "BM", code))
        return;
    record.open(database, kind.table, kind.key + " = ?", {code});
    // The right is needed here only to begin a form; an existing one may be looked at without it.
    // The check comes before anything is appended.
    if (record.isEmpty())
        refuse(changeRefusal());
    master->open(code);
    if (record.isEmpty()) {
        record.setCurrent(record.append());
        head().set(kind.key, subject.current().text("BM"));
        if (kind.fillNew)
            kind.fillNew(head(), subject.current());
    }
    // The default is set only for those who may change the form, so that for others merely looking
    // doesn't leave an unsaved change.
    if (record.has("QYLX") && head().integer("QYLX") < 1 && mayChange())
        head().set("QYLX", 1);
    if (kind.isSigned())
        pictures.open(kind.table, kind.key, code);
    if (kind.withAcceptances)
        acceptances.open(database, "YSD_MX", "YPBM = ?", {code}, "DHRQ, ID, XH");
    // Sorted by DHRQ, ID and XH, so the last row is the latest acceptance.
    if (!acceptances.isEmpty())
        acceptances.setCurrent(acceptances.at(acceptances.count() - 1));
}

void Approval::close() {
    subject.close();
    record.close();
    acceptances.close();
    pictures.acceptChanges();
}

bool Approval::hasChanges() const {
    return subject.hasChanges() || record.hasChanges() || acceptances.hasChanges() || pictures.hasChanges();
}

QString Approval::changeRefusal() const {
    return kind.right.isEmpty() ? QString() : documentRefusal(kind.right, "Add");
}

bool Approval::mayChangeSubject() const {
    // Partners with DWLX 3 need the further right HY_BJ. The tests before it make sure that a row
    // is open and has that column, which protects the reading of current().
    return mayChange() && (!isOpen() || !subject.has("DWLX") || subject.current().integer("DWLX") != 3 ||
                           hasOtherRight("HY_BJ"));
}

// --- signatures

bool Approval::isSignedByUser(int step) const {
    // The leading colons call the free function; without them the method's own name would be
    // found.
    return isOpen() && ::isSignedByUser(head(), step);
}

bool Approval::canSign(int step) const {
    return isOpen() && !isApproved() && isOpenToUser(head(), step);
}

void Approval::checkSigning(int step) const {
    ::checkSigning(record, kind.steps, step, "[" + kind.steps[step - 1].signer + "]意见");
}

void Approval::sign(int step, const QString& signer) {
    signStep(head(), step, signer);
}

// --- storing

void Approval::checkChanges() const {
    // Signing doesn't need the right to change the form. If only YJ2, QZ2 and RQ2 differ from what
    // is stored, the right isn't asked for; if ZD9 or a picture differs as well, it is.
    static const QRegularExpression ofSigners("^(YJ|QZ|RQ)\\d$");
    const bool isOnlySigned = std::ranges::all_of(record.columns(), [this](const Column& column) {
        return head().value(column.name) == head().stored(column.name) ||
               ofSigners.match(column.name).hasMatch();
    });
    if (!isOnlySigned || subject.hasChanges() || pictures.hasChanges())
        refuse(changeRefusal());
}

void Approval::checkApproval() const {
    for (const ApprovalKind::Field& field : kind.neededOfSubject)
        requireFilled(subject.current(), field.name, field.caption);
    for (const ApprovalKind::Field& field : kind.needed)
        requireFilled(head(), field.name, field.caption);
    // Steps count from 1 but the list from 0, so step 2 takes steps[1] and needs both YJ2 and QZ2.
    for (int step = 1; step <= kind.steps.size(); ++step) {
        const QString signer = kind.steps[step - 1].signer, opinion = QString("YJ%1").arg(step);
        requireFilled(head(), opinion, signer + "意见");
        if (head().isEmpty(QString("QZ%1").arg(step)))
            throw CheckFailure("[" + signer + "]还没有签字！", opinion);
    }
}

// Of the partner or drug counts what an approval rests on; the rest changes with every posting.
void Approval::checkStored(Transaction& transaction) const {
    QStringList needed;
    for (const ApprovalKind::Field& field : kind.neededOfSubject)
        needed << field.name;
    rowAsSeen(transaction, kind.subjects, subject.current(), needed);
    // A new form has no stored row to compare with. Instead its key is looked up, so that two
    // users who began the same form at once don't both store it.
    if (!head().isNew())
        rowAsSeen(transaction, kind.table, head());
    else if (!lockedRows(transaction, kind.table, {{head().text(kind.key)}}).isEmpty())
        throw Failure("该表已被其他用户建立，请重新打开！");
}

void Approval::store(const QString& approver, const QString& day) {
    // Has to come before SHR, SHRQ, CZY and TPSJ are set below, which would otherwise count as
    // changes beyond a signature.
    checkChanges();
    FormDM->MainConnection->write([&](Transaction& transaction) {
        transaction.protect(record); // after a failure it shows the approver who is stored
        checkStored(transaction);
        if (kind.isSigned()) {
            head().set("SHR", approver);
            head().set("SHRQ", day);
        } else {
            head().set("CZY", FormDM->UserName);
        }
        if (pictures.hasChanges())
            head().set("TPSJ", transaction.database().now());
        // Runs before record.apply, because storeIndications compares ZD2 with its stored value
        // and asks whether the row is new.
        if (kind.alsoStore)
            kind.alsoStore(transaction.database(), head());
        if (subject.hasChanges())
            master->save(transaction);
        record.apply(transaction);
        acceptances.apply(transaction);
        pictures.store(transaction.database());
    });
    // Reached only when the transaction succeeded; after a failure the pictures still count as
    // changed and can be stored again.
    pictures.acceptChanges();
}

void Approval::save() {
    // A signed form may be saved with gaps and keeps its approver, since completeness is checked
    // in approve. One without signatures has no such later step and must be complete at each save.
    if (kind.isSigned())
        return store(head().text("SHR"), head().text("SHRQ"));
    checkApproval();
    store({}, {});
}

void Approval::approve() {
    checkApproval();
    store(FormDM->UserName, FormDM->BusinessDate.toString(Qt::ISODate));
}

void Approval::withdraw() {
    store({}, {});
}

void Approval::remove() {
    // A new form isn't in the database yet and is just closed. A stored one is first compared with
    // what the user saw, in the transaction that deletes it.
    if (!head().isNew())
        FormDM->MainConnection->write([&](Transaction& transaction) {
            checkStored(transaction);
            transaction.database().execute("delete from " + kind.table + " where " + kind.key + " = ?",
                                           {head().text(kind.key)});
        });
    close();
}
