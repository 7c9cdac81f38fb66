/*
 * Calls the registration module as a storage server would and compares the rows it writes with
 * those of a viewer and with the files in the image box. A Record turns a file's header into the
 * texts that are passed, `store` puts the file in its place, `regimage` registers it and `look`
 * queries the database. The file has to be stored before it is registered. The installation is
 * shared, so rows and files of one test are still there in the next.
 */
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>
#include <deque>
#include <mutex>
#include <thread>

#include "core/FolderContents.h"
#include "core/Workers.h"
#include "database/DatabaseFile.h"
#include "database/HeaderClass.h"
#include "database/ImageBox.h"
#include "database/SQLiteAdapter.h"
#include "database/SQLiteConnection.h"
#include "dicom/DICOM.h"
#include "platform/Folders.h"
#include "platform/Installation.h"
#include "platform/Mailbox.h"
#include "platform/Messages.h"
#include "platform/Module.h"
#include "registration/wendrel_api.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// The record that the storage server passes for a file: 42 texts from its header.
class Record {
public:
    explicit Record(const QString& path) : Record(path, path) {}
    /// `source` is a copy of the file that remains when somebody deletes the study.
    Record(const QString& path, const QString& source) {
        TStudyInfo study;
        THeaderClass().ReadImageHeader(source, study, false);
        // The references point into `study`, which must live until the texts have been copied. A
        // header without a series or an image cannot be used here.
        const TSeriesInfo& series = study.Series.first();
        const TImageInfo& image = series.Images.first();
        // The order must be that of the fields in DcmRegistrationData from `fileName` on, since
        // the loop below assigns them by position. A value inserted here without its field shifts
        // all that follow. Only the path comes from `path`; the header was read from `source`.
        const QString values[] = {path,
                                  "1.2.840.10008.1.2.1",
                                  "SENDER",
                                  study.PatientID,
                                  study.PatientName,
                                  study.PatientBD,
                                  study.PatientSex,
                                  study.StudyInstanceUID,
                                  study.StudyDate,
                                  study.StudyTime,
                                  study.PhysiciansName,
                                  study.AccessionNumber,
                                  study.StudyDescription,
                                  study.InstitutionName,
                                  series.SerInstUID,
                                  series.SeriesNumber,
                                  series.SerModality,
                                  series.SerDate,
                                  series.SerTime,
                                  series.SerDesc,
                                  series.PatPosition,
                                  series.BodyPart,
                                  "Maker",
                                  series.FrameOfRefUID,
                                  image.SopClassUID,
                                  image.SopInstUID,
                                  image.AcqNumber,
                                  image.ImageNumber,
                                  image.ImageDate,
                                  image.ImageTime,
                                  image.EchoNumber,
                                  image.NumberOfFrames,
                                  image.SliceLocation,
                                  image.ImOrPat,
                                  image.ImPosPat,
                                  image.ImageType,
                                  image.EchoTime,
                                  image.RepetitionTime,
                                  image.DiffusionBValue,
                                  image.DiffusionGradientOrientation,
                                  image.TemporalPositionIdentifier,
                                  image.TriggerTime};
        const char16_t** entry = &data.fileName;
        for (const QString& value : values) {
            // A deque leaves its elements in place when it grows at the end, so pointers taken
            // earlier stay valid. In a vector, short strings would move together with their
            // characters.
            m_texts.push_back(value.toStdU16String());
            *entry++ = m_texts.back().c_str();
        }
    }

    // The pointers lead into `m_texts`, so the data can be used only while this Record lives, and
    // a copied Record would still point to the texts of the original.
    DcmRegistrationData data{};

private:
    std::deque<std::u16string> m_texts;
};

// An installation as the storage server finds it, with the module loaded.
class Regimage : public testing::Test {
protected:
    Regimage() {
        Installation::prepare();
        Module module("Wendrel.dll");
        // `module` ends with the constructor while `regimage` stays in use, so the tests rely on
        // the library remaining loaded. If loading fails the pointer stays null, which the tests
        // check first.
        if (module.load()) regimage = module.resolve<RegimageFunction>("regimage");
    }

