/*
 * Edits the settings of the till and stores them in the ini file behind FormDM->DefaultIni. The
 * constructor builds a box for each setting and notes it in settings_ with its key; the check
 * boxes go to switches_. save() walks both lists, writing boxes to the section Public and switches
 * to POS. Saving does not bring the values into force: done() reloads the options on closing,
 * which also takes back what testDrawer() put into FormDM for a trial.
 */
#include "pos/parametersform.h"

#include "core/device/choices.h"
#include "core/print/receipt.h"
#include "core/rules/context.h"
#include "core/ui/choicebox.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "exchange/insurance/insurance.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QPushButton>

namespace {

struct Switch {
    const char *name, *caption, *key;
    bool preset;
};
// preset is the state shown while the file has no value for the key. The order counts: save()
// pairs each entry with the check box at the same index.
constexpr Switch switches[] = {
    {"CheckBox1", "自动新增单号", "DH", true},  {"CheckBox2", "自动弹出钱箱", "QX", false},
    {"CheckBox3", "自动打印小票", "DY", false}, {"CheckBox4", "相同药品自动累加", "LJ", false},
    {"CheckBox5", "营业员必选", "BX", false},
};

QList<Choice> offered(const char* texts) {
    return choicesOf(QString(texts).split('|'));
}

struct Group {
    Group(const QString& caption, int boxWidth)
        : frame(new QGroupBox(caption)), form(new QFormLayout(frame)), boxWidth(boxWidth) {
        form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
        form->setFormAlignment(Qt::AlignRight |
                               Qt::AlignTop); // its boxes stand under those of the group above
        form->setFieldGrowthPolicy(QFormLayout::FieldsStayAtSizeHint);
    }
    // frame must stay before form: members are initialised in the order declared, and form is
    // built on frame.
    QGroupBox* frame;
    QFormLayout* form;
    int boxWidth;
};

} // namespace

TFormSetupPosCS::TFormSetupPosCS(QWidget* parent) : QDialog(parent) {
    setWindowTitle("参数配置");
    // Every box made here is noted in settings_, so save() writes it without further code. The box
    // is returned so that the caller can adjust it, as the settlement method does.
    const auto add = [this](const Group& group, const QString& caption, const QString& name, const char* key,
                            const QList<Choice>& choices, const QString& value) {
        auto* box = new ChoiceBox;
        box->setObjectName(name);
        box->setEditable(true);
        box->setChoices(choices);
        box->setValue(value);
        box->setFixedWidth(group.boxWidth);
        group.form->addRow(caption, box);
        settings_ << Setting{key, box};
        return box;
    };
    const IniFile& ini = FormDM->DefaultIni;

    const Group general("常规配置", 285);
    // Offers the methods flagged T, sorted by code. QList<Choice>(1) puts one blank choice before
    // them, which stands for none.
    const Dataset methods =
        FormDM->MainConnection->select("select BM, MC from BM_JSFS where QY_FLAG = 'T' order by BM");
    // Documents need one that exists, or none.
    add(general, "结算方式：", "DBLookupComboboxEh_JSFS", "JSFS", QList<Choice>(1) + choicesOf(methods),
        FormDM->DefaultSettlementCode)
        ->setEditable(false);
    add(general, "医保接口类型：", "ComboBox_YB", "InterfaceType", choicesOf({"无", "银海"}),
        FormDM->InterfaceType);

    const Group drawer("钱箱配置", 285);
    add(drawer, "弹出方式(端口)：", "ComboBox_QX_FS", "QXFS", offered(cashDrawerPorts), FormDM->QXFS);
    add(drawer, "波特率：", "ComboBox_QX_BTL", "QXBTL", offered(cashDrawerRates), FormDM->QXBTL);
    add(drawer, "控 制 符(指令)：", "ComboBox_QX_KZF", "QXSTR", offered(cashDrawerKicks), FormDM->QXSTR);
    auto* test = new QPushButton("测试钱箱");
    test->setObjectName("BitBtn_Test");
    // A push button in a QDialog would otherwise take Enter as a click, and here Enter moves on
    // like Tab.
    test->setAutoDefault(false);
    connect(test, &QPushButton::clicked, this, &TFormSetupPosCS::testDrawer);
    drawer.form->addRow({}, test);

    const Group display("顾显配置", 150);
    add(display, "型号：", "ComboBox_GX_XH", "GXType", offered(customerDisplays),
        FormDM->CustomerDisplayType);
    add(display, "端口：", "ComboBox_GX_DK", "GXPort", offered(customerDisplayPorts),
        FormDM->CustomerDisplayPort);

    // Read straight from the section Public, where save() puts them, and not from FormDM like the
    // boxes above.
    const Group reader("磁卡.IC卡读写器配置", 150);
    add(reader, "型号：", "ComboBox_Card_XH", "CardType", offered(cardReaders),
        ini.text("Public", "CardType"));
    add(reader, "端口：", "ComboBox_Card_DK", "CardPort", offered(cardReaderPorts),
        ini.text("Public", "CardPort"));

    auto* layout = new QGridLayout(this);
    layout->setContentsMargins(12, 12, 12, 12);
    layout->setSpacing(10);
    layout->addWidget(general.frame, 0, 0);
    layout->addWidget(drawer.frame, 1, 0);
    layout->addWidget(display.frame, 0, 1);
    layout->addWidget(reader.frame, 1, 1);
    layout->addWidget(makeSwitches(), 0, 2, 2, 1);
    layout->addLayout(makeButtons(), 2, 0, 1, 3);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    EnterAsTab(this);
}

