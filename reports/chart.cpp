/*
 * Draws the rows of a report as bars, a pie or a line in a dialog, one amount column at a time.
 * The constructor picks the rows to plot and the columns to offer; draw() then builds a new QChart
 * from the two choices, and does so again whenever one changes. The drawing methods count points
 * from 0 to count() - 1, which shown_ maps to rows, and bars and lines share addAxes().
 */
#include "reports/chart.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/choicebox.h"
#include "core/ui/dialogs.h"
#include "masterdata/dialogs.h"
#include "reports/reportform.h"

#include <QBarCategoryAxis>
#include <QBarSeries>
#include <QBarSet>
#include <QBoxLayout>
#include <QChartView>
#include <QGroupBox>
#include <QLineSeries>
#include <QPieSeries>
#include <QPushButton>
#include <QValueAxis>

namespace {

// drawAmounts() tells the kinds apart by their place here, and takes whatever isn't the first or
// second as the line.
const QStringList kinds = {"柱状", "饼状", "曲线"};

class TFormChart : public QDialog {
public:
    TFormChart(QWidget* owner, const ReportChart& is, const Dataset& rows, const QString& costColumns)
        : QDialog(owner), is_(is), rows_(rows) {
        setObjectName("TFormChart");
        setWindowTitle(is.title + "分析");
        // Row numbers are kept: with Sort 1 in rows 0, 1 and 3, point 2 reads row 3.
        for (int i = 0; i < rows.count(); ++i)
            if (rows.at(i).integer("Sort") == 1)
                shown_ << i;

        QList<Choice> amounts;
        // Only decimal columns are offered, without the costs when FormDM hides them. "订货|金额" is
        // listed as "订货金额".
        for (const Column& column : rows.columns())
            if (column.type == FieldType::Decimal &&
                !(FormDM->HideCost() && isCostColumn(column.name, costColumns)))
                amounts << Choice{column.name, QString(column.caption).remove('|')};
        kind_ = new ChoiceRow(choicesOf(kinds));
        kind_->setObjectName("rg1");
        amount_ = new ChoiceRow(amounts, Qt::Vertical);
        amount_->setObjectName("rg2");
        amount_->setValue(is.value);
        // Connected after setValue(), as a draw() at that moment would use view_ before it is set.
        for (ChoiceRow* choice : {kind_, amount_})
            connect(choice, &ChoiceRow::valueChanged, this, &TFormChart::draw);

        view_ = new QChartView;
        view_->setRenderHint(QPainter::Antialiasing);
        auto* side = new QVBoxLayout;
        side->addWidget(inFrame("图表类型", kind_));
        side->addWidget(inFrame("数据类型", amount_));
        side->addStretch();
        addButton(side, "btExit", "退出[&E]", [this] { reject(); });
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

    void draw() {
        auto* chart = new QChart;
        chart->setTitle("<b>" + (is_.title + kind_->value() + "图").toHtmlEscaped() + "</b>");
        chart->setTitleBrush(Qt::blue);
        chart->legend()->hide();
        if (!shown_.isEmpty())
            drawAmounts(*chart);
        // setChart() leaves the old chart to the caller, so it is deleted here, at the end of the
        // scope, when the view has let go of it.
        const std::unique_ptr<QChart> before(view_->chart());
        view_->setChart(chart);
    }

    void drawAmounts(QChart& chart) {
        if (kind_->value() == kinds[0])
            drawBars(chart);
        else if (kind_->value() == kinds[1])
            drawPie(chart);
        else
            drawLine(chart);
    }

    int count() const { return int(shown_.size()); }
    double amount(int point) const { return rows_.at(shown_[point]).number(amount_->value()); }
    QString label(int point) const { return rows_.at(shown_[point]).text(is_.label); }

    void drawBars(QChart& chart) {
        auto* bars = new QBarSet("");
        bars->setLabelColor(Qt::black);
        for (int point = 0; point < count(); ++point)
            *bars << amount(point);
        auto* series = new QBarSeries;
        series->append(bars);
        series->setLabelsVisible(count() <= 31);
        series->setLabelsAngle(count() > 12 ? -90 : 0);
        series->setLabelsPosition(QAbstractBarSeries::LabelsOutsideEnd);
        series->setLabelsPrecision(12);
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
        series->setPointLabelsClipping(false);
        chart.addSeries(series);
        addAxes(chart, *series);
    }

    void drawPie(QChart& chart) {
        auto* series = new QPieSeries;
        // A slice can't show zero or a negative amount, so such points are left out and the shares
        // are those of the rest: 30, 10 and -5 give 75.0% and 25.0%.
        for (int point = 0; point < count(); ++point)
            if (amount(point) > 0)
                series->append(label(point), amount(point));
        // The shares are final only when all slices are in, hence a second loop.
        for (QPieSlice* slice : series->slices()) {
            slice->setLabel(QString("%1 %2%").arg(slice->label()).arg(slice->percentage() * 100, 0, 'f', 1));
            slice->setLabelVisible(slice->percentage() >=
                                   0.01); // those of the smallest would lie over each other
        }
        chart.addSeries(series);
    }

    // An axis drops a text that it has already. Of many texts only some find room.
    QStringList labels() const {
        const QChar invisible(0x200B);
        // Up to 39 points each is named. 100 points give a step of 3, so 0, 3, 6 and so on are.
        // Point 4 then has no label but four invisible characters, a number that no other point
        // has, so its text stays unique.
        const int step = count() / 40 + 1;
        QStringList texts;
        for (int point = 0; point < count(); ++point)
            texts << (point % step ? QString() : label(point)) + QString(point, invisible);
        return texts;
    }

    void addAxes(QChart& chart, QAbstractSeries& series) {
        auto* across = new QBarCategoryAxis;
        across->append(labels());
        across->setTruncateLabels(false);
        if (count() > 8)
            across->setLabelsAngle(-90);
        auto* up = new QValueAxis;
        up->setLabelFormat("%.0f");
        chart.addAxis(across, Qt::AlignBottom);
        chart.addAxis(up, Qt::AlignLeft);
        // A series can be attached only to axes of its own chart, so addSeries() and addAxis()
        // come first. The nice numbers come last, as they round the range that the axis took from
        // the series.
        series.attachAxis(across);
        series.attachAxis(up);
        up->applyNiceNumbers();
    }

    // A reference, so the caller's chart must outlive the dialog, while the rows are held by
    // value.
    const ReportChart& is_;
    const Dataset rows_;
    QList<int> shown_; // all but the total
    ChoiceRow *kind_, *amount_;
    QChartView* view_;
};

} // namespace

void showChart(QWidget* owner, const ReportChart& chart, const Dataset& rows, const QString& costColumns) {
    TFormChart dialog(owner, chart, rows, costColumns);
    runDialog(dialog);
}