    ~Regimage() override {
        // Background tasks may still use the singletons, so they have to end before these are
        // freed.
        Workers().waitForDone();
        FreeAllSingletons();
    }

    // A file as the server stores it: in its place in the image box.
    QString store(const QString& file) const {
        TStudyInfo study;
        THeaderClass().ReadImageHeader(file, study, false);
        const TSeriesInfo& series = study.Series.first();
        const QString path =
            ImageBox(Folders::database())
                .imageFile(study.StudyInstanceUID, series.SerInstUID, series.Images.first().SopInstUID);
        QDir().mkpath(QFileInfo(path).path());
        // Copying takes time, and a search for *.dcm must not find half a file; the finished copy
        // appears in one step by renaming. QFile::rename does not replace an existing file, so an
        // empty result means that the object is already there or that its folder vanished
        // meanwhile.
        QFile::copy(file, path + ".part");
        return QFile::rename(path + ".part", path) ? path : QString();
    }

    static QStringList look(const char* sql) {
        // Opens the database anew for each query, apart from the connections of the module and the
        // viewer. The queries here select a single column, so there is one text for each row.
        DatabaseFile file(Folders::database());
        return Query(file, sql).texts();
    }

    // The module keeps its database open as long as the process runs, so all tests share one installation.
    static TestInstallation& shared() {
        static TestInstallation installation;
        return installation;
    }

    // Members are set before the constructor's body runs, so the installation exists when
    // Installation::prepare is called.
    TestInstallation& installation = shared();
    RegimageFunction regimage = nullptr;
};

QStringList writePhantom(const QString& folder, int slices, int series = 1) {
    Phantom phantom(Phantom::CT);
    phantom.slices = slices;
    phantom.columns = phantom.rows = 32;
    phantom.seriesNumber = series;
    // A name outside Latin letters shows whether the texts pass through UTF-16 and the database
    // unchanged.
    phantom.patientName = "山田^太郎";
    return phantom.write(folder);
}

}  // namespace

