/*
 * Shows finished pages in a window with a toolbar for printing, saving, zooming and turning pages.
 * PagesView stacks the pages in a scroll area and paints each one into a pixmap when it first
 * comes into sight; new pages or another zoom discard the pixmaps. Scrolling, zooming and setPages
 * emit changed, which showPreview uses to refresh the label with page and zoom. The view keeps a
 * bare pointer to the pages, so they have to stay alive as long as it may paint.
 */
#include "core/print/preview.h"

#include "core/data/failure.h"
#include "core/rules/texts.h"

#include <QAction>
#include <QDialog>
#include <QFileDialog>
#include <QGuiApplication>
#include <QLabel>
#include <QMessageBox>
#include <QPainter>
#include <QPrintDialog>
#include <QPrinter>
#include <QPrinterInfo>
#include <QScreen>
#include <QScrollBar>
#include <QToolBar>
#include <QVBoxLayout>
#include <QWheelEvent>

namespace {

constexpr int space = 14; // around the pages

// The dialog gives the printer's usual paper to pages of a size that it doesn't know, whether or not its user
// has looked at the properties.
bool hasChosenPaper(const QPrintDialog& dialog, const QPrinter& printer) {
    const bool sawProperties = std::ranges::any_of(dialog.findChildren<QDialog*>(), [](const QDialog* child) {
        return child->result() == QDialog::Accepted;
    });
    // Someone who accepts the properties but leaves the default paper hasn't chosen one, and the
    // pages keep their own size.
    return sawProperties && printer.pageLayout().pageSize() != QPrinterInfo(printer).defaultPageSize();
}

} // namespace

PagesView::PagesView(QWidget* parent) : QAbstractScrollArea(parent) {
    viewport()->setBackgroundRole(QPalette::Dark);
    verticalScrollBar()->setSingleStep(40);
}

// The pixmaps are kept by page number, so those of the former pages must go, or they would be
// shown for the new ones.
void PagesView::setPages(const Pages* pages) {
    pages_ = pages;
    painted_.clear();
    updateBars();
    viewport()->update();
    emit changed();
}

// Uses pages_ without a test: whoever calls this checks it first. An A4 page at zoom 1 is about
// 794 units wide.
QSize PagesView::pageSize() const {
    const QSizeF inches = pages_->layout().fullRect(QPageLayout::Inch).size();
    return (inches * 96 * zoom_).toSize();
}

// A zoom by hand ends the fitting, or the next resize would undo it. The page is noted first
// because page() reckons with the old zoom, and goTo follows updateBars because the scroll bar
// cuts a value to its present range.
void PagesView::setZoom(double zoom) {
    fit_ = None;
    const int page = this->page();
    zoom_ = qBound(0.25, zoom, 4.0);
    painted_.clear();
    updateBars();
    goTo(page);
    viewport()->update();
    emit changed();
}

// As with the zoom, the page in sight is noted before the sizes change and brought back
// afterwards.
void PagesView::fit(Fit fit) {
    const int page = this->page();
    fit_ = fit;
    updateBars();
    goTo(page);
}

void PagesView::updateBars() {
    if (!pages_)
        return;
    // With a viewport 828 wide, 800 remain between the spaces, and A4 at about 794 gets a zoom
    // near 1.01. Fitting the width stops at 1.5, so that a wide window doesn't blow up a small
    // page; fitting the whole page may go up to 4.
    if (fit_ != None) {
        const QSizeF paper = pages_->layout().fullRect(QPageLayout::Inch).size() * 96;
        const double width = (viewport()->width() - 2 * space) / paper.width();
        const double height = (viewport()->height() - 2 * space) / paper.height();
        const double zoom = qBound(0.25, fit_ == Page ? qMin(width, height) : qMin(width, 1.5), 4.0);
        // The pixmaps stay when a resize leaves the zoom as it was, for instance at one of the
        // limits.
        if (zoom != zoom_) {
            zoom_ = zoom;
            painted_.clear();
            viewport()->update();
            emit changed();
        }
    }
    const QSize page = pageSize();
    verticalScrollBar()->setPageStep(viewport()->height());
    // Each page brings one space with it, and one more closes the stack: 3 pages of 1000 in a
    // viewport of 700 give 3 * 1014 + 14 - 700 = 2356.
    verticalScrollBar()->setRange(
        0, qMax(0, pages_->count() * (page.height() + space) + space - viewport()->height()));
    horizontalScrollBar()->setPageStep(viewport()->width());
    horizontalScrollBar()->setRange(0, qMax(0, page.width() + 2 * space - viewport()->width()));
}

