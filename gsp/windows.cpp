#include "gsp/windows.h"

#include "core/ui/windows.h"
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
    const QString staff = "GSP质量管理(二)";
    enter(staff, 9131, "YGJKDA", "员工健康档案", healthFile);
    enter(staff, 9132, "YGJKJCHZB", "员工健康检查汇总表", healthChecks);
    enter(staff, 9133, "YGPXJHYLB", "员工培训计划一览表", trainingPlans);
    enter(staff, 9134, "YGPXJL", "员工培训记录", trainings);
    enter(staff, 9135, "ZDJCKHJL", "制度检查考核记录", assessments);
    enter(staff, 9136, "YSXX", "药师信息", pharmacists);
    enter(staff, 9137, "YSZGFWJL", "药师在岗服务记录", duties);
}
