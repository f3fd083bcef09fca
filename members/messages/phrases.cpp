/*
 * Reads and writes the stored phrases in SMS_ZB and their categories in SMS_LB. The two tables are
 * tied by name alone: LB of a phrase holds MC of its category. New phrases are only rows in memory
 * until savePhrases() writes them in a transaction.
 */
#include "members/messages/phrases.h"

#include "core/rules/context.h"

QStringList phraseCategories() {
    const Dataset rows = FormDM->MainConnection->select("select MC from SMS_LB order by ID", {}, "SMS_LB");
    QStringList names;
    for (int i = 0; i < rows.count(); ++i)
        names << rows.at(i).text("MC");
    return names;
}

void addPhraseCategory(const QString& name) {
    // Letter case is ignored, so "Sale" is not added beside "sale", and calling this again for the
    // same name changes nothing.
    if (!phraseCategories().contains(name, Qt::CaseInsensitive))
        FormDM->MainConnection->execute("insert into SMS_LB (MC) values (?)", {name});
}

void removePhraseCategory(const QString& name) {
    // One transaction for both tables, so a failure cannot leave a category without its phrases,
    // or phrases without their category.
    FormDM->MainConnection->write([&](Transaction& transaction) {
        transaction.database().execute("delete from SMS_ZB where LB = ?", {name});
        transaction.database().execute("delete from SMS_LB where MC = ?", {name});
    });
}

Dataset phrasesOf(const QString& category) {
    Dataset phrases;
    phrases.open(*FormDM->MainConnection, "SMS_ZB", "LB = ?", {category}, "ID");
    return phrases;
}

Row appendPhrase(Dataset& phrases, const QString& category) {
    const Row phrase = phrases.append();
    phrase.set("LB", category);
    phrase.set("ZZ", FormDM->UserName);
    return phrase;
}

void savePhrases(Dataset& phrases) {
    FormDM->MainConnection->write([&](Transaction& transaction) { phrases.apply(transaction); });
}

void keepPhrase(const QString& text) {
    Dataset phrases = Dataset::ofTable("SMS_ZB");
    // Tested before anything is written, so a refused text does not leave a new category behind. A
    // text of exactly the column's width still passes.
    if (const int most = phrases.column("NR").width; text.size() > most)
        throw Failure(QString("[发送内容]不能超过%1个字！").arg(most));
    addPhraseCategory("自定义"); // it may have been deleted
    appendPhrase(phrases, "自定义").set("NR", text);
    savePhrases(phrases);
}

Sender::Sender()
    : name(" " + FormDM->CompanyShortName), address(" 地址：" + FormDM->CompanyAddress),
      phone(" 电话：" + FormDM->CompanyPhone) {}
