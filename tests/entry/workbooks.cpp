// What a window exports, it imports again, also when somebody has typed it anew: records into an empty table,
// lines into their document. The windows say which of them can.
#include "core/data/catalogue.h"
#include "core/excel/excelreader.h"
#include "core/excel/excelwriter.h"
#include "core/rules/login.h"
#include "core/rules/rounding.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "demonstration/demonstration.h"
#include "documents/documentform.h"
#include "masterdata/dialogs.h"
#include "masterdata/pickers/importcolumns.h"
#include "tests/support/areas.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/run.h"

#include <QAction>
#include <QApplication>
#include <QFileDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPushButton>
#include <QRandomGenerator>
#include <QTimer>

namespace {

// Rights, passwords and fingerprints leave no program; the rest is written by documents and other windows, or
// follows.
const QStringList notExchanged = {"MM",    "QX_CD", "QX_DJ", "QX_BM",    "QX_QT",      "Fingerprint",
                                  "FX",    "GZJ",   "CBJJ",  "YINSYE",   "YINFYE",     "YUSYE",
                                  "YUFYE", "WLYE",  "LJXF",  "ZJXFRQ",   "XZ_FLAG",    "XZ",
                                  "KCSL",  "ZPCX",  "YJ",    "YJ_HS",    "ZK",         "ID",
                                  "XH",    "NB",    "UID",   "FZ_HY DQ", "XS_XSD PHLY"};

// With a key, rows are found again whatever their order; without one the row number is the key, so
// the order counts too. Rows sharing a key are appended to one list. Each cell carries its
// column's name, which expectSame() takes off again.
QMap<QString, QStringList> textsOf(const Dataset& rows, const QString& key) {
    QMap<QString, QStringList> texts;
    for (int i = 0; i < rows.count(); ++i) {
        QStringList& row = texts[key.isEmpty() ? QString::number(i) : rows.at(i).text(key)];
        for (const Column& column : rows.columns())
            row << column.name + "=" + rows.at(i).text(column.name);
    }
    return texts;
}

// Compares cell by cell by position, so both sides need the same columns in the same order. A row
// that is gone gives empty texts and shows up as changed; a row that is only in after goes
// unnoticed. An exception holds for a field everywhere, or, like "FZ_HY DQ", in one window.
void expectSame(const QString& window, const QMap<QString, QStringList>& before,
                const QMap<QString, QStringList>& after) {
    QStringList found;
    for (const auto& [key, row] : before.asKeyValueRange())
        for (int i = 0; i < row.size(); ++i)
            if (const QString now = after[key].value(i), field = row[i].section('=', 0, 0);
                now != row[i] && !notExchanged.contains(field) &&
                !notExchanged.contains(window + ' ' + field))
                found << key + ' ' + row[i] + " > " + now.section('=', 1);
    EXPECT_TRUE(found.isEmpty())
        << window.toStdString() << '\n'
        << found.first(std::min<qsizetype>(found.size(), 20)).join('\n').toStdString();
}

// As other programs and people write it.
QString looks(const QVariant& cell, QRandomGenerator& random) {
    static const QStringList days{"yyyy-MM-dd", "yyyy.M.d", "yyyy/M/d", "yyyy年M月d日"};
    if (cell.typeId() == QMetaType::QDate || cell.typeId() == QMetaType::QDateTime)
        return cell.toDate().toString(days[random.bounded(days.size())]);
    if (cell.typeId() != QMetaType::Double && cell.typeId() != QMetaType::LongLong)
        return cell.toString();
    QString plain = ShortestNumber(cell.toDouble());
    // 1234.5 becomes "￥1,234.5000", "1234.500000 " with a trailing blank, full-width digits, or
    // stays plain. Adding 0xFEE0 turns "1" (U+0031) into "１" (U+FF11), and the point and minus
    // sign likewise. The first form rounds to four decimals, so finer values would not survive it.
    switch (random.bounded(4)) {
    case 0:
        return "￥" + QLocale(QLocale::English).toString(cell.toDouble(), 'f', 4);
    case 1:
        return QString::number(cell.toDouble(), 'f', 6) + ' ';
    case 2:
        for (QChar& letter : plain) // full width
            letter = QChar(letter.unicode() + 0xFEE0);
        return plain;
    default:
        return plain;
    }
}

// Exports and imports wait for dialogs, so the answers are set up beforehand: message boxes get
// Yes, the program's dialogs go to answer(), and the file dialog is filled in by a timer. They
// share file_, the workbook that is written or read next.
struct Workbooks : RunOnBothDatabases {
    Workbooks() {
        registerAreasOnce();
        messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Yes; };
        dialogHook = [this](QDialog& dialog) { answer(dialog); };
        fileDialog_.callOnTimeout([this] {
            if (auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget())) {
                dialog->findChild<QLineEdit*>("fileNameEdit")->setText(file_);
                // QFileDialog makes accept() protected while it is public in QDialog, hence the
                // cast. The call is virtual and still reaches the file dialog's own version.
                static_cast<QDialog*>(dialog)->accept();
            }
        });
        fileDialog_.start(1);
    }
    ~Workbooks() override {
        // The dialog hook holds a pointer to this fixture and must not outlive it.
        messageBoxHook = nullptr;
        dialogHook = nullptr;
    }

    // The bracket after the text makes the label match in full, so a longer label with the same
    // beginning is not taken. The result can be null, and exportFrom() and importInto() use it
    // unchecked.
    static QAction* command(const QWidget& window, const QString& text) {
        for (QAction* action : window.findChildren<QAction*>())
            if (action->text().startsWith(text + '['))
                return action;
        return nullptr;
    }

    // Makes the new name the current one, 1.xlsx, then 2.xlsx and so on, so whatever comes next
    // works on the latest workbook and none is overwritten.
    QString newFile() { return file_ = folder_.filePath(QString("%1.xlsx").arg(++files_)); }
    void exportFrom(const QWidget& window) {
        newFile();
        command(window, "导出")->trigger();
        EXPECT_TRUE(QFile::exists(file_));
    }
    // Only the first sheet is searched, and a cell has to equal the text as a whole.
    bool fileHolds(const QString& text) const {
        return std::ranges::any_of(readExcel(file_)[0].rows,
                                   [&](const QVariantList& row) { return row.contains(text); });
    }
    // Replaces the current workbook by one in which each cell is text, written as looks() draws
    // it. The old one must be read before newFile() changes file_.
    void typeAnew() {
        const QList<QVariantList> cells = readExcel(file_)[0].rows;
        Dataset sheet;
        QList<ExcelColumn> titles;
        // Rows can differ in length, so columns are added until the longest fits: rows of three
        // and five cells give five columns.
        for (const QVariantList& row : cells)
            while (titles.size() < row.size()) {
                titles << ExcelColumn{columnLetter(int(titles.size())), "#"};
                sheet.addColumn({titles.last().field, FieldType::Text});
            }
        for (const QVariantList& row : cells) {
            const Row typed = sheet.append();
            for (int i = 0; i < row.size(); ++i)
                typed.set(titles[i].field, looks(row[i], random_));
        }
        TCovExcel{sheet, titles, newFile(), {}}.Export();
    }
    // answer() fills refused_ while the import runs, so the result has one line for each refused
    // row, and an empty text means that all were taken.
    QString importInto(const QWidget& window) {
        refused_.clear();
        command(window, "导入")->trigger();
        return refused_.join("");
    }
    // The lines of a new receipt from a supplier's workbook.
    Dataset deliveredByFile() {
        run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('10002', '华康医药', 1)");
        const std::unique_ptr<QWidget> window(windowEntry("CG_RKD")->create(nullptr));
        auto& form = dynamic_cast<DocumentForm&>(*window);
        form.startNew();
        ScriptedAsker asker;
        // The partner is entered before the import, so the lines come into a receipt that already
        // has its supplier.
        form.document().enter("DWBM", "10002", asker);
        EXPECT_EQ(importInto(form).toStdString(), "");
        return form.document().lines;
    }

