#include "core/ui/look.h"

#include "core/ui/correction.h"
#include "core/ui/messages.h"

#include <QAbstractButton>
#include <QApplication>
#include <QIcon>
#include <QLibraryInfo>
#include <QLocale>
#include <QProxyStyle>
#include <QShortcutEvent>
#include <QStyleFactory>
#include <QTranslator>

namespace {

// Qt's buttons wait a moment after their key: what is typed meanwhile would go into the line or record
// before.
class PromptButtons : public QObject {
protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() != QEvent::Shortcut || static_cast<QShortcutEvent*>(event)->isAmbiguous())
            return false;
        static_cast<QAbstractButton*>(watched)->click();
        return true;
    }
};

// Close spacing: a document shows its header and as many lines as the screen allows.
class Look : public QProxyStyle {
public:
    Look() : QProxyStyle(QStyleFactory::create("Fusion")) {}

    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override {
        switch (metric) {
        case PM_LayoutLeftMargin:
        case PM_LayoutTopMargin:
        case PM_LayoutRightMargin:
        case PM_LayoutBottomMargin:
            return 6;
        case PM_LayoutHorizontalSpacing:
        case PM_LayoutVerticalSpacing:
            return 5;
        case PM_SmallIconSize:
        case PM_ButtonIconSize:
            return 16;
        case PM_ToolBarIconSize:
            return 22;
        case PM_ToolBarItemSpacing:
            return 2;
        default:
            return QProxyStyle::pixelMetric(metric, option, widget);
        }
    }

    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* data) const override {
        if (hint == SH_ComboBox_Popup) // a list under the box, not a menu over it
            return 0;
        if (hint == SH_MenuBar_AltKeyNavigation) // a tapped Alt would take what is scanned next
            return 0;
        if (hint == SH_ComboBox_AllowWheelScrolling) // would change what isn't looked at
            return 0;
        return QProxyStyle::styleHint(hint, option, widget, data);
    }

    using QProxyStyle::polish;
    void polish(QWidget* widget) override {
        QProxyStyle::polish(widget);
        auto* button = qobject_cast<QAbstractButton*>(widget);
        if (button)
            button->installEventFilter(&promptButtons_);
        if (!button || button->isCheckable() || qobject_cast<QMessageBox*>(button->window()))
            return;
        // Behind whatever the window has connected.
        QObject::connect(button, &QAbstractButton::pressed, button, forgetRefusal);
        QObject::connect(button, &QAbstractButton::clicked, button, [button] { leadToRefused(button); });
    }

private:
    PromptButtons promptButtons_;
};

QPalette colours() {
    QPalette palette;
    const auto set = [&](QPalette::ColorRole role, const char* colour) {
        palette.setColor(role, QColor(colour));
    };
    set(QPalette::Window, "#eef1f4");
    set(QPalette::WindowText, "#1d2329");
    set(QPalette::Base, "#ffffff");
    set(QPalette::AlternateBase, "#f6f8fa");
    set(QPalette::Text, "#1d2329");
    set(QPalette::Button, "#e4e9ee");
    set(QPalette::ButtonText, "#1d2329");
    set(QPalette::Light, "#ffffff");
    set(QPalette::Midlight, "#dde3e8");
    set(QPalette::Mid, "#b4bec8");
    set(QPalette::Dark, "#7d8a96");
    set(QPalette::Shadow, "#4c5661");
    set(QPalette::Highlight, "#2476bd");
    set(QPalette::HighlightedText, "#ffffff");
    set(QPalette::Link, "#0a4fc4");
    set(QPalette::ToolTipBase, "#fffbe6");
    set(QPalette::ToolTipText, "#1d2329");
    set(QPalette::PlaceholderText, "#8c97a1");
    // What can't be changed now still has to be read.
    for (const QPalette::ColorRole role : {QPalette::Text, QPalette::WindowText, QPalette::ButtonText})
        palette.setColor(QPalette::Disabled, role, QColor("#6d7782"));
    palette.setColor(QPalette::Disabled, QPalette::Base, QColor("#eef1f4"));
    return palette;
}

} // namespace

void applyLook(QApplication& application) {
    application.setStyle(new Look);
    watchTyping();
    application.setKeyboardInputInterval(2000); // milliseconds for the next key of a code typed in a list
    application.setPalette(colours());

    QFont font("Noto Sans CJK SC");
    font.setPixelSize(13);
    font.setHintingPreference(QFont::PreferFullHinting);
    application.setFont(font);

    // Without a desktop nobody tells Qt where icons lie.
    QIcon::setThemeSearchPaths(QIcon::themeSearchPaths() << "/usr/share/icons");
    QIcon::setThemeName("breeze");
    QIcon::setFallbackThemeName("breeze");

    QLocale::setDefault(QLocale(QLocale::Chinese, QLocale::China));
    auto* standardTexts = new QTranslator(&application);
    if (standardTexts->load("qtbase_zh_CN", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        application.installTranslator(standardTexts);
}
