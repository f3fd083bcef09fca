/*
 * Describes the screens for maintenance plans, display check plans, their records, expiry tracking
 * and key varieties as constant data, with small functions where data is not enough. A short code
 * gives each its table and window names, and the helpers planOf(), planList() and recordList()
 * build the kinds that are alike. The constants are built from top to bottom and use earlier ones,
 * so their order matters. Several lambdas keep references to a kind, so the kinds must live as
 * long as the program.
 */
#include "gsp/maintenance/maintenance.h"

#include "core/rules/context.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "gsp/maintenance/batchforms.h"

namespace {

using Columns = QList<ListColumn>;

GridColumn typed(const char* field) {
    return {.field = field, .editable = true};
}

// Differs from typed() only in passedWhenFilled, for values that come with the drug but may still
// be corrected.
GridColumn known(const char* field) { // from the drug, most of the time
    return {.field = field, .editable = true, .passedWhenFilled = true};
}

GridColumn counted(const char* field) { // one below the other: the findings have their usual values
    return {.field = field, .editable = true, .entersDown = true};
}

// The button shows in each row; these columns, a drug's or a batch's code, are picked rather than
// typed from memory.
GridColumn chosen(const char* field) {
    return {.field = field, .width = 110, .editable = true, .button = CellButton::Always};
}

// The list offers the usual words, but freeText lets another finding be written.
GridColumn finding(const char* field, const QStringList& usual) {
    return {.field = field,
            .width = 90,
            .editable = true,
            .kind = CellKind::Pick,
            .choices = choicesOf(usual),
            .freeText = true};
}

// Shared by YH_CS of the maintenance record and CLFF of the display check, so a change here shows
// in both.
const QStringList measures = {"无", "日晒", "烘干", "摊凉", "吸潮", "晾", "晒", "筛", "干", "捡", "倒垛"};
const QStringList hygiene = {"清洁", "不清洁"}, passed = {"合格", "不合格"};

// --- plans

QualityRecordKind planOf(const QString& code, const QString& caption, const QString& printed) {
    // Code YHJH gives the window TFormGSP_YHJH_Add, the head table GSP_YHJH_ZB, the lines table
    // GSP_YHJH_MX and the report YPYHJH. Changing a code therefore moves all of them at once.
    return {
        .name = "TFormGSP_" + code + "_Add",
        .caption = caption,
        .table = "GSP_" + code + "_ZB",
        .boxes = {{"ID", FieldBox{"RQ", "日期"},
                   FieldBox{.field = "ZDR", .caption = "制单人", .readOnly = true}},
                  {across("JHSM"), fixed("SHR")}},
        .required = {"BMBM", "RQ"},
        .notice = {.code = code,
                   .lines = "GSP_" + code + "_MX",
                   .report = "YP" + code,
                   .title = printed,
                   .needsRights = false},
        .begin =
            [](const Row& plan) {
                // The box of ZDR is read-only, so the user's name has to be put in here.
                plan.set("RQ", FormDM->BusinessDate);
                plan.set("ZDR", FormDM->UserName);
            },
    };
}

// `origin` is the one place where the two plans differ: the maintenance plan passes CDMC, the
// display check passes nothing.
Columns planColumns(const Columns& origin) {
    return Columns{"XH", chosen("YPBM"), wide("YPMC"), "YPGG", "JXMC"} + origin +
           Columns{wide("SCCJ"), known("PZWH"), "SCPH", "SCRQ", "RKRQ", "YXQZ", "JLDW"};
}

// keyVarieties stays at its default OfDepartment here, so the tick means the department's own key
// varieties; the display check plan below means those of any department.
const BatchKind maintenanceLines = {.code = "YHJH",
                                    .caption = "药品养护计划",
                                    .columns = planColumns({known("CDMC")}),
                                    .generateText = "根据条件自动生成养护计划(&G)",
                                    .withoutHidden = true};
const BatchKind displayCheckLines = {.code = "JCJH",
                                     .caption = "陈列药品检查计划",
                                     .columns = planColumns({}),
                                     .generateText = "根据条件自动生成检查计划(&G)",
                                     .keyVarieties = BatchFilter::OfAnyDepartment,
                                     .withoutHidden = true};

// The lambdas capture by reference, which is sound only because both arguments are constants at
// namespace level. A temporary passed here would be gone by the time the dialog opens.
QualityListKind planList(const QualityRecordKind& plan, const BatchKind& lines) {
    return {
        .name = "TFormGSP_" + lines.code + "_List",
        .caption = plan.caption,
        .table = plan.table,
        .columns = {"RQ", wide("ID"), "BMMC", GridColumn{.field = "JHSM", .width = 360}, "ZDR", "SHR"},
        .date = "RQ",
        .dateCaption = "计划日期",
        .order = "RQ, ID",
        .dialog = [&](QWidget* owner,
                      Dataset* list) { return std::make_unique<PlanForm>(owner, plan, lines, list); },
        .remove = [&](const RowView& row) { QualityRecord::remove(plan, row); },
        .prints = false,
    };
}

// --- records

const Columns batch = {chosen("YPBM"), wide("YPMC"), "SCPH", "YXQZ", "JLDW", counted("KCSL")};

// Starts with the columns of `batch`, as the display check does, and adds its own findings.
// `person` names the column that saveBatchRecord() fills with the user, and `plan` names the plan
// whose lines can be taken over.
const BatchKind maintenance = {
    .code = "YHJL",
    .caption = "药品养护记录",
    .columns = batch + Columns{finding("YH_WG", passed), finding("YH_BZ", passed),
                               finding("YH_ZL", {"异常", "无异常"}), finding("YH_HJ", hygiene),
                               finding("YH_CS", measures), finding("YH_CL", {"继续销售", "撤柜"}), "YPGG",
                               "JXMC", known("CDMC"), wide("SCCJ"), known("PZWH"), "GHQY", typed("BZ")},
    .generateText = "根据条件自动生成养护记录(&G)",
    .person = "YHR",
    .plan = {"YHJH", "药品养护计划单", "btGenerate", "根据养护计划自动生成养护记录(&T)"},
};

// HJWS is the finding that BatchRows::addPlan() empties, so rows taken from a plan come without a
// hygiene result and someone has to enter it.
const BatchKind displayCheck = {
    .code = "JCJL",
    .caption = "陈列药品检查记录",
    .columns = batch + Columns{finding("WGBZ", {"无异常", "有异常"}), finding("QTZK", {"无异常", "有异常"}),
                               finding("HJWS", hygiene), finding("CLFF", measures),
                               finding("CLJG", {"合格", "不合格", "不确定"}), "YPGG", "JXMC", wide("SCCJ"),
                               known("PZWH"), "GHQY", typed("BZ")},
    .generateText = "根据条件自动生成检查记录(&G)",
    .keyVarieties = BatchFilter::OfAnyDepartment,
    .person = "JCR",
    .plan = {"JCJH", "陈列药品检查计划单", "BitBtn1", "根据检查计划自动生成检查记录(&T)"},
};

// Here SCPH is chosen too, because a row names its drug first and its batch afterwards.
// BatchRows::takeDrug() presets CS, and takeBatch() then fills YXQZ, SL and GHQY. It has no plan
// to take rows from.
const BatchKind tracking = {
    .code = "JXQYPGZJL",
    .caption = "近效期药品跟踪记录",
    .columns = {chosen("YPBM"), wide("YPMC"), "YPGG", "JXMC", wide("SCCJ"), "JLDW", chosen("SCPH"),
                known("YXQZ"), counted("SL"), typed("CS"), "PZWH", "GHQY", typed("BZ")},
    .generateText = "根据条件自动生成跟踪记录(&T)",
    .tracksExpiry = true,
    .person = "CZY",
};

// The columns that the three record lists begin with; each list then adds its own findings after
// them.
const Columns listedDrug = {"RQ", "BMMC", hidden("YPBM"), wide("YPMC"), "TYMC", "YPGG", "JXMC"};
const Columns listedBatch = {"GHQY", GridColumn{"SCPH", "产品批号"}, GridColumn{"YXQZ", "有效期"}, "JLDW"};
const GridColumn storage = {"CCTJ", "存储条件"};

// The query joins the drugs for CCTJ, so date, department and order carry the prefix Z to stay
// unambiguous. The join is an inner one: a record whose drug is no longer in BM_YP is not listed.
// `kind` is captured by reference and must outlive the list.
QualityListKind recordList(const BatchKind& kind, const QString& report, const Columns& columns,
                           const QList<QualityFilter>& filters = {}) {
    return {
        .name = "TFormGSP_" + kind.code + "_List",
        .caption = kind.caption,
        .table = "GSP_" + kind.code,
        .columns = listedDrug + columns,
        .date = "Z.RQ",
        .department = "Z.BMBM",
        .report = report,
        .conditions = "GSP_BM_YP",
        .order = "Z.ID",
        .filters = filters,
        .select = "select Z.*, Y.CCTJ from GSP_" + kind.code + " Z join BM_YP Y on Y.BM = Z.YPBM",
        .add =
            [&kind](QWidget* owner) {
                // The form lives only inside this lambda, so its result is read after the dialog
                // has closed and before the form goes.
                BatchRecordForm form(owner, kind);
                runDialog(form);
                return form.lastSaved;
            },
        .edit =
            [&kind](QWidget* owner, Dataset& records) {
                // The form gets the whole list and not a single row, unlike a new record, which
                // starts without one.
                BatchRecordForm form(owner, kind, &records);
                runDialog(form);
            },
        .remove =
            [&kind](const RowView& row) {
                FormDM->MainConnection->write(
                    [&](Transaction& transaction) { removeAsSeen(transaction, "GSP_" + kind.code, row); });
            },
    };
}

// Turns the chosen type into a test on the key varieties of the given departments. Only 重点养护 gives
// `exists`; any other text gives `not exists`, so the empty choice for all types has to be left
// out by the caller. It refers to Z.YPBM and thus works only within a query that calls its record
// table Z. The added piece has no values, so those of the departments stay in order.
Condition ofMaintenanceType(const QString& type, Condition departments) {
    departments += {"YPBM = Z.YPBM", {}};
    return {QString(type == "重点养护" ? "" : "not ") + "exists (select 1 from GSP_ZDYHPZ where " +
                departments.sql + ")",
            departments.values};
}

// --- key varieties

const QualityRecordKind keyVariety = {
    .name = "TFormGSP_ZDYHPZ_Add",
    .caption = "重点养护品种",
    .table = "GSP_ZDYHPZ",
    .boxes = {{"YPBM", "YPMC"},
              {"TYMC", "YPGG"},
              {"JXMC", "CDMC"},
              {"SCCJ", "YXQX"},
              {"QDRQ", "QDLY"},
              {across("YHZD")},
              {"YHR", "SHR"},
              {across("BZ")}},
    .required = {"BMBM", "YPBM", "YPMC", "QDLY", "YHZD", "QDRQ"},
    .offers = {{"QDLY", always({"拆零药品", "易变质药品", "近效期药品", "摆放时间较长的药品", "中药饮片"})},
               {"YHR", storekeepers()},
               {"SHR", storekeepers()}},
    .drug = {{"YPMC", "TYMC", "YPGG", "JXMC", "CDMC", "SCCJ", "YXQX"}},
};

// The list uses % for all departments, but each new variety is stored under one, so a real
// department must be chosen first. If generating throws, the message of success is never reached.
void generateAfterAsking(QWidget* owner, const QString& department) {
    if (department == "%")
        throw Failure("请先选择具体的[部门]！");
    if (!Confirm(owner, "您确信要根据药品资料中设置的【养护类型】自动生成重点养护品种吗?"))
        return;
    generateKeyVarieties(department);
    MsgBox(owner, "生成成功！", "提示：", QMessageBox::Information);
}

} // namespace

