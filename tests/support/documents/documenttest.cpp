/*
 * Fills a new account set with one partner and four drugs for the document tests, and wraps typing
 * and posting so that a refusal comes back as text. WorkerRun opens the same account set from
 * another process by the address that addressOf gives.
 */
#include "tests/support/documents/documenttest.h"

#include "core/rules/login.h"
#include "tests/support/refusal.h"

void DocumentTest::SetUp() {
    RunOnBothDatabases::SetUp();
    // A skip in the base SetUp returns from that function alone, so this one has to stop by
    // itself.
    if (IsSkipped())
        return;
    run->execute(
        "insert into BM_WLDW (BM, MC, JP, DWLX, DH) values ('10002', '华康医药', 'HKYY', 1, '0571-88')");
    const QString drug =
        "insert into BM_YP (BM, MC, JP, TM, JLDW, MJSL, CB_FLAG, YXQX, JJ, LSJ, FD_LSJ, JYFL) "
        "values (?, ?, ?, ?, '盒', ?, ?, ?, ?, ?, ?, ?)";
    run->execute(drug, {"A1", "阿莫西林胶囊", "AMXLJN", "6901", 10, "A", 730, 8, 12, 25, "化学药"});
    run->execute(drug, {"A2", "布洛芬片", "BLFP", "6902", 0, "A", 0, 5, 9, 0, ""});
    run->execute(drug, {"M1", "棉签", "MQ", "6903", 0, "M", 0, 1, 2, 0, ""});
    run->execute(drug, {"N1", "代煎费", "DJF", "6904", 0, "N", 0, 3, 3, 0, ""});
    // A second bar code for A1, beside its 6901.
    run->execute("insert into YP_YPDM (YPTM, YPBM) values ('6999', 'A1')");
}

void DocumentTest::type(Document& document, const Row& line, const QString& field, const QString& text) {
    // Hides the fixture's asker, so what a test scripts there has no effect here.
    ScriptedAsker asker;
    document.enterRead(line, field, text, asker);
}

QString DocumentTest::audit(Document& document) {
    return refusalOf([&] { document.post(Posting::Audit, agreeing); });
}

QString DocumentTest::unaudit(Document& document) {
    return refusalOf([&] { document.post(Posting::Unaudit, agreeing); });
}

RowView DocumentTest::stock(const QString& drug, const QString& batch) {
    // stock_ is a member, so the dataset behind the returned row outlives the call.
    stock_.open(*FormDM->MainConnection, "KC_KCDTB", "YPBM = ? and SCPH = ?", {drug, batch});
    return stock_.current();
}

QStringList addressOf(const TestAccountSet& set) {
    return {set.file(), set.server().database};
}

WorkerRun::WorkerRun(const QStringList& address) : context_(folder_.path()) {
    // A set on the server has a file name too, but no file is ever copied there.
    const bool isFile = QFile::exists(address[0]);
    FormDM->MainConnection =
        isFile ? Database::openFile(address[0]) : Database::openServer(testServer(address[1]));
    FormDM->NumberingStation = isFile ? "00" : "10";
    logInAsAdministrator();
}
