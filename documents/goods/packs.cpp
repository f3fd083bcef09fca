/*
 * Replays the recorded moves of each code in order of time, and refuses a pack that would come in
 * while it is here, or leave while it is gone or elsewhere. packsOf() builds a Pack for each code
 * that has moves, refusalOf() judges the next move by it, and requirePack() and requirePacks()
 * turn a reason into a failure. Places are kept by owning department, so callers have to pass that
 * one. surplusOfPacks() stands apart and only counts codes against quantities.
 */
#include "documents/goods/packs.h"

#include "core/data/groupupdate.h"
#include "core/rules/rounding.h"
#include "documents/document.h"
#include "masterdata/lookup/places.h"

namespace {

bool comesIn(const RowView& move) {
    return move.integer("ZT") != 2;
}

// Where a pack has been, the earliest first. One that left before it was known had come in without its code.
struct Pack {
    int count = 0;
    bool isKnown = false;
    bool cameBack = false; // from a customer, last of all
    QHash<QString, int> places;

    // Corrects the history before adding the step. In at A, then out of C, sets places to C with
    // 1, then to 0; in at A, then in at B, starts anew with B alone.
    void move(const QString& department, bool in) {
        if (in && count > 0) { // it had left without its code
            count = 0;
            places.clear();
        } else if (!in && count > 0 && places.value(department) <= 0) { // and had come here without it
            places = {{department, count}};
        }
        // A first move out gets its missing arrival, so count ends at 0, not at -1.
        if (!isKnown && !in)
            add(department, 1);
        isKnown = true;
        add(department, in ? 1 : -1);
    }

private:
    void add(const QString& department, int pieces) {
        count += pieces;
        places[department] += pieces;
    }
};

// Of a transfer's own packs without their arrival, which is undone before.
QHash<QString, Pack> packsOf(Database& database, const Dataset& codes, bool lock) {
    // Reads the first code, so codes mustn't be empty, and takes all of them to be of one
    // document.
    const QVariant document = codes.at(0).text("DJLX") == "DCD" ? codes.at(0).value("DJID") : "";
    QVariantList numbers;
    for (int i = 0; i < codes.count(); ++i)
        numbers << codes.at(i).value("CODE");
    QHash<QString, Pack> packs;
    QHash<QString, QString> owners;
    for (const Listed& list : listed(database, numbers)) {
        const Dataset moves = database.select(
            "select CODE, ZT, BMBM, DJLX from JG_JGDTB where SH = 'T' and not "
            "(DJLX = 'DRD' and DJID = ?) and CODE in " +
                list.sql + " order by SJ nulls first, CODE" + (lock ? database.forUpdate() : QString()),
            QVariantList{document} + list.values, "JG_JGDTB");
        // What move() does depends on the steps before, so the rows must stay in order of SJ;
        // cameBack ends up telling of the last one.
        for (int i = 0; i < moves.count(); ++i) {
            const QString department = moves.at(i).text("BMBM");
            if (!owners.contains(department))
                owners[department] = OwningDeptCode(database, department);
            Pack& pack = packs[moves.at(i).text("CODE")];
            pack.move(owners[department], comesIn(moves.at(i)));
            pack.cameBack = moves.at(i).text("DJLX") == "XTD";
        }
    }
    return packs;
}

// "" or why the pack can't come in or leave.
QString refusalOf(const QString& code, const Pack& pack, bool in, const QString& department) {
    // A code without moves passes. A department that had the pack and gave it away has 0 in places
    // and is refused; one without an entry gets 1 and passes, just as move() takes the pack to
    // have come there without its code.
    const QString fault = !pack.isKnown            ? QString()
                          : in && pack.count > 0   ? "已在库存中，不能再次入库！"
                          : !in && pack.count <= 0 ? "已出库，不能再次出库！"
                          : !in && pack.places.value(department, 1) <= 0 ? "不在本部门的库存中！"
                                                                         : QString();
    return fault.isEmpty() ? fault : "电子监管码[" + code + "]的药品" + fault;
}

// With the times that it may have come back without its code, as goods do at the counter: after sales of
// which more was returned than has codes.
Pack withUnscannedReturns(Database& database, const QString& code, Pack pack) {
    // Gives a row for a sale of this code of which more was returned than scanned back; BMBM is
    // the department of such a return.
    const Dataset returns = database.select(
        "select (select min(Z.BMBM) from GG_DJLY G join XTD_ZB Z on Z.ID = G.DJID and Z.SH = 'T' join XTD_MX "
        "T on T.ID = Z.ID and T.LYID = J.DJID and T.YPBM = J.YPBM where G.DJLX = 'XTD' and G.LYLX = 'XSD' "
        "and G.LYID = J.DJID) as BMBM from JG_JGDTB J where J.CODE = ? and J.DJLX = 'XSD' and J.SH = 'T' and "
        "(select sum(M.YTSL) from XSD_MX M where M.ID = J.DJID and M.UID = J.UID) > (select count(*) from "
        "XSD_MX M join GG_DJLY L on L.LYLX = 'XSD' and L.LYID = M.ID and L.DJLX = 'XTD' join XTD_MX T on "
        "T.ID = L.DJID and T.LYID = M.ID and T.LYXH = M.XH join JG_JGDTB R on R.DJLX = 'XTD' and R.DJID = "
        "T.ID and R.UID = T.UID and R.SH = 'T' where M.ID = J.DJID and M.UID = J.UID)",
        {code}, "JG_JGDTB");
    // Here pack is a copy, so the assumed returns don't enter the caller's history.
    for (int i = 0; i < returns.count(); ++i)
        pack.move(OwningDeptCode(database, returns.at(i).text("BMBM")), true);
    return pack;
}

QString refusalOf(Database& database, const QString& code, const Pack& pack, bool in,
                  const QString& department) {
    const QString refusal = refusalOf(code, pack, in, department);
    // Only a refused departure is looked at again, which spares the query for the others.
    return refusal.isEmpty() || in
               ? refusal
               : refusalOf(code, withUnscannedReturns(database, code, pack), in, department);
}

// What a customer brings back may have been sold by its bar code.
bool wasSoldUnscanned(const Pack& pack, bool in, const QString& kind) {
    // cameBack limits this: a second return right after the first isn't excused.
    return in && kind == u"XTD" && !pack.cameBack;
}

} // namespace

