// How long a cashier waits after the Enter of a scan, until the drug is on the screen.
#include "core/rules/accountsets.h"
#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/ui/look.h"
#include "counter/XS_XSD_POSForm.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QTest>

// Drives the counter form as a cashier would: it opens the first account set of the folder, logs
// in, shows the form and enters 40 barcodes of stocked drugs with a simulated Enter. All of them
// go into one document, which stays open across the scans. The median and the longest wait are
// printed; wrong arguments return 2 and a Failure returns 1.
int main(int argc, char** argv) try {
    QApplication application(argc, argv);
    if (argc != 2) {
        std::fprintf(stderr, "Usage: bench_scan FOLDER\nwith the account set that bench_data made there.\n");
        return 2;
    }
    applyLook(application);
    TFormDM context(QDir(argv[1]).absolutePath());
    openAccountSet(accountSets().first());
    logInAsAdministrator();
    const Dataset drugs = FormDM->MainConnection->select(
        "select distinct y.TM from BM_YP y join KC_KCDTB k on k.YPBM = y.BM where k.KYSL > 5 and k.BMBM = ? "
        "and y.TM <> '' and y.YPLX like '%非处方药' order by y.TM limit 4000",
        {FormDM->UserDeptCode});

    TFormXS_XSD_POS form(nullptr);
    form.setAttribute(Qt::WA_DeleteOnClose, false);
    form.resize(1366, 768);
    form.show();
    form.begin({});
    QCoreApplication::processEvents();
    auto* scan = form.findChild<QLineEdit*>("Edit_Codebar");
    QList<double> waits;
    for (int i = 0; i < 40; ++i) {
        // The choice is spread evenly over the result: of 4000 rows it takes 0, 100, 200 and so on
        // up to 3900. The text is set before the clock starts, so only the Enter and the events
        // after it count.
        scan->setText(drugs.at(i * drugs.count() / 40).text("TM"));
        QElapsedTimer timer;
        timer.start();
        QTest::keyClick(scan, Qt::Key_Return);
        QCoreApplication::processEvents();
        waits << double(timer.nsecsElapsed()) / 1e6;
    }
    std::sort(waits.begin(), waits.end());
    std::printf("%d lines of %.2f: usually %.1f ms, at most %.1f ms\n", form.document().lines.count(),
                form.document().head().number("YJS"), waits[waits.size() / 2], waits.last());
    return 0;
} catch (const Failure& failure) {
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