// Has to stand below the lines it takes its caption from, and above the plan lists, which refer to
// it.
const QualityRecordKind maintenancePlan = planOf("YHJH", maintenanceLines.caption, "养护计划单");
const QualityRecordKind displayCheckPlan = planOf("JCJH", displayCheckLines.caption, "陈列药品检查计划单");
const QualityListKind maintenancePlans = planList(maintenancePlan, maintenanceLines);
const QualityListKind displayCheckPlans = planList(displayCheckPlan, displayCheckLines);

// The type of maintenance is not stored in the record: the filter looks at the key varieties as
// they are now. A drug made a key variety today moves its older records to 重点养护 as well. `column`
// is empty because the condition is built by ofMaintenanceType().
const QualityListKind maintenanceRecords =
    recordList(maintenance, "YPYHJL",
               Columns{"CDMC", wide("SCCJ"), "PZWH", storage} + listedBatch +
                   Columns{"KCSL", "YH_WG", "YH_BZ", "YH_ZL", "YH_HJ", "YH_CS", "YH_CL", "YHR", "BZ"},
               {{.name = "ComboBox1",
                 .caption = "养护类型：",
                 .column = {},
                 .choices = {{"", "全部"}, {"常规养护", "常规养护"}, {"重点养护", "重点养护"}},
                 .condition = ofMaintenanceType}});

