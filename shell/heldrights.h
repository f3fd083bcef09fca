#pragma once
#include "core/data/dataset.h"

#include <QStringList>

QStringList keysOf(const QString& rights); // "'A','B'" holds A and B

// The rights of an employee ("BM_YG") or of a permission group ("GG_QXZ"), a pattern whose rights employees
// can be given.
class HeldRights {
public:
    HeldRights() = default; // nobody's
    HeldRights(const QString& table, const QString& code);

    QString table() const { return row_.table(); }
    QString code() const { return row_.isEmpty() ? QString() : row_.at(0).text("BM"); }
    QStringList texts() const; // on menus, documents, departments and others, as quoted keys
    // What to ask before these replace them; empty: nothing.
    QString doubtAbout(const QStringList& texts) const;
    // Only texts with other keys are written, and only over those that were read.
    void save(const QStringList& texts);

private:
    Dataset row_;
};

QString addPermissionGroup(const QString& name); // answers its code
void removePermissionGroup(const QString& code);
