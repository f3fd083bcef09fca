/*
 * Finds the format in which a document or report is printed, and keeps the formats that users
 * make. The constructor reads the common choice from the kind's table and settles whether the user
 * has formats of his own; the folder and the place where a choice is stored both follow from that.
 * chosen() lays the user's settings over the common ones, then lets text() look for the content in
 * his files, the common text and the built-in templates. choose() stores a choice, while save(),
 * rename() and remove() deal with files alone, so editing a file doesn't by itself change what
 * others print.
 */
#include "core/print/formats.h"

#include "core/data/catalogue.h"
#include "core/print/layouts.h"
#include "core/rules/context.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QSaveFile>

// The macro declares a function, so it can't stand inside a namespace. Resources linked from a
// static library need this call to be registered before the first ":/templates/" path is read.
static void initTemplates() {
    Q_INIT_RESOURCE(templates);
}

namespace {

struct Registry {
    const char* kind;
    const char* table;
    const char* folder;
    const char* choice; // column of the employee
    const char* title;
};

// Table and column names can't be bound as SQL parameters, so the statements below are put
// together from these constants.
const Registry registries[] = {
    {"DJ", "GG_PZ", "PrintFormatDJ", "PrintFormatDJ", "业务单据打印格式"},
    {"BB", "GG_BB", "PrintFormatBB", "PrintFormatBB", "业务报表打印格式"},
    {"GSP", "GSP_BB", "PrintFormatGSP", "PrintFormatGSP", "GSP报表打印格式"},
};

// The constructor calls this with its kind, so an unknown kind fails there and the later calls of
// the same object find their entry.
const Registry& registryOf(const QString& kind) {
    for (const Registry& registry : registries)
        if (kind == QLatin1String(registry.kind))
            return registry;
    throw Failure(QStringLiteral("打印格式类型[%1]不存在！").arg(kind));
}

// Names come from settings and from the database: whatever path one holds, only its last part counts.
QString bareName(const QString& name) {
    static const QRegularExpression separators(R"([/\\:])");
    // Without a separator lastIndexOf gives -1 and the whole name stays; "a/b:c.html" becomes
    // "c.html".
    const QString last = name.mid(name.lastIndexOf(separators) + 1).trimmed();
    // A leading dot leaves nothing, so ".." can't lead out of the folder.
    return last.startsWith('.') ? QString() : last;
}

QString templateFolder() {
    return FormDM->DataFolder + "/templates/";
}

// Somebody's own formats lie apart, for those that the administrator makes have the same names.
QString folderOf(const QString& kind, const QString& code, bool isOwn) {
    return templateFolder() + registryOf(kind).folder + (isOwn ? "/自定义打印格式/" : "/") + code + '/';
}

// An unreadable file and an empty one give the same answer, which text() takes as "look further".
QString contentOf(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

} // namespace

PrintFormats::PrintFormats(const QString& kind, const QString& code, const QString& title)
    : kind_(kind), code_(bareName(code)) {
    initTemplates();
    const Registry& registry = registryOf(kind);
    Database& database = *FormDM->MainConnection;
    const Dataset found = database.select(QString("select * from ") + registry.table + " where ShortName=?",
                                          {code}, registry.table);
    if (found.isEmpty()) // nobody has chosen one yet
        fullName_ = bareName(title).isEmpty() ? code_ : bareName(title);
    else
        readCommon(found.at(0));
    // The administrator works on the common formats whatever his employee record says; others need
    // "1" there.
    isOwn_ =
        !FormDM->IsAdministrator() &&
        database.value(QString("select ") + registry.choice + " from BM_YG where BM=?", {FormDM->UserCode})
                .toString() == u"1";
}

void PrintFormats::readCommon(const RowView& row) {
    fullName_ = row.text("FullName");
    common_.file = bareName(row.text("FileName"));
    common_.text = QString::fromUtf8(row.value("FileData").toByteArray());
    common_.preview = row.flag("Preview");
    // Where the table lacks these columns, the defaults of PrintFormat stay: 7 lines and 1 copy.
    if (row.has("AllRows")) {
        common_.rows = row.integer("AllRows");
        common_.copies = row.integer("AllCopies");
    }
}

QString PrintFormats::refusal() const {
    if (isOwn_ || FormDM->IsAdministrator())
        return {};
    return QStringLiteral("您在[基础资料->员工资料->%1]中设置的是使用[全局打印格式]。\n\n"
                          "您无权进行[打印格式设置(即自定义格式)]操作！")
        .arg(registryOf(kind_).title);
}

PrintFormat PrintFormats::chosen() const {
    PrintFormat format = common_;
    if (isOwn_) {
        const IniFile& ini = FormDM->PrintFormatIni;
        // The common value stands in for each missing key separately, so a user may have set just
        // the number of copies.
        format.file = bareName(ini.text(code_, "FileName", common_.file));
        format.preview = ini.flag(code_, "Preview", common_.preview);
        format.rows = ini.integer(code_, "AllRows", common_.rows);
        format.copies = ini.integer(code_, "AllCopies", common_.copies);
    }
    // Has to follow the ini settings, since they may name another file. When no text is found the
    // name is cleared too, which tells the caller to print without a template.
    format.text = text(format.file);
    if (format.text.isEmpty())
        format.file.clear();
    // A fixed number of lines matters only for documents with subtotals on the page. There 0 or -3
    // becomes 7; elsewhere even a stored 12 becomes 0, as many as fit.
    if (kind_ != u"DJ" || !hasPageSubtotals(code_))
        format.rows = 0;
    else if (format.rows <= 0)
        format.rows = PrintFormat().rows;
    if (format.copies <= 0)
        format.copies = 1;
    return format;
}

void PrintFormats::choose(const PrintFormat& format) {
    if (isOwn_) {
        IniFile& ini = FormDM->PrintFormatIni;
        ini.begin();
        ini.set(code_, "FileName", format.file);
        ini.set(code_, "Preview", format.preview);
        ini.set(code_, "AllRows", format.rows);
        ini.set(code_, "AllCopies", format.copies);
        ini.commit();
        return;
    }
    // Reads the row afresh and compares it with what this object read when it was made, so a
    // format that someone else has set meanwhile isn't overwritten. Preview, lines and copies
    // aren't compared.
    if (const PrintFormat stored = PrintFormats(kind_, code_, fullName_).common_;
        stored.file != common_.file || stored.text != common_.text)
        throw Failure(QStringLiteral("[%1]的打印格式已被其他用户修改，请重新打开！").arg(fullName_));
    const Registry& registry = registryOf(kind_);
    // The values must keep the order of these columns, with the code last for the where clause.
    QString columns = "FileName=?,Preview=?,FileData=?,AddDate=?";
    QVariantList values{format.file, format.preview, format.text.toUtf8(), FormDM->MainConnection->now()};
    if (kind_ == u"DJ") {
        columns += ",AllRows=?,AllCopies=?";
        values << format.rows << format.copies;
    }
    values << code_;
    const QString sql = QString("update ") + registry.table + " set " + columns + " where ShortName=?";
    FormDM->MainConnection->write([&](Transaction& transaction) {
        Database& database = transaction.database();
        // A changed row means that the record existed. Otherwise a bare one is inserted and the
        // same update fills it, within one transaction.
        if (database.execute(sql, values) > 0)
            return;
        database.execute(QString("insert into ") + registry.table + " (ShortName, FullName) values (?, ?)",
                         {code_, fullName_});
        database.execute(sql, values);
    });
    // Only after the write has succeeded, so that a second choose() compares with what was just
    // stored.
    common_ = format;
}

// An empty name gives the folder itself, which save() relies on.
QString PrintFormats::path(const QString& name) const {
    return folderOf(kind_, code_, isOwn_) + bareName(name);
}

bool PrintFormats::isForA4(const QString& name) const {
    return kind_ != u"DJ" || name.contains(u"A4");
}

int PrintFormats::usualRows(const QString& name) const {
    if (!hasPageSubtotals(code_))
        return 0;
    // The page size is recognised by this exact spelling in the template: it gives 7 lines,
    // anything else 40.
    return text(name).contains(u"size: 241mm 140mm") ? PrintFormat().rows : 40;
}

QStringList PrintFormats::names() const {
    QStringList brought = QDir(":/templates/" + code_).entryList(QDir::Files);
    if (kind_ == u"DJ" && !documentTemplate(code_).isEmpty())
        brought << fullName_ + "打印格式1.html" << fullName_ + "打印格式A4.html";
    if (brought.isEmpty()) // the designer makes it from what the window shows
        brought << fullName_ + "打印格式1.html";
    QStringList names;
    // For a user without formats of his own both passes read the common folder; removeDuplicates()
    // drops the second set.
    for (const bool isOwn : {false, isOwn_})
        names += QDir(folderOf(kind_, code_, isOwn)).entryList({"*.html", "*.svg", "*.mbf"}, QDir::Files);
    names.removeDuplicates();
    for (const QString& name : brought << common_.file)
        if (!name.isEmpty() && !names.contains(name))
            names.append(name);
    names.sort();
    return names;
}

QString PrintFormats::text(const QString& name) const {
    // Who has formats of his own may have taken this one, too, and changed it.
    const bool isHis = isOwn_ && QFile::exists(path(name));
    if (!isHis && !common_.text.isEmpty() && name == common_.file)
        return common_.text;
    // A file in the folder is somebody's own until it is set for everybody.
    if (bareName(name).isEmpty() || (!isOwn_ && name == common_.file))
        return defaultText(name);
    // Reached when the common text doesn't apply. A user with his own formats falls back from his
    // folder to the common one, then to the built-in text.
    QString text = contentOf(path(name));
    if (text.isEmpty() && isOwn_)
        text = contentOf(folderOf(kind_, code_, false) + bareName(name));
    return text.isEmpty() ? defaultText(name) : text;
}

QString PrintFormats::defaultText(const QString& name) const {
    if (name.isEmpty())
        return {};
    const QDir brought(":/templates/" + code_);
    // Falls from the exact name to the first built-in file with the same ending, so a new "x.svg"
    // starts from an SVG and not from HTML. Only then is a template made, and for reports there is
    // none.
    const QString ending = QFileInfo(name).suffix().toLower();
    if (brought.exists(name))
        return contentOf(brought.filePath(name));
    if (const QStringList others = brought.entryList({"*." + ending}, QDir::Files, QDir::Name);
        !others.isEmpty())
        return contentOf(brought.filePath(others.first()));
    return kind_ != u"BB" && ending == u"html"
               ? documentTemplate(code_, isForA4(name) ? Paper::A4 : Paper::Continuous)
               : QString();
}

void PrintFormats::save(const QString& name, const QString& text) const {
    // The first character may not be a dot, and the ending must be in lower case: "a.html" passes,
    // ".html" and "a.HTML" don't.
    static const QRegularExpression allowed(R"(^[^./\\:*?"<>|][^/\\:*?"<>|]*\.(html|svg|mbf)$)");
    if (!allowed.match(name).hasMatch())
        throw Failure(
            QStringLiteral(
                "格式名称[%1]不正确：不能含有 \\ / : * ? \" < > |，扩展名须为 .html、.svg 或 .mbf！")
                .arg(name));
    QDir().mkpath(path({}));
    // Writes to a temporary file that replaces the old one on commit, so a failure halfway leaves
    // the former format whole.
    QSaveFile file(path(name));
    if (!file.open(QIODevice::WriteOnly) || file.write(text.toUtf8()) < 0 || !file.commit())
        throw Failure(QStringLiteral("保存打印格式失败！原因：") + file.errorString());
}

void PrintFormats::rename(const QString& from, const QString& to) const {
    if (names().contains(to))
        throw Failure(QStringLiteral("打印格式[%1]已经存在！").arg(to));
    // Saving comes first: if it throws, the old file is still there. A format that has no file in
    // this folder, such as a built-in one, is merely copied under the new name.
    save(to, text(from));
    remove(from);
}

bool PrintFormats::remove(const QString& name) const {
    return QFile::remove(path(name));
}

PrintFormat GetDocumentPrintFormat(const QString& shortName) {
    return PrintFormats("DJ", shortName).chosen();
}
PrintFormat LoadPrintFormat(const QString& reportCode) {
    return PrintFormats("BB", reportCode).chosen();
}
PrintFormat LoadGspPrintFormat(const QString& reportCode) {
    return PrintFormats("GSP", reportCode).chosen();
}

void FillDocumentSummary(const QString& kind, const Row& header, const QString& suffix) {
    QString summary = FormDM->MainConnection->value("select FullName from GG_PZ where ShortName = ?", {kind})
                          .toString()
                          .remove(u'单');
    // Without a known name the header keeps the summary it has.
    if (summary.isEmpty())
        return;
    if (!suffix.isEmpty())
        summary += '[' + suffix + ']';
    // The cut comes after the suffix is added, so both together keep within the width of the
    // field.
    header.set("ZY", summary.left(Catalogue::instance().usual(u"ZY")->width));
}

QString templatePicture(const QString& name) {
    const QString bare = bareName(name);
    // An empty name must not turn into the path of the folder.
    return bare.isEmpty() ? QString() : templateFolder() + bare;
}
