#include "documents/document.h"

#include "core/net/bridge.h"
#include "core/print/formats.h"
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/numbering.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/rules/texts.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/supervision.h"

void refuse(const QString& refusal) {
    if (!refusal.isEmpty())
        throw Failure(refusal);
}

void requireFilled(const RowView& header, const QString& field, const QString& caption) {
    if (header.isEmpty(field))
        throw CheckFailure("请先填写[" + caption + "]！", field);
}

void copyDrugToLine(const Row& line, const RowView& drug) {
    static const QList<std::pair<const char*, const char*>> fields = {
        {"YPBM", "BM"},   {"YPTM", "TM"},   {"YPMC", "MC"},   {"YPGG", "GG"},
        {"JXMC", "JXMC"}, {"CDMC", "CDMC"}, {"SCCJ", "SCCJ"}, {"PZWH", "PZWH"},
        {"YXQX", "YXQX"}, {"JLDW", "JLDW"}, {"CB", "CB_FLAG"}};
    for (const auto& [field, source] : fields)
        if (line.has(field))
            line.set(field, drug.value(source));
}

QString actionText(Posting posting) {
    return posting == Posting::Audit ? "审核通过" : "取消审核";
}

Document::Document(Kind kind)
    : kind(kind), header(Dataset::ofTable(kind.code + "_ZB")), lines(Dataset::ofTable(kind.code + "_MX")) {
    if (kind.settles)
        settlement = Dataset::ofTable(kind.code + "_JS");
    if (kind.hasCodes)
        codes = Dataset::ofTable("JG_JGDTB");
}

QList<Dataset*> Document::parts() {
    QList<Dataset*> parts{&header, &lines};
    if (kind.settles)
        parts << &settlement;
    if (kind.hasCodes)
        parts << &codes;
    return parts;
}

void Document::close() {
    inDoubt_ = false;
    for (Dataset* part : parts())
        part->close();
}

void Document::open(const QString& number) {
    close();
    if (number.isEmpty())
        return;
    refuse(documentRefusal(kind.code, "See"));
    Database& database = *FormDM->MainConnection;
    Dataset found;
    found.open(database, header.table(), "ID = ?", {number});
    if (found.isEmpty()) {
        begin(number);
        return;
    }
    if (found.at(0).text("ZDR") != FormDM->UserName)
        refuse(otherRefusal("SEE_ALL_DJ"));
    load(found);
}

void Document::load(const Dataset& stored) {
    Database& database = *FormDM->MainConnection;
    const QString number = stored.at(0).text("ID");
    lines.open(database, lines.table(), "ID = ?", {number}, "XH");
    if (kind.settles)
        settlement.open(database, settlement.table(), "ID = ?", {number}, "XH");
    if (kind.hasCodes)
        codes.open(database, "JG_JGDTB", "DJLX = ? and DJID = ?", {kind.code, number}, "CODE");
    header = stored;
    opened();
}

void Document::startNew() {
    close();
    begin(NextDocumentNumber(kind.code));
}

void Document::begin(const QString& number) {
    refuse(documentRefusal(kind.code, "Add"));
    const Row row = header.append();
    header.setCurrent(row);
    row.set("ID", number);
    row.set("RQ", FormDM->BusinessDate);
    row.set("ZDR", FormDM->UserName);
    row.set("SH", "F");
    fillNewHeader(row);
    ensureLine();
    opened();
}

// --- header

void Document::opened() {
    if (head().has("BMBM"))
        stockDepartment_ = OwningDeptCode(head().text("BMBM"));
}

Document::Entry Document::enterField(const QString& field, const QString& text, Asker& asker) {
    if (field != "DWBM")
        return text;
    return enterPartner(text, true, asker) ? Entry(head().text("DWBM")) : Entry();
}

bool Document::enterPartner(const QString& text, bool typed, Asker& asker) {
    if (text.isEmpty())
        return false;
    const Dataset found = FindPartners(text, {.exact = !typed, .disabled = true, .phones = false});
    const RowView partner = found.count() > 1 ? asker.pickPartner(found)
                            : found.isEmpty() ? RowView()
                                              : found.at(0);
    if (!partner && !found.isEmpty())
        return false;
    takePartner(partner);
    if (!partner)
        throw CheckFailure("无符合条件的往来单位！", "DWBM");
    return true;
}

void Document::takePartner(const RowView& partner) {
    auto of = [&](const char* field) { return partner ? partner.text(field) : QString(); };
    head().set("DWBM", of("BM"));
    head().set("DWMC", of("MC"));
    const QString department = of("LLBM").isEmpty() ? FormDM->UserDeptCode : of("LLBM");
    if (head().text("BMBM") != department) {
        head().set("BMBM", department);
        departmentChanged();
    }
    setHandler(of("LLR").isEmpty() ? FormDM->UserCode : of("LLR"));
}

