/*
 * Describes single climate measurements: the record kind with its boxes and offers, and the list
 * kind that shows them and refers to it. The department is kept in HouseCode in both, and the
 * offers for device and recorder are tied to that field.
 */
#include "core/rules/context.h"
#include "gsp/registers/registers.h"
#include "masterdata/lookup/lists.h"

// Temperature and humidity, measured at some moment.

static const QualityRecordKind climateSample = {
    .name = "TFormGSP_WSDCJB_Add",
    .caption = "温湿度采集记录",
    .table = "GSP_WSDCJB",
    .boxes = {{across("DeviceName")},
              {"RecordTime", timeOf("RecordTime")},
              {"Temperature", "Humid"},
              {"Measure", "Recorder"}},
    .required = {"HouseCode", "DeviceName", "Temperature", "Humid", "Measure", "Recorder"},
    .offers = {{"DeviceName", storedIn("GSP_WSDCJB", "DeviceName", "HouseCode")},
               {"Measure", always({"无", "通风", "排气", "吸湿", "降温", "升温"})},
               {"Recorder", storekeepers("HouseCode")}},
    .department = "HouseCode",
    .complete =
        [](const Row& sample) {
            // The name is stored beside the code, and the list shows it without looking it up.
            sample.set("HouseName", LookupName("BM_BM", sample.text("HouseCode")));
            sample.set("Operator", FormDM->UserName);
            // The time of entry, by the database's clock; RecordTime is the moment of measuring,
            // which the user enters.
            sample.set("AddTime", FormDM->MainConnection->now());
        },
};

const QualityListKind climateSamples = {
    .name = "TFormGSP_WSDCJB_List",
    .caption = "温湿度采集表",
    .table = "GSP_WSDCJB",
    .columns = {"HouseName", wide("DeviceName"), moment("RecordTime"), "Temperature", "Humid",
                wide("Measure"), "Recorder", "Operator"},
    .date = "RecordTime",
    .dateCaption = "记录日期",
    .department = "HouseCode",
    .report = "WSDCJB",
    .record = &climateSample,
};
