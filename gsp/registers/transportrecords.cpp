/*
 * Describes the registers behind a drug delivery: carriers, their drivers and vehicles, and the
 * transport notes that bring them together. Drivers, vehicles and notes all hang on a carrier
 * through DWID, and their lists share one carrier filter. A new note starts with defaults for the
 * current business day; choosing a carrier then narrows the drivers and vehicles on offer and
 * empties those that no longer fit. Removing a note also removes its rows in GSP_YSZT.
 */
#include "core/rules/context.h"
#include "documents/document.h"
#include "gsp/registers/registers.h"
#include "masterdata/lookup/lists.h"

// Who drives the drugs to those who buy them.

static const QualityRecordKind carrier = {
    .name = "TFormGSP_CYDW_Add",
    .caption = "承运单位",
    .table = "GSP_CYDW",
    .boxes = {{across("DWMC")},
              {"FZR", "DH"},
              {across("DZ")},
              {"YSJYXKZ", "YSFWXYBH"},
              {"SWDJZ", "YYZZ"},
              {"ZZJGDMZ", "TSYPYSZZ"},
              {across("BZ")}},
    .required = {"DWMC"},
};

const QualityListKind carriers = {
    .name = "TFormGSP_CYDW_List",
    .caption = "承运单位管理",
    .table = "GSP_CYDW",
    .columns = {wide("DWMC"), "DH", wide("DZ"), "YSJYXKZ", "YSFWXYBH", "SWDJZ", "YYZZ", "ZZJGDMZ", "TSYPYSZZ",
                "CZY", "SHR", "BZ"},
    .department = {},
    .report = "CYDW",
    .found = {"DWMC", "DZ", "DH", "FZR"},
    .record = &carrier,
};

// Shared by drivers, vehicles and notes: DWID points to the carrier, and DWMC is the carrier field
// they take along.
static const RecordParent ofCarrier = {"GSP_CYDW", "DWID", {"DWMC"}, "CYDW"};

// Passed to the filter as a function, so the carriers are read when it is called and not while
// static objects are being set up, when no connection can be counted on. The BM of each choice has
// to match what DWID holds.
static QList<Choice> carrierNames() {
    const Dataset carriers = LoadCarrierList();
    QList<Choice> names;
    for (int i = 0; i < carriers.count(); ++i)
        names.append({carriers.at(i).text("BM"), carriers.at(i).text("MC")});
    return names;
}

static const QualityFilter byCarrier = {.name = "DBLookupComboboxEh_DW",
                                        .caption = "承运单位：",
                                        .column = "DWID",
                                        .whole = true,
                                        .offered = carrierNames};

// DWID is required because the list joins on it: a driver without a carrier would never be listed.
static const QualityRecordKind driver = {
    .name = "TFormGSP_SJXX_Add",
    .caption = "司机信息",
    .table = "GSP_SJXX",
    .boxes = {{across("DWID")}, {"XM", "XB"}, {"SFZH", "JSZH"}, {"JKZK", "PXQK"}, {across("BZ")}},
    .required = {"DWID", "XM"},
    .offers = {{"XB", always({"男", "女"})}},
    .parent = ofCarrier,
};

// Both joined tables have an ID, hence the prefix in `order`. The carrier's name is read from
// GSP_CYDW each time, so a renamed carrier shows here under its new name.
const QualityListKind drivers = {
    .name = "TFormGSP_SJXX_List",
    .caption = "司机信息管理",
    .table = "GSP_SJXX",
    .columns = {GridColumn{.field = "DWMC", .caption = "承运单位", .width = 180}, "XM", "XB", wide("SFZH"),
                wide("JSZH"), "JKZK", wide("PXQK"), "CZY", "SHR", wide("BZ")},
    .department = {},
    .report = "SJXX",
    .order = "S.ID",
    .filters = {byCarrier},
    .select = "select C.DWMC, S.* from GSP_SJXX S join GSP_CYDW C on C.ID = S.DWID",
    .found = {"XM", "XB", "SFZH", "JSZH"},
    .record = &driver,
};

// Like a driver, a vehicle needs its DWID to get through the inner join of the list below.
static const QualityRecordKind vehicle = {
    .name = "TFormGSP_CLXX_Add",
    .caption = "车辆信息",
    .table = "GSP_CLXX",
    .boxes = {{across("DWID")},
              {"CLMC", "CPH"},
              {"CLLX", FieldBox{"CLZK", "车况"}},
              {across("BXQK")},
              {across("BZ")}},
    .required = {"DWID", "CLMC", "CPH"},
    .parent = ofCarrier,
};

