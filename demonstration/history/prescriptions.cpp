// Prescriptions that were reviewed and sold, and today's, one in each state.
#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "sales/prescriptions/heading.h"
#include "sales/prescriptions/prescription.h"
#include "sales/salepayment.h"

#include <QDir>

namespace {

// Drug codes with the directions that tell writes into BM_YP before any prescription is made. The
// order matters because registerPaper fills in the directions for a herbal decoction on a line
// that still has none, so a drug for which that text would be wrong needs an entry here.
const std::pair<const char*, const char*> usages[] = {{"01010001", "口服，每次0.5g，每8小时一次"},
                                                      {"01010002", "口服，每次0.25g，每日三次"},
                                                      {"01010003", "口服，每次0.5g，每日一次，连服三日"},
                                                      {"01010004", "口服，每次0.5g，每日一次"},
                                                      {"01010005", "静脉滴注，每次1g，每日一次"},
                                                      {"01020003", "饭前口服，每次100mg，每日一次"},
                                                      {"01030001", "整片吞服，每次30mg，每日一次"},
                                                      {"01030002", "口服，每次5mg，每日一次"},
                                                      {"01030003", "口服，每次20mg，每晚一次"},
                                                      {"01030004", "口服，每次75mg，每日一次"},
                                                      {"01030005", "口服，每次80mg，每日一次"},
                                                      {"01030006", "发作时舌下含服，每次0.5mg"},
                                                      {"01040001", "晨起口服，每次20mg，每日一次"},
                                                      {"01050002", "雾化吸入，每次1mg，每日两次"},
                                                      {"01050003", "需要时吸入，每次1至2揿"},
                                                      {"01060001", "皮下注射，每日一次，剂量遵医嘱"},
                                                      {"01060002", "餐前皮下注射，剂量遵医嘱"},
                                                      {"01060003", "随餐口服，每次0.5g，每日两次"},
                                                      {"01060004", "随第一口饭嚼服，每次50mg，每日三次"},
                                                      {"030011", "先煎、久煎，用量遵医嘱"}};

// What is written on one prescription. Patient, diagnosis and drugs have to be given, and the
// other fields fall back to the commonest paper. Several constants below fill it by position, so a
// new or moved field would shift their values.
struct Paper {
    QString patient, diagnosis;
    QList<std::pair<QString, int>> drugs;
    QString source = "江州市人民医院", type = "西药处方", doctor = "沈立新";
    QString picture = {};
};

const Paper pressure = {"3010002", "高血压", {{"01030002", 2}, {"01030005", 2}}};
const Paper diabetes = {"3010004",    "2型糖尿病", {{"01060003", 2}}, "东湖社区卫生服务站",
                        "慢病长处方", "顾晓梅"};
// Used twice: sold yesterday, and refused this morning for the same customer.
const Paper infection = {"3010003", "急性扁桃体炎", {{"01010001", 2}}};
const Paper stomach = {"3010003", "胃食管反流", {{"01040001", 2}}, "互联网医院", "西药处方", "韩冬"};
const Paper herbal = {"3010002",  "脾胃气虚", {{"030004", 15}, {"030001", 20}, {"030005", 10}, {"030003", 6}},
                      "本店诊室", "中药处方", "何志平"};
// Fields are named here so that source, type and doctor can be skipped and keep their defaults
// while the picture, which comes last, is still given.
const Paper photographed = {.patient = "3010001",
                            .diagnosis = "高血压、高脂血症",
                            .drugs = {{"01030002", 2}, {"01030003", 2}},
                            .picture = "prescription.jpg"};

const QString cashier = "0004", pharmacist = "0002";

// Copies the paper into a new prescription, saves it and returns its number. No state change is
// made, so this is the first state, and the callers carry it further by that number.
QString registerPaper(const Paper& paper) {
    Prescription prescription(paper.patient);
    prescription.startNew();
    enterHeader(prescription, {{"CFLY", paper.source},
                               {"CFLX", paper.type},
                               {"CFYS", paper.doctor},
                               {"TPRY", "赵强"},
                               {"ZDJG", paper.diagnosis}});
    for (const auto& [drug, quantity] : paper.drugs) {
        const Row line = prescription.appendLine();
        enterCells(prescription, line, {{"YPBM", drug}, {"SL", quantity}});
        // Looked at after the drug is typed, because that is when the line can have received the
        // directions of the drug. Only a line without them gets the text for a decoction.
        if (line.isEmpty("YFYL"))
            enterCells(prescription, line, {{"YFYL", "水煎服，每日一剂"}});
    }
    // The picture is set before the save so that it is stored together with the prescription. An
    // empty name means that the paper has no picture.
    if (!paper.picture.isEmpty())
        prescription.pictures.current().set("PIC1", bundledFile(paper.picture));
    prescription.save();
    return prescription.number();
}

// Opens the prescription afresh by its number for every step, so no object has to be kept between
// the cashier's part and the pharmacist's.
void advance(const QString& number, const StateChange& step) {
    Prescription prescription;
    prescription.open(number);
    prescription.advance(step);
}

// Runs one action as the pharmacist inside an event that belongs to the cashier, with the time
// asked from the connection at that moment.
void byPharmacist(const std::function<void()>& action) {
    actAs(pharmacist, FormDM->MainConnection->now(), action);
}

QString reviewed(const Paper& paper, bool passed = true, const QString& remark = "用法用量适宜") {
    const QString number = registerPaper(paper);
    // The name is read inside the action, while the pharmacist is the acting user. Taken outside,
    // it would be the cashier's, and the verdict would carry the wrong reviewer. The verdict is
    // given straight on the registered prescription, without a submission before it.
    byPharmacist([&] { advance(number, StateChange::verdict({FormDM->UserName, passed, remark})); });
    return number;
}

QString submitted(const Paper& paper) {
    const QString number = registerPaper(paper);
    advance(number, StateChange::submission());
    return number;
}

// Goes the whole way: the paper is registered and passed, and then a cash sale takes it over by
// number. The review has to come first because the sale is handed a number that already exists.
// The number is returned for callers that need the prescription later.
QString sellOn(const Paper& paper) {
    const QString number = reviewed(paper);
    postCounterSale(PaidBy::Cash, [&](Sale& sale) {
        AgreeingAsker asker;
        sale.takePrescription(number, asker);
    });
    return number;
}

void equipWorkstation(const QString& usual) {
    setDefaultPrescription(usual);
    // The folder has to exist before the file can be opened. If it is already there, mkdir merely
    // returns false and the work goes on.
    QDir(FormDM->DataFolder).mkdir("Sound");
    QFile sound(FormDM->DataFolder + "/Sound/你有新的处方了1.wav");
    // NewOnly refuses to open a file that exists, so a sound already in the folder is left as it
    // is, and a second run writes nothing.
    if (sound.open(QIODevice::NewOnly))
        sound.write(bundledFile("notice.wav"));
}

void tell(Story& story) {
    story.atFirst([] {
        for (const auto& [drug, usage] : usages)
            FormDM->MainConnection->execute("update BM_YP set YFYL = ? where BM = ?", {usage, drug});
    });
    // sellOn runs first, as the argument, and the number it returns becomes the default
    // prescription of the workstation. The prescription is therefore sold before it is set as the
    // usual one.
    story.daysAgo(8, "10:20", cashier, [] { equipWorkstation(sellOn(pressure)); });
    story.daysAgo(4, "15:05", cashier, [] { sellOn(diabetes); });
    story.daysAgo(1, "11:30", cashier, [] { sellOn(infection); });
    // This customer will bring his prescription later.
    story.daysAgo(1, "16:10", cashier,
                  [] { postCounterSale(PaidBy::Cash, [](Sale& sale) { enterLine(sale, "01030003"); }); });

    // From here on each event leaves its prescription in another state: passed, refused, taken
    // over by the pharmacist, submitted, and only registered. Adding a further step to one of them
    // would take that state out of the demonstration.
    story.daysAgo(0, "08:05", cashier, [] { reviewed(photographed); });
    story.daysAgo(0, "08:10", cashier, [] { reviewed(infection, false, "未注明青霉素过敏史，请医师确认"); });
    story.daysAgo(0, "08:15", cashier, [] {
        // Submitted by the cashier and taken over by the pharmacist, with no verdict after it, so
        // the review stays under way.
        const QString number = submitted(stomach);
        byPharmacist([&] { advance(number, StateChange::takeOver()); });
    });
    story.daysAgo(0, "08:20", cashier, [] { submitted(diabetes); });
    story.daysAgo(0, "08:25", cashier, [] { registerPaper(herbal); });
}

const Chapter chapter("prescriptions", tell);

} // namespace
