/*
 * Keeps the supervision codes of a document tied to its lines through the UID. Appending gives a
 * line its UID if it has none and copies it to the code; deleting uses it to find the codes again.
 * Both change only the dataset in memory.
 */
#include "masterdata/lookup/supervision.h"

#include "core/rules/context.h"

namespace {

// The time to the millisecond and a digit more, never twice in one run: lines may be made in a loop.
QString newLineId() {
    static qint64 last = 0;
    // At 14:05:09.123 the first id is 1405091230 and a second one in the same millisecond
    // 1405091231. Soon after midnight the number is short, 10050 at 00:00:01.005, and is filled up
    // to "0000010050".
    last = qMax(last + 1, QTime::currentTime().toString("hhmmsszzz").toLongLong() * 10);
    return QString::number(last).rightJustified(10, u'0');
}

} // namespace

Row AppendSupervisionCode(const RowView& header, const Row& line, Dataset& codes, const QString& kind,
                          const QString& code, const QString& state) {
    // The UID must be in the line before copyFrom takes it from there. It stays in the line, so
    // the next code scanned for it gets the same one.
    if (line.isEmpty("UID"))
        line.set("UID", newLineId());
    const Row row = codes.append();
    row.copyFrom(line, {"UID", "YPBM", "SCPH"});
    row.set("DJLX", kind);
    row.set("DJID", header.value("ID"));
    row.set("BMBM", header.value(header.has("DCBMBM") ? "DCBMBM" : "BMBM")); // transfers have two
    row.set("CODE", code);
    row.set("ZT", state);
    row.set("SH", "F");
    row.set("SJ", FormDM->MainConnection->now());
    row.set("CZY", FormDM->UserName);
    row.set("Upload", 0);
    return row;
}

void DeleteLineSupervisionCodes(const Dataset& lines, const RowView& line, Dataset& codes) {
    const QString id = line.text("UID");
    if (id.isEmpty())
        return;
    // The line itself may still be in the dataset, so it is told from the others by its id.
    for (int i = 0; i < lines.count(); ++i)
        if (lines.at(i).text("UID") == id && lines.at(i).id() != line.id())
            return;
    // Backwards, as each removal moves the rows behind it.
    for (int i = codes.count() - 1; i >= 0; --i)
        if (codes.at(i).text("UID") == id)
            codes.remove(codes.at(i));
}
