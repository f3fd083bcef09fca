/*
 * Finds out which column of a sheet belongs to which import field. Titles and captions are brought
 * to one plain form and compared in three rounds, from the field's own caption down to synonyms,
 * and a column goes to one field at most. The same matching also finds the row of titles, by
 * trying the first rows and counting the hits. Where no title decides, a choice from an earlier
 * workbook may fill the gap.
 */
#include "masterdata/pickers/importcolumns.h"

#include "masterdata/pickers/importrows.h"

namespace {

// How wholesalers and other programs call what a field's caption says in a word of its own.
const QHash<QString, QStringList>& otherWords() {
    // Keys are looked up with a caption already in plain form, so they must be written without
    // blanks or a dropped addition. The words pass through plainTitle later. A word may stand
    // under several keys; the order of rounds and fields then decides who gets the column.
    static const QHash<QString, QStringList> words = {
        {"药品编码",
         {"商品编码", "商品编号", "商品代码", "货品编码", "药品编号", "药品代码", "货号", "编号", "代码"}},
        {"编码", // a member is found by what stands on his card
         {"工号", "单位编号", "单位编码", "客户编号", "客户编码", "供应商编号", "供应商编码", "会员卡号",
          "卡号", "编号", "代码", "会员编号", "科目编码", "科目编号", "科目代码"}},
        {"条码", {"条形码", "商品条码", "国际条码", "69码"}},
        {"药品名称", {"品名", "商品名称", "商品名", "货品名称", "通用名"}},
        {"名称",
         {"单位名称", "供应商名称", "客户名称", "会员名称", "会员姓名", "员工姓名", "姓名", "供应商",
          "供货商", "供货单位", "客户", "科目名称"}},
        {"余额方向", {"方向", "借贷方向"}},
        {"登录名称", {"登录名", "用户名"}},
        {"通用名称", {"通用名"}},
        {"规格", {"商品规格", "规格型号"}},
        {"单位", {"计量单位", "销售单位", "基本单位", "包装单位"}},
        {"每件数量", {"件装量", "件装数"}},
        {"类别", {"分类", "商品类别", "商品分类"}},
        {"处方分类", {"处方类型", "处方类别"}},
        {"生产厂家", {"厂家", "生产企业", "生产厂商", "厂商", "生产单位"}},
        {"批准文号", {"批文号", "准字号", "国药准字"}},
        {"生产批号", {"批号", "产品批号"}},
        {"有效期至", {"有效期", "效期", "失效日期", "有效期截止"}},
        {"有效期限", {"有效期", "保质期"}},
        {"数量", {"实发数量", "发货数量", "出库数量", "库存数量"}},
        {"到货数量", {"数量", "实发数量", "发货数量", "出库数量"}},
        {"实盘数量", {"数量", "盘点数量"}},
        {"单价", {"进价", "进货价", "供货价", "采购价", "无税单价", "成本均价", "成本价", "成本单价"}},
        {"进价", {"进货价", "供货价", "采购价", "含税进价", "进价(含税)", "成本价"}},
        {"会员级别", {"会员等级", "级别"}},
        {"会员卡当前余额", {"当前余额", "卡内余额", "卡余额", "余额", "储值余额", "储值金额", "储值卡余额"}},
        {"含税单价", {"单价(含税)", "含税价", "含税进价"}},
        {"金额", {"无税金额", "库存金额"}},
        {"价税合计", {"含税金额", "金额(含税)"}},
        {"零售价", {"售价", "建议零售价", "销售价", "销售价格", "零售价格", "零售单价"}},
        {"货位编号", {"货位", "货位号"}},
        {"联系人", {"联络人"}},
        {"电话", {"联系电话", "固定电话"}},
        {"手机", {"手机号", "手机号码", "移动电话"}},
        {"地址", {"联系地址", "单位地址", "住址", "家庭住址"}},
        {"税号", {"纳税人识别号", "统一社会信用代码"}},
        {"开户银行", {"开户行"}},
        {"帐户", {"帐号", "账号", "银行帐号", "银行账号"}},
        {"身份证", {"身份证号", "身份证号码"}},
        {"生日", {"出生日期", "出生年月"}},
        {"登记日期", {"入会日期", "办卡日期"}},
        {"信用金额", {"信用额度"}},
        {"储存条件", {"存储条件", "贮藏条件", "贮藏"}},
        {"剩余积分", {"积分", "当前积分", "可用积分"}},
        {"备注", {"说明"}},
    };
    return words;
}

// Titles are written with blanks, line breaks and additions: "单 价(元)". Only one addition changes the
// price.
QString plainTitle(const QString& title) {
    // Normalizing comes first because it turns full-width brackets, letters and blanks into the
    // plain ones that the patterns expect. Blanks go before the addition, which must stand at the
    // very end: "单价（元） " becomes "单价", while "单价（含税）" keeps its addition as "单价(含税)".
    static const QRegularExpression blanks("[\\s*:|]"), addition("\\((?!含税)[^()]*\\)$");
    return title.normalized(QString::NormalizationForm_KC).toUpper().remove(blanks).remove(addition);
}

// What a field may be called, the surest first.
QList<QStringList> wordsFor(const ImportField& field) {
    const QString caption = plainTitle(field.caption), shorter = QString(caption).remove("药品");
    QStringList others;
    // A caption with an entry of its own uses that one, any other the entry without 药品: "药品规格"
    // finds the words of "规格".
    for (const QString& word : otherWords().value(otherWords().contains(caption) ? caption : shorter))
        others << plainTitle(word);
    // 部门 may well hold the code of one; what stands under 药品 is no drug's own.
    const bool namesOther = field.field != "BM" && field.field != "YBBM";
    // For a caption like "部门编码" this also accepts "部门". It is empty when nothing but 编码 was there,
    // and columnsOf skips empty words.
    const QString other = namesOther ? QString(caption).remove("编码") : QString();
    return {{caption, field.field}, {shorter, "药品" + shorter, other}, others};
}

} // namespace

