// The service that knows the addresses of servers without a fixed one. Every account's server is this
// computer, but for names that begin with "unknown".
#include "standins/net/server.h"

namespace {

StandinReply addressOf(const StandinRequest& request) {
    const bool isKnown =
        request.field("action") == "GetServerInternetIP" && !request.field("userId").startsWith("unknown");
    return {isKnown ? "127.0.0.1" : ""};
}

const StandinService service("address lookup", 9121, {{"/Ashx/IpWaiterService.ashx", addressOf}});

} // namespace
