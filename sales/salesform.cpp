/*
 * Gives the user the window for sales and returns: its grid columns, toolbar, hot keys and
 * switches. Buttons and keys hand their work to the SalesDocument, changes to it mostly inside
 * edit; refresh then fits columns and footer to the state of the document. Commands that only a
 * Sale knows, such as prescriptions and opening packages, are found by a cast of the document. The
 * switches and the sale type are read from DefaultIni in the constructor and written back when the
 * window closes.
 */
#include "sales/salesform.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "documents/goods/linebatches.h"
#include "masterdata/dialogs.h"
#include "sales/consumption.h"
#include "sales/discount/signeddiscount.h"
#include "sales/prescriptions/listforms.h"
#include "sales/prescriptions/registerform.h"
#include "sales/replenishment/replenishmentform.h"
#include "sales/sale.h"
#include "sales/saleprint.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QCloseEvent>

// JLDW must stay the last entry: salesColumns takes it off the end and puts it in behind the batch
// and its dates.
QList<GridColumn> lineDrugColumns() {
    return {
        {.field = "XH"},
        {.field = "YPBM", .editable = true, .button = CellButton::WhenCurrent},
        {.field = "YPTM", .visible = false},
        {.field = "YPMC"},
        {.field = "YPGG"},
        {.field = "JXMC"},
        {.field = "CDMC"},
        {.field = "SCCJ"},
        {.field = "PZWH", .visible = false},
        {.field = "JLDW"},
    };
}

QStringList referenceColumns() {
    return {"ID", "RQ", "BMMC", "DWMC", "ZSL", "ZJE", "ZSE", "ZHJ", "JBRMC", "ZDR", "SHR", "BZ"};
}

QList<GridColumn> amountColumns() {
    // All nine amount columns are in the grid, so that each field can be found there, but only
    // four are visible: the taxed set or the untaxed one, by the rule for prices.
    const QStringList shown = lineRules().tracksTaxedPrice() ? QStringList{"YJ_HS", "ZK", "DJ_HS", "HJ"}
                                                             : QStringList{"YJ", "ZK", "DJ", "JE"};
    QList<GridColumn> columns;
    for (const QString field : {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "JE", "RT", "SE", "HJ"})
        columns << GridColumn{.field = field,
                              .editable = true,
                              .button = field == "ZK" ? CellButton::UpDown : CellButton::None,
                              .visible = shown.contains(field)};
    return columns;
}

QList<GridColumn> salesColumns() {
    QList<GridColumn> columns = lineDrugColumns();
    // Taken out here and put back after YXQZ, just before the quantity.
    const GridColumn unit = columns.takeLast();
    // Dates can be typed only where stock may go negative, and further down the same holds for the
    // storehouse CKBM.
    columns += QList<GridColumn>{
        {.field = "SCPH", .editable = true, .button = CellButton::WhenCurrent},
        {.field = "SCRQ", .editable = FormDM->AllowNegativeStock, .visible = false},
        {.field = "YXQZ", .editable = FormDM->AllowNegativeStock},
        unit,
        {.field = "XS", .editable = true, .button = CellButton::WhenCurrent},
    };
    columns += amountColumns();
    columns += QList<GridColumn>{
        {.field = "ZP", .editable = true, .kind = CellKind::Check, .visible = false},
        {.field = "DZ", .editable = true, .kind = CellKind::Check, .visible = false},
        {.field = "JF", .editable = true, .kind = CellKind::Check, .visible = false},
        {.field = "ZKJE", .visible = false},
        {.field = "CBJJ", .visible = false},
        {.field = "XSCB", .visible = false},
        {.field = "XSML", .visible = false},
        {.field = "JS", .editable = true, .visible = false},
        {.field = "SS", .editable = true, .visible = false},
        {.field = "CKBM",
         .editable = FormDM->AllowNegativeStock,
         .button = CellButton::WhenCurrent,
         .visible = false},
        {.field = "CKMC", .visible = false},
        {.field = "HWBH"},
    };
    return columns;
}

// The choices are the very texts that are stored in LX and compared in code, "零售" for instance in
// askAboutStock, so they can't be reworded here alone.
FieldBox saleTypeBox() {
    return {.field = "LX",
            .caption = "类型：",
            .kind = FieldKind::Combo,
            .name = "DBComboBox_LX",
            .choices = choicesOf(QStringList{"零售", "批发"})};
}

