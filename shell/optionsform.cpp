#include "shell/optionsform.h"

#include "core/data/failure.h"
#include "core/device/choices.h"
#include "core/rules/context.h"
#include "core/rules/passwords.h"
#include "core/rules/qualityreminders.h"
#include "core/rules/texts.h"
#include "core/ui/choicebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "exchange/insurance/insurance.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/records/accountsform.h"
#include "shell/optionrules.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QScrollArea>
#include <QStackedWidget>
#include <QToolButton>

enum class OptionKind {
    Text,
    Secret, // lies sealed in the settings file
    Memo,
    Check,
    Integer,
    Year,
    Month,
    Decimal,
    Places, // how many decimals
    List,
    OpenList, // takes other texts too
    Device,   // a List; there may be none
    // Codes, with a button to choose one and its name
    Supplier,
    Customer,
    LedgerAccount,
};

struct Option {
    const char* page;
    const char* caption;
    // "GG_XTBL DWMC" is a column of the account set's options; "[Public] JD" a key of the settings file;
    // "GG_KM 现金" the account of that name; "GG_TB_XS 数量" the decimals of those fields.
    const char* key;
    OptionKind kind;
    const char* preset = "";  // of a key that the settings file lacks
    const char* choices = ""; // "value=text|text"; "select …" takes them from the account set
};

namespace {

using enum OptionKind;

constexpr char company[] = "单位信息";
constexpr char business[] = "业务规则";
constexpr char prices[] = "价格与小数";
constexpr char generated[] = "自动生成单据";
constexpr char counter[] = "前台信息";
constexpr char lists[] = "检索与分页";
constexpr char periods[] = "会计期间";
constexpr char accounts[] = "记帐科目";
// Those of this workstation
constexpr char entry[] = "开单习惯";
constexpr char reminders[] = "提醒";
constexpr char others[] = "其它";
constexpr char devices[] = "外部设备";

constexpr char trackedPrices[] = "DJ=单价|DJ_HS=含税单价|YJ=原价|YJ_HS=含税原价";
constexpr char trackedSellingPrices[] = "DJ=单价(不打折)|DJ_HS=含税单价(不打折)|YJ=原价|YJ_HS=含税原价";
constexpr char priceNames[] = "成本价|批发价|零售价|会员价|售价一|售价二|售价三|售价四|售价五";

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

