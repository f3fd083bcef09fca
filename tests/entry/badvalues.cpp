// Values that nobody can mean, through every way into every document. Each is refused, or the account set
// agrees with it and no amount has turned its sign. What can be typed is read from the windows.
#include "core/data/catalogue.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "demonstration/demonstration.h"
#include "documents/documentform.h"
#include "documents/goods/goodsdocument.h"
#include "masterdata/pickers/importrows.h"
#include "tests/support/areas.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/pharmacy/agreement.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"

#include <QAction>
#include <QLineEdit>

namespace {

// An empty text is tried for each type. Numbers also get one below zero, one with four decimals
// and one of nine digits.
QStringList badValues(const Column& column) {
    if (column.isDate())
        return {"", "2099-12-31"};
    return column.isNumber() ? QStringList{"-7", "", "2.5555", "999999999"} : QStringList{""};
}

// Differences, degrees, and loose pieces that a package more makes up for.
const QStringList mayBeNegative = {"DBCE", "ZCE", "XSML", "ZML", "YHE", "QYWD",
                                   "DHWD", "JS",  "SS",   "ZJS", "ZSS"};
// Their lines can take back what was entered too high.
const QStringList takenBackByLines = {"SRD_ZB", "ZCD_ZB", "JZPZ_ZB", "SKD_ZB", "FKD_ZB"};

// Looks at Decimal columns only, so other numeric types are not judged here. A find reads like "SL
// below zero", a fixed text that can be compared with the faults known beforehand.
QStringList negativeIn(const RowView& row, const QList<Column>& columns) {
    QStringList found;
    for (const Column& column : columns)
        if (column.type == FieldType::Decimal && row.number(column.name) < 0 &&
            !mayBeNegative.contains(column.name))
            found << column.name + " below zero";
    return found;
}

// Amounts below zero, but for those of goods that go the other way.
QStringList negativeAmounts(const Document& document) {
    QStringList found;
    // One line with SL below zero marks the whole document as going the other way. With quantities
    // 3, -1 and 5 the first line is checked, the second ends the loop, and neither the third nor
    // the header is looked at. Tables in takenBackByLines skip the loop and yield nothing.
    bool takesBack = takenBackByLines.contains(document.header.table());
    for (int i = 0; i < document.lines.count() && !takesBack; ++i) {
        const RowView line = document.lines.at(i);
        takesBack = line.number("SL") < 0;
        if (!takesBack)
            found << negativeIn(line, document.lines.columns());
    }
    return takesBack ? found : found + negativeIn(document.head(), document.header.columns());
}

// What no posting may leave behind, besides figures that disagree.
QStringList impossibleBalances() {
    // Each row found becomes one line of text. A shortfall of exactly 0.01 still passes and 0.02
    // does not. SkipEmptyParts matters when nothing is found, as an empty text would otherwise
    // split into one empty fault.
    return linesOf(*FormDM->MainConnection,
                   "select 'stock worth less than nothing', YPBM, SCPH, KCSL, KCJE from KC_KCDTB "
                   "where KCSL > 0 and KCJE < -0.01 union all "
                   "select 'partner with less than nothing', BM, '', YUSYE, YUFYE from BM_WLDW "
                   "where YUSYE < -0.01 or YUFYE < -0.01")
        .split('\n', Qt::SkipEmptyParts);
}

// A key for the figures of a document: numeric columns of the header, then of the lines, to 14
// significant digits. Texts and dates are not in it, so documents that differ only in those share
// one key and are compared with the books once.
QString numbersOf(const Document& document) {
    QString all;
    const auto add = [&](const RowView& row, const Dataset& rows) {
        for (const Column& column : rows.columns())
            if (column.isNumber())
                all += QString::number(row.number(column.name), 'g', 14) + ' ';
    };
    add(document.head(), document.header);
    for (int i = 0; i < document.lines.count(); ++i)
        add(document.lines.at(i), document.lines);
    return all;
}

// One stored document, to be put back as it was.
class Kept {
public:
    // The last two letters of the header's name are replaced: "SRD_ZB" gives "SRD_", to which each
    // part is added. Parts that the catalogue does not know are left out. The rows are read here,
    // so the document must already be in the state to return to.
    Kept(const QString& header, const QString& number) : number_(number) {
        for (const char* part : {"ZB", "MX", "JS"})
            if (const QString table = header.chopped(2) + part; Catalogue::instance().table(table)) {
                parts_.emplace_back();
                parts_.back().open(*FormDM->MainConnection, table, "ID = ?", {number});
            }
    }
    // Deleting and writing share one transaction, so a failure in between does not leave half a
    // document. The rows are copied into a fresh dataset and parts_ stays as it was, which lets
    // this run after each trial.
    void putBack() const {
        FormDM->MainConnection->write([&](Transaction& transaction) {
            for (const Dataset& part : parts_) {
                transaction.database().execute("delete from " + part.table() + " where ID = ?", {number_});
                Dataset fresh = Dataset::ofTable(part.table());
                for (int i = 0; i < part.count(); ++i)
                    fresh.append().copyFrom(part.at(i));
                fresh.apply(transaction);
            }
        });
    }

private:
    QString number_;
    std::vector<Dataset> parts_;
};

// Says Yes to what the document asks as it is, and No to any other question.
struct Reader : ScriptedAsker {
    // While learning, a question is noted before it is looked up, and so gets a Yes. Later only
    // questions noted then get one, so a new question caused by a bad value is declined.
    bool confirm(const QString& question) override {
        if (learns)
            usual << question;
        return usual.contains(question);
    }
    QStringList usual;
    bool learns = true;
};

// The newest document of a window, unaudited, and what is wrong once a bad value was typed into it and taken.
class Trial {
public:
    // Goes from the newest of at most 40 documents to older ones until begin() runs through
    // without a refusal. If none does, number_ and kept_ stay empty, and run() must not be called.
    Trial(DocumentForm& form) : form_(form), document_(form.document()) {
        const QString table = document_.header.table();
        const Dataset found =
            FormDM->MainConnection->select("select ID from " + table + " order by ID desc limit 40");
        for (int i = 0; i < found.count() && number_.isEmpty(); ++i)
            if (refusalOf([&] { begin(found.at(i).text("ID")); }).isEmpty())
                number_ = found.at(i).text("ID");
        // Taken after begin(), so what is kept is the unaudited document, ready to be changed and
        // audited again.
        if (!number_.isEmpty())
            kept_.emplace(table, number_);
    }
    bool isReady() const { return !number_.isEmpty(); }

