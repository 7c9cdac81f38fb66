// Sending images to outside programs. Here these are scripts that write their arguments into a file.
#include <gtest/gtest.h>

#include <QDir>
#include <QDirIterator>
#include <QElapsedTimer>
#include <QThread>

#include "core/Error.h"
#include "core/Files.h"
#include "core/IniFile.h"
#include "exchange/tools/ToolHandOver.h"
#include "platform/Installation.h"
#include "support/FileContent.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// Each test hands work to a small shell script and then reads what the script wrote. transfer()
// builds a request whose call names that script, SendToTool() or CallApplication() carries it out,
// and called() waits for the output.
class ToolHandOver : public testing::Test {
protected:
    ToolHandOver() {
        EXPECT_TRUE(Installation::prepare());
        // The script prints each argument on a line of its own. The quotes around $a keep an
        // argument with blanks on one line, so a value that was split on the way shows up as extra
        // entries in called().
        tool = script("tool", "for a; do echo \"$a\"; done" + toCalled());
    }

    // The end of a script's line. It puts the line's output into the file that called() reads, but only when
    // the output is complete.
    QString toCalled() const {
        // The shell fills another file first and renames it only if the command succeeded. A
        // rename shows the finished file in one step, so a reader never meets half of it.
        return QString(" > '%1.new' && mv '%1.new' '%1'").arg(installation.path("called"));
    }

    // Writes a script and returns its path, which has a blank.
    QString script(const QString& name, const QString& lines) const {
        const QString path = installation.path("my " + name);
        WriteFile(path, ("#!/bin/sh\n" + lines + "\n").toUtf8(),
                  QFile::ReadUser | QFile::WriteUser | QFile::ExeUser);
        return path;
    }
    QStringList called() const {
        // Looks every 20 ms for up to a minute. The last line break is cut off before splitting,
        // so "--id\nP 1\n" gives two entries and no empty third. Output of an earlier call would
        // be returned at once, so a test that calls twice has to remove it in between.
        QElapsedTimer since;
        for (since.start(); !since.hasExpired(60000); QThread::msleep(20))
            if (const QByteArray text = contentOf(installation.path("called")); text.endsWith('\n'))
                return QString::fromUtf8(text).chopped(1).split('\n');
        return {"not called"};
    }
    QStringList write(const QString& patientId, int slices = 3) const {
        Phantom phantom(Phantom::CT);
        phantom.patientId = patientId;
        phantom.slices = slices;
        return phantom.write(installation.path("images"));
    }
    ToolTransfer transfer(const QStringList& files) const {
        TExtToolConfig config;
        config.FTransferLevel = TL_Series;
        config.Target = installation.path("jobs");
        // The quotes are needed because script() puts a blank into the path. The placeholders
        // differ in case on purpose, since case must not matter.
        config.ExternalCall = '"' + tool + "\" --id @patientid @FileDirectory";
        return {.config = config, .files = files, .aeTitle = "READING2"};
    }
    QStringList jobs() const { return QDir(installation.path("jobs")).entryList({"*.job"}); }

    // Stands before tool and is ready when the constructor's body runs, which already writes a
    // script below its path.
    const TestInstallation installation;
    QString tool;
};

}  // namespace

TEST_F(ToolHandOver, AValueStaysOneArgument) {
    // The patient ID tries to end its quotes, add an option, start a command and name another
    // placeholder. It must come out unchanged within one argument, and the @FileName in it must
    // not be filled in.
    const TJobVariables hostile{.FileName = "x.dcm",
                                .FileDirectory = "/a b/",
                                .PatientID = "a\" --evil; touch /x; @FileName $(id) \\",
                                .AccessionNumber = {},
                                .StudyInstanceUID = "1.2",
                                .SeriesInstanceUID = {},
                                .SOPInstanceUID = {}};
    // Placeholders that touch form one argument, here "/a b/" and "x.dcm". One with an empty value
    // still gives an empty argument, so the arguments behind it would keep their positions.
    EXPECT_EQ(FilledCall(
                  "\"/my tool\" --id=@PatientID @FILEDIRECTORY@FileName @StudyInstanceUID @SeriesInstanceUID",
                  hostile),
              QStringList({"/my tool", "--id=" + hostile.PatientID, "/a b/x.dcm", "1.2", ""}));
    EXPECT_EQ(FilledCall("", hostile), QStringList());
}

TEST_F(ToolHandOver, AnApplicationGetsThePresentImage) {
    const QString id = "a\" -e;x";
    const QString file = write(id, 1).first();
    TExtToolConfig config = transfer({}).config;
    config.ExternalCall += " @FileName";
    CallApplication(config, file);
    // The test passes only the file's path, so the ID must have been read from the image itself.
    // The directory ends with a slash and the file name comes without its folder.
    EXPECT_EQ(called(), QStringList({"--id", id, installation.path("images/"), "IM0001.dcm"}));
    config.ExternalCall = "no-such-program";
    EXPECT_THROW(CallApplication(config, file), Error);
}