// CCTJ is not among the entry columns of this record; the list gets it from the drug through the
// join in recordList().
const QualityListKind displayCheckRecords =
    recordList(displayCheck, "YPJCJL",
               Columns{wide("SCCJ"), "PZWH"} + listedBatch +
                   Columns{"KCSL", storage, "WGBZ", "QTZK", "HJWS", "CLFF", "CLJG", "JCR", "BZ"});

// Shows SL where the other two record lists show KCSL, as the entry rows of `tracking` do.
const QualityListKind expiryTracking = recordList(
    tracking, "JXQYPGZJL", Columns{wide("SCCJ"), "PZWH"} + listedBatch + Columns{"SL", "CS", "CZY", "BZ"});

// PZWH and CCTJ are read from the drug, so they follow later changes there. Records are entered
// through the dialog described by keyVariety instead of add and edit functions. The command leaves
// `run` empty and uses runForDepartment, since generating depends on the department and not on a
// selected row.
const QualityListKind keyVarieties = {
    .name = "TFormGSP_ZDYHPZ_List",
    .caption = "重点养护品种",
    .table = "GSP_ZDYHPZ",
    .columns = {"BMMC", hidden("YPBM"), wide("YPMC"), "TYMC", "YPGG", "JXMC", "CDMC", wide("SCCJ"), "PZWH",
                storage, "YXQX", "QDRQ", "QDLY", "YHZD", "YHR", "SHR", "BZ", "CZY"},
    .date = "Z.QDRQ",
    .department = "Z.BMBM",
    .report = "ZDYHPZ",
    .conditions = "GSP_BM_YP",
    .order = "Z.ID",
    .select = "select Z.*, Y.PZWH, Y.CCTJ from GSP_ZDYHPZ Z join BM_YP Y on Y.BM = Z.YPBM",
    .record = &keyVariety,
    .commands = {{.name = "tbGenerate",
                  .icon = "list-add",
                  .text = [](const RowView&) { return QString("自动生成重点养护品种"); },
                  .run = {},
                  .runForDepartment = generateAfterAsking}},
};
