#pragma once
#include "core/data/dataset.h"

#include <QImage>

#include <functional>
#include <memory>
#include <optional>

// What a template is filled from. The datasets are copies: they share their rows with the window's.
struct Report {
    QString title = {};  // stands behind the company's name
    Dataset header = {}; // its current row, else its first
    Dataset lines = {};
    double amount = 0;                    // the amount that is printed in words
    QString sumField = {};                // summed up on each page; empty: HJ, or JE without it
    QHash<QString, QImage> pictures = {}; // <img src="picture:name">
    // Names that only the window knows, asked first.
    std::function<std::optional<QVariant>(const QString& name, const RowView& line)> value = {};
    QStringList names = {};   // those of them that the designer offers
    QStringList sums = {};    // fields of the lines that a first format sums up
    QStringList leftOut = {}; // fields that mean nothing this time: their columns aren't printed
    bool onA3 = false;        // a first format of it

    RowView headerRow() const;
    QString name() const; // of the print job and of a saved file: title and number
    QString summed() const;
};

// The value of a name in a template: "table.field" (SQL_ZB is the header, SQL_MX the lines, SUM all lines
// together), where a table of partners, departments, drugs, employees, prescriptions or options is looked up
// by the document's codes; else TITLE, DXJE (amount in words), XXJE (in figures), NOW, CZYBM or RECORDCOUNT.
// Nothing when the name is unknown.
std::optional<QVariant> GetDocumentReportValue(const Report& report, const QString& name,
                                               const RowView& line = {});

// As it is printed: decimals as the account set has them, moments without a time as days.
QString printedText(const QVariant& value, const QString& field);

// The texts of one page of a report.
class PageValues {
public:
    PageValues(const Report& report, int rows);

    const int rows;           // the most lines on a page; 0 is as many as fit
    int first = 0, count = 0; // the lines on the page
    int page = 1, pages = 1;
    RowView label; // the line that the whole page is about

    bool isLast() const { return first + count >= report_.lines.count(); }
    const Report& report() const { return report_; }
    double pageSum() const;
    std::optional<QString> text(const QString& name, RowView line = {}) const;
    bool isHidden(const QString& field) const; // from this user

private:
    const Report& report_;
    mutable QHash<QString, std::optional<QString>>
        lookedUp_; // a page is laid out several times until it fits
};
