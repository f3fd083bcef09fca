#pragma once
#include <QByteArray>
#include <QNetworkRequest>

#include <chrono>

// Both answer the reply's bytes and follow redirects. They hold up the caller until then, but no longer than
// the time-out; no events run meanwhile, so nobody can close the window that asked. No answer, or one that
// reports an error, is a Failure; a LostAnswer when the request may have arrived.
QByteArray httpGet(const QNetworkRequest& request,
                   std::chrono::milliseconds timeout = std::chrono::seconds(10));
QByteArray httpPost(const QNetworkRequest& request, const QByteArray& body,
                    std::chrono::milliseconds timeout = std::chrono::seconds(10));
