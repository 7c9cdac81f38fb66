#include "viewer/output/StateFiles.h"

#include <QDir>
#include <QSet>
#include <QTemporaryDir>
#include <map>

#include "core/Error.h"
#include "core/Logger.h"
#include "database/ImageBox.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"

namespace {

const char source[] = "StorePresentationState";

// What the states that a study has already leave to new ones.
struct StoredStates {
    QSet<int> numbers;
    QDateTime newest;
    QString seriesUid;  // all of them are one series

    explicit StoredStates(const QStringList& files) {
        for (const QString& file : files) {
            numbers += TdcmPRObj::NumberOf(file);
            const TdcmHdrObj state(file);
            QDate day;
            QTime time;
            if (TryDicomDateToDate(state.ReadTagValue(Tag::PresentationCreationDate), day) &&
                TryDicomTimeToTime(state.ReadTagValue(Tag::PresentationCreationTime), time) &&
                !(newest >= QDateTime(day, time)))
                newest = QDateTime(day, time);
            if (seriesUid.isEmpty()) seriesUid = state.ReadTagValue(Tag::SeriesInstanceUID);
        }
    }

    int FreeNumber() const {
        int number = 0;
        while (numbers.contains(number)) ++number;
        return number;
    }
};

void convertCharacterSet(TdcmPRObj& state, const TLocalSettings& settings) {
    const QString present = state.Dataset->ReadTagValue(Tag::SpecificCharacterSet);
    const QString wanted = settings.GetCharSetAccordingToBehavior(present);
    if (wanted == present || state.SetCharacterSet(wanted)) return;
    TLogger::getInstance()->LogError(
        QStringLiteral("Character set conversion failed for file %1. Source character set: \"%2\". "
                       "Destination character set: \"%3\".")
            .arg(TdcmPRObj::FileNameOf(state.Number), present, wanted),
        source);
}

void write(StateFile& file, StoredStates& stored, const QString& folder, const StateFileOptions& options) {
    TdcmPRObj& state = *file.state;
    if (state.Number < 0) state.Number = stored.FreeNumber();
    stored.numbers += state.Number;
    if (stored.seriesUid.isEmpty()) stored.seriesUid = state.Dataset->ReadTagValue(Tag::SeriesInstanceUID);
    state.LaterThan = stored.newest;

    // Its series was never shown.
    if (state.StudyUID().isEmpty())
        state.AssignStudyLevelTags(TdcmHdrObj(FrameKey::parse(state.GetRefFilename(file.seriesUid, 1)).file));
    convertCharacterSet(state, options.texts);
    state.Dataset->AddTag(Tag::SeriesInstanceUID, stored.seriesUid.toLatin1());
    state.Dataset->AddTag(Tag::InstanceNumber, QByteArray::number(state.Number + 1));
    state.UpdateSOPInstanceUID(GenerateUID(4));
    state.AddPrivateFilename(file.Name());
    state.AddVersionNumber(options.version);

    const QString path = folder + '/' + file.Name();
    if (!state.SaveToFile(path)) throw Error("Could not write " + path);
    file.placed = PlaceFile(path, options.placing);
}

}  // namespace

void PlaceStates(std::vector<StateFile>& files, const StateFileOptions& options) {
    QDir().mkpath(options.workFolder);
    const QTemporaryDir folder(options.workFolder + "states-XXXXXX");
    if (!folder.isValid())
        return TLogger::getInstance()->LogError("Could not create " + options.workFolder, source);

    const ImageBox box(options.placing.imageBoxDir);
    std::map<QString, StoredStates> studies;
    for (StateFile& file : files) try {
            auto& stored =
                studies.try_emplace(file.studyUid, box.presentationStates(file.studyUid)).first->second;
            write(file, stored, folder.path(), options);
        } catch (const std::exception& e) {
            TLogger::getInstance()->LogException(source, e, file.seriesUid);
        }
}
