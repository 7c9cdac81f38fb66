// The images on screen as other programs get them.
#include <QDir>
#include <QMenu>

#include "ViewerInstallation.h"
#include "core/Files.h"
#include "core/IniFile.h"
#include "database/ImportFileToDatabase.h"
#include "imageview/ReadingData.h"
#include "support/DcmtkTools.h"
#include "support/FileContent.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "viewer/ActiveView.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyModel.h"
#include "viewer/outside/VolumeExport.h"

namespace {

// Builds slices with rows along x and columns along y, so their normal is +z and only z differs.
// The file of each key is the index in the list, which lets a test write an expected order as "1
// 0".
std::vector<VolumeSlice> slicesAt(const std::vector<double>& places) {
    std::vector<VolumeSlice> slices;
    for (const double z : places) {
        FramePlane plane;
        plane.valid = true;
        plane.row = {1, 0, 0};
        plane.column = {0, 1, 0};
        plane.position = {0, 0, z};
        slices.push_back({{QString::number(slices.size()), 1}, plane});
    }
    return slices;
}

// Fixture for handing a volume to the 3D program. A small script takes the place of that program,
// and the target points to folders and a memory name that belong to this test run.
class Outside : public ViewerInstallation {
protected:
    Outside() {
        QDir().mkpath(installation.path("3D"));
        // The script appends a line to a file named after itself plus .log, which proves that it
        // was really started. It needs the right to execute for that.
        WriteFile(target.program, "#!/bin/sh\necho started >> \"$0.log\"\n",
                  QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }

    static Phantom Ct(const QString& patient = "Holm^Ida") {
        Phantom series(Phantom::CT);
        series.patientName = series.patientId = patient;
        return series;
    }
    // Runs the export; true when the 3D program was started.
    bool Export(VolumeExport& volume) {
        bool isStarted = false;
        QObject::connect(&volume, &VolumeExport::Started, [&] { isStarted = true; });
        volume.ExportTo3D();
        // Waits for the end of the export and not for its success, so that exports meant to fail
        // return as well.
        EXPECT_TRUE(Until([&] { return !volume.IsRunning(); }));
        return isStarted && Until([&] { return QFile::exists(target.program + ".log"); });
    }
    // The voxels as the 3D program reads them.
    QByteArray Voxels(int mode, int slices) const {
        // Mode 0 passes the volume through shared memory, seen here as a file. The other mode
        // writes one numbered file per slice, and these are joined in the order of their numbers.
        if (mode == 0) return contentOf("/dev/shm/" + target.memoryName);
        QByteArray all;
        for (int i = 0; i < slices; ++i) all += contentOf(target.folder + "Slices." + QString::number(i));
        return all;
    }
    // Reads the file anew on every call, so each export is checked against its own settings.
    IniFile Info() const { return IniFile(target.folder + "info.ini"); }

    // The process ID in the memory name keeps test runs at the same time from reading each other's
    // volume.
    const VolumeExport::Target target{installation.path("3D/3D"), installation.path("3D/raw/"),
                                      "Tessaro-test-" + QString::number(QCoreApplication::applicationPid())};
};

}  // namespace

// Spacing is ten times the distance between the places: 0 and 5 give 50. In the order of the
// volume the place along the normal falls, so rising input is reversed and falling input stays as
// it is.
TEST(VolumeOrder, FollowsThePlacesOfTheSlices) {
    const struct {
        std::vector<double> places;
        double spacing;
        bool isUniform;
        const char* slices;
    } cases[] = {{{0, 5}, 50, true, "1 0"},              // along the normal: the last slice comes first
                 {{10, 7, 4}, 30, true, "0 1 2"},        // against the normal
                 {{0, 2.5, 5.0004}, 25, true, "2 1 0"},  // hundredths count
                 {{0, 2.5, 5.002}, 25, false, "2 1 0"},
                 {{0, 5, 0, 5}, 50, false, "3 2 1 0"},  // two slices at each of two times
                 {{0, 0, 5, 10}, 50, true, "3 2 1"},    // the first of two slices at one place is left out
                 {{4, 4, 4}, 0, true, ""}};
    for (const auto& c : cases) {
        const VolumeOrder volume = OrderVolume(slicesAt(c.places));
        QStringList slices;
        for (const FrameKey& key : volume.slices) slices << key.file;
        EXPECT_EQ(slices.join(' ').toStdString(), c.slices);
        // The tolerance covers the uneven case: its gaps of 2.5 and 2.502 become 25 and 25.02.
        EXPECT_NEAR(volume.spacing, c.spacing, 0.03) << c.slices;
        EXPECT_EQ(volume.isUniform, c.isUniform) << c.slices;
    }
    // All slices lie at one place, so the places give no distance. The second argument then stands
    // in for it: 2 becomes 20.
    EXPECT_EQ(OrderVolume(slicesAt({4, 4, 4}), 2).spacing, 20);
}

TEST(VolumeOrder, HasSlicesOfOnePlaneOnly) {
    std::vector<VolumeSlice> series = slicesAt({0, 5, 10, 15, 20});
    // Turns the first slice out of the plane of the others. The remaining four of five are a clear
    // majority, so they form the volume and the odd one is dropped.
    series[0].plane.column = {0, 0, -1};  // a localizer in front
    const VolumeOrder volume = OrderVolume(series);
    EXPECT_EQ(volume.slices.size(), 4);
    EXPECT_NEAR(volume.spacing, 50, 0.03);
    EXPECT_TRUE(volume.isUniform);

    series[1].plane.column = {0, 0, -1};  // three planes, none of them with more than half of the slices
    // The planes now hold 2, 1 and 2 of the five slices. No volume comes out of this, and the
    // distance passed in the last check does not change that.
    series[2].plane.row = {0, 0, 1};
    EXPECT_EQ(OrderVolume(series).spacing, 0);
    EXPECT_EQ(OrderVolume(series, 5).spacing, 0);
}

TEST_F(Outside, TheVolumeHasEveryStoredValueInItsPlace) {
    const Phantom series = Ct("Holm^Ida");
    Import(series);
    Open({Row(series.studyUid)});
    VolumeExport volume(Parts(), target);
    // Both ways of handing over must give the same voxels and the same description.
    for (const int mode : {0, 1}) {
        TConfig::GetInstance()->GetInfo()->GetAdditionalSettings()->Ny3DExportMode = mode;
        ASSERT_TRUE(Export(volume));
        const QByteArray voxels = Voxels(mode, series.slices);
        // Two bytes for each voxel, without padding or a header.
        ASSERT_EQ(voxels.size(), qsizetype(series.columns) * series.rows * series.slices * 2);
        const auto* value = reinterpret_cast<const qint16*>(voxels.constData());
        int wrong = 0;
        // The volume starts with the last slice of the series, as in the order tests above.
        // Mismatches are counted, so a wrong order gives one failure and not one per voxel.
        for (int slice = series.slices - 1; slice >= 0; --slice)
            for (int row = 0; row < series.rows; ++row)
                for (int column = 0; column < series.columns; ++column)
                    wrong += *value++ != series.value(column, row, slice);
        EXPECT_EQ(wrong, 0) << mode;

        const IniFile info = Info();
        EXPECT_EQ(info.ReadInteger("SETTINGS", "ImportMode", -1), mode);
        // In the same unit as the spacing of VolumeOrder, where 30 stands for a distance of 3.
        EXPECT_EQ(info.ReadString("SERIES DEFINITIONS", "ZSpacing").toDouble(), 30);
        EXPECT_EQ(info.ReadString("SERIES DEFINITIONS", "XSpacing").toDouble(), 8);
        EXPECT_EQ(info.ReadInteger("SERIES DEFINITIONS", "ZDim"), series.slices);
        EXPECT_EQ(info.ReadInteger("SERIES DEFINITIONS", "PixelRepresentation"), 1);
        EXPECT_EQ(info.ReadInteger("SERIES DEFINITIONS", "RequestedSeriesNumber"), 2);
        EXPECT_EQ(info.ReadString("SERIES DEFINITIONS", "StudyInstanceUID"), series.studyUid);
        EXPECT_EQ(info.ReadString("DEMOGRAPHICS", "PatientName"), "Holm^Ida");
        EXPECT_FALSE(info.ValueExists("SETTINGS", "ImagePath"));
    }
    // Looked at after the round with files, when the shared memory of the first round must be gone
    // as well.
    EXPECT_FALSE(QFile::exists("/dev/shm/" + target.memoryName));  // no data of the patient is left
}

// In every PET series each slice has its own scale.
TEST_F(Outside, SlicesWithAScaleEachBecomeOneVolume) {
    const Phantom series(Phantom::MR);
    const QStringList files = series.write(installation.path("pet"));
    // Gives 1, 1.25, 0.25, 0.5 and 0.75 for the first five slices and then repeats. Neighbours
    // always differ, and the largest slope is not in the first slice.
    const auto slopeOf = [](int slice) { return 0.25 * (1 + (slice + 3) % 5); };
    for (int slice = 0; slice < series.slices; ++slice) {
        // Slope and intercept are written into each file before its import, which is why the
        // series is not brought in with Import.
        output("dcmodify", {"-nb", "-i", QString("(0028,1053)=%1").arg(slopeOf(slice)), "-i", "(0028,1052)=0",
                            files[slice]});
        ASSERT_FALSE(ImportFileToDatabase(files[slice], false).isEmpty());
    }
    Open({Row(series.studyUid)});
    VolumeExport volume(Parts(), target);
    TConfig::GetInstance()->GetInfo()->GetAdditionalSettings()->Ny3DExportMode = 1;
    ASSERT_TRUE(Export(volume));
    const double scale = Info().ReadString("SERIES DEFINITIONS", "Scale").toDouble();
    // The largest slope of all slices becomes the scale of the whole volume.
    EXPECT_EQ(scale, 1.25);
    const QByteArray voxels = Voxels(1, series.slices);
    const auto* value = reinterpret_cast<const quint16*>(voxels.constData());
    double farthest = 0;
    for (int slice = series.slices - 1; slice >= 0; --slice)
        for (int row = 0; row < series.rows; ++row)
            for (int column = 0; column < series.columns; ++column)
                farthest = std::max(
                    farthest, std::abs(*value++ * scale - series.value(column, row, slice) * slopeOf(slice)));
    // The values are brought to the common scale and rounded, so none may be off by more than half
    // a step, here 0.625.
    EXPECT_LE(farthest, scale / 2);
}

TEST_F(Outside, OnlySlicesOfOneStudyAreAVolume) {
    // Two studies of the same patient, so it is the study and not the patient that makes the
    // export refuse.
    const Phantom ida = Ct("Holm^Ida"), prior = Ct("Holm^Ida");
    Import(ida);
    Import(prior);
    Open({Row(ida.studyUid), Row(prior.studyUid)});
    // Selects every slice of the first series of both studies. The export takes the selection,
    // which now mixes the two.
    for (int study = 0; study < 2; ++study)
        for (const SeriesEntry& entry : Parts().studies.Files(Parts().studies.Places(study).first())->entries)
            Parts().data.selected.Add(FrameKey::parse(entry.key));
    VolumeExport volume(Parts(), target);
    PreparedAnswers answers;
    EXPECT_FALSE(Export(volume));
    EXPECT_EQ(answers.Asked().value(0), "Sequence could not be sorted to 3D. Execution terminated.");
}

TEST_F(Outside, ASliceThatCannotBeReadEndsTheExport) {
    const Phantom series = Ct();
    Import(series);
    Open({Row(series.studyUid)});
    const auto files = Parts().studies.Files(Parts().placement.PlaceOf(Parts().active.View()));
    const QString damaged = FrameKey::parse(files->entries[2].key).file;
    // Removed after the study was opened, so the viewer still lists the slice and notices the loss
    // only when it reads the file.
    QFile::remove(damaged);
    VolumeExport volume(Parts(), target);
    PreparedAnswers answers;
    EXPECT_FALSE(Export(volume));
    EXPECT_TRUE(answers.Details().value(0).contains(damaged)) << answers.Details().join(' ').toStdString();
    // Without this file the 3D program has no description of a volume, so a failed export leaves
    // nothing that looks complete.
    EXPECT_FALSE(QFile::exists(target.folder + "info.ini"));
}

TEST_F(Outside, AbsentProgramsAreGreyedAndSaySo) {
    Import(Ct());
    MakeWindow();
    // Emits the signal by hand, since the menu itself is never shown here; the state of the
    // command and its hint are checked as they are when it opens.
    Parts().commands.Menu("PostProcPopup")->aboutToShow();
    const QAction* command = Parts().commands.Find("Ny3DMPRVRTMIPSDD1");
    EXPECT_FALSE(command->isEnabled());
    EXPECT_EQ(Parts().commands.Hint(command), "This program is not installed.");
}
