#include "core/rules/context.h"

#include "core/rules/rights.h"

#include <QHostInfo>
#include <QNetworkInterface>

TFormDM* FormDM = nullptr;

TFormDM::TFormDM(const QString& dataFolder)
    : DataFolder(dataFolder), ComputerName(QHostInfo::localHostName().left(30)),
      DefaultIni(dataFolder + "/Default.ini"), PrintFormatIni(dataFolder + "/PrintFormat.ini") {
    FormDM = this;
}

TFormDM::~TFormDM() {
    FormDM = nullptr;
}

bool LoginContext::HideCost() const {
    return !hasOtherRight("SEE_CB");
}
bool LoginContext::DocDateLocked() const {
    return !hasOtherRight("ChangeBillRQ");
}

void TFormDM::LoadOptions() {
    DefaultSettlementCode = DefaultIni.text("Public", "JSFS");
    InterfaceType = DefaultIni.text("Public", "InterfaceType", "无");
    CustomerDisplayType = DefaultIni.text("Public", "GXType");
    if (CustomerDisplayType == "无顾显")
        CustomerDisplayType.clear();
    CustomerDisplayPort = DefaultIni.text("Public", "GXPort");
    QXFS = DefaultIni.text("Public", "QXFS");
    QXBTL = DefaultIni.text("Public", "QXBTL", "9600");
    QXSTR = DefaultIni.text("Public", "QXSTR");
    AmountDecimals = DefaultIni.integer("Public", "JD", 2);
    PicturesInFiles = DefaultIni.integer("Public", "FS", 0) != 0;
    DrugCodeServerAddr = DefaultIni.text("DrugCode", "ServerAddr");
    DrugCodeInterfaceType = DefaultIni.text("DrugCode", "InterfaceType", "1");

    const Dataset options = MainConnection->select("select * from GG_XTBL where ID = 1", {}, "GG_XTBL");
    if (options.isEmpty())
        throw Failure("帐套选项表中没有数据！");
    const RowView row = options.at(0);
    CompanyName = row.text("DWMC");
    CompanyShortName = row.text("DWJC");
    CompanyAddress = row.text("DZ");
    CompanyPhone = row.text("DH");
    CompanyScope = row.text("JYFW");
    DefaultSupplierCode = row.text("DEFAULT_GHS");
    const QString own = MainConnection->value("select MRKH from BM_YG where BM = ?", {UserCode}).toString();
    DefaultCustomerCode = own.isEmpty() ? row.text("DEFAULT_KH") : own;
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

    if (DefaultSettlementCode.isEmpty()) // until the workstation chooses another, cash
        DefaultSettlementCode =
            MainConnection->value("select BM from BM_JSFS where LX = 0 and QY_FLAG = 'T' order by BM limit 1")
                .toString();

    fieldDecimals.clear();
    const Dataset decimals = MainConnection->select("select FW, XSW from GG_TB_XS");
    for (int i = 0; i < decimals.count(); ++i)
        for (const QString& field : decimals.at(i).text("FW").split(u',', Qt::SkipEmptyParts))
            fieldDecimals.insert(field.toUpper(), decimals.at(i).integer("XSW"));
    QtyDecimals = DecimalsOf("SL");
    PriceDecimals = DecimalsOf("DJ");
    PointsDecimals = DecimalsOf("BCJF");
}

QDateTime TFormDM::ReadServerDate() {
    const QDateTime now = MainConnection->now();
    BusinessDate = now.date();
    return now;
}

void WriteLog(const QString& text) {
    if (!FormDM || !FormDM->MainConnection)
        return;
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
        FormDM->MainConnection->execute(
            "insert into GG_LOG (ID, SJ, CZYBM, CZYMC, CONTENT, JQH, IP) values (?, ?, ?, ?, ?, ?, ?)",
            {QDateTime::currentDateTime().toString("yyyyMMddHHmmsszzz") + QString::number(sequence),
             FormDM->MainConnection->now(), FormDM->UserCode, FormDM->UserName, text.left(250),
             FormDM->ComputerName, address});
    } catch (const Failure&) {
    }
}