void Document::fieldChanged(const QString& field) {
    if (field == "BMBM")
        departmentChanged();
    else if (field == "JBRBM")
        setHandler(head().text("JBRBM"));
}

void Document::departmentChanged() {
    const QString department = head().text("BMBM");
    head().set("BMMC", LookupName("BM_BM", department));
    setHandler({});
    stockDepartment_ = OwningDeptCode(department);
}

void Document::setHandler(const QString& employee) {
    head().set("JBRBM", employee);
    head().set("JBRMC", LookupName("BM_YG", employee));
}

QString Document::sumLines() {
    QString refusal;
    for (const Total& total : kind.totals) {
        const double sum = RoundMoney(lines.sum(total.line));
        const QString tooLarge = rangeRefusal(total.caption, sum);
        head().set(total.header, tooLarge.isEmpty() ? sum : 0);
        if (refusal.isEmpty())
            refusal = tooLarge;
    }
    return refusal;
}

void Document::recalculateTotals() {
    refuse(sumLines());
}

// --- lines

Row Document::appendLine() {
    const Row line = lines.append();
    line.set("ID", number());
    line.set("XH", lines.count());
    fillNewLine(line);
    lines.setCurrent(line);
    return line;
}

Row Document::appendCopy(const RowView& line) {
    const Row copy = appendLine();
    const QVariant position = copy.value("XH");
    copy.copyFrom(line);
    copy.set("XH", position);
    return copy;
}

void Document::ensureLine() {
    if (lines.isEmpty() && !kind.linesOffered)
        appendLine();
}

void Document::tidyLines(SaveMode mode) {
    for (int i = lines.count() - 1; i >= 0; --i)
        if (isEmptyLine(lines.at(i), mode))
            lines.remove(lines.at(i));
    for (int i = 0; i < lines.count(); ++i) {
        lines.at(i).set("ID", number());
        lines.at(i).set("XH", i + 1);
    }
}

void Document::removeLine(const Row& line) {
    if (isAudited() || !line)
        return;
    if (kind.hasCodes)
        DeleteLineSupervisionCodes(lines, line, codes);
    lines.remove(line);
    recalculateTotals();
}

Row Document::lineFor(DrugEntry entry) {
    const Row line = lines.current();
    const bool intoCurrent = entry == DrugEntry::Picked || entry == DrugEntry::Typed;
    return line && (intoCurrent || line.isEmpty("YPBM")) ? line : appendLine();
}

Document::Entry Document::enterCell(const Row& line, const QString& field, const QString& text,
                                    Asker& asker) {
    if (field == "YXQZ")
        return line.integer("YXQX") > 0 ? Entry(text) : Entry();
    if (field == "JS")
        return line.number("MJSL") > 0 ? Entry(text) : Entry();
    if (field != "YPBM")
        return text;
    if (text.isEmpty())
        return {};
    if (kind.hasCodes && !line.isEmpty("UID"))
        throw Failure("该行已输入有[电子监管码]，不能再修改[药品编码]！");
    const bool entered = kind.hasCodes && IsSupervisionCode(text)
                             ? enterSupervisionCode(text, DrugEntry::Typed, asker)
                             : enterDrug(text, DrugEntry::Typed, asker);
    return entered ? Entry(line.text("YPBM")) : Entry();
}

void Document::takePlatformBatch(const QString& code, const QString& dataType) {
    const std::optional<BridgeBatch> batch = askPlatform(code, dataType);
    if (!batch)
        return;
    const Row line = lines.current();
    line.set("SCPH", batch->batch);
    line.set("SCRQ", batch->produced);
    line.set("YXQZ", batch->expires);
    codes.find({{"CODE", code}}).set("SCPH", batch->batch);
}

std::optional<BridgeBatch> Document::askPlatform(const QString& code, const QString& dataType) {
    return BridgeGetBatchInfo(code, dataType);
}

void Document::enterScan(const QString& text, Asker& asker) {
    const Row line = lines.current();
    auto enter = [&](const QString& field, const QString& value) {
        if (!line)
            return;
        if (const Entry entry = enterCell(line, field, value, asker)) {
            line.set(field, *entry);
            cellChanged(line, field);
        }
    };
    if (IsPlusNumberInput(text))
        return enter(quantityField(), text.mid(1));
    if (IsDecimalInput(text) && mayTypePrice())
        return enter("DJ", text);
    if (enterOtherScan(text, asker))
        return;
    enterDrug(text, DrugEntry::Scanned, asker);
}

void Document::checkLines(SaveMode mode) {
    tidyLines(mode);
    if (lines.isEmpty() && !kind.linesName.isEmpty())
        throw CheckFailure("还没有填写" + kind.linesName + "呢！", kind.lineKey);
    for (int i = 0; i < lines.count(); ++i)
        checkLine(lines.at(i), mode);
    completeHeader();
}

