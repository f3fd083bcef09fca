#pragma once
#include "core/ui/fieldform.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/search.h"

// A filter of a report: its box, and what the box offers. The request has its value under the box's field.
struct ReportFilter {
    FieldBox box;
    QString preset = {};              // its value in a new window
    FieldType type = FieldType::Text; // a number refuses other texts and what is below zero
    bool isGrouping = false;          // it leaves nothing out, so that paper needn't name it
    QString all = {};                 // what the user sees of all, if it isn't everything

    // A list that depends on another filter; closed while that one asks for all.
    QString follows = {};
    std::function<QList<Choice>(const QString& value)> choices = {};
    bool openForAll = false; // unless it has a list for that too

    // A record that is typed or picked. What is typed may fit none: then both answer an empty code.
    std::function<std::optional<CodeName>(QWidget* owner, const QString& text)> find = {};
    std::function<std::optional<CodeName>(QWidget* owner)> pick = {};
};

ReportFilter choiceFilter(const QString& field, const QString& caption, const QList<Choice>& choices);
ReportFilter radioFilter(const QString& field, const QString& caption, const QList<Choice>& choices);
// A text that is chosen or typed; an empty one asks for all.
ReportFilter typedFilter(const QString& field, const QString& caption, const QList<Choice>& choices = {});
// "全部" and then these texts.
ReportFilter textFilter(const QString& field, const QString& caption, const QStringList& texts);
ReportFilter departmentFilter(bool withSections = true); // BMBM
ReportFilter storehouseFilter();                         // CKBM, of that department
ReportFilter drugCategoryFilter();                       // LB
ReportFilter supplierFilter();                           // GHSBM
ReportFilter partnerFilter(const PartnerSearch& search, const QString& firstList = "GHS"); // DWBM
ReportFilter drugFilter(const QString& caption = "药品：");                                // YPBM
ReportFilter employeeFilter(const QString& field, const QString& caption); // of the department
ReportFilter checkFilter(const QString& field, const QString& caption);    // "T" or "F"

class ReportForm;

// A tree beside the report. The request has the key of the chosen place under the field.
struct ReportTree {
    QString field;
    QString caption = {}; // of that place on paper, "药品类别："
    QString name = "tv_lb";
    // BM and MC of the places below one; "" asks for those at the top.
    std::function<Dataset(const QString& above)> places;
    bool runs = true;                                     // the report, when the user goes to another place
    std::function<void(ReportForm& form)> activated = {}; // double click
    QString hint = {};                                    // what that does
};
ReportTree drugCategoryTree(); // LB
