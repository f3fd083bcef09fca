#pragma once
#include <QString>

#include <functional>

class Database;

// What a program brings to its connections. It sets each of these once.

// Called before each statement and while many rows are read, so that a program with windows can show that it
// is working.
inline void (*databasePulse)() = nullptr;
// Asked before each transaction, which it refuses by a Failure.
inline void (*beforeWriting)(const Database& connection) = nullptr;
// Answers the present address of a database server's name, or throws a Failure. It is asked before every
// connection, also before one that replaces a broken line, and from any thread.
inline std::function<QString(const QString& name)> lookUpHost;
// Where the name's server answered last; told with an address, it remembers that one.
inline std::function<QString(const QString& name, const QString& answered)> lastHost;
