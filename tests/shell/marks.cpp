/*
 * Plants recognisable values in the database and later looks for them in windows and prints.
 * markSecrets rewrites rows of the catalogue's tables; marksIn then walks the visible controls of
 * a window and hands their texts to a callback that keeps the marked ones. What markRow writes
 * must be what isMarked recognises, so the two change together. The functions at the end supply
 * lists of rights for the user who looks at the windows.
 */
#include "tests/shell/marks.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/ui/datagrid.h"
#include "core/ui/gridprint.h"
#include "core/ui/windows.h"
#include "documents/documentform.h"
#include "reportframe/reportform.h"

#include <QComboBox>
#include <QLabel>
#include <QPlainTextEdit>
#include <QTreeWidget>

namespace {

// Added to a cost, not put in its place: 14.2 becomes 700000014.2, whose nine digits before the
// point are the fewest that isMarked accepts.
constexpr double costMark = 700'000'000;
const QString supplierMark = "供货商甲", memberMark = "会员甲";

Database& database() {
    return *FormDM->MainConnection;
}

// By the names that they have now.
QHash<QString, QString> markedNames() {
    // Keyed by the name, so of two partners with the same name the one read last gives the mark.
    QHash<QString, QString> marked;
    const Dataset partners = database().select("select BM, MC, DWLX from BM_WLDW where DWLX in (1, 3)");
    for (int i = 0; i < partners.count(); ++i) {
        const RowView partner = partners.at(i);
        // The code follows the mark, so partners stay distinct: a supplier with BM 10002 becomes
        // 供货商甲10002.
        marked[partner.text("MC")] =
            (partner.integer("DWLX") == 1 ? supplierMark : memberMark) + partner.text("BM");
    }
    return marked;
}

// Changes the row in memory only; markSecrets writes it back. Keys keep their values so that rows
// can still be found by them, and empty fields stay empty.
void markRow(const Row& row, const TableInfo& table, const QHash<QString, QString>& names) {
    for (const Column& column : table.columns) {
        if (table.isKey(column.name) || column.type == FieldType::Blob || row.isEmpty(column.name))
            continue;
        if (column.type == FieldType::Decimal && column.see.contains("SEE_CB"))
            row.set(column.name, row.number(column.name) + costMark);
        if (!column.isText())
            continue;
        if (column.name == "SCCJ" || table.name == "BM_SCCJ") // some suppliers make what they sell
            continue;
        // Names are replaced inside longer texts too, so a remark that mentions a supplier is
        // marked as well as the column that holds his name.
        QString text = row.text(column.name);
        for (const auto& [name, marked] : names.asKeyValueRange())
            text.replace(name, marked);
        row.set(column.name, text);
    }
}

// Taken by value because the last test removes the commas from it. 700,000,014.20 has at most
// three digits in a row until then; afterwards 700000014.20 matches. The pattern also wants a
// digit after the point.
bool isMarked(QString text) {
    static const QRegularExpression amount("\\d{9,}\\.\\d");
    return text.contains(supplierMark) || text.contains(memberMark) || text.contains("毛利率") ||
           amount.match(text.remove(',')).hasMatch();
}

using Found = std::function<void(const QString& place, const QString& text)>;

// Reads texts as the grid shows them, and hidden columns not at all.
void readGrid(const DataGrid& grid, const Found& found) {
    if (!grid.dataset())
        return;
    for (const GridColumn& column : grid.columns()) {
        const QString place = grid.objectName() + "." + column.field;
        if (!grid.isShown(column.field))
            continue;
        for (int row = 0; row < std::min(grid.dataset()->count(), 200); ++row)
            found(place, grid.cellText(row, column.field));
        // Read once for each shown column, even if the grid has no rows.
        found(place, grid.footerText(column.field));
        found(place, grid.caption(column.field)); // a share of the costs has no mark
    }
}

// Asks for values by the names a print could use, whether or not a layout uses them. A name
// without a value gives an empty text, which isMarked turns down.
void readPrint(const Report& report, const Found& found) {
    const PageValues values(report, 0);
    // Without lines an empty row stands in, so the values of the header are still read.
    const RowView line = report.lines.isEmpty() ? RowView() : report.lines.at(0);
    const auto read = [&](const QString& prefix, const QList<Column>& columns) {
        for (const Column& column : columns)
            if (column.type != FieldType::Blob && (prefix != "SUM." || column.type == FieldType::Decimal))
                found("print " + prefix + column.name, values.text(prefix + column.name, line).value_or(""));
    };
    read("SQL_ZB.", report.header.columns());
    read("", report.lines.columns());
    read("SUM.", report.lines.columns());
    for (const QString table : {"BM_YP", "BM_WLDW"})
        read(table + ".", Catalogue::instance().table(table)->columns);
    for (const QString& name : QStringList{"XXJE", "CurrentXJ"} + report.names)
        found("print " + name, values.text(name, line).value_or(""));
}

// Passes on all entries of a list, not just the chosen one. An empty text with MatchContains and
// MatchRecursive finds tree items at every depth.
void readControl(QWidget& control, const Found& found) {
    const QString name = control.objectName();
    if (const auto* grid = qobject_cast<DataGrid*>(&control))
        readGrid(*grid, found);
    else if (const auto* label = qobject_cast<QLabel*>(&control))
        found(name, label->text());
    else if (const auto* line = qobject_cast<QLineEdit*>(&control))
        found(name, line->text());
    else if (const auto* memo = qobject_cast<QPlainTextEdit*>(&control))
        found(name, memo->toPlainText());
    else if (const auto* list = qobject_cast<QComboBox*>(&control))
        for (int i = 0; i < list->count(); ++i)
            found(name, list->itemText(i));
    else if (auto* tree = qobject_cast<QTreeWidget*>(&control))
        for (const QTreeWidgetItem* item : tree->findItems("", Qt::MatchContains | Qt::MatchRecursive))
            found(name, item->text(0));
}

// A and B become 'A','B'; an empty list becomes a pair of quotes, not an empty text.
QString quoted(const QStringList& keys) {
    return "'" + keys.join("','") + "'";
}

} // namespace