private:
    // Dialogs other than the import are just saved. In the import, Return has to be sent to the
    // box, because setting its text does not count as pressing a key. Refused rows can be read
    // only after the import button was clicked.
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
            refused_ << refused.at(i).text("XH") + ' ' + refused.at(i).text("BZ") + '\n';
    }

    QRandomGenerator random_{quint32(qEnvironmentVariableIntValue("LEDGERWELL_SEED"))};
    QTemporaryDir folder_;
    QTimer fileDialog_;
    QString file_;
    int files_ = 0;
    QStringList refused_;
};
INSTANTIATE_ON_BOTH(Workbooks);

TEST_P(Workbooks, BringBackWhatWasExported) {
    makeDemonstration();
    run->execute("update BM_WLDW set DJRQ = '2026-01-01' where DJRQ is null"); // new ones get a day
    run->execute("delete from YP_YPDM");
    // Gives each drug two further bar codes, with 77 and 78 put before its code. They are deleted
    // along with the drugs below, so the count at the end shows whether the import brought them
    // back.
    run->execute("insert into YP_YPDM (YPTM, YPBM) select '77' || BM, BM from BM_YP union all "
                 "select '78' || BM, BM from BM_YP");
    const auto barCodes = [this] { return run->value("select count(*) from YP_YPDM").toInt(); };
    const int known = barCodes();
    int tried = 0;
    for (const WindowEntry& entry : windowEntries()) {
        if (!entry.create || entry.till)
            continue;
        const std::unique_ptr<QWidget> window(entry.create(nullptr));
        if (!command(*window, "导入") || !command(*window, "导出"))
            continue;
        const QString name = entry.key;
        if (auto* form = dynamic_cast<DocumentForm*>(window.get())) {
            const QString table = form->document().header.table();
            const QString number = run->value("select max(ID) from " + table).toString();
            if (number.isEmpty())
                continue;
            run->execute("update " + table + " set SH = 'F' where ID = ?", {number});
            if (Catalogue::instance().column(table, u"PZH"))
                run->execute("update " + table + " set PZH = ''");
            form->showDocument(number);
            // No key is given, so the lines have to come back in the same order as well.
            const auto before = textsOf(form->document().lines, {});
            exportFrom(*window);
            typeAnew();
            form->document().lines.removeAll();
            EXPECT_EQ(importInto(*window).toStdString(), "") << name.toStdString();
            expectSame(name, before, textsOf(form->document().lines, {}));
        } else {
            const Dataset& rows = *window->findChild<DataGrid*>("DBGridEh1")->dataset();
            // A list without a table of its own gets one from the window's key: FZ_HY leads to
            // BM_HY. If the catalogue has no such table, the window is skipped.
            const QString table = rows.table().isEmpty() ? "BM_" + entry.key.section('_', 1) : rows.table();
            if (rows.isEmpty() || !rows.has("BM") || !Catalogue::instance().table(table))
                continue;
            const Column* above = Catalogue::instance().column(table, u"FL");
            // A table whose FL refers to the table itself is a tree. There a code stands for all
            // codes that begin with it, so 01 also covers 0101.
            const bool isTree = above && above->names.startsWith(table + '.');
            QStringList shown; // and what lies below
            for (int i = 0; i < rows.count(); ++i)
                if (rows.at(i).text("BM") != AdministratorCode) // somebody must do this
                    shown << QString(isTree ? "BM like '%1%'" : "BM = '%1'").arg(rows.at(i).text("BM"));
            const QString where = " where " + shown.join(" or ");
            // The same query is read before the export and after the import, so whole records are
            // compared and not just the columns that the grid shows.
            const QString all = "select * from " + table + where;
            const auto before = textsOf(FormDM->MainConnection->select(all, {}, table), "BM");
            exportFrom(*window);
            typeAnew();
            // Deletes the rows that were just read and no others, so that anything found
            // afterwards under these codes has come from the workbook.
            run->execute("delete from " + table + where);
            if (table == "BM_YP")
                run->execute("delete from YP_YPDM");
            // Opened after the deletion, since the first window still holds the old rows.
            const std::unique_ptr<QWidget> empty(entry.create(nullptr));
            // One refusal is expected for BM_YG, where the administrator's row was not deleted.
            // Elsewhere none may occur.
            EXPECT_EQ(importInto(*empty).count('\n'), table == "BM_YG" ? 1 : 0) << name.toStdString();
            if (QAction* save = command(*empty, "保存"))
                save->trigger();
            expectSame(name, before, textsOf(FormDM->MainConnection->select(all, {}, table), "BM"));
        }
        ++tried;
    }
    // Windows that lack a command or have no rows are passed over, so this makes sure that enough
    // were really tried.
    EXPECT_GE(tried, 10);
    EXPECT_EQ(barCodes(), known) << "each drug has two more";
}

