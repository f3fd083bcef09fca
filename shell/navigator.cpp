#include "shell/navigator.h"

#include "core/rules/context.h"
#include "core/ui/windows.h"
#include "session/banner.h"
#include "shell/menus.h"

#include <QCloseEvent>
#include <QGridLayout>
#include <QLabel>
#include <QLocale>
#include <QScrollArea>

namespace {

constexpr int cardWidth = 250;

} // namespace

Navigator::Navigator(std::function<void(const QString&)> follow) : follow_(std::move(follow)) {
    setWindowTitle("业务导航");
    banner_ = new Banner({}, {});
    page_ = new QWidget;
    page_->setObjectName("page");
    auto* area = new QScrollArea;
    area->setFrameShape(QFrame::NoFrame);
    area->setWidgetResizable(true);
    area->setWidget(page_);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(banner_);
    layout->addWidget(area, 1);
}

void Navigator::closeEvent(QCloseEvent* event) {
    event->ignore();
}

void Navigator::refresh() {
    banner_->setTexts(
        FormDM->CompanyName,
        QString("%1，您好！今天是 %2")
            .arg(FormDM->UserName,
                 QLocale(QLocale::Chinese).toString(FormDM->BusinessDate, "yyyy年M月d日 dddd")));
    qDeleteAll(cards_);
    cards_.clear();
    QStringList menus; // a submenu has a card of its own
    for (const QString& top : topMenus())
        for (const WindowEntry& entry : windowEntries())
            if (entry.menu.section('/', 0, 0) == top && !menus.contains(entry.menu))
                menus << entry.menu;
    for (const QString& menu : std::as_const(menus)) {
        QStringList links;
        for (const WindowEntry& entry : windowEntries())
            if (entry.menu == menu && entry.code && mayOpen(entry.key))
                links << QString("<a href='ShowForm%1' style='text-decoration:none'>%2</a>")
                             .arg(entry.code, 4, 10, QChar('0'))
                             .arg(plainCaption(entry.caption).toHtmlEscaped());
        if (links.isEmpty())
            continue;
        auto* card = new QFrame;
        card->setStyleSheet("QFrame { background: palette(base); border: 1px solid palette(midlight);"
                            " border-radius: 6px; } QLabel { border: none; }");
        auto* title = new QLabel("<b>" + plainCaption(menu).replace("/", " · ") + "</b>");
        auto* list = new QLabel(links.join("<br>"));
        list->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
        // Later, because what it opens may end with a refresh, and that deletes this list.
        connect(list, &QLabel::linkActivated, this, follow_, Qt::QueuedConnection);
        auto* layout = new QVBoxLayout(card);
        layout->setContentsMargins(16, 12, 16, 12);
        layout->addWidget(title);
        layout->addWidget(list);
        cards_ << card;
    }
    columns_ = 0;
    arrange();
}

void Navigator::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    arrange();
}

// As many columns as fit; each card goes under the shortest one.
void Navigator::arrange() {
    const int columns = std::max(1, (width() - 40) / (cardWidth + 12));
    if (columns == columns_)
        return;
    columns_ = columns;
    delete page_->layout();
    auto* layout = new QGridLayout(page_);
    layout->setContentsMargins(12, 14, 12, 12);
    std::vector<std::pair<int, QVBoxLayout*>> heights;
    for (int i = 0; i < columns; ++i) {
        auto* column = new QVBoxLayout;
        column->setSpacing(12);
        layout->addLayout(column, 0, i);
        layout->setColumnMinimumWidth(i, cardWidth);
        heights.emplace_back(0, column);
    }
    for (QWidget* card : std::as_const(cards_)) {
        const auto shortest = std::min_element(
            heights.begin(), heights.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
        shortest->second->addWidget(card);
        shortest->first += card->sizeHint().height();
    }
    for (const auto& [height, column] : heights)
        column->addStretch();
    layout->setHorizontalSpacing(12);
    layout->setColumnStretch(columns, 1);
}