QString columnLetter(int column) {
    QString letters;
    // Letters have no zero, so one is taken off before each division. Column 26 becomes 27: 26 %
    // 26 gives A, 26 / 26 leaves 1, which gives another A, hence "AA".
    for (++column; column > 0; column = (column - 1) / 26)
        letters.prepend(QChar('A' + (column - 1) % 26));
    return letters;
}

SheetColumns::SheetColumns(const QList<QVariantList>& sheet, int titleRow) : isTitled_(titleRow > 0) {
    qsizetype width = 0;
    for (const QVariantList& row : sheet)
        width = std::max(width, row.size());
    // value() answers an empty row for an index outside the sheet, so neither title row 0 nor a
    // first row without one above needs a case of its own.
    const QVariantList titles = sheet.value(titleRow - 1), above = sheet.value(titleRow - 2);
    QString group;
    for (qsizetype i = 0; i < width; ++i) {
        const QString own = cellText(titles.value(i)), over = cellText(above.value(i));
        // A merged cell has its text only in its leftmost column, so the text above holds on to
        // the right until the next one. "会员卡" above "卡号" and "余额" gives "会员卡卡号" and "会员卡余额". An
        // empty cell takes the text above it as its title.
        if (!over.isEmpty())
            group = over;
        titles_ << (own.isEmpty() ? Title{over, over} : Title{own, group == own ? own : group + own});
    }
}

int SheetColumns::titleRowOf(const QList<QVariantList>& sheet, const QList<ImportField>& fields) {
    int best = 0, title = 0;
    // Only the first 20 rows are tried, each as if it were the title row. One hit is enough when
    // no row has more; 0 comes back when there is none.
    for (int row = 1; row <= std::min<qsizetype>(20, sheet.size()); ++row) {
        const QList<int> columns = SheetColumns(sheet.mid(0, row), row).columnsOf(fields);
        const int known = int(columns.size() - columns.count(-1));
        // Titles of two rows end with the second, in which the merged ones stand, too.
        if (known > best || (known == best && best > 1 && title == row - 1)) {
            best = known;
            title = row;
        }
    }
    return title;
}

QStringList SheetColumns::names() const {
    QStringList names;
    for (int i = 0; i < titles_.size(); ++i) {
        // A title is given out once, cut to the 50 characters that the mapping holds, because the
        // dialog finds a column again by its name. A second "余额" is called by its whole title, and
        // if that is taken too, by its letter.
        const auto isFree = [&](const QString& title) {
            return isTitled_ && !title.isEmpty() && !names.contains(title.left(50));
        };
        names << (isFree(titles_[i].own)     ? titles_[i].own.left(50)
                  : isFree(titles_[i].whole) ? titles_[i].whole.left(50)
                                             : columnLetter(i));
    }
    return names;
}

QList<int> SheetColumns::columnsOf(const QList<ImportField>& fields) const {
    QList<int> columns(fields.size(), -1);
    QList<QList<QStringList>> words;
    for (const ImportField& field : fields)
        words << wordsFor(field);
    // What a wholesaler sells for is what the goods cost here.
    const bool isDelivery = std::ranges::find(fields, "DJ", &ImportField::field) != fields.end();
    for (int i = 0; i < fields.size(); ++i)
        if (isDelivery && fields[i].field == "LSJ")
            words[i][2].removeIf([](const QString& word) { return word.startsWith("销售"); });
    // The round is the outermost loop, so a sure word of a later field beats a synonym of an
    // earlier one. Within a round whole titles go before own ones, so "会员卡余额" is recognized before
    // a bare "余额".
    for (int sureness = 0; isTitled_ && sureness < 3; ++sureness)
        for (QString Title::*title : {&Title::whole, &Title::own})
            for (int i = 0; i < fields.size(); ++i)
                for (const QString& word : std::as_const(words[i][sureness]))
                    for (int column = 0; column < titles_.size() && columns[i] < 0; ++column)
                        if (!word.isEmpty() && plainTitle(titles_[column].*title) == word &&
                            !columns.contains(column))
                            columns[i] = column;
    return columns;
}

QStringList SheetColumns::namesOf(const QList<ImportField>& fields, const QStringList& earlier) const {
    const QList<int> columns = columnsOf(fields);
    const QStringList all = names();
    QStringList found;
    for (int i = 0; i < fields.size(); ++i) {
        const int chosen = int(all.indexOf(earlier.value(i)));
        const bool isLetter = chosen >= 0 && all[chosen] == columnLetter(chosen);
        // In a titled sheet an earlier letter says only where the column stood in another
        // workbook, so only titles count there; in an untitled sheet only letters do. A column
        // that a title gave to some field is not handed out again.
        const bool counts = chosen >= 0 && isLetter != isTitled_ && !columns.contains(chosen);
        found << (columns[i] >= 0 ? all[columns[i]] : counts ? all[chosen] : QString());
    }
    return found;
}
