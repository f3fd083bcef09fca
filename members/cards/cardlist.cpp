/*
 * Shows cards with their members page by page, narrowed by the search row and by a condition from
 * the caller, and lets cards be removed, written, exported and printed. Both a changed filter and
 * a turned page lead to load(), which joins the conditions, runs cardQuery() and replaces rows_.
 * Removed cards are merely noted in removed_ until the save command passes them to removeCards().
 */
#include "members/cards/cardlist.h"

#include "core/device/cardreader.h"
#include "core/rules/context.h"
#include "core/ui/formdialog.h"
#include "core/ui/searchrow.h"
#include "masterdata/lookup/search.h"
#include "masterdata/pickers/grouptree.h"
#include "members/cards/cards.h"
#include "members/listform.h"

#include <QBoxLayout>

namespace {

class TFormHY_Card_List : public ListForm {
public:
    explicit TFormHY_Card_List(const Condition& members)
        : ListForm("FormHY_Card_List", "会员卡清单", nullptr), members_(members) {
        addCommands();
        search_->newFieldEmptiesText = true;
        search_->list = grid;
        search_->waitsForEnter = [] { return false; };
        // A changed filter starts at page 1 again, since the page shown before may not exist in
        // the new result.
        search_->changed = [this] { load(1); };
        pages = pager_;
        pager_->turned = [this](int page) { load(page); };
        load(1);
        showRows(rows_, {{"CARD", "会员卡号", 170},
                         {"BM", "会员编码", 80},
                         {"MC", "会员名称", 90},
                         {"DZ", "地址", 150},
                         {"DH", "电话", 100},
                         {"SJ", "手机", 100},
                         {"CZ", "传真", 60},
                         {"XB", "性别"},
                         {"SR", "生日"},
                         {"JWBS", "既往病史", 110},
                         {"DWZY", "单位职业", 80},
                         {"ZJXFRQ", "最近一次消费日期"},
                         {"FKRQ", "发卡日期"},
                         {"YXQZ", "有效期至"},
                         {"STATE", "状态"},
                         {"CZY", "操作员", 70},
                         {"BZ", "备注", 120}});
        grid->setFooter("CARD", {});
        column->addWidget(columnOf({search_, grid, pager_}, grid), 1);
        setFocusProxy(search_);
    }

protected:
    bool hasUnsavedChanges() const override { return !removed_.isEmpty(); }

private:
    void addCommands() {
        addNavigator();
        addCommand("tbDelete", "list-remove", "删除[&D]", "HY_Delete", [this] {
            if (const Row row = rows_.current()) {
                // The number is read before the row is removed, as it is all that remains for
                // saving.
                removed_ << row.text("CARD");
                rows_.remove(row);
            }
        });
        addCommand("tbSave", "document-save", "保存[&S]", {}, [this] {
            // After a failed save the numbers stay in removed_, so the window still counts as
            // unsaved and saving can be repeated.
            if (saveBy([this] { removeCards(removed_); }))
                removed_.clear();
        });
        addCommand("tbWrite", "document-edit", "写卡[&W]", {}, [this] {
            if (const Row row = rows_.current())
                writeCard(this, row.text("CARD"), row.text("BM"));
        });
        addExportAndPrint(windowTitle(), "HY_DY_DC");
        addColumnsCommand();
        addExit();
    }

    void load(int page) {
        Condition where =
            PartnerSearchCondition(search_->field(), search_->text(), "B", PartnerSearchKind::Cards);
        // Inside the subselect the caller's bare column names can only mean those of BM_WLDW. An
        // empty condition must be skipped, or the text would end in "where )".
        if (!members_.sql.isEmpty()) // a card has columns of the same names as his
            where += {"B.BM in (select BM from BM_WLDW where " + members_.sql + ")", members_.values};
        rows_ = pager_->OpenPagedQuery(cardQuery(where), page);
        // The query still finds these cards, on whatever page they are. A page that holds three of
        // them shows three rows fewer; none move up from the next page.
        for (const QString& number : std::as_const(removed_)) // until they are saved
            if (const Row row = rows_.find({{"CARD", number}}))
                rows_.remove(row);
        search_->searched();
        limits = limitsOf(nullptr, *search_);
    }

    // Kept for the life of the window, because load() applies it anew for each page and filter.
    const Condition members_;
    Dataset rows_;
    QStringList removed_;
    SearchRow* search_ = new SearchRow(PartnerSearchFields(PartnerSearchKind::Cards), "过滤：");
    Pager* pager_ = new Pager("FormHY_Card_List", "PageSize6", 0);
};

} // namespace

// One row for each card: a member with two cards appears twice, so C.CARD is the key and not B.BM.
// The inner join leaves out members without a card and cards whose member is gone.
PagedQuery cardQuery(const Condition& where) {
    return {.table = "BM_WLDW",
            .where = where,
            .key = "C.CARD",
            .columns =
                "C.CARD, B.BM, B.MC, B.DZ, B.DH, B.SJ, B.CZ, B.XB, B.SR, B.JWBS, B.DWZY, B.ZJXFRQ, B.DJRQ, "
                "B.XZ_FLAG, C.FKRQ, C.YXQZ, C.STATE, C.CZY, C.BZ",
            .from = "HY_CARD C join BM_WLDW B on C.KHBM = B.BM"};
}

void showCardList(QWidget* owner, const Condition& members) {
    TFormHY_Card_List form(members);
    showModally(owner, form, {1240, 600});
}

// Only success is reported here; when WriteCardNo() answers false, this function adds no message.
void writeCard(QWidget* owner, const QString& number, const QString& member) {
    if (WriteCardNo(number, member))
        inform(owner, "写卡成功！");
}
