#include <QDir>

#include "core/Logger.h"
#include "core/ServerSettings.h"
#include "database/Registration.h"
#include "database/SQLiteConnection.h"
#include "dicom/DcmHdrObj.h"
#include "platform/EventLog.h"
#include "platform/Folders.h"
#include "registration/ViewerNotices.h"
#include "registration/wendrel_api.h"

// The module's own copies of logger and connection live as long as the process.

namespace {

QString text(const char16_t* value) {
    return QString::fromUtf16(value).trimmed();
}

void logToSystem(const TLogRecord& record) {
    if (record.Level == LOG_ERROR) EventLog::write(EventLog::Type::Error, "Wendrel", record.LogMessage);
}

// Opens the database that the viewer uses, on the first call that succeeds. False when the server stores
// straight into its own store.
bool openDatabase() {
    static bool isDirect = false;
    if (isDirect || TSQLiteConnection::GetInstance()->IsOpen()) return !isDirect;
    TServerSettings settings(Folders::database(), Folders::server() + "server.xml", Folders::server());
    settings.ReadServerConfig();
    isDirect = settings.DatabaseDir == "direct";
    if (isDirect) return false;
    QDir().mkpath(settings.DatabaseDir);
    TSQLiteConnection::GetInstance()->InitializeConnection(settings.DatabaseDir);
    return true;
}

TStudyInfo studyOf(const DcmRegistrationData& data) {
    TImageInfo image;
    image.SopClassUID = text(data.sopClassUid);
    image.SopInstUID = text(data.sopInstanceUid);
    image.AcqNumber = text(data.acquisitionNumber);
    image.ImageNumber = text(data.instanceNumber);
    image.ImageDate = text(data.instanceCreationDate);
    image.ImageTime = text(data.instanceCreationTime);
    image.EchoNumber = text(data.echoNumbers);
    image.NumberOfFrames = text(data.numberOfFrames);
    image.SliceLocation = text(data.sliceLocation);
    image.ImOrPat = text(data.imageOrientationPatient);
    image.ImPosPat = text(data.imagePositionPatient);
    image.ImageType = text(data.imageType);
    image.EchoTime = text(data.echoTime);
    image.RepetitionTime = text(data.repetitionTime);
    image.DiffusionBValue = text(data.diffusionBValue);
    image.DiffusionGradientOrientation = text(data.diffusionGradientOrientation);
    image.TemporalPositionIdentifier = text(data.temporalPositionIdentifier);
    image.TriggerTime = text(data.triggerTime);

    TSeriesInfo series;
    series.SerInstUID = text(data.seriesInstanceUid);
    series.SeriesNumber = text(data.seriesNumber);
    series.SerModality = text(data.modality);
    series.SerDate = text(data.seriesDate);
    series.SerTime = text(data.seriesTime);
    series.SerDesc = text(data.seriesDescription);
    series.PatPosition = text(data.patientPosition);
    series.BodyPart = text(data.bodyPartExamined);
    series.InstitutionName = text(data.institutionName);

    TStudyInfo study;
    study.PatientID = text(data.patientId);
    study.PatientName = text(data.patientName);
    study.PatientBD = text(data.patientBirthDate);
    study.PatientSex = text(data.patientSex);
    study.StudyInstanceUID = text(data.studyInstanceUid);
    study.StudyDate = text(data.studyDate);
    study.StudyTime = text(data.studyTime);
    study.PhysiciansName = text(data.referringPhysicianName);
    study.AccessionNumber = text(data.accessionNumber);
    study.StudyDescription = text(data.studyDescription);

    // What the record lacks stands in the file.
    const TdcmHdrObj header(QString::fromUtf16(data.fileName));
    study.StudyID = header.ReadTagValue({0x0020, 0x0010});
    image.AcqDate = header.ReadTagValue({0x0008, 0x0022});
    image.AcqTime = header.ReadTagValue({0x0008, 0x0032});
    series.Images.append(image);
    study.Series.append(series);
    return study;
}

bool registerFile(const DcmRegistrationData& data) {
    if (!openDatabase()) return true;
    const TStudyInfo study = studyOf(data);
    const EnteredRows entered = EnterRows(study, QString::fromUtf16(data.fileName));
    if (!entered) return false;
    static ViewerNotices notices;
    const TSeriesInfo& series = study.Series.first();
    if (entered.imageAdded)
        notices.imageRegistered(study.StudyInstanceUID, series.SerInstUID, series.Images.first().SopInstUID);
    notices.imageReceived(text(data.callingAeTitle));
    return true;
}

}  // namespace

extern "C" __attribute__((visibility("default"))) std::uint8_t regimage(const DcmRegistrationData* data) {
    static const bool logged = [] {
        TLogger::getInstance()->SetLogDestination(TLogger::ToCallback);
        TLogger::getInstance()->SetOnLogNotify(logToSystem);
        return true;
    }();
    try {
        return logged && registerFile(*data);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("regimage", e);
        return 0;
    }
}
