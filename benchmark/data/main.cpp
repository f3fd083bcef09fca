// Makes the large account set that measurements run on.
#include "benchmark/data/largeset.h"
#include "core/rules/context.h"

#include <QCoreApplication>
#include <QElapsedTimer>

#include <cstdio>

// Ends with 0 when the set is made, 2 when the number of arguments is wrong, and 1 when a Failure
// comes out of any step, whose text then goes to stderr.
int main(int argc, char** argv) try {
    const QCoreApplication application(argc, argv);
    const QStringList words = application.arguments();
    if (words.size() < 2 || words.size() > 3) {
        std::fprintf(stderr,
                     "Usage: bench_data FOLDER [DATABASE]\n"
                     "Makes the account set as a file in the folder, or as a database of the PostgreSQL\n"
                     "server that PGHOST, PGPORT, PGUSER and PGPASSWORD name. Its password is \"bench\".\n");
        return 2;
    }
    // Creates missing parent folders too. The folder is needed even when the set goes to a server,
    // since the context is built on it.
    QDir().mkpath(words[1]);
    TFormDM context(QDir(words[1]).absolutePath());
    NewAccountSet wanted{.companyName = "测试大药房", .administratorPassword = "bench"};
    // The second argument names the database and thereby chooses the server. Host and port fall
    // back to localhost and 5432; user and password stay empty if their variables aren't set.
    if (words.size() == 3) {
        wanted.engine = Database::Engine::Postgres;
        wanted.server = {qEnvironmentVariable("PGHOST", "localhost"),
                         qEnvironmentVariable("PGPORT", "5432").toInt(), words[2],
                         qEnvironmentVariable("PGUSER"), qEnvironmentVariable("PGPASSWORD")};
    }
    QElapsedTimer timer;
    timer.start();
    makeLargeAccountSet(wanted);
    std::printf("Made in %.1f s.\n", double(timer.elapsed()) / 1000);
    return 0;
} catch (const Failure& failure) {
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
