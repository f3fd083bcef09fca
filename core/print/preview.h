#pragma once
#include "core/print/pages.h"

#include <QAbstractScrollArea>
#include <QCache>
#include <QPixmap>

// Pages below each other. Each is painted when it comes into sight.
class PagesView : public QAbstractScrollArea {
    Q_OBJECT
public:
    enum Fit { None, Width, Page };

    explicit PagesView(QWidget* parent = nullptr);
    void setPages(const Pages* pages); // they outlive the view or are replaced
    void setZoom(double zoom);         // 1 is the paper's own size
    void fit(Fit fit);
    double zoom() const { return zoom_; }
    int page() const;
    void goTo(int page);

signals:
    void changed(); // the page in sight or the zoom

protected:
    void paintEvent(QPaintEvent*) override;
    void resizeEvent(QResizeEvent*) override;
    void scrollContentsBy(int dx, int dy) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    QSize pageSize() const;
    void updateBars();

    const Pages* pages_ = nullptr;
    double zoom_ = 1;
    Fit fit_ = Width;
    QCache<int, QPixmap> painted_{24};
};

// Shows the pages; from there they can be printed or saved as PDF.
void showPreview(QWidget* owner, const Pages& pages, const QString& title, int copies = 1);

// Runs an action of the user; a Failure is shown over the window.
void attemptIn(QWidget* window, const std::function<void()>& action);

// Lays pages out under a wait cursor.
std::unique_ptr<Pages> waitFor(const std::function<std::unique_ptr<Pages>()>& layOut);
