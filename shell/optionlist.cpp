/*
 * Holds the table of settings that can be changed, each row with its page, caption, storage key,
 * kind and, where needed, a preset and choices. allOptions() joins the fixed rows with two for
 * each reminder of quality work, and builds this list once. The key decides where Options reads
 * and writes a value, and also identifies the value in memory, so no two rows may share one.
 */
#include "shell/optionlist.h"

#include "core/device/choices.h"
#include "core/rules/qualityreminders.h"

namespace {

using enum OptionKind;

// Pages are compared by address, not by text, as Option holds a bare pointer. A row has to use one
// of these constants; a literal with the same characters need not count as the same page.
constexpr char company[] = "单位信息";
constexpr char business[] = "业务规则";
// Its decimals lie in two places: those of quantity, unit price and points are rows of GG_TB_XS,
// while those of sales amounts are the column JD of GG_XTBL.
constexpr char prices[] = "价格与小数";
constexpr char generated[] = "自动生成单据";
constexpr char counter[] = "前台信息";
constexpr char lists[] = "检索与分页";
// The name in a key of this page is what GG_KM is searched by. A caption can be reworded freely,
// but another name in the key means another account.
constexpr char accounts[] = "记帐科目";
// Those of this workstation
constexpr char entry[] = "开单习惯";
// allOptions() looks for the first row with this page to find where the reminders of quality work
// go.
constexpr char reminders[] = "提醒";
constexpr char others[] = "其它";
// Rows of kind Device have an empty preset, because a workstation may have no such device.
constexpr char devices[] = "外部设备";

// The values are names of price fields. The ending _HS marks a price that includes tax;
// optionrules.cpp tests for it when it works out what is paid, so a new value has to follow the
// same pattern.
constexpr char trackedPrices[] = "DJ=单价|DJ_HS=含税单价|YJ=原价|YJ_HS=含税原价";
// The same values as for purchases; only the texts differ, as a selling price may be discounted.
constexpr char trackedSellingPrices[] = "DJ=单价(不打折)|DJ_HS=含税单价(不打折)|YJ=原价|YJ_HS=含税原价";
// Without an equals sign the text shown is also the value.
constexpr char priceNames[] = "成本价|批发价|零售价|会员价|售价一|售价二|售价三|售价四|售价五";

// The part of a key before the first space is the place and the rest is the name: "[POS] DH" gives
// section POS and name DH, "GG_XTBL JD" gives the column JD. A preset stands in for a missing key
// or an empty column, so an empty JD reads as 2. An Integer without a preset may be left empty,
// one with a preset may not. The preset of a local Check is written as in the settings file, 1 and
// not T.
constexpr Option options[] = {
    {company, "单位名称", "GG_XTBL DWMC", Text},
    {company, "单位简称", "GG_XTBL DWJC", Text},
    {company, "单位地址", "GG_XTBL DZ", Text},
    {company, "单位电话", "GG_XTBL DH", Text},
    {company, "经营范围", "GG_XTBL JYFW", Memo},

    {business, "默认供货商", "GG_XTBL DEFAULT_GHS", Supplier},
    {business, "默认客户", "GG_XTBL DEFAULT_KH", Customer},
    {business, "允许负库存", "GG_XTBL ALLOW_FKC", Check},
    {business, "启用GSP流程", "GG_XTBL GspCheck", Check},
    {business, "调拨单需确认收货", "GG_XTBL QR_DBD", Check},
    {business, "必须录入监管码", "GG_XTBL JG_NEED", Check},
    {business, "处方药必须凭处方", "GG_XTBL CF_NEED", Check},
    {business, "兽药处方", "GG_XTBL CF_SY", Check},
    {business, "低于成本价销售时提示", "GG_XTBL TS_AUTO", Check},
    {business, "按供货商限制药品", "GG_XTBL LIMIT_GHS", Check},
    {business, "按部门限制员工", "GG_XTBL Limit_YG", Check},
    {business, "按岗位限制员工", "GG_XTBL Limit_GW", Check},
    {business, "消费多少元积一分", "GG_XTBL JF", Decimal},
    {business, "多少积分兑现一元", "GG_XTBL DX", Decimal},
    {business, "提成率来源", "GG_XTBL TC", List, "0", "0=员工资料|1=药品资料"},

    {prices, "默认税率(%)", "GG_XTBL RT", Decimal},
    {prices, "进价跟踪方式", "GG_XTBL JJ_GZFS", List, "", trackedPrices},
    {prices, "售价跟踪方式", "GG_XTBL SJ_GZFS", List, "", trackedSellingPrices},
    {prices, "入库审核时按加价率更新售价", "GG_XTBL JG_AUTO", Check},
    {prices, "盘点价格", "GG_XTBL DJ_PDD", List, "", priceNames},
    {prices, "数量小数位数", "GG_TB_XS 数量", Places},
    {prices, "单价小数位数", "GG_TB_XS 单价", Places},
    {prices, "积分小数位数", "GG_TB_XS 积分", Places},
    {prices, "销售金额小数位数", "GG_XTBL JD", Places, "2"},

    {generated, "入库审核时生成订货单", "GG_XTBL GenerateDHD", Check},
    {generated, "订货单提前天数", "GG_XTBL GenerateDHD_Days", Integer},
    {generated, "入库审核时生成收货单", "GG_XTBL GenerateSHD", Check},
    {generated, "入库审核时生成验收单", "GG_XTBL GenerateYSD", Check},
    {generated, "后台零售时生成处方", "GG_XTBL GenerateCFD_HT", Check},
    {generated, "前台零售时生成处方", "GG_XTBL GenerateCFD_QT", Check},

    {counter, "广告语", "GG_XTBL Adv_Word", Text},
    {counter, "广告语字体", "GG_XTBL Adv_FontName", Text},
    {counter, "广告语字号", "GG_XTBL Adv_FontSize", Integer},
    {counter, "广告语颜色", "GG_XTBL Adv_FontColor", Text},
    {counter, "通知信息", "GG_XTBL MSG", Memo},

    {lists, "强制分页，按回车键才检索", "GG_XTBL ForcePage", Check},
    {lists, "药品每页最多行数", "GG_XTBL PageSize1", Integer},
    {lists, "往来单位每页最多行数", "GG_XTBL PageSize2", Integer},
    {lists, "会员每页最多行数", "GG_XTBL PageSize5", Integer},
    {lists, "会员卡每页最多行数", "GG_XTBL PageSize6", Integer},
    {lists, "短信群发每页最多行数", "GG_XTBL PageSize7", Integer},

    {accountingPeriods, "启用会计期间", "GG_XTBL QYBJ", Check},
    {accountingPeriods, "会计年度", "GG_XTBL QYND", Year},
    {accountingPeriods, "启用月份", "GG_XTBL QYYF", Month},
    {accountingPeriods, "当前会计期间", "GG_XTBL DQYF", Month},

    {accounts, "现金", "GG_KM 现金", LedgerAccount},
    {accounts, "银行存款", "GG_KM 银行存款", LedgerAccount},
    {accounts, "应收账款", "GG_KM 应收账款", LedgerAccount},
    {accounts, "预付账款", "GG_KM 预付账款", LedgerAccount},
    {accounts, "原材料", "GG_KM 原材料", LedgerAccount},
    {accounts, "库存商品", "GG_KM 库存商品", LedgerAccount},
    {accounts, "待摊费用", "GG_KM 待摊费用", LedgerAccount},
    {accounts, "待处理财产损溢", "GG_KM 待处理财产损溢", LedgerAccount},
    {accounts, "待处理流动资产损溢", "GG_KM 待处理流动资产损溢", LedgerAccount},
    {accounts, "应付账款", "GG_KM 应付账款", LedgerAccount},
    {accounts, "预收账款", "GG_KM 预收账款", LedgerAccount},
    {accounts, "应付工资", "GG_KM 应付工资", LedgerAccount},
    {accounts, "应交税金", "GG_KM 应交税金", LedgerAccount},
    {accounts, "增值税", "GG_KM 增值税", LedgerAccount},
    {accounts, "进项税额", "GG_KM 进项税额", LedgerAccount},
    {accounts, "销项税额", "GG_KM 销项税额", LedgerAccount},
    {accounts, "个人所得税", "GG_KM 个人所得税", LedgerAccount},
    {accounts, "其它应付款", "GG_KM 其它应付款", LedgerAccount},
    {accounts, "组装费用", "GG_KM 组装费用", LedgerAccount},
    {accounts, "本年利润", "GG_KM 本年利润", LedgerAccount},
    {accounts, "生产成本", "GG_KM 生产成本", LedgerAccount},
    {accounts, "主营业务收入", "GG_KM 主营业务收入", LedgerAccount},
    {accounts, "商品销售收入", "GG_KM 商品销售收入", LedgerAccount},
    {accounts, "商品调拨收入", "GG_KM 商品调拨收入", LedgerAccount},
    {accounts, "主营业务成本", "GG_KM 主营业务成本", LedgerAccount},
    {accounts, "主营业务税金及附加", "GG_KM 主营业务税金及附加", LedgerAccount},
    {accounts, "营业费用", "GG_KM 营业费用", LedgerAccount},
    {accounts, "销售人员工资", "GG_KM 销售人员工资", LedgerAccount},
    {accounts, "管理费用", "GG_KM 管理费用", LedgerAccount},
    {accounts, "管理人员工资", "GG_KM 管理人员工资", LedgerAccount},
    {accounts, "财务费用", "GG_KM 财务费用", LedgerAccount},
    {accounts, "现金折扣", "GG_KM 现金折扣", LedgerAccount},

    {entry, "默认结算方式", "[Public] JSFS", List, "",
     "select BM, MC from BM_JSFS where QY_FLAG = 'T' order by BM"},
    {entry, "自动弹出生产批号选择窗口", "[Public] PH_Auto", Check},
    {entry, "参考单据只列出当前往来单位的", "[Public] LIMIT_WLDW", Check},
    {entry, "前台：自动新增单号", "[POS] DH", Check, "1"},
    {entry, "前台：自动弹出钱箱", "[POS] QX", Check},
    {entry, "前台：自动打印小票", "[POS] DY", Check},
    {entry, "前台：相同药品自动累加", "[POS] LJ", Check},
    {entry, "前台：营业员必选", "[POS] BX", Check},

    {reminders, "证件过期提前预警天数", "[Public] Certificates_Alert_Days", Integer, "30"},
    {reminders, "会员生日提前提醒天数", "[Public] Birthdy_Alert_Days", Integer, "0"},

    {others, "药品图片保存在", "[Public] FS", List, "0", "0=数据库|1=图片文件夹"},
    {others, "医保接口类型", "[Public] InterfaceType", List, "无", "无|银海"},
    {others, "地址查询服务", "[Public] IpServiceUrl", Text},
    {others, "交换文件密码", "[JK] FilePassword", Secret},

    {devices, "钱箱弹出方式(端口)", "[Public] QXFS", Device, "", cashDrawerPorts},
    {devices, "钱箱波特率", "[Public] QXBTL", List, "9600", cashDrawerRates},
    {devices, "钱箱控制符(指令)", "[Public] QXSTR", OpenList, "", cashDrawerKicks},
    {devices, "顾客显示屏型号", "[Public] GXType", Device, "", customerDisplays},
    {devices, "顾客显示屏端口", "[Public] GXPort", Device, "", customerDisplayPorts},
    {devices, "读卡器型号", "[Public] CardType", Device, "", cardReaders},
    {devices, "读卡器端口", "[Public] CardPort", Device, "", cardReaderPorts},
    {devices, "摄像头", "[Public] CaptureDevice", List, "普通摄像头", captureDevices},
    {devices, "指纹仪", "[Public] Fingerprint", Device, "", fingerprintReaders},
    {devices, "监管码交换平台所在电脑", "[DrugCode] ServerAddr", OpenList, "无",
     "无|localhost(本机)|127.0.0.1(本机)"},
    {devices, "监管码交换平台接口", "[DrugCode] InterfaceType", List, "1",
     "1=《药品监管系统-零售客户端》|2=《药商》"},
};

} // namespace

