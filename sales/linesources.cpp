// The lines of a sale that come from an order, another slip, a workbook or a prescription. They join no
// promotion and no kit.
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"
#include "documents/sources.h"
#include "masterdata/lookup/availablestock.h"
#include "sales/prescriptions/states.h"
#include "sales/sale.h"
#include "sales/saleasker.h"

#include <QScopedValueRollback>

static bool isOrdered(const RowView& line) {
    return line.text("LYLX") == "XDD";
}

static void leaveOutOfPromotions(const Row& line) {
    line.set("ZPCX", "");
    line.set("KB", "F");
}

// A slip belongs to one customer, and an order is delivered to whom it is for, as it was made.
void Sale::takeCustomerOf(const QString& order, Asker& asker) {
    Database& database = *FormDM->MainConnection;
    requireSource(database, kind.code, "XDD", order);
    if (database.value("select count(*) from XDD_MX where ID = ? and WFSL > 0", {order}).toInt() == 0)
        throw Failure("该销售订货单已全部发货！");
    const Dataset found = keyedRows(database, "XDD_ZB", {{order}});
    const QString customer = found.at(0).text("DWBM");
    if (customer != head().text("DWBM")) {
        if (hasLines())
            throw Failure("该订货单的客户是[" + found.at(0).text("DWMC") + "]，不能加入其他客户的单据！");
        if (!enterPartner(customer, false, asker))
            throw Failure("已取消！");
        // Reserved where it was ordered, whatever shop deals with him by now.
        if (const QString shop = found.at(0).text("BMBM"); shop != department())
            setDepartment(shop);
    }
    if (!hasLines() && department() == found.at(0).text("BMBM") && choosesHandler())
        setHandler(found.at(0).text("JBRBM")); // who took the order, not the customer's liaison
    // Whoever delivers it needn't be allowed to choose.
    if (const QString type = found.at(0).text("LX"); !hasLines() && type != head().text("LX")) {
        const QScopedValueRollback usual(options.type);
        head().set("LX", type);
        fieldChanged("LX");
    }
}

// As long as each has its part of all that was sold: a gift may be one for all.
static double dosesOfSlip(const QString& number) {
    Database& database = *FormDM->MainConnection;
    const double doses = database.value("select FS from XSD_ZB where ID = ?", {number}).toDouble();
    const Dataset sold = database.select("select SL from XSD_MX where ID = ?", {number}, "XSD_MX");
    for (int i = 0; i < sold.count() && doses > 1; ++i) {
        const double quantity = sold.at(i).number("SL");
        if (snapped(doses * RoundDecimals(FormDM->QtyDecimals, quantity / doses) - quantity) != 0)
            return 1;
    }
    return std::max(1.0, doses);
}

void Sale::copyLines(const QString& code, const QString& number, Asker& asker) {
    const bool isOrder = code == "XDD";
    const double before = doses();
    if (isOrder)
        takeCustomerOf(number, asker);
    else if (!hasLines() && doses() == 1) // or all of them would look like one
        enter("FS", ShortestNumber(dosesOfSlip(number)), asker);
    const char* quantity = isOrder ? "WFSL" : "SL";
    const auto fill = [&](const Row& line, const RowView& original) {
        leaveOutOfPromotions(line);
        if (isOrder) {
            tie(line, code, original);
            replacePrescribed(original);
        }
        const double wanted = original.number(quantity), count = wanted / doses();
        if (!isOrder && !mayChange(line.column("DJ"))) { // what others agreed on is for them
            if (original.flag("ZP") && !line.flag("ZP"))
                return lines.remove(line); // and what was given away isn't sold
            priceLine(line);
            return placeQuantity(line, count, saleableBatches(line));
        }
        line.copyFrom(original, {"ZP", "DZ", "JF", "YJ", "YJ_HS", "ZK", "RT", "DJ", "DJ_HS", "DJ_LSJ"});
        if (isOrder) // what was allowed when it was agreed
            line.set("DJ_ZDJ", original.value("DJ_ZDJ"));
        if (wanted == original.number("SL"))
            placeAgreed(line, count, saleableBatches(line), original);
        else
            placeQuantity(line, count, saleableBatches(line));
    };
    copyEachLine(code, number, asker, fill, quantity);
    if (!hasLines() && doses() != before) // nothing came that needs them
        enter("FS", ShortestNumber(before), asker);
    enforceLimits();
}