DocumentLayout salesLayout() {
    DocumentLayout layout{.sums = {"XS", "JE", "SE", "HJ", "ZKJE", "XSCB", "XSML", "JS", "SS"},
                          .amountField = "YJS",
                          .partners = "KH",
                          .posts = "销售岗",
                          .logged = true};
    layout.keys.insert(
        {{162, {"JBRBM"}}, {171, {"LX"}}, {312, {"SK"}}, {405, {"XS", KeyTarget::CellButton}}});
    return layout;
}

// Opens a package of the current line's drug, whose place the loose units take. Those that were lacking are
// on the sale already. True when it remains to be said how many of them are sold.
static bool sellLoose(QWidget* owner, Sale& sale, Asker& asker) {
    requireFilled(sale.head(), "BMBM", "部门");
    const Row package = sale.lines.current();
    // Without a current line the drug is empty, and the loose units go into the grid as a drug of
    // their own.
    const QString drug = package ? package.text("YPBM") : QString();
    const auto unpacked = unpackQuickly(owner, sale.department(), drug);
    if (!unpacked)
        return false;
    // The package line gives way only if it holds the very drug that was opened and the user may
    // remove drugs. Otherwise it stays and the loose units get a line beside it.
    const bool takesPlace = drug == unpacked->package && sale.mayRemoveDrugs(),
               isPrescribed = takesPlace && package.text("LYLX") == "CFD";
    // A line of the loose drug without a batch was waiting for stock. It takes over the
    // prescription from the package line, which then goes, and followStock lets it use what was
    // just unpacked. Its quantity is known, so false is returned and nobody is asked for it.
    if (const Row lacking = sale.lines.find({{"YPBM", unpacked->loose}, {"CB", "A"}, {"SCPH", ""}})) {
        if (isPrescribed)
            sale.tie(lacking, "CFD", package.text("LYID"), package.integer("LYXH"));
        if (takesPlace)
            sale.removeLine(package);
        sale.followStock();
        return false;
    }
    // Taken before the first change, since takeBack has to restore the lines from here when the
    // entry is given up or fails.
    const auto takeBack = sale.undoing();
    // Kept because XS is set to 0 below and may have to come back.
    const QVariant quantity = package ? package.value("XS") : QVariant();
    try {
        if (takesPlace) // or its prescription would be used up already
            package.set("XS", 0);
        // A new line is needed when the current one must stay, either for good or until its
        // prescription has been handed on. Otherwise the loose drug is entered over the package in
        // the same line.
        if (!drug.isEmpty() && (!takesPlace || isPrescribed))
            sale.appendLine();
        // The entry was not completed, so the zeroed package and any added line are undone, and no
        // quantity is asked for.
        if (!sale.enterDrug(unpacked->loose, DrugEntry::Picked, asker)) {
            takeBack();
            return false;
        }
        const Row loose = sale.lines.current();
        if (loose.text("SCPH") != unpacked->batch && sale.enter(loose, "SCPH", unpacked->batch, asker))
            proposeBatch(loose); // nobody has chosen it: what it lacks may come from the others
        if (isPrescribed) {
            // The tie reads LYID and LYXH from the package line and so has to come before that
            // line is removed.
            sale.tie(loose, "CFD", package.text("LYID"), package.integer("LYXH"));
            sale.removeLine(package);
        } else if (takesPlace && package.text("YPBM") == drug) { // it came with another drug
            package.set("XS", quantity);
        }
    } catch (const Failure&) {
        // The lines are put back first, then the failure goes on to the caller.
        takeBack();
        throw;
    }
    return true;
}