    {periods, "启用会计期间", "GG_XTBL QYBJ", Check},
    {periods, "会计年度", "GG_XTBL QYND", Year},
    {periods, "启用月份", "GG_XTBL QYYF", Month},
    {periods, "当前会计期间", "GG_XTBL DQYF", Month},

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

// The reminders of quality work come first on their page.
const QList<Option>& allOptions() {
    static QByteArrayList texts; // that options point to
    static const QList<Option> all = [] {
        const auto kept = [](const QByteArray& text) { return texts.emplaceBack(text).constData(); };
        const QByteArray section = "[GSP] ";
        QList<Option> list(std::begin(options), std::end(options));
        auto place =
            std::find_if(list.cbegin(), list.cend(), [](const Option& is) { return is.page == reminders; }) -
            list.cbegin();
        for (const QualityReminder& is : qualityReminders) {
            list.insert(place++, {reminders, is.flagCaption, kept(section + is.flag), Check});
            list.insert(place++, {reminders, is.dayCaption, kept(section + is.day), Integer,
                                  kept(QByteArray::number(is.preset))});
        }
        return list;
    }();
    return all;
}

struct Key {
    explicit Key(const Option& option)
        : place(QString(option.key).section(' ', 0, 0)), name(QString(option.key).section(' ', 1)) {}
    bool inFile() const { return place.startsWith('['); }
    QString section() const { return place.mid(1, place.size() - 2); }
    QString place, name;
};

QList<Choice> choicesOf(const Option& option) {
    const QString text = option.choices;
    if (text.startsWith("select")) {
        QList<Choice> choices = choicesOf(FormDM->MainConnection->select(text));
        choices.prepend({"", "第一种现金方式"});
        return choices;
    }
    QList<Choice> choices;
    if (option.kind == Device)
        choices << Choice{"", "无"};
    for (const QString& choice : text.split('|'))
        choices << Choice{choice.section('=', 0, 0), choice.section('=', -1)};
    return choices;
}

QString valueOf(const QWidget* control) {
    if (const auto* check = qobject_cast<const QCheckBox*>(control))
        return check->isChecked() ? "T" : "F";
    if (const auto* choice = qobject_cast<const ChoiceBox*>(control))
        return choice->chosen();
    if (const auto* memo = qobject_cast<const QPlainTextEdit*>(control))
        return memo->toPlainText();
    return qobject_cast<const QLineEdit*>(control)->text().trimmed();
}

QString inFile(const Option& option, const QString& value) {
    if (option.kind == Secret)
        return sealSecret(value, FormDM->DataFolder);
    return option.kind == Check ? (value == "T" ? "1" : "0") : value;
}

const char* tableOf(const Option& option) {
    return option.kind == LedgerAccount ? "BM_KM" : "BM_WLDW";
}

QString integerRefusal(const Option& option, const QString& value) {
    if (value.isEmpty() && !*option.preset)
        return {};
    bool valid = false;
    const int number = value.toInt(&valid);
    if (!valid)
        return QString("[%1]不是合法的整数！").arg(option.caption);
    const Key key(option);
    const SettingRange range = settingRange(key.section(), key.name);
    if (!key.inFile() || range.holds(number))
        return {};
    return QString("[%1]只能是%2到%3！").arg(option.caption).arg(range.least).arg(range.most);
}

QString placesRefusal(const Option& option, const QString& value) {
    if (!QRegularExpression("^[0-4]$").match(value).hasMatch())
        return QString("[%1]只能是0到4！").arg(option.caption);
    const QString name = Key(option).name;
    return name == "单价"   ? priceDecimalsRefusal(value.toInt())
           : name == "数量" ? quantityDecimalsRefusal(value.toInt())
                            : QString();
}

QString refusalOf(const Option& option, const QString& value) {
    switch (option.kind) {
    case Integer:
        return integerRefusal(option, value);
    case Year:
        return value.toInt() >= 1000 && value.toInt() <= 9999
                   ? QString()
                   : QString("[%1]必须是四位数的年份！").arg(option.caption);
    case Month:
        return value.toInt() >= 1 && value.toInt() <= 12
                   ? QString()
                   : QString("[%1]必须介于1至12之间！").arg(option.caption);
    case Decimal:
        if (QString(option.key) == "GG_XTBL DX" && value.toDouble() > 0 && value.toDouble() < 1)
            return QString("[%1]只能是0(不兑现)或不小于1！").arg(option.caption); // money for no points
        return CheckDecimalText(value, option.caption);
    case Places:
        return placesRefusal(option, value);
    case Supplier:
    case Customer:
        return partnerRefusal(value, option.kind == Supplier);
    case LedgerAccount:
        return value.isEmpty() || RecordExists(tableOf(option), "BM", value)
                   ? QString()
                   : QString("[%1]的编码[%2]不存在！").arg(option.caption, value);
    default:
        return {};
    }
}

QWidget* withPicker(const Option& option, QLineEdit* code) {
    const auto choose = [code, kind = option.kind] {
        return kind == LedgerAccount ? ChooseLeafAccount(code, code->text().left(1))
                                     : ChoosePartner(code, kind == Supplier ? "GHS" : "KH");
    };
    auto* row = new QWidget;
    auto* button = new QToolButton;
    button->setText("…");
    auto* name = new QLabel(LookupName(tableOf(option), code->text()));
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(code);
    layout->addWidget(button);
    layout->addWidget(name, 1);
    QObject::connect(code, &QLineEdit::textChanged, name,
                     [name, table = tableOf(option)](const QString& text) {
                         attempt(name, {}, [&] { name->setText(LookupName(table, text)); });
                     });
    QObject::connect(button, &QToolButton::clicked, code, [code, choose] {
        if (const auto chosen = choose())
            code->setText(chosen->code);
    });
    return row;
}

} // namespace

