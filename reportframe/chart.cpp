/*
 * Draws the rows of a report as bars, a pie or a curve in a modal dialog. The constructor gathers
 * the rows that aren't totals and the amounts the user may see, and each change of chart or amount
 * calls draw(). That chooses the points, builds a new chart and puts it in place of the old one.
 * all_ and shown_ hold row numbers of rows_, and the drawing methods count in points, which are
 * positions in shown_.
 */
#include "reportframe/chart.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/choicebox.h"
#include "core/ui/dialogs.h"
#include "masterdata/dialogs.h"
#include "reportframe/reportform.h"

#include <QBarSeries>
#include <QBarSet>
#include <QBoxLayout>
#include <QCategoryAxis>
#include <QChartView>
#include <QGroupBox>
#include <QLineSeries>
#include <QPieSeries>
#include <QPushButton>
#include <QValueAxis>

namespace {

// These texts are also the values of the choice and part of the title. drawAmounts() compares with
// the first two by position, so their order counts.
const QStringList kinds = {"柱状", "饼状", "曲线"};
constexpr int mostPoints = 366; // the days of a year

class TFormChart : public QDialog {
public:
    TFormChart(QWidget* owner, const ReportChart& is, const Dataset& rows)
        : QDialog(owner), is_(is), rows_(rows) {
        // Order matters in here: both choices get their values before they are connected, and the
        // view exists before the first draw(), which uses all three.
        setObjectName("TFormChart");
        setWindowTitle(is.title + "分析");
        // Ordinary rows have 1 in Sort and the total has 0; with it, a bar or slice would show the
        // sum of the others.
        for (int i = 0; i < rows.count(); ++i)
            if (rows.at(i).integer("Sort") == 1)
                all_ << i;

        QList<Choice> amounts;
        // Only decimal columns that the user has the right to see are offered, so a chart can't
        // show an amount that the grid hides. The '|' that divides a grouped caption is taken out.
        for (const Column& column : rows.columns())
            if (column.type == FieldType::Decimal && maySee(column))
                amounts << Choice{column.name, QString(column.caption).remove('|')};
        kind_ = new ChoiceRow(choicesOf(kinds));
        kind_->setObjectName("rg1");
        amount_ = new ChoiceRow(amounts, Qt::Vertical);
        amount_->setObjectName("rg2");
        // The amount that the report prefers may be hidden from this user; then the first one
        // offered is taken, or an empty value if there is none.
        const bool isOffered =
            std::ranges::any_of(amounts, [&](const Choice& amount) { return amount.value == is.value; });
        amount_->setValue(isOffered ? is.value : amounts.value(0).value);
        for (ChoiceRow* choice : {kind_, amount_})
            connect(choice, &ChoiceRow::valueChanged, this, &TFormChart::draw);

        view_ = new QChartView;
        view_->setRenderHint(QPainter::Antialiasing);
        auto* side = new QVBoxLayout;
        side->addWidget(inFrame("图表类型", kind_));
        side->addWidget(inFrame("数据类型", amount_));
        side->addStretch();
        addExitButton(side, "btExit", "退出[&E]", [this] { reject(); });
        auto* layout = new QHBoxLayout(this);
        layout->addWidget(view_, 1);
        layout->addLayout(side);
        resize(1000, 620);
        draw();
    }

private:
    static QWidget* inFrame(const QString& title, QWidget* choice) {
        auto* frame = new QGroupBox(title);
        (new QVBoxLayout(frame))->addWidget(choice);
        return frame;
    }

    // Starts from a new chart each time, so that no series or axis of the former kind is left
    // over.
    void draw() {
        choosePoints();
        auto* chart = new QChart;
        const QString part =
            shown_.size() < all_.size() ? QString("（仅显示最大的%1项）").arg(count()) : QString();
        // The title is shown as rich text, so a "<" or "&" in a report's title has to be escaped.
        chart->setTitle("<b>" + (is_.title + kind_->value() + "图" + part).toHtmlEscaped() + "</b>");
        chart->setTitleBrush(Qt::blue);
        chart->legend()->hide();
        if (!shown_.isEmpty())
            drawAmounts(*chart);
        // setChart() gives the view the new chart and leaves the old one to the caller. It is
        // taken hold of first and deleted at the end of the method, when the view has let go of
        // it.
        const std::unique_ptr<QChart> before(view_->chart());
        view_->setChart(chart);
    }

    double amountOf(int row) const { return rows_.at(row).number(amount_->value()); }

    // Without its bad days a curve would lie.
    bool isCalendar() const { return QDate::fromString(label(0).left(7), "yyyy-MM").isValid(); }

    // Thousands would take minutes to draw: of so many, those with the greatest amounts are shown.
    void choosePoints() {
        // Has to come before isCalendar(), which reads the label of the first point. An empty
        // report returns at the test of the size and so never asks for that label.
        shown_ = all_;
        if (shown_.size() <= mostPoints || isCalendar())
            return;
        // Puts the 366 greatest in front, in no order among themselves. Of 1000 rows 634 are
        // dropped, and the sort of the row numbers below brings the rest back into the order of
        // the report.
        std::nth_element(shown_.begin(), shown_.begin() + mostPoints, shown_.end(),
                         [&](int a, int b) { return amountOf(a) > amountOf(b); });
        shown_.resize(mostPoints);
        std::sort(shown_.begin(), shown_.end());
    }

    void drawAmounts(QChart& chart) {
        if (kind_->value() == kinds[0])
            drawBars(chart);
        else if (kind_->value() == kinds[1])
            drawPie(chart);
        else
            drawLine(chart);
    }

