#pragma once
#include <QByteArray>

class QWidget;

// TFormShowPic: one picture, as large as the window.
void ShowPicture(QWidget* owner, const QByteArray& jpeg);