// What was ordered is delivered once, however the prescription for it got here first. More may be prescribed.
void Sale::replacePrescribed(const RowView& ordered) {
    double replaced = ordered.number("WFSL") / doses();
    for (int i = lines.count() - 1; i >= 0 && replaced > 0; --i) {
        const Row line = lines.at(i);
        if (line.text("LYLX") != "CFD" || line.text("YPBM") != ordered.text("YPBM"))
            continue;
        const double prescribed = line.number("XS");
        if (snapped(prescribed - replaced) <= 0) {
            GoodsDocument::removeLine(line);
        } else {
            line.set("XS", snapped(prescribed - replaced));
            refuse(priceQuantity(line));
            CalcSalesLinePackages("XS", line, lineRules(), doses());
        }
        replaced = snapped(replaced - prescribed);
    }
}

// What was delivered once can be corrected, also when the rest has been given up.
void Sale::requireOpenOrders() const {
    QStringList orders;
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView line = lines.at(i); isOrdered(line) && !wasBooked(line))
            orders << line.text("LYID");
    orders.removeDuplicates();
    for (const QString& order : std::as_const(orders))
        requireSource(*FormDM->MainConnection, kind.code, "XDD", order);
}

void Sale::takeImported(const Row& line, const RowView& drug) {
    leaveOutOfPromotions(line);
    const bool byPackages = line.number("XS") == 0 && line.number("JS") + line.number("SS") > 0;
    if (line.isEmpty("XS") && !byPackages)
        line.set("XS", 1);
    CalcSalesLinePackages(byPackages ? "SS" : "XS", line, lineRules(), doses());
    if (line.number("XS") < 0)
        throw Failure("[数量]不能小于零！");
    line.set("SL", RoundDecimals(FormDM->QtyDecimals, line.number("XS") * doses()));
    if (line.number("ZK") == 0)
        line.set("ZK", line.flag("DZ") ? discount_ : 100);
    const QString price = typedPrice(), sum = typedAmount();
    if (line.isEmpty(sum) && !line.isEmpty("JE")) // many workbooks name the tax apart
        line.set(sum, line.number("JE") + line.number("SE"));
    const double amount = line.number(sum);
    const bool isGift = amount == 0; // whatever it would cost otherwise
    if (!line.isEmpty(sum) && (isGift || line.number(price) == 0) && line.number("SL") != 0)
        line.set(price, amount / line.number("SL"));
    if (line.isEmpty(price)) // 0 is a price, too
        priceLine(line);
    else
        refuse(CalcSalesLineAmounts(price, line, lineRules()));
    if (amount != 0) { // however it was rounded
        line.set(sum, amount);
        refuse(CalcSalesLineAmounts(sum, line, lineRules()));
    }

    if (line.isEmpty("SCPH")) {
        const Dataset batches = saleableBatches(line);
        const bool isSpread = doses() == 1 && !batches.isEmpty(); // by followStock()
        return isSpread ? takeBatch(line, batches.at(0), FormDM->AllowNegativeStock)
                        : takeStock(line, batches);
    }
    keepBatch(line);
    if (const Dataset stock = batches_.stockOf(line, line.text("SCPH")); !stock.isEmpty())
        return takeBatch(line, stock.at(0), true);
    places_.complete(line);
    line.set("CBJJ", drug.number("JJ"));
}

void Sale::takePrescription(const QString& number, Asker& asker) {
    requireHeaderForDrugs();
    renewPromotions();
    Database& database = *FormDM->MainConnection;
    const Dataset found = keyedRows(database, "CFD_ZB", {{number}});
    if (found.isEmpty() || stateOf(found.at(0)) != ReviewState::Passed)
        throw stateHasChanged();
    const RowView prescription = found.at(0);
    if (lines.sum("SL") != 0 && !mayRemoveDrugs())
        refuse(otherRefusal("POS_DeleteYP"));
    Dataset prescribed;
    prescribed.open(database, "CFD_MX", "ID = ? and SL > 0", {number}, "XH");
    const Dataset drugs = drugsOf(prescribed);
    if (const QStringList others = notPrescribed(drugs);
        !others.isEmpty() && !asker.confirm("[" + others.join("]、[") +
                                            "]不在该处方中，将从本单中删除，需要时请重新录入。\n"
                                            "您确信要引用该处方吗？"))
        return;
    const std::optional<Buyer> buyer = buyerOf(prescription, drugs, asker);
    if (!buyer)
        return;
    // Should it be refused, a sale that isn't anybody else's yet goes on with this patient.
    if (lines.sum("SL") == 0 && head().isEmpty("ID_CFD"))
        nameBuyer(*buyer);

    const auto takeBack = undoing();
    if (!dropSignature(asker))
        return;
    try {
        for (int i = lines.count() - 1; i >= 0; --i)
            if (!isOrdered(lines.at(i)))
                GoodsDocument::removeLine(lines.at(i));
        dropPrescriptions();
        nameBuyer(*buyer);
        requireSource(database, kind.code, "CFD", number);
        addSource(sources, kind.code, this->number(), "CFD", number);
        markSources(head(), kind.code, sources);
        markup_ = prescription.number("BL");
        leaveOutOrdered(prescribed);
        addLines(prescribed, drugs);
    } catch (const Failure&) {
        takeBack();
        throw;
    }
}

