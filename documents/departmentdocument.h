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

    // The header has another department, whose staff doesn't know the handler so far.
    virtual void departmentChanged();
    // Into the header, with the department and the employee who deal with him. None: the text meant nobody.
    virtual void takePartner(const RowView& partner);
    void setDepartment(const QString& department);
    void setHandler(const QString& employee);
    void handleMyself(); // the user, in his own department

private:
    const QString departmentField_;
    struct Owner {
        QString of, code;
    };
    mutable Owner owner_;
};