SalesForm::SalesForm(std::unique_ptr<SalesDocument> document, const DocumentLayout& layout, QWidget* parent)
    : GoodsForm(std::move(document), layout, parent) {
    // Only a kept "批发" changes anything; with any other text, or none, the type the document came
    // with stays.
    if (FormDM->DefaultIni.text(code(), "LX") == "批发")
        sales().options.type = "批发";
    commands()->add("tbXF", "view-list-details", "消费[&X]", [this] { showConsumption(); });
    // A return has no prescriptions, no packages to open and no replenishment, so it gets just the
    // button above.
    if (auto* sale = dynamic_cast<Sale*>(&sales())) {
        commands()->add("tbCF", "document-preview", "处方[&I]", [this, sale] { usePrescription(*sale); });
        // unpackQuickly may be unset, and then there is no button for it.
        if (unpackQuickly)
            commands()->add("tbCL", "edit-cut", "拆零[&C]", [this, sale] {
                // Noted before edit runs, because the dialogs inside it take the focus. The cursor
                // goes to XS only if the user was working in the grid.
                const QWidget* place = focusWidget();
                const bool isInGrid = place == grid() || grid()->isAncestorOf(place);
                bool asksQuantity = false;
                edit([&] { asksQuantity = sellLoose(this, *sale, asker()); });
                if (asksQuantity && isInGrid)
                    grid()->focusCell("XS");
            });
        commands()->add("tbBH", "list-add", "补货[&U]", [this] { showKeptReplenishment(this); });
    }
    grid()->textColour = [](const RowView& line, const QString&) {
        // Lines without the field YXFL keep the usual colour.
        return line.has("YXFL") && line.text("YXFL") == "H" ? QColor(Qt::red) : QColor();
    };
    lastPrices_ = addSwitch("使用当前客户最近一次购买价格", "CheckBox_Price", "DJ", false);
    // Without the right the box is hidden but may still be ticked from DefaultIni; takesLastPrice
    // asks for the right again, so that has no effect.
    lastPrices_->setVisible(hasOtherRight("SJTZ"));
    // The stored state was set before the signal is connected, so it has to be carried over by
    // hand.
    sales().options.lastPrices = lastPrices_->isChecked();
    connect(lastPrices_, &QCheckBox::toggled, this, [this](bool on) {
        sales().options.lastPrices = on;
        // Lines already entered are priced again in both directions, when the switch goes on and
        // when it goes off.
        edit([this] { sales().repriceLines(); });
    });
    if (layout.isArranged)
        lineTools()->addWidget(lastPrices_);
}

// The key serves both for reading DefaultIni here and for writing it in keepChoices, so it must
// differ for each switch of a window. The box takes no focus, which leaves the cursor in the grid
// when it is clicked.
QCheckBox* SalesForm::addSwitch(const QString& text, const QString& name, const QString& key, bool preset) {
    auto* box = new QCheckBox(text, this);
    box->setObjectName(name);
    box->setFocusPolicy(Qt::NoFocus);
    box->setChecked(FormDM->DefaultIni.flag(code(), key, preset));
    switches_[key] = box;
    return box;
}

void SalesForm::keepChoices() {
    if (hasOtherRight("CanUsePFJ")) // the others have no choice
        FormDM->DefaultIni.keep(code(), "LX", sales().options.type);
    for (auto [key, box] : switches_.asKeyValueRange())
        FormDM->DefaultIni.keep(code(), key, box->isChecked());
}

void SalesForm::closeEvent(QCloseEvent* event) {
    // The base class may turn the closing down, so the choices are kept only after it has accepted
    // the event.
    GoodsForm::closeEvent(event);
    if (event->isAccepted())
        keepChoices();
}

// --- what is shown

void SalesForm::refresh() {
    GoodsForm::refresh();
    adaptColumns();
}

// Below the quantities of one dose stands that of all doses.
void SalesForm::showCurrentLine() {
    GoodsForm::showCurrentLine();
    QHash<QString, QString> texts;
    // With 7 doses and an XS of 10 in a single line the footer shows 70. For one dose it stays
    // without this text.
    if (sales().isOpen() && sales().doses() > 1)
        texts["XS"] = FormatNumber(FormDM->QtyDecimals, sales().lines.sum("SL"));
    // Stores the new texts and compares them with the former ones in one step, so the grid is
    // touched only when something changed.
    if (std::exchange(footerTexts_, texts) != texts)
        grid()->setFooterTexts(texts);
}

// Storehouses are shown where lines may differ in them.
void SalesForm::adaptColumns() {
    // An audited document shows the storehouses line by line, an open one only if no storehouse is
    // set for the whole of it.
    const bool byLine = sales().isAudited() || !sales().places().hasStorehouse();
    const double doses = sales().isOpen() ? sales().doses() : 1;
    // Runs with each refresh; leaving here when nothing changed keeps the grid from being rebuilt
    // each time.
    if (columnsFor_ == std::pair(byLine, doses))
        return;
    // Needed after columnsFor_ is overwritten: going from 7 doses back to 1 must still reach the
    // caption once.
    const double before = columnsFor_.second;
    columnsFor_ = {byLine, doses};
    for (const char* field : {"CKBM", "CKMC"})
        grid()->changeColumn(field, [&](GridColumn& column) { column.visible = byLine; });
    if (doses > 1 || before > 1) // else it has the title that the user gave it
        grid()->changeColumn("XS", [&](GridColumn& column) {
            // Seven doses give "数量|(7付)"; an empty caption takes the addition away again.
            column.caption = doses > 1 ? "数量|(" + ShortestNumber(doses) + "付)" : QString();
        });
}

