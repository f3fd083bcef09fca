#include "gsp/frames/signing.h"

#include "core/data/failure.h"
#include "core/data/limits.h"
#include "core/rules/context.h"
#include "core/rules/names.h"
#include "documents/dialogs/dialogs.h"

static QString signerOf(const RowView& record, int step) {
    return record.text(QString("QZ%1").arg(step));
}

bool isSignedByUser(const RowView& record, int step) {
    return isOwnName(signerOf(record, step));
}

bool isOpenToUser(const RowView& record, int step) {
    return signerOf(record, step).isEmpty() || isSignedByUser(record, step);
}

void checkSigning(const RowView& record, const QList<SigningStep>& steps, int step, const QString& opinion) {
    if (step > 1 && signerOf(record, step - 1).isEmpty())
        throw Failure("[" + steps[step - 2].signer + "]还没有签字！");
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
