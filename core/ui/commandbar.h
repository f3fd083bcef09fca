#pragma once
#include <QToolBar>

#include <functional>

// The commands of a window: buttons whose Alt keys work wherever the focus is in it.
class CommandBar : public QToolBar {
public:
    explicit CommandBar(QWidget* window);

    // "保存[&S]". The entry that is being typed is stored first; a Failure of the command is shown.
    QAction* add(const QString& name, const QString& icon, const QString& text, std::function<void()> run);
    // Only the icon, with the text as its hint.
    QAction* addIcon(const QString& name, const QString& icon, const QString& text,
                     std::function<void()> run);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QWidget* window_;
};

// Whether the user of an open window has lost the right to it: then he is told so.
bool hasLostRight(QWidget* window);

// Closes a window with the frame or tab that it lives in, unless it refuses.
void closeWindow(QWidget* window);
