/*
 * Colours a stock row by the days from the business date to its expiry date, and builds at
 * start-up a legend of the same stages.
 */
#include "core/rules/context.h"
#include "reports/stock/stockreports.h"

namespace {

struct Stage {
    int days; // that are left, at most
    QColor colour;
    QString name;
};
// Pure lime can't be read on white.
const QList<Stage> stages = {
    {60, {112, 176, 0}, "< 60天"}, {90, {0, 128, 0}, "< 90天"}, {180, {0, 0, 255}, "< 180天"}};

QString legend() {
    QString text = "近效期警示色：";
    for (const Stage& stage : stages)
        text += QString("&nbsp;&nbsp;<font color=\"%1\">%2</font>")
                    .arg(stage.colour.name(), stage.name.toHtmlEscaped());
    return text;
}

} // namespace

const QString expiryLegend = legend();

QColor expiryColour(const RowView& row) {
    const QDate expires = row.date("YXQZ");
    if (row.integer("YXQX") <= 0 || !expires.isValid())
        return {};
    const qint64 left = FormDM->BusinessDate.daysTo(expires);
    if (left < 0)
        return Qt::red;
    // The first match wins, so the stages must ascend: 59 days left give the first colour, 60 the
    // second, 180 none.
    for (const Stage& stage : stages)
        if (left < stage.days)
            return stage.colour;
    return {};
}
