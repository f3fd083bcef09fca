/*
 * Supplies the values that the print formats of a sale ask for by name, and prints a sale in parts
 * by main drug category. addSaleValues() gives the report a lookup that tries the wording for
 * promotions first and then SaleValues, which works a value out at its first use and remembers it.
 * partOf() narrows a copy of a report to one category and recalculates its header;
 * printByCategory() offers such parts one after another.
 */
#include "sales/saleprint.h"

#include "core/data/failure.h"
#include "core/print/printing.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/messages.h"
#include "documents/lockedrows.h"
#include "members/cards/cards.h"
#include "sales/salesdocument.h"

namespace {

// The codes in BM serve as beginnings: a drug belongs to a main category when its LB starts with
// that code.
Dataset mainCategories() {
    return FormDM->MainConnection->select("select BM, MC from BM_YPLB where FL = '*' order by BM", {},
                                          "BM_YPLB");
}

class SaleValues {
public:
    explicit SaleValues(const SalesDocument& sale)
        : linesTable_(sale.lines.table()), header_(sale.header), lines_(sale.lines),
          settlement_(sale.settlement), insurance_(sale.insurance), memberCard_(sale.memberCard),
          nonDiscountable_(sale.undiscountedAmount()) {}

    // Pages are laid out several times until they fit: every value is found once.
    std::optional<QVariant> value(const QString& name, const RowView& line) {
        const QString drug = line ? line.text("YPBM") : QString();
        // A value is remembered by its name alone, except the YB# ones, which may differ by drug
        // and so carry its code. A new value that depends on the line needs the same, or the first
        // line's value would be printed on the others. Unknown names are remembered too, as empty
        // optionals.
        const QString key = name.startsWith("YB#") ? name + " " + drug : name;
        auto known = known_.find(key);
        if (known == known_.end())
            known = known_.insert(key, find(name, drug));
        return *known;
    }

    // Of other batches, or with money off, it is the same drug.
    int kindsOfDrugs() const {
        QSet<QString> drugs;
        for (int i = 0; i < lines_.count(); ++i)
            drugs << lines_.at(i).text("YPBM");
        return int(drugs.size());
    }

private:
    std::optional<QVariant> find(const QString& name, const QString& drug) {
        const QString detail = name.mid(name.indexOf('#') + 1);
        if (name == "BDZ")
            return nonDiscountable_;
        if (name == "KDZ")
            return snapped(lines_.sum("JE") - nonDiscountable_);
        if (name == "HYKH")
            return memberCard();
        if (name == "FKFS")
            return waysOfPayment();
        if (name.startsWith("SFXM"))
            return categoryList(name);
        if (name.startsWith("HJ#"))
            return amountOf(detail);
        if (name.startsWith("JSFS#")) {
            const RowView paid = settlement_.find({{"BM", detail}});
            return paid ? paid.number("JSJE") : 0.0;
        }
        // Has to stand before the general YB# branch, which would look for FL in the insurance's
        // answer.
        if (name == "YB#FL")
            return FormDM->MainConnection
                ->value("select YbType from YB_YPXX where YdCode = ? order by ID", {drug})
                .toString();
        if (name.startsWith("YB#"))
            return insurance_.isEmpty() || !insurance_.has(detail) ? QString()
                                                                   : insurance_.at(0).text(detail);
        return {};
    }

    QString memberCard() const {
        return memberCard_.isEmpty() ? shownCardOf(header_.current().text("DWBM")) : memberCard_;
    }

    QString waysOfPayment() const {
        QStringList ways;
        for (int i = 0; i < settlement_.count(); ++i)
            if (const RowView way = settlement_.at(i); way.number("JSJE") != 0)
                ways << way.text("MC") + FormatNumber(2, way.number("JSJE"));
        return ways.join(' ');
    }

    // LB and HJ of each category that was sold.
    const Dataset& categories() {
        // Read at the first need, and from the database instead of lines_, so the lines have to be
        // stored by then. Lines whose drug is missing in BM_YP drop out with the join.
        if (!categories_)
            categories_ = FormDM->MainConnection->select(
                "select d.LB, sum(l.HJ) as HJ from " + linesTable_ +
                    " l join BM_YP d on d.BM = l.YPBM where l.ID = ? group by d.LB order by d.LB",
                {header_.current().text("ID")}, linesTable_);
        return *categories_;
    }

    // Adds up what was sold below a code: with 0101 at 12.50 and 0102 at 7.50, HJ#01 gives 20. A
    // code without sales gives 0.
    double amountOf(const QString& category) {
        double sum = 0;
        for (int i = 0; i < categories().count(); ++i)
            if (categories().at(i).text("LB").startsWith(category, Qt::CaseInsensitive))
                sum += categories().at(i).number("HJ");
        return snapped(sum);
    }

