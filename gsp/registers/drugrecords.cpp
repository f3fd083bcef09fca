/*
 * Describes five registers as pure data, each as a pair of constants: a record kind for the entry
 * form and a list kind for the overview of the same table. The list keeps the address of its
 * record, so the record is defined first and must live as long as the program. Field names tie the
 * parts together: boxes, required fields, drug fields and list columns have to be spelled alike.
 * The loss approval alone has code of its own, which guards the signature in FZR when the record
 * is opened to change and when a field is altered.
 */
#include "core/rules/names.h"
#include "gsp/registers/registers.h"

// Drugs that came back, were called back or must not be sold.

static const QualityRecordKind recovery = {
    .name = "TFormGSP_GQYPHSDJB_Add",
    .caption = "过期药品回收登记",
    .table = "GSP_GQYPHSDJB",
    .boxes = {{"YPBM", "YPMC"},
              {"TYMC", "YPGG"},
              {"JXMC", "SCCJ"},
              {"SCPH", "YXQZ"},
              {"JLDW", "SL"},
              {"HSRQ", "ZSFS"},
              {"JBR", "YS"},
              {"DZ", "BZ"}},
    .required = {"BMBM", "YPBM", "YPMC", "SL"},
    .offers = {{"ZSFS", always({"现金结算", "药品兑换", ""})}},
    .drug = {.fields = {"YPMC", "YPGG", "JXMC", "SCCJ", "TYMC", "JLDW"}, .quantity = "SL", .batch = {"YXQZ"}},
};

// The date is HSRQ, one of the boxes in the record, so a field renamed there has to be renamed
// here in both the columns and the date. The same holds for the table name, which stands in the
// record and in the list separately.
const QualityListKind recoveries = {
    .name = "TFormGSP_GQYPHSDJB_List",
    .caption = "过期药品回收登记表",
    .table = "GSP_GQYPHSDJB",
    .columns = {"BMMC", "HSRQ", "YPBM", wide("YPMC"), "TYMC", "YPGG", "JXMC", wide("SCCJ"), "SCPH", "YXQZ",
                "JLDW", "SL", "ZSFS", "JBR", "YS", "DZ", wide("BZ"), "CZY"},
    .date = "HSRQ",
    .report = "GQYPHSDJB",
    .record = &recovery,
};

// Takes the drug's own particulars but names neither a quantity nor batch fields, unlike the
// recovery above. SCPH is therefore an ordinary box here, and so are the counts QYS and BHGS.
static const QualityRecordKind foreignMatterCheck = {
    .name = "TFormGSP_KJYWJCJL_Add",
    .caption = "可见异物检查记录",
    .table = "GSP_KJYWJCJL",
    .boxes = {{"YPBM", "YPMC"},
              {"YPGG", "JXMC"},
              {"SCCJ", "JLDW"},
              {"SCPH", "QYS"},
              {"GZD", "BHGS"},
              {"JCR", "JCRQ"},
              {across("JCJG")},
              {"FCR", "FCRQ"},
              {across("FCJG")},
              {across("CLYJ")}},
    .required = {"BMBM", "YPBM", "YPMC"},
    .drug = {{"YPMC", "YPGG", "JXMC", "SCCJ", "JLDW"}},
};

// YPBM stays among the columns although it is hidden, so the row still carries the drug's code
// beside its name.
const QualityListKind foreignMatterChecks = {
    .name = "TFormGSP_KJYWJCJL_List",
    .caption = "可见异物检查记录",
    .table = "GSP_KJYWJCJL",
    .columns = {"BMMC", hidden("YPBM"), wide("YPMC"), "YPGG", "JXMC", wide("SCCJ"), "JLDW", "SCPH", "QYS",
                "GZD", "BHGS", "JCR", "JCRQ", "JCJG", "FCR", "FCRQ", "FCJG", wide("CLYJ"), "CZY"},
    .date = "JCRQ",
    .report = "KJYWJCJL",
    .record = &foreignMatterCheck,
};

// GHDW stands both among the drug's fields and among those of the batch. Whatever is named under
// drug also has a box above; a field added to one of these lists needs its box and its column in
// the table, too.
static const QualityRecordKind unfitDrug = {
    .name = "TFormGSP_BHGYPCLJL_Add",
    .caption = "不合格药品处理记录",
    .table = "GSP_BHGYPCLJL",
    .boxes = {{"YPBM", "YPMC"},
              {"TYMC", "YPGG"},
              {"JXMC", "CDMC"},
              {"SCCJ", "PZWH"},
              {"GHDW", "CPBZ"},
              {"JLDW", "SL"},
              {"SCPH", "YXQZ"},
              {"SCRQ", "GJRQ"},
              {"CLRQ"},
              {across("CLYY")},
              {across("CLYJ")},
              {"FZR", "JBR"}},
    .required = {"BMBM", "YPBM", "YPMC", "SL"},
    .drug = {.fields = {"YPMC", "YPGG", "JXMC", "CDMC", "SCCJ", "TYMC", "CPBZ", "PZWH", "GHDW", "JLDW"},
             .quantity = "SL",
             .batch = {"YXQZ", "SCRQ", "GJRQ", "GHDW"}}, // seldom is all of it unfit
};

