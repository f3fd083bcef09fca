/*
 * Looks up each row in the document's lines by drug and, where it names one, by batch, then asks
 * once about all that were found. The answer decides between the rows as given and a copy without
 * those found.
 */
#include "documents/goods/listed.h"

Dataset notListed(const Dataset& lines, const Dataset& rows, const QString& code, Asker& asker) {
    Dataset others = rows;
    QStringList listed;
    // Backwards, since a removal shifts the positions behind it; prepend() then restores the order
    // of the names.
    for (int i = rows.count() - 1; i >= 0; --i) {
        Dataset::Key key{{"YPBM", rows.at(i).value(code)}};
        if (rows.has("SCPH") && !rows.at(i).isEmpty("SCPH"))
            key << std::pair<QString, QVariant>("SCPH", rows.at(i).value("SCPH"));
        if (const RowView line = lines.find(key)) {
            listed.prepend(line.text("YPMC"));
            others.remove(others.at(i));
        }
    }
    listed.removeDuplicates();
    if (listed.isEmpty())
        return rows;
    const QString more = listed.size() > 1 ? QString("等%1种药品").arg(listed.size()) : QString();
    const bool comesOnTop = asker.confirm("[" + listed.first() + "]" + more +
                                          "已在该单中，要再加一次吗？\n\n选择[否]只添加其它药品。");
    return comesOnTop ? rows : others;
}
