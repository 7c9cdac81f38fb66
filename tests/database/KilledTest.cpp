/*
 * Checks that a program killed at a random moment leaves files and rows that agree. A child
 * process registers and deletes images until SIGKILL ends it; a second child then opens the same
 * database, waits for the background work of the start and compares the image box with the tables.
 * The parent does not open the database itself, so the next fork copies no connection.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QFileInfo>
#include <QRandomGenerator>

#include "core/FolderContents.h"
#include "core/Workers.h"
#include "database/DatabaseFile.h"
#include "database/SQLiteAdapter.h"
#include "database/SQLiteConnection.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// Runs `work` in another process, which begins as a copy of this one. So this process must not have threads
// or an open database.
template <class Work>
pid_t startProgram(Work work) {
    // fork copies just the calling thread. A lock held by a pool thread would stay locked in the
    // child for ever.
    Workers().waitForDone();
    PartWorkers().waitForDone();
    const pid_t program = fork();
    // _exit skips the exit handlers and static destructors that the child inherited from the test
    // program.
    if (program == 0) _exit(work());
    return program;
}

void openViewer(TSQLiteAdapter& viewer, const TestInstallation& installation) {
    viewer.SetIBDirectory(installation.path("box"));
    viewer.SetDBDirectory(installation.path("db"));
}

// Imports and deletes for ever.
int workOn(const TestInstallation& installation, const QStringList& files) {
    TSQLiteAdapter viewer;
    openViewer(viewer, installation);
    for (int i = 0;; ++i) {
        viewer.Filename = files.at(i % files.size());
        viewer.RegisterImage();
        // The path ends in study/series/file; without the file, the second part from the end is
        // the study UID.
        if (i % 7 == 0)
            viewer.DeleteStudy(QFileInfo(viewer.FilenameInDatabase()).dir().path().section('/', -2, -2));
    }
}

// Starts as a viewer does and compares files and rows: 0 when they agree.
int compare(const TestInstallation& installation) {
    TSQLiteAdapter viewer;
    openViewer(viewer, installation);
    Workers().waitForDone();
    QStringList files, rows;
    ScanSubFolder(installation.path("box"), "*.*", files);
    for (QString& file : files) file = QFileInfo(file).fileName();
    files.sort();
    DatabaseFile database(installation.path("db"));
    // The joins leave out an image whose series, study or patient is lacking, so a broken chain
    // shows up as a difference too.
    Query query(database,
                "SELECT sop_iuid FROM image JOIN series USING (series_iuid) JOIN study USING (study_iuid) "
                "JOIN patient USING (local_patient_id) ORDER BY sop_iuid");
    QString uid;
    while (query.next()) {
        query >> uid;
        rows.append(uid + ".dcm");
    }
    // Adding .dcm changes the order: 1.2 comes before 1.2.3, but 1.2.3.dcm before 1.2.dcm.
    rows.sort();
    if (files == rows) return 0;
    std::fprintf(stderr, "files: %s\nrows: %s\n", qPrintable(files.join(' ')), qPrintable(rows.join(' ')));
    return 1;
}

}  // namespace

TEST(Killed, LeavesADatabaseThatAgreesWithTheFiles) {
    TestInstallation installation;
    QStringList files;
    for (int study = 0; study < 3; ++study) {
        Phantom phantom(Phantom::CT);
        phantom.slices = 5;
        phantom.columns = phantom.rows = 32;
        files += phantom.write(installation.path("source" + QString::number(study)));
    }
    // The rounds share one installation, so a later one starts from what the kills before it left.
    for (int round = 0; round < 25; ++round) {
        const pid_t worker = startProgram([&] { return workOn(installation, files); });
        usleep(useconds_t(QRandomGenerator::global()->bounded(10'000, 90'000)));
        kill(worker, SIGKILL);
        waitpid(worker, nullptr, 0);

        // Starts as a failure, so a waitpid that fails is noticed. 0 means a normal exit with code
        // 0.
        int status = 1;
        waitpid(startProgram([&] { return compare(installation); }), &status, 0);
        ASSERT_EQ(status, 0) << "after round " << round;
    }
}
