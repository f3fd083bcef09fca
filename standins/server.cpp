// Answers in the place of the outside services, for trying the programs by hand.
#include "standins/net/server.h"

#include <QCoreApplication>

#include <cstdio>

int main(int argc, char** argv) try {
    const QCoreApplication application(argc, argv);
    const QDir folder(application.arguments().value(1, "."));
    if (argc > 2 || !folder.exists()) {
        std::fprintf(stderr,
                     "Usage: standin_server [FOLDER]\nThe services keep their files in that folder.\n");
        return 2;
    }
    const StandinServer server(QHostAddress::LocalHost, StandinService::ports(), folder.absolutePath());
    for (const StandinService* service : StandinService::all())
        std::printf("%-22s 127.0.0.1:%d\n", service->name, service->port);
    std::printf("Their files lie in %s. Ctrl+C ends them.\n", qPrintable(folder.absolutePath()));
    // Output to a pipe or file is held in a buffer, and exec keeps running, so the list would not
    // appear without this.
    std::fflush(stdout);
    return application.exec();
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
