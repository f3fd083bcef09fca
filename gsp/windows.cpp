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
    const QString staff = "GSP质量管理(二)";
    enter(staff, 9131, "YGJKDA", "员工健康档案", healthFile);
    enter(staff, 9132, "YGJKJCHZB", "员工健康检查汇总表", healthChecks);
    enter(staff, 9133, "YGPXJHYLB", "员工培训计划一览表", trainingPlans);
    enter(staff, 9134, "YGPXJL", "员工培训记录", trainings);
    enter(staff, 9135, "ZDJCKHJL", "制度检查考核记录", assessments);
    enter(staff, 9136, "YSXX", "药师信息", pharmacists);
    enter(staff, 9137, "YSZGFWJL", "药师在岗服务记录", duties);
}
