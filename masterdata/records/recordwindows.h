#pragma once
#include "masterdata/records/recordform.h"
#include "masterdata/records/recordimport.h"
#include "masterdata/records/recordlist.h"

QWidget* drugList(QWidget* parent); // TFormZL_YP
// Supplied by the area of stock: how a package is split into loose units (TFormYPSplit).
extern std::function<void(QWidget* owner, const QString& drug)> showDrugSplit;
// Supplied by the program's shell: the rights of an employee.
extern std::function<void(QWidget* owner, const QString& employee)> showRights;
void showAssembly(QWidget* owner, const QString& drug); // TFormYPAssemble

QWidget* partnerList(QWidget* parent);
QWidget* staffList(QWidget* parent);
QWidget* departmentList(QWidget* parent);
QWidget* storehouseList(QWidget* parent);

// A place for each row of a tree of codes; the rows whose column begins with its code belong to it.
QList<RecordGroup> groupsOf(const QString& table, const QString& column, const QString& where = {});
// A place for records of a category that nobody has entered, or of none.
RecordGroup unknownCategory(const QString& category, const QString& above = {});

// What both the dialogs of records and their lists do in the same way. `open` shows the dialog of a record
// that has been opened or begun, and answers whether it was saved.
template <class R>
void addRecordCommands(RecordListKind& kind, bool (*open)(QWidget* owner, R& record),
                       const std::function<QList<RecordPage>()>& pages) {
    kind.exchanged = [pages] { return exchangedColumns(pages(), R().kind); };
    kind.listed = R().kind.sides;
    kind.import = [pages](QWidget* owner, const QString& group) {
        R record;
        return importRecords(owner, record, group, exchangedColumns(pages(), record.kind));
    };
    kind.add = [open](QWidget* owner, const QString& group) {
        R record;
        record.create(group);
        return open(owner, record) ? record.head().text("BM") : QString();
    };
    kind.edit = [open](QWidget* owner, const QString& code) {
        R record;
        record.open(code);
        return open(owner, record) ? code : QString();
    };
    kind.copy = [open](QWidget* owner, const QString& code) {
        R record;
        record.open(code);
        record.copy();
        return open(owner, record) ? record.head().text("BM") : QString();
    };
    kind.remove = [](const QString& code) {
        R record;
        record.open(code);
        record.remove();
    };
    kind.enable = [](const QString& code, bool enabled) {
        R record;
        record.open(code);
        record.setEnabled(enabled);
    };
}
