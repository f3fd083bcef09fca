/*
 * Fills the quality registers from short texts, each a list of fields with one value or two
 * alternatives. enter makes a record, type puts in each field according to its name or form, and
 * the record is then saved and, where its kind has a notice, approved. tell goes through all the
 * registers twice, once for each alternative, so every register gets two records on different
 * days. Quality files, stored rules, thermometer readings and requests to change master data are
 * made by functions of their own. Requests go through enter as well, and one of them is agreed to
 * after it is made.
 */
#include "gsp/registers/registers.h"
#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "gsp/approvals/approval.h"
#include "gsp/changes/requests.h"
#include "gsp/changes/requestwindows.h"
#include "gsp/registers/climatemonth.h"
#include "gsp/registers/library.h"
#include "masterdata/lookup/search.h"

// The quality registers that are typed in.

namespace {

const QString manager = "0001", pharmacist = "0002", storekeeper = "0006", buyer = "0007";

// The cases are tried in order. A drug or partner is looked up and its first match taken, so the
// code must exist. The link to a parent takes the text as an index, and a leading sign makes it a
// date. The signs come after the names, and plain text is what remains, so no ordinary value may
// begin with + or -.
void type(QualityRecord& record, const QString& field, const QString& text) {
    if (field == "YPBM")
        record.takeDrug(record.findDrugs(text, true).at(0));
    else if (field == "DWBM")
        record.takePartner(FindPartners(text, {.exact = true}).at(0));
    else if (field == record.kind.parent.link)
        record.head().set(field, record.parents().at(text.toInt()).value);
    else if (text.startsWith('+') || text.startsWith('-'))
        record.head().set(field, FormDM->BusinessDate.addDays(text.toInt()).toString(Qt::ISODate));
    else
        record.head().set(field, text);
    // Called after the value is in place, for each field in turn, so that the record can respond
    // to it before the next one is typed.
    record.changed(field);
}

// "XM=甲/乙 NL=30" types 甲 into the first record, 乙 into the second and 30 into both. "+90" and "-90" are
// days from today; a parent is named by its place among those that are offered.
QualityRecord enter(const QualityListKind& list, const QString& entries, int which = 0) {
    QualityRecord record(*list.record);
    record.create();
    // A space ends a field and a slash parts the alternatives, so neither can occur inside a
    // value, which is why long texts use Chinese punctuation. For which = 1, "XM=黄丽/赵强 NL=28/34
    // GWZW=营业员" gives 赵强, 34 and 营业员: a field with one value falls back to its first.
    for (const QString& entry : entries.split(' ')) {
        const QStringList texts = entry.section('=', 1).split('/');
        type(record, entry.section('=', 0, 0), texts.value(which, texts.first()));
    }
    record.save();
    // Kinds without a notice code have nothing to approve and are finished once saved.
    if (!record.kind.notice.code.isEmpty())
        record.approve(true);
    return record;
}

// Order matters in both directions. Fields are typed from left to right, and a register that
// refers to another stands after it: machines before their uses and repairs, instruments before
// calibrations, carriers before drivers, vehicles and transports. An index of 0/1 asks for the
// second parent only in the second round, when two have been entered.
const std::pair<const QualityListKind&, const char*> registers[] = {
    {healthChecks,
     "XM=黄丽/赵强 XB=女/男 NL=28/34 GWZW=营业员 JCXM=胸透、肝功能、皮肤 JCJG=江州市疾控中心 JCJL=合格"},
    {trainingPlans, "PXNR=冷藏药品管理/处方药销售规定 PXFS=集中授课 PXDX=全体员工 SKR=林秀琴"},
    {trainings, "XM=黄丽/赵强 XB=女/男 NL=28/34 PXNR=冷藏药品管理/处方药销售规定 KSCJ=92/88 SKR=林秀琴"},
    {assessments, "ZDMC=药品验收制度/效期管理制度 KHRY=林秀琴 KHBM=门店 ZXQK=记录齐全 KHJL=合格"},
    {pharmacists, "XM=林秀琴/陈国栋 XB=女/男 NL=41/52 SFZH=990101198503120021/990101197408050013 "
                  "ZYZG=执业药师/执业中药师 YXQ=+900"},
    {duties, "XM=林秀琴/陈国栋 FWLX=到岗/离岗"},
    {adverseReactions,
     "BM_BM=ADR001/ADR002 BM_CD=一般 HZ_XM=刘洋/周倩 HZ_XB=男/女 BLFY_SJMC=皮疹/口干 "
     "BLFY_SJMS=服药次日出现，停药两日后消失。 "
     "KYYP1_YPMC=阿莫西林胶囊/多潘立酮片 KYYP1_YF=口服，一日三次 BLFYJG_JG=治愈 BLFY_BGR=林秀琴 FY1=有"},
    {recoveries, "YPBM=01010001/01040003 SCPH=230418/230602 YXQZ=-40/-20 SL=2/1 JBR=黄丽 YS=林秀琴"},
    {foreignMatterChecks, "YPBM=01090003 SCPH=B2611/B2640 QYS=20 BHGS=0 JCR=林秀琴 JCJG=合格"},
    {unfitDrugs, "YPBM=01010001/01040003 SCPH=230418/230602 SCRQ=-770/-750 GJRQ=-700/-690 YXQZ=-40/-20 "
                 "SL=2/1 CLYY=过期失效 CLYJ=报损销毁 JBR=孙建军"},
    {lossApprovals, "BSZS=2/1 BSZE=17.6/12.5 BSYY=过期失效 BGYYJ=已移入不合格品区 ZGYYJ=同意报损"},
    {destructions,
     "YPBM=01010001/01040003 SCPH=230418/230602 YXQZ=-40/-20 SL=2/1 XHFS=焚烧 XHDD=市医疗废物处置中心 "
     "XHRY=孙建军 JDRY=林秀琴"},
    {recalls,
     "YPBM=01010001/01040003 BZGG=盒装 SCPH=240105/240311 YXQZ=+300/+400 SL=6/4 ZHYY=说明书印刷错误"},
    {retrievals, "YPBM=01010001/01040003 BZGG=盒装 SCPH=240105/240311 YXQZ=+300/+400 SL=1 ZHYY=厂家通知召回 "
                 "GMR=李建国/王晓燕"},
    {fillings, "YPBM=030005 SCPH=Y2609/Y2611 ZDSL=500 ZDR=赵强 FHR=陈国栋"},
    {clearings, "YPBM=030005 SCPH=Y2606/Y2609 QDYY=更换批号 QDR=赵强 FHR=陈国栋"},
    {rejections, "YPBM=01060002/02030001 SCPH=C2610/D2608 YXQZ=+400 SL=10/20 JSYY=到货温度超标/外包装破损"},
    {climateSamples,
     "DeviceName=阴凉区/冷藏柜 Temperature=17.5/4.6 Humid=52/48 Measure=无需处理 Recorder=孙建军"},
    {machines, "SBBH=SB01/SB02 SBMC=药品冷藏柜/空调 XHGG=260L/3匹 PZDD=营业厅 FZR=孙建军"},
    {machineUses, "SBID=0/1 SYYY=调节温度 YZQK=正常 CZR=孙建军"},
    {repairs, "SBID=0/1 WXYY=定期保养 WXNR=清洗冷凝器/清洗滤网 WXJG=正常 WXR=孙建军"},
    {instruments, "QJBH=JL01/JL02 QJMC=戥秤/温湿度计 JDZQ=一年 JDDW=江州市计量测试所"},
    {calibrations, "QJID=0/1 JXJJ=年度检定 JXJL=合格 JYY=马骏"},
    {salespeople, "DWBM=10001/1010001 XM=高翔/方敏 ZW=业务员 SQQY=江州市 SQJSRQ=+300"},
    {suppliedDrugs, "DWBM=10001/1010001 YPBM=01010001/01040003 GHRY=高翔/方敏"},
    {carriers, "DWMC=江州安达物流有限公司/江州顺通冷链有限公司 FZR=钱进/冯涛"},
    {drivers, "DWID=0 XM=罗勇/唐军 XB=男 JKZK=健康"},
    {vehicles, "DWID=0 CLMC=厢式货车/冷藏车 CPH=江A10236/江A20871"},
    {transports, "FHDZ=本店 DWBM=2010001/2010002 DWID=0 JSY=罗勇/唐军 CPH=江A10236/江A20871 YPJS=3/2"},
    {saleStops, "YPBM=01010001/01040003 TSYY=外观可疑，待复查"},
    {saleResumptions, "YPBM=01010001/01040003 BZ=复查合格"},
};

// The file is opened by the code of the drug and not created, in contrast to the records made by
// enter.
void openQualityFile(const QString& drug) {
    Approval file(qualityFile);
    file.open(drug);
    file.head().set("GMPZH", "JZ20240018");
    file.head().set("GSPZH", "A-JZ24-0031");
    file.head().set("JDYYMD", "常用品种，跟踪进货质量");
    file.save();
}

void fileRules() {
    storeDocument("药品验收管理制度.txt",
                  "到货药品逐批验收，核对随货同行单、批号和有效期，合格后方可入库。\n");
    storeDocument("药品效期管理制度.txt", "每月检查近效期药品；过期药品立即下架，移入不合格品区。\n");
}

void readThermometers() {
    const QDate today = FormDM->BusinessDate;
    ClimateMonth month;
    month.open("01", today.year(), today.month());
    // Rows count from 0 and days from 1, so row 0 is the first of the month and the last row
    // filled is the business date itself. Later days stay empty.
    for (int day = 0; day < today.day(); ++day)
        for (const QString half : {"SW", "XW"}) {
            const Row row = month.rows.at(day);
            row.set(half + "_JLSJ", half == "SW" ? "09:00" : "15:00");
            // Temperatures run from 16 to 18 in the morning and are one degree higher in the
            // afternoon. On the fifth, day is 4, which gives 16 + 1 = 17 and then 18.
            row.set(half + "_KN_WD", QString::number(16 + day % 3 + (half == "XW")));
            // Multiplying by 7 before taking the remainder scatters the humidity between 48 and
            // 59, so neighbouring days differ. On the fifth it is 48 + 28 % 12 = 52, the same for
            // both halves of the day.
            row.set(half + "_KN_SD", QString::number(48 + day * 7 % 12));
            row.set(half + "_JLR", FormDM->UserName);
        }
    month.save();
}

// It then ends within the days that the expiry warning looks ahead.
void askForShorterAuthorisation() {
    // The present end is read first because the request states the old value, YNR, beside the new
    // one. It is pasted into the text for enter and so must contain no space or slash. The new
    // end, +25, becomes a date 25 days after the business date.
    const QString end =
        FormDM->MainConnection->value("select XQ7 from GSP_FirstEnterprise where DWBM = '1010004'")
            .toString();
    const QString item = "LX=首营企业 BM=1010004 MC=西岭康达医药有限公司 XM=法人授权委托书|有效期限";
    enter(changeRequests, item + " XNR=+25 YNR=" + end);
}

// Finds the request by the highest ID, so it has to run after askForShorterAuthorisation and
// before another request is entered. The events lie twenty minutes apart on the same day, and the
// request for a new contact comes only today.
void agreeToTheNewest() {
    QualityRecord request(*changeRequests.record);
    request.open(FormDM->MainConnection->value("select max(ID) from GSP_SJXGJL"));
    agreeToRequest(request.head());
}

void tell(Story& story) {
    story.atFirst([] { grantToGroup("店长", "QX_CD", {"GSP_SJXGJL_Audit"}); });
    // The first round is twelve days ago and the second three days ago. which is captured by
    // value, so each event keeps its own round, and it picks the alternative in every entry of the
    // table.
    for (const int which : {0, 1})
        story.daysAgo(which == 0 ? 12 : 3, "07:40", pharmacist, [which] {
            for (const auto& [list, entries] : registers)
                enter(list, entries, which);
        });
    for (const char* drug : {"01010001", "01020002"})
        story.daysAgo(9, "10:20", pharmacist, [drug] { openQualityFile(drug); });
    story.daysAgo(14, "09:40", pharmacist, fileRules);
    // Five minutes after the afternoon reading of 15:00, so the last day can have both of its
    // readings.
    story.daysAgo(1, "15:05", storekeeper, readThermometers);
    story.daysAgo(2, "10:40", buyer, askForShorterAuthorisation);
    story.daysAgo(2, "11:00", manager, agreeToTheNewest);
    // Nothing here agrees to this request, in contrast to the one of two days ago.
    story.daysAgo(0, "08:30", buyer, [] {
        enter(changeRequests, "LX=往来单位 BM=10001 MC=江州惠民医药有限公司 XM=联系人 YNR=刘伟 XNR=高翔 "
                              "BGYY=供货方更换业务员");
    });
}

const Chapter chapter("registers", tell);

} // namespace