const QualityListKind vehicles = {
    .name = "TFormGSP_CLXX_List",
    .caption = "车辆信息管理",
    .table = "GSP_CLXX",
    .columns = {GridColumn{.field = "DWMC", .caption = "承运单位", .width = 180}, "CPH", "CLLX", "CLZK",
                wide("BXQK"), "CZY", "SHR", wide("BZ")},
    .department = {},
    .report = "CLXX",
    .order = "L.ID",
    .filters = {byCarrier},
    .select = "select C.DWMC, L.* from GSP_CLXX L join GSP_CYDW C on C.ID = L.DWID",
    .found = {"CLMC", "CPH", "CLLX", "CLZK", "BXQK"},
    .record = &vehicle,
};

// The note opens with the whole business day as its span: for 5 March, FHRQ is 00:00 and SHRQ
// 23:59 of that day. RQ has the date alone. FHDZ is a required field, and the company's address
// fills it in advance.
static void beginTransport(const Row& note) {
    const QDate today = FormDM->BusinessDate;
    note.set("RQ", today);
    note.set("FHRQ", today.startOfDay());
    note.set("SHRQ", QDateTime(today, QTime(23, 59)));
    note.set("FHDZ", FormDM->CompanyAddress);
}

// FHRQ and SHRQ each have two boxes, one for the day and one for the time, that work on a single
// field. The receiver's name goes to SHDW because DWMC already belongs to the carrier.
static const QualityRecordKind transport = {
    .name = "TFormGSP_YSD_Add",
    .caption = "药品运输单",
    .table = "GSP_YSD",
    .boxes = {{"ID", "RQ"},
              {"YSFS", "YSSX"},
              {"FHRQ", timeOf("FHRQ")},
              {FieldBox{"SHRQ", "拟定收货时间"}, timeOf("SHRQ")},
              {across("FHDZ")},
              {FieldBox{.field = "DWBM", .caption = "收货单位", .span = 2, .nameField = "SHDW"}},
              {across("SHDZ")},
              {across("DWID")},
              {"JSY", "CPH"},
              {"YPJS", "JBR"},
              {across("BZ")}},
    .required = {"FHDZ", "DWBM", "SHDZ", "DWID", "JSY", "CPH"},
    .offers = {{"JSY", storedIn("GSP_SJXX", "XM", "DWID")}, {"CPH", storedIn("GSP_CLXX", "CPH", "DWID")}},
    .partner = {"收货单位", "KH", {{"SHDW", "MC"}, {"SHDZ", "DZ"}}},
    .notice = {"YPYSD"},
    .parent = ofCarrier,
    .begin = beginTransport,
    .changed =
        [](const Row& note, const QString& field) {
            // Every other field returns here, which also stops the changes made below from
            // starting another round.
            if (field != "DWID")
                return;
            // By now DWMC must hold the new carrier's name. The copy stays with the note, so its
            // list needs no join.
            note.set("CYDW", note.text("DWMC"));
            // Naming `transport` inside its own initialiser works because the lambda runs only
            // later. An offer added to this kind is checked here as well: its field is emptied
            // when the offered texts lack the present one. A driver on file for both carriers
            // stays.
            for (const FieldOffer& offer : transport.offers) // driver and vehicle of another carrier
                if (!offer.texts(note).contains(note.text(offer.field)))
                    note.set(offer.field, {});
        },
};

// Both deletions share one transaction, so a note does not go without its GSP_YSZT rows or the
// other way round. The refusal is judged on the stored record rather than on the row in the list,
// which may be out of date.
static void removeTransport(const RowView& note) {
    const QString number = note.text("ID");
    FormDM->MainConnection->write([&](Transaction& transaction) {
        removeAsSeen(transaction, transport.table, note,
                     [](const RowView& stored) { refuse(transport.lockRefusal(stored)); });
        transaction.database().execute("delete from GSP_YSZT where ID = ?", {number});
    });
}

// `remove` puts the function above in charge of deletion; without it the GSP_YSZT rows would not
// be dealt with here.
const QualityListKind transports = {
    .name = "TFormGSP_YSD_List",
    .caption = "药品运输记录",
    .table = "GSP_YSD",
    .columns = {wide("ID"), "RQ", "YPJS", moment("FHRQ"), moment("SHRQ"), wide("FHDZ"), wide("SHDW"),
                wide("SHDZ"), wide("CYDW"), "JBR", "JSY", "CPH", "CZY", "SHR", wide("BZ")},
    .date = "RQ",
    .department = {},
    .report = "YPYSJL",
    .filters = {byCarrier},
    .record = &transport,
    .remove = removeTransport,
};
