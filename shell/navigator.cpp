/*
 * Fills a page with a greeting, a row of buttons for frequent windows and a grid of links grouped
 * by menu. The constructor only lays out empty containers; refresh() fills them from the table of
 * windows and leaves out what the user's rights refuse, so it has to run again when those rights
 * change. Buttons and links both hand follow_ an address made by addressOf().
 */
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
#include <QScrollBar>
#include <QToolButton>

namespace {

// Keys of the table of windows, in the order of the buttons. A key that the table lacks is
// skipped.
constexpr const char* dailyWork[] = {"XS_XSD_POS", "XS_THD_POS", "XS_JBD", "XS_XSD", "FZ_HY", "CG_DHD",
                                     "CG_RKD",     "KC_KCMX",    "Kc002",  "KC_PDD", "ZL_YP", "CX_FindDJ"};

// Pads the code to four digits: 42 becomes ShowForm0042.
QString addressOf(const WindowEntry& entry) {
    return QString("ShowForm%1").arg(entry.code, 4, 10, QChar('0'));
}

// The top menus, each with its submenus behind it.
QStringList allMenus() {
    // Top menus are listed even if no entry lies directly in them; makeMenus() drops the lines
    // that stay without links.
    QStringList menus;
    for (const QString& top : topMenus()) {
        menus << top;
        for (const WindowEntry& entry : windowEntries())
            if (entry.menu.section('/', 0, 0) == top && !menus.contains(entry.menu))
                menus << entry.menu;
    }
    return menus;
}

// Chinese text may break after any character, unless a word joiner follows it.
QString unbroken(const QString& text) {
    // Splitting at an empty text gives the single characters, with an empty part at both ends that
    // has to be skipped: ABC becomes A, joiner, B, joiner, C.
    return text.split(QString(), Qt::SkipEmptyParts).join(u'\u2060');
}

// Takes the entries of exactly this menu, since a submenu has its own line. Captions are escaped
// after the joiners are in, or these would tear an entity such as &amp; apart.
QString linksOf(const QString& menu) {
    QStringList links;
    for (const WindowEntry& entry : windowEntries())
        if (entry.menu == menu && entry.code && mayOpen(entry.key))
            links << QString("<a href='%1' style='text-decoration:none'>%2</a>")
                         .arg(addressOf(entry), unbroken(plainCaption(entry.caption)).toHtmlEscaped());
    // The plain space at the end of the separator is where a line can wrap between two links.
    return links.join("&nbsp;&nbsp;&nbsp;&nbsp; ");
}

} // namespace

Navigator::Navigator(std::function<void(const QString&)> follow)
    : follow_(std::move(follow)), banner_(new Banner({}, {})), daily_(new QWidget), menus_(new QScrollArea) {
    setWindowTitle("业务导航");
    daily_->setObjectName("daily");
    daily_->setStyleSheet("QToolButton { background: palette(base); border: 1px solid palette(midlight);"
                          " border-radius: 6px; padding: 6px 0 2px 0; }"
                          "QToolButton:hover, QToolButton:focus { border-color: palette(highlight); }");
    auto* row = new QHBoxLayout(daily_);
    row->setContentsMargins(12, 10, 12, 10);
    row->setSpacing(6);
    // Stays the last item of the row: showDailyWork() inserts before it and counts it.
    row->addStretch();
    menus_->setFrameShape(QFrame::NoFrame);
    menus_->setWidgetResizable(true);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(banner_);
    layout->addWidget(daily_);
    layout->addWidget(menus_, 1);
}

// Refuses, so the page stays when it is asked to close.
void Navigator::closeEvent(QCloseEvent* event) {
    event->ignore();
}

void Navigator::refresh() {
    banner_->setTexts(
        FormDM->CompanyName,
        QString("%1，您好！今天是 %2")
            .arg(FormDM->UserName,
                 QLocale(QLocale::Chinese).toString(FormDM->BusinessDate, "yyyy年M月d日 dddd")));
    showDailyWork();
    // The scroll area deletes its former page when it gets a new one, so the position is read
    // before and set again after.
    const int place = menus_->verticalScrollBar()->value();
    menus_->setWidget(makeMenus());
    menus_->verticalScrollBar()->setValue(place);
}

// Links are followed later, because what they open may end with a refresh, and that deletes them.

void Navigator::showDailyWork() {
    // Deleting a button also takes it out of the layout, which leaves just the stretch.
    qDeleteAll(daily_->findChildren<QToolButton*>());
    auto* row = static_cast<QBoxLayout*>(daily_->layout());
    for (const char* key : dailyWork) {
        const WindowEntry* entry = windowEntry(key);
        if (!entry || !mayOpen(key))
            continue;
        auto* button = new QToolButton;
        button->setText(plainCaption(entry->caption));
        button->setIcon(QIcon::fromTheme(entry->icon));
        button->setIconSize({32, 32});
        button->setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
        button->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed); // all of one width
        button->setMaximumWidth(130);
        connect(
            button, &QToolButton::clicked, this, [this, address = addressOf(*entry)] { follow_(address); },
            Qt::QueuedConnection);
        row->insertWidget(row->count() - 1, button, 1);
    }
    // A count of 1 is the stretch alone: no button was allowed, and the row is hidden.
    daily_->setVisible(row->count() > 1);
}

QWidget* Navigator::makeMenus() {
    auto* page = new QWidget;
    page->setBackgroundRole(QPalette::Base);
    auto* lines = new QGridLayout(page);
    lines->setContentsMargins(20, 12, 20, 12);
    lines->setHorizontalSpacing(18);
    lines->setVerticalSpacing(7);
    lines->setColumnStretch(2, 1);
    QString top;
    for (const QString& menu : allMenus()) {
        const QString links = linksOf(menu);
        if (links.isEmpty())
            continue;
        // The name of a top menu comes with its first line that has links. If A has none of its
        // own but A/B has some, the line of A/B shows both names.
        const bool begins = menu.section('/', 0, 0) != top;
        top = menu.section('/', 0, 0);
        if (begins && lines->count() > 0) {
            auto* rule = new QFrame;
            rule->setFixedHeight(1);
            rule->setStyleSheet("background: palette(midlight)");
            lines->addWidget(rule, lines->rowCount(), 0, 1, 3);
        }
        // Read after the rule was added, because that takes a row of its own.
        const int line = lines->rowCount();
        if (begins)
            lines->addWidget(new QLabel("<b>" + plainCaption(top) + "</b>"), line, 0, Qt::AlignTop);
        if (menu != top)
            lines->addWidget(new QLabel(plainCaption(menu.section('/', 1))), line, 1, Qt::AlignTop);
        auto* list = new QLabel(links);
        list->setWordWrap(true);
        list->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
        connect(list, &QLabel::linkActivated, this, follow_, Qt::QueuedConnection);
        lines->addWidget(list, line, 2);
    }
    // The empty row at the end takes the spare height, so the lines stay together at the top.
    lines->setRowStretch(lines->rowCount(), 1);
    return page;
}
