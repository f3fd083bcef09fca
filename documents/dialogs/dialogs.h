#pragma once
#include "core/data/dataset.h"
#include "masterdata/lookup/codename.h"

#include <QStringList>

#include <functional>
#include <optional>

class QWidget;

// The dialogs about a document. All are modal; a cancelled one answers nothing.

// The number of an audited document to copy from.
struct ReferenceRequest {
    QString table;          // header table, "DHD_ZB"
    QString title;          // "采购订货单"
    QString department;     // its documents; empty: those the user may see
    QString partner;        // empty: no box to hold the list to him
    QStringList columns;    // shown of each document
    int mode = 0;           // 4 can leave out documents that others were copied from
    bool toDeliver = false; // orders that haven't been ended
    bool toServe = false;   // what the department asks for: whoever serves it needs no right to it
};
QString ChooseReferenceDocument(QWidget* owner, const ReferenceRequest& request); // TFormCX_CKDJ

void ShowSettlementHistory(QWidget* owner, const RowView& header, const QString& kind); // TFormCX_JSLC
// Who may not see the amounts of the document may not see those of its voucher.
void ShowVoucher(QWidget* owner, const QString& voucherNumber, const QString& amountsRight); // TFormCX_JZPZ

// Spreads the amount paid now over several settlement methods. Changes header and settlement rows; false
// leaves them as they were.
struct SettlementLimits {
    bool upToDue = false; // the counter pays nobody back more than is due
    double unpaid = 0;    // of that; nobody gets back what he hasn't paid
    double insured = 0;   // what the insurance gets back: fixed on the line of the insurance card
    std::function<void()> accepted = {}; // runs before the dialog closes; a Failure keeps it open
};
bool AssignSettlement(QWidget* owner, const Row& header, Dataset& settlement, const Dataset& methods,
                      const SettlementLimits& limits = {}); // TFormAssignJE1

// Entry of supervision codes of one line; shows them read-only when the document is audited.
void InputSupervisionCodesIn(QWidget* owner, const QString& kind, const QString& dataType,
                             const RowView& header, const Row& line, Dataset& codes); // TFormInputJGBM1
void InputSupervisionCodesOut(QWidget* owner, const QString& kind, const RowView& header, const Row& line,
                              Dataset& codes); // TFormInputJGBM2

// Moves to the line of a drug. With `count`, the counted quantity is asked for too and handed to it.
void SearchInDocument(QWidget* owner, Dataset& lines,
                      const std::function<void(const Row& line, double counted)>& count = {});

// The password of somebody who holds a post in a department ("库管岗"), which signs for him. A second
// signature is never that of the `first` signer.
std::optional<CodeName> SignOff(QWidget* owner, const QString& department, const QString& post,
                                const QString& first = {}); // TFormSign
