/*
 * Holds what the whole program shares in one global object: the open connection, the user, the
 * account set's options and the workstation's settings. LoadUser takes over an employee, and Renew
 * later brings the same user and options up to date. Both let readShared fetch everything as one
 * row and takeShared spread it over the fields, so MainConnection must be open before either is
 * called. WriteLog adds lines to the log under that user and connection.
 */
#include "core/rules/context.h"

#include "core/data/catalogue.h"
#include "core/rules/login.h"
#include "core/rules/rights.h"

#include <QHostInfo>
#include <QNetworkInterface>

// Set by the constructor and cleared by the destructor, so only one object may live at a time.
TFormDM* FormDM = nullptr;

TFormDM::TFormDM(const QString& dataFolder)
    : DataFolder(dataFolder), ComputerName(QHostInfo::localHostName().left(30)),
      DefaultIni(dataFolder + "/Default.ini"), PrintFormatIni(dataFolder + "/PrintFormat.ini") {
    FormDM = this;
}

TFormDM::~TFormDM() {
    FormDM = nullptr;
}

void TFormDM::LoadUser(const QString& employeeCode) {
    const Dataset found = readShared(employeeCode);
    // The join answers a row even when no employee has the code, so an empty BM is the sign that
    // none was found. The code already in UserCode passes nevertheless; takeShared then leaves the
    // user's fields as they are.
    if (found.at(0).isEmpty("BM") && employeeCode != UserCode)
        throw Failure("没有该操作员！");
    takeShared(found);

    // From here on the values come from this workstation's own file. Renew doesn't read them
    // again, so a change made there shows at the next LoadUser.
    DefaultSettlementCode = DefaultIni.text("Public", "JSFS");
    InterfaceType = DefaultIni.text("Public", "InterfaceType", "无");
    CustomerDisplayType = DefaultIni.text("Public", "GXType");
    if (CustomerDisplayType == "无顾显")
        CustomerDisplayType.clear();
    CustomerDisplayPort = DefaultIni.text("Public", "GXPort");
    QXFS = DefaultIni.text("Public", "QXFS");
    QXBTL = DefaultIni.text("Public", "QXBTL", "9600");
    QXSTR = DefaultIni.text("Public", "QXSTR");
    PicturesInFiles = DefaultIni.integer("Public", "FS", 0) != 0;
    DrugCodeServerAddr = DefaultIni.text("DrugCode", "ServerAddr");
    DrugCodeInterfaceType = DefaultIni.text("DrugCode", "InterfaceType", "1");
    if (DefaultSettlementCode.isEmpty()) // until the workstation chooses another, cash
        DefaultSettlementCode =
            MainConnection->value("select BM from BM_JSFS where LX = 0 and QY_FLAG = 'T' order by BM limit 1")
                .toString();
}

void TFormDM::Renew() {
    const Dataset found = readShared(UserCode);
    // The fields are rebuilt only when the row differs from the one kept in `shared`.
    if (!found.sameRows(shared))
        takeShared(found);
    // Comes after takeShared, so that the message has the user's present name. The administrator
    // is exempt.
    if (!IsAdministrator() && !found.at(0).flag("QY_FLAG"))
        throw Failure("操作员[" + UserName + "]已被停用，不能继续操作！");
}

void TFormDM::FollowClock() {
    BusinessDate = MainConnection->clock().date();
}

// All in one question, with the decimals as "2:DJ,DJ_HS;4:SL": a row for each would repeat the rest.
Dataset TFormDM::readShared(const QString& employeeCode) {
    // Built once from the catalogue. The prefix is needed because both joined tables have an ID.
    static const QString options = [] {
        QStringList names;
        for (const Column& column : Catalogue::instance().table("GG_XTBL")->columns)
            names << "X." + column.name;
        return names.join(", ");
    }();
    const QString joined =
        MainConnection->engine() == Database::Engine::Postgres ? "string_agg" : "group_concat";
    // Ordering by MC gives Decimals the same text as long as nothing was changed; in another order
    // the row would look different to sameRows.
    Dataset found = MainConnection->select(
        "select " + options + ", (select " + joined +
            "(T.XSW || ':' || T.FW, ';') from (select coalesce(XSW, 0) as XSW, FW from GG_TB_XS order by MC) "
            "T) as Decimals, Y.BM, Y.ID as DJBS, Y.MC, Y.DLMC, Y.BMBM, Y.QX_CD, Y.QX_DJ, "
            "Y.QX_BM, Y.QX_QT, Y.MRKH, Y.QY_FLAG, " +
            MainConnection->serverTime() +
            " as ServerTime "
            "from GG_XTBL X left join BM_YG Y on Y.BM = ? where X.ID = 1",
        {employeeCode}, "GG_XTBL");
    if (found.isEmpty())
        throw Failure("帐套选项表中没有数据！");
    // The connection gets the server's time before FollowClock asks it for the date.
    MainConnection->noteTime(found.at(0).moment("ServerTime"));
    FollowClock();
    // The time differs at each reading. Left in the row, it would make sameRows fail every time
    // and Renew rebuild everything.
    found.at(0).set("ServerTime", {});
    found.acceptChanges();
    return found;
}