int PagesView::page() const {
    if (!pages_)
        return 0;
    // The current page is the one a third of the way down the viewport. With pages of 1000, a
    // viewport of 600 and the bar at 900, that is 1100 / 1014, the second page.
    const int middle = verticalScrollBar()->value() + viewport()->height() / 3;
    return qBound(0, middle / (pageSize().height() + space), pages_->count() - 1);
}

// A page before the first or after the last does no harm: the scroll bar keeps its value within
// the range, so the buttons needn't check.
void PagesView::goTo(int page) {
    if (pages_)
        verticalScrollBar()->setValue(page * (pageSize().height() + space));
}

void PagesView::paintEvent(QPaintEvent*) {
    if (!pages_)
        return;
    QPainter painter(viewport());
    const QSize size = pageSize();
    const int step = size.height() + space;
    // A page narrower than the viewport is centred; a wider one starts after the space and moves
    // with the horizontal bar.
    const int left = qMax(space, (viewport()->width() - size.width()) / 2) - horizontalScrollBar()->value();
    const int top = verticalScrollBar()->value();
    // Starts at the first page that can still be seen. With pages of 1000 and the bar at 2000,
    // 1986 / 1014 gives page 1, whose last 28 units are in sight.
    for (int page = qMax(0, (top - space) / step); page < pages_->count(); ++page) {
        const int y = space + page * step - top;
        if (y > viewport()->height())
            break;
        if (!painted_.contains(page)) {
            const double ratio = devicePixelRatioF();
            // The pixmap has as many dots as the screen really shows, while painting goes on in
            // logical units; otherwise the page would look blurred on a dense screen.
            auto* picture = new QPixmap(size * ratio);
            picture->setDevicePixelRatio(ratio);
            picture->fill(Qt::white);
            QPainter onPage(picture);
            onPage.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
            onPage.scale(zoom_, zoom_);
            const QMarginsF margins = pages_->layout().margins(QPageLayout::Inch);
            // Comes after the scale, so the margins grow with the zoom. paint expects its origin
            // at the inner corner of the margins.
            onPage.translate(margins.left() * 96, margins.top() * 96);
            pages_->paint(onPage, page);
            // The painter must let go of the pixmap before it is handed on.
            onPage.end();
            painted_.insert(page, picture);
        }
        painter.drawPixmap(left, y, *painted_.object(page));
        painter.setPen(palette().color(QPalette::Shadow));
        painter.drawRect(left - 1, y - 1, size.width() + 1, size.height() + 1);
    }
}

// Keeps a chosen fit to the new size of the window; with a zoom by hand only the scroll ranges
// change.
void PagesView::resizeEvent(QResizeEvent*) {
    updateBars();
}

// Takes the place of the usual shifting of the contents: paintEvent reckons each position from the
// scroll bars, so a repaint is enough. The page in sight may have changed too.
void PagesView::scrollContentsBy(int, int) {
    viewport()->update();
    emit changed();
}

void PagesView::wheelEvent(QWheelEvent* event) {
    // A step up and a step down cancel each other out, and setZoom keeps the result within its
    // limits.
    if (event->modifiers() & Qt::ControlModifier)
        setZoom(zoom_ * (event->angleDelta().y() > 0 ? 1.15 : 1 / 1.15));
    else
        QAbstractScrollArea::wheelEvent(event);
}

