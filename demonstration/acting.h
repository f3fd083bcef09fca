#pragma once
#include "documents/goods/goodsdocument.h"

class Sale;

// What the people of a story do. Nobody is there to read a refusal, so whatever doesn't go through throws.

// Says Yes, and takes the first of whatever is offered.
struct AgreeingAsker : Asker {
    bool confirm(const QString&) override { return true; }
    RowView pickDrug(const Dataset& found) override { return found.at(0); }
    RowView pickPartner(const Dataset& found) override { return found.at(0); }
    RowView pickBatch(const Dataset& found) override { return found.at(0); }
    std::optional<CodeName> pickStorehouse(const QString&) override { return {}; }
    QString pickName(const QString&, const QString&, const QString&) override { return {}; }
    QString addDrug(const QString&) override { return {}; }
};

// Runs the action with the employee as user and the database's clock standing at the moment.
void actAs(const QString& employee, const QDateTime& moment, const std::function<void()>& action);

// --- documents. Fields and their texts are typed one after the other, as in the window; days as yyyy-MM-dd.
using Typed = QList<std::pair<QString, QVariant>>;
void enterHeader(Document& document, const Typed& fields);
void enterCells(Document& document, const Row& line, const Typed& cells);
Row enterLine(GoodsDocument& document, const QString& drug, const Typed& cells = {});
void audit(Document& document);
void payAll(Sale& sale, int paidBy); // at the counter, by a method of this kind
// Fills a new sale, has it paid so and audited, and answers its number.
QString postCounterSale(int paidBy, const std::function<void(Sale&)>& fill);

// --- master data
QByteArray bundledFile(const QString& name); // as a .qrc of the demonstration lists it
// Inserts or changes rows written as in base/rows.tsv; "@today-30" counts from the given day. Staff begin
// with the administrator's password.
void addRows(const QByteArray& lines, const QDate& today);
// Gives a group of rights ("店长") and its employees more keys in QX_CD, QX_DJ or QX_QT.
void grantToGroup(const QString& group, const QString& column, const QStringList& keys);
// The same for one employee, who stays in his group.
void grantToEmployee(const QString& employee, const QString& column, const QStringList& keys);
