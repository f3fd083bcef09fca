/*
 * Reads, checks and stores the options that allOptions() lists. The constructor loads them into
 * read_ and copies them to values_; an option counts as changed while the two differ, and check()
 * and save() pass over the others. save() doesn't validate what was entered, so check() has to
 * come first, and questions() gives what the user should confirm in between. Shared options are
 * written in one transaction, and those of the workstation go to the settings file after it.
 */
#include "shell/options.h"

#include "core/rules/context.h"
#include "core/rules/passwords.h"
#include "core/rules/texts.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/lists.h"
#include "shell/optionlist.h"
#include "shell/optionrules.h"

namespace {

using enum OptionKind;

// The reverse of what read() does for local options: a Check is T or F in memory, but 1 or 0 in
// the file.
QString inFile(const Option& option, const QString& value) {
    if (option.kind == Secret)
        return sealSecret(value, FormDM->DataFolder);
    return option.kind == Check ? (value == "T" ? "1" : "0") : value;
}

QString integerRefusal(const Option& option, const QString& value) {
    // Empty is allowed only where no preset would take its place.
    if (value.isEmpty() && !*option.preset)
        return {};
    bool valid = false;
    const int number = value.toInt(&valid);
    if (!valid)
        return QString("[%1]不是合法的整数！").arg(option.caption);
    // The range binds local options only; a shared one may be any integer.
    const SettingRange range = settingRange(option.section(), option.name());
    if (!option.isLocal() || range.holds(number))
        return {};
    return QString("[%1]只能是%2到%3！").arg(option.caption).arg(range.least).arg(range.most);
}

QString placesRefusal(const Option& option, const QString& value) {
    // Lets a single digit through, so the conversions below can't fail.
    if (!QRegularExpression("^[0-4]$").match(value).hasMatch())
        return QString("[%1]只能是0到4！").arg(option.caption);
    const QString name = option.name();
    return name == "单价"   ? priceDecimalsRefusal(value.toInt())
           : name == "数量" ? quantityDecimalsRefusal(value.toInt())
                            : QString();
}

// Kinds without a case, such as Text or List, are accepted as they are. A year or month that is no
// number converts to 0 and so falls outside its range.
QString refusalOf(const Option& option, const QString& value) {
    switch (option.kind) {
    case Integer:
        return integerRefusal(option, value);
    case Year:
        return value.toInt() >= 1000 && value.toInt() <= 9999
                   ? QString()
                   : QString("[%1]必须是四位数的年份！").arg(option.caption);
    case Month:
        return value.toInt() >= 1 && value.toInt() <= 12
                   ? QString()
                   : QString("[%1]必须介于1至12之间！").arg(option.caption);
    case Decimal:
        if (QString(option.key) == "GG_XTBL DX" && value.toDouble() > 0 && value.toDouble() < 1)
            return QString("[%1]只能是0(不兑现)或不小于1！").arg(option.caption); // money for no points
        return CheckDecimalText(value, option.caption);
    case Places:
        return placesRefusal(option, value);
    case Supplier:
    case Customer:
        return partnerRefusal(value, option.kind == Supplier);
    case LedgerAccount:
        return value.isEmpty() || RecordExists(option.table(), "BM", value)
                   ? QString()
                   : QString("[%1]的编码[%2]不存在！").arg(option.caption, value);
    default:
        return {};
    }
}

// As it is stored: somebody else may have changed the one option while this window shows the other.
PaidPrice paidPrice(Transaction& transaction) {
    const Dataset options = lockedRows(transaction, "GG_XTBL", {{1}});
    return {options.at(0).text("JJ_GZFS"), options.at(0).number("RT")};
}

} // namespace

Options::Options() {
    shared_.open(*FormDM->MainConnection, "GG_XTBL", "ID = 1");
    // Shared options are read from the first row, so there has to be one.
    if (shared_.isEmpty())
        throw Failure("帐套选项表中没有数据！");
    for (const Option& option : allOptions())
        read_.insert(option.key, read(option));
    values_ = read_;
}

// Compares with what was loaded, so an option that is set back to its former value is not stored.
bool Options::isChanged(const Option& option) const {
    return values_[option.key] != read_[option.key];
}

QString Options::read(const Option& option) const {
    const QString name = option.name();
    if (option.isLocal()) {
        const IniFile& settings = FormDM->DefaultIni;
        if (option.kind == Integer || option.kind == Places) // the number that is in force
            return QString::number(settings.integer(option.section(), name, QString(option.preset).toInt()));
        const QString value = settings.text(option.section(), name, option.preset);
        if (option.kind == Secret)
            return openSecret(value, FormDM->DataFolder);
        // Any text but an empty one and 0 counts as on.
        if (option.kind == Check)
            return value.isEmpty() || value == "0" ? "F" : "T";
        // This text means no display, which an option of kind Device holds as an empty value.
        return name == "GXType" && value == "无顾显" ? QString() : value;
    }
    if (option.place() == "GG_XTBL") {
        const RowView row = shared_.at(0);
        // The preset goes into read_ as well, so it doesn't count as a change and the column stays
        // empty until another value is chosen.
        if (row.isEmpty(name) && *option.preset)
            return option.preset;
        if (option.kind == Check)
            return row.flag(name) ? "T" : "F";
        // Writing the number anew drops trailing zeros: 13.00 shows as 13.
        return option.kind == Decimal && !row.isEmpty(name) ? QString::number(row.number(name))
                                                            : row.text(name);
    }
    return FormDM->MainConnection
        ->value(option.place() == "GG_KM" ? "select KMBM from GG_KM where KMMC = ?"
                                          : "select XSW from GG_TB_XS where MC = ?",
                {name})
        .toString();
}

