// How long a server that doesn't answer holds up its caller.
#include "benchmark/measurement.h"
#include "core/net/http.h"
#include "standins/net/server.h"

namespace {

double waitFor(StandinReply::Pace pace) {
    StandinServer server;
    server.answer("/", [pace](const StandinRequest&) { return StandinReply{.pace = pace}; });
    return usualWait(3, [&] {
        try {
            httpGet(QNetworkRequest(server.url("/")), std::chrono::milliseconds(300));
        } catch (const Failure&) {
            // The time-out, which is what is measured.
        }
    });
}

void measure(const AccountSet&) {
    print("time-out of 300 ms, silent server", waitFor(StandinReply::Never), 1000, "ms");
    print("time-out of 300 ms, dripping server", waitFor(StandinReply::ByteByByte), 1000, "ms");
}

const Measurement measurement("timeouts", measure);

} // namespace