void markSecrets() {
    // Must come before the writing: BM_WLDW is itself among the tables that may be rewritten, and
    // afterwards the old names could no longer be looked up.
    const QHash<QString, QString> names = markedNames();
    database().write([&](Transaction& transaction) {
        for (const TableInfo& table : Catalogue::instance().tables()) {
            if (table.name == "GG_ZT" || table.name == "GG_DL")
                continue;
            Dataset rows;
            // Read through the connection of the transaction that also takes the changes.
            rows.open(transaction.database(), table.name);
            for (int i = 0; i < rows.count(); ++i)
                markRow(rows.at(i), table, names);
            rows.apply(transaction);
        }
    });
}

// Lists a place once, with the first marked text found there, cut to 60 characters.
QStringList marksIn(const QWidget& window, const QString& key) {
    QStringList places;
    const Found found = [&](const QString& place, const QString& text) {
        if (isMarked(text) && places.filter(place + ":").isEmpty())
            places << key + " " + window.objectName() + " " + place + ": " + text.left(60).simplified();
    };
    // isVisibleTo asks whether a control would show if the window did, so the window itself
    // needn't be on the screen.
    for (QWidget* control : window.findChildren<QWidget*>())
        if (control->isVisibleTo(&window))
            readControl(*control, found);
    // A document's print is read only while a document is open; the cast is there because the form
    // is asked through a reference that isn't const.
    if (const auto* report = qobject_cast<const ReportForm*>(&window))
        readPrint(report->report(), found);
    else if (auto* form = qobject_cast<const DocumentForm*>(&window))
        if (auto& open = const_cast<DocumentForm&>(*form); open.document().isOpen())
            readPrint(open.report(), found);
    return places;
}

QString allMenus() {
    QStringList keys;
    for (const WindowEntry& entry : windowEntries())
        keys << entry.key;
    return quoted(keys);
}

QString allDocuments() {
    return database().value("select QX_DJ from GG_QXZ where BM = '01'").toString();
}

// A right counts as showing something as soon as one column of the catalogue names it in see,
// where several are separated by commas. What remains of GG_QX is the answer.
QString rightsThatShowNothing() {
    QStringList asked, keys;
    for (const TableInfo& table : Catalogue::instance().tables())
        for (const Column& column : table.columns)
            asked += column.see.split(',', Qt::SkipEmptyParts);
    const Dataset rights = database().select("select ZJF from GG_QX");
    for (int i = 0; i < rights.count(); ++i)
        if (!asked.contains(rights.at(i).text("ZJF")))
            keys << rights.at(i).text("ZJF");
    return quoted(keys);
}
