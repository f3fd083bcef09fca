/*
 * Paints the gradient with two faint crosses behind a title and subtitle, and makes the product
 * icon from the same cross shape. Banner keeps just its two texts and paints everything anew from
 * them. paintBackdrop gives the painter back as it got it, while paintTitle leaves its font and
 * pen set, so whoever paints after it starts from those.
 */
#include "session/banner.h"

#include <QPainter>
#include <QPainterPath>

namespace {

// Each bar is a third of the size wide, with corners of a fifth of that: size 42 gives bars of 14
// and a radius of 2.8.
QPainterPath crossPath(QPointF centre, qreal size) {
    const qreal arm = size / 3;
    QPainterPath path;
    // The bars overlap in the middle, which the default odd-even rule would leave as a hole.
    path.setFillRule(Qt::WindingFill);
    path.addRoundedRect(QRectF(centre.x() - arm / 2, centre.y() - size / 2, arm, size), arm / 5, arm / 5);
    path.addRoundedRect(QRectF(centre.x() - size / 2, centre.y() - arm / 2, size, arm), arm / 5, arm / 5);
    return path.simplified();
}

} // namespace

Banner::Banner(const QString& title, const QString& subtitle, QWidget* parent)
    : QWidget(parent), title_(title), subtitle_(subtitle) {
    setFixedHeight(68);
}

void Banner::setTexts(const QString& title, const QString& subtitle) {
    title_ = title;
    subtitle_ = subtitle;
    update();
}

void Banner::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    paintBackdrop(painter, rect());
    const int room = width() - 40;
    paintTitle(painter, QRect(20, 11, room, 28), title_, 20);
    // paintTitle has left a bold font here, so bold must be switched off again.
    QFont font = painter.font();
    font.setPixelSize(12);
    font.setBold(false);
    painter.setFont(font);
    painter.setPen(QColor("#cfe5ea"));
    painter.drawText(QRect(20, 39, room, 18), Qt::AlignVCenter, subtitle_);
}

void paintTitle(QPainter& painter, const QRect& area, const QString& title, int pixelSize) {
    QFont font = painter.font();
    font.setPixelSize(pixelSize);
    font.setBold(true);
    painter.setFont(font);
    painter.setPen(Qt::white);
    // The metrics must come after setFont, or the text would be cut for another font's width.
    painter.drawText(area, Qt::AlignVCenter,
                     painter.fontMetrics().elidedText(title, Qt::ElideRight, area.width()));
}

void paintBackdrop(QPainter& painter, const QRect& area) {
    painter.save();
    painter.setClipRect(area);
    QLinearGradient ground(area.topLeft(), area.bottomRight());
    ground.setColorAt(0, QColor("#17566b"));
    ground.setColorAt(1, QColor("#2a8588"));
    painter.fillRect(area, ground);

    painter.setRenderHint(QPainter::Antialiasing);
    const auto cross = [&](QPointF centre, qreal size, int strength) {
        painter.fillPath(crossPath(centre, size), QColor(255, 255, 255, strength));
    };
    const QPointF corner = area.topRight();
    const qreal height = area.height();
    // Sizes follow the height. At the banner's 68 the large cross is 57.8 wide, and the small one,
    // centred 64.6 down, is cut off by the clip at the lower edge.
    cross(corner + QPointF(-height * 0.55, height * 0.5), height * 0.85, 20);
    cross(corner + QPointF(-height * 1.35, height * 0.95), height * 0.45, 14);
    painter.restore();
}

QIcon productIcon() {
    QPixmap picture(64, 64);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    QPainterPath ground;
    ground.addRoundedRect(2, 2, 60, 60, 12, 12);
    painter.fillPath(ground, QColor("#1f6c78"));
    painter.fillPath(crossPath({32, 32}, 42), Qt::white);
    return QIcon(picture);
}