void SalesForm::completeReport(Report& report) {
    addSaleValues(report, sales());
}

void SalesForm::showConsumption() {
    if (!sales().isOpen() || (sales().options.atCounter && LacksRight(this, "POS_SEE_XFJL")))
        return;
    perform({}, [this] {
        requireFilled(sales().head(), "DWBM", "客户");
        ShowConsumption(this, sales().head().text("DWBM"));
    });
}

void SalesForm::usePrescription(Sale& sale) {
    // An audited sale can't take a prescription any more; the button then only shows the one it
    // was made from, if there is one.
    if (sale.isAudited() && sale.head().isEmpty("ID_CFD"))
        return void(MsgBox(this, "该单没有引用处方！"));
    if (sale.isAudited())
        return ShowPrescription(this, sale.head().text("ID_CFD"));
    edit([&] {
        // Comes before the choice, which is made by the customer in the header. An empty number
        // means that nothing was chosen.
        sale.requireHeaderForDrugs();
        if (const QString number = ChoosePrescription(this, sale.head().text("DWBM")); !number.isEmpty())
            sale.takePrescription(number, asker_);
    });
}

// --- lines

void SalesForm::lineButton(const Row& line, const QString& field) {
    // These two go on before requireDrug, since the button in an empty YPBM is how a drug gets
    // into the line.
    if (field == "YPBM" || field == "CKBM")
        return GoodsForm::lineButton(line, field);
    sales().requireDrug(line);
    // Only lines with CB "A" have batches to choose from. For the others the button does nothing,
    // and neither does XS without JG.
    if (field == "SCPH" && line.text("CB") == "A") {
        if (const auto batch = ChooseBatch(this, sales().stockDepartment(), {}, line.text("YPBM"), code(),
                                           seesStock(sales())))
            sales().chooseBatch(line, batch->batch, batch->storehouse);
    } else if (field == "XS" && line.flag("JG")) {
        enterCodes(line);
    }
}

QStringList SalesForm::pickDrugs() {
    return ChooseStockDrugs(this, {.department = sales().stockDepartment(),
                                   .priceColumn = sales().priceColumn(),
                                   .documentKind = code()});
}

void SalesForm::enterCodes(const Row& line) {
    enterOutgoingCodes(line);
}

// --- hot keys

void SalesForm::runCommand(int command) {
    // A document that can't be changed leaves all keys to the base class, so none of the cases
    // below needs to check for it.
    if (!canEdit())
        return GoodsForm::runCommand(command);
    switch (command) {
    case 406:
        return enterDiscount();
    case 407:
        return enterDoses();
    case 408:
        return readMemberCard();
    case 430:
        return signLowerPrices();
    case 410:
        if (const RowView line = sales().lines.current(); line && seesStock(sales()))
            ShowDrugRecords(this, DrugRecords::Distribution,
                            {.drug = line.text("YPBM"), .drugName = line.text("YPMC")});
        // The key counts as handled even when there was no line or no right to see the stock, so
        // the base class does not get it.
        return;
    }
    GoodsForm::runCommand(command);
}

void SalesForm::signLowerPrices() {
    auto* sale = dynamic_cast<Sale*>(&sales());
    // The sale is saved first, and the signature is asked for only if that succeeded. On a return
    // the key does nothing.
    if (sale && performSave("保存失败！", [&] { sale->save(SaveMode::BeforeOutput); }))
        edit([&] { askForSignedDiscount(this, *sale); });
}

void SalesForm::enterDoses() {
    const auto typed = InputValue(this, "付(副)数", "请输入付(副)数：", ShortestNumber(sales().doses()));
    if (!typed)
        return;
    // Typed text that is no number, 0 or less becomes 1, and so does 0.5. The value goes through
    // enter like one typed into the header, so that fieldChanged works out the lines again.
    edit([&] { sales().enter("FS", ShortestNumber(std::max(1.0, RoundMoney(typed->toDouble()))), asker_); });
}

void SalesForm::readMemberCard() {
    perform({}, [this] {
        // Without a card nothing is changed. The refresh below stands outside perform and follows
        // in either case.
        if (const auto card = askMemberCard(this))
            sales().enterCard(card->member, card->number, asker_);
    });
    refresh();
}
