// Takes the place of the insurance centre's component: a card pays seven tenths of every sale.
// "<function>.xml" beside it is answered instead, and refusal.txt is the reason to refuse. The requests are
// kept in calls.txt.
#include "standins/standin.h"

#include <cmath>
#include <cstdlib>

namespace {

std::string output, reason;

int answer(const std::string& call, const char** message) {
    std::ofstream(inFolder("calls.txt"), std::ios::app) << call << '\n';
    reason = contentOf("refusal.txt");
    *message = reason.c_str();
    return reason.empty() ? 0 : -1;
}

std::string element(const std::string& name, const std::string& value) {
    return "<" + name + ">" + value + "</" + name + ">";
}

std::string cardReply() {
    // "张三" in GBK
    return element("aac001", "420100001") + element("aac003", "\xd5\xc5\xc8\xfd") +
           element("yac005", "800001") + element("akc021", "11") + element("aab004", "") +
           element("ykc194", "500");
}

std::string settlementReply(const std::string& request) {
    const double total = std::atof(request.c_str() + request.find("<hisfyze>") + 9);
    const double byCard = std::round(total * 70) / 100;
    std::string reply = element("akc190", "V1") + element("yka103", "S1");
    for (const char* name : {"ykb302", "ykb305", "ykb308", "ykb102", "ykb105", "ykb108", "ykb111", "ykb001"})
        reply += element(name, "0");
    return reply + element("ykb904", std::to_string(byCard)) +
           element("ykb902", std::to_string(total - byCard)) +
           element("akc087", std::to_string(500 - byCard));
}

} // namespace

EXPORT int yh_interface_init(const char** message) {
    return answer("init", message);
}
EXPORT int yh_interface_destroy() {
    return 0;
}

EXPORT int yh_interface_call(const char* function, const char* input, const char** sequence,
                             const char** validation, const char** reply, const char** message) {
    const std::string name = function, request = input;
    output = contentOf(name + ".xml");
    if (output.empty())
        output = "<?xml version=\"1.0\" encoding=\"GBK\"?>" + element("output", name == "03" ? cardReply()
                                                                                : name == "48"
                                                                                    ? settlementReply(request)
                                                                                    : "");
    *sequence = "B1";
    *validation = "C1";
    *reply = output.c_str();
    return answer(name + " " + request, message);
}

EXPORT int yh_interface_confirm(const char* sequence, const char* validation, const char** message) {
    return answer(std::string("confirm ") + sequence + " " + validation, message);
}
EXPORT int yh_interface_cancel(const char* sequence, const char** message) {
    return answer(std::string("cancel ") + sequence, message);
}
EXPORT int yh_interface_getuncertaintytrade(const char* day, const char** reply, const char** message) {
    output = contentOf("uncertain.xml");
    if (output.empty())
        output = "<output></output>";
    *reply = output.c_str();
    return answer(std::string("uncertain ") + day, message);
}
