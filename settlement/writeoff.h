#pragma once
#include "documents/departmentdocument.h"
#include "settlement/opendocuments.h"

// Which of a partner's open amounts are set against which.
struct WriteOffKind {
    QString name;
    Balance first, second;
    // Both lists are of one balance: the second holds its negative documents, and the amounts cancel out.
    bool isWithinOne() const { return first == second; }
};
const QList<WriteOffKind>& writeOffKinds(); // by LX

// Settles open amounts of one partner against each other, without any money. Its lines are two lists, POS 1
// and 2, whose totals must balance.
class WriteOff : public DepartmentDocument {
public:
    WriteOff();

    bool byDepartment = true; // offers only the documents of its own department

    const WriteOffKind& type() const;
    Dataset list(int which) const; // a copy, whose rows have the ids of the lines
    double total(int which) const { return snapped(list(which).sum("XJS")); }

    void LoadWriteOffList(int which);
    void loadLists();
    void AutoAllocateWriteOff(int which);

    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    void recalculateTotals() override;
    void check(SaveMode mode) override;
    void book(const Booking& booking) override;

protected:
    void opened() override;
    void fillNewHeader(const Row& header) override { header.set("LX", lastType_); }
    void takePartner(const RowView& partner) override;
    bool isEmptyLine(const RowView& line, SaveMode mode) const override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    QString summaryDetail(const RowView&) const override { return type().name + "：" + head().text("DWMC"); }

private:
    void allocate(Dataset part, double money, int sign = 1);
    void allocateWithinOne();
    bool cancelsOut() const;
    Balance balanceOfLine(const RowView& line) const {
        return line.integer("POS") == 1 ? type().first : type().second;
    }
    void requireBalanced() const;

    QString lastType_ = "0"; // new documents begin with what the user chose last
};