    // A main category stands once for each of its categories that was sold.
    QString categoryList(const QString& name) {
        // The end of the name chooses the form: #JE gives a row with the amount for each entry,
        // #HH a row without it, anything else names separated by spaces. The width comes from all
        // main categories, sold or not, so that the amounts align.
        const bool withAmounts = name.endsWith("#JE");
        const Dataset all = mainCategories();
        int width = 0;
        for (int i = 0; i < all.count(); ++i)
            width = std::max(width, printedWidth(all.at(i).text("MC")));
        QString list;
        for (int i = 0; i < all.count(); ++i) {
            for (int j = 0; j < categories().count(); ++j) {
                const RowView sold = categories().at(j);
                if (!sold.text("LB").startsWith(all.at(i).text("BM"), Qt::CaseInsensitive))
                    continue;
                QString category = all.at(i).text("MC");
                if (withAmounts)
                    list += FitText(category, width) + " " +
                            FormatNumber(2, sold.number("HJ"), true).rightJustified(12) + "\n";
                else
                    list += category.remove(' ') + (name.endsWith("#HH") ? " \n" : " ");
            }
        }
        return list;
    }

    const QString linesTable_;
    const Dataset header_, lines_, settlement_, insurance_;
    const QString memberCard_;
    const double nonDiscountable_;
    std::optional<Dataset> categories_;
    QHash<QString, std::optional<QVariant>> known_;
};

// Money off is no second pack, and a gift says that it is one.
std::optional<QVariant> promotionText(const QString& name, const RowView& line) {
    static const QStringList ofPacks = {"YPGG", "SCCJ", "SCPH", "SL", "DJ", "DJ_HS"};
    if (!line || !line.flag("ZP"))
        return {};
    const bool isMoneyOff = line.number("SL") == 0;
    if (name == "YPMC")
        return line.text("YPMC") + (isMoneyOff ? "（优惠）" : "（赠品）");
    // An empty text inside the optional prints a blank, whereas no value lets addSaleValues() go
    // on to the ordinary lookup. So a line with SL 0 shows nothing for the names in ofPacks, while
    // a gift differs only in YPMC.
    return isMoneyOff && ofPacks.contains(name) ? std::optional(QVariant(QString())) : std::nullopt;
}

} // namespace

void addSaleValues(Report& report, const SalesDocument& sale) {
    // Shared, because the function outlives this call and is copied along with the report, as in
    // partOf().
    const auto values = std::make_shared<SaleValues>(sale);
    report.value = [values, isReceipt = sale.options.atCounter](
                       const QString& name, const RowView& line) -> std::optional<QVariant> {
        if (isReceipt && name == "RECORDCOUNT")
            return values->kindsOfDrugs();
        const std::optional<QVariant> text = promotionText(name, line);
        return text ? text : values->value(name, line);
    };
}

Report partOf(const Report& sale, const QString& category) {
    Report part = sale;
    QList<QVariantList> codes;
    for (int i = 0; i < part.lines.count(); ++i)
        codes << QVariantList{part.lines.at(i).text("YPBM")};
    const Dataset drugs = keyedRows(*FormDM->MainConnection, "BM_YP", codes);
    part.lines.setFilter([category, drugs](const RowView& line) {
        const RowView drug = drugs.find({{"BM", line.text("YPBM")}});
        return drug && drug.text("LB").startsWith(category, Qt::CaseInsensitive);
    });
    part.header.setCurrent(part.header.at(0));
    const Row header = part.header.current();
    // Both are read before the loop puts the totals of the part into the header.
    const double whole = header.number("ZHJ"), schemes = sale.lines.sum("CXTJ");
    for (const Document::Total& total : tradeTotals())
        header.set(total.header, RoundMoney(part.lines.sum(total.line)));
    // Money off beyond the schemes is spread by value. Of 200 with 30 off, 10 of it by schemes, a
    // category of 50 with 4 from schemes bears 4 + 20 * 0.25 = 9 and comes to 41. A whole of 0
    // gives the share 0 instead of a division by zero.
    const double share =
        whole != 0 ? header.number("ZHJ") / whole : 0; // of what no scheme took off its drugs
    header.set("TJE", RoundMoney(part.lines.sum("CXTJ") + (header.number("TJE") - schemes) * share));
    header.set("YJS", header.number("ZHJ") - header.number("TJE"));
    header.set("WJS", QVariant()); // of all categories together
    part.amount = header.number("YJS");
    return part;
}

// The format is refused before anything is asked. Categories without lines in the sale are passed
// over silently, and cancelling ends the loop but leaves printed what was printed before.
void printByCategory(QWidget* owner, const PrintFormat& format, const Report& report) {
    if (format.file.endsWith(u".mbf", Qt::CaseInsensitive))
        throw Failure("小票格式不能分类打印！");
    const Dataset categories = mainCategories();
    for (int i = 0; i < categories.count(); ++i) {
        const Report part = partOf(report, categories.at(i).text("BM"));
        if (part.lines.isEmpty())
            continue;
        const auto answer =
            MsgBox(owner,
                   "您确认要打印【" + categories.at(i).text("MC") +
                       "】类药品吗?\n\n是->打印 ; 否->打印下一类 ; 取消->退出打印",
                   "提示：", QMessageBox::Question, QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel);
        if (answer == QMessageBox::Yes)
            printReport(owner, format, part);
        else if (answer != QMessageBox::No)
            return;
    }
}
