#pragma once
#include "core/rules/periods.h"
#include "core/ui/datagrid.h"

// A dialog in which the program proposes drugs and quantities for a document.
struct ProposalDialog {
    // A number between two texts, which the workstation keeps under [DHD].
    struct Number {
        QString key, before, preset, after = {};
    };
    struct Request {
        QString department, category; // "%" is all
        Period period;
        QList<std::optional<double>> numbers;
    };
    QString name, caption;
    bool withSections = false; // among the departments
    QString period = {};       // its caption; empty: there is none
    QList<Number> numbers = {};
    QList<GridColumn> columns = {}; // behind those of the drug
    QString hint = {};
    std::function<Dataset(const Request&)> propose; // rows of BM_YP with these columns
};

GridColumn proposalQuantity(const QString& field, const QString& caption);
QList<GridColumn> stockLimitColumns(); // MAXSL, MINSL and KCSL

// The drugs that the user has accepted; none after a cancel.
Dataset askForProposal(QWidget* owner, const ProposalDialog& dialog, const QString& department);
