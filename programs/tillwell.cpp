/*
 * Starts the till program; within runProgram() insurance is initialised first, then one
 * TFormPosMain runs until its exec() returns, which ends the callback.
 */
#include "core/ui/look.h"
#include "core/ui/messages.h"
#include "exchange/insurance/insurance.h"
#include "pos/launcher.h"
#include "programs/areas.h"
#include "session/program.h"

int main(int argc, char** argv) {
    Program program(argc, argv);
    program.setApplicationName("Tillwell");
    applyLook(program);
    registerAreas();
    return runProgram("前台", "-前台销售", [] {
        attempt(nullptr, {}, InitInsurance);
        TFormPosMain().exec();
    });
}
