// Takes the place of the insurance centre's component: a card pays seven tenths of every sale.
// "<function>.xml" beside it is answered instead, and refusal.txt is the reason to refuse. The requests are
// kept in calls.txt, the settlements in settled.txt; a trade is uncertain while open.txt is there.
#include "standins/standin.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <ctime>

namespace {

// These own the text behind the pointers handed to callers, so a pointer stays good only until a
// later call assigns the same string again.
std::string output, reason, trade;

// The call is written down before the refusal is looked up, so refused calls are in calls.txt too.
// An empty reason means consent and gives 0, any other text gives -1.
int answer(const std::string& call, const char** message) {
    std::ofstream(inFolder("calls.txt"), std::ios::app) << call << '\n';
    reason = contentOf("refusal.txt");
    *message = reason.c_str();
    return reason.empty() ? 0 : -1;
}

std::string element(const std::string& name, const std::string& value) {
    return "<" + name + ">" + value + "</" + name + ">";
}

std::string now() {
    char text[20];
    const std::time_t time = std::time(nullptr);
    // A time such as "2026-01-02 03:04:05" has 19 characters and fills the buffer with its closing
    // zero. The blank in it makes two words, which writeList reads back as day and time.
    return {text, std::strftime(text, sizeof text, "%F %T", std::localtime(&time))};
}

// The element must be in the request, as a failed search isn't noticed. The 2 stands for the
// brackets: the value of <begindate> starts 9 + 2 = 11 characters after its "<" and ends before
// the next "<".
std::string valueOf(const std::string& request, const std::string& name) {
    const size_t begin = request.find("<" + name + ">") + name.size() + 2;
    return request.substr(begin, request.find('<', begin) - begin);
}

std::string linesOf(const char* file) {
    const std::string content = contentOf(file);
    return std::to_string(std::count(content.begin(), content.end(), '\n'));
}

// The settlements of the period, each on a line and then their total, or only that.
void writeList(const std::string& request, bool inDetail) {
    std::ofstream list(valueOf(request, "outputfile"));
    std::istringstream settled(contentOf("settled.txt"));
    int count = 0, number = 1;
    double totals = 0, byCards = 0, total, byCard;
    // The number also goes up for settlements outside the period, so that V3 here is the V3 that
    // settlementReply gave out for the third line.
    for (std::string day, time; settled >> total >> byCard >> day >> time; ++number) {
        // Days are compared as text, which works because both are written year first with leading
        // zeros. Both ends belong to the period.
        if (day < valueOf(request, "begindate") || day > valueOf(request, "enddate"))
            continue;
        ++count, totals += total, byCards += byCard;
        if (inDetail)
            list << "800001\t420100001\t\xd5\xc5\xc8\xfd\t11\tV" << number << '\t' << total << "\t0\t0\t0\t"
                 << byCard << '\t' << total - byCard << '\t' << day << ' ' << time << "\r\n";
    }
    // The empty columns keep the sums under those of the detail lines: the total in the sixth, the
    // card's part in the tenth and the rest in the eleventh.
    if (inDetail)
        list << '\t' << count << "\t\t\t\t" << totals << "\t0\t0\t0\t" << byCards << '\t' << totals - byCards
             << "\r\n";
    else // "职工" in GBK
        list << "1\t\xd6\xb0\xb9\xa4\t" << count << '\t' << totals << "\t0\t0\t" << byCards << "\t0\r\n";
}

// Only an accepted confirmation or cancellation closes the trade. After a refusal open.txt stays,
// and the trade is still reported as uncertain.
int ended(int result) {
    if (result == 0)
        std::remove(inFolder("open.txt").c_str());
    return result;
}

// 800001, 420100001, the name and 11 are the same as in the lines of writeList, so change them
// together. The 500 is also what settlementReply subtracts from.
std::string cardReply() {
    // "张三" in GBK
    return element("aac001", "420100001") + element("aac003", "\xd5\xc5\xc8\xfd") +
           element("yac005", "800001") + element("akc021", "11") + element("aab004", "") +
           element("ykc194", "500");
}

std::string settlementReply(const std::string& request) {
    // 9 is the length of "<hisfyze>", and atof stops at the closing tag.
    const double total = std::atof(request.c_str() + request.find("<hisfyze>") + 9);
    // Rounded to two decimals: 12.34 * 70 is 863.8, which becomes 864 and so 8.64.
    const double byCard = std::round(total * 70) / 100;
    // The stream closes at the end of this statement, so the line is in the file before linesOf
    // counts it for the number below.
    std::ofstream(inFolder("settled.txt"), std::ios::app) << total << ' ' << byCard << ' ' << now() << '\n';
    const std::string number = linesOf("settled.txt");
    std::string reply = element("akc190", "V" + number) + element("yka103", "S" + number);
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
    if (answer(name + " " + request, message) != 0)
        return -1;
    // This comes after the refusal, so a refused settlement leaves nothing in settled.txt. It runs
    // even if a 48.xml replaces the reply, so the settlement is recorded all the same.
    const std::string usual = name == "03" ? cardReply() : name == "48" ? settlementReply(request) : "";
    output = contentOf(name + ".xml");
    if (output.empty())
        output = "<?xml version=\"1.0\" encoding=\"GBK\"?>" + element("output", usual);
    // The new line is already counted here, so T, V and S carry the same number for one
    // settlement.
    trade = name == "48" ? "T" + linesOf("settled.txt") : "B1";
    *sequence = trade.c_str();
    *validation = "C1";
    *reply = output.c_str();
    // 46 wants the single settlements and Q99A only the sum. Both get their list in the file that
    // the request names, not in the reply.
    if (name == "46" || name == "Q99A")
        writeList(request, name == "46");
    else if (name != "03" && name != "48") // a settlement is taken back
        std::ofstream(inFolder("open.txt"))
            << element("row", element("yke014", *sequence) + element("yke015", "S1"));
    return 0;
}

EXPORT int yh_interface_confirm(const char* sequence, const char* validation, const char** message) {
    return ended(answer(std::string("confirm ") + sequence + " " + validation, message));
}
EXPORT int yh_interface_cancel(const char* sequence, const char** message) {
    return ended(answer(std::string("cancel ") + sequence, message));
}
EXPORT int yh_interface_getuncertaintytrade(const char* day, const char** reply, const char** message) {
    output = contentOf("uncertain.xml");
    if (output.empty())
        output = element("output", contentOf("open.txt"));
    *reply = output.c_str();
    // A refusal changes only the result and the message, as the reply has been set by then.
    return answer(std::string("uncertain ") + day, message);
}
