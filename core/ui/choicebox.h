#pragma once
#include "core/ui/entry.h"

#include <QComboBox>
#include <QElapsedTimer>

// A drop-down list that stores codes and shows names. Typing a code finds it. With setEditable(true) other
// texts can be typed as well. What is chosen with the keys counts when the box is left, so that passing over
// entries runs nothing.
class ChoiceBox : public QComboBox {
    Q_OBJECT
public:
    explicit ChoiceBox(QWidget* parent = nullptr);

    void setChoices(const QList<Choice>& choices); // keeps the value, fires nothing
    QString value() const { return value_; }
    // Fires nothing. A value that isn't in the list is shown as it stands.
    void setValue(const QString& value);
    void setName(const QString& name); // of such a value
    QString chosen() const;            // what the box shows now, before it counts
    QString unknown() const;           // what was typed last, if no choice begins like it
    void finishEntry();

signals:
    void valueChanged(); // by the user

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    bool search(const QKeyEvent& event);

    QString value_, name_;
    bool typing_ = false;
    QString typed_;
    QElapsedTimer sinceTyped_;
};

// A few choices beside or below each other, all of them in view.
class ChoiceRow : public QWidget {
    Q_OBJECT
public:
    explicit ChoiceRow(const QList<Choice>& choices, Qt::Orientation orientation = Qt::Horizontal);
    QString value() const;
    void setValue(const QString& value); // fires nothing

signals:
    void valueChanged(); // by the user

private:
    QList<std::pair<QString, class QRadioButton*>> buttons_;
};
