/*
 * Hands images to outside programs in two ways. CallApplication fills the variables of a call from
 * one image's header and starts the program directly. SendToTool puts the files, or a picture with
 * the header as XML, into a new job folder, adds a DICOMDIR if asked, writes the job file and then
 * starts a launcher or the program itself. Failures travel as exceptions, and the Job object then
 * deletes a folder that has no job file yet.
 */
#include "exchange/tools/ToolHandOver.h"

#include <QDateTime>
#include <QDir>
#include <QFileInfo>
#include <QProcess>
#include <QRegularExpression>

#include "core/Error.h"
#include "core/FolderContents.h"
#include "core/IniFile.h"
#include "core/Logger.h"
#include "core/Texts.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "exchange/StudyFiles.h"
#include "picture/PictureFile.h"
#include "platform/OutsideNames.h"
#include "platform/Program.h"

namespace {

void readHeader(const QString& file, TJobVariables& variables) {
    const TdcmHdrObj header(file);
    variables.PatientID = header.ReadTagValue(Tag::PatientID);
    variables.AccessionNumber = header.ReadTagValue(Tag::AccessionNumber);
    variables.StudyInstanceUID = header.ReadTagValue(Tag::StudyInstanceUID);
    variables.SeriesInstanceUID = header.ReadTagValue(Tag::SeriesInstanceUID);
    variables.SOPInstanceUID = header.ReadTagValue(Tag::SOPInstanceUID);
}

QString valueOf(const TJobVariables& variables, const QString& name) {
    const QString* const values[] = {&variables.FileName,         &variables.FileDirectory,
                                     &variables.PatientID,        &variables.AccessionNumber,
                                     &variables.StudyInstanceUID, &variables.SeriesInstanceUID,
                                     &variables.SOPInstanceUID};
    // The values above stand in the order of Variables(), since the index found here picks the
    // value.
    const QStringList names = TExtToolConfig::Variables();
    for (int i = 0; i < names.size(); ++i)
        if (names[i].compare(name, Qt::CaseInsensitive) == 0) return *values[i];
    return name;
}

// Replaces all variables in one pass, so that a value that looks like a variable stays as it is.
QString filled(const QString& text, const TJobVariables& variables) {
    static const QRegularExpression variable(TExtToolConfig::Variables().join('|'),
                                             QRegularExpression::CaseInsensitiveOption);
    QString result;
    qsizetype end = 0;
    // For "id=@patientid" and the ID 123, the match runs from 3 to 13: "id=" and "123" are
    // appended, end becomes 13, and the rest is empty.
    for (auto found = variable.globalMatch(text); found.hasNext();) {
        const QRegularExpressionMatch match = found.next();
        result += text.mid(end, match.capturedStart() - end) + valueOf(variables, match.captured());
        end = match.capturedEnd();
    }
    return result + text.mid(end);
}

// Joins the words of a call into one text, which the launcher divides again.
QString textOf(const QStringList& call) {
    QStringList parts;
    for (QString part : call) {
        // A quote inside a word would end its quoting early, and a line break would split the
        // entry in the job file. The words view, a b and an empty one become: view "a b" ""
        part.removeIf([](QChar c) { return c == '"' || c.category() == QChar::Other_Control; });
        parts << (part.contains(' ') || part.isEmpty() ? '"' + part + '"' : part);
    }
    return parts.join(' ');
}

// The call must not be empty, since its first word is taken as the program.
void start(const QStringList& call, const QString& folder = {}) {
    QString problem;
    if (Program::start(call.first(), call.mid(1), &problem, folder) == 0) throw Error(problem);
}

// Waits for the end of one of the toolkit's programs.
void run(const QString& name, const QStringList& arguments) {
    const QString program = Program::find(name);
    if (program.isEmpty()) throw Error(name + " is not installed");
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    process.waitForFinished(-1);
    // With both channels merged, the last line of the output serves as the reason, whichever
    // channel it was written to.
    if (process.exitStatus() != QProcess::NormalExit || process.exitCode() != 0)
        throw Error(name + ": " + QString::fromLocal8Bit(process.readAll()).trimmed().section('\n', -1));
}

void copy(const QString& from, const QString& to) {
    QFile file(from);
    if (!CopyForReaders(file, to))
        throw Error("Writing failed for target " + to + " (" + file.errorString() + ')');
}

/// The folder of one job below the target, and the job file beside it. A folder without a job file is deleted
/// at the end.
class Job {
public:
    Job(const QString& target, const QString& aeTitle) : m_target(target) {
        const QString below = target.endsWith('/') ? target : target + '/';
        if (!QDir().mkpath(below)) throw Error(below + ": the folder could not be made");
        const QString title = OutsideNames::plainName(aeTitle);
        // mkdir fails for a folder that exists, so a name that is taken leads to the next
        // millisecond. If no such folder exists, another name would not help, and the loop ends
        // with an error.
        for (QDateTime now = QDateTime::currentDateTime();; now = now.addMSecs(1)) {
            m_folder = below + title + now.toString("yyyyMMddHHmmsszzz");
            if (QDir().mkdir(m_folder)) return;
            if (!QFileInfo::exists(m_folder)) throw Error(m_folder + ": the folder could not be made");
        }
    }