void requirePack(Database& database, const QString& code, bool comesIn, const QString& department,
                 const QString& kind) {
    Dataset codes = Dataset::ofTable("JG_JGDTB");
    // Only CODE is set, so no transfer's arrival is left out of the history.
    codes.append().set("CODE", code);
    const Pack pack = packsOf(database, codes, false).value(code);
    if (!wasSoldUnscanned(pack, comesIn, kind))
        refuse(refusalOf(database, code, pack, comesIn, department));
}

void requirePacks(Database& database, Posting posting, const Dataset& lines, const Dataset& codes,
                  const QString& department, bool lock) {
    if (codes.isEmpty())
        return;
    const QHash<QString, Pack> packs = packsOf(database, codes, lock);
    for (int i = 0; i < codes.count(); ++i) {
        const RowView code = codes.at(i);
        // Taking back turns the direction round: a pack that left with the document comes in
        // again.
        const bool in = comesIn(code) == (posting == Posting::Audit);
        if (wasSoldUnscanned(packs.value(code.text("CODE")), in, code.text("DJLX")))
            continue;
        const QString refusal =
            refusalOf(database, code.text("CODE"), packs.value(code.text("CODE")), in, department);
        if (!refusal.isEmpty())
            throw LineRefusal(refusal, lines.positionOf(lines.find({{"UID", code.value("UID")}})));
    }
}

QString surplusOfPacks(const Dataset& lines, const RowView& line, const Dataset& codes) {
    if (codes.isEmpty() || !line.flag("JG") || line.isEmpty("UID") || line.number("SL") <= 0)
        return {};
    const QString id = line.text("UID");
    int packs = 0;
    double quantity = 0;
    for (int i = 0; i < codes.count(); ++i)
        packs += codes.at(i).text("UID") == id;
    // A UID may stand on several lines, whose quantities count together; negative ones count as
    // zero.
    for (int i = 0; i < lines.count(); ++i)
        if (lines.at(i).text("UID") == id)
            quantity += std::max(0.0, lines.at(i).number("SL"));
    // A quantity of 2.5 allows 3 codes; a fourth is surplus.
    if (packs <= std::ceil(quantity))
        return {};
    return QString("[%1]有%2个电子监管码，多于数量(%3)，请删除多余的，或更正数量！")
        .arg(line.text("YPMC"), QString::number(packs), ShortestNumber(quantity));
}