TEST_F(ToolHandOver, AJobIsCompleteWhenItIsPickedUp) {
    const QStringList files = write("P 1");
    // Stored files can only be read, too.
    for (const QString& file : files) QFile::setPermissions(file, QFile::ReadOwner);
    ToolTransfer request = transfer({files[0], files[1], files[2]});
    request.config.DICOMDIRShallBeWritten = true;
    // The script lists the files that are in the folder at the moment of the call.
    request.launcher = script("launcher", "ls \"$2\"/*" + toCalled());
    SendToTool(request);
    ASSERT_EQ(jobs().size(), 1);
    const QString folder = installation.path("jobs/") + jobs()[0].chopped(4);
    // The pattern gives ls a job file and a folder. It prints the job file with its full path, but
    // the files in the folder by name alone, which is why the names below have no path.
    EXPECT_TRUE(called().contains(folder + ".job"));
    for (const char* name : {"DCM00001", "DCM00002", "DCM00003", "DICOMDIR"})
        EXPECT_TRUE(called().contains(name)) << name;
    EXPECT_FALSE(called().contains("DCM00004")) << "frames are one file";
    EXPECT_EQ(contentOf(folder + "/DCM00003"), contentOf(files[2]));
    // The sources were made readable by their owner alone, so a copy that kept their permissions
    // would fail here.
    for (const QFileInfo& file : QDir(folder).entryInfoList(QDir::Files))
        EXPECT_TRUE(file.permission(QFile::ReadOther))
            << "the tool has an account of its own: " << file.fileName().toStdString();
    const IniFile job(folder + ".job");
    EXPECT_EQ(job.ReadString("Job", "DataDirectory"), folder);
    // Only what needs quotes has them in the job: "P 1" with its blank is quoted, --id is not.
    EXPECT_EQ(job.ReadString("Job", "Execute"), '"' + tool + "\" --id \"P 1\" " + folder + '/');

    request.launcher.clear();
    // Without this, called() would return the launcher's listing from the first call.
    QFile::remove(installation.path("called"));
    SendToTool(request);
    EXPECT_EQ(called().value(1), "P 1") << "without a launcher the call is made at once";
    request.config.ExternalCall = "no-such-program";
    // A program that is not found is no error here, unlike in CallApplication(). The three jobs
    // are the one with a launcher, the direct one and this one.
    SendToTool(request);
    EXPECT_EQ(jobs().size(), 3) << "the job waits for whoever has the program";
}

TEST_F(ToolHandOver, APictureGoesWithItsData) {
    ToolTransfer request = transfer(write("P1", 1));
    request.config.FTransferLevel = TL_ImageToJPEG;
    request.picture = QImage(40, 30, QImage::Format_RGB32);
    request.picture.fill(Qt::white);
    SendToTool(request);
    ASSERT_EQ(jobs().size(), 1);
    const QString folder = installation.path("jobs/") + jobs()[0].chopped(4);
    EXPECT_EQ(QImage(folder + "/image.jpg").size(), QSize(40, 30));
    EXPECT_TRUE(contentOf(folder + "/image.xml").contains("P1"));
    EXPECT_EQ(called().value(1), "P1");
}

TEST_F(ToolHandOver, NothingIncompleteIsHandedOver) {
    const QStringList files = write("P1");
    // The first file exists, so copying could begin before the gap is met. The checks at the end
    // show that even then no job is left and no tool is started.
    ToolTransfer missing = transfer({files[0], installation.path("absent.dcm")});
    EXPECT_THROW(SendToTool(missing), Error);
    ToolTransfer nobody = transfer(files);
    nobody.aeTitle.clear();
    EXPECT_THROW(SendToTool(nobody), Error);
    ToolTransfer nowhere = transfer(files);
    nowhere.config.Target.clear();
    EXPECT_THROW(SendToTool(nowhere), Error);
    EXPECT_THROW(SendToTool(transfer({})), Error);
    EXPECT_TRUE(QDir(installation.path("jobs")).isEmpty());
    EXPECT_FALSE(QFile::exists(installation.path("called")));
}

TEST_F(ToolHandOver, ConfigurationsAreKept) {
    TExtToolConfigSetup setup(installation.path("Config/"));
    setup.LoadExternalToolConfigurations();
    EXPECT_TRUE(setup.Configurations.isEmpty());
    TExtToolConfig hip = transfer({}).config;
    hip.FName = "Hüfte <1> & \"2\"";
    hip.DICOMDIRShallBeWritten = true;
    // Three equal entries, so that the two left after the damage can be compared without asking
    // which one was dropped.
    setup.Configurations = {hip, hip, hip};
    ASSERT_TRUE(setup.SaveConfigurations());

    // Somebody has edited the second configuration by hand.
    QByteArray file = contentOf(setup.GetExternalFilePath());
    // The inner search finds the first tag, and the outer one starts a character behind it. The
    // tag has 14 characters, so replacing 15 also overwrites the first character of the value with
    // an x.
    const qsizetype second = file.indexOf("<TransferType>", file.indexOf("<TransferType>") + 1);
    file.replace(second, 15, "<TransferType>x");
    WriteFile(setup.GetExternalFilePath(), file);
    setup.LoadExternalToolConfigurations();
    EXPECT_EQ(setup.Configurations, QList({hip, hip}));
    ASSERT_TRUE(setup.SaveConfigurations());
    // The damaged entry is lost from the list, but the file that held it is kept once under
    // another name.
    EXPECT_EQ(QDir(installation.path("Config")).entryList({"ExternalTools.xml.damaged*"}).size(), 1);
}
