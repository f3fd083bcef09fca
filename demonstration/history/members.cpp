// Regular customers bring their points along, pay money onto their cards, and two of them trade points for
// gifts.
#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "members/messages/phrases.h"
#include "members/value/documents.h"
#include "stock/opening/opening.h"

namespace {

// Kind has to be a Document that can be made without arguments; TopUp and Redemption are used
// below.
template <class Kind> void enterAndAudit(const Typed& fields) {
    Kind document;
    document.startNew();
    enterHeader(document, fields);
    audit(document);
}

// The base has these figures on the members' records alone, where their purchases wouldn't account for them.
void bringPointsForward() {
    Database& database = *FormDM->MainConnection;
    // Read before the update below sets the figures to 0. The other way round each total would be
    // 0, and add would pass over every member.
    const Dataset members =
        database.select("select * from BM_WLDW where DWLX = 3 order by BM", {}, "BM_WLDW");
    database.execute("update BM_WLDW set LJJF = 0, DXJF = 0, SYJF = 0, LJXF = 0 where DWLX = 3");
    OpeningPartnerBalances opening;
    opening.startNew();
    // A total of 0 gets no line. Otherwise the current line is used while it has no partner, and
    // one is appended when it has. A member with 1200 points, 300 of them used, and 5000 spent so
    // takes two lines, one for each kind.
    const auto add = [&](const RowView& member, const char* kind, double total, double used) {
        if (total == 0)
            return;
        if (!opening.lines.current().isEmpty("DWBM"))
            opening.appendLine();
        enterCells(opening, opening.lines.current(),
                   {{"DWBM", member.text("BM")},
                    {"KXLX", kind},
                    {"YJS", total},
                    {"EJS", used},
                    {"BMBM", "01"},
                    {"JBRMC", "0001"}});
    };
    for (int i = 0; i < members.count(); ++i) {
        const RowView member = members.at(i);
        add(member, "会员积分", member.number("LJJF"), member.number("DXJF"));
        add(member, "累计消费", member.number("LJXF"), 0);
    }
    audit(opening);
}

void writePhrases() {
    const std::pair<const char*, const char*> texts[] = {
        {"节日问候", "尊敬的会员：祝您生日快乐，身体健康！凭本短信到店可领取礼品一份。"},
        {"节日问候", "尊敬的会员：新春佳节，祝您阖家安康！春节期间本店照常营业。"},
        {"促销通知", "尊敬的会员：本周会员日全场优惠，欢迎光临。"},
        {"促销通知", "尊敬的会员：本店每天上午免费测量血压，欢迎光临。"}};
    Dataset phrases = Dataset::ofTable("SMS_ZB");
    for (const auto& [category, text] : texts) {
        // Called for each phrase, so twice for each category here; the phrases themselves are
        // saved together after the loop.
        addPhraseCategory(category);
        appendPhrase(phrases, category).set("NR", text);
    }
    savePhrases(phrases);
}

void tell(Story& story) {
    // This needs the members of the base, whose rows come in earlier because the base is added to
    // the story before the chapters.
    story.atFirst(bringPointsForward);
    story.atFirst(writePhrases);
    story.atFirst([] { grantToGroup("店长", "QX_CD", {"ZL_HYJB", "ZL_CZLX"}); });
    // The five members in withStoredValue of the counter chapter all have a top-up from 60 to 56
    // days ago, and purchases from their cards begin 55 days ago. A later first top-up would leave
    // such a purchase without money.
    const std::tuple<int, const char*, const char*> topUps[] = {
        {60, "3010001", "04"}, {60, "3010002", "03"}, {59, "3020001", "03"}, {58, "3010006", "03"},
        {57, "3010005", "02"}, {56, "3020003", "04"}, {12, "3020001", "02"}, {1, "3010011", "02"}};
    for (const auto& [days, member, type] : topUps)
        story.daysAgo(days, "08:40", "0004",
                      [fields = Typed{{"DWBM", member}, {"LXBM", type}}] { enterAndAudit<TopUp>(fields); });
    // Redeeming draws on the points that bringPointsForward books at the start, so both members
    // need enough of them by then.
    story.daysAgo(20, "15:10", AdministratorCode, [] {
        enterAndAudit<Redemption>({{"DWBM", "3010001"}, {"DXJF", 1000}, {"DXNR", "电子体温计"}});
    });
    story.daysAgo(6, "10:25", AdministratorCode, [] {
        enterAndAudit<Redemption>({{"DWBM", "3010002"}, {"DXJF", 300}, {"DXNR", "抽纸一提"}});
    });
}

const Chapter chapter("members", tell);

} // namespace