// The reminders of quality work come first on their page.
const QList<Option>& allOptions() {
    // Option does not own its texts, so those put together at run time need an owner that lives as
    // long as the list. Nothing may be removed from here or changed later.
    static QByteArrayList texts; // that options point to
    // Filled at the first call and constant from then on, so the address of an element stays good;
    // Options::save() keeps such addresses for a while.
    static const QList<Option> all = [] {
        // The pointer stays valid while texts grows: growing moves the QByteArray objects, but not
        // the characters they point to.
        const auto kept = [](const QByteArray& text) { return texts.emplaceBack(text).constData(); };
        const QByteArray section = "[GSP] ";
        QList<Option> list(std::begin(options), std::end(options));
        // An index and not an iterator, because each insertion would invalidate the iterator. If
        // no row had this page, the index would be the size of the list and the reminders would go
        // to its end.
        auto place =
            std::find_if(list.cbegin(), list.cend(), [](const Option& is) { return is.page == reminders; }) -
            list.cbegin();
        // Advancing the index with each insertion keeps the reminders in their own order, the flag
        // before its days. If the page begins at index 80, the first reminder takes 80 and 81, the
        // second 82 and 83, and the fixed rows move behind them.
        for (const QualityReminder& is : qualityReminders) {
            // Has no preset, so a flag that the settings file lacks reads as off.
            list.insert(place++, {reminders, is.flagCaption, kept(section + is.flag), Check});
            // The preset is a number there but a text in Option, and the text has to be kept like
            // the key.
            list.insert(place++, {reminders, is.dayCaption, kept(section + is.day), Integer,
                                  kept(QByteArray::number(is.preset))});
        }
        return list;
    }();
    return all;
}
