/*
 * Describes the register of pharmacists and that of their hours on duty. A duty record copies sex,
 * age and identity number from the first register when the name changes, and keeps them as its
 * own, so a later correction of the pharmacist doesn't reach records already written.
 */
#include "core/rules/context.h"
#include "gsp/registers/registers.h"
#include "masterdata/lookup/lists.h"

// The licensed pharmacists, and when they are on duty.

static const Offer sexes = always({"男", "女"});

// A new record proposes an expiry 365 days ahead. Across a 29 February that falls one calendar day
// short of a full year.
static const QualityRecordKind pharmacist = {
    .name = "TFormGSP_YSXX_Add",
    .caption = "药师信息",
    .table = "GSP_YSXX",
    .boxes = {{"XM", "XB"}, {"NL", "SFZH"}, {"ZYZG", "ZSBH"}, {"YXQ", "SFGP"}},
    .required = {"BMBM", "XM", "SFZH", "ZYZG"},
    .offers = {{"XB", sexes},
               {"ZYZG", always({"执业药师", "临床执业、助理医师", "口腔执业药师", "中医师"})},
               {"SFGP", always({"是", "否"})}},
    .begin = [](const Row& record) { record.set("YXQ", FormDM->BusinessDate.addDays(365)); },
};

const QualityListKind pharmacists = {
    .name = "TFormGSP_YSXX_List",
    .caption = "药师信息表",
    .table = "GSP_YSXX",
    .columns = {"BMMC", "XM", "XB", "NL", wide("SFZH"), wide("ZYZG"), "ZSBH", "YXQ", "SFGP", "CZY"},
    .report = "YSXX",
    .record = &pharmacist,
};

static void copyPharmacist(const Row& duty, const QString& field) {
    if (field != "XM")
        return;
    // Of several pharmacists with the same name, the one with the lowest ID is taken.
    const Dataset found = FormDM->MainConnection->select(
        "select XB, NL, SFZH from GSP_YSXX where XM = ? order by ID", {duty.text("XM")}, "GSP_YSXX");
    // With an unknown name, the number in SFZH decides: if it is on file, it was left by the
    // pharmacist chosen before and all three fields are emptied. It has to be checked before the
    // loop clears it.
    if (found.isEmpty() && !RecordExists("GSP_YSXX", "SFZH", duty.text("SFZH")))
        return; // he isn't on file, and the rest was typed
    for (const char* copied : {"XB", "NL", "SFZH"})
        duty.set(copied, found.isEmpty() ? QString() : found.at(0).text(copied));
}

static const QualityRecordKind duty = {
    .name = "TFormGSP_YSZGFWJL_Add",
    .caption = "药师在岗服务记录",
    .table = "GSP_YSZGFWJL",
    .boxes = {{FieldBox{"XM", "药师姓名"}, "XB"}, {"NL", "SFZH"}, {"FWSJ", timeOf("FWSJ")}, {"FWLX"}},
    .required = {"BMBM", "XM", "FWLX"},
    .offers = {{"XM", storedIn("GSP_YSXX", "XM")}, {"XB", sexes}, {"FWLX", always({"到岗", "离岗"})}},
    .changed = copyPharmacist,
};

// Reads the copies in its own table, without a join to the pharmacists.
const QualityListKind duties = {
    .name = "TFormGSP_YSZGFWJL_List",
    .caption = "药师在岗服务记录",
    .table = "GSP_YSZGFWJL",
    .columns = {"BMMC", "XM", "XB", "NL", wide("SFZH"), moment("FWSJ"), "FWLX", "CZY"},
    .date = "FWSJ",
    .report = "YSZGFWJL",
    .record = &duty,
};
