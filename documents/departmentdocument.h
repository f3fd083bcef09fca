#pragma once
#include "documents/document.h"

// A document of a department, handled by one of its employees (JBRBM) and often about a partner (DWBM).
class DepartmentDocument : public Document {
public:
    QString department() const { return isOpen() ? head().text(departmentField_) : QString(); }
    // Whose stock, storehouses and prices it uses.
    const QString& stockDepartment() const;

    // Puts a partner, as a typed text or an exact code means him, into the header with all that follows from
    // him. False when the user cancelled.
    virtual bool enterPartner(const QString& text, bool typed, Asker& asker);
    void fieldChanged(const QString& field) override;
    void takeCopy(Database& database, const DocumentCopy& copy) override;

protected:
    // Of two departments, `departmentField` is the one whose staff handles the document.
    explicit DepartmentDocument(Kind kind, const QString& departmentField = "BMBM");

    void opened() override;
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;

    // The one way to another department, whoever asks for it. False when the user has no right to it, nor to
    // one of its sections, whose staff handle its stock.
    bool setDepartment(const QString& department);
    // The header has another department, whose staff doesn't know the handler so far.
    virtual void departmentChanged();
    virtual bool choosesHandler() const { return true; } // else it is the user himself
    // Lines take from the present department what they had from the one before.
    virtual void renewLines() {}
    // Into the header. Before there are lines, the department that deals with him is proposed, if the user
    // has the right to it. None: the text meant nobody.
    virtual void takePartner(const RowView& partner);
    // Goods go to whom they were ordered for, and back to whom they came from.
    void requireSamePartner(const QString& partner) const;
    void setHandler(const QString& employee);
    void handleMyself(); // the user, in his own department
    bool hasLines() const;

private:
    void followDepartment();

    const QString departmentField_;
    QString followed_; // the department that everything else on the document fits
    QString chosen_;   // the department without a partner's: the user's own until he chooses another one
    struct Owner {
        QString of, code;
    };
    mutable Owner owner_;
};
