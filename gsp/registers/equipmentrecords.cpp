/*
 * Describes two families of registers as data: machines with their uses and repairs, and
 * instruments with their calibrations. The main record is kept once, and the dependent records
 * point to it by key, SBID or QJID, instead of repeating its particulars. Dependent records are
 * reached in two ways, as details below their machine or instrument and in a list of their own,
 * which joins the main table to show those particulars. Both ways share one record kind, so a
 * change to it shows in both. Shared pieces are copied while the constants are initialised and
 * therefore stand before their users.
 */
#include "gsp/registers/registers.h"

// Machines with their use and repairs, and measuring instruments with their calibrations.

static const QualityRecordKind machine = {
    .name = "TFormGSP_SBXX_Add",
    .caption = "设备信息",
    .table = "GSP_SBXX",
    .boxes = {{"SBBH", "SBMC"},
              {"XHGG", "SCCJ"},
              {"GZJG", "GZRQ"},
              {"QYRQ", "PZDD"},
              {"SBYT", FieldBox{.field = "SYZT",
                                .kind = FieldKind::Combo,
                                .choices = choicesOf({"使用中", "未使用", "不需用"})}},
              {"FZR", "BZ"}},
    .required = {"BMBM", "SBBH", "SBMC"},
};

// Names the main table, the field that holds its key in the dependent record, and the particulars
// to be shown from it. Both machine records copy this value when they are initialised, so it has
// to be defined above them.
static const RecordParent ofMachine = {"GSP_SBXX", "SBID", {"SBBH", "SBMC", "XHGG", "SCCJ", "PZDD"}};

// KSSJ and TZSJ each have two boxes on one field, the second made by timeOf; the lists show each
// as a single column through moment. The particulars SBMC, XHGG, SCCJ and PZDD come from the
// machine and are named in ofMachine.
static const QualityRecordKind machineUse = {
    .name = "TFormGSP_SBSYJL_Add",
    .caption = "设备使用记录",
    .table = "GSP_SBSYJL",
    .boxes = {{across("SBID")},
              {"SBMC", "XHGG"},
              {"SCCJ", "PZDD"},
              {"JLRQ"},
              {"KSSJ", timeOf("KSSJ")},
              {"TZSJ", timeOf("TZSJ")},
              {"SYYY", "YZQK"},
              {"CZR", "BZ"}},
    .required = {"BMBM", "SBID"},
    .offers = {{"CZR", storekeepers()}},
    .parent = ofMachine,
};

// Built like the use of a machine and tied to it by the same SBID. Both WXR and FCR are offered
// from the storekeepers.
static const QualityRecordKind repair = {
    .name = "TFormGSP_SBJXWHJL_Add",
    .caption = "设备检修维护记录",
    .table = "GSP_SBJXWHJL",
    .boxes = {{across("SBID")},
              {"SBMC", "XHGG"},
              {"SCCJ", "PZDD"},
              {"WXRQ", "WXYY"},
              {across("WXNR")},
              {across("WXJG")},
              {"WXR", "FCR"},
              {across("BZ")}},
    .required = {"BMBM", "SBID"},
    .offers = {{"WXR", storekeepers()}, {"FCR", storekeepers()}},
    .parent = ofMachine,
};

// No date is given, as a machine is kept on the list whenever it was bought. The states in the
// ComboBox1 filter must be spelled exactly as the choices of SYZT in the machine's record, since
// they are compared with the stored text; the empty value stands for all of them. The details open
// the same records as the separate lists below.
const QualityListKind machines = {
    .name = "TFormGSP_SBXX_List",
    .caption = "设备台账",
    .table = "GSP_SBXX",
    .columns = {"BMMC", "SBBH", wide("SBMC"), "XHGG", wide("SCCJ"), "GZJG", "GZRQ", "QYRQ", "PZDD", "SBYT",
                "SYZT", "FZR", "CZY", "BZ"},
    .report = "SBTZ",
    .filters =
        {{.name = "Edit1", .caption = "设备编号：", .column = "SBBH"},
         {.name = "Edit2", .caption = "设备名称：", .column = "SBMC"},
         {.name = "ComboBox1",
          .caption = "使用状态：",
          .column = "SYZT",
          .whole = true,
          .choices = {{"", "全部"}, {"使用中", "使用中"}, {"未使用", "未使用"}, {"不需用", "不需用"}}}},
    .record = &machine,
    .details = {{"设备使用记录",
                 {"JLRQ", moment("KSSJ"), moment("TZSJ"), wide("SYYY"), wide("YZQK"), "CZR", wide("BZ")},
                 &machineUse},
                {"设备检修维护记录",
                 {"WXRQ", wide("WXYY"), wide("WXNR"), wide("WXJG"), "WXR", "FCR", "CZY", wide("BZ")},
                 &repair}},
};

// The columns carry the prefix T, so these filters fit only a query that gives the machines that
// alias. Both lists below do so; the list of machines has no join and needs its own filters.
static const QList<QualityFilter> byMachine = {
    {.name = "Edit1", .caption = "设备编号：", .column = "T.SBBH"},
    {.name = "Edit2", .caption = "设备名称：", .column = "T.SBMC"}};

