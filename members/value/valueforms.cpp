/*
 * Gives the top-up and redemption documents their windows. Each is opened either for a member,
 * where showFor() starts a new document with him filled in, or by number to show an existing one.
 * The documents keep the rules; the forms ask them, for example whether the amount is fixed, and
 * refresh() adjusts boxes and choices to the answer. Layouts share one frame, and the cursor goes
 * to the member first and then to the box that each form names.
 */
#include "members/value/valueforms.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/formdialog.h"
#include "core/ui/listing.h"
#include "core/ui/messages.h"
#include "documents/departmentform.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/patterns.h"
#include "members/messages/notices.h"
#include "members/value/documents.h"

namespace {

DocumentLayout layoutOf(const QString& name, const QString& caption, const QList<QList<FieldBox>>& own) {
    FieldBox member = partnerBox("会员：");
    member.typedWith = "HY_SG";
    DocumentLayout layout{.name = name, .caption = caption, .partners = "KH", .posts = "销售岗,结算岗"};
    // The member's line comes first, then the lines of the particular document, then the
    // department, handler, date, remark and author lines common to both.
    layout.header = QList<QList<FieldBox>>{{member}} + own +
                    QList<QList<FieldBox>>{{departmentBox(), handlerBox("经办人：")},
                                           {{.field = "RQ", .caption = "日期："}, remarkBox(1)},
                                           authorBoxes()};
    return layout;
}

DocumentLayout topUpLayout() {
    DocumentLayout layout =
        layoutOf("TFormJS_CZD", "充值单",
                 {{{.field = "LXBM", .caption = "充值类型：", .kind = FieldKind::Combo}, methodBox()},
                  {{.field = "JE", .caption = "充值金额："},
                   {.field = "ZS", .caption = "赠送金额：", .readOnly = true}}});
    layout.amountField = "JE";
    layout.keys.insert({{172, {"LXBM"}}, {333, {"JE"}}});
    return layout;
}

DocumentLayout redemptionLayout() {
    DocumentLayout layout =
        layoutOf("TFormHY_DFD", "兑现积分单",
                 {{{.field = "DXJF", .caption = "兑现积分："},
                   {.field = "DXNR", .caption = "兑现内容：", .kind = FieldKind::Combo, .freeText = true}}});
    layout.balances = {"SYJF"};
    return layout;
}

class MemberDocumentForm : public DepartmentForm {
public:
    using DepartmentForm::DepartmentForm;