void showPreview(QWidget* owner, const Pages& pages, const QString& title, int copies) {
    QDialog dialog(owner, Qt::Window);
    dialog.setObjectName("PrintPreview");
    dialog.setWindowTitle(QStringLiteral("打印预览 - ") + title);
    dialog.resize(QSize(1100, 780).boundedTo(dialog.screen()->availableSize() * 0.92));

    auto* view = new PagesView;
    auto* bar = new QToolBar;
    bar->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    // Each button's action runs in here, so a Failure becomes a message and the preview stays
    // open. It also keeps the exception from passing through Qt's signal handling, which doesn't
    // support that.
    const auto attempt = [&dialog](const auto& action) { attemptIn(&dialog, action); };
    const auto add = [&](const char* name, const char* icon, const char* text, QKeySequence key,
                         auto action) {
        QAction* added = bar->addAction(QIcon::fromTheme(icon), text);
        added->setObjectName(name);
        added->setShortcuts({QKeySequence::mnemonic(text), key}); // a tool button obeys no mnemonic
        // The actions are copied into the connection, but those with [&] still refer to the local
        // variables here. That holds because exec below returns only once the dialog is closed.
        QObject::connect(added, &QAction::triggered, &dialog, [attempt, action] { attempt(action); });
    };
    add("Print", "document-print", "打印[&P]", QKeySequence("Ctrl+P"), [&] {
        const QString usual = printerFor(pages);
        QPrinter printer(QPrinter::HighResolution);
        // Without a usual printer the one that QPrinter picked by itself stays.
        if (!usual.isEmpty())
            printer.setPrinterName(usual);
        printer.setPageLayout(pages.layout());
        printer.setCopyCount(copies);
        QPrintDialog choice(&printer, &dialog);
        choice.setMinMax(1, pages.count());
        if (choice.exec() != QDialog::Accepted)
            return;
        printPages(pages, printer, hasChosenPaper(choice, printer) ? PaperOf::Printer : PaperOf::Pages);
        // Comes after printing, so that a printer that failed isn't remembered; nor is a print
        // into a file.
        if (printer.outputFileName().isEmpty())
            rememberPrinter(pages, printer.printerName());
    });
    add("Pdf", "document-export", "存为PDF[&F]", {}, [&] {
        const QString file = QFileDialog::getSaveFileName(
            &dialog, QStringLiteral("另存为"), FileNameOf(pages.name.isEmpty() ? title : pages.name) + ".pdf",
            QStringLiteral("PDF 文件 (*.pdf)"));
        if (!file.isEmpty())
            savePdf(pages, file.endsWith(".pdf", Qt::CaseInsensitive) ? file : file + ".pdf");
    });
    bar->addSeparator();
    add("ZoomOut", "zoom-out", "缩小", QKeySequence("Ctrl+-"), [=] { view->setZoom(view->zoom() / 1.25); });
    add("ZoomIn", "zoom-in", "放大", QKeySequence("Ctrl+="), [=] { view->setZoom(view->zoom() * 1.25); });
    add("FitWidth", "zoom-fit-width", "页宽", {}, [=] { view->fit(PagesView::Width); });
    add("FitPage", "zoom-fit-page", "整页", {}, [=] { view->fit(PagesView::Page); });
    bar->addSeparator();
    add("Previous", "go-previous", "上一页", QKeySequence("Ctrl+PgUp"),
        [=] { view->goTo(view->page() - 1); });
    auto* place = new QLabel;
    place->setMargin(6);
    bar->addWidget(place);
    add("Next", "go-next", "下一页", QKeySequence("Ctrl+PgDown"), [=] { view->goTo(view->page() + 1); });
    bar->addSeparator();
    add("Exit", "application-exit", "退出[&E]", QKeySequence(Qt::Key_Escape), [&] { dialog.reject(); });

    // Connected before setPages, whose signal fills the label for the first time.
    QObject::connect(view, &PagesView::changed, place, [=, &pages] {
        place->setText(QStringLiteral("第%1页 共%2页   %3%")
                           .arg(view->page() + 1)
                           .arg(pages.count())
                           .arg(qRound(view->zoom() * 100)));
    });
    view->setPages(&pages);
    auto* layout = new QVBoxLayout(&dialog);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(bar);
    layout->addWidget(view);
    // Gives the keyboard to the view, so that the arrow and page keys scroll at once.
    view->setFocus();
    dialog.exec();
}

void attemptIn(QWidget* window, const std::function<void()>& action) {
    // Only a Failure is shown; any other exception goes on to the caller.
    try {
        action();
    } catch (const Failure& failure) {
        QMessageBox::warning(window, QStringLiteral("提示："), failure.text());
    }
}

std::unique_ptr<Pages> waitFor(const std::function<std::unique_ptr<Pages>()>& layOut) {
    QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    // The guard gives the cursor back even when layOut throws.
    const auto arrow = qScopeGuard([] { QGuiApplication::restoreOverrideCursor(); });
    return layOut();
}