// The machine's columns are picked one by one while the use gives all of its own: thus ID in the
// result is the use's and not the machine's. Department and filters go by the machine, date and
// order by the use, hence the prefixes. The inner join leaves out a use whose machine no longer
// exists.
const QualityListKind machineUses = {
    .name = "TFormGSP_SBSYJL_List",
    .caption = "设备使用记录",
    .table = "GSP_SBSYJL",
    .columns = {"JLRQ", "BMMC", "SBBH", wide("SBMC"), moment("KSSJ"), moment("TZSJ"), wide("SYYY"), "YZQK",
                "CZR", "XHGG", wide("SCCJ"), "PZDD", "CZY", "BZ"},
    .date = "S.JLRQ",
    .period = "本月",
    .department = "T.BMBM",
    .report = "SBSYJL",
    .order = "S.ID",
    .filters = byMachine,
    .select = "select T.BMBM, T.BMMC, T.SBBH, T.SBMC, T.XHGG, T.SCCJ, T.PZDD, S.* "
              "from GSP_SBXX T join GSP_SBSYJL S on S.SBID = T.ID",
    .record = &machineUse,
};

// The same query as for the uses with another dependent table, so the aliases T and S have to keep
// their roles for byMachine and the department to work.
const QualityListKind repairs = {
    .name = "TFormGSP_SBJXWHJL_List",
    .caption = "设备检修维护记录",
    .table = "GSP_SBJXWHJL",
    .columns = {"WXRQ", "BMMC", "SBBH", wide("SBMC"), wide("WXYY"), wide("WXNR"), "WXJG", "WXR", "FCR",
                "XHGG", wide("SCCJ"), "PZDD", "CZY", "BZ"},
    .date = "S.WXRQ",
    .period = "本月",
    .department = "T.BMBM",
    .report = "SBJXWHJL",
    .order = "S.ID",
    .filters = byMachine,
    .select = "select T.BMBM, T.BMMC, T.SBBH, T.SBMC, T.XHGG, T.SCCJ, T.PZDD, S.* "
              "from GSP_SBXX T join GSP_SBJXWHJL S on S.SBID = T.ID",
    .record = &repair,
};

// The particulars QJBH, QJMC, XHGG and SCCJ are shown again with the calibrations, which look them
// up here by QJID.
static const QualityRecordKind instrument = {
    .name = "TFormGSP_JLQJ_Add",
    .caption = "计量器具",
    .table = "GSP_JLQJ",
    .boxes = {{"QJBH", "QJMC"}, {"XHGG", "SCCJ"}, {"CLFW", "FDZ"}, {"ZQDDJ", "JDZQ"}, {across("JDDW")}},
    .required = {"BMBM", "QJBH", "QJMC"},
};

// Has its parent written out in place, as no other record shares it. QJBH is fetched with the
// rest, though the key box QJID is the one that is required.
static const QualityRecordKind calibration = {
    .name = "TFormGSP_JLQJJDJL_Add",
    .caption = "计量器具检定记录",
    .table = "GSP_JLQJJDJL",
    .boxes = {{across("QJID")},
              {"QJMC", "XHGG"},
              {"SCCJ", "JDRQ"},
              {"YSJLH", "JYY"},
              {across("JXJJ")},
              {across("JXJL")}},
    .required = {"BMBM", "QJID"},
    .offers = {{"JYY", storekeepers()}},
    .parent = {"GSP_JLQJ", "QJID", {"QJBH", "QJMC", "XHGG", "SCCJ"}},
};

// The filters need no prefix here, because the list reads a single table. In the list of
// calibrations the same two filters have one.
const QualityListKind instruments = {
    .name = "TFormGSP_JLQJ_List",
    .caption = "计量器具台账",
    .table = "GSP_JLQJ",
    .columns = {"BMMC", "QJBH", wide("QJMC"), "XHGG", wide("SCCJ"), "CLFW", "FDZ", "ZQDDJ", "JDZQ",
                wide("JDDW"), "CZY"},
    .report = "JLQJTZ",
    .filters = {{.name = "Edit1", .caption = "器具编号：", .column = "QJBH"},
                {.name = "Edit2", .caption = "器具名称：", .column = "QJMC"}},
    .record = &instrument,
    .details = {{"计量器具检定记录",
                 {"JDRQ", "YSJLH", wide("JXJJ"), wide("JXJL"), "JYY", "CZY"},
                 &calibration}},
};

// Here Z is the instrument and M the calibration. Only M gives its ID to the result, so a row
// stands for one calibration; an instrument never calibrated doesn't appear, as the join is an
// inner one.
const QualityListKind calibrations = {
    .name = "TFormGSP_JLQJJDJL_List",
    .caption = "计量器具检定记录",
    .table = "GSP_JLQJJDJL",
    .columns = {"JDRQ", "BMMC", "QJBH", wide("QJMC"), "XHGG", wide("SCCJ"), "YSJLH", wide("JXJJ"),
                wide("JXJL"), "JYY", "CZY"},
    .date = "M.JDRQ",
    .period = "本月",
    .department = "Z.BMBM",
    .report = "JLQJJDJL",
    .order = "M.ID",
    .filters = {{.name = "Edit1", .caption = "器具编号：", .column = "Z.QJBH"},
                {.name = "Edit2", .caption = "器具名称：", .column = "Z.QJMC"}},
    .select = "select Z.BMBM, Z.BMMC, Z.QJBH, Z.QJMC, Z.XHGG, Z.SCCJ, M.* "
              "from GSP_JLQJ Z join GSP_JLQJJDJL M on M.QJID = Z.ID",
    .record = &calibration,
};
