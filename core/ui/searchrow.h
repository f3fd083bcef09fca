#pragma once
#include <QTimer>
#include <QWidget>

#include <functional>

class DataGrid;
class QComboBox;
class QHBoxLayout;
class WholeBox;

// "查找：[全部 ▾] [text]" above a list. The focus that it is given goes to the text.
class SearchRow : public QWidget {
public:
    // The fields are captions; the first is chosen.
    explicit SearchRow(const QStringList& fields, const QString& caption = "查找：");

    void setFields(const QStringList& fields); // fires nothing
    QString field() const;
    QString text() const;                                      // without blanks around it
    void setText(const QString& text);                         // fires nothing
    void setSearch(const QString& field, const QString& text); // likewise
    void addWidget(QWidget* widget);                           // behind the text
    // The list calls it whenever it has read its rows, so that keys typed before don't search again.
    void searched();
    // Whoever types and at once gives a command means what he has typed, and seeks something else after it.
    void finishEntry();

    // The user asks for a search; a Failure is shown to him.
    std::function<void()> changed;
    // Else a pause in typing searches too. Preset: while the account set forces pages.
    std::function<bool()> waitsForEnter;
    bool newFieldEmptiesText = false;
    // Gets the keys that go up and down, so that the text can keep the keyboard. If nothing can be entered in
    // it, what is typed there goes to the text.
    DataGrid* list = nullptr;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void showEvent(QShowEvent* event) override;

private:
    void report();

    QComboBox* field_;
    WholeBox* text_;
    QString sought_;
    bool isChosen_ = false; // a row, by the arrow keys
    QHBoxLayout* row_;
    QTimer typing_;
};