    // Needs isReady(). The document is shown first, because the boxes and cells that can be typed
    // into are read from the form in that state.
    QStringList run() {
        form_.showDocument(number_);
        const QStringList boxes = typedBoxes(), cells = typedCells();
        tryEach(boxes, document_.header, "box", [&](const QString& field, const QString& value) {
            return document_.enter(field, value, asker_);
        });
        tryEach(cells, document_.lines, "cell", [&](const QString& field, const QString& value) {
            return document_.enter(document_.lines.at(0), field, value, asker_);
        });
        auto* goods = dynamic_cast<GoodsDocument*>(&document_);
        if (goods && form_.findChild<QAction*>("tbImport"))
            tryEach(cells, document_.lines, "import", [&](const QString& field, const QString& value) {
                return import(*goods, cells, field, value);
            });
        if (goods && !cells.isEmpty())
            for (const char* scan : {"-7", "+-7", "2.5555", "+2.5555", "999999999", "+999999999"})
                tryOne(QString("scan ") + scan, [&] {
                    document_.lines.setCurrent(document_.lines.at(0));
                    goods->enterScan(scan, asker_);
                    return true;
                });
        return faults_;
    }

private:
    // Takes the document once through audit and unaudit with nothing changed. What is wrong after
    // that audit is kept in usual_, so that later trials are not blamed for it. The books must be
    // examined between the two postings, while the document is in them.
    void begin(const QString& number) {
        document_.open(number);
        if (document_.isAudited())
            document_.post(Posting::Unaudit, asker_);
        document_.open(number); // receipts offer their lines anew after an unaudit
        document_.post(Posting::Audit, asker_);
        judged_ = {numbersOf(document_)};
        usual_ = wrong(true);
        document_.post(Posting::Unaudit, asker_);
        asker_.learns = false;
    }

    // Read-only line edits are left out, as are disabled boxes. A box of another kind counts as
    // soon as it is enabled.
    QStringList typedBoxes() const {
        QStringList fields;
        for (const FieldForm* form : form_.findChildren<FieldForm*>())
            for (const Column& column : document_.header.columns())
                if (const QWidget* box = form->box(column.name); box && box->isEnabled())
                    if (const auto* edit = qobject_cast<const QLineEdit*>(box); !edit || !edit->isReadOnly())
                        fields << column.name;
        return fields;
    }
    QStringList typedCells() const {
        QStringList fields;
        for (const DataGrid* grid : form_.findChildren<DataGrid*>())
            if (grid->dataset() == &document_.lines && !document_.lines.isEmpty())
                for (const GridColumn& column : grid->columns())
                    if (column.editable)
                        fields << column.field;
        return fields;
    }

    // The type of the column decides on the values: a number gives four trials, a date two, a text
    // one. Way, field and value together name the trial in a fault, as in: box SL "-7".
    void tryEach(const QStringList& fields, const Dataset& rows, const QString& way,
                 const std::function<bool(const QString& field, const QString& value)>& enter) {
        for (const QString& field : fields)
            for (const QString& value : badValues(rows.column(field)))
                tryOne(way + ' ' + field + " \"" + value + '"', [&] { return enter(field, value); });
    }

