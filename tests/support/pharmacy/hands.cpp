/*
 * Draws rows by chance, takes audits back and turns a refused piece of business into text. The
 * draws share one seeded generator, so a query without a fixed order would make the same seed
 * choose differently.
 */
#include "tests/support/pharmacy/hands.h"

#include "core/rules/context.h"

Dataset Hands::rowOf(const QString& sql, const QVariantList& values) {
    Dataset rows = FormDM->MainConnection->select(sql, values);
    if (rows.isEmpty())
        throw Failure("nothing to choose from");
    rows.setCurrent(rows.at(any(0, rows.count() - 1)));
    return rows;
}

QString Hands::valueOf(const QString& sql, const QVariantList& values) {
    Dataset rows = rowOf(sql, values);
    return rows.current().text(rows.columns().first().name);
}

// Half of the time from a window that has stood open since the audit.
void Hands::undoOne() {
    // Dropped for good, so a reference that start() gave may dangle afterwards.
    std::erase_if(entered_, [](const auto& document) { return !document->isAudited(); });
    if (entered_.empty())
        throw Failure("nothing to undo");
    Document& document = *entered_[any(0, int(entered_.size()) - 1)];
    if (oneIn(2))
        document.open(document.number());
    if (!document.isAudited() || !document.post(Posting::Unaudit, asker))
        return;
    ++undone;
    // Half are audited again, a quarter removed and a quarter left unaudited, which the next call
    // drops.
    if (oneIn(2))
        audit(document);
    else if (oneIn(2))
        document.remove();
}

QString Hands::attempt(const std::function<void(Hands&)>& business) {
    try {
        business(*this);
        return {};
    } catch (const DatabaseFailure&) {
        // Has to stand before the handler of Failure, or a broken database could pass for a
        // refusal.
        throw;
    } catch (const Failure& refusal) {
        return refusal.text();
    }
}
