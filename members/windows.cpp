#include "members/windows.h"

#include "core/ui/windows.h"
#include "members/list/levels.h"
#include "members/list/memberform.h"
#include "members/value/valueforms.h"

std::function<void(QWidget*, const QString&)> showPurchases;

void registerMemberWindows() {
    int code = 6101; // of the navigator's links
    const auto enter = [&](const QString& key, const QString& caption, const QString& icon,
                           QWidget* (*create)(QWidget*)) {
        registerWindow({.key = key,
                        .caption = caption,
                        .menu = "辅助管理(&F)",
                        .code = code++,
                        .create = create,
                        .icon = icon});
    };
    const auto enterDialog = [&](const QString& key, const QString& caption, void (*run)(QWidget*)) {
        registerWindow({.key = key,
                        .caption = caption,
                        .menu = "辅助管理(&F)",
                        .code = code++,
                        .run = run,
                        .icon = "view-list-text"});
    };
    enter("FZ_HY", "会员管理(&H)", "user-group-properties", memberWindow);
    enterDialog("ZL_HYJB", "会员级别(&J)", showLevels);
    enterDialog("ZL_CZLX", "充值类型(&L)", showTopUpTypes);

    registerDocumentDialog("CZD_ZB,充值单,会员充值单", showTopUp);
    registerDocumentDialog("DFD_ZB,兑现积分单", showRedemption);
}
