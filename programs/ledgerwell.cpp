/*
 * Starts the back-office program; within runProgram() insurance is initialised before the main
 * form is made.
 */
#include "core/ui/look.h"
#include "core/ui/messages.h"
#include "exchange/insurance/insurance.h"
#include "programs/areas.h"
#include "session/program.h"
#include "shell/mainform.h"

int main(int argc, char** argv) {
    Program program(argc, argv);
    program.setApplicationName("Ledgerwell");
    applyLook(program);
    registerAreas();
    return runProgram("后台", {}, [] {
        attempt(nullptr, {}, InitInsurance);
        // It lives in this callback, until exec() returns.
        TFormMain form;
        form.showMaximized();
        QApplication::exec();
    });
}
