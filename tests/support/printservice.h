/*
 * Puts scripts named lp and lpstat in front of the system's own for as long as the object lives.
 * What is printed lands in files of a temporary folder, where a test reads it back.
 */
#pragma once
#include "tests/support/standins.h"

#include <QTemporaryDir>

// The system's print commands, replaced by some that keep what they get.
class PrintService {
public:
    PrintService() {
        // Keeps the arguments and the input first and fails only then, if the fifth argument is
        // "missing", so that a refused job can be read as well.
        replace(
            "lp",
            "echo \"$@\" > arguments\ncat > bytes\n[ \"$5\" != missing ] || { echo gone >&2; exit 1; }\n");
        // Fails until setState() has written the file.
        replace("lpstat", "cat state\n");
        // The folder comes first so that its scripts win; the usual path stays behind it because
        // they need cat.
        qputenv("PATH", folder_.path().toUtf8() + ':' + usualPath_);
    }
    ~PrintService() { qputenv("PATH", usualPath_); }

    void setState(const QByteArray& state) {
        writeFile(folder_.filePath("state"), state);
    } // as lpstat says it
    QByteArray arguments() const { return contentOf(folder_.filePath("arguments")); }
    QByteArray bytes() const { return contentOf(folder_.filePath("bytes")); }

private:
    void replace(const QString& command, const QByteArray& script) {
        const QString file = folder_.filePath(command);
        writeFile(file, "#!/bin/sh\ncd " + folder_.path().toUtf8() + "\n" + script);
        QFile::setPermissions(file, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }

    const QTemporaryDir folder_;
    const QByteArray usualPath_ = qgetenv("PATH");
};