void TFormDM::takeShared(const Dataset& found) {
    shared = found;
    if (!found.at(0).isEmpty("BM"))
        takeUser(found.at(0));
    takeOptions(found.at(0));
    fieldDecimals.clear();
    // "2:DJ,DJ_HS;4:SL" gives DJ and DJ_HS two decimals and SL four. A field named twice keeps the
    // later number.
    for (const QString& entry : found.at(0).text("Decimals").split(u';', Qt::SkipEmptyParts))
        for (const QString& field : entry.section(u':', 1).split(u',', Qt::SkipEmptyParts))
            fieldDecimals.insert(field.toUpper(), entry.section(u':', 0, 0).toInt());
    QtyDecimals = DecimalsOf("SL");
    PriceDecimals = DecimalsOf("DJ");
    PointsDecimals = DecimalsOf("BCJF");
}

void TFormDM::takeUser(const RowView& employee) {
    const QString code = employee.text("BM");
    // Must be compared before UserCode is overwritten. The same user with an empty BMBM keeps the
    // present department; a different user doesn't inherit it.
    if (code != UserCode || !employee.isEmpty("BMBM")) // who has none works for the first one
        UserDeptCode = employee.text("BMBM");
    UserCode = code;
    // Without a DJBS the code's last four characters serve: 000123 gives 0123.
    UserNo = employee.isEmpty("DJBS") ? code.right(4) : employee.text("DJBS");
    UserName = employee.text("MC");
    UserLoginName = code == AdministratorCode ? AdministratorLogin : employee.text("DLMC");
    MenuRights =
        employee.isEmpty("QX_CD") ? "'-'" : employee.text("QX_CD"); // an empty text would open every menu
    DocumentRights = employee.text("QX_DJ");
    DeptRights = employee.text("QX_BM");
    OtherRights = employee.text("QX_QT");
}

void TFormDM::takeOptions(const RowView& row) {
    CompanyName = row.text("DWMC");
    CompanyShortName = row.text("DWJC");
    CompanyAddress = row.text("DZ");
    CompanyPhone = row.text("DH");
    CompanyScope = row.text("JYFW");
    DefaultSupplierCode = row.text("DEFAULT_GHS");
    // The employee's own customer goes before the account set's; the joined row has both.
    DefaultCustomerCode = row.text(row.isEmpty("MRKH") ? "DEFAULT_KH" : "MRKH");
    AllowNegativeStock = row.flag("ALLOW_FKC");
    GspCheck = row.flag("GspCheck");
    TransferNeedsReceipt = row.flag("QR_DBD");
    SupervisionCodeRequired = row.flag("JG_NEED");
    PrescriptionRequired = row.flag("CF_NEED");
    WarnBelowCost = row.flag("TS_AUTO");
    VoucherEarnsPoints = row.flag("DJQ_JF");
    JG_AUTO = row.flag("JG_AUTO");
    LimitDrugsBySupplier = row.flag("LIMIT_GHS");
    LimitEmployeesByDept = row.flag("Limit_YG");
    LimitEmployeesByPost = row.flag("Limit_GW");
    ForcePage = row.flag("ForcePage");
    PurchasePriceField = row.isEmpty("JJ_GZFS") ? "DJ" : row.text("JJ_GZFS");
    SalesPriceField = row.isEmpty("SJ_GZFS") ? "DJ" : row.text("SJ_GZFS");
    DefaultTaxRate = row.number("RT");
    PointsPerAmount = row.number("JF") == 0 ? 1 : row.number("JF");
    PointsPerCashUnit = row.number("DX");
    // Only an empty JD means two decimals; a stored 0 stays 0.
    AmountDecimals = row.isEmpty("JD") ? 2 : row.integer("JD");
}

void WriteLog(const QString& text) {
    // Lets callers log before an account set is open; the line is then dropped.
    if (!FormDM || !FormDM->MainConnection)
        return;
    // Looked up at the first line logged and kept for the rest of the run.
    static const QString address = [] {
        for (const QHostAddress& address : QNetworkInterface::allAddresses())
            if (!address.isLoopback() && address.protocol() == QAbstractSocket::IPv4Protocol)
                return address.toString();
        return QStringLiteral("127.0.0.1");
    }();
    // Two lines within one millisecond need two keys.
    static int sequence = 0;
    sequence = (sequence + 1) % 10;
    try {
        // The key is 17 digits of this computer's time and the sequence digit, while SJ has the
        // connection's time. A line that can't be written is given up, so that logging doesn't
        // stop the work it tells of.
        FormDM->MainConnection->execute(
            "insert into GG_LOG (ID, SJ, CZYBM, CZYMC, CONTENT, JQH, IP) values (?, ?, ?, ?, ?, ?, ?)",
            {QDateTime::currentDateTime().toString("yyyyMMddHHmmsszzz") + QString::number(sequence),
             FormDM->MainConnection->now(), FormDM->UserCode, FormDM->UserName, text.left(250),
             FormDM->ComputerName, address});
    } catch (const Failure&) {
    }
}
