#pragma once

// Quality work that is due on a day of each month. Both keys stand in the section [GSP] of the settings.
struct QualityReminder {
    const char *flag, *day;
    int preset;
    const char *window, *question;
    const char *text, *dayCaption, *flagCaption;
};

inline constexpr QualityReminder qualityReminders[] = {
    {"ExecuteRepairPlan", "RepairPlan_Alert_Days", 1, "GSP_YHJH",
     "今天该制作养护计划了，您打算现在开始制作吗?", "号提醒制作养护计划", "养护计划制作日期",
     "提醒制作养护计划"},
    {"ExecuteRepair", "Repair_Alert_Days", 15, "GSP_YHJL", "今天该做药品养护了，您打算现在开始养护吗?",
     "号提醒进行药品养护(执行养护计划)", "养护计划执行日期", "提醒药品养护"},
    {"ExecuteCheckPlan", "CheckPlan_Alert_Days", 1, "GSP_JCJH",
     "今天该制作陈列药品检查计划了，您打算现在开始制作吗?", "号提醒制作陈列药品检查计划",
     "陈列药品检查计划制作日期", "提醒制作陈列药品检查计划"},
    {"ExecuteCheck", "Check_Alert_Days", 15, "GSP_JCJL", "今天该做陈列药品检查了，您打算现在开始检查吗?",
     "号提醒进行陈列药品检查(执行陈列药品检查计划)", "陈列药品检查计划执行日期", "提醒陈列药品检查"},
};
