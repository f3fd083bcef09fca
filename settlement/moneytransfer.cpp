/*
 * Moves money between two accounts named in the header under ZC_ and ZR_; there are no lines, so
 * entry, checks and summary work on the header alone.
 */
#include "settlement/moneytransfer.h"

Document::Entry MoneyTransfer::enterField(const QString& field, const QString& text, Asker& asker) {
    // Cutting KMBM off leaves the prefix: ZC_KMBM gives ZC_, and the account is written to the
    // fields that begin with it.
    if (field.endsWith("_KMBM"))
        return ownMoney.enter(head(), text, field.chopped(4));
    return DepartmentDocument::enterField(field, text, asker);
}

void MoneyTransfer::checkHeader() {
    const RowView header = head();
    requireFilled(header, "ZC_KMBM", "付款帐户");
    requireFilled(header, "ZR_KMBM", "收款帐户");
    if (header.text("ZC_KMBM") == header.text("ZR_KMBM"))
        throw CheckFailure("[付款帐户]与[收款款帐户]不能相同！", "ZC_KMBM");
    if (header.number("JE") == 0)
        throw CheckFailure("[金额]不能为零！", "JE");
    requireFilled(header, "BMBM", "部门");
    requireFilled(header, "JBRBM", "经办人");
}

QString MoneyTransfer::summaryDetail(const RowView&) const {
    return head().text("ZC_KMQC") + "=>" + head().text("ZR_KMQC");
}