    void showFor(QWidget* owner, const QString& member) {
        showModally(owner, *this, {}, [&] {
            auto& value = static_cast<MemberDocument&>(document());
            // Set just before startNew(), because fillNewHeader() reads it while the document is
            // being made.
            value.member = member;
            startNew();
            value.member.clear(); // the next one is for whoever comes next
            edit([&] {
                // If the member exists but DWBM is still empty, fillNewHeader() has passed him
                // over. Entering him again, this time inside edit(), brings up the reason. For an
                // unknown code nothing is entered and the box stays empty.
                if (RecordExists("BM_WLDW", "BM", member) && value.head().isEmpty("DWBM"))
                    value.enterPartner(member, false, asker()); // which says why he isn't served
            });
        });
    }

protected:
    virtual QString firstBox() = 0; // once the member is known
    void beginEntry() override {
        // Without a member the cursor starts at his box, since the other entries depend on him.
        headerForm()->focusBox(document().head().isEmpty("DWBM") ? "DWBM" : firstBox());
    }
    void headerButton(const QString& field) override {
        DepartmentForm::headerButton(field);
        // The button's dialog may have been closed without a choice; the cursor moves on only if
        // there is a member.
        if (!document().head().isEmpty("DWBM"))
            headerForm()->focusBox(firstBox());
    }
};

class TFormJS_CZD : public MemberDocumentForm {
public:
    // While the base class is being constructed, virtual calls don't reach this class, so the
    // first refresh() that fills the type list is made here.
    TFormJS_CZD() : MemberDocumentForm(std::make_unique<TopUp>(), topUpLayout(), nullptr) { refresh(); }

protected:
    void refresh() override {
        DepartmentForm::refresh();
        // Taken from the document at each refresh, because opening or checking it reads the types
        // anew and may have changed the list.
        headerForm()->setChoices("LXBM", choicesOf(topUp().types));
        headerForm()->setReadOnly("JE", topUp().hasFixedAmount());
    }
    // With a bonus the amount is read-only, so the cursor goes to the type, which decides it.
    QString firstBox() override { return topUp().hasFixedAmount() ? "LXBM" : "JE"; }
    void audited() override {
        // Works after booking because TopUp::book() leaves YJE filled when something is due. The
        // cashier reads this before the notice to the member is dealt with.
        if (const QString back = topUp().refund(false); !back.isEmpty())
            MsgBox(this, back);
        SendTopUpNotice(this, document().head());
    }
    QString removalNotice() override {
        // Deleting gives back the whole earlier amount, not just a difference. The line breaks set
        // the text apart from what it is added to; with nothing due the result stays empty.
        const QString back = topUp().refund(true);
        return back.isEmpty() ? back : "\n\n" + back;
    }

private:
    // The cast relies on the constructor, which hands the base class a TopUp.
    TopUp& topUp() { return static_cast<TopUp&>(document()); }
};

class TFormHY_DFD : public MemberDocumentForm {
public:
    TFormHY_DFD() : MemberDocumentForm(std::make_unique<Redemption>(), redemptionLayout(), nullptr) {
        addLineTool("兑现历程(&H)", "btDXLC", [this] { showHistory(); });
        // Needed for the same reason as in the top-up form: this class's refresh() isn't reached
        // from the base constructor.
        refresh();
    }

protected:
    QString firstBox() override { return "DXJF"; }
    void refresh() override {
        DepartmentForm::refresh();
        const QString department = static_cast<Redemption&>(document()).department();
        // Stores the new department and compares the old one in a single step, so the query runs
        // again only when the department has changed.
        if (std::exchange(giftsOf_, department) == department)
            return;
        // The pattern matches codes that begin with this department's, so contents used in
        // departments below it are offered too. Each is listed once, and empty ones are left out.
        const Dataset given = FormDM->MainConnection->select(
            "select distinct DXNR from DFD_ZB where BMBM like ? escape '!' and DXNR <> '' order by DXNR",
            {beginningWith(department)}, "DFD_ZB");
        QStringList gifts;
        for (int i = 0; i < given.count(); ++i)
            gifts << given.at(i).text("DXNR");
        headerForm()->setChoices("DXNR", choicesOf(gifts));
    }

private:
    void showHistory() {
        const RowView header = document().head();
        // The history belongs to a member, so without a document or before one is chosen there is
        // nothing to list.
        if (!header || header.isEmpty("DWBM"))
            return;
        // No period is offered, and the one passed to .rows is ignored: redemptionHistory() works
        // out the carried row from all documents, and a shorter span would shift points into it.
        showListing(this, {.name = "TFormHY_Dxjf",
                           .caption = "兑现积分历程 - " + header.text("DWMC"),
                           .columns = {{"RQ", "单据日期"},
                                       {"LX", "单据类型", 90},
                                       {"ID", "单据编号"},
                                       {"DXJF", "兑现积分"},
                                       {"DXJE", "兑现现金"},
                                       {"DXNR", "兑现内容", 160},
                                       {"JBRMC", "经办人"},
                                       {"BZ", "备注", 160}},
                           .rows = [header](const Period&) { return redemptionHistory(header.text("DWBM")); },
                           .hasPeriod = false});
    }

    QString giftsOf_; // the department whose earlier gifts are offered
};

} // namespace

void topUpMember(QWidget* owner, const QString& member) {
    // The temporary form lives until the end of this statement, and so for the whole call that
    // shows it.
    TFormJS_CZD().showFor(owner, member);
}

void showTopUp(QWidget* owner, const QString& number) {
    TFormJS_CZD form;
    showInDialog(owner, form, number);
}

void redeemForMember(QWidget* owner, const QString& member) {
    TFormHY_DFD().showFor(owner, member);
}

void showRedemption(QWidget* owner, const QString& number) {
    TFormHY_DFD form;
    showInDialog(owner, form, number);
}
