/*
 * Reads the rights texts of one employee or permission group and writes them back without
 * overwriting what others changed meanwhile. The row read at construction is the state to compare
 * with: save checks each changed text against a second reading inside its transaction. Each
 * function that writes calls requireGiver first.
 */
#include "shell/heldrights.h"

#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/rules/names.h"
#include "core/rules/rights.h"

static const QStringList columns = {"QX_CD", "QX_DJ", "QX_BM", "QX_QT"};

QStringList keysOf(const QString& rights) {
    // At least one character must stand between the quotes, so an empty text gives no keys.
    static const QRegularExpression quoted("'([^']+)'");
    QStringList keys;
    for (auto match = quoted.globalMatch(rights); match.hasNext();)
        keys << match.next().captured(1);
    return keys;
}

static bool sameKeys(const QString& one, const QString& other) {
    const QStringList keys = keysOf(one), others = keysOf(other);
    // As sets, so order and repetition don't matter: 'A','B' equals 'B','A','A'.
    return QSet(keys.begin(), keys.end()) == QSet(others.begin(), others.end());
}

static void requireHolder(const Dataset& rows) {
    if (rows.isEmpty())
        throw Failure("该员工或权限组已被删除！");
}

HeldRights::HeldRights(const QString& table, const QString& code) {
    row_.open(*FormDM->MainConnection, table, "BM = ?", {code});
    requireHolder(row_);
}

QStringList HeldRights::texts() const {
    QStringList texts;
    for (const QString& column : columns)
        texts << (row_.isEmpty() ? QString() : row_.at(0).text(column));
    return texts;
}

QString HeldRights::doubtAbout(const QStringList& texts) const {
    // There is a question only if an employee who may hand over now would lose that right while
    // money is still to be handed over.
    if (table() != "BM_YG" || !mayHandOver(this->texts()[0]) || mayHandOver(texts[0]) ||
        !hasMoneyToHandOver(code()))
        return {};
    return "[" + row_.at(0).text("MC") +
           "]还有没有交班的单据，取消[前台交班]权后不能再交班！您确信要保存吗？";
}

void HeldRights::save(const QStringList& texts) {
    requireGiver();
    FormDM->MainConnection->write([&](Transaction& transaction) {
        Dataset stored;
        stored.open(transaction.database(), table(), "BM = ?", {code()});
        requireHolder(stored);
        transaction.protect(row_);
        for (int i = 0; i < texts.size(); ++i) {
            const QString former = row_.at(0).text(columns[i]);
            // Skipped before the comparison with the stored row, so another user's change to a
            // text that stays the same here neither stops this save nor is undone by it.
            if (sameKeys(texts[i], former))
                continue;
            if (stored.at(0).text(columns[i]) != former)
                throw Failure("权限已被其他用户修改，请重新打开后再试！");
            row_.at(0).set(columns[i], texts[i]);
        }
        row_.apply(transaction);
    });
    if (table() == "BM_YG" && code() == FormDM->UserCode)
        becomeUser(code()); // one's own rights hold at once
}

QString addPermissionGroup(const QString& name) {
    requireGiver();
    const int last = FormDM->MainConnection->value("select max(BM) from GG_QXZ").toInt();
    // After 07 comes 08. In an empty table the maximum is null, which counts as 0 and gives 01.
    const QString code = QString("%1").arg(last + 1, 2, 10, QChar('0'));
    FormDM->MainConnection->execute("insert into GG_QXZ (BM, MC, QX_CD, QY_FLAG) values (?, ?, ?, 'T')",
                                    {code, name, "'-'"});
    return code;
}

void removePermissionGroup(const QString& code) {
    requireGiver();
    FormDM->MainConnection->execute("delete from GG_QXZ where BM = ?", {code});
}
