/*
 * Builds the dialog that asks for a change of data and the two lists of such requests, all over
 * the table GSP_SJXGJL. The kind in LX decides where the dialog searches; what it finds is kept as
 * code and name in BM and MC, and these are emptied again once they no longer fit the kind. One
 * list opens the dialog and filters by the decision, the other shows what is undecided and offers
 * the two commands that decide it. The checks, the decisions and the removal themselves come from
 * requests.h.
 */
#include "gsp/changes/requestwindows.h"

#include "core/rules/context.h"
#include "core/ui/messages.h"
#include "gsp/changes/requests.h"
#include "gsp/frames/qualityform.h"
#include "masterdata/lookup/search.h"

#include <QBoxLayout>
#include <QLabel>
#include <QPushButton>

namespace {

// The code of a record that the user picks; "" when he gave up.
QString pickTarget(QWidget* owner, const ChangeTarget& target) {
    // Documents have no table to pick from, so their number has to be typed.
    if (target.table.isEmpty())
        throw Failure("请先填写[单据编号]！");
    // value(0) turns an empty choice into an empty code, which the caller takes as giving up.
    if (target.isDrug())
        return ChooseDrugs(owner, {.single = true}).value(0);
    const auto partner = ChoosePartner(owner, "GHS");
    return partner ? partner->code : QString();
}

// An empty text means that the button was pressed: the code then comes from the picker and is
// searched for as a code, while typed text is searched for more loosely. Answers false and leaves
// the request as it is when the user gives up, and throws when nothing matches.
bool findChangeTarget(QWidget* owner, const Row& request, const QString& typed) {
    const ChangeTarget target = targetOf(request);
    const bool isPicked = typed.isEmpty(), isDocument = target.table.isEmpty();
    const QString text = isPicked ? pickTarget(owner, target) : typed;
    if (text.isEmpty())
        return false;
    const Dataset found = isDocument ? findRequestedDocument(request.text("XM"), text)
                          : target.isDrug()
                              ? FindDrugs(text, {.by = isPicked ? DrugSearch::Code : DrugSearch::Record})
                              : FindPartners(text, {.exact = isPicked});
    if (found.isEmpty())
        throw Failure("无符合条件的" +
                      (isDocument                ? "[单据编号]"
                       : target.table == "BM_YP" ? "药品"
                                                 : target.kind) +
                      "！");
    // For a document the first match is taken without asking; drugs and partners go through a
    // choice that may end with no row.
    const RowView chosen = isDocument        ? found.at(0)
                           : target.isDrug() ? PickDrugFromResults(owner, found)
                                             : PickPartnerFromResults(owner, found);
    // Documents are found with these same column names, so one copy serves all three sources.
    if (chosen)
        request.copyFrom(chosen, {"BM", "MC"});
    return bool(chosen);
}

// A code means nothing in another kind of record or document.
void forgetTarget(const Row& request, const QString& field) {
    // The captions offered for XM follow from LX, so the old one goes as well. For documents XM is
    // the kind of document and a new one empties BM and MC; for master records it only names the
    // item to change, and the record found stays.
    if (field == "LX")
        request.set("XM", {});
    if (field == "LX" || (field == "XM" && targetOf(request).table.isEmpty()))
        for (const char* column : {"BM", "MC"})
            request.set(column, {});
}

QList<Choice> targetKinds() {
    return {{"药品资料", "基础数据 => 药品资料"},
            {"首营品种", "基础数据 => 首营品种"},
            {"往来单位", "基础数据 => 往来单位"},
            {"首营企业", "基础数据 => 首营企业"},
            {"业务数据", "业务数据 => 单据类型"}};
}

const QualityRecordKind changeRequest = {
    .name = "TFormGSP_SJXGJL_Add",
    .caption = "数据修改申请",
    .table = "GSP_SJXGJL",
    .boxes = {{FieldBox{.field = "LX", .kind = FieldKind::Combo, .width = 220, .choices = targetKinds()},
               "XM"},
              {FieldBox{.field = "BM", .button = "btChoice"}, fixed("MC")},
              {across("YNR")},
              {across("XNR")},
              {across("BGYY")},
              {"RQ", fixed("SQR")},
              {FieldBox{.field = "BS",
                        .caption = "在基础数据审批通过的同时修改历史记录",
                        .kind = FieldKind::Check,
                        .span = 2}}},
    .required = {"BMBM", "RQ"},
    .offers = {{"XM", [](const RowView& request) { return changeItems(targetOf(request)); }}},
    .begin = [](const Row& request) { request.set("SQR", FormDM->UserName); },
    .check = checkRequest,
    .complete =
        [](const Row& request) {
            // With YJ empty the request meets the condition of the pending list again.
            request.set("YJ", "");                // a refused one is asked again
            request.set("SQR", FormDM->UserName); // by whoever changed it: he can't agree to it
        },
    .changed = forgetTarget,
    .lock = [](const RowView& request) { return isAgreed(request) ? "该记录已审核，不能修改或删除！" : ""; },
};

// The code box finds what is to be changed, which follows from the request.
class RequestForm : public QualityForm {
public:
    RequestForm(QWidget* owner, Dataset* list) : QualityForm(owner, changeRequest, list) {
        auto* column = static_cast<QBoxLayout*>(layout());
        // The base class adds its row of buttons last, so count() - 1 puts the note right above
        // it.
        column->insertWidget(column->count() - 1,
                             new QLabel("(业务数据的审批执行仅保留记录，单据的修改需审批人手工处理。)"));
        // The base constructor can't reach the override below, so the record is shown once more
        // here.
        showRecord();
    }

private:
    void showRecord() override {
        QualityForm::showRecord();
        // The base class only disables the button; for an agreed request it disappears.
        save_->setVisible(!record_.isLocked());
    }
    EntryResult enter(const QString& field, const QString& text) override {
        if (field != "BM")
            return QualityForm::enter(field, text);
        // An empty text starts no search and the request keeps its code. Passing it on would open
        // the picker instead.
        if (!text.trimmed().isEmpty() && !findChangeTarget(this, record_.head(), text.trimmed()))
            return refused;
        // The search may have found the record by other text, so the box gets the code that was
        // stored, not what was typed.
        return record_.head().value(field);
    }
    void choose(const QString& field) override {
        if (field == "BM")
            findChangeTarget(this, record_.head(), {});
    }
};

// What both lists share, so that they show the same columns and remove requests by the same rules.
// Each caller adds its filters or commands to the copy it gets.
QualityListKind listOfRequests(const QString& name, const QString& caption) {
    return {
        .name = name,
        .caption = caption,
        .table = "GSP_SJXGJL",
        .columns = {"BMMC", "RQ", "LX", "BM", wide("MC"), wide("XM"), "YNR", "XNR", wide("BGYY"),
                    GridColumn{.field = "BS", .kind = CellKind::Check}, "SQR", "SHR", "SHRQ", "YJ"},
        .date = "RQ",
        .order = "RQ, ID",
        .remove = removeRequest,
        .checkRemoval = checkRequestRemoval,
        .prints = false,
    };
}

QualityCommand decision(const QString& name, const QString& icon, const QString& text,
                        const QString& question, void (*decide)(const RowView&)) {
    // The functions outlive this call, so text, question and decide are captured by value.
    return {name, icon, [text](const RowView&) { return text; },
            [question, decide](QWidget* owner, const RowView& request) {
                // A decision that can't be carried out throws, hence the attempt around it.
                if (Confirm(owner, question))
                    attempt(owner, {}, [&] { decide(request); });
            }};
}

} // namespace