TEST_P(Workbooks, HoldWhatWasJustTypedIntoTheListOfMembers) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, LB) values ('3010001', '张桂芳', 3, '301')");
    const std::unique_ptr<QWidget> window(windowEntry("FZ_HY")->create(nullptr));
    Dataset& members = *window->findChild<DataGrid*>("DBGridEh1")->dataset();
    ASSERT_EQ(members.count(), 1);
    // Changes only the dataset behind the grid and saves nothing, so the new name can reach the
    // workbook from there alone.
    members.at(0).set("MC", "张桂芬");
    exportFrom(*window);
    EXPECT_TRUE(fileHolds("张桂芬"));
}

TEST_P(Workbooks, MayNameADrugByAnyOfItsBarCodes) {
    run->execute("insert into BM_YP (BM, MC, TM, CB_FLAG) values ('M1', '棉签', '6901', 'M')");
    run->execute("insert into YP_YPDM (YPTM, YPBM) values ('6902', 'M1')");
    Dataset sent({{"OWN", FieldType::Text, 20}, {"OTHER", FieldType::Text, 20}, {"SL", FieldType::Decimal}});
    // The first row has a known code of its own and an unknown other one; the second has only the
    // other, which is listed in YP_YPDM. Each has quantity 1, so the sum is 2 only if both find
    // the drug.
    for (const auto& [own, other] : {std::pair("6901", "6999"), {"", "6902"}}) {
        const Row row = sent.append();
        row.set("OWN", own);
        row.set("OTHER", other);
        row.set("SL", 1);
    }
    TCovExcel{sent, {{"OWN", "条码"}, {"OTHER", "附加条码"}, {"SL", "数量"}}, newFile(), {}}.Export();
    EXPECT_EQ(deliveredByFile().sum("SL"), 2);
}