    ~Job() {
        // The job file marks a complete job. An exception before Write therefore removes the
        // folder, while one after it leaves folder and job file in place.
        if (!QFile::exists(m_folder + ".job")) DeleteFolder(m_folder, m_target);
    }
    Job(const Job&) = delete;
    Job& operator=(const Job&) = delete;

    QString Folder() const { return m_folder; }
    QString Path(const QString& name) const { return m_folder + '/' + name; }
    void Write(const QStringList& call) const {
        IniFile job;
        job.WriteString("Job", "Execute", textOf(call));
        job.WriteString("Job", "DataDirectory", m_folder);
        if (!job.SaveAs(m_folder + ".job")) throw Error(m_folder + ".job could not be written");
    }

private:
    const QString m_target;
    QString m_folder;
};

void writePicture(const ToolTransfer& transfer, const Job& job) {
    SavePicture(transfer.picture, job.Path("image.jpg"));
    run("dcm2xml", {transfer.files.first(), job.Path("image.xml")});
}

void copyFiles(const QStringList& files, const Job& job) {
    // The numbers start at 1, so the first file is the DCM00001 that SendToTool puts into
    // FileName.
    for (int i = 0; i < files.size(); ++i) copy(files[i], job.Path("DCM" + IntToStr5(i + 1)));
}

}  // namespace

QStringList FilledCall(const QString& call, const TJobVariables& variables) {
    // Divided before the values are filled in: "view @PatientID" with the ID "A B" gives two
    // parts, view and "A B", not three.
    QStringList parts = QProcess::splitCommand(call);
    for (QString& part : parts) part = filled(part, variables);
    return parts;
}

void CallApplication(const TExtToolConfig& config, const QString& imageFile) {
    const QFileInfo file(imageFile);
    TJobVariables variables;
    variables.FileName = file.fileName();
    variables.FileDirectory = file.path() + '/';
    readHeader(imageFile, variables);
    const QStringList call = FilledCall(config.ExternalCall, variables);
    if (call.isEmpty()) return;
    start(call);
    TLogger::getInstance()->Log(LOG_DEBUG, "External Application Call: " + textOf(call) + " done.");
}

void SendToTool(const ToolTransfer& transfer) {
    if (transfer.files.isEmpty()) throw Error("File selection is empty.");
    if (transfer.aeTitle.isEmpty()) throw Error("AETitle is empty.");
    const TExtToolConfig& config = transfer.config;
    if (config.Target.trimmed().isEmpty()) throw Error("Target is empty.");

    const Job job(config.Target, transfer.aeTitle);
    const bool isPicture = config.FTransferLevel == TL_ImageToJPEG;
    isPicture ? writePicture(transfer, job) : copyFiles(transfer.files, job);
    // Runs after the copying, since it reads the folder, and before the job file is written, so
    // that an error still removes the folder.
    if (config.DICOMDIRShallBeWritten)
        run("dcmmkdir",
            {"-v", "+r", "+id", job.Folder(), "-A", "-nb", "+D", job.Path("DICOMDIR"), "+I", "-Nxc"});

    TJobVariables variables;
    variables.FileName = isPicture ? "image.jpg" : "DCM00001";
    variables.FileDirectory = job.Path("");
    // The header comes from the source file, as a picture job has no DICOM copy in its folder.
    readHeader(transfer.files.first(), variables);
    const QStringList call = FilledCall(config.ExternalCall, variables);
    job.Write(call);
    // The job file exists by now, so a failed start throws but leaves the job in place. Further
    // down, value(0) also copes with an empty call, for which first() is not allowed.
    if (!transfer.launcher.isEmpty())
        start({transfer.launcher, "/i", config.Target});
    else if (!Program::find(call.value(0)).isEmpty())
        start(call, job.Folder());
}
