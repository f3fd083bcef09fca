/*
 * Describes two registers as data, one for filling a drawer and one for clearing it, each with a
 * form and a list on the same table. Both take the drug's particulars and GJQY into the record,
 * while the storage conditions CCTJ are looked up in the drug file whenever the list is read.
 */
#include "gsp/registers/registers.h"

// Who filled or emptied the drawers of herbal pieces, and who checked it.

static const QualityRecordKind filling = {
    .name = "TFormGSP_ZYYPZDFHJL_Add",
    .caption = "中药饮片装斗复核记录",
    .table = "GSP_ZYYPZDFHJL",
    .boxes = {{"YPBM", "YPMC"},
              {"TYMC", "CDMC"},
              {"SCCJ", "SCPH"},
              {"GJQY", "ZDSL"},
              {"ZLZK", "ZDRQ"},
              {"ZDR", "FHR"},
              {across("BZ")}},
    .required = {"BMBM", "YPBM", "YPMC", "ZDSL"},
    .offers = {{"ZLZK", always({"合  格", "不合格"})}, {"ZDR", storekeepers()}, {"FHR", storekeepers()}},
    .drug = {.fields = {"YPMC", "TYMC", "CDMC", "SCCJ"}, .quantity = "ZDSL", .batch = {"GJQY"}},
};

// CCTJ isn't a field of the record, so the query fetches it by the drug's code. As a subquery it
// leaves the row in the list with an empty CCTJ if the code isn't on file, where an inner join
// would drop the row.
const QualityListKind fillings = {
    .name = "TFormGSP_ZYYPZDFHJL_List",
    .caption = "中药饮片装斗复核记录",
    .table = "GSP_ZYYPZDFHJL",
    .columns = {"BMMC", hidden("YPBM"), wide("YPMC"), "TYMC", "CDMC", wide("SCCJ"), "CCTJ", "GJQY", "SCPH",
                "ZDSL", "ZLZK", "ZDRQ", "ZDR", "FHR", "CZY", wide("BZ")},
    .date = "ZDRQ",
    .report = "ZYYPZDFHJL",
    .select = "select Z.*, (select CCTJ from BM_YP where BM = Z.YPBM) as CCTJ from GSP_ZYYPZDFHJL Z",
    .record = &filling,
};

// No quantity is named for the drug, unlike for the filling: what is required instead of ZDSL is
// the reason, QDYY.
static const QualityRecordKind clearing = {
    .name = "TFormGSP_ZYYPQDFHJL_Add",
    .caption = "中药饮片清斗复核记录",
    .table = "GSP_ZYYPQDFHJL",
    .boxes = {{"YPBM", "YPMC"},
              {"TYMC", "CDMC"},
              {"SCCJ", "SCPH"},
              {"GJQY", "QDRQ"},
              {"QDYY", "SFCD"},
              {"QDR", "FHR"},
              {across("BZ")}},
    .required = {"BMBM", "YPBM", "YPMC", "QDYY"},
    .offers = {{"SFCD", always({"是", "否"})}, {"QDR", storekeepers()}, {"FHR", storekeepers()}},
    .drug = {.fields = {"YPMC", "TYMC", "CDMC", "SCCJ"}, .batch = {"GJQY"}},
};

// Dated by QDRQ, with CCTJ fetched as for the fillings; it always shows the present entry of the
// drug file, not that of the day of clearing.
const QualityListKind clearings = {
    .name = "TFormGSP_ZYYPQDFHJL_List",
    .caption = "中药饮片清斗复核记录",
    .table = "GSP_ZYYPQDFHJL",
    .columns = {"BMMC", hidden("YPBM"), wide("YPMC"), "TYMC", "CDMC", wide("SCCJ"), "CCTJ", "GJQY", "SCPH",
                "QDRQ", wide("QDYY"), "SFCD", "QDR", "FHR", "CZY", wide("BZ")},
    .date = "QDRQ",
    .report = "ZYYPQDFHJL",
    .select = "select Z.*, (select CCTJ from BM_YP where BM = Z.YPBM) as CCTJ from GSP_ZYYPQDFHJL Z",
    .record = &clearing,
};
