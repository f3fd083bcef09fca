/*
 * Describes the adverse reaction report as data: a record kind for the dialog and a list kind that
 * points to it, both on the same table. The groups are built first, then the shared offers, then
 * the record that copies them, then the list. They are filled from each other as the program
 * starts, so a part has to stand above the one that uses it.
 */
#include "gsp/registers/registers.h"

// Reports of what a drug did to a patient, in the order of the national form.

static BoxGroup drugPage(const QString& title, const QString& prefix) {
    // The six drug pages differ in title and prefix alone: "KYYP2" and "_PH" give the field
    // KYYP2_PH. A field added here is asked of all six prefixes.
    const auto box = [&](const char* field) { return FieldBox{.field = prefix + field}; };
    return {.title = title,
            .boxes = {{box("_YPMC"), box("_TYMC")},
                      {box("_SCCJ"), box("_PH")},
                      {box("_YF"), box("_QZSJ")},
                      {box("_YYYY")}},
            .isPage = true};
}

static const QList<BoxGroup> patientAndEvent = {
    {"医院信息", {{"YY_YY", "YY_KS"}, {"YY_DH", "YY_BGRQ"}}},
    {"患者信息",
     {{FieldBox{"HZ_XM", "姓名"}, "HZ_XB", "HZ_TZ"},
      {"HZ_CSRQ", "HZ_MZ", "HZ_LXFS"},
      {"HZ_GZDW", "HZ_YHJB", "HZ_BLH"},
      {"HZ_JZS", "HZ_JWS"}}},
    {"不良反应/事件",
     {{FieldBox{"BLFY_SJMC", "事件名称"}, "BLFY_FSRQ"},
      {memo("BLFY_SJMS")},
      {memo("BLFY_QT")},
      {"BLFY_BGR", "BLFY_BGRZY"}}},
    {"不良反应/事件的结果",
     {{FieldBox{"BLFYJG_JG", "结果"}, "BLFYJG_HYZBX"}, {"BLFYJG_ZJSY", "BLFYJG_SWSJ"}}},
};

static const QList<BoxGroup> drugsAndAnalysis = {
    drugPage("可疑药品1", "KYYP1"),
    drugPage("可疑药品2", "KYYP2"),
    drugPage("可疑药品3", "KYYP3"),
    drugPage("并用药品1", "BYYP1"),
    drugPage("并用药品2", "BYYP2"),
    drugPage("并用药品3", "BYYP3"),
    {"对原患疾病的影响", {{FieldBox{"YHJBYX_YX", "影响"}, FieldBox{"YHJBYX_HYZBX", "后遗症表现"}}}},
    {"相关报道及评价",
     {{"BD_GNBD", "BD_GWBD"},
      {"BD_SJPJ", FieldBox{"BD_SJPJ_PJR", "评价人"}},
      {"BD_GJPJ", FieldBox{"BD_GJPJ_PJR", "评价人"}}}},
    {"不良反应/事件分析",
     {{FieldBox{"FY1", "用药与不良反应/事件的出现有无合理的时间关系"}},
      {FieldBox{"FY2", "反应是否符合该药已知的不良反应类型"}},
      {FieldBox{"FY3", "停药或减量后,反应事件是否消失或减轻"}},
      {FieldBox{"FY4", "再次使用可疑药品后是否再次出现同样的反应"}},
      {FieldBox{"FY5", "是否可用并用药的作用等影响来解释"}}}},
};

// Shared by five fields, so a text added here is offered in all of them. FY1, FY4 and FY5 have
// shorter offers of their own.
static const Offer known = always({"有", "无", "不详"});
static const Offer verdicts = always({"肯定", "很可能", "可能", "可能无关", "待评价", "无法评价"});

// BMBM and BM_BM are two fields: the first is required without having a box here, the second has
// one.
static const QualityRecordKind adverseReaction = {
    .name = "TFormGSP_YPBLFYBG_Add",
    .caption = "药品不良反应/事件报告",
    .table = "GSP_YPBLFYBG",
    .boxes = {{"BM_BM", "BM_CD"}},
    .groups = {patientAndEvent, drugsAndAnalysis},
    .required = {"BMBM", "BM_BM"},
    .offers = {{"BM_CD", always({"一般", "严重"})},
               {"HZ_XB", always({"男", "女"})},
               {"HZ_JZS", known},
               {"HZ_JWS", known},
               {"BLFY_BGRZY", always({"医生", "医师", "护士", "其他"})},
               {"BLFYJG_JG", always({"治愈", "好转", "有后遗症", "死亡"})},
               {"YHJBYX_YX", always({"不明显", "病程延长", "病情加重", "导致后遗症", "导致死亡"})},
               {"BD_GNBD", known},
               {"BD_GWBD", known},
               {"BD_SJPJ", verdicts},
               {"BD_GJPJ", verdicts},
               {"FY1", always({"有", "无"})},
               {"FY2", known},
               {"FY3", always({"有", "无", "不详", "未停药或未减药"})},
               {"FY4", always({"有", "无"})},
               {"FY5", always({"有", "无"})}},
};

// Keeps the address of adverseReaction, which is static and so lives as long as the list. The date
// range goes by BLFY_FSRQ, which isn't among the columns.
const QualityListKind adverseReactions = {
    .name = "TFormGSP_YPBLFYBG_List",
    .caption = "药品不良反应/事件报告",
    .table = "GSP_YPBLFYBG",
    .columns = {"BMMC", "BM_BM", "BM_CD", "YY_YY", "YY_KS", "YY_DH", "YY_BGRQ", "HZ_XM", "HZ_XB", "HZ_LXFS",
                "HZ_GZDW", wide("BLFY_SJMC"), wide("BLFY_SJMS"), "CZY"},
    .date = "BLFY_FSRQ",
    .report = "YPBLFYBG",
    .record = &adverseReaction,
};
