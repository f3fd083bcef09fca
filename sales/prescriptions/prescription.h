#pragma once
#include "documents/document.h"
#include "sales/prescriptions/states.h"

struct IdentityCard;

// What a doctor has prescribed, as the pharmacy registers it. It is never audited and books nothing: its
// review state, not SH, says what may be changed.
class Prescription : public Document {
public:
    static constexpr int mostPictures = 5;

    // New ones begin with the customer as their patient.
    explicit Prescription(QString customer = {});

    const bool forAnimals;
    Dataset pictures; // one row with PIC1 to PIC5, saved with the rest

    bool canEdit() const { return isOpen() && isEditable(head()); }
    QStringList alwaysOpen() const; // fields that can be entered in every state
    QString stockDepartment() const;
    QByteArray picture(int number) const;
    Dataset filledLines() const; // without the one that waits to be typed into

    void takeCustomer(const QString& code);
    void takeIdCard(const IdentityCard& card);
    void takeDrugs(const QStringList& codes, Asker& asker); // into the current line and new ones

    void fieldChanged(const QString& field) override;
    void removeLine(const Row& line) override;
    bool hasUnsavedChanges() const override;

    void save();
    // Refused when the stored lines and pictures aren't those that the user has before him.
    void advance(const StateChange& step);

protected:
    void opened() override;
    void fillNewHeader(const Row& header) override;
    void fillNewLine(const Row& line) override;
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    void storeMore(Transaction& transaction) override;

private:
    bool takeDrug(const Row& line, const QString& text, DrugSearch::By by, Asker& asker);
    void requireStoredLines(Database& database) const;
    void requirePicturesAsRead(Database& database) const;

    const QString customer_;
};
