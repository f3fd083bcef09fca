// Takes the place of the supervision platform's client: it offers the bridge, with its files beside it.
#include "standins/net/server.h"

#include <QCoreApplication>

int main(int argc, char** argv) try {
    const QCoreApplication application(argc, argv);
    const StandinServer server(QHostAddress::LocalHost, {9118}, application.applicationDirPath());
    return application.exec();
} catch (const std::exception&) { // the port is taken
    return 1;
}
