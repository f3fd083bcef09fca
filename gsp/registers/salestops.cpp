/*
 * Defines the two notices, their lists and what approval does to the stock. A single function
 * builds both notices from the state in which they find a batch: a stop starts from Saleable, a
 * resumption from Stopped. That state runs through everything, from the batches proposed to the
 * search for related stock. On approval or withdrawal the post function writes ZT in KC_KCDTB
 * within the transaction; afterwards related batches are offered for the same treatment, or named
 * where the user lacks the right. The lists are built last, from the finished notices.
 */
#include "documents/goods/salestops.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "documents/goods/madefrom.h"
#include "documents/lockedrows.h"
#include "gsp/registers/registers.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"

// A notice stops the sale of a batch in a department; another one lets it be sold again. The batches
// themselves carry the state, for the counter and the back office.

namespace {

enum State { Saleable = 0, Stopped = 1 };

// A null counts as empty here. Without coalesce, a row with neither CKBM nor CKMC would make the
// condition null and drop out of the result.
const QString noReservation = "not (coalesce(CKBM,'') = '' and coalesce(CKMC,'') = '预定')";

// The text in which goes into the query as it is, so it must come from the code and hold exactly
// one question mark, for value. Batches in stock come first, then those that expire soonest, which
// makes the first row the natural proposal.
Dataset batches(const RowView& notice, const QString& which, const QVariant& value) {
    return FormDM->MainConnection->select(
        "select SCPH, SCRQ, YXQZ, DWMC as GHQY, KCSL as SL from KC_KCDTB "
        "where BMBM = ? and YPBM = ? and " +
            noReservation + " and " + which + " order by KCSL <= 0, YXQZ, SCPH",
        {OwningDeptCode(notice.text("BMBM")), notice.text("YPBM"), value}, "KC_KCDTB");
}

// A batch whose ZT was never set counts as saleable.
Dataset batchesIn(const RowView& notice, State state) {
    return batches(notice, "coalesce(ZT,0) = ?", int(state));
}

// Asks again for each notice, as the numbers depend on its department and drug. A batch spread
// over several rows is offered once, at the place of its first row.
Offer batchNumbers(State state) {
    return [state](const RowView& notice) {
        const Dataset found = batchesIn(notice, state);
        QStringList numbers;
        for (int i = 0; i < found.count(); ++i)
            if (const QString number = found.at(i).text("SCPH");
                !number.isEmpty() && !numbers.contains(number))
                numbers << number;
        return numbers;
    };
}

// The first batch is proposed with the drug and with the department; another one is chosen or typed.
auto proposeBatch(State state) {
    // A new drug replaces the batch in any case, or empties it if there is none in this state. A
    // new department matters only once a drug is chosen.
    return [state](const Row& notice, const QString& field) {
        if (field != "YPBM" && (field != "BMBM" || notice.isEmpty("YPBM")))
            return;
        const Dataset found = batchesIn(notice, state);
        // A batch already entered stays if the new department has it in the same state, and is
        // otherwise emptied rather than replaced.
        if (field == "BMBM" && !notice.isEmpty("SCPH")) { // another one isn't meant
            if (!found.find({{"SCPH", notice.value("SCPH")}}))
                notice.set("SCPH", {}); // it is asked for
            return;
        }
        notice.set("SCPH", found.isEmpty() ? QVariant() : found.at(0).value("SCPH"));
    };
}

// The batch in other departments, and what was unpacked or put together from it: where the user may stop it,
// or where he may only tell others.
Dataset alike(const RowView& notice, State state, bool isMine) {
    // Callers make sure that SCPH is filled. The list of drugs begins with the drug itself, so it
    // is never empty, and the values must follow the order of the question marks: drugs, state,
    // the notice's own batch to leave out, the same batch elsewhere, then those of madeFrom.
    const QVariant drug = notice.value("YPBM"), batch = notice.value("SCPH");
    const Condition made = madeFrom("K", drug, batch.toString());
    const QVariantList drugs = QVariantList{drug} + drugsMadeFrom(drug);
    Dataset found = FormDM->MainConnection->select(
        "select distinct K.BMBM, K.YPBM, K.SCPH from KC_KCDTB K where K.YPBM in " + marksFor(drugs.size()) +
            " and coalesce(K.ZT, 0) = ? and K.KCSL > 0 and not (K.BMBM = ? and K.YPBM = ? and K.SCPH = ?) "
            "and ((K.YPBM = ? and K.SCPH = ?) or " +
            made.sql + ") order by K.BMBM, K.YPBM, K.SCPH",
        drugs + QVariantList{int(state), OwningDeptCode(notice.text("BMBM")), drug, batch, drug, batch} +
            made.values,
        "KC_KCDTB");
    // The user's rights are tested here, row by row, as the query doesn't know them.
    found.setFilter([isMine](const RowView& stock) { return hasDepartment(stock.text("BMBM")) == isMine; });
    return found;
}

QString namesOf(const Dataset& found) {
    QStringList names;
    for (int i = 0; i < found.count(); ++i)
        names << LookupName("BM_BM", found.at(i).text("BMBM")) + "：" +
                     LookupName("BM_YP", found.at(i).text("YPBM")) + " " + found.at(i).text("SCPH");
    return names.join("\n");
}

// Writes and approves a notice of its own for one row of stock. TSYY exists only in stop notices,
// hence the test. The department comes before the drug, because the proposed batch is looked up in
// it, and the batch comes last, since a proposal would overwrite it.
void approveFor(const QualityRecordKind& kind, const RowView& notice, const RowView& stock) {
    QualityRecord other(kind);
    other.create();
    for (const char* field : {"RQ", "TSYY", "BZ"})
        if (notice.has(field))
            other.head().set(field, notice.value(field));
    other.head().set("BMBM", stock.value("BMBM"));
    other.changed("BMBM");
    other.takeDrug(keyedRows(*FormDM->MainConnection, "BM_YP", {{stock.value("YPBM")}}).at(0));
    other.head().set("SCPH", stock.value("SCPH"));
    other.changed("SCPH");
    other.approve(true);
}

// The state is the one before the notice takes effect, so Saleable means that this is a stop. An
// empty answer, for a notice without a batch or without related stock, offers nothing.
auto offerAlike(State state) {
    return [state](const RowView& notice) -> Notice::Likewise {
        const Dataset found = notice.isEmpty("SCPH") ? Dataset() : alike(notice, state, true);
        if (found.isEmpty())
            return {};
        const bool stops = state == Saleable;
        // The action keeps copies of what it needs, as it may run after this function has
        // returned. It reads the lists defined at the end of the file only then, when they are
        // long initialised.
        return {QString("同批号的药品，或由其拆零、组装的药品%1：\n%2\n\n是否一并%3？")
                    .arg(stops ? "仍在销售" : "仍在停售", namesOf(found), stops ? "停售" : "解除停售"),
                [found, notice, stops] {
                    for (int i = 0; i < found.count(); ++i)
                        approveFor(*(stops ? saleStops : saleResumptions).record, notice, found.at(i));
                }};
    };
}

void setBatch(Database& database, const RowView& notice, State state) {
    database.execute(
        "update KC_KCDTB set ZT = ? where BMBM = ? and YPBM = ? and SCPH = ?",
        {int(state), OwningDeptCode(notice.text("BMBM")), notice.text("YPBM"), notice.text("SCPH")});
}

// A batch that was stopped twice stays so when one notice is withdrawn.
void postStop(Transaction& transaction, const RowView& notice, bool isApproved) {
    Database& database = transaction.database();
    SaleStops stops(database, {{notice.value("YPBM"), notice.value("SCPH")}});
    // Approval stops the batch without further question; on withdrawal it stays stopped only if
    // isAnnounced still finds a stop for it. The query goes through the transaction's own database
    // and so sees what was written before in it.
    const bool isStopped = isApproved || stops.isAnnounced(OwningDeptCode(notice.text("BMBM")),
                                                           notice.text("YPBM"), notice.text("SCPH"));
    setBatch(database, notice, isStopped ? Stopped : Saleable);
}

// Withdrawn, it leaves stopped what was so before, here or where the goods came from.
void postResumption(Transaction& transaction, const RowView& notice, bool isApproved) {
    Database& database = transaction.database();
    const QString department = OwningDeptCode(notice.text("BMBM")), drug = notice.text("YPBM"),
                  batch = notice.text("SCPH");
    SaleStops stops(database, {{notice.value("YPBM"), notice.value("SCPH")}});
    // Approval frees the batch whatever else is announced. On withdrawal it is stopped again if a
    // stop is announced for it here or if it follows one from elsewhere; with neither, it remains
    // saleable.
    const bool isStopped = !isApproved && (stops.isAnnounced(department, drug, batch) ||
                                           stops.follows("%", department, drug, batch));
    setBatch(database, notice, isStopped ? Stopped : Saleable);
}

// Another notice may have stopped it, too, here or where it came from.
QString stateOfStock(const RowView& notice) {
    // Before approval, or after withdrawal, the remark tells that the batch is stopped at present.
    // After approval it tells only that the department has none of it in stock, where the notice
    // has nothing to act on.
    if (!notice.flag("SH"))
        return batches(notice, "ZT = 1 and SCPH = ?", notice.text("SCPH")).isEmpty() ? ""
                                                                                     : "该批号现为停售状态。";
    return batches(notice, "KCSL > 0 and SCPH = ?", notice.text("SCPH")).isEmpty()
               ? "该部门目前没有该批号的库存。"
               : "";
}

// Looks for stock still in the old state once the notice is approved, in departments closed to the
// user; offerAlike takes care of the others.
auto remarkOn(State state) {
    return [state](const RowView& notice) {
        const bool isApproved = notice.flag("SH") && !notice.isEmpty("SCPH");
        const Dataset others = isApproved ? alike(notice, state, false) : Dataset();
        return stateOfStock(notice) +
               (others.isEmpty()
                    ? QString()
                    : QString("\n\n以下部门的库存%1，您没有这些部门的权限，请通知有权限的人员：\n")
                              .arg(state == Saleable ? "仍在销售" : "仍在停售") +
                          namesOf(others));
    };
}

// The code names both the table and the kind of notice: TSTZD gives GSP_TSTZD. The state in from
// has to match post: it is the one that post ends.
QualityRecordKind noticeOf(const QString& code, const QString& name, const QString& caption,
                           const QString& drug, State from,
                           void (*post)(Transaction&, const RowView&, bool)) {
    return {
        .name = name,
        .caption = caption,
        .table = "GSP_" + code,
        .boxes = {{"ID", "RQ"},
                  {FieldBox{"YPBM", drug}, fixed("YPMC")},
                  {fixed("YPGG"), fixed("JXMC")},
                  {fixed("SCCJ"), fixed("PZWH")},
                  {"SCPH", fixed("YXQZ")},
                  {fixed("JLDW"), fixed("SL")},
                  {across("BZ")},
                  {fixed("ZDR"), fixed("SHR")}},
        .required = {"BMBM", "YPBM"},
        .offers = {{"SCPH", batchNumbers(from)}},
        .drug = {.fields = {"YPMC", "TYMC", "YPGG", "JXMC", "SCCJ", "PZWH", "JLDW", "CB"},
                 .inStock = true,
                 .batch = {"SCRQ", "YXQZ", "GHQY", "SL"}},
        .notice = {code, post, remarkOn(from), offerAlike(from)},
        .begin =
            [](const Row& notice) {
                notice.set("RQ", FormDM->BusinessDate);
                notice.set("ZDR", FormDM->UserName);
                notice.set("JBRBM", FormDM->UserCode);
                notice.set("JBRMC", FormDM->UserName);
            },
        .check =
            [](const RowView& notice) {
                // CB arrives with the drug's fields, so it must stay in that list for this check
                // to work. Only drugs with A there need a batch.
                if (notice.text("CB") == "A" && notice.isEmpty("SCPH"))
                    throw CheckFailure("还没有选择[生产批号]呢！", "SCPH");
            },
        .changed = proposeBatch(from),
    };
}

QualityRecordKind stopNotice() {
    QualityRecordKind kind =
        noticeOf("TSTZD", "TFormGSP_TSTZ_Add", "药品停售通知单", "停售药品", Saleable, postStop);
    // Row 6, counted from 0, is the remark BZ, so the reason goes in just above it. Rows added or
    // removed in noticeOf before that point shift the place.
    kind.boxes.insert(6, {across("TSYY")});
    kind.required << "TSYY";
    kind.offers << FieldOffer{"TSYY", storedIn("GSP_TSTZD", "TSYY")};
    return kind;
}

// Both are defined before the lists, which read table and code from them during initialisation and
// keep their addresses.
const QualityRecordKind stop = stopNotice();
const QualityRecordKind resume =
    noticeOf("JTTZD", "TFormGSP_JTTZ_Add", "药品解除停售通知单", "解停药品", Stopped, postResumption);

// The prefixes in date, department and order refer to the alias Z. Only the notice's own columns
// are selected; the join to the drugs serves the conditions and leaves out a notice whose drug
// isn't on file.
QualityListKind listOf(const QString& name, const QString& caption, const QualityRecordKind& notice) {
    return {
        .name = name,
        .caption = caption,
        .table = notice.table,
        .columns = {wide("ID"), "RQ", "BMMC", hidden("YPBM"), wide("YPMC"), "TYMC", "YPGG", "JXMC",
                    wide("SCCJ"), "PZWH", "GHQY", "SCPH", "YXQZ", "JLDW", "SL", "ZDR", "SHR"},
        .date = "Z.RQ",
        .department = "Z.BMBM",
        .withSections = true,
        .conditions = "GSP_BM_YP",
        .order = "Z.RQ, Z.ID",
        .select = "select Z.* from " + notice.table + " Z join BM_YP Y on Y.BM = Z.YPBM",
        .documentRight = notice.notice.code,
        .record = &notice,
    };
}

QualityListKind stopList() {
    QualityListKind list = listOf("TFormGSP_TSTZ_List", "药品停售通知", stop);
    // Column 15, counted from 0, is ZDR: the reason comes between the quantity and the two names.
    list.columns.insert(15, wide("TSYY"));
    return list;
}

} // namespace

const QualityListKind saleStops = stopList();
const QualityListKind saleResumptions = listOf("TFormGSP_JTTZ_List", "药品解除停售通知", resume);
