/*
 * Follows one unpacked batch through the sales that use it up: the unpacking fills the first row,
 * and each later row is one sale. An empty table is built first from columns of existing tables,
 * then a query supplies the sales in order of date. A running remainder ties the rows together,
 * and the sale that brings it to zero or below ends the trace.
 */
#include "gsp/registers/splittrace.h"

#include "core/data/database.h"
#include "core/rules/context.h"
#include "masterdata/lookup/places.h"

#include <cmath>

static Dataset emptyTrace() {
    const Dataset line = Dataset::ofTable("XSD_MX"), drug = Dataset::ofTable("BM_YP");
    QList<Column> columns;
    // `like` is taken by value, so renaming it leaves `day`, `text` and `quantity` fit for the
    // next use.
    const auto add = [&](Column like, const char* name, const char* caption) {
        like.name = name;
        like.caption = caption;
        like.shown = 0;
        columns << like;
    };
    const Column day = line.column("YXQZ"), text = drug.column("MC"), quantity = line.column("SL");
    add(day, "CLRQ", "拆零日期");
    add(day, "XSRQ", "销售日期");
    columns << line.column("YPBM") << line.column("YPMC") << drug.column("TYMC") << line.column("YPGG")
            << line.column("JXMC") << line.column("SCCJ") << drug.column("PZWH") << line.column("SCPH") << day
            << line.column("JLDW");
    add(quantity, "CLSL", "拆零数量");
    add(quantity, "XSSL", "销售数量");
    add(quantity, "KCSL", "库存数量");
    add(day, "SWRQ", "售完日期");
    add(text, "CLR", "拆零人");
    add(text, "JBR", "经办人");
    add(text, "FHR", "复核人");
    return Dataset(columns);
}

Dataset traceSplitSales(const RowView& unpacking) {
    Dataset trace = emptyTrace();
    if (!unpacking)
        return trace;
    const auto add = [&](const RowView& source, const char* day, const char* quantity, const char* person) {
        const Row row = trace.append();
        row.copyFrom(source);
        // The source may bring such a quantity along; emptying all three leaves just the one set
        // below and, later, the remainder.
        for (const char* other : {"CLSL", "XSSL", "KCSL"})
            row.set(other, {});
        row.set(day, source.date("RQ"));
        row.set(quantity, source.number("SL"));
        row.set(person, source.text("JBRMC"));
        row.set("FHR", source.text("SHR"));
        return row;
    };
    const Row first = add(unpacking, "CLRQ", "CLSL", "CLR");
    double left = std::nearbyint(unpacking.number("SL")); // a half goes to the even neighbour
    if (left > 0)
        first.set("KCSL", left);
    // A sale dated the same as the unpacking counts too. A null SCPH is treated as an empty one,
    // because in SQL null = null would match nothing.
    Condition where = movingStockOf("Z.BMBM", OwningDeptCode(unpacking.text("BMBM")));
    where += {"Z.SH = 'T' and M.SL <> 0 and Z.RQ >= (select RQ from CLD_ZB where ID = ?) and M.YPBM = ? and "
              "coalesce(M.SCPH, '') = coalesce(?, '')",
              {unpacking.text("ID"), unpacking.text("YPBM"), unpacking.text("SCPH")}};
    const Dataset sales = FormDM->MainConnection->select(
        "select Z.RQ, M.YPBM, M.YPMC, Y.TYMC, M.YPGG, M.JXMC, M.SCCJ, Y.PZWH, M.SCPH, M.YXQZ, M.JLDW, M.SL, "
        "Z.JBRMC, Z.SHR "
        "from XSD_ZB Z join XSD_MX M on M.ID = Z.ID join BM_YP Y on Y.BM = M.YPBM where " +
            where.sql + " order by Z.RQ, Z.ID, M.XH",
        where.values, "XSD_MX");
    // With 10 unpacked and sales of 4, 3 and 5, `left` goes 6, 3, -2: the third sale gets SWRQ in
    // place of a remainder, and its row still shows the full 5.
    for (int i = 0; i < sales.count() && left > 0; ++i) {
        const Row row = add(sales.at(i), "XSRQ", "XSSL", "JBR");
        left -= std::nearbyint(row.number("XSSL"));
        if (left > 0)
            row.set("KCSL", left);
        else
            row.set("SWRQ", row.value("XSRQ"));
    }
    trace.setCurrent(first);
    return trace;
}
