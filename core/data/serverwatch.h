#pragma once
#include <QString>

class QSqlDatabase;

// A server that keeps the line open but doesn't answer would hold the program for ever, for no time-out can
// tell it from a long report. While a statement runs longer than a moment, another line asks whether the
// server still answers anybody; if not, the statement's line is cut, and the statement fails as on a broken
// one.
class WatchedStatement {
public:
    explicit WatchedStatement(const QSqlDatabase& connection);
    ~WatchedStatement();
    WatchedStatement(const WatchedStatement&) = delete;
    WatchedStatement& operator=(const WatchedStatement&) = delete;

private:
    int number_ = 0; // 0: nobody watches
};
