/*
 * Describes the staff registers as data: each list kind names its table, columns and date field
 * and points to the record kind that lays out the form for one entry. There is no logic here; the
 * code that reads these constants does the work. Health checks feed two lists, a general one and
 * one per employee, which share a table and a form, so a change to that form reaches both.
 */
#include "gsp/registers/registers.h"

// Health, training and assessment of the staff.

static const Offer sexes = always({"男", "女"});

// BMBM is required though none of the boxes holds it, so it has to be filled by other means than
// typing it there. GWZW, JCXM and JCJG take their offers from the table the record itself is kept
// in, so a text entered once can be offered again.
static const QualityRecordKind healthCheck = {
    .name = "TFormGSP_YGJKJC_Add",
    .caption = "员工健康检查记录",
    .table = "GSP_YGJKJCJL",
    .boxes =
        {{"XM", "XB"}, {"NL", "JCRQ"}, {"GWZW", "JCXM"}, {"JCJG", "JCJL"}, {across("CQCS")}, {across("BZ")}},
    .required = {"BMBM", "XM"},
    .offers = {{"XB", sexes},
               {"GWZW", storedIn("GSP_YGJKJCJL", "GWZW")},
               {"JCXM", storedIn("GSP_YGJKJCJL", "JCXM")},
               {"JCJG", storedIn("GSP_YGJKJCJL", "JCJG")}},
};

// The list keeps the address of its record kind, not a copy, so both need static lifetime and the
// record has to be declared first.
const QualityListKind healthChecks = {
    .name = "TFormGSP_YGJKJC_List",
    .caption = "企业员工健康检查汇总表",
    .table = "GSP_YGJKJCJL",
    .columns = {"BMMC", "XM", "XB", "NL", "JCRQ", "GWZW", "JCXM", "JCJG", wide("JCJL"), wide("CQCS"), "CZY",
                wide("BZ")},
    .date = "JCRQ",
    .report = "YGJKJCJL",
    .record = &healthCheck,
};

// All checks of one employee, whichever departments he has worked in.
const QualityListKind healthFile = {
    .name = "TFormGSP_YGJKDA_List",
    .caption = "企业员工个人健康档案",
    .table = "GSP_YGJKJCJL",
    .columns = {"JCRQ", wide("JCXM"), wide("JCJG"), wide("JCJL"), wide("CQCS"), wide("BZ")},
    .date = "JCRQ",
    .period = "今年",
    .department = {},
    .report = "YGJKDA",
    .order = "JCRQ",
    .filters = {{.name = "Edit1",
                 .caption = "姓名：",
                 .column = "XM",
                 .whole = true,
                 .required = true,
                 .isPerson = true}},
    .record = &healthCheck,
};

// Designated initialisers must follow the order in which the members are declared; an entry added
// out of order does not compile.
static const QualityRecordKind trainingPlan = {
    .name = "TFormGSP_YGPXJHYLB_Add",
    .caption = "员工培训计划一览表",
    .table = "GSP_YGPXJHYLB",
    .boxes = {{across("PXNR")}, {"PXFS", "PXSJ"}, {"PXDX", "SKR"}, {across("BZ")}},
    .required = {"BMBM", "PXNR"},
};

const QualityListKind trainingPlans = {
    .name = "TFormGSP_YGPXJHYLB_List",
    .caption = "员工培训计划一览表",
    .table = "GSP_YGPXJHYLB",
    .columns = {"BMMC", wide("PXNR"), "PXFS", "PXSJ", wide("PXDX"), "SKR", wide("BZ"), "CZY"},
    .date = "PXSJ",
    .report = "YGPXJHYLB",
    .record = &trainingPlan,
};

// `sexes` serves this form and the health check. It has to stay above both, since objects of one
// file are initialised from top to bottom.
static const QualityRecordKind training = {
    .name = "TFormGSP_YGPXJL_Add",
    .caption = "员工培训记录",
    .table = "GSP_YGPXJL",
    .boxes =
        {{"XM", "XB"}, {"NL", "JSZC"}, {"KSCJ", "SKR"}, {"PXXS", "PXSJ"}, {across("PXNR")}, {across("PXDW")}},
    .required = {"BMBM", "XM"},
    .offers = {{"XB", sexes}},
};

// The name is optional here, while the health file cannot do without one.
const QualityListKind trainings = {
    .name = "TFormGSP_YGPXJL_List",
    .caption = "员工培训记录",
    .table = "GSP_YGPXJL",
    .columns = {"BMMC", "XM", "XB", "NL", "JSZC", "KSCJ", "SKR", "PXXS", wide("PXNR"), "PXSJ", wide("PXDW"),
                "CZY"},
    .date = "PXSJ",
    .report = "YGPXJL",
    .filters = {{.name = "Edit1", .caption = "姓名：", .column = "XM", .isPerson = true}},
    .record = &training,
};

// Three memos bring their own captions; ZGCS and KHJL leave theirs to the default. KHBM is a field
// apart from the required BMBM.
static const QualityRecordKind assessment = {
    .name = "TFormGSP_ZDJCKHJL_Add",
    .caption = "制度检查考核记录",
    .table = "GSP_ZDJCKHJL",
    .boxes = {{"KHRQ", "ZDMC"},
              {"KHRY", "KHBM"},
              {memo("ZXQK", "执行情况")},
              {memo("LSQK", "落实情况")},
              {memo("CZWT", "存在问题")},
              {memo("ZGCS")},
              {memo("KHJL")}},
    .required = {"BMBM", "ZDMC"},
    .offers = {{"KHBM", storedIn("GSP_ZDJCKHJL", "KHBM")}},
};

const QualityListKind assessments = {
    .name = "TFormGSP_ZDJCKHJL_List",
    .caption = "制度检查考核记录",
    .table = "GSP_ZDJCKHJL",
    .columns = {"BMMC", "KHRQ", wide("ZDMC"), "KHRY", "KHBM", wide("ZXQK"), wide("LSQK"), wide("CZWT"),
                wide("ZGCS"), wide("KHJL"), "CZY"},
    .date = "KHRQ",
    .report = "ZDJCKHJL",
    .record = &assessment,
};