    // From here on a point is a position in shown_; amountOf() takes a row number instead, and the
    // two differ once rows were dropped.
    int count() const { return int(shown_.size()); }
    double amount(int point) const { return amountOf(shown_[point]); }
    QString label(int point) const { return rows_.at(shown_[point]).text(is_.label); }

    void drawBars(QChart& chart) {
        auto* bars = new QBarSet("");
        bars->setLabelColor(Qt::black);
        bars->setPen(Qt::NoPen); // or thin ones would be all border
        for (int point = 0; point < count(); ++point)
            *bars << amount(point);
        auto* series = new QBarSeries;
        series->append(bars);
        // More than 31 figures would run into each other; from 13 bars on they stand upright.
        series->setLabelsVisible(count() <= 31);
        series->setLabelsAngle(count() > 12 ? -90 : 0);
        series->setLabelsPosition(QAbstractBarSeries::LabelsOutsideEnd);
        // With Qt's default of six significant digits 1234567.89 would lose its end.
        series->setLabelsPrecision(12);
        // An axis can be attached only to a series that the chart already has, so this comes
        // before addAxes().
        chart.addSeries(series);
        addAxes(chart, *series);
    }

    void drawLine(QChart& chart) {
        auto* series = new QLineSeries;
        for (int point = 0; point < count(); ++point)
            series->append(point, amount(point));
        series->setPointsVisible();
        series->setPointLabelsVisible(count() <= 16);
        series->setPointLabelsFormat("@yPoint");
        // Otherwise the figures of points at the border of the plot would be cut off.
        series->setPointLabelsClipping(false);
        chart.addSeries(series);
        addAxes(chart, *series);
    }

    // Slices are made of amounts above zero. Of 50, 30 and -10 the first two make 62.5% and 37.5%,
    // and the last has no slice.
    void drawPie(QChart& chart) {
        auto* series = new QPieSeries;
        series->setPieSize(0.6);
        double others = 0;
        // Starts with the sum over all rows; each slice is then subtracted, so what remains
        // belongs to the rows that choosePoints() left out.
        for (const int row : all_)
            others += std::max(0.0, amountOf(row));
        for (int point = 0; point < count(); ++point)
            if (amount(point) > 0) {
                series->append(label(point), amount(point));
                others -= amount(point);
            }
        // Subtracting fractions can leave a tiny remainder even when every row is drawn, so the
        // snapped value is tested.
        if (snapped(others) > 0)
            series->append("其它", others);
        // Done after the last append, as the percentages and angles depend on the whole pie.
        for (QPieSlice* slice : series->slices()) {
            slice->setLabel(QString("%1 %2%").arg(slice->label()).arg(slice->percentage() * 100, 0, 'f', 1));
            // The labels of the smallest would lie over each other.
            slice->setLabelVisible(slice->percentage() >= 0.01);
            // Near the top and the bottom they would, too: there the inner ones stand further out.
            const double middle = slice->startAngle() + slice->angleSpan() / 2;
            // Degrees from the nearest vertical, counted from the top: a middle of 350 gives 10,
            // and the arm gets 0.15 + 0.4 * 2/3, about 0.42. From 30 degrees on it stays at 0.15.
            const double fromUpright = std::min({middle, std::abs(180 - middle), 360 - middle});
            slice->setLabelArmLengthFactor(0.15 + 0.4 * std::max(0.0, 1 - fromUpright / 30));
        }
        chart.addSeries(series);
    }

    void addAxes(QChart& chart, QAbstractSeries& series) {
        auto* across = new QCategoryAxis;
        across->setLabelsPosition(QCategoryAxis::AxisLabelsPositionOnValue);
        const QChar invisible(0x200B); // an axis drops a text that it has already
        // Keeps the axis at 40 labels or fewer: 39 points give a step of 1, and 366 give 10, so 37
        // labels.
        const int step = count() / 40 + 1;
        for (int point = 0; point < count(); point += step)
            across->append(label(point) + QString(point / step, invisible), point);
        // Half a place more on either side, so that the first and the last bar are drawn whole:
        // three points reach from -0.5 to 2.5.
        across->setRange(-0.5, count() - 0.5);
        across->setGridLineVisible(false);
        across->setTruncateLabels(false);
        if (count() > 8)
            across->setLabelsAngle(-90);
        auto* up = new QValueAxis;
        up->setLabelFormat("%.12g");
        chart.addAxis(across, Qt::AlignBottom);
        chart.addAxis(up, Qt::AlignLeft);
        series.attachAxis(across);
        series.attachAxis(up);
        // Read after attachAxis(), which gives the axis the range of the series. A greatest amount
        // of 200 makes 220, or 250 when more than 12 points have upright figures.
        up->setMax(up->max() * (count() > 12 ? 1.25 : 1.1)); // room for the label of the greatest
        // Without an extent, as when each amount is 0, there is nothing to divide into round
        // steps.
        if (up->min() < up->max())
            up->applyNiceNumbers();
    }

    // Not copied: the caller's description has to outlive the dialog, which holds as showChart()
    // returns only after it is closed.
    const ReportChart& is_;
    const Dataset rows_;
    QList<int> all_, shown_; // rows without the total, and those of them that are drawn
    ChoiceRow *kind_, *amount_;
    QChartView* view_;
};

} // namespace

void showChart(QWidget* owner, const ReportChart& chart, const Dataset& rows) {
    TFormChart dialog(owner, chart, rows);
    runDialog(dialog);
}
