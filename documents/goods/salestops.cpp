/*
 * Answers whether the sale of a batch is stopped from one table of states in memory. The first
 * question fills it for all the given batches, from the stock rows and then from the last approved
 * stop and release; later questions only look it up, so a notice written in between isn't seen.
 * Departments are keyed in upper case when stored and when asked for, and one without an entry
 * counts as not stopped.
 */
#include "documents/goods/salestops.h"

#include "core/data/groupupdate.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/places.h"

bool SaleStops::has(const QString& department, const QString& drug, const QString& batch) {
    return statesOf(drug, batch).value(department.toUpper()).isStopped();
}

bool SaleStops::isAnnounced(const QString& department, const QString& drug, const QString& batch) {
    return statesOf(drug, batch).value(department.toUpper()).isAnnounced();
}

bool SaleStops::follows(const QString& origin, const QString& department, const QString& drug,
                        const QString& batch) {
    const States& states = statesOf(drug, batch);
    const State here = states.value(department.toUpper());
    // If the batch was released here on 5 March, a stop of 4 March elsewhere no longer follows,
    // but one of 5 March does. While it is stopped here, no release counts.
    const QDate released = here.isStopped() ? QDate() : here.released;
    return std::any_of(states.keyValueBegin(), states.keyValueEnd(), [&](const auto& entry) {
        const auto& [code, there] = entry;
        return (origin == "%" || code == origin.toUpper()) && there.isStopped() &&
               (!released.isValid() || there.stopped >= released);
    });
}

const SaleStops::States& SaleStops::statesOf(const QString& drug, const QString& batch) {
    if (!states_)
        read();
    return (*states_)[keyText({drug, batch})];
}

// Sold-out rows stay, so a drug has far more of them than its batch.
void SaleStops::read() {
    states_.emplace();
    const Dataset rows = keyedRows(database_, "KC_KCDTB", batches_, {"YPBM", "SCPH"});
    for (int i = 0; i < rows.count(); ++i) {
        const RowView row = rows.at(i);
        State& state =
            (*states_)[keyText({row.value("YPBM"), row.value("SCPH")})][row.text("BMBM").toUpper()];
        state.hasRows = true;
        // One marked row among its storehouses stops the whole department.
        state.isMarked |= row.integer("ZT") == 1;
    }
    readNotices("GSP_TSTZD", &State::stopped);
    readNotices("GSP_JTTZD", &State::released);
}

void SaleStops::readNotices(const QString& table, QDate State::*day) {
    QVariantList drugs;
    // The query goes by drug alone, so other batches of these drugs get entries too.
    for (const QVariantList& batch : batches_)
        drugs << batch.first();
    for (const Listed& list : listed(database_, drugs)) {
        const Dataset notices =
            database_.select("select BMBM, YPBM, SCPH, max(RQ) as RQ from " + table +
                                 " where SH = 'T' and YPBM in " + list.sql + " group by BMBM, YPBM, SCPH",
                             list.values, table);
        for (int i = 0; i < notices.count(); ++i) {
            const RowView notice = notices.at(i);
            const QString owner = OwningDeptCode(database_, notice.text("BMBM")).toUpper();
            QDate& last = (*states_)[keyText({notice.value("YPBM"), notice.value("SCPH")})][owner].*day;
            // Several codes may lead to one owner; a null date is earlier than any valid one.
            last = std::max(last, notice.date("RQ"));
        }
    }
}