QWidget* TFormSetupPosCS::makeSwitches() {
    auto* group = new QGroupBox("个性配置");
    auto* checks = new QVBoxLayout(group);
    for (const Switch& wanted : switches) {
        auto* check = new QCheckBox(wanted.caption);
        check->setObjectName(wanted.name);
        check->setChecked(FormDM->DefaultIni.flag("POS", wanted.key, wanted.preset));
        checks->addWidget(check);
        switches_ << check;
    }
    checks->addStretch();
    return group;
}

QLayout* TFormSetupPosCS::makeButtons() {
    auto* save = new QPushButton("保存[&O]");
    save->setObjectName("BitBtn1");
    save->setAutoDefault(false);
    connect(save, &QPushButton::clicked, this, &TFormSetupPosCS::save);
    auto* exit = new QPushButton("退出[&E]");
    exit->setObjectName("BitBtn2");
    exit->setAutoDefault(false);
    connect(exit, &QPushButton::clicked, this, &TFormSetupPosCS::reject);
    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(save);
    buttons->addWidget(exit);
    return buttons;
}

void TFormSetupPosCS::save() {
    if (!attempt(this, "保存失败！", [&] {
            IniFile& ini = FormDM->DefaultIni;
            // Writes between begin() and commit(); an exception on the way skips the commit and
            // the message of success.
            ini.begin();
            for (const Setting& setting : std::as_const(settings_))
                ini.set("Public", setting.key, setting.box->chosen());
            for (int i = 0; i < switches_.size(); ++i)
                ini.set("POS", switches[i].key, switches_[i]->isChecked());
            ini.commit();
        }))
        return;
    MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
}

// With what the boxes show, saved or not; closing loads the stored settings again.
void TFormSetupPosCS::testDrawer() {
    // Found by the object names given in the constructor; a name changed there must be changed
    // here too, or findChild returns null.
    FormDM->QXFS = findChild<ChoiceBox*>("ComboBox_QX_FS")->chosen();
    FormDM->QXSTR = findChild<ChoiceBox*>("ComboBox_QX_KZF")->chosen();
    FormDM->QXBTL = findChild<ChoiceBox*>("ComboBox_QX_BTL")->chosen();
    attempt(this, "弹出钱箱失败！", [] { OpenCashDrawer(); });
}

// Exit and the window's close button both come here through reject(). LoadOptions() goes first, so
// that the insurance is set up after the stored interface type is loaded. A failure in either is
// caught by attempt, and the dialog still closes.
void TFormSetupPosCS::done(int result) {
    attempt(this, {}, [] {
        FormDM->LoadOptions();
        InitInsurance();
    });
    QDialog::done(result);
}