void Document::completeHeader() {
    FillDocumentSummary(summaryCode(), head(), summaryDetail(lines.isEmpty() ? RowView() : lines.at(0)));
}

void Document::requireDrug(const RowView& line) const {
    if (line.isEmpty("YPBM"))
        throw CheckFailure("请先填写[药品编码]！", "YPBM", lines.positionOf(line));
}

CheckFailure Document::missingInLine(const RowView& line, const QString& field,
                                     const QString& caption) const {
    return CheckFailure("当前行的[" + caption + "]还没有填写呢！", field, lines.positionOf(line));
}

QString Document::summaryDetail(const RowView& firstLine) const {
    return firstLine.text("YPMC");
}

// --- writing

Dataset Document::lockedHeader(Transaction& transaction) const {
    return lockedRows(transaction, header.table(), {{number()}});
}

void Document::renumber(const QString& number) {
    for (Dataset* part : parts())
        for (int i = 0; i < part->count(); ++i)
            part->at(i).set(part->has("ID") ? "ID" : "DJID", number);
}

void Document::check(SaveMode mode) {
    requireFilled(head(), "RQ", "日期");
    checkHeader();
    checkLines(mode);
    checkSettlement();
}

void Document::save(SaveMode mode) {
    if (!isOpen())
        return;
    learnOutcome();
    if (isAudited()) {
        if (mode == SaveMode::BeforeOutput) // nothing to check or to store
            return;
        throw Failure("该单已审核通过，不能修改！");
    }
    check(mode);
    store();
}

void Document::store() {
    change([this](Transaction& transaction, const Dataset& stored) {
        if (!isNew() && (stored.isEmpty() || stored.at(0).flag("SH")))
            throw Failure("该单已被其他用户审核或删除，请重新打开！");
        applyParts(transaction);
    });
}

void Document::change(const std::function<void(Transaction&, const Dataset&)>& work) {
    const bool isFirst = isNew();
    for (int tries = 1;; ++tries) {
        try {
            FormDM->MainConnection->write([&](Transaction& transaction) {
                for (Dataset* part : parts())
                    transaction.protect(*part);
                const Dataset stored = lockedHeader(transaction);
                if (isFirst && !stored.isEmpty())
                    throw DatabaseFailure(DatabaseFailure::Duplicate, "单号已存在！");
                work(transaction, stored);
            });
            return;
        } catch (const DatabaseFailure& failure) {
            inDoubt_ |= failure.kind == DatabaseFailure::ConnectionLost;
            // Another workstation took the same number: this document gets the next one.
            if (!isFirst || failure.kind != DatabaseFailure::Duplicate || tries == 5)
                throw;
            renumber(NextDocumentNumber(kind.code));
        }
    }
}

void Document::applyParts(Transaction& transaction) {
    const bool isFirst = isNew();
    for (Dataset* part : parts())
        part->apply(transaction);
    if (isFirst)
        SaveDocumentNumber(transaction, kind.code, number());
}

bool Document::learnOutcome() {
    if (!inDoubt_)
        return false;
    Database& database = *FormDM->MainConnection;
    Dataset stored, storedLines;
    stored.open(database, header.table(), "ID = ?", {number()});
    storedLines.open(database, lines.table(), "ID = ?", {number()}, "XH");
    inDoubt_ = false;
    // Somebody else may have taken a new document's number meanwhile.
    const bool isPosted = !stored.isEmpty() && stored.at(0).flag("SH") != isAudited() &&
                          (!isNew() || lines.sameRows(storedLines));
    const bool isStored = isPosted || ((header.hasChanges() || lines.hasChanges()) &&
                                       header.sameRows(stored) && lines.sameRows(storedLines));
    if (isStored)
        load(stored);
    return isStored;
}

void Document::checkUnaudit(const RowView& storedHeader) const {
    if (kind.hasVoucher && !storedHeader.isEmpty("PZH"))
        throw CheckFailure("该单已记帐，取消审核前，请先反记帐(编制)！", {});
    if (kind.settles && storedHeader.number("EJS") != storedHeader.number("XJS"))
        throw CheckFailure("该单已有其它相关结算记录，不能取消审核！", {});
}

void Document::checkStored(const Dataset& storedHeader, Posting posting) const {
    const bool audit = posting == Posting::Audit;
    if (storedHeader.isEmpty() || storedHeader.at(0).flag("SH") == audit)
        throw Failure("该单已被其他用户审核、取消审核或删除，请重新打开！");
    if (!audit)
        checkUnaudit(storedHeader.at(0));
}

