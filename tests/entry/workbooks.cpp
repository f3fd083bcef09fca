// What a window exports, it imports again: records into an empty table, lines into their document. The
// windows say which of them can.
#include "core/data/catalogue.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "demonstration/demonstration.h"
#include "documents/documentform.h"
#include "tests/support/areas.h"
#include "tests/support/run.h"

#include <QAction>
#include <QApplication>
#include <QFileDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>

namespace {

// Rights, passwords and fingerprints leave no program; the rest is written by documents and other windows.
const QStringList notExchanged = {"MM",     "QX_CD",   "QX_DJ",  "QX_BM", "QX_QT", "Fingerprint", "GZJ",
                                  "CBJJ",   "YINSYE",  "YINFYE", "YUSYE", "YUFYE", "WLYE",        "LJXF",
                                  "ZJXFRQ", "XZ_FLAG", "XZ",     "ID",    "XH",    "NB",          "UID"};

QMap<QString, QStringList> textsOf(const Dataset& rows, const QString& key) {
    QMap<QString, QStringList> texts;
    for (int i = 0; i < rows.count(); ++i) {
        QStringList& row = texts[key.isEmpty() ? QString::number(i) : rows.at(i).text(key)];
        for (const Column& column : rows.columns())
            if (!notExchanged.contains(column.name))
                row << column.name + "=" + rows.at(i).text(column.name);
    }
    return texts;
}

QString differences(const QMap<QString, QStringList>& before, const QMap<QString, QStringList>& after) {
    QStringList found;
    for (const auto& [key, row] : before.asKeyValueRange())
        for (int i = 0; i < row.size(); ++i)
            if (const QString now = after[key].value(i); now != row[i])
                found << key + ' ' + row[i] + " > " + now.section('=', 1);
    return found.first(std::min<qsizetype>(found.size(), 20)).join('\n');
}

struct Workbooks : RunOnBothDatabases {
    Workbooks() {
        registerAreasOnce();
        messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Yes; };
        dialogHook = [this](QDialog& dialog) { answer(dialog); };
        fileDialog_.callOnTimeout([this] {
            if (auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget())) {
                dialog->findChild<QLineEdit*>("fileNameEdit")->setText(file_);
                static_cast<QDialog*>(dialog)->accept();
            }
        });
        fileDialog_.start(1);
    }
    ~Workbooks() override {
        messageBoxHook = nullptr;
        dialogHook = nullptr;
    }

    static QAction* command(const QWidget& window, const QString& text) {
        for (QAction* action : window.findChildren<QAction*>())
            if (action->text().startsWith(text + '['))
                return action;
        return nullptr;
    }

    void exportFrom(const QWidget& window) {
        file_ = folder_.filePath(QString("%1.xlsx").arg(++files_));
        command(window, "导出")->trigger();
        EXPECT_TRUE(QFile::exists(file_));
    }
    QString importInto(const QWidget& window) {
        refused_.clear();
        command(window, "导入")->trigger();
        return refused_.join('\n');
    }

private:
    void answer(QDialog& dialog) {
        if (dialog.objectName() != "TFormImportData")
            return dialog.findChild<QPushButton*>("btSave")->click();
        auto* file = dialog.findChild<QLineEdit*>("Edit_File");
        file->setText(file_);
        QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
        QApplication::sendEvent(file, &enter);
        dialog.findChild<QPushButton*>("btImport")->click();
        const Dataset& refused = *dialog.findChild<DataGrid*>("DBGridEh2")->dataset();
        for (int i = 0; i < refused.count(); ++i)
            refused_ << refused.at(i).text("XH") + ' ' + refused.at(i).text("BZ");
    }

    QTemporaryDir folder_;
    QTimer fileDialog_;
    QString file_;
    int files_ = 0;
    QStringList refused_;
};
INSTANTIATE_ON_BOTH(Workbooks);

TEST_P(Workbooks, BringBackWhatWasExported) {
    makeDemonstration();
    int tried = 0;
    for (const WindowEntry& entry : windowEntries()) {
        if (!entry.create || entry.till)
            continue;
        const std::unique_ptr<QWidget> window(entry.create(nullptr));
        if (!command(*window, "导入") || !command(*window, "导出"))
            continue;
        const std::string name = entry.key.toStdString();
        if (auto* form = dynamic_cast<DocumentForm*>(window.get())) {
            const QString table = form->document().header.table();
            const QString number = run->value("select max(ID) from " + table).toString();
            if (number.isEmpty())
                continue;
            run->execute("update " + table + " set SH = 'F', PZH = '' where ID = ?", {number});
            form->showDocument(number);
            const auto before = textsOf(form->document().lines, {});
            exportFrom(*window);
            form->document().lines.removeAll();
            EXPECT_EQ(importInto(*window).toStdString(), "") << name;
            EXPECT_EQ(differences(before, textsOf(form->document().lines, {})).toStdString(), "") << name;
        } else {
            const Dataset& rows = *window->findChild<DataGrid*>("DBGridEh1")->dataset();
            const QString table = rows.table();
            if (table.isEmpty() || rows.isEmpty() || !rows.has("BM"))
                continue;
            // The administrator stays, for somebody must do this.
            const QString where = table == "BM_YG"                   ? " where BM <> '0000'"
                                  : table != "BM_WLDW"               ? ""
                                  : window->objectName() == "FormHY" ? " where DWLX = 3"
                                                                     : " where DWLX <> 3";
            const QString all = "select * from " + table + where;
            const auto before = textsOf(FormDM->MainConnection->select(all, {}, table), "BM");
            exportFrom(*window);
            run->execute("delete from " + table + where);
            const std::unique_ptr<QWidget> empty(entry.create(nullptr));
            EXPECT_EQ(importInto(*empty).toStdString(), "") << name;
            if (QAction* save = command(*empty, "保存"))
                save->trigger();
            EXPECT_EQ(differences(before, textsOf(FormDM->MainConnection->select(all, {}, table), "BM"))
                          .toStdString(),
                      "")
                << name;
        }
        ++tried;
    }
    EXPECT_GE(tried, 10);
}

} // namespace
