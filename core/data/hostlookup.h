#pragma once
#include <QString>

#include <functional>

// Answers the present address of a database server's name, or throws a Failure. It is asked before every
// connection, also before one that replaces a broken line, and from any thread. The program sets it once.
inline std::function<QString(const QString& name)> lookUpHost;
// Where the name's server answered last; told with an address, it remembers that one.
inline std::function<QString(const QString& name, const QString& answered)> lastHost;
