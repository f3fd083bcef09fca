/*
 * Fills in, checks and stores the patient and prescriber fields of a prescription heading. Most
 * functions work on a row the caller holds and change it only in memory; the writes to the
 * database are the saved choice entries, the default prescription and the corrected heading.
 * Taking a patient also derives the age, and the lone choices draw on the same lists that a field
 * offers.
 */
#include "sales/prescriptions/heading.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "documents/document.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/patterns.h"
#include "sales/prescriptions/states.h"

void takePatient(const Row& heading, const QString& customer) {
    const Dataset found = keyedRows(*FormDM->MainConnection, "BM_WLDW", {{customer}});
    if (found.isEmpty())
        return;
    const RowView patient = found.at(0);
    heading.copyFrom(patient, {"BM", "DZ", "SR"});
    heading.set("XM", patient.text("MC"));
    heading.set("SFZH", patient.text("SFZ"));
    // Both numbers go into one field, cut to its width; trimming removes the blank that is left
    // when one of them is missing.
    heading.set("DH",
                (patient.text("DH") + " " + patient.text("SJ")).trimmed().left(heading.column("DH").width));
    // A sex already entered stays when the customer's record has none.
    if (!patient.isEmpty("XB"))
        heading.set("XB", patient.text("XB"));
    // Must come after SR has been copied, which the age is reckoned from.
    takeAge(heading);
}

// Whole years, cut off and not rounded: 10000 days are 27.4 years and give 27. A date that can't
// be read or lies after the business date leaves NL as it was.
void takeAge(const Row& heading) {
    const QDate birth = QDate::fromString(heading.text("SR"), "yyyy-M-d");
    if (birth.isValid() && birth <= FormDM->BusinessDate)
        heading.set("NL", QString::number(int(double(birth.daysTo(FormDM->BusinessDate)) / 365.25)));
}

QStringList choicesFor(const QString& field, const QString& department) {
    struct Source {
        QString list, post; // of BM_CF and BM_YG
    };
    // A field may have a list, a post or both; one that isn't named here gets an empty source and
    // so no choices.
    static const QHash<QString, Source> sources = {{"CFLY", {"LY"}},
                                                   {"CFLX", {"LX"}},
                                                   {"BZ", {"BZ"}},
                                                   {"CFYS", {"CF", "处方开据岗"}},
                                                   {"TPRY", {"TP", "处方调配岗"}},
                                                   {"SFYS", {{}, reviewingPost}}};
    QStringList names;
    const auto add = [&](const QString& sql, const QVariantList& values) {
        const Dataset found = FormDM->MainConnection->select(sql, values);
        for (int i = 0; i < found.count(); ++i)
            names << found.at(i).text("MC");
    };
    const Source source = sources.value(field);
    if (!source.list.isEmpty())
        add("select MC from BM_CF where BM = ? order by XH", {source.list});
    // Only staff of this department whose QY_FLAG is set are offered, after the kept entries.
    if (!source.post.isEmpty())
        add("select MC from BM_YG where BMBM = ? and GW like ? escape '!' and QY_FLAG = 'T' order by BM",
            {department, containing(source.post)});
    return names;
}

void saveChoices(Dataset& entries) {
    // All rows are checked before the transaction starts, so one blank name keeps everything from
    // being stored. Spaces alone count as blank.
    for (int i = 0; i < entries.count(); ++i)
        if (entries.at(i).text("MC").trimmed().isEmpty())
            throw CheckFailure("当前行[名称]还没有填呢！", "MC", i);
    FormDM->MainConnection->write([&](Transaction& transaction) { entries.apply(transaction); });
}

void takeLoneChoices(const Row& heading, const QStringList& fields, const QString& department) {
    for (const QString& field : fields)
        if (const QStringList names = choicesFor(field, department);
            names.size() == 1 && heading.isEmpty(field))
            heading.set(field, names.first().left(heading.column(field).width));
}

Dataset defaultPrescription(Database& database) {
    return keyedRows(database, "CFD_ZB", {{database.value("select DEFAULT_CFD from GG_XTBL")}});
}

void setDefaultPrescription(const QString& number) {
    // There is no condition, as GG_XTBL is used as a table with a single row.
    FormDM->MainConnection->execute("update GG_XTBL set DEFAULT_CFD = ?", {number});
}

// For animals the kind of animal takes the place of sex and telephone number.
void requireComplete(const RowView& heading, bool forAnimals) {
    requireFilled(heading, "XM", "姓名");
    if (forAnimals) {
        requireFilled(heading, "CB", "畜别");
    } else {
        requireFilled(heading, "XB", "性别");
        requireFilled(heading, "DH", "联系电话");
    }
    requireFilled(heading, "CFLY", "处方来源");
    requireFilled(heading, "CFLX", "处方类型");
    requireFilled(heading, "CFYS", "处方医师");
    requireFilled(heading, "TPRY", "调配人员");
}

void correctHeading(Dataset& heading) {
    refuse(otherRefusal("CFTZ"));
    const RowView row = heading.current();
    requireComplete(row, isVeterinary());
    const auto isHerbal = [](const QVariant& type) { return type.toString().contains("中药"); };
    // Compares the type now in the row with the stored one. After a passed review, a change into
    // or out of the herbal types is refused, while one between two other types goes through.
    if (stateOf(row) == ReviewState::Passed && isHerbal(row.value("CFLX")) != isHerbal(row.stored("CFLX")))
        throw CheckFailure("该处方已由[" + row.text("SFYS") + "]审核，不能改为[" + row.text("CFLX") + "]！",
                           "CFLX"); // which another pharmacist reviews
    FormDM->MainConnection->write([&](Transaction& transaction) { heading.apply(transaction); });
}
