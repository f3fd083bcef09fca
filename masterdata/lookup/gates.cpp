/*
 * Decides whether a supplier, customer or drug may be dealt with, and answers with the text of the
 * refusal or an empty one. Suppliers and customers share partnerRefusal, which looks for the
 * approval, then its signature in SHR, then the expiry dates. Drugs have an approval without
 * dates, and a separate check of their kind against a partner's scope.
 */
#include "masterdata/lookup/gates.h"

#include "core/rules/context.h"

namespace {

// The position ties a name to its column: the first belongs to XQ0, the tenth to XQ9. Reordering
// them would put the wrong licence into the refusal.
const QStringList licences = {"食品流通许可证",
                              "药品生产/经营许可证",
                              "药品GSP/GMP认证证书",
                              "工商营业执照",
                              "税务登记证",
                              "组织机构代码证",
                              "质量保证协议书",
                              "法人授权委托书",
                              "医疗器械生产/经营许可证",
                              "蛋白同化制剂、肽类激素批发经营批准文件"};

QString partnerRefusal(const QString& table, const QString& partner, bool required, const QString& approval) {
    const Dataset found = FormDM->MainConnection->select(
        "select SHR, XQ0, XQ1, XQ2, XQ3, XQ4, XQ5, XQ6, XQ7, XQ8, XQ9 from " + table + " where DWBM = ?",
        {partner}, table);
    if (found.isEmpty())
        return required && FormDM->GspCheck ? QString("该单位还没有进行%1！").arg(approval) : QString();
    if (found.at(0).isEmpty("SHR"))
        return QString("该单位在%1表中还没有审核通过！").arg(approval);
    for (int i = 0; i < licences.size(); ++i) {
        const QDate end = certificateEnd(found.at(0).text(QString("XQ%1").arg(i)));
        // A licence is good through its last day: one that ends on 2026-3-1 passes on that day and
        // is refused on the next. Empty or unreadable dates don't expire.
        if (end.isValid() && end < FormDM->BusinessDate)
            return QString("该单位的[%1]已经过期！").arg(licences[i]);
    }
    return {};
}

} // namespace

QDate certificateEnd(const QString& text) {
    return QDate::fromString(text.trimmed(), "yyyy-M-d");
}

QString CheckSupplierGsp(const QString& partner, bool required) {
    return partnerRefusal("GSP_FirstEnterprise", partner, required, "首营企业审批");
}

QString CheckCustomerGsp(const QString& partner, int partnerType) {
    return partnerRefusal("GSP_Customer", partner, partnerType == 2, "购货方资质审批");
}

QString CheckDrugGsp(const QString& drug, bool required) {
    const QVariant reviewer =
        FormDM->MainConnection->value("select SHR from GSP_FirstMedicine where YPBM = ?", {drug});
    // An invalid value means that there is no approval at all, which is different from one with an
    // empty SHR.
    if (!reviewer.isValid())
        return required && FormDM->GspCheck ? "该药品还没有进行首营品种审批！" : QString();
    return reviewer.toString().isEmpty() ? "该药品在首营品种审批表中还没有审核通过！" : QString();
}

bool isInScope(const RowView& drug, const QString& scope) {
    const QString kind = drug.text("JYFL");
    // The scope is one text, and the kind must occur somewhere in it. A drug without a kind
    // passes.
    return kind.isEmpty() || scope.isEmpty() || scope.contains(kind);
}

QString CheckScope(const Dataset& drugs, const QString& scope, const QString& partner) {
    for (int i = 0; i < drugs.count(); ++i)
        if (!isInScope(drugs.at(i), scope))
            return "[" + drugs.at(i).text("MC") + "]不属于该" + partner + "的经营范围！";
    return {};
}
