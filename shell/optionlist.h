#pragma once
#include <QList>
#include <QString>

enum class OptionKind {
    Text,
    Secret, // lies sealed in the settings file
    Memo,
    Check,
    Integer,
    Year,
    Month,
    Decimal,
    Places, // how many decimals
    List,
    OpenList, // takes other texts too
    Device,   // a List; there may be none
    // Codes, with a button to choose one and its name
    Supplier,
    Customer,
    LedgerAccount,
};

inline constexpr char accountingPeriods[] = "会计期间";

struct Option {
    const char* page;
    const char* caption;
    // "GG_XTBL DWMC" is a column of the account set's options; "[Public] JD" a key of the settings file;
    // "GG_KM 现金" the account of that name; "GG_TB_XS 数量" the decimals of those fields.
    const char* key;
    OptionKind kind;
    const char* preset = "";  // of a key that the settings file lacks
    const char* choices = ""; // "value=text|text"; "select …" takes them from the account set

    QString place() const { return QString(key).section(' ', 0, 0); }
    QString name() const { return QString(key).section(' ', 1); }
    bool isLocal() const { return *key == '['; } // of this workstation
    QString section() const { return place().mid(1).chopped(1); }
    // That of its codes.
    QString table() const { return kind == OptionKind::LedgerAccount ? "BM_KM" : "BM_WLDW"; }
};

const QList<Option>& allOptions();
