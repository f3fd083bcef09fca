/*
 * Checks a template, parses it with the kainjow mustache library and fills it in for one page.
 * withSoundSections runs before the parser, refuses unbalanced or too deeply nested sections and
 * marks the section names; by that mark Context knows whether a section or a value is asked for.
 * While the tree is rendered, Context keeps a stack of rows in step with the open sections, so
 * that a field within {{#SQL_MX}} is read from the current line. Names without a value are
 * collected in the caller's list.
 */
#include "core/print/mustache.h"

#include "core/data/failure.h"

#include <kainjow/mustache.hpp>

using kainjow::mustache::data;

struct Mustache::Parsed {
    kainjow::mustache::mustache tree;
};

namespace {

std::string escaped(QString text) {
    // This has to come before the next step, which removes control characters and would take the
    // line break with them.
    text.replace('\n', QChar::LineSeparator); // breaks the line within a paragraph
    text.removeIf([](QChar c) { return c < u' ' && c != u'\t'; });
    return text.toHtmlEscaped().replace('\'', "&#39;").toStdString();
}

Failure fault(const QString& reason) {
    return Failure("打印格式有错误：" + reason);
}

constexpr char sectionMark = '?';

// Before the parser sees the text, for it takes stack for each level. Finds the tags just as the parser does,
// and marks the names of sections, which the parser asks for like those of values.
std::string withSoundSections(QByteArray text) {
    constexpr int deepest = 32;
    QByteArrayList open;
    // Each round handles one tag and leaves at behind its end, so the text of a tag is not
    // searched for further tags.
    for (qsizetype at = 0; (at = text.indexOf("{{", at)) >= 0;) {
        const QByteArray close = text.mid(at, 3) == "{{{" ? "}}}" : "}}";
        const qsizetype begin = at + close.size(), end = text.indexOf(close, begin);
        if (end < 0)
            throw fault(QString("{{ 没有用 %1 结束！").arg(close));
        at = end + close.size();
        const QByteArray tag = text.mid(begin, end - begin).trimmed();
        if (tag.startsWith('=')) // other marks would hide the sections from this check
            throw fault("字段只能写在 {{ 与 }} 之间！");
        // Three braces can only hold a value, so there is no section to follow.
        if (close == "}}}")
            continue;
        const QByteArray name = tag.mid(1).trimmed();
        if (tag.startsWith('/')) {
            // The entries of open keep their # or ^ in front, hence mid(1) for the bare name.
            // Sections must close in the reverse order of opening: {{#A}}{{#B}}{{/A}} fails here.
            if (open.isEmpty() || open.last().mid(1) != name)
                throw fault(QString("{{/%1}} 之前没有对应的 {{#%1}}！").arg(name));
            open.removeLast();
        } else if (tag.startsWith('#') || tag.startsWith('^')) {
            open << tag.left(1) + name;
        }
        if (tag.startsWith('/') || tag.startsWith('#') || tag.startsWith('^')) {
            // "{{# A }}" becomes "{{#?A}}". The length changes with it, so the end of the tag must
            // be searched for again.
            text.replace(begin, end - begin, tag.left(1) + sectionMark + name);
            at = text.indexOf(close, begin) + close.size();
        }
        if (open.size() > deepest)
            throw fault(QString("嵌套不能超过%1层！").arg(deepest));
        // Only sections still open are counted: a second list of lines after the first has closed
        // is allowed.
        if (open.count("#SQL_MX") > 1)
            throw fault("{{#SQL_MX}} 之中不能再有 {{#SQL_MX}}！");
    }
    if (!open.isEmpty())
        throw fault(QString("{{%1}} 没有用 {{/%2}} 结束！").arg(open.last(), open.last().mid(1)));
    return text.toStdString();
}

class Context : public kainjow::mustache::basic_context<std::string> {
public:
    // The list has one item for each line of this page. What an item holds doesn't matter; push
    // tells the line by the item's place in the list.
    Context(const PageValues& values, QStringList& unknown) : values_(values), unknown_(unknown) {
        for (int i = 0; i < values.count; ++i)
            lines_.push_back(data(std::to_string(i)));
    }

    void push(const data* item) override {
        const auto& lines = lines_.list_value();
        const bool isLine = !lines.empty() && !std::less()(item, lines.data()) &&
                            std::less()(item, lines.data() + lines.size());
        const RowView outer = rows_.empty() ? RowView() : rows_.back();
        rows_.push_back(isLine ? values_.report().lines.at(values_.first + int(item - lines.data())) : outer);
    }

    void pop() override { rows_.pop_back(); }

    // The answer may point to found_, which the next call overwrites; it holds only until then.
    const data* get(const std::string& utf8) const override {
        const bool isSection = utf8[0] == sectionMark;
        const QString name = QString::fromStdString(utf8.substr(isSection));
        if (name == u"SQL_MX")
            return &lines_;
        if (name == u"LastPage")
            return &(found_ = data(values_.isLast()));
        if (name == u"ManyPages")
            return &(found_ = data(values_.pages > 1));
        const auto text = values_.text(name, rows_.empty() ? RowView() : rows_.back());
        if (!text && !unknown_.contains(name))
            unknown_.append(name);
        // A value of "0.00" is printed by its own tag but keeps its section closed. A name that is
        // known but empty does not count as unknown.
        const bool counts = text && !(isSection ? isNothing(*text) : text->isEmpty());
        return &(found_ = counts ? data(escaped(*text)) : data(false));
    }

    const data* get_partial(const std::string&) const override { return nullptr; }

private:
    const PageValues& values_;
    QStringList& unknown_;
    data lines_{data::type::list};
    std::vector<RowView> rows_;
    mutable data found_;
};

} // namespace

// "0", "0.00" and "-0" all count as nothing; a text that isn't a number counts as something.
bool isNothing(const QString& printed) {
    bool isNumber = false;
    const double number = printed.toDouble(&isNumber);
    return printed.isEmpty() || (isNumber && number == 0);
}

Mustache::Mustache(const QString& text)
    : parsed_(new Parsed{kainjow::mustache::mustache(withSoundSections(text.toUtf8()))}) {
    if (!parsed_->tree.is_valid())
        throw fault(QString::fromStdString(parsed_->tree.error_message()));
    // The context escapes, so that {{{ }}} can't get around it.
    parsed_->tree.set_custom_escape([](const std::string& value) { return value; });
}

Mustache::~Mustache() = default;

// The stack of rows and the list of lines belong to this one call, so the same parsed template can
// be filled for page after page.
QString Mustache::fill(const PageValues& values, QStringList& unknownNames) const {
    Context context(values, unknownNames);
    return QString::fromStdString(parsed_->tree.render(context));
}
