#pragma once
#include "core/data/database.h"
#include "core/data/inifile.h"

// The one who may do everything. His login name holds in any spelling.
constexpr char AdministratorCode[] = "0000", AdministratorLogin[] = "admin";
inline bool isAdministratorLogin(const QString& name) {
    return name.compare(QLatin1String(AdministratorLogin), Qt::CaseInsensitive) == 0;
}

// What a login fills in. Copied as a whole, so that one that fails halfway leaves nothing behind.
struct LoginContext {
    // The account set
    int AccountSetId = 0;
    QString AccountSetName;
    int AccountSetType = 0; // 0 head office, else a store
    QString NumberingStation;
    QDate BusinessDate = QDate::currentDate();

    // The user
    QString UserCode;
    QString UserNo;
    QString UserName;
    QString UserLoginName;
    QString UserDeptCode;
    QString MenuRights;
    QString DocumentRights;
    QString DeptRights;
    QString OtherRights;
    bool IsAdministrator() const { return isAdministratorLogin(UserLoginName); }

    // Options of the account set
    QString CompanyName, CompanyShortName, CompanyAddress, CompanyPhone, CompanyScope;
    QString DefaultSupplierCode, DefaultCustomerCode;
    bool AllowNegativeStock = false, GspCheck = false, TransferNeedsReceipt = false;
    bool SupervisionCodeRequired = false, PrescriptionRequired = false, WarnBelowCost = false;
    bool VoucherEarnsPoints = false, JG_AUTO = false, LimitDrugsBySupplier = false;
    bool LimitEmployeesByDept = false, LimitEmployeesByPost = false, ForcePage = false;
    QString PurchasePriceField = "DJ", SalesPriceField = "DJ";
    double DefaultTaxRate = 0, PointsPerAmount = 1, PointsPerCashUnit = 0;
    int QtyDecimals = 2, PriceDecimals = 2, PointsDecimals = 2, AmountDecimals = 2;

    // Options of the workstation
    QString DefaultSettlementCode, InterfaceType;
    QString CustomerDisplayType, CustomerDisplayPort;
    QString QXFS, QXBTL, QXSTR; // cash drawer: connection, baud rate, kick sequence
    bool PicturesInFiles = false;
    QString DrugCodeServerAddr, DrugCodeInterfaceType;

    // Decimals that the account set gives a field; 2 when it names none.
    int DecimalsOf(const QString& field) const { return fieldDecimals.value(field.toUpper(), 2); }
    QHash<QString, int> fieldDecimals;

    // The options of the account set and the user's row, as they were last read.
    Dataset shared;
    RowView Options() const { return shared.at(0); }
};

// What the whole run shares: the open account set, the logged-in user, the options. There is one, made before
// login.
class TFormDM : public LoginContext {
public:
    explicit TFormDM(const QString& dataFolder);
    ~TFormDM();

    // The folder of settings, account sets, templates and pictures.
    const QString DataFolder;
    const QString ComputerName;
    IniFile DefaultIni;
    IniFile PrintFormatIni;
    std::unique_ptr<Database> MainConnection;

    bool ShowSuccessMessage = true;

    // Reads the employee's rights, and the options of the workstation and of the account set.
    void LoadUser(const QString& employeeCode);
    void LoadOptions() { LoadUser(UserCode); }
    // Takes over what was changed elsewhere: options, the user's rights, the server's time. Refuses a user
    // who has been disabled. One statement, for every document begins and is posted with it.
    void Renew();
    // The business date is the day of the server's clock.
    void FollowClock();

private:
    Dataset readShared(const QString& employeeCode);
    void takeShared(const Dataset& found);
    void takeUser(const RowView& employee);
    void takeOptions(const RowView& options);
};

extern TFormDM* FormDM;

// One line in the operation log. A log that can't be written stops nobody.
void WriteLog(const QString& text);
