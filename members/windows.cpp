/*
 * Enters the member area in the tables the rest of the program works from: windows, dialogs and
 * document kinds. registerMemberWindows() is the single entry point; it sets the hook for asking a
 * member's card, registers the two received document kinds, then the menu entries, and last the
 * dialogs that open a stored document by number.
 */
#include "members/windows.h"

#include "core/ui/windows.h"
#include "documents/received.h"
#include "members/cards/cardentryform.h"
#include "members/labels/labelforms.h"
#include "members/list/levels.h"
#include "members/list/memberform.h"
#include "members/messages/messageforms.h"
#include "members/prices/pricemanager.h"
#include "members/promotions/promotionforms.h"
#include "members/value/documents.h"
#include "members/value/valueforms.h"
#include "members/vouchers/voucherforms.h"

// Empty until the area of sales assigns it; calling an empty std::function throws.
std::function<void(QWidget*, const QString&)> showPurchases;

static void registerReceivedKinds() {
    registerReceivedKind({"CZD", maker<TopUp>()});
    registerReceivedKind({"DFD", maker<Redemption>()});
}

void registerMemberWindows() {
    askMemberCard = InputMemberCard;
    registerReceivedKinds();
    // Both helpers count this on by reference, so the order of the calls fixes the codes: FZ_HY
    // gets 6101, ZL_HYJB 6102, FZ_DJQ 6104. An entry put in between shifts those after it.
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
    // Dialogs hand over run instead of create, as they return no widget.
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
    enter("FZ_DJQ", "代金券管理(&D)", "view-financial-list", cashVoucherWindow);
    enter("FZ_SendSMS", "短信群发(&S)", "mail-send", bulkMessageWindow);
    enter("FZ_PriceManager", "定价管理(&P)", "accessories-calculator", priceManager);
    enter("FZ_ZpcxManager", "赠品促销(&C)", "view-calendar-month", promotionManager);
    enter("FZ_PrintTM", "条码打印(&T)", "view-barcode", barCodeLabelWindow);
    enter("FZ_PrintJQ", "价签打印(&Q)", "document-print", priceTagWindow);

    registerDocumentDialog("CZD_ZB,充值单,会员充值单", showTopUp);
    registerDocumentDialog("DFD_ZB,兑现积分单", showRedemption);
}
