#pragma once
#include <QString>

#include <exception>

// What ends a user's action. The text is shown to the user as it stands.
class Failure : public std::exception {
public:
    explicit Failure(QString text) : text_(std::move(text)), bytes_(text_.toUtf8()) {}
    const QString& text() const { return text_; }
    const char* what() const noexcept override { return bytes_.constData(); }

private:
    QString text_;
    QByteArray bytes_;
};

// Something the user has to mend before a record or a document can be saved. The window goes to the box or to
// the cell.
class CheckFailure : public Failure {
public:
    explicit CheckFailure(QString text, QString field = {}, int line = -1)
        : Failure(std::move(text)), field(std::move(field)), line(line) {}
    const QString field; // of the record or header, or of the line; empty: nothing to type
    const int line;      // position; -1 for the header
};

class DatabaseFailure : public Failure {
public:
    enum Kind {
        Other,
        Busy,           // locked or deadlocked: the same work may succeed when tried again
        ConnectionLost, // during a commit it is not known whether the work was stored
        Duplicate,      // a key that exists already
        Unwritable,     // a full disk, a read-only file or folder
        Damaged,        // the file or a part of it is no database
    };
    DatabaseFailure(Kind kind, QString text) : Failure(std::move(text)), kind(kind) {}
    const Kind kind;
};
