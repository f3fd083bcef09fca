#pragma once
#include <QString>

// A server behind a line without a fixed address is named by its account at a lookup service: a name with
// ".org" or ".top" in it, perhaps followed by ",port". Answers the present address with that port; any other
// name, and every name while [Public] IpServiceUrl is empty, is the address. A lookup that fails is a
// Failure.
QString ResolveServerAddress(const QString& server);
// Where such a server answered last, "" when nobody knows. With an address, remembers it.
QString LastServerAddress(const QString& server, const QString& answered);
