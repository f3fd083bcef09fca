/*
 * Keeps the signatures of a record in order, step by step, in the numbered columns of its row.
 * checkSigning comes before a signature, askSigner yields the name once somebody has signed off,
 * and signStep writes it into the row, which the caller has still to store.
 */
#include "gsp/frames/signing.h"

#include "core/data/catalogue.h"
#include "core/data/failure.h"
#include "core/data/limits.h"
#include "core/rules/context.h"
#include "core/rules/names.h"
#include "documents/dialogs/dialogs.h"
#include "documents/lockedrows.h"

static QString signerOf(const RowView& record, int step) {
    return record.text(QString("QZ%1").arg(step));
}

bool isSignedByUser(const RowView& record, int step) {
    return isOwnName(signerOf(record, step));
}

bool isOpenToUser(const RowView& record, int step) {
    return signerOf(record, step).isEmpty() || isSignedByUser(record, step);
}

// By now, wherever that was.
static bool isSigned(const Dataset& records, int step) {
    const RowView record = records.current();
    if (record.isNew())
        return false;
    // The stored values of the key find the row in the database even if the key was edited here.
    // The record itself knows only the signatures that it was opened with.
    QVariantList key;
    for (const QString& part : Catalogue::instance().table(records.table())->key)
        key << record.stored(part);
    const Dataset stored = keyedRows(*FormDM->MainConnection, records.table(), {key});
    return !stored.isEmpty() && !signerOf(stored.at(0), step).isEmpty();
}

void checkSigning(const Dataset& records, const QList<SigningStep>& steps, int step, const QString& opinion) {
    const RowView record = records.current();
    // Steps count from 1 but the list from 0: for step 3 the missing signer is steps[1]. The
    // database is asked only to tell a signature given elsewhere in the meantime from one not
    // given at all; both cases refuse.
    if (step > 1 && signerOf(record, step - 1).isEmpty())
        throw Failure("[" + steps[step - 2].signer + "]" +
                      (isSigned(records, step - 1) ? "已在别处签字，请重新打开后再签字！" : "还没有签字！"));
    if (const QString field = QString("YJ%1").arg(step); record.isEmpty(field))
        throw CheckFailure("请先填写" + opinion + "！", field);
}

std::optional<QString> askSigner(QWidget* owner, const RowView& record, const QString& post) {
    if (record.isEmpty("BMBM"))
        throw CheckFailure("请先选择[部门]！", "BMBM");
    const auto signer = SignOff(owner, record.text("BMBM"), post);
    return signer ? std::optional(signer->name) : std::nullopt;
}

void signStep(const Row& record, int step, const QString& signer) {
    const QString day = QString("RQ%1").arg(step);
    record.set(QString("QZ%1").arg(step), signer);
    // Lists search by some of these days: they stay.
    if (!signer.isEmpty() || !Limits::of(record.column(day)).isFilled)
        record.set(day, signer.isEmpty() ? QString() : FormDM->BusinessDate.toString(Qt::ISODate));
}
