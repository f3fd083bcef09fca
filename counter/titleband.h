#pragma once
#include <QWidget>

// The head of the counter windows: the pharmacy's slogan, and a notice for the cashiers.
class TitleBand : public QWidget {
public:
    explicit TitleBand(QWidget* parent);

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    QString slogan_;
    class QLabel* title_;
};
