/*
 * Edits two kinds of data in one window: the choice lists kept in BM_CF and a handful of ini
 * values. settingGroups() describes the ini values, and forEachSetting() walks that description
 * both to read them into the one row of settings_ and to write them back. The lists are edited one
 * at a time: kind_ says which is wanted, shown_ which one entries_ really holds, and changeList()
 * brings the two together again. save() writes both kinds, the ini values first.
 */
#include "sales/prescriptions/optionsform.h"

#include "core/device/choices.h"
#include "core/rules/context.h"
#include "core/ui/choicebox.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/excelexport.h"
#include "core/ui/fieldform.h"
#include "core/ui/formdialog.h"
#include "core/ui/forms.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/codes.h"
#include "sales/prescriptions/heading.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QFileDialog>
#include <QGroupBox>

namespace {

// The values are the BM codes by which openList() filters and which addEntry() writes; the first
// one is shown when the window opens.
const QList<Choice> lists = {
    {"LY", "处方来源"}, {"LX", "处方类型"}, {"CF", "处方医师"}, {"TP", "调配人员"}, {"BZ", "备    注"}};

struct Setting {
    QString section;
    FieldBox box; // its field is the key
    QString preset = {};
};
struct SettingGroup {
    QString title;
    QList<Setting> settings;
};

// devices is one text split at each "|". A "|" at its end gives an empty last part:
// "DKQ-116D|DKQ-A16D|" yields three texts, the third one blank.
FieldBox deviceBox(const QString& key, const QString& caption, const QString& name, const QString& devices) {
    return {.field = key,
            .caption = caption,
            .kind = FieldKind::Combo,
            .name = name,
            .choices = choicesOf(devices.split('|'))};
}

// The ini holds "0" for the first text and "1" for the second. The preset is "1", so SFLX falls
// back on 现场审方 and YZLX on 密码验证.
Setting mode(const QString& key, const QString& caption, const QString& first, const QString& second) {
    return {"CFD",
            {.field = key,
             .caption = caption,
             .kind = FieldKind::Radio,
             .name = "RadioGroup_" + key,
             .choices = {{"0", first}, {"1", second}}},
            "1"};
}

// Field names must differ across all groups, even between ini sections, because each becomes a
// column of the same settings_ row and the section isn't part of the column name.
QList<SettingGroup> settingGroups() {
    return {{{},
             {{"Public", deviceBox("CaptureDevice", "处方拍照设备：", "ComboBox_CP", captureDevices),
               "普通摄像头"},
              {"Public",
               deviceBox("Fingerprint", "指纹识别设备：", "ComboBox_ZW", QString(fingerprintReaders) + "|")},
              mode("SFLX", "审方模式", "远程审方", "现场审方"),
              mode("YZLX", "验证模式", "指纹验证", "密码验证")}},
            {"身份证阅读设备",
             {{"CFD", deviceBox("XH", "型  号：", "ComboBox_XH", "DKQ-116D|DKQ-A16D|")},
              {"CFD", deviceBox("DK", "端  口：", "ComboBox_DK", cardReaderPorts)}}},
            {"来方提醒功能配置",
             {{"CFD", {.field = "JGSJ", .caption = "间隔时间(秒)：", .name = "Edit_JGSJ"}},
              {"CFD",
               {.field = "Sound",
                .caption = "提示音：",
                .name = "Edit_Sound",
                .button = "btSound",
                .buttonText = "浏览..."}}}}};
}

class TFormZL_CF : public QWidget {
public:
    TFormZL_CF() {
        setObjectName("TFormZL_CF");
        setWindowTitle("选项配置");
        readSettings();
        auto* column = new QVBoxLayout(this);
        column->addWidget(buildCommands());
        auto* parts = new QHBoxLayout;
        column->addLayout(parts, 1);
        parts->addWidget(buildKinds());
        // Needs kind_ from buildKinds(), since the chosen value is the filter of the query.
        openList();
        parts->addWidget(buildGrid(), 1);
        auto* groups = new QVBoxLayout;
        parts->addLayout(groups, 1);
        for (const SettingGroup& group : groups_)
            groups->addWidget(buildSettings(group));
        groups->addStretch();
        EnterAsTab(this);
    }

protected:
    void closeEvent(QCloseEvent* event) override {
        finishSilently(this);
        // An event that isn't accepted keeps the window open. Without changes in the list the
        // question is skipped.
        event->setAccepted(!entries_.hasChanges() || Confirm(this, "数据没有保存，您确信要退出吗"));
    }

private:
    QWidget* buildCommands() {
        auto* commands = new CommandBar(this);
        commands->add("tbAdd", "list-add", "添加行[&A]", [this] { addEntry(); });
        commands->add("tbDelete", "list-remove", "删除行[&D]", [this] {
            if (entries_.current())
                entries_.remove(entries_.current());
        });
        commands->add("tbSave", "document-save", "保存[&S]", [this] { save(); });
        commands->add("tbDC", "document-export", "导出[&O]", [this] {
            // Dereferenced without a check for end(): this relies on the value of kind_ being one
            // of lists, from which the row was built.
            ExportToExcel(this, *grid_, std::ranges::find(lists, kind_->value(), &Choice::value)->text);
        });
        commands->add("tbPrint", "document-print", "打印[&P]",
                      [this] { PrintGrid(this, *grid_, windowTitle()); });
        commands->add("tbExit", "application-exit", "退出[&E]", [this] { close(); });
        return commands;
    }

