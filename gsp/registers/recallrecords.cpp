/*
 * Builds two nearly equal registers from a pair of functions, which derive form, table and report
 * names from one code. The retrieval then changes its copy of the record: it treats the quantity
 * differently and works out what is still missing. The records are made before the lists, which
 * keep their addresses.
 */
#include "gsp/registers/registers.h"

// Drugs that a manufacturer calls back (召回), and those that the pharmacy fetches back itself (追回). Both
// are recorded alike, apart from the enterprise.

static QualityRecordKind recallRecord(const QString& code, const QString& caption, const char* enterprise) {
    // The code YPZHJL gives the form TFormGSP_YPZHJL_Add and the table GSP_YPZHJL; enterprise is
    // the name of a field, ZHQY or DWMC, not that of a firm.
    return {
        .name = "TFormGSP_" + code + "_Add",
        .caption = caption + "登记",
        .table = "GSP_" + code,
        .boxes = {{"YPBM", "YPMC"},
                  {"TYMC", "BZGG"},
                  {"PZWH", "SCCJ"},
                  {"SCPH", "YXQZ"},
                  {"JLDW", "SL"},
                  {"ZHRQ", enterprise},
                  {across("ZHYY")},
                  {"WZHSL", "WZHYY"},
                  {"XSSL", "XSRQ"},
                  {memo("GMR")},
                  {"SFZCYLSG"}},
        .required = {"BMBM", "YPBM", "YPMC", "TYMC", "BZGG", "PZWH", "SL", "ZHYY"},
        .offers = {{"SFZCYLSG", always({"否", "是"})}},
        .drug = {.fields = {"YPMC", "BZGG", "PZWH", "SCCJ", "TYMC", "JLDW"},
                 .quantity = "SL",
                 .batch = {"YXQZ", "SL", "WZHSL", "XSSL", "XSRQ", "GMR"}},
    };
}

static QualityListKind recallList(const QString& code, const QString& caption, const char* enterprise,
                                  const QualityRecordKind& record) {
    // Keeps the address of the record it is given, so that must be a constant of the file and
    // never a temporary.
    return {
        .name = "TFormGSP_" + code + "_List",
        .caption = caption,
        .table = "GSP_" + code,
        .columns = {"BMMC",      "ZHRQ",       hidden("YPBM"), wide("YPMC"), "TYMC", "BZGG",
                    "PZWH",      wide("SCCJ"), "SCPH",         "YXQZ",       "JLDW", "SL",
                    enterprise,  wide("ZHYY"), "WZHSL",        "WZHYY",      "XSSL", "XSRQ",
                    wide("GMR"), "SFZCYLSG",   "CZY"},
        .date = "ZHRQ",
        .report = code,
        .record = &record,
    };
}

static const QualityRecordKind recall = recallRecord("YPZHJL", "药品召回记录", "ZHQY");
static const QualityRecordKind retrieval = [] {
    // Changed as a copy, so the recall keeps SL among its batch fields.
    QualityRecordKind kind = recallRecord("YPZHJL2", "药品追回记录", "DWMC");
    kind.drug.batch.removeOne("SL"); // what is in stock hasn't been fetched back
    kind.drug.fetchedBack = true;
    kind.changed = [](const Row& record, const QString& field) {
        // With 10 sold and 7 fetched back, 3 are missing; with 12 fetched back the result is 0,
        // not -2. Without a sold quantity, WZHSL stays as entered.
        if (field == "SL" && record.number("XSSL") > 0)
            record.set("WZHSL", std::max(0.0, snapped(record.number("XSSL") - record.number("SL"))));
    };
    return kind;
}();
const QualityListKind recalls = recallList("YPZHJL", "药品召回记录", "ZHQY", recall);
const QualityListKind retrievals = recallList("YPZHJL2", "药品追回记录", "DWMC", retrieval);