bool Document::post(Posting posting, Asker& asker) {
    const bool audit = posting == Posting::Audit;
    if (learnOutcome() && isAudited() == audit) {
        posted(posting);
        return true;
    }
    if (!audit)
        checkUnaudit(head());
    else if (isAudited())
        throw Failure("该单已审核通过，不能修改！");
    else
        check(SaveMode::BeforeAudit);
    return storedAtLeast([&] {
        if (!authorize(posting, asker) || !prepare(posting, asker))
            return false;
        write(posting);
        return true;
    });
}

bool Document::storedAtLeast(const std::function<bool()>& posting) {
    const auto keep = [this] {
        const QList<Dataset*> all = parts();
        if (std::any_of(all.begin(), all.end(), [](const Dataset* part) { return part->hasChanges(); }))
            store();
    };
    try {
        if (posting())
            return true;
    } catch (const Failure&) {
        try {
            if (!inDoubt_)
                keep();
        } catch (const Failure&) { // the first reason is the one to tell
        }
        throw;
    }
    keep();
    return false;
}

bool Document::prepare(Posting posting, Asker& asker) {
    try {
        for (const StockQuestion& question : plan(posting, allStockMoves(posting))) {
            goToLine(question.line);
            if (!asker.confirm(question.text))
                return false;
        }
    } catch (const StockRefusal& refusal) {
        goToLine(refusal.line);
        throw;
    }
    return true;
}

// From the last line to the first, as they are posted.
QList<StockMove> Document::allStockMoves(Posting posting) const {
    QList<StockMove> moves;
    for (int i = lines.count() - 1; i >= 0; --i) {
        if (lines.at(i).text("CB") == "N")
            continue;
        for (const StockMove& move : stockMoves(lines.at(i))) {
            moves << (posting == Posting::Audit ? move : move.reversed());
            moves.last().line = i;
        }
    }
    return moves;
}

void Document::goToLine(int position) {
    if (position >= 0 && position < lines.count())
        lines.setCurrent(lines.at(position));
}

QList<StockQuestion> Document::plan(Posting posting, const QList<StockMove>& moves) const {
    Database& database = *FormDM->MainConnection;
    try {
        return planStock(database, moves, actionName(posting));
    } catch (const StockRefusal&) {
        // The goods may be gone because another workstation has just posted this very document.
        if (!isNew())
            checkStored(keyedRows(database, header.table(), {{number()}}), posting);
        throw;
    }
}

void Document::write(Posting posting) {
    const bool audit = posting == Posting::Audit;
    try {
        change([&](Transaction& transaction, const Dataset& stored) {
            if (!isNew()) {
                checkStored(stored, posting);
                applyParts(transaction);
                requireStored(transaction, posting);
            }
            postBeforeStock(transaction, posting);
            postStock(transaction, allStockMoves(posting), actionName(posting));
            postAfterStock(transaction, posting);
            head().set("SHR", FormDM->UserName);
            head().set("SH", audit ? "T" : "F");
            applyParts(transaction);
        });
    } catch (const StockRefusal& refusal) {
        goToLine(refusal.line);
        throw;
    } catch (const DatabaseFailure& failure) {
        // The line broke, perhaps after the server had stored everything.
        if (failure.kind != DatabaseFailure::ConnectionLost || !learnedNow() || isAudited() != audit)
            throw;
    }
    posted(posting);
}

bool Document::learnedNow() {
    try {
        return learnOutcome();
    } catch (const DatabaseFailure&) { // still away: the next attempt asks again
        return false;
    }
}

// What is posted must be what is stored: another window may have saved this document since.
void Document::requireStored(Transaction& transaction, Posting posting) const {
    Dataset stored;
    stored.open(transaction.database(), lines.table(), "ID = ?", {number()}, "XH");
    if (!lines.sameRows(stored) || (posting == Posting::Audit && !header.sameRows(lockedHeader(transaction))))
        throw Failure("该单已被其他用户修改，请重新打开！");
}

void Document::remove() {
    if (isAudited())
        throw Failure("该单已审核通过，不能删除！");
    if (isNew()) // somebody else may have saved another one under its number
        return close();
    const QString removed = number();
    FormDM->MainConnection->write([&](Transaction& transaction) {
        const Dataset stored = lockedHeader(transaction);
        if (!stored.isEmpty() && stored.at(0).flag("SH"))
            throw Failure("该单已审核通过，不能删除！");
        Database& database = transaction.database();
        checkRemoval(database);
        if (kind.hasCodes)
            database.execute("delete from JG_JGDTB where DJLX = ? and DJID = ?", {kind.code, removed});
        if (kind.settles)
            database.execute("delete from " + settlement.table() + " where ID = ?", {removed});
        database.execute("delete from " + lines.table() + " where ID = ?", {removed});
        database.execute("delete from " + header.table() + " where ID = ?", {removed});
    });
    close();
}
