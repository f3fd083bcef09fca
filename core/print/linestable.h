#pragma once
#include "core/print/report.h"

// The lines of a document as a template names them, one column on each line of text:
//   <lines>
//     <column name="YPMC" width="30">药品名称</column>
//     <column name="HJ" width="17" align="right" subtotal="CurrentXJ" total="SQL_ZB.ZHJ">价税合计</column>
//     <row>金额大写：{{DXJE}}</row>
//   </lines>
// Answers the text with a table in its place: the head on each page, subtotals when there are several, totals
// and the further rows on the last. Widths are shares of the page's; a column the user may not see is left
// out. "<lines dense>" has lower rows: a sheet with one for each day of a month fits on its page.
QString withLinesTables(const QString& html, const PageValues& values);

int millimetresOf(const Column& column); // that its values mostly take
QString columnTag(const Column& column, int width = 0, const QString& sums = {}); // 0 is the usual width
