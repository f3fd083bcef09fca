#pragma once
#include "gsp/approvals/certificatepictures.h"
#include "gsp/frames/signing.h"
#include "masterdata/records/records.h"

// What differs between the approvals of suppliers, drugs and buyers. The quality file of a drug is one that
// nobody signs or approves: what it needs, it needs to be saved.
struct ApprovalKind {
    struct Field {
        QString name, caption;
    };
    using Step = SigningStep;

    QString table;    // of the approvals
    QString key;      // their column that names the partner or drug
    QString subjects; // the table of partners or drugs
    QString right;    // to documents of this code

    // What must be filled in before an approval, in this order.
    QList<Field> neededOfSubject, needed;
    QList<Step> steps;

    std::function<Dataset(const QString& text)> find; // what a typed text may mean
    std::function<void(const Row& approval, const RowView& subject)> fillNew = {};
    std::function<void(Database& database, const RowView& approval)> alsoStore = {};
    bool withAcceptances = false; // of the drug, whose findings are noted with it

    bool isSigned() const { return !steps.isEmpty(); }
};
extern const ApprovalKind supplierApproval, drugApproval, buyerApproval, qualityFile;

extern const QStringList enterpriseTypeNames; // QYLX counts them from 1

std::unique_ptr<Record> masterRecord(const QString& table); // of drugs or partners

// One of the ten licences and certificates of a partner.
struct Certificate {
    int number;      // in ZH0, XQ0 and PIC01
    QString caption; // in full
    QString name;
};
extern const QList<Certificate> certificates; // as the form lists them

// The approval of one partner or drug while somebody works on it, with the master row that belongs to it.
// Whoever is approved may be dealt with, see masterdata/gates.h.
class Approval {
public:
    explicit Approval(const ApprovalKind& kind);

    const ApprovalKind& kind;
    const std::unique_ptr<Record> master;
    Dataset& subject; // its row
    Dataset record, acceptances;
    CertificatePictures pictures;

    Row head() { return record.current(); }
    RowView head() const { return record.current(); }

    void open(const QString& code); // begins an approval when there is none yet
    void close();
    bool isOpen() const { return !record.isEmpty(); }
    bool isApproved() const { return isOpen() && kind.isSigned() && !head().isEmpty("SHR"); }
    bool hasChanges() const;
    // Who may not add such tables gives his opinion and signs, and changes nothing else.
    bool mayChange() const { return changeRefusal().isEmpty(); }
    bool mayChangeSubject() const; // members only with the right to them

    // Steps count from 1. They are signed in their order.
    bool isSignedByUser(int step) const;
    bool canSign(int step) const; // or take his own signature back
    void checkSigning(int step) const;
    void sign(int step, const QString& signer); // nobody takes the signature back

    void save();
    void approve();
    void withdraw();
    void remove();

private:
    QString changeRefusal() const;
    void checkChanges() const;
    void checkApproval() const;
    void checkStored(Transaction& transaction) const;
    void store(const QString& approver, const QString& day);
};
