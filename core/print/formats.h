#pragma once
#include "core/data/dataset.h"

#include <QStringList>

// How a document or a report is printed for the user.
struct PrintFormat {
    QString file; // its ending chooses the engine; empty: there is none
    QString text;
    bool preview = true;
    int rows = 7; // lines on a page; 0 is as many as fit
    int copies = 1;
};

PrintFormat GetDocumentPrintFormat(const QString& shortName);
// Without a template (file is empty) the caller prints the table.
PrintFormat LoadPrintFormat(const QString& reportCode);
PrintFormat LoadGspPrintFormat(const QString& reportCode);

// The summary of a document: its kind's name without 单, with the suffix in brackets.
void FillDocumentSummary(const QString& kind, const Row& header, const QString& suffix = {});

// The formats of one document ("DJ"), report ("BB") or quality record ("GSP"). A user's own lie in the folder
// of templates, and PrintFormat.ini names the one he uses; the one for everybody lies in the account set.
class PrintFormats {
public:
    // The title names what nobody has chosen a format for yet.
    PrintFormats(const QString& kind, const QString& code, const QString& title = {});

    QString fullName() const { return fullName_; }
    bool isOwn() const { return isOwn_; }
    // "" when the user may set formats, else the refusal to show.
    QString refusal() const;

    PrintFormat chosen() const;
    void choose(const PrintFormat& format); // for this user, or for everybody when he sets the common one

    QStringList names() const;
    QString text(const QString& name) const;
    // What the program brings for a format of this name; empty when it has nothing.
    QString defaultText(const QString& name) const;
    int usualRows(const QString& name) const; // on a page of it
    void save(const QString& name, const QString& text) const;
    void rename(const QString& from, const QString& to) const;
    bool remove(const QString& name) const; // false: it isn't the user's

private:
    void readCommon(const RowView& row);
    bool isForA4(const QString& name) const;
    QString path(const QString& name) const;

    QString kind_, code_, fullName_;
    bool isOwn_ = false;
    PrintFormat common_; // its text is empty until somebody has set it
};

// The file of a picture that a template names: it lies in the folder of templates itself.
QString templatePicture(const QString& name);
