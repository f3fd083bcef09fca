#include "gsp/windows.h"

#include "core/ui/windows.h"
#include "gsp/climateform.h"
#include "gsp/registers.h"

void registerGspWindows() {
    const auto enter = [](const QString& menu, int code, const QString& key, const QString& caption,
                          const QualityListKind& kind) {
        registerWindow({.key = "GSP_" + key,
                        .caption = caption,
                        .menu = "GSP管理(&G)/" + menu,
                        .code = code,
                        .create = [&kind](QWidget* parent) { return new QualityList(kind, parent); },
                        .icon = "view-list-details"});
    };
    const QString drugs = "GSP质量管理(一)";
    enter(drugs, 9121, "YPBLFYBG", "药品不良反应/事件报告", adverseReactions);
    enter(drugs, 9122, "GQYPHSDJB", "过期药品回收登记表", recoveries);
    enter(drugs, 9123, "KJYWJCJL", "可见异物检查记录", foreignMatterChecks);
    enter(drugs, 9124, "BHGYPCLJL", "不合格药品处理记录", unfitDrugs);
    enter(drugs, 9125, "BHGYPBSSPB", "不合格药品报损审批表", lossApprovals);
    enter(drugs, 9126, "BFYPXHB", "报废药品销毁表", destructions);
    enter(drugs, 9127, "YPZHJL", "药品召回记录", recalls);
    enter(drugs, 9128, "YPZHJL2", "药品追回记录", retrievals);
    enter(drugs, 9129, "ZYYPZDFHJL", "中药饮片装斗复核记录", fillings);
    enter(drugs, 9130, "ZYYPQDFHJL", "中药饮片清斗复核记录", clearings);
    const QString staff = "GSP质量管理(二)";
    enter(staff, 9131, "YGJKDA", "员工健康档案", healthFile);
    enter(staff, 9132, "YGJKJCHZB", "员工健康检查汇总表", healthChecks);
    enter(staff, 9133, "YGPXJHYLB", "员工培训计划一览表", trainingPlans);
    enter(staff, 9134, "YGPXJL", "员工培训记录", trainings);
    enter(staff, 9135, "ZDJCKHJL", "制度检查考核记录", assessments);
    enter(staff, 9136, "YSXX", "药师信息", pharmacists);
    enter(staff, 9137, "YSZGFWJL", "药师在岗服务记录", duties);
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
}
