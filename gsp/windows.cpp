/*
 * Enters the GSP windows into the application's window registry, under eight submenus of
 * "GSP管理(&G)". Apart from two windows of their own, an entry is data alone: it pairs a menu, a
 * code and a key with a QualityListKind, from which the shared class QualityList builds the window
 * when it is asked for. The same function sets the hook newRejectionReport and gives three records
 * a printed form, so it has to run before anything relies on these windows, on that hook or on
 * those forms.
 */
#include "gsp/windows.h"

#include "core/ui/dialogs.h"
#include "core/ui/windows.h"
#include "gsp/approvals/expirywarning.h"
#include "gsp/changes/requestwindows.h"
#include "gsp/frames/noticeform.h"
#include "gsp/frames/qualityprint.h"
#include "gsp/maintenance/maintenance.h"
#include "gsp/registers/climateform.h"
#include "gsp/registers/registers.h"

void registerGspWindows() {
    // Registers one list window. The entry 9115 below, for example, gets the key "GSP_TSTZ" and
    // the menu path "GSP管理(&G)/GSP购销管理". Each entry has a code and a key of its own; keep it so
    // when adding one.
    const auto enter = [](const QString& menu, int code, const QString& key, const QString& caption,
                          const QualityListKind& kind) {
        // The create function holds a reference to the kind and runs long after this function has
        // returned. So a kind must be an object that lives as long as the registry, not a
        // temporary or a local one.
        registerWindow({.key = "GSP_" + key,
                        .caption = caption,
                        .menu = "GSP管理(&G)/" + menu,
                        .code = code,
                        .create = [&kind](QWidget* parent) { return new QualityList(kind, parent); },
                        .icon = "view-list-details"});
    };
    const QString trade = "GSP购销管理";
    enter(trade, 9198, "SJXGJL", "数据修改记录", changeRequests);
    enter(trade, 9199, "SJXGJL_Audit", "数据修改审批", pendingChangeRequests);
    enter(trade, 9115, "TSTZ", "药品停售通知", saleStops);
    enter(trade, 9116, "JTTZ", "解除停售通知", saleResumptions);
    enter(trade, 9117, "RYZZ", "供货方人员资质", salespeople);
    enter(trade, 9118, "JYPZ", "供货方品种管理", suppliedDrugs);
    enter(trade, 9119, "DOC", "GSP常用文档", documentLibrary);
    // Registered directly, as enter() can only make a QualityList. The prefixes of key and menu
    // have to be repeated by hand here.
    registerWindow({.key = "GSP_ZJGQTX",
                    .caption = "企业证件过期预警",
                    .menu = "GSP管理(&G)/" + trade,
                    .code = 9197,
                    .create = createExpiryWarning,
                    .icon = "view-calendar"});
    const QString drugs = "GSP质量管理(一)";
    enter(drugs, 9121, "YPBLFYBG", "药品不良反应/事件报告", adverseReactions);
    enter(drugs, 9122, "GQYPHSDJB", "过期药品回收登记表", recoveries);
    enter(drugs, 9123, "KJYWJCJL", "可见异物检查记录", foreignMatterChecks);
    enter(drugs, 9124, "BHGYPCLJL", "不合格药品处理记录", unfitDrugs);
    enter(drugs, 9125, "BHGYPBSSPB", "不合格药品报损审批表", lossApprovals);
    enter(drugs, 9126, "BFYPXHB", "报废药品销毁表", destructions);
    enter(drugs, 9127, "YPZHJL", "药品召回记录", recalls);
    // Its caption shortens to the same letters as that of the recalls above, so the 2 keeps the
    // two keys apart.
    enter(drugs, 9128, "YPZHJL2", "药品追回记录", retrievals);
    enter(drugs, 9129, "ZYYPZDFHJL", "中药饮片装斗复核记录", fillings);
    enter(drugs, 9130, "ZYYPQDFHJL", "中药饮片清斗复核记录", clearings);
    enter(drugs, 9120, "YPJSBGD", "药品拒收报告单", rejections);
    // Lets other code open a new rejection report without knowing the form: it calls the hook with
    // the owner of the dialog. The hook isn't bound to the list window registered above.
    newRejectionReport = [](QWidget* owner) { runDialog(*qualityForm(owner, rejectionReport)); };
    const QString staff = "GSP质量管理(二)";
    enter(staff, 9131, "YGJKDA", "员工健康档案", healthFile);
    enter(staff, 9132, "YGJKJCHZB", "员工健康检查汇总表", healthChecks);
    enter(staff, 9133, "YGPXJHYLB", "员工培训计划一览表", trainingPlans);
    enter(staff, 9134, "YGPXJL", "员工培训记录", trainings);
    enter(staff, 9135, "ZDJCKHJL", "制度检查考核记录", assessments);
    enter(staff, 9136, "YSXX", "药师信息", pharmacists);
    enter(staff, 9137, "YSZGFWJL", "药师在岗服务记录", duties);
    // The climate record has a form of its own instead of a list, so it goes round enter(), too;
    // the samples entered after it are an ordinary list again.
    registerWindow({.key = "GSP_WSDJLB",
                    .caption = "温湿度记录表",
                    .menu = "GSP管理(&G)/" + staff,
                    .code = 9138,
                    .create = [](QWidget* parent) { return new ClimateForm(parent); },
                    .icon = "view-calendar"});
    enter(staff, 9139, "WSDCJB", "温湿度采集表", climateSamples);
    const QString equipment = "GSP设备管理";
    enter(equipment, 9141, "SBXX", "设备台账", machines);
    enter(equipment, 9142, "SBSYJL", "设备使用记录", machineUses);
    enter(equipment, 9143, "SBJXWHJL", "设备检修维护记录", repairs);
    enter(equipment, 9144, "JLQJ", "计量器具台账", instruments);
    enter(equipment, 9145, "JLQJJDJL", "计量器具检定记录", calibrations);
    const QString bought = "GSP购进记录";
    enter(bought, 9151, "YPCGJL", "药品采购记录", drugPurchases);
    enter(bought, 9152, "ZYCCGJL", "中药材采购记录", crudeDrugPurchases);
    enter(bought, 9153, "ZYYPCGJL", "中药饮片采购记录", herbalPiecePurchases);
    enter(bought, 9154, "LLYPDHJL", "药品到货记录", arrivals);
    enter(bought, 9155, "GJYPYSJL", "购进药品验收记录", drugAcceptances);
    enter(bought, 9156, "GJBJPYSJL", "购进保健品验收记录", healthProductAcceptances);
    enter(bought, 9157, "GJZYCYSJL", "购进中药材验收记录", crudeDrugAcceptances);
    enter(bought, 9158, "GJZYYPYSJL", "购进中药饮片验收记录", herbalPieceAcceptances);
    enter(bought, 9159, "GJQXYSJL", "购进医疗器械验收记录", deviceAcceptances);
    enter(bought, 9160, "DBYPYSJL", "调拨药品验收记录", transferAcceptances);
    enter(bought, 9161, "GJYPTCJL", "购进药品退出记录", purchaseReturns);
    const QString sold = "GSP销售记录";
    enter(sold, 9171, "YPXSJL", "药品销售记录", drugSales);
    enter(sold, 9172, "XSTHJL", "销售退回记录", drugSaleReturns);
    enter(sold, 9173, "HMHJLFFZJXSDJB", "含特殊药品复方制剂销售登记表", restrictedSales);
    enter(sold, 9174, "QHDJJL", "缺货登记记录", shortages);
    enter(sold, 9175, "YPCLXSJL", "药品拆零销售记录", splitSales);
    enter(sold, 9176, "CFYXSJL", "处方药销售记录", prescriptionSales);
    enter(sold, 9177, "YPCKFHJL", "药品出库复核记录", outboundReviews);
    const QString care = "GSP养护管理";
    enter(care, 9191, "YHJH", "药品养护计划", maintenancePlans);
    enter(care, 9192, "YHJL", "药品养护记录", maintenanceRecords);
    enter(care, 9193, "JCJH", "陈列药品检查计划", displayCheckPlans);
    enter(care, 9194, "JCJL", "陈列药品检查记录", displayCheckRecords);
    enter(care, 9195, "ZDYHPZ", "重点养护品种", keyVarieties);
    enter(care, 9196, "JXQYPGZJL", "近效期药品跟踪记录", expiryTracking);
    const QString transport = "GSP运输管理";
    enter(transport, 9181, "CYDW", "承运单位管理", carriers);
    enter(transport, 9182, "SJXX", "司机信息管理", drivers);
    enter(transport, 9183, "CLXX", "车辆信息管理", vehicles);
    enter(transport, 9184, "YSD", "药品运输记录", transports);

    // The records are reached through pointers of their kinds, so these three kinds must have one.
    printAsForm(adverseReactions.report, *adverseReactions.record);
    printAsForm(lossApprovals.report, *lossApprovals.record);
    // Here the name of the form comes from the notice of the record, not from the kind's report as
    // in the two lines above.
    printAsForm(transports.record->notice.code, *transports.record);
}