TFormZT_Option::TFormZT_Option(QWidget* parent) : QDialog(parent) {
    setWindowTitle("帐套选项");
    options_.open(*FormDM->MainConnection, "GG_XTBL", "ID = 1");
    if (options_.isEmpty())
        throw Failure("帐套选项表中没有数据！");

    auto* pages = new QListWidget;
    pages->setObjectName("pages");
    pages->setFixedWidth(130);
    auto* stack = new QStackedWidget;
    const auto addHeading = [&](const QString& text) {
        auto* heading = new QListWidgetItem(text, pages);
        heading->setFlags(Qt::NoItemFlags);
        stack->addWidget(new QWidget);
    };
    QHash<QString, QFormLayout*> forms;
    bool isLocal = false;
    for (const Option& option : allOptions()) {
        if (!std::exchange(isLocal, Key(option).inFile()) && isLocal)
            addHeading("── 本机设置 ──");
        QFormLayout*& form = forms[option.page];
        if (!form) {
            pages->addItem(option.page);
            auto* page = new QWidget;
            auto* top = new QVBoxLayout(page);
            top->setContentsMargins(14, 10, 14, 10);
            form = new QFormLayout;
            top->addLayout(form);
            top->addStretch();
            form->setVerticalSpacing(8);
            form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
            auto* area = new QScrollArea;
            area->setWidgetResizable(true);
            area->setFrameShape(QFrame::NoFrame);
            area->setWidget(page);
            stack->addWidget(area);
        }
        const QString value = read(option);
        QWidget* control = makeControl(option, value);
        control->setObjectName(option.key);
        boxes_.push_back({&option, control, value, pages->count() - 1});
        form->addRow(option.kind == Check ? QString() : QString(option.caption) + "：",
                     option.kind >= Supplier ? withPicker(option, static_cast<QLineEdit*>(control))
                                             : control);
    }
    connect(pages, &QListWidget::currentRowChanged, stack, &QStackedWidget::setCurrentIndex);
    pages->setCurrentRow(0);

    auto* middle = new QHBoxLayout;
    middle->addWidget(pages);
    middle->addWidget(stack, 1);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(10, 10, 10, 10);
    layout->setSpacing(10);
    layout->addLayout(middle);
    layout->addWidget(new QLabel("新开的单据按新的选项处理；已经打开的窗口请重新打开。"));
    layout->addWidget(okAndCancel(this, [this] { save(); }));

    auto* forced = findChild<QCheckBox*>("GG_XTBL ForcePage");
    for (const Box& box : boxes_)
        if (QString(box.option->key).startsWith("GG_XTBL PageSize")) {
            box.control->setEnabled(forced->isChecked());
            connect(forced, &QCheckBox::toggled, box.control, &QWidget::setEnabled);
        }
    resize(680, 440);
    EnterAsTab(this);
}

QString TFormZT_Option::read(const Option& option) {
    const Key key(option);
    if (key.inFile()) {
        if (option.kind == Integer || option.kind == Places) // the number that is in force
            return QString::number(
                FormDM->DefaultIni.integer(key.section(), key.name, QString(option.preset).toInt()));
        const QString value = FormDM->DefaultIni.text(key.section(), key.name, option.preset);
        if (option.kind == Secret)
            return openSecret(value, FormDM->DataFolder);
        if (option.kind == Check)
            return value.isEmpty() || value == "0" ? "F" : "T";
        return key.name == "GXType" && value == "无顾显" ? QString() : value;
    }
    if (key.place == "GG_XTBL") {
        const RowView row = options_.at(0);
        if (row.isEmpty(key.name) && *option.preset)
            return option.preset;
        if (option.kind == Check)
            return row.flag(key.name) ? "T" : "F";
        return option.kind == Decimal && !row.isEmpty(key.name) ? QString::number(row.number(key.name))
                                                                : row.text(key.name);
    }
    const bool account = key.place == "GG_KM";
    return FormDM->MainConnection
        ->value(account ? "select KMBM from GG_KM where KMMC = ?" : "select XSW from GG_TB_XS where MC = ?",
                {key.name})
        .toString();
}

QWidget* TFormZT_Option::makeControl(const Option& option, const QString& value) {
    if (option.kind == Check) {
        auto* check = new QCheckBox(option.caption);
        check->setChecked(value == "T");
        return check;
    }
    if (option.kind == List || option.kind == OpenList || option.kind == Device) {
        auto* choice = new ChoiceBox;
        choice->setEditable(option.kind == OpenList);
        choice->setChoices(choicesOf(option));
        choice->setValue(value);
        choice->setSizeAdjustPolicy(QComboBox::AdjustToContents);
        choice->setMinimumWidth(
            std::max(180, choice->sizeHint().width() + 8)); // the hint cuts the last letter
        choice->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
        return choice;
    }
    if (option.kind == Memo) {
        auto* memo = new QPlainTextEdit(value);
        memo->setTabChangesFocus(true);
        memo->setMaximumHeight(96);
        return memo;
    }
    auto* edit = new QLineEdit(value);
    const Key key(option);
    if (option.kind == Secret)
        edit->setEchoMode(QLineEdit::Password);
    else if (option.kind != Text)
        edit->setFixedWidth(option.kind >= Supplier ? 110 : 80);
    if (key.place == "GG_XTBL" && option.kind == Text)
        edit->setMaxLength(options_.column(key.name).width);
    return edit;
}