const QualityListKind changeRequests = [] {
    QualityListKind list = listOfRequests("TFormGSP_SJXGJL_List", "数据修改记录");
    // 不同意 contains 同意, so a match on part of the text would mix the refused with the agreed; the
    // filter therefore compares the whole.
    list.filters = {{.name = "RB",
                     .caption = "审核意见：",
                     .column = "YJ",
                     .whole = true,
                     .choices = {{"", "全部"}, {"同意", "同意"}, {"不同意", "不同意"}},
                     .sideBySide = true}};
    list.record = &changeRequest;
    // The plain dialog has no search for BM, so this list names its own.
    list.dialog = [](QWidget* owner, Dataset* records) {
        return std::make_unique<RequestForm>(owner, records);
    };
    return list;
}();

const QualityListKind pendingChangeRequests = [] {
    QualityListKind list = listOfRequests("TFormGSP_SJXGJL_Audit", "数据修改审批");
    // A missing YJ counts as undecided just like an empty one.
    list.where = "coalesce(YJ, '') = ''";
    list.searchesAtOnce = true;
    list.commands = {
        decision("BitBtn1", "dialog-ok-apply", "同意(&Y)", "您确信已同意执行该数据修改申请吗?",
                 agreeToRequest),
        decision("BitBtn2", "list-remove", "不同意(&N)", "您确信不同意执行该数据修改申请吗?", refuseRequest)};
    return list;
}();