// The period goes by CLRQ and not by the other dates in the row, SCRQ, GJRQ and YXQZ, which belong
// to the goods.
const QualityListKind unfitDrugs = {
    .name = "TFormGSP_BHGYPCLJL_List",
    .caption = "不合格药品处理记录",
    .table = "GSP_BHGYPCLJL",
    .columns = {"BMMC", hidden("YPBM"), wide("YPMC"), "TYMC",       "YPGG", "JXMC", "CDMC", wide("SCCJ"),
                "PZWH", "GHDW",         "CPBZ",       "JLDW",       "SL",   "SCPH", "YXQZ", "SCRQ",
                "GJRQ", "CLRQ",         wide("CLYY"), wide("CLYJ"), "FZR",  "JBR",  "CZY"},
    .date = "CLRQ",
    .report = "BHGYPCLJL",
    .record = &unfitDrug,
};

// Once the head has signed, only he can change the record.
static QString lockOfSigner(const RowView& approval) {
    // An empty answer means that the record is open, any other text is the reason shown for the
    // lock. With FZR blank or holding the user's own name the answer is empty; with a colleague's
    // name there, the message names him.
    const QString signer = approval.text("FZR");
    return signer.isEmpty() || isOwnName(signer) ? QString()
                                                 : "该记录已由[" + signer + "]签字，不能修改或删除！";
}

// Whoever signs does so for what he sees.
static void forgetSigner(const Row& approval, const QString& field) {
    // A change of FZR itself is left out, or the name of another person just entered there would
    // be wiped at once. If the user has signed himself and then corrects BSZE, his signature
    // stays; if the name there is somebody else's, the same correction clears it.
    if (field != "FZR" && !isOwnName(approval.text("FZR")))
        approval.set("FZR", {});
}

// FZR can't be typed: it is filled through the button, which asks for the signer by askSigner. The
// lock and the change handler both read this field, so they have to be adapted together if the
// signature moves to another one. BMBM is required although no box shows it.
static const QualityRecordKind lossApproval = {
    .name = "TFormGSP_BHGYPBSSPB_Add",
    .caption = "不合格药品报损审批表",
    .table = "GSP_BHGYPBSSPB",
    .boxes = {{"BGRQ",
               FieldBox{.field = "FZR", .button = "btSign", .buttonText = "签字", .pickedOnly = true}},
              {"BSZS", "BSZE"},
              {memo("BSYY")},
              {memo("BGYYJ")},
              {memo("ZGYYJ")}},
    .required = {"BSZS", "BSZE", "BMBM"},
    .pickers = {{"FZR", [](QWidget* owner,
                           const RowView& approval) { return askSigner(owner, approval, "负责人"); }}},
    .changed = forgetSigner,
    .lock = lockOfSigner,
};

// Shows the two opinions wide and keeps the reason BSYY in the row without showing it. The filter
// reads the same FZR that decides about the lock.
const QualityListKind lossApprovals = {
    .name = "TFormGSP_BHGYPBSSPB_List",
    .caption = "不合格药品报损审批表",
    .table = "GSP_BHGYPBSSPB",
    .columns = {"BMMC", "BGRQ", "BSZS", "BSZE", hidden("BSYY"), wide("BGYYJ"), wide("ZGYYJ"), "FZR", "CZY"},
    .date = "BGRQ",
    .report = "BHGYPBSSPB",
    .filters = {{.name = "Edit1", .caption = "负责人：", .column = "FZR", .isPerson = true}},
    .record = &lossApproval,
};

// What is destroyed has left the stock before.
static const QualityRecordKind destruction = {
    .name = "TFormGSP_BFYPXHB_Add",
    .caption = "报废药品销毁表基本信息",
    .table = "GSP_BFYPXHB",
    .boxes = {{"YPBM", "YPMC"},
              {"TYMC", "YPGG"},
              {"JXMC", "SCCJ"},
              {"SCPH", "YXQZ"},
              {"JLDW", "SL"},
              {"XHFS", "XHRQ"},
              {across("XHDD")},
              {"XHRY", "JDRY"}},
    .required = {"BMBM", "YPBM", "YPMC", "SL"},
    .offers = {{"XHFS", storedIn("GSP_BFYPXHB", "XHFS")}},
    .drug = {.fields = {"YPMC", "YPGG", "JXMC", "SCCJ", "TYMC", "JLDW"}, .quantity = "SL", .batch = {"YXQZ"}},
};

// Reads the table that also feeds the record's offers for XHFS: what was entered there before is
// proposed again, so there is no fixed list of methods to maintain.
const QualityListKind destructions = {
    .name = "TFormGSP_BFYPXHB_List",
    .caption = "报废药品销毁表",
    .table = "GSP_BFYPXHB",
    .columns = {"BMMC", hidden("YPBM"), wide("YPMC"), "TYMC", "YPGG", "JXMC", wide("SCCJ"), "SCPH", "YXQZ",
                "JLDW", "SL", "XHFS", "XHRQ", "XHDD", "XHRY", "JDRY", "CZY"},
    .date = "XHRQ",
    .report = "BFYPXHB",
    .record = &destruction,
};
