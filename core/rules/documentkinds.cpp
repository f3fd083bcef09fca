/*
 * Keeps one fixed table of document kinds and answers from it: the whole list, the kinds that
 * carry a trait, or the single kind with a given code or header table. The table is built on first
 * use and handed out by reference, while the trait query returns a filtered copy. Both single
 * lookups share one search, which throws a Failure when nothing matches, so a reference that comes
 * back stays valid until the program ends.
 */
#include "core/rules/documentkinds.h"

#include "core/data/failure.h"

#include <algorithm>

// clang-format off
const QList<DocumentKind>& documentKinds() {
    using enum DocumentKind::Trait;
    // Values go by position, in the order in which the struct declares its members. An explicit {}
    // differs from a value left out: JZPZ passes {} for department and partner and so has neither,
    // while the shorter rows get BMBM and DWMC.
    static const QList<DocumentKind> kinds = {
        {"DHD", "DHD_ZB", "DHD", "采购订货单", ChangedOnRequest},
        {"SHD", "SHD_ZB", "SHD", "采购收货单", ChangedOnRequest},
        {"YSD", "YSD_ZB", "YSD", "采购验收单", ChangedOnRequest},
        {"RKD", "RKD_ZB", "RKD", "采购入库单", ChangedOnRequest},
        {"THD", "THD_ZB", "THD", "采购退货单", ChangedOnRequest},
        {"DBD", "DBD_ZB", "DBD", "调拨单", 0, {}, {}, "DCBMBM", "DRBMMC"},
        {"TZD", "TZD_ZB", "TZD", "库存成本差额调整单"},
        {"BSD", "BSD_ZB", "BSD", "报损单"},
        {"BYD", "BYD_ZB", "BYD", "报溢单"},
        {"ORD", "ORD_ZB", "ORD", "其它入库单"},
        {"OCD", "OCD_ZB", "OCD", "其它出库单"},
        {"PDD", "PDD_ZB", "PDD", "盘点单", SentByTill},
        {"CLD", "CLD_ZB", "CLD", "拆零单", SentByTill},
        {"ASS", "ASS_ZB", "ZZD", "组装单"},
        {"TJD", "TJD_ZB", "TJD", "调价单"},
        {"CXD", "CXD_ZB", "CXD", "促销单"},
        {"QCKCD", "QCKCD_ZB", "QCKCD", "期初库存单"},
        {"QCWLD", "QCWLD_ZB", "QCWLD", "期初往来余额单"},
        {"QCKMD", "QCKMD_ZB", "QCKMD", "期初会计科目余额单"},
        {"XDD", "XDD_ZB", "XDD", "销售订货单", ChangedOnRequest},
        {"XSD", "XSD_ZB", "XSD", "销售出库单", SentByTill | ChangedOnRequest, {}, "前台销售"},
        {"XTD", "XTD_ZB", "XTD", "销售退货单", SentByTill | ChangedOnRequest, {}, "前台退货"},
        {"BHD", "BHD_ZB", "BHD", "销售补货单", SentByTill},
        {"CFD", "CFD_ZB", "CFD", "处方单", FollowsWindow | SentByTill},
        {"CZD", "CZD_ZB", "CZD", "充值单", SentByTill, "HY_CZ"},
        {"DFD", "DFD_ZB", "DFD", "兑现积分单", SentByTill, "HY_DXJF"},
        {"SKD", "SKD_ZB", "SKD", "收款单"},
        {"FKD", "FKD_ZB", "FKD", "付款单"},
        {"ZZD", "ZZD_ZB", "ZZD", "取现、存款、转帐单"},
        {"SRD", "SRD_ZB", "SRD", "收入单"},
        {"ZCD", "ZCD_ZB", "ZCD", "支出单"},
        {"HXD", "HXD_ZB", "HXD", "核销单"},
        {"FSD", "FSD_ZB", "FSD", "待摊费用发生单"},
        {"TXD", "TXD_ZB", "TXD", "待摊费用摊销单"},
        {"JBD", "JBD_ZB", "JBD", "交(接)班单", SentByTill},
        {"JZPZ", "JZPZ_ZB", "JZPZ", "记帐凭证", 0, {}, {}, {}, {}},
        {"TSTZD", "GSP_TSTZD", "TSTZD", "药品停售通知单"},
        {"JTTZD", "GSP_JTTZD", "JTTZD", "药品解除停售通知单"},
        {"YPYSD", "GSP_YSD", "YPYSD", "药品运输单"},
        {"YHJH", "GSP_YHJH_ZB", "YHJH", "药品养护计划", FollowsWindow},
        {"JCJH", "GSP_JCJH_ZB", "JCJH", "陈列药品检查计划", FollowsWindow},
    };
    return kinds;
}
// clang-format on

QList<DocumentKind> documentKindsWith(DocumentKind::Trait trait) {
    QList<DocumentKind> kinds = documentKinds();
    // XSD carries 2 | 4 = 6, so it stays for SentByTill and for ChangedOnRequest, but not for
    // FollowsWindow, as 6 & 1 is 0.
    kinds.removeIf([trait](const DocumentKind& kind) { return !(kind.traits & trait); });
    return kinds;
}

// Compares exactly, case included. It suits only fields that are unique in the table: numberCode
// isn't, since ASS and ZZD both have ZZD there.
static const DocumentKind& kindBy(QString DocumentKind::*name, const QString& value) {
    const auto kind = std::ranges::find(documentKinds(), value, name);
    if (kind == documentKinds().cend())
        throw Failure(QString("没有单据类型[%1]！").arg(value));
    return *kind;
}

const DocumentKind& documentKind(const QString& code) {
    return kindBy(&DocumentKind::code, code);
}

const DocumentKind& documentKindIn(const QString& header) {
    return kindBy(&DocumentKind::header, header);
}