void TFormZT_Option::check() const {
    bool hasNewPeriod = false;
    for (const Box& box : boxes_) {
        const QString value = valueOf(box.control);
        if (value == box.stored)
            continue;
        if (const QString refusal = refusalOf(*box.option, value); !refusal.isEmpty())
            throw CheckFailure(refusal, Key(*box.option).name);
        hasNewPeriod |= box.option->page == periods;
    }
    const auto number = [this](const char* key) { return findChild<QLineEdit*>(key)->text().toInt(); };
    const int year = number("GG_XTBL QYND"), month = number("GG_XTBL DQYF");
    if (!hasNewPeriod || !findChild<QCheckBox*>("GG_XTBL QYBJ")->isChecked())
        return;
    if (const QString refusal = currentMonthRefusal(QDate(year, month, 1)); !refusal.isEmpty())
        throw CheckFailure(refusal, "DQYF");
    if (month < number("GG_XTBL QYYF"))
        throw CheckFailure("[当前会计期间]不能早于[启用月份]！", "DQYF");
}

// Some options change what customers pay.
bool TFormZT_Option::acceptsPrices() {
    const int decimals = findChild<QLineEdit*>("GG_XTBL JD")->text().toInt();
    const QString questions[] = {
        decimals < FormDM->AmountDecimals ? amountDecimalsQuestion(decimals) : QString(),
        sellingPriceQuestion(valueOf(findChild<QWidget*>("GG_XTBL SJ_GZFS")),
                             findChild<QLineEdit*>("GG_XTBL RT")->text().toDouble())};
    return std::ranges::all_of(
        questions, [this](const QString& question) { return question.isEmpty() || Confirm(this, question); });
}

void TFormZT_Option::reject() {
    const bool isChanged =
        std::ranges::any_of(boxes_, [](const Box& box) { return valueOf(box.control) != box.stored; });
    if (!isChanged || Confirm(this, "数据还没有保存，您确信要退出吗？"))
        QDialog::reject();
}

void TFormZT_Option::save() {
    const auto goTo = [this](const CheckFailure& failure) {
        const auto box =
            std::ranges::find(boxes_, failure.field, [](const Box& box) { return Key(*box.option).name; });
        if (box == boxes_.end())
            return;
        findChild<QListWidget*>("pages")->setCurrentRow(box->page);
        box->control->setFocus();
    };
    if (!attemptChecked(
            this, {}, [this] { check(); }, goTo) ||
        !acceptsPrices())
        return;
    // Only what was changed is written: another workstation may have changed the rest.
    const auto store = [&] {
        FormDM->MainConnection->write([&](Transaction& transaction) {
            transaction.protect(options_);
            for (const Box& box : boxes_)
                if (const QString value = valueOf(box.control); value != box.stored)
                    write(transaction, *box.option, value);
            options_.apply(transaction);
        });
        FormDM->DefaultIni.begin();
        for (const Box& box : boxes_)
            if (const QString value = valueOf(box.control); value != box.stored && Key(*box.option).inFile())
                FormDM->DefaultIni.set(Key(*box.option).section(), Key(*box.option).name,
                                       inFile(*box.option, value));
        FormDM->DefaultIni.commit();
        FormDM->LoadOptions();
    };
    if (attemptChecked(this, "保存失败！", store, goTo)) {
        attempt(this, {}, InitInsurance);
        accept();
    }
}

void TFormZT_Option::write(Transaction& transaction, const Option& option, const QString& value) {
    const Key key(option);
    if (key.place == "GG_XTBL") {
        const bool number = option.kind == Integer || option.kind == Decimal;
        options_.at(0).set(key.name, number && value.isEmpty() ? QVariant() : QVariant(value));
    } else if (key.place == "GG_KM") {
        transaction.database().execute("insert into GG_KM (KMMC, KMBM) values (?, ?) "
                                       "on conflict (KMMC) do update set KMBM = excluded.KMBM",
                                       {key.name, value});
    } else if (key.place == "GG_TB_XS") {
        transaction.database().execute("update GG_TB_XS set XSW = ? where MC = ?", {value.toInt(), key.name});
    }
}
