#pragma once
#include "masterdata/records/records.h"

#include <optional>

class DrugRecord : public Record {
public:
    DrugRecord();
    // What a field may hold besides nothing; empty: any text.
    static QStringList closedList(const QString& field);
    QVariant enter(const QString& field, const QString& text) override;
    void changed(const QString& field) override;
    // Columns DRUG_MC and DRUG_GG name the drugs of kits and incompatibilities.
    QVariant enterSide(const QString& table, const Row& row, const QString& field,
                       const QString& text) override;
    void sideChanged(const QString& table, const Row& row, const QString& field) override;
    QString twin() const override;
    QString looks() const override;

protected:
    void fillNew(const QString& category) override;
    void fillImported() override;
    void opened() override;
    void copied() override;
    void check() const override;
    void store(Transaction& transaction) override;

private:
    void takeUsualClass();

    QSet<QString> typedCodes_;        // of outside catalogues
    QHash<QString, QString> classes_; // by the first category that a drug belongs to
    QString usualClass_;              // as last proposed: another one was chosen
};

// Suppliers and customers. Members have a window of their own.
class PartnerRecord : public Record {
public:
    PartnerRecord();
    void changed(const QString& field) override;
    QString twin() const override;
    QString looks() const override;

protected:
    void fillNew(const QString& category) override; // a category, or the kind of partner alone
    void copied() override;
    void check() const override;
};

class StaffRecord : public Record {
public:
    StaffRecord();
    void changed(const QString& field) override;
    // Who sets the password or the fingerprint of another can act as he does.
    void checkMaySetCredentials() const;
    void setPassword(const QString& password); // stored with the record; an empty one takes it away

protected:
    void fillNew(const QString& department) override;
    void opened() override;
    void copied() override;
    void check() const override;
    void checkRemoval() const override;
    void store(Transaction& transaction) override;

private:
    std::optional<QString> password_;
    QString department_, rights_; // as they were copied
};

class DepartmentRecord : public Record {
public:
    DepartmentRecord();
    void changed(const QString& field) override;

protected:
    void fillNew(const QString& above) override;
    void copied() override;
    void check() const override;
    void store(Transaction& transaction) override;

private:
    void takeLevel();
};

class StorehouseRecord : public Record {
public:
    StorehouseRecord();
    void changed(const QString& field) override;
    QString twin() const override;
    QString looks() const override;

protected:
    void opened() override { isNew_ = head().isNew(); }
    void fillNew(const QString& department) override;
    void check() const override;
    void store(Transaction& transaction) override;

private:
    bool isNew_ = false; // its row no longer says so once it is written
};