// What was ordered is delivered as it was agreed, however the prescription for it got here later.
void Sale::leaveOutOrdered(Dataset& prescribed) const {
    for (int i = 0; i < lines.count(); ++i) {
        double ordered = lines.at(i).number("XS");
        for (int j = prescribed.count() - 1; j >= 0 && ordered > 0; --j) {
            const Row wanted = prescribed.at(j);
            if (wanted.text("YPBM") != lines.at(i).text("YPBM"))
                continue;
            const double covered = std::min(ordered, wanted.number("SL"));
            ordered = snapped(ordered - covered);
            wanted.set("SL", snapped(wanted.number("SL") - covered));
            if (wanted.number("SL") == 0)
                prescribed.remove(wanted);
        }
    }
}

// Also one that no line was copied from, because it was generated for the sale or handed in after it.
void Sale::dropPrescriptions() {
    for (int i = sources.count() - 1; i >= 0; --i)
        if (sources.at(i).text("LYLX") == "CFD")
            sources.remove(sources.at(i));
    markSources(head(), kind.code, sources);
    markup_ = 0;
}

// What somebody has put on the sale besides, and would go without a word.
QStringList Sale::notPrescribed(const Dataset& drugs) const {
    QStringList names;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        const bool isEntered = !line.isEmpty("YPBM") && givenWith(line).isEmpty() && !isOrdered(line);
        if (isEntered && !drugs.find({{"BM", line.text("YPBM")}}) && !names.contains(line.text("YPMC")))
            names << line.text("YPMC");
    }
    return names;
}

// The patient goes with his prescription, and so does what it adds to each price.
void Sale::sourceDropped(const QString& sourceKind) {
    if (sourceKind != "CFD")
        return;
    forgetBuyer();
    if (std::exchange(markup_, 0) == 0)
        return;
    for (int i = 0; i < lines.count(); ++i) // also to what was entered besides
        if (const Row line = lines.at(i); !line.isEmpty("YPBM") && followsCustomer(line))
            priceLine(line);
}

// The patient, unless a drug needs an identity that the prescription lacks.
std::optional<Buyer> Sale::buyerOf(const RowView& prescription, const Dataset& drugs, Asker& asker) const {
    const RowView limited = drugs.find({{"TSFL", ephedrine}});
    if (limited && prescription.isEmpty("SFZH"))
        return SaleAsker::of(asker).identifyBuyer(head().text("DWBM"), limited.text("MC"),
                                                  ShortestNumber(ephedrineLimit) + limited.text("JLDW"));
    return Buyer{prescription.text("XM"), prescription.text("SFZH"), prescription.text("DH"),
                 prescription.text("DZ")};
}

void Sale::addLines(const Dataset& prescribed, const Dataset& drugs) {
    for (int i = 0; i < prescribed.count(); ++i) {
        const RowView wanted = prescribed.at(i), drug = drugs.find({{"BM", wanted.text("YPBM")}});
        if (!drug)
            throw Failure(wanted.text("YPMC") + "：[药品资料]中没有该药品！");
        addPrescribed(drug, wanted);
    }
    for (int i = 0; i < lines.count(); ++i)
        refuse(purchaseLimitRefusal(lines.at(i)));
    ensureLine();
    goToLine(0);
    allLinesChanged(); // what was taken off for the lines before goes with them
}

void Sale::addPrescribed(const RowView& drug, const RowView& prescribed) {
    requireSaleable(drug);
    const Row line = appendLine();
    beginLine(line, drug);
    tie(line, "CFD", prescribed);
    leaveOutOfPromotions(line);
    if (options.atCounter)
        line.set("KCSL", availableStock(drug.text("BM"), stockDepartment()));
    priceLine(line);
    // Where no batch can be sold, the line gets none.
    Dataset batches = saleableBatches(line);
    batches.setFilter([](const RowView& stock) {
        return stock.number("KYSL") > 0 && stock.integer("ZT") != 1 && !isExpired(stock);
    });
    placeQuantity(line, prescribed.number("SL"), batches);
}
