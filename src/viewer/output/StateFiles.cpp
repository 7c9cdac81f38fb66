#include "viewer/output/StateFiles.h"

#include <QFileInfo>
#include <QHash>
#include <map>

#include "core/Error.h"
#include "core/Logger.h"
#include "database/PresentationStateFiles.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"
#include "picture/states/PrivatePRContainer.h"
#include "platform/InstanceLock.h"

namespace {

const char source[] = "StorePresentationState";

// The presentation states that a study has already.
struct StoredStates {
    // The numbers in use. Each has the series to which its state refers or, when the state does not hold all
    // groups of values, an empty list.
    QHash<int, QStringList> numbers;
    QStringList replaced;                 // UIDs of states that later ones have replaced
    QHash<QString, QStringList> present;  // UIDs of the others that refer to one series alone, by series
    QDateTime newest;
    QString seriesUid;           // the series in which the states are stored
    TprivatePRContainer merged;  // all states together, by series

    StoredStates(const ImageBox& box, const QString& study) {
        const QStringList files = box.presentationStates(study);
        replaced = PresentationStateFiles::replacedBy(files);
        for (const QString& file : files) {
            const TdcmPRObj state(file);
            numbers[state.Number] =
                state.Carries() == PRGroup::All ? state.ReferencedSeries() : QStringList();
            QDate day;
            QTime time;
            if (TryDicomDateToDate(state.Dataset->ReadTagValue(Tag::PresentationCreationDate), day) &&
                TryDicomTimeToTime(state.Dataset->ReadTagValue(Tag::PresentationCreationTime), time) &&
                !(newest >= QDateTime(day, time)))
                newest = QDateTime(day, time);
            // A state that has findings on images that are not here now is still wanted.
            if (const QStringList shown = state.ReferencedSeries();
                shown.size() == 1 &&
                std::ranges::all_of(state.Measurements(), [&](const MeasurementEntry& finding) {
                    return QFileInfo::exists(box.imageFile(study, shown.first(), finding.sopUid));
                }))
                present[shown.first()] += state.Dataset->ReadTagValue(Tag::SOPInstanceUID);
            // After a study was divided, the states' series may be in the other half.
            const QString series = state.Dataset->ReadTagValue(Tag::SeriesInstanceUID);
            if (QFileInfo::exists(box.seriesFolder(study, series))) seriesUid = series;
        }
        if (seriesUid.isEmpty()) seriesUid = GenerateUID(3);
        int scope = 0;
        merged.AddPSFromFiles(files, scope);
    }

    // A state with all groups of values gets the number of the stored one that refers to its series alone,
    // and so replaces it. Other states get the lowest free number.
    int NumberFor(const StateFile& file) const {
        if (file.state->Carries() == PRGroup::All)
            if (const int known = numbers.key({file.seriesUid}, -1); known >= 0) return known;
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

// Adds the reader's changes to the state that is stored now.
std::unique_ptr<TdcmPRObj> merge(StateFile& file, const TdcmPRObj* stored) {
    if (stored) file.state->Follow(*stored);
    if (stored && file.groups == PRGroup::Measurements) file.state->SetScope(stored->Scope());
    file.state->ForgetProtocol();
    Findings findings = file.findings;
    findings.Follow(stored ? stored->Measurements() : QList<MeasurementEntry>());
    file.state->SetMeasurements(findings.own);
    auto merged = std::make_unique<TdcmPRObj>();
    merged->TakeFrom(*file.state, file.groups & PRGroup::Measurements ? PRGroup::All : file.groups);
    return merged;
}

void write(StateFile& file, StoredStates& stored, const QString& path, const StateFileOptions& options) {
    file.state = merge(file, stored.merged.GetPRObj(file.seriesUid));
    TdcmPRObj& state = *file.state;
    state.Number = stored.NumberFor(file);
    stored.numbers[state.Number] =
        state.Carries() == PRGroup::All ? QStringList(file.seriesUid) : QStringList();
    state.LaterThan = stored.newest;

    // Patient and study come from an image file, since the study may have been corrected after it was opened.
    state.AssignStudyLevelTags(TdcmHdrObj(FrameKey::parse(state.GetRefFilename(file.seriesUid, 1)).file));
    convertCharacterSet(state, options.texts);
    state.Dataset->AddTag(Tag::SeriesInstanceUID, stored.seriesUid.toLatin1());
    state.Dataset->AddTag(Tag::InstanceNumber, QByteArray::number(state.Number + 1));
    state.UpdateSOPInstanceUID(GenerateUID(4));
    state.AddPrivateFilename(file.Name());
    state.AddVersionNumber(options.version);
    QStringList replaced = stored.replaced;
    if (state.Carries() == PRGroup::All) replaced += stored.present.value(file.seriesUid);
    replaced.removeDuplicates();
    state.Dataset->AddTag(PresentationStateFiles::replacedStates, replaced.join('\\').toLatin1());

    if (!state.SaveToFile(path)) throw Error("Could not write " + path);
}

}  // namespace

QList<ObjectWriter> StateWriters(const std::shared_ptr<std::vector<StateFile>>& files,
                                 const StateFileOptions& options, InstanceLock& lock) {
    const auto studies = std::make_shared<std::map<QString, StoredStates>>();
    QList<ObjectWriter> writers;
    for (size_t i = 0; i < files->size(); ++i)
        writers << [files, i, studies, options, &lock](const QString& path) {
            constexpr int patience = 5000;  // ms
            if (i == 0) lock.lock(patience);
            StateFile& file = (*files)[i];
            const QString& study = file.study.StudyInstanceUID;
            write(file, studies->try_emplace(study, options.box, study).first->second, path, options);
        };
    return writers;
}