TEST_P(Workbooks, TellWhatIsOwedWhoeverBringsThem) {
    run->execute("insert into BM_YP (BM, MC, TM, CB_FLAG, JJ) values ('M1', '棉签', '6901', 'M', 6.2)");
    Dataset sent({{"TM", FieldType::Text, 20}, {"SL", FieldType::Decimal}, {"DJ", FieldType::Decimal}});
    const Row row = sent.append();
    row.set("TM", "6901");
    row.set("SL", 10);
    row.set("DJ", 99.5);
    TCovExcel{sent, {{"TM", "条码"}, {"SL", "数量"}, {"DJ", "单价"}}, newFile(), {}}.Export();
    // The drug and the workbook are made before the change of employee. The amount must then be 10
    // × 99.5 = 995, from the price in the workbook and not from the 6.2 of the record.
    run->becomeEmployee("0042", "'CG_RKD'", "'RKD1''RKD2'");
    EXPECT_EQ(deliveredByFile().sum("JE"), 995) << "though he may see no cost";
}

TEST_P(Workbooks, ChangeNoRecordWhereTheirImporterSeesNothing) {
    Dataset sent({{"MC", FieldType::Text, 20}, {"JJ", FieldType::Decimal}}),
        drugs = Dataset::ofTable("BM_YP");
    const Row row = sent.append();
    row.set("MC", "棉签");
    row.set("JJ", 6.2);
    TCovExcel{sent, {{"MC", "名称"}, {"JJ", "进价"}}, newFile(), {}}.Export();
    run->becomeEmployee("0042", "'ZL_YP'");
    EXPECT_EQ(ImportData(nullptr, "BM_YP", {{"MC", "名称"}, {"JJ", "进价"}}, drugs), 1);
    // The two texts joined equal the name only if JJ is empty: the row is taken, but its price of
    // 6.2 is not.
    EXPECT_EQ(drugs.at(0).text("MC") + drugs.at(0).text("JJ"), "棉签");
}

} // namespace
