#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"
#include "core/ui/entry.h"
#include "masterdata/lookup/codename.h"

#include <QStringList>

#include <functional>
#include <optional>

class QWidget;

// The pickers and shared dialogs that windows of every area open. All are modal; a cancelled one answers
// nothing.

// --- drugs and their batches

struct DrugChoice {
    QString search;      // what the search box begins with
    QString supplier;    // only this supplier's drugs, while the account set limits them
    bool single = false; // one drug, without ticks
};
QStringList ChooseDrugs(QWidget* owner, const DrugChoice& choice = {});
// Lets the user make a drug; answers its code, "" when he gives up.
QString addDrug(QWidget* owner, const QString& search = {});

struct StockDrugChoice {
    QString department, storehouse;
    QString priceColumn;  // of BM_YP, shown beside the stock
    QString documentKind; // "XSD", "BSD" …
    bool single = false;
    bool disabled = false; // also drugs out of use, as long as there are any
};
QStringList ChooseStockDrugs(QWidget* owner, const StockDrugChoice& choice);

struct TChoiceSCPH {
    QString batch;
    QDate produced, expires;
    QString storehouse, storehouseName, shelf;
    QString supplier, supplierName;
    double available = 0, cost = 0;
};
// Batches with available stock; an empty storehouse is any.
std::optional<TChoiceSCPH> ChooseBatch(QWidget* owner, const QString& department, const QString& storehouse,
                                       const QString& drug, const QString& documentKind,
                                       bool showQuantities = true);

// Opens packages in the middle of a sale. Answers nothing unless the unpacking was audited.
struct Unpacked {
    QString package, loose, batch;
};
extern std::function<std::optional<Unpacked>(QWidget* owner, const QString& department, const QString& drug)>
    unpackQuickly; // TFormKC_CLD_POS

// A member found by his card: typed, swiped or read. Supplied by the members.
struct MemberCard {
    QString member, number;
};
inline std::function<std::optional<MemberCard>(QWidget* owner)> askMemberCard; // TFormInputCard

// The workstation's list of drugs to restock, which grows over several visits. Supplied by the sales.
inline std::function<void(QWidget* owner)> openReplenishment;

// --- one of several rows that a search found. A single row is taken without asking.

// Drugs may be shown with prices and with the stock that the search found, SL.
RowView PickDrugFromResults(QWidget* owner, const Dataset& found, const QStringList& columns = {});
// Members and suppliers that the user may not see are left out of the list.
RowView PickPartnerFromResults(QWidget* owner, const Dataset& found);
RowView PickBatchFromResults(QWidget* owner, const Dataset& found, bool showQuantities = true);

// --- records

std::optional<CodeName> ChoosePartner(QWidget* owner, const QString& kind); // "GHS" suppliers, "KH" customers
std::optional<CodeName> ChooseStorehouse(QWidget* owner, const QString& department);
std::optional<CodeName> ChooseDepartment(QWidget* owner);
std::optional<CodeName> ChooseEmployee(QWidget* owner, const QString& caption, const QString& filter = {},
                                       const QString& department = {});
// Any table of codes with BM and MC.
std::optional<CodeName> ChooseCode(QWidget* owner, const QString& caption, const QString& table,
                                   const QString& filter = {});

// The ticked business scopes joined by "、"; those that the present text names are ticked at the beginning.
std::optional<QString> ChooseBusinessScopes(QWidget* owner, const QString& present); // TFormChoiceJyfw
// The same for the kinds of special drugs.
std::optional<QString> ChooseSpecialDrugKinds(QWidget* owner, const QString& present); // TFormChoiceTsyp

// --- dialogs about rows of any kind, and about a drug

// Appends one row for each good row of a workbook, by the kept mapping of the definition's name, and lists
// the others with their reasons. Answers how many were added; none after a cancel. The user decides about
// rows that agree in the fields of `key` with one that was there before.
struct ImportField {
    QString field, caption;
    bool required = false;
    QList<Choice> choices = {}; // the workbook may say what is shown of them
    QString otherwise = {};     // what to do when the workbook lacks a required one
    bool evenUnseen = false;    // also from whoever may not see it: he has read the workbook
};
// Fills in what the workbook doesn't say. A Failure refuses the row.
using CompleteRow = std::function<void(const Row& row)>;
int ImportData(QWidget* owner, const QString& definition, const QList<ImportField>& fields, Dataset& rows,
               const CompleteRow& complete = {}, const QStringList& key = {}); // TFormImportData

// What the user asks of a list or report besides its own filters: a condition in parentheses, with its
// values, or an empty one.
struct ConditionRequest {
    QString list;                  // offers the fields that GG_CXXM has for it and keeps the user's choice
    const Dataset* rows = nullptr; // offers their fields first; without a list the public ones among them
    QHash<QString, QString> columns = {}; // columns of the caller's query where fields are called otherwise
};
struct ChosenCondition : Condition {
    QString text = {}; // as it can be printed: "生产批号包含A20445"
};
std::optional<ChosenCondition> ChooseConditions(QWidget* owner,
                                                const ConditionRequest& request); // TFormCX_TJ

// What happened to a drug since the beginning of the year, and where it lies.
enum class DrugRecords {
    Receipts,     // TFormCX_RKJL
    Sales,        // TFormCX_XSJL
    Borrowed,     // TFormKc103
    Lent,         // TFormKc104
    Distribution, // TFormKc006
    Reservations, // TFormCX_YDJL
};
struct DrugScope {
    QString drug, drugName;
    QString department = "%", departmentName = "全部"; // "%" is any
    QString storehouse = "%", storehouseName = "全部";
    QString batch = "%";
};
void ShowDrugRecords(QWidget* owner, DrugRecords records, const DrugScope& scope);

void ShowDrugPictures(QWidget* owner, const QString& drug, const QString& department = {});

// Supplied by the quality records; while it is empty, no window offers it.
inline std::function<void(QWidget* owner)> newRejectionReport;
