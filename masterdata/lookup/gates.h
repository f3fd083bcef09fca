#pragma once
#include <QDate>
#include <QString>

class Dataset;
class RowView;

// Whether quality management lets the company deal with a partner or a drug: "" or the refusal to show. An
// approval that isn't signed off or a licence that has expired always refuses. A missing approval does so
// only while the account set demands approvals, and of those who need one.

QString CheckSupplierGsp(const QString& partner, bool required = true);
// Partners of type 2 need the approval; members and walk-in customers don't.
QString CheckCustomerGsp(const QString& partner, int partnerType);
// Drugs marked SY_FLAG need it.
QString CheckDrugGsp(const QString& drug, bool required);

// An empty scope leaves nothing out.
bool isInScope(const RowView& drug, const QString& scope);
// Before a document that has drugs already gets another partner; `partner` is what he is called there.
QString CheckScope(const Dataset& drugs, const QString& scope, const QString& partner);

// The last day of a certificate as it was typed: "2026-3-1" is a day too, "长期" is none.
QDate certificateEnd(const QString& text);
