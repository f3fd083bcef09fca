#pragma once
#include <QStringList>

// Starts a program of another maker and returns when it has ended, however long that takes. Meanwhile windows
// are painted, but take no input. A program that can't be started is a Failure. It keeps the file open that
// it inherits, whatever becomes of this one.
void RunAndWait(const QString& program, const QStringList& arguments, int inheritedFile = -1);