TEST_F(Regimage, WritesTheRowsOfAnImportAndTellsViewers) {
    ASSERT_TRUE(regimage);
    QStringList notices;
    const auto take = [&](const MailMessage& message) {
        notices.append(message.text());
        return 0;
    };
    // Both mailboxes add to the same list, so the order of the notices can be checked too: first
    // the image for the browser, then the sender.
    Mailbox browser(Messages::studyBrowser, take), ris(Messages::risInterface, take);
    ASSERT_TRUE(browser.open());
    ASSERT_TRUE(ris.open());

    const QString source = writePhantom(installation.path("source"), 1).first(), stored = store(source);
    const Record record(stored);
    ASSERT_EQ(regimage(&record.data), 1);
    ASSERT_EQ(regimage(&record.data), 1) << "sent again";
    QElapsedTimer timer;
    timer.start();
    // Processing events lets the notices be delivered. After a minute the loop gives up, and a
    // missing notice fails the next check instead of blocking the run.
    while (notices.size() < 2 && timer.elapsed() < 60'000)
        QCoreApplication::processEvents(QEventLoop::AllEvents, 50);
    ASSERT_EQ(notices.size(), 2) << "one for the new image, one for the sender";
    const QJsonObject notice = QJsonDocument::fromJson(notices.first().toUtf8()).object();
    EXPECT_EQ(notice["sop_iuid"].toString(), QFileInfo(stored).completeBaseName());
    EXPECT_EQ(notices.last(), "SENDER");

    // All columns but the time of registration.
    const char* const everything = R"(
        SELECT quote(study_iuid) || quote(study_id) || quote(study_date) || quote(study_time) ||
            quote(accession_number) || quote(study_description) || quote(ref_physician_name) ||
            quote(patient_birthdate) || quote(patient_sex) || quote(read) || quote(locked) ||
            quote(patient_id) || quote(patient_name) || quote(series_iuid) || quote(series_number) ||
            quote(modality) || quote(series_description) || quote(series_date) || quote(series_time) ||
            quote(institution_name) || quote(perf_physician_name) || quote(protocol_name) ||
            quote(patient_position) || quote(body_part) || quote(laterality) || quote(sop_iuid) ||
            quote(sop_cuid) || quote(instance_number) || quote(acquisition_date) ||
            quote(acquisition_time) || quote(acquisition_number) || quote(instance_creation_date) ||
            quote(instance_creation_time) || quote(image_type) || quote(image_orientation_patient) ||
            quote(image_position_patient) || quote(slice_location) || quote(number_of_frames) ||
            quote(echo_time) || quote(repetition_time) || quote(echo_number) || quote(diffusion_bvalue) ||
            quote(diffusion_gradient_orientation) || quote(temporal_position_identifier) ||
            quote(trigger_time)
        FROM patient JOIN study USING (local_patient_id) JOIN series USING (study_iuid)
            JOIN image USING (series_iuid))";
    // quote() turns NULL into the word NULL and puts texts in quotes. So a missing value differs
    // from an empty one, and a single NULL does not make the whole joined text NULL.
    const QStringList registered = look(everything);
    // The object was sent twice and must have one row. This needs a database without other images,
    // so the test cannot follow the others in the same process.
    ASSERT_EQ(registered.size(), 1);
    TSQLiteAdapter viewer;
    viewer.SetIBDirectory(Folders::database());
    viewer.SetDBDirectory(Folders::database());
    // Without this the rows of the module would remain, and the comparison would not show what the
    // viewer writes itself.
    viewer.Connection().ClearSQLiteDB();
    viewer.Filename = source;
    ASSERT_TRUE(viewer.RegisterImage());
    EXPECT_EQ(look(everything), registered);

    // Linux lists here the files mapped into this process, among them its shared libraries.
    QFile maps("/proc/self/maps");
    ASSERT_TRUE(maps.open(QIODevice::ReadOnly));
    EXPECT_FALSE(maps.readAll().contains("libtolvane")) << "a header needs no toolkit";

    Record outside(stored);
    // The UID becomes part of a path, so one that leads to another folder must be refused. The
    // field may point to a literal, as that outlives the record.
    outside.data.studyInstanceUid = u"../x";
    EXPECT_EQ(regimage(&outside.data), 0);
    // The same record was accepted above; only the file is missing now.
    QFile::remove(stored);
    EXPECT_EQ(regimage(&record.data), 0) << "the file has gone";
}

// Senders on eight threads, while a viewer imports, deletes and searches in the same file.
TEST_F(Regimage, AgreesWithTheFilesBesideABusyViewer) {
    ASSERT_TRUE(regimage);
    constexpr int senders = 8, objects = 25;
    std::vector<QStringList> files;
    // Nine sets of 25 files: one for each sender, and the last for the viewer.
    for (int i = 0; i <= senders; ++i)
        files.push_back(writePhantom(installation.path("source" + QString::number(i)), objects));

    // Calls of `regimage` take turns, while storing files and the work of the viewer go on beside
    // them without this lock.
    std::mutex oneAtATime;
    std::atomic<int> running = senders, refused = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < senders; ++i)
        threads.emplace_back([&, i] {
            for (const QString& file : files[size_t(i)]) {
                // A sender repeats an object until the server reports success.
                bool registered = false;
                // The viewer may delete the study between storing and registering. `store` or
                // `regimage` then fails, and the next attempt stores the file again; only five
                // failures in a row count as refused.
                for (int attempt = 0; attempt < 5 && !registered; ++attempt) {
                    const QString stored = store(file);
                    if (stored.isEmpty()) continue;
                    const Record record(stored, file);
                    const std::lock_guard lock(oneAtATime);
                    registered = regimage(&record.data);
                }
                refused += !registered;
            }
            --running;
        });

    TSQLiteAdapter viewer;
    viewer.SetIBDirectory(Folders::database());
    viewer.SetDBDirectory(Folders::database());
    // Runs until the last sender has finished. Each round imports one of the viewer's files,
    // starting again after 25, and every third round deletes a study: in round 6 with 4 studies
    // found, the one at index 2.
    for (int round = 0; running > 0; ++round) {
        viewer.Filename = files.back().at(round % objects);
        EXPECT_TRUE(viewer.RegisterImage());
        viewer.Connection().LoadModelFromDB();
        QStringList studies;
        viewer.StudyLevelFind(TStudyInfo(), studies);
        if (round % 3 == 0 && !studies.isEmpty()) viewer.DeleteStudy(studies.at(round % studies.size()));
    }
    // The counts and the files are final only after all senders have ended.
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(refused, 0);

    QStringList stored;
    // What counts are the files left in the image box; those below .deleted belong to removed
    // studies and must have no rows.
    ScanSubFolder(Folders::database(), "*.dcm", stored);
    QStringList kept;
    for (const QString& file : stored)
        if (!file.contains("/.deleted/")) kept.append(QFileInfo(file).completeBaseName());
    // UIDs consist of digits and dots, so this order agrees with ORDER BY in SQLite.
    kept.sort();
    EXPECT_FALSE(kept.isEmpty());
    // An image whose series, study or patient is missing drops out of the joins. The lists
    // therefore differ for a file without rows, a row without its file and a row without its
    // parents.
    EXPECT_EQ(look("SELECT sop_iuid FROM image JOIN series USING (series_iuid) JOIN study USING (study_iuid) "
                   "JOIN patient USING (local_patient_id) ORDER BY sop_iuid"),
              kept);
}

