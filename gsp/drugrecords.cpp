/*
 * Describes the register of expired drugs that were taken back, purely as data: one record kind
 * for the dialog and one list over the same table, GSP_GQYPHSDJB. The list points to the record
 * kind, and the column names in both have to be those of the table.
 */
#include "gsp/registers.h"

// Drugs that came back, were called back or must not be sold.

static const QualityRecordKind recovery = {
    .name = "TFormGSP_GQYPHSDJB_Add",
    .caption = "过期药品回收登记",
    .table = "GSP_GQYPHSDJB",
    .boxes = {{"YPBM", "YPMC"},
              {"TYMC", "YPGG"},
              {"JXMC", "SCCJ"},
              {"SCPH", "YXQZ"},
              {"JLDW", "SL"},
              {"HSRQ", "ZSFS"},
              {"JBR", "YS"},
              {"DZ", "BZ"}},
    .required = {"BMBM", "YPBM", "YPMC", "SL"},
    .offers = {{"ZSFS", always({"现金结算", "药品兑换", ""})}},
    .drug = {{"YPMC", "YPGG", "JXMC", "SCCJ", "TYMC", "JLDW"}, "SL"},
};

// CZY is shown here although the dialog has no box for it.
const QualityListKind recoveries = {
    .name = "TFormGSP_GQYPHSDJB_List",
    .caption = "过期药品回收登记表",
    .table = "GSP_GQYPHSDJB",
    .columns = {"BMMC", "HSRQ", "YPBM", wide("YPMC"), "TYMC", "YPGG", "JXMC", wide("SCCJ"), "SCPH", "YXQZ",
                "JLDW", "SL", "ZSFS", "JBR", "YS", "DZ", wide("BZ"), "CZY"},
    .date = "HSRQ",
    .report = "GQYPHSDJB",
    .conditions = "GSP_GQYPHSDJB",
    .record = &recovery,
};
