/*
 * Shows a slogan on the left and a notice on the right, both from one row of GG_XTBL, over a
 * painted backdrop. The row is read once in the constructor, so a changed setting appears only in
 * a new band. The full slogan is kept in slogan_, because resizeEvent() puts a shortened copy into
 * the label.
 */
#include "counter/titleband.h"

#include "core/rules/context.h"
#include "session/banner.h"

#include <QBoxLayout>
#include <QLabel>
#include <QPainter>

TitleBand::TitleBand(QWidget* parent) : QWidget(parent) {
    const Dataset found = FormDM->MainConnection->select(
        "select Adv_Word, Adv_FontName, Adv_FontSize, Adv_FontColor, MSG from GG_XTBL limit 1", {},
        "GG_XTBL");
    // With no row, each option reads as empty text, and the defaults below apply.
    const RowView options = found.isEmpty() ? RowView() : found.at(0);
    const auto option = [&](const char* name) { return options ? options.text(name) : QString(); };

    slogan_ = option("Adv_Word").isEmpty() ? FormDM->CompanyName : option("Adv_Word");
    title_ = new QLabel(slogan_);
    title_->setObjectName("lbTitle");
    title_->setToolTip(slogan_);
    QFont font = title_->font();
    font.setBold(true);
    font.setPixelSize(22);
    if (!option("Adv_FontName").isEmpty())
        font.setFamily(option("Adv_FontName"));
    // A point size replaces the pixel size set above: 40 is cut to 28, while 0 or text that is no
    // number leaves the 22 pixels.
    if (const int points = option("Adv_FontSize").toInt(); points > 0)
        font.setPointSize(std::min(points, 28));
    title_->setFont(font);
    const QColor colour(option("Adv_FontColor"));
    title_->setStyleSheet("color: " + (colour.isValid() ? colour : QColor(Qt::white)).name());

    auto* notice = new QLabel(option("MSG"));
    notice->setObjectName("Memo_Message");
    notice->setAlignment(Qt::AlignRight | Qt::AlignTop);
    notice->setWordWrap(true);
    notice->setMaximumHeight(2 * notice->fontMetrics().lineSpacing()); // the sale needs the room
    notice->setToolTip(option("MSG"));
    notice->setStyleSheet("color: #cfe5ea");

    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(16, 8, 16, 8);
    row->addWidget(title_);
    row->addWidget(notice, 1, Qt::AlignVCenter);
}

void TitleBand::resizeEvent(QResizeEvent*) {
    // Shortened from slogan_ and not from the label's present text, so a wider window brings the
    // rest back. A band of 900 pixels allows 600.
    title_->setText(title_->fontMetrics().elidedText(slogan_, Qt::ElideRight, width() * 2 / 3));
}

void TitleBand::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    paintBackdrop(painter, rect());
}