TEST_F(Regimage, CountsTheFramesThatTheFileHolds) {
    Phantom clip(Phantom::UltrasoundClip);
    const QString file = clip.write(installation.path("clip"))[0];
    // dcmodify from DCMTK writes 2147483647, the largest signed 32-bit number, into the header
    // without keeping a backup.
    ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-m", "(0028,0008)=2147483647", file}), 0);
    Record record(store(file));
    // The server passes on the same false number, so neither text can be taken over; the row must
    // hold the frames really present in the file.
    record.data.numberOfFrames = u"2147483647";
    ASSERT_EQ(regimage(&record.data), 1);
    // The pointer from qPrintable is valid until the end of the whole expression, which includes
    // the call of `look`.
    EXPECT_EQ(look(qPrintable("SELECT number_of_frames FROM image WHERE sop_iuid = '" +
                              clip.sopInstanceUid(0) + "'")),
              QStringList{QString::number(clip.slices)});
}

TEST_F(Regimage, RowsAreMadeAnewToTheEndAlthoughTheServerStopsMeanwhile) {
    Module module("Wendrel.dll");
    ASSERT_TRUE(module.load());
    StudyRegistry& registry = *module.resolve<StudyRegistryFunction>("studyRegistry")();
    const std::u16string folder = Folders::database().toStdU16String();
    const DatasetPtr workspace = NewDataset();
    for (const char* name : {"one", "other"})
        ASSERT_NE(store(writePhantom(installation.path(name), 1)[0]), QString());
    // Removes the database together with files whose names extend its own, such as a journal, and
    // leaves the images. The rows can then come only from the files.
    for (const QString& name : QDir(Folders::database()).entryList({"*.db*"}))
        ASSERT_TRUE(QFile::remove(Folders::database() + name));
    ASSERT_EQ(registry.Open(folder.c_str(), folder.c_str()), nullptr);
    // Settle returns true as long as work is left. With two studies stored, one call cannot
    // finish, and closing now stands for a server that stops halfway.
    EXPECT_TRUE(registry.Settle(*workspace)) << "one of the studies is left";
    registry.Close();
    // The work left over must be found again after reopening, since nothing but the files and the
    // database carries it across.
    ASSERT_EQ(registry.Open(folder.c_str(), folder.c_str()), nullptr);
    while (registry.Settle(*workspace)) continue;
    // The folders carry the UIDs of their studies. entryList leaves out hidden entries such as
    // .deleted because QDir::Hidden is not given.
    QStringList studies = QDir(Folders::database()).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
    studies.sort();
    EXPECT_EQ(look("SELECT study_iuid FROM study ORDER BY study_iuid"), studies);
}
