/*
 * Builds the definitions of two asset reports, one over FA_Info and one over FA_Change, and the
 * choices that their filters offer. Both start from listOfCards, which supplies the searching and
 * the three card commands, and then add their own filters, columns and row query. The definitions
 * hold lambdas that run later, with the form or request handed to them, so what these need from
 * the builder is captured by copy.
 */
#include "ledger/assets/assetlists.h"

#include "core/rules/context.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "ledger/assets/assetcardform.h"

#include <algorithm>

namespace {

ReportFilter categoryFilter() {
    return choiceFilter("TypeCode", "资产类别：", QList<Choice>{{"%", "全部"}} + assetCategories());
}

Dataset found(const QString& table, const Condition& where, const QString& order) {
    Dataset rows;
    rows.open(*FormDM->MainConnection, table, where.sql, where.values, order);
    return rows;
}

// Cards are opened from both lists; the first of the searched fields is the asset's number.
ReportDefinition listOfCards(const QStringList& searched) {
    // The field's name is copied into the closure, because the closures outlive the argument: it
    // is Code in the asset list and FaCode in the list of changes.
    const auto opening = [code = searched.first()](AssetCard::Action action) {
        return [=](ReportForm& form) {
            if (LacksMenuRight(&form, "FA_Change", "固定资产变动"))
                return;
            const RowView row = form.rows().current();
            // Only Edit starts from the current row. Add and Reduce, and Edit in a list without a
            // current row, open the card with an empty code.
            TFormFA_Change card(&form, action, action == AssetCard::Edit && row ? row.text(code) : QString());
            runDialog(card);
        };
    };
    // The only search choice is 全部, so the field passed to the matching is ignored and a row
    // matches when one of the searched fields contains the text.
    return {.ownLayout = true,
            .sortable = true,
            .searchFields = {"全部"},
            .matches = [=](const RowView& row, const QString&,
                           const QString& text) { return containsText(row, searched, text); },
            .commands = {{"tbAdd", "list-add", "增加[&A]", opening(AssetCard::Add)},
                         {"tbCut", "list-remove", "减少[&C]", opening(AssetCard::Reduce)},
                         {"tbEdit", "document-edit", "修改[&M]", opening(AssetCard::Edit)}},
            .activated = [edit = opening(AssetCard::Edit)](ReportForm& form, const RowView&) { edit(form); },
            .landscape = true,
            .titleAlign = titleCentred};
}

} // namespace

QList<Choice> assetCategories() {
    return choicesOf(FormDM->MainConnection->select(
        "select BM, MC from FA_Type where QY_FLAG = 'T' order by BM", {}, "FA_Type"));
}

QStringList useStates() {
    return {"使用中", "未使用", "不需用", "经营性租出"};
}

QStringList usingDepartments() {
    const Dataset rows = found("BM_BM", {"QY_FLAG = 'T' and CC = 0", {}}, "BM");
    QStringList names;
    for (int i = 0; i < rows.count(); ++i)
        names << rows.at(i).text("MC");
    return names;
}

QList<GridColumn> assetColumns(const QString& table, const QString& fields) {
    const Dataset known = Dataset::ofTable(table);
    QList<GridColumn> columns;
    for (const QString& written : fields.split(u' ')) {
        const Column& column = known.column(written.section(u'=', 0, 0));
        const QString caption = written.contains(u'=') ? written.section(u'=', 1) : column.caption;
        const int values = column.name == "VoucherNumber" ? 180 : column.width >= 100 ? 140 : 90;
        // The header can widen a column: a caption of ten characters needs 20 + 14 * 10 = 160,
        // more than the 90 or 140 for the values, while one of four needs 76 and changes nothing.
        // Of a caption with bars only the last part counts.
        columns << GridColumn{.field = column.name,
                              .caption = caption,
                              .width = std::max(values, 20 + 14 * int(caption.section(u'|', -1).size())),
                              .decimals = column.name == "PerValue" ? perValueDecimals : -1};
    }
    return columns;
}

bool containsText(const RowView& row, const QStringList& fields, const QString& text) {
    // An empty text is contained in any field, so it lets each row through as long as the list
    // names a field.
    return std::any_of(fields.begin(), fields.end(), [&](const QString& field) {
        return row.text(field).contains(text, Qt::CaseInsensitive);
    });
}

ReportDefinition assetList() {
    ReportDefinition report = listOfCards({"Code", "Name"});
    report.name = "TFormFA_List";
    report.caption = "固定资产清单";
    ReportFilter state = textFilter("UseState", "使用情况：", useStates());
    state.box.freeText = true;
    ReportFilter kept = checkFilter("Kept", "在册");
    kept.preset = "T";
    report.filters = {{categoryFilter(), state, textFilter("UseDept", "使用部门：", usingDepartments()), kept,
                       checkFilter("Retired", "退役")}};
    report.columns = assetColumns(
        "FA_Info", "InState TypeName Code Name Specs Factory ProductionDate Uses=用途 Locat UseState UseDept "
                   "Remark AddMode DepMode OrgValue "
                   "AccDepValue RemainderValue NetRate NetValue=净残值 LifeSpan WorkUnit LastDepPerid "
                   "LastDepValue AccDepPerid PerRate PerValue "
                   "FaSubCode FaSubName AccDepSubCode AccDepSubName DepExpSubCode DepExpSubName");
    report.rows = [](const ReportRequest& asked) {
        Condition where;
        for (const char* field : {"TypeCode", "UseState", "UseDept"})
            where += sameAs(asked, field, field);
        // Equal boxes, both ticked or both clear, set no condition and show assets of either
        // state. With the preset, only Kept is T and the list starts with 在册.
        if (asked.value("Kept") != asked.value("Retired"))
            where += {"InState = ?", {QString(asked.value("Kept") == "T" ? "在册" : "退役")}};
        return found("FA_Info", where, "Code");
    };
    return report;
}

ReportDefinition assetChanges() {
    ReportDefinition report = listOfCards({"FaCode", "FaName", "ChangeType"});
    report.name = "TFormFA_Changes";
    report.caption = "固定资产变动情况";
    report.period = "今年";
    report.filters = {{categoryFilter(), checkFilter("Unbooked", "未记账")}};
    report.columns = assetColumns("FA_Change", "ChangeDate ChangeType VoucherWord VoucherNumber FaCode "
                                               "FaName Specs Factory Remark OrgValueDedit OrgValueCredit "
                                               "AccDepDedit AccDepCredit LifeSpan NetValue");
    // These columns get their group title after assetColumns has measured the caption, so the
    // prefix doesn't widen them. UseDept is among them but not visible.
    for (GridColumn column :
         assetColumns("FA_Change", "DepMode UseState UseDept Locat FaSubCode FaSubName AccDepSubCode "
                                   "AccDepSubName DepExpSubCode DepExpSubName")) {
        column.caption.prepend("变动后|");
        column.visible = column.field != "UseDept";
        report.columns << column;
    }
    report.rows = [](const ReportRequest& asked) {
        Condition where = periodCondition("ChangeDate", asked.period);
        where += sameAs(asked, "TypeCode", "TypeCode");
        // An empty VoucherNumber is what counts as unbooked here; the voucher itself isn't looked
        // up.
        if (asked.value("Unbooked") == "T")
            where += {"VoucherNumber = ''", {}};
        return found("FA_Change", where, "ChangeDate, FaCode");
    };
    return report;
}