    // Starts from the stored document each time, so one trial does not build on another. A refusal
    // is a good outcome and its text is dropped; only a document that ended up audited is examined
    // further.
    void tryOne(const QString& what, const std::function<bool()>& enter) {
        std::ignore = refusalOf([&] {
            document_.open(number_);
            if (enter())
                document_.post(Posting::Audit, asker_);
        });
        if (document_.isOpen() && document_.isAudited()) {
            const QString numbers = numbersOf(document_);
            // Figures that were judged before skip the comparison of the books. Negative amounts
            // and impossible balances are still looked for.
            const bool isNew = !judged_.contains(numbers);
            judged_ << numbers;
            QStringList found;
            for (const QString& fault : wrong(isNew))
                if (!usual_.contains(fault))
                    found << fault;
            // A document that was audited but cannot be unaudited is a fault as well. This comes
            // after wrong(), which has to see the books with the document still in them. An empty
            // refusal means success and is removed.
            found << refusalOf([&] { document_.post(Posting::Unaudit, asker_); });
            found.removeAll("");
            if (!found.isEmpty())
                faults_ << what + ": " + found.first(std::min<qsizetype>(3, found.size())).join(", ");
        }
        // Also needed after a refusal or a clean result, since the document may have been stored
        // with the bad value in it.
        kept_->putBack();
    }

    // The comparison of all books takes longest, and the same figures need it only once.
    QStringList wrong(bool inBooks) const {
        QStringList found = negativeAmounts(document_) + impossibleBalances();
        return inBooks ? found + disagreements(*FormDM->MainConnection, Points::AlsoTyped, drugs()) : found;
    }
    QStringList drugs() const {
        QStringList all = {"-"}; // money moves none
        for (const Dataset* part : {&document_.header, &document_.lines})
            for (int i = 0; i < part->count() && part->has("YPBM"); ++i)
                all << part->at(i).text("YPBM");
        return all;
    }

    // Builds a sheet of one row from the first line, with the bad value in place of one cell. Each
    // column takes the size of the sheet before its cell is added as its index, so the first is 0
    // and the second 1. The cells must be read before the lines are removed.
    bool import(GoodsDocument& goods, const QStringList& cells, const QString& field, const QString& value) {
        QList<ImportColumn> columns;
        QVariantList sheet;
        for (const QString& cell : cells) {
            columns << ImportColumn{{cell, cell}, int(sheet.size())};
            sheet << (cell == field ? value : goods.lines.at(0).text(cell));
        }
        goods.lines.removeAll();
        const auto complete = [&](const Row& line) { goods.completeImported(line, asker_); };
        importRows({sheet}, 0, columns, goods.lines, complete, [] { return true; });
        // The header still has the totals of the lines that were removed, so they are worked out
        // again before the document can be posted. If no line came in, false keeps tryOne() from
        // posting.
        goods.tidyLines();
        goods.recalculateTotals();
        return !goods.lines.isEmpty();
    }

    DocumentForm& form_;
    Document& document_;
    Reader asker_;
    QString number_;
    std::optional<Kept> kept_;
    QSet<QString> judged_; // numbers of the document that the books agreed with
    QStringList usual_, faults_;
};

struct BadValues : RunOnBothDatabases {
    BadValues() {
        registerAreasOnce();
        messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::No; };
    }
    ~BadValues() override { messageBoxHook = nullptr; }
};
INSTANTIATE_ON_BOTH(BadValues);

TEST_P(BadValues, AreKeptOutOfDocuments) {
    makeDemonstration();
    run->execute("update GG_XTBL set QYBJ = 'F'"); // or the past is closed
    // The update went straight to the table, so the options have to be loaded again to take
    // effect.
    FormDM->LoadOptions();
    int tried = 0;
    for (const WindowEntry& entry : windowEntries()) {
        // The first name in the list is taken as the header's table. An entry without documents
        // gives an empty name, finds no table and is skipped.
        const QString table = entry.documents.section(',', 0, 0);
        const TableInfo* header = Catalogue::instance().table(table);
        if (!entry.create || !header)
            continue;
        const std::unique_ptr<QWidget> window(entry.create(nullptr));
        auto* form = dynamic_cast<DocumentForm*>(window.get());
        if (!form)
            continue;
        if (header->column("PZH")) // no voucher holds them
            run->execute("update " + table + " set PZH = ''");
        Trial trial(*form);
        if (!trial.isReady())
            continue;
        ++tried;
        EXPECT_EQ(trial.run().join('\n').toStdString(), "") << table.toStdString();
    }
    // Windows without a usable document are skipped silently, so this minimum keeps the test from
    // passing with little tried.
    EXPECT_GE(tried, 25);
}

} // namespace