void Options::check() const {
    bool hasNewPeriod = false;
    for (const Option& option : allOptions()) {
        if (!isChanged(option))
            continue;
        if (const QString refusal = refusalOf(option, value(option.key)); !refusal.isEmpty())
            throw CheckFailure(refusal, option.name());
        // Any change on that page calls for the checks below, as they look at several of its
        // options together.
        hasNewPeriod |= option.page == accountingPeriods;
    }
    // Without accounting periods in use, the year and months are not compared with the books.
    if (!hasNewPeriod || value("GG_XTBL QYBJ") != "T")
        return;
    const int month = value("GG_XTBL DQYF").toInt();
    const QDate first(value("GG_XTBL QYND").toInt(), month, 1);
    if (const QString refusal = currentMonthRefusal(first); !refusal.isEmpty())
        throw CheckFailure(refusal, "DQYF");
    // Both are months of one year: if the periods begin in month 4, a current month of 3 is
    // refused.
    if (month < value("GG_XTBL QYYF").toInt())
        throw CheckFailure("[当前会计期间]不能早于[启用月份]！", "DQYF");
}

QStringList Options::questions() const {
    const int decimals = value("GG_XTBL JD").toInt();
    // Only fewer decimals than now can change amounts: going from 2 to 1 may ask, from 1 to 2
    // doesn't. The second question is empty by itself if no drug would cost a different sum.
    QStringList questions = {decimals < FormDM->AmountDecimals ? amountDecimalsQuestion(decimals) : QString(),
                             sellingPriceQuestion(value("GG_XTBL SJ_GZFS"), value("GG_XTBL RT").toDouble())};
    questions.removeAll("");
    return questions;
}

void Options::save() {
    // Before anything is stored: a secret can't always be sealed.
    QList<std::pair<const Option*, QString>> local;
    for (const Option& option : allOptions())
        if (isChanged(option) && option.isLocal())
            local.emplaceBack(&option, inFile(option, value(option.key)));
    FormDM->MainConnection->write([this](Transaction& transaction) {
        transaction.protect(shared_);
        for (const Option& option : allOptions())
            if (isChanged(option) && !option.isLocal())
                write(transaction, option);
        // Has to stand between write(), which only sets the columns in shared_, and apply(), which
        // stores them. After that the former field and rate could no longer be read, and prices
        // couldn't be converted from them.
        const PaidPrice before = paidPrice(transaction);
        shared_.apply(transaction);
        convertPurchasePrices(transaction.database(), before, paidPrice(transaction));
    });
    // From here on shared options no longer count as changed, so another save() after trouble with
    // the file would write only the local ones.
    for (const Option& option : allOptions()) // stored, whatever becomes of the settings file
        if (!option.isLocal())
            read_[option.key] = values_[option.key];
    IniFile& settings = FormDM->DefaultIni;
    settings.begin();
    for (const auto& [option, text] : local)
        settings.set(option->section(), option->name(), text);
    settings.commit();
    // The account set takes the company's name only when that has just changed; a name of its own
    // lasts until then.
    const QString former = FormDM->CompanyName;
    FormDM->LoadOptions();
    if (FormDM->CompanyName != former)
        FormDM->AccountSetName = FormDM->CompanyName;
    // Comes last, so that local options still count as changed if an exception ends the steps
    // above.
    read_ = values_;
}

void Options::write(Transaction& transaction, const Option& option) {
    const QString entered = value(option.key);
    if (option.place() == "GG_XTBL") {
        const bool isNumber = option.kind == Integer || option.kind == Decimal;
        // An empty number is stored as null, because an empty text is no number.
        shared_.at(0).set(option.name(), isNumber && entered.isEmpty() ? QVariant() : QVariant(entered));
    } else if (read(option) != read_[option.key]) { // the other options are one row, which tells by itself
        // read() has asked the database again, and the value is no longer the one this window
        // began with. Throwing here keeps the other user's change from being overwritten.
        throw Failure(QString("[%1]已被其他用户修改，请重新打开！").arg(option.caption));
    } else if (option.place() == "GG_KM") {
        // Adds the name if the table lacks it, or else replaces its account.
        transaction.database().execute("insert into GG_KM (KMMC, KMBM) values (?, ?) "
                                       "on conflict (KMMC) do update set KMBM = excluded.KMBM",
                                       {option.name(), entered});
    } else {
        // Changes an existing row only; check() has limited the number to 0 to 4.
        transaction.database().execute("update GG_TB_XS set XSW = ? where MC = ?",
                                       {entered.toInt(), option.name()});
    }
}
