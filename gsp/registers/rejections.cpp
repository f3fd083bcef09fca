/*
 * Describes the report on rejected goods, which three departments comment on and sign in turn, and
 * the list of such reports. The fields of a step end in its number, from YJ1 to RQ3. That number
 * also ties together the boxes, the order of the steps, the loop that withdraws signatures and the
 * list's columns, so a fourth step would have to be added in all of them.
 */
#include "core/rules/context.h"
#include "gsp/frames/signing.h"
#include "gsp/registers/registers.h"

namespace {

// Step 2 gives the opinion YJ2 across two columns, and below it the signature QZ2 with the button
// btQZ2 beside the read-only date RQ2.
BoxGroup stepBoxes(const QString& title, int step) {
    const QString n = QString::number(step);
    return {title,
            {{FieldBox{.field = "YJ" + n, .span = 2}},
             {FieldBox{.field = "QZ" + n, .button = "btQZ" + n, .buttonText = "签字", .pickedOnly = true},
              FieldBox{.field = "RQ" + n, .readOnly = true}}}};
}

// Whoever signs does so for what he sees, and after those before him.
void forgetSigners(const Row& report, const QString& field) {
    bool isChanged = false;
    for (int step = 1; step <= 3 && !field.startsWith("YJ"); ++step) {
        // Once a step isn't open to the user, it and all later ones are withdrawn: if step 1 is
        // open and step 2 isn't, 2 and 3 lose their signatures. Opinions, YJ1 to YJ3, don't start
        // the loop.
        isChanged |= !isOpenToUser(report, step);
        if (isChanged)
            signStep(report, step, {});
    }
}

} // namespace

const QualityRecordKind rejectionReport = {
    .name = "TFormGSP_YPJSBGD_Add",
    .caption = "药品拒收报告单",
    .table = "GSP_YPJSBGD",
    .boxes = {{"YPBM", "YPMC", "TYMC"},
              {"YPGG", "JXMC", "SCCJ"},
              {"PZWH", "GJQY", "JLDW"},
              {"SCPH", "YXQZ", FieldBox{"SL", "数量"}},
              {FieldBox{.field = "JSYY", .span = 3}}},
    .groups = {{stepBoxes("验收部门", 1), stepBoxes("业务部门", 2), stepBoxes("质管部门", 3)}},
    .required = {"BMBM", "YPBM", "YPMC", "SL"},
    .drug = {{"YPMC", "TYMC", "YPGG", "JXMC", "SCCJ", "PZWH", "GJQY", "JLDW"}, "SL"},
    .steps = {{"验收人", "验收岗"}, {"业务部门负责人", "销售岗"}, {"质管部门负责人", "质管岗"}},
    .begin = [](const Row& report) { report.set("RQ1", FormDM->BusinessDate); },
    .changed = forgetSigners,
};

// Dated by RQ1, the date of the first step, which a new report gets at once.
const QualityListKind rejections = {
    .name = "TFormGSP_YPJSBGD_List",
    .caption = "药品拒收报告单",
    .table = "GSP_YPJSBGD",
    .columns = {"BMMC",       hidden("YPBM"), wide("YPMC"), "TYMC", "YPGG", "JXMC",
                wide("SCCJ"), "PZWH",         "GJQY",       "JLDW", "SCPH", GridColumn{"YXQZ", "有效期"},
                "SL",         wide("JSYY"),   "YJ1",        "QZ1",  "RQ1",  "YJ2",
                "QZ2",        "RQ2",          "YJ3",        "QZ3",  "RQ3",  "CZY"},
    .date = "RQ1",
    .dateCaption = "验收日期",
    .report = "YPJSBGD",
    .record = &rejectionReport,
    .undatedToo = true,
};
