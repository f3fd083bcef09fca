#pragma once
#include <QIcon>
#include <QWidget>

// The coloured head of login, lock screen and navigator.
class Banner : public QWidget {
public:
    Banner(const QString& title, const QString& subtitle, QWidget* parent = nullptr);
    void setTexts(const QString& title, const QString& subtitle);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QString title_, subtitle_;
};

QIcon productIcon();

// The ground that banner and launcher stand on.
void paintBackdrop(QPainter& painter, const QRect& area);
void paintTitle(QPainter& painter, const QRect& area, const QString& title, int pixelSize);
