#pragma once
#include <QMessageBox>

// A question whose three answers have names of their own. The last one is preset, and is what closing says.
QMessageBox::StandardButton AskOneOfThree(QWidget* owner, const QString& question, const QString& yes,
                                          const QString& no, const QString& cancel);
