/*
 * Arranges the window for slips and returns by taking salesLayout and replacing the header,
 * columns, footer and balances; settings not assigned here stay as salesLayout gives them.
 */
#include "sales/officelayout.h"

DocumentLayout officeLayout(const FieldBox& paymentTerm, const QString& dueCaption) {
    DocumentLayout layout = salesLayout();
    layout.header = {{partnerBox("客户："),
                      {.field = "RQ", .caption = "日期："},
                      invoiceKindBox(),
                      {.field = "PJHM", .caption = "票据号码："}},
                     {departmentBox(), handlerBox("业务员："), saleTypeBox(), paymentTerm, remarkBox(1)}};
    layout.header[0][0].typedWith = "HY_SG";
    // The caller's paymentTerm sits fourth in the second row; both this index and [0][0] for the
    // customer depend on the order of the boxes above.
    FieldBox& term = layout.header[1][3];
    term.kind = FieldKind::Combo;
    term.choices = choicesOf(QStringList{"30", "50", "100", "270", "360"});
    term.freeText = true;
    layout.columns = salesColumns();
    layout.footer = {{methodBox(),
                      assignmentButton(),
                      {.field = "ZHJ", .caption = "总合计：", .readOnly = true},
                      {.field = "TJE", .caption = "调减："},
                      {.field = "YJS", .caption = dueCaption, .readOnly = true}}};
    layout.balances = {"YUSYE", "YINSYE", "YINFYE"};
    layout.reviewed = true;
    return layout;
}