    QWidget* buildKinds() {
        kind_ = new ChoiceRow(lists, Qt::Vertical);
        kind_->setObjectName("RadioGroup1");
        kind_->setValue(lists.first().value);
        // Connected after the first setValue(), so that presetting the choice can't start
        // changeList() while there is no grid yet.
        connect(kind_, &ChoiceRow::valueChanged, this,
                [this] { attempt(this, {}, [this] { changeList(); }); });
        auto* group = new QGroupBox("  资料类型  ");
        (new QVBoxLayout(group))->addWidget(kind_, 0, Qt::AlignTop);
        return group;
    }

    QWidget* buildGrid() {
        grid_ = new DataGrid(
            &entries_, {{.field = "XH", .editable = true}, {.field = "MC", .width = 220, .editable = true}});
        grid_->setObjectName("DBGridEh1");
        grid_->changed = [](Row entry, const QString&) { SetInitials(entry); };
        grid_->pastEnd = [this] { addEntry(); };
        return grid_;
    }

    QWidget* buildSettings(const SettingGroup& group) {
        QList<QList<FieldBox>> lines;
        for (const Setting& setting : group.settings)
            lines << QList{setting.box};
        auto* form = new FieldForm(&settings_, lines);
        // The name of the button is ignored because the Sound box is the one setting that has a
        // button.
        form->buttonPressed = [this](const QString&) { chooseSound(); };
        auto* frame = new QGroupBox(group.title);
        (new QVBoxLayout(frame))->addWidget(form);
        return frame;
    }

    void forEachSetting(const std::function<void(const Setting&)>& visit) const {
        for (const SettingGroup& group : groups_)
            std::ranges::for_each(group.settings, visit);
    }

    void readSettings() {
        // The row must exist and be current before the loop, which adds a text column for each key
        // and fills it through current().
        settings_.setCurrent(settings_.append());
        forEachSetting([this](const Setting& setting) {
            const QString& key = setting.box.field;
            settings_.addColumn({key, FieldType::Text});
            settings_.current().set(key, FormDM->DefaultIni.text(setting.section, key, setting.preset));
        });
    }

    void chooseSound() {
        QFileDialog dialog(this, "选择提示音", FormDM->DataFolder + "/Sound", "声音文件 (*.wav)");
        dialog.setFileMode(QFileDialog::ExistingFile);
        // Goes into the row only; the ini gets the path with save(). A cancelled dialog leaves the
        // old one.
        if (runDialog(dialog))
            settings_.current().set("Sound", dialog.selectedFiles().first());
    }

    void openList() {
        shown_ = kind_->value();
        entries_.open(*FormDM->MainConnection, "BM_CF", "BM = ?", {shown_}, "XH");
    }

    // When this runs, kind_ already has the new value while entries_ still holds the rows of
    // shown_. If the user doesn't get past the question about saving, kind_ is set back to shown_
    // and the rows stay.
    void changeList() {
        // From the end, so that a removal doesn't shift the rows still to be looked at. New rows
        // without MC go first, or an untouched one would bring up the question about saving.
        for (int i = entries_.count() - 1; i >= 0; --i)
            if (const Row entry = entries_.at(i); entry.isNew() && entry.isEmpty("MC"))
                entries_.remove(entry); // begun by Enter
        if (entries_.hasChanges() &&
            !OfferSaving(this, "数据没有保存，现在保存吗？", [this] { return save(); }))
            return kind_->setValue(shown_);
        openList();
    }

    void addEntry() {
        const Row entry = entries_.append();
        // From shown_ and not from kind_, as the row belongs to the list that is loaded.
        entry.set("BM", shown_);
        // The count already includes the new row: after four entries the fifth gets 5.
        entry.set("XH", entries_.count());
        entries_.setCurrent(entry);
        grid_->focusCell("MC");
    }

    bool save() {
        // Outside the attempt below: the ini values are written whether or not the list can be
        // saved.
        forEachSetting([this](const Setting& setting) {
            FormDM->DefaultIni.set(setting.section, setting.box.field,
                                   settings_.current().text(setting.box.field));
        });
        // The line of a failure is an index into entries_.
        const auto goTo = [this](const CheckFailure& failure) {
            entries_.setCurrent(entries_.at(failure.line));
            grid_->focusCell(failure.field);
        };
        const bool saved = attemptChecked(
            this, "保存失败！", [this] { saveChoices(entries_); }, goTo);
        if (saved)
            MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
        // changeList() goes on to the other list only if this is true.
        return saved;
    }

    const QList<SettingGroup> groups_ = settingGroups();
    Dataset settings_, entries_;
    ChoiceRow* kind_;
    QString shown_; // whose entries
    DataGrid* grid_;
};

} // namespace

void EditPrescriptionOptions(QWidget* owner) {
    TFormZL_CF form;
    showModally(owner, form, {860, 440});
}
