// The study database with 10,000 studies, 30,000 series and 2 million images: what people wait for, and its
// limits.
//
//     archive_bench FOLDER [STUDIES [IMAGES]]
//
// Makes the archive in FOLDER when it is not there yet (some 800 MB). IMAGES are those of each series, 67
// unless told otherwise.

#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <algorithm>
#include <cstdio>
#include <vector>

#include "core/Files.h"
#include "core/Logger.h"
#include "core/Workers.h"
#include "database/DatabaseFile.h"
#include "database/SQLiteAdapter.h"
#include "database/SQLiteConnection.h"
#include "database/SeriesSource.h"

namespace {

void makeArchive(const QString& folder, int studies, int images) {
    // An archive with at least as many studies is kept as it is: asking for 10,000 where 100,000
    // exist changes nothing, and IMAGES is not compared.
    DatabaseFile file(folder);
    {
        Query count(file, "SELECT COUNT(*) FROM study");
        int present = 0;
        if (count.next()) count >> present;
        if (present >= studies) return;
    }
    std::printf("Making %d studies ...\n", studies);
    // The order of the inserts matters, since each reads the rows of the one before: studies come
    // from patient, series from study, images from series. With 10,000 studies and 67 images that
    // gives 30,000 series and 2,010,000 images.
    Change change(file);
    (Query(file,
           "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?) "
           "INSERT INTO patient (local_patient_id, patient_id, patient_name, created_time) "
           "SELECT i, 'PAT' || i, 'Family' || (i * 7919 % 10000) || '^Given' || i, datetime('now') FROM n")
     << studies)
        .run();
    // One study for each patient, dated up to 2999 days before the end of 2024: patient 1 gets
    // 2024-12-30, patient 3000 gets 2024-12-31 again. So each day has three or four of 10,000
    // studies.
    Query(file,
          "INSERT INTO study (study_iuid, local_patient_id, study_id, study_date, study_time, "
          "accession_number, "
          "study_description, ref_physician_name, patient_birthdate, patient_sex, created_time) "
          "SELECT '1.2.276.0.7230010.3.2.' || local_patient_id, local_patient_id, '1', "
          "date('2024-12-31', '-' || (local_patient_id % 3000) || ' day'), '10:11:12.000', 'ACC' || "
          "local_patient_id, "
          "'Examination ' || (local_patient_id % 50), 'Referrer^' || (local_patient_id % 200), '1960-02-29', "
          "'F', "
          "datetime('now') FROM patient")
        .run();
    // Joining with s gives each study three series. The modality follows from the patient's number
    // plus n: patient 1 has CT, CT and MR, patient 4 has US, CT and CT. So three studies in four
    // contain MR.
    Query(file,
          "WITH s(n) AS (VALUES (1), (2), (3)) "
          "INSERT INTO series (series_iuid, study_iuid, series_number, modality, series_description, "
          "series_date, "
          "series_time, institution_name, patient_position, body_part, created_time) "
          "SELECT study_iuid || '.' || n, study_iuid, n, CASE (local_patient_id + n) % 4 WHEN 0 THEN 'MR' "
          "WHEN 1 "
          "THEN 'US' ELSE 'CT' END, 'Series ' || n, study_date, study_time, 'Hospital ' || (local_patient_id "
          "% 5), "
          "'HFS', 'CHEST', datetime('now') FROM study, s")
        .run();
    (Query(
         file,
         "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?) "
         "INSERT INTO image (sop_iuid, sop_cuid, series_iuid, instance_number, acquisition_date, "
         "acquisition_time, "
         "acquisition_number, instance_creation_date, instance_creation_time, image_type, "
         "image_orientation_patient, image_position_patient, slice_location, number_of_frames, echo_time, "
         "repetition_time, echo_number, diffusion_bvalue, diffusion_gradient_orientation, "
         "temporal_position_identifier, trigger_time, created_time) "
         "SELECT series_iuid || '.' || i, '1.2.840.10008.5.1.4.1.1.2', series_iuid, i, series_date, "
         "series_time, '1', "
         "series_date, series_time, 'ORIGINAL\\PRIMARY\\AXIAL', '1\\0\\0\\0\\1\\0', '-100\\-100\\' || i, i, "
         "'', '', "
         "'', '', '', '', '', '', datetime('now') FROM series, n")
     << images)
        .run();
    change.commit();
}

// The work is given the number of its run, so that it can take another study each time. The result
// is the element at runs / 2 after sorting: the fifth of 9, the 26th of 50, the only one of 1.
// Zero runs are not allowed.
double medianMs(int runs, const std::function<void(int)>& work) {
    std::vector<double> times;
    for (int i = 0; i < runs; ++i) {
        QElapsedTimer timer;
        timer.start();
        work(i);
        times.push_back(double(timer.nsecsElapsed()) / 1e6);
    }
    std::sort(times.begin(), times.end());
    return times[times.size() / 2];
}

// Runs the work several times and prints the median beside its limit.
void measure(const char* what, double limitMs, int runs, const std::function<void(int)>& work) {
    const double median = medianMs(runs, work);
    std::printf("%-56s %9.3f ms   limit %7.2f ms %s\n", what, median, limitMs,
                median > limitMs ? "  EXCEEDED" : "");
}

// Describes one image as EnterRows expects it. Study 1.2.3.4.5 with number 7 gives the series
// 1.2.3.4.5.9 and the image 1.2.3.4.5.9.7. Only the image differs from call to call, so repeated
// calls make one series grow.
TStudyInfo objectOf(const QString& study, int number) {
    TImageInfo image;
    image.SopInstUID = study + ".9." + QString::number(number);
    image.SopClassUID = "1.2.840.10008.5.1.4.1.1.2";
    image.ImageNumber = QString::number(number);
    TSeriesInfo series;
    series.SerInstUID = study + ".9";
    series.SerModality = "CT";
    series.Images.append(image);
    TStudyInfo result;
    result.StudyInstanceUID = study;
    result.PatientID = "NEW";
    result.PatientName = "Bench^Mark";
    result.Series.append(series);
    return result;
}

void measureSearches(TSQLiteAdapter& database) {
    // Each text goes into one field of an otherwise empty filter. Among 10,000 patients the family
    // numbers are all different, since 7919 and 10,000 share no factor, so 111 names begin with
    // Family12: 12, 120 to 129 and 1200 to 1299. The range of dates covers 32 days with three
    // studies each, 96 in all.
    const std::pair<const char*, QString TStudyInfo::*> fields[] = {
        {"Family12*", &TStudyInfo::PatientName},
        {"PAT12", &TStudyInfo::PatientID},
        {"20200101-20200201", &TStudyInfo::StudyDate},
        {"MR", &TStudyInfo::Modalities},
        {"Hospital 3", &TStudyInfo::InstitutionName}};
    for (const auto& [text, field] : fields) {
        TStudyInfo filter;
        filter.*field = text;
        measure(qPrintable(QStringLiteral("search \"%1\", rows included").arg(text)), 50, 9, [&](int) {
            QStringList found;
            database.StudyLevelFind(filter, found);
            TStudyInfo row;
            // Finding yields only UIDs. The row of each is fetched as well, because a list of
            // results needs both.
            for (const QString& uid : found) database.GetStudyRow(uid, row);
        });
    }
}

}  // namespace

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    if (argc < 2) return std::fprintf(stderr, "archive_bench FOLDER [STUDIES]\n"), 1;
    // Fewer messages are written to the log, so that logging adds little to the times.
    TLogger::getInstance()->SetLogLimit(LOG_ERROR);
    // The slash at the end is needed: the paths below are made by appending names directly.
    const QString folder = QDir(argv[1]).absolutePath() + '/';
    QDir().mkpath(folder);
    const int studies = argc > 2 ? atoi(argv[2]) : 10'000;
    makeArchive(folder, studies, argc > 3 ? atoi(argv[3]) : 67);

    TSQLiteAdapter database;
    database.SetIBDirectory(folder);
    measure("start: open the file, all patients and studies", 200, 1,
            [&](int) { database.SetDBDirectory(folder); });
    TSQLiteConnection& connection = database.Connection();
    // Spreads the runs over the archive: 0, 1 and 2 give the studies 1, 38 and 75. The result
    // stays within 1 to studies, the numbers that makeArchive has used. With 10,000 studies, 50
    // runs meet 50 different ones, which the measurement of studies not yet open depends on.
    const auto studyUid = [&](int i) {
        return QStringLiteral("1.2.276.0.7230010.3.2.%1").arg(i * 37 % studies + 1);
    };

    measureSearches(database);
    measure("file counts of all studies", 500, 3, [&](int) { connection.CountFilesOfAllStudies(); });
    measure("look again after another program has written", 50, 5,
            [&](int) { connection.LoadModelFromDB(); });
    measure("series list of a study that was not open yet", 20, 50, [&](int i) {
        QStringList series;
        database.getAllSerInstUIDs(studyUid(i), series, false, true);
    });
    // The same numbers as in the measurement before, so the lists of series have already been
    // asked for, and the time is that of the images. Each study has the series .1 to .3; this
    // takes the middle one.
    measure("series selected: 67 images in order", 5, 50, [&](int i) {
        database.SetStudyInstanceUID(studyUid(i));
        database.SetSeriesInstanceUID(studyUid(i) + ".2");
    });
    TStudyInfo study;
    study.StudyInstanceUID = studyUid(1);
    // Made outside the measurement, so that only the question itself is timed.
    const std::unique_ptr<SeriesSource> source = FromDatabase(study);
    measure("has an open study changed? (asked at each image step)", 0.05, 1001,
            [&](int) { source->Revision(); });

    // This UID does not begin like those of the archive, so the study can be filled and deleted
    // without touching the rows that the next run needs.
    const QString added = "1.2.3.4.5";
    QDir().mkpath(folder + added + '/' + added + ".9");
    const QString path = folder + added + '/' + added + ".9/x.dcm";
    // Creates an empty file, closed at once when the temporary object is destroyed. All objects
    // registered below name this one path.
    QFile(path).open(QIODevice::WriteOnly);
    // An acknowledged object must survive a power cut. So each object costs at least the time in which the
    // disc writes a small file.
    const double flush = medianMs(200, [&](int) { WriteFile(folder + "flush", QByteArray(20'000, 'x')); });
    std::printf("%-56s %9.3f ms\n", "(to compare: write a small file to the disc)", flush);
    // The limit follows the disc: where a small file takes 2 ms, an object may take 4.5 ms. The
    // 1000 runs number their images from 1 to 1000, and these are what the next measurement
    // deletes.
    measure("register an object", 2 * flush + 0.5, 1000,
            [&](int i) { EnterRows(objectOf(added, i + 1), path); });
    measure("delete a study of 1000 images", 50, 1, [&](int) { database.DeleteStudy(added); });
    // Tasks still in the pool must end before the singletons are freed, since they may be using
    // them.
    Workers().waitForDone();
    FreeAllSingletons();
}
