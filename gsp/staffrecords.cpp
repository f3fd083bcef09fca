/*
 * Sets out the registers for health checks, training plans, training and assessments as constant
 * tables of settings. They come in pairs: a record kind gives the form's boxes, required fields
 * and offered texts, and a list kind gives the columns, date field and report and points back to
 * that record. The health record is the exception with two lists, so its form serves the general
 * summary as well as the file of one employee. Nothing is computed here; behaviour comes from the
 * code that reads the settings.
 */
#include "gsp/registers.h"

// Health, training and assessment of the staff.

static const Offer sexes = always({"男", "女"});

// Each inner group is one row of the form: two boxes side by side, or a single one with a span of
// 2 that takes the room of both. The offers for GWZW, JCXM and JCJG are drawn from the very table
// this record fills, so they grow with use.
static const QualityRecordKind healthCheck = {
    .name = "TFormGSP_YGJKJC_Add",
    .caption = "员工健康检查记录",
    .table = "GSP_YGJKJCJL",
    .boxes = {{{"XM"}, {"XB"}},
              {{"NL"}, {"JCRQ"}},
              {{"GWZW"}, {"JCXM"}},
              {{"JCJG"}, {"JCJL"}},
              {{.field = "CQCS", .span = 2}},
              {{.field = "BZ", .span = 2}}},
    .required = {{"BMBM"}, {"XM"}},
    .offers = {{"XB", sexes},
               {"GWZW", storedIn("GSP_YGJKJCJL", "GWZW")},
               {"JCXM", storedIn("GSP_YGJKJCJL", "JCXM")},
               {"JCJG", storedIn("GSP_YGJKJCJL", "JCJG")}},
};

// `conditions` has a name of its own that differs from the table's, so the two must not be brought
// into line. The personal health file further down leaves it out, and insists on a whole name
// instead, since part of a name could mix the checks of several people.
const QualityListKind healthChecks = {
    .name = "TFormGSP_YGJKJC_List",
    .caption = "企业员工健康检查汇总表",
    .table = "GSP_YGJKJCJL",
    .columns = {{"BMMC"},
                {"XM"},
                {"XB"},
                {"NL"},
                {"JCRQ"},
                {"GWZW"},
                {"JCXM"},
                {"JCJG"},
                {"JCJL"},
                {"CQCS"},
                {"CZY"},
                {"BZ"}},
    .date = "JCRQ",
    .report = "YGJKJCJL",
    .conditions = "GSP_YGJKJC",
    .record = &healthCheck,
};

// All checks of one employee, whichever departments he has worked in.
const QualityListKind healthFile = {
    .name = "TFormGSP_YGJKDA_List",
    .caption = "企业员工个人健康档案",
    .table = "GSP_YGJKJCJL",
    .columns = {{"JCRQ"}, {"JCXM"}, {"JCJG"}, {"JCJL"}, {"CQCS"}, {"BZ"}},
    .date = "JCRQ",
    .period = "今年",
    .department = {},
    .report = "YGJKDA",
    .order = "JCRQ",
    .filters = {{.name = "Edit1", .caption = "姓名：", .column = "XM", .whole = true, .required = true}},
    .record = &healthCheck,
};

// BMBM has to be present although the form has no box for it; the same holds for the other record
// kinds here.
static const QualityRecordKind trainingPlan = {
    .name = "TFormGSP_YGPXJHYLB_Add",
    .caption = "员工培训计划一览表",
    .table = "GSP_YGPXJHYLB",
    .boxes = {{{.field = "PXNR", .span = 2}},
              {{"PXFS"}, {"PXSJ"}},
              {{"PXDX"}, {"SKR"}},
              {{.field = "BZ", .span = 2}}},
    .required = {{"BMBM"}, {"PXNR"}},
};

// PXSJ is both a column and the field the list is dated by, so renaming it means changing both
// entries and the box in the form.
const QualityListKind trainingPlans = {
    .name = "TFormGSP_YGPXJHYLB_List",
    .caption = "员工培训计划一览表",
    .table = "GSP_YGPXJHYLB",
    .columns = {{"BMMC"}, {"PXNR"}, {"PXFS"}, {"PXSJ"}, {"PXDX"}, {"SKR"}, {"BZ"}, {"CZY"}},
    .date = "PXSJ",
    .report = "YGPXJHYLB",
    .record = &trainingPlan,
};

// XB reuses the `sexes` offer from the top, which keeps the choices equal to those of the health
// check.
static const QualityRecordKind training = {
    .name = "TFormGSP_YGPXJL_Add",
    .caption = "员工培训记录",
    .table = "GSP_YGPXJL",
    .boxes = {{{"XM"}, {"XB"}},
              {{"NL"}, {"JSZC"}},
              {{"KSCJ"}, {"SKR"}},
              {{"PXXS"}, {"PXSJ"}},
              {{.field = "PXNR", .span = 2}},
              {{.field = "PXDW", .span = 2}}},
    .required = {{"BMBM"}, {"XM"}},
    .offers = {{"XB", sexes}},
};

// PXNR and PXDW have the full width in the form but are plain columns here, with no width set.
const QualityListKind trainings = {
    .name = "TFormGSP_YGPXJL_List",
    .caption = "员工培训记录",
    .table = "GSP_YGPXJL",
    .columns = {{"BMMC"},
                {"XM"},
                {"XB"},
                {"NL"},
                {"JSZC"},
                {"KSCJ"},
                {"SKR"},
                {"PXXS"},
                {"PXNR"},
                {"PXSJ"},
                {"PXDW"},
                {"CZY"}},
    .date = "PXSJ",
    .report = "YGPXJL",
    .record = &training,
};

// The five long texts are memos across both columns. A caption is given for three of them; the
// others rely on the default for their field. Just KHBM has offers, taken from earlier
// assessments.
static const QualityRecordKind assessment = {
    .name = "TFormGSP_ZDJCKHJL_Add",
    .caption = "制度检查考核记录",
    .table = "GSP_ZDJCKHJL",
    .boxes = {{{"KHRQ"}, {"ZDMC"}},
              {{"KHRY"}, {"KHBM"}},
              {{.field = "ZXQK", .caption = "执行情况", .kind = FieldKind::Memo, .span = 2}},
              {{.field = "LSQK", .caption = "落实情况", .kind = FieldKind::Memo, .span = 2}},
              {{.field = "CZWT", .caption = "存在问题", .kind = FieldKind::Memo, .span = 2}},
              {{.field = "ZGCS", .kind = FieldKind::Memo, .span = 2}},
              {{.field = "KHJL", .kind = FieldKind::Memo, .span = 2}}},
    .required = {{"BMBM"}, {"ZDMC"}},
    .offers = {{"KHBM", storedIn("GSP_ZDJCKHJL", "KHBM")}},
};

// BMMC and KHBM are separate columns fed by separate fields, so neither can stand in for the
// other.
const QualityListKind assessments = {
    .name = "TFormGSP_ZDJCKHJL_List",
    .caption = "制度检查考核记录",
    .table = "GSP_ZDJCKHJL",
    .columns = {{"BMMC"},
                {"KHRQ"},
                {"ZDMC"},
                {"KHRY"},
                {"KHBM"},
                {"ZXQK"},
                {"LSQK"},
                {"CZWT"},
                {"ZGCS"},
                {"KHJL"},
                {"CZY"}},
    .date = "KHRQ",
    .report = "ZDJCKHJL",
    .record = &assessment,
};
