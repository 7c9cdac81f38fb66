#include "viewer/output/StateFiles.h"

#include <QFileInfo>
#include <QHash>
#include <map>

#include "core/Error.h"
#include "core/Logger.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"

namespace {

const char source[] = "StorePresentationState";

// What the states that a study has already leave to new ones.
struct StoredStates {
    QHash<int, QStringList> numbers;  // of full states with their series, of all others without
    QDateTime newest;
    QString seriesUid;  // all of them are one series

    StoredStates(const ImageBox& box, const QString& study) {
        for (const QString& file : box.presentationStates(study)) {
            const TdcmPRObj state(file);
            numbers[state.Number] =
                state.Carries() == PRGroup::All ? state.ReferencedSeries() : QStringList();
            QDate day;
            QTime time;
            if (TryDicomDateToDate(state.Dataset->ReadTagValue(Tag::PresentationCreationDate), day) &&
                TryDicomTimeToTime(state.Dataset->ReadTagValue(Tag::PresentationCreationTime), time) &&
                !(newest >= QDateTime(day, time)))
                newest = QDateTime(day, time);
            // Of a study that was divided, the other half may have it.
            const QString series = state.Dataset->ReadTagValue(Tag::SeriesInstanceUID);
            if (QFileInfo::exists(box.seriesFolder(study, series))) seriesUid = series;
        }
    }

    // The state's own number, unless its file is that of other series by now; else the lowest free one.
    int NumberFor(const TdcmPRObj& state) const {
        if (state.Number >= 0 &&
            numbers.value(state.Number, state.ReferencedSeries()) == state.ReferencedSeries())
            return state.Number;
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

void write(StateFile& file, StoredStates& stored, const QString& path, const StateFileOptions& options) {
    TdcmPRObj& state = *file.state;
    state.Number = stored.NumberFor(state);
    stored.numbers[state.Number] = state.ReferencedSeries();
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

    if (!state.SaveToFile(path)) throw Error("Could not write " + path);
}

}  // namespace

QList<ObjectWriter> StateWriters(const std::shared_ptr<std::vector<StateFile>>& files,
                                 const StateFileOptions& options) {
    const auto studies = std::make_shared<std::map<QString, StoredStates>>();
    QList<ObjectWriter> writers;
    for (size_t i = 0; i < files->size(); ++i)
        writers << [files, i, studies, options](const QString& path) {
            StateFile& file = (*files)[i];
            const QString& study = file.study.StudyInstanceUID;
            const auto stored = studies->try_emplace(study, options.box, study).first;
            write(file, stored->second, path, options);
        };
    return writers;
}
