// Previous studies in a database of 10,000: how long the UI thread is busy, and when the list is complete.
// All patients there have one birth date, the hardest case for similar names.
//
//     prior_bench FOLDER        a folder of archive_bench

#include <QCoreApplication>
#include <QElapsedTimer>
#include <cstdio>

#include "core/Config.h"
#include "database/Archive.h"
#include "network/priors/PriorQueryThread.h"

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    if (argc < 2) return std::fprintf(stderr, "prior_bench FOLDER\n"), 1;
    TNyInfo* info = TConfig::GetInstance()->GetInfo();
    info->InitializeObject();
    info->GetServerSettings()->DatabaseDir = info->GetServerSettings()->ImageBoxDir = argv[1];
    if (const QString problem = Archive::Instance().Open(); !problem.isEmpty())
        return std::fprintf(stderr, "%s\n", qUtf8Printable(problem)), 1;

    for (const bool similar : {false, true}) {
        TPriorQueryParams params;
        params.PatientID = "PAT77";
        params.PatientName = "Family9763, Given77";
        params.PatientBirthDate = "19600229";
        params.IncludeSimilarPatientNames = similar;
        TPriorConfig config;
        config.AssignQueryParams(params);
        double kept = 0, listed = 0;
        for (int run = 0; run < 5; ++run) {
            TPriorQueryThread search(config);
            QElapsedTimer timer;
            timer.start();
            search.Start([&] { listed = timer.nsecsElapsed() / 1e6; });
            kept = timer.nsecsElapsed() / 1e6;
            for (listed = 0; listed == 0;) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        }
        std::printf("%-20s  UI thread %6.1f ms   list stands after %6.1f ms (limit 500)\n",
                    similar ? "with similar names" : "by patient ID", kept, listed);
    }
    FreeAllSingletons();
}
