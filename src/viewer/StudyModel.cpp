/*
 * Holds the open studies and answers questions about their series and images. append makes a
 * SeriesSource for each study, and OpenStudy::Read copies its record, series list and revision;
 * files and planes are asked from the source each time, with the sort type of the place. Refresh
 * compares the revisions and, after a change, renews the copies before it sends StudyChanged.
 * Lookups by index go through at, so an index without a study gives an empty or null answer.
 */
#include "viewer/StudyModel.h"

#include "core/Config.h"
#include "database/Archive.h"
#include "dicom/Modalities.h"
#include "picture/PatientMix.h"
#include "viewer/SortTypes.h"

namespace {

// Makes the source of a study: the database, or the files when the database has no row for it. That is so in
// an installation without a database, and for files that were opened without being imported.
std::unique_ptr<SeriesSource> makeSource(const TStudyInfo& record) {
    const TServerSettings* server = TConfig::GetInstance()->GetInfo()->GetServerSettings();
    const auto hasFiles = [](const TSeriesInfo& series) {
        return !series.Images.isEmpty() && !series.Images.first().ImgFilename.isEmpty();
    };
    const bool files = std::any_of(record.Series.cbegin(), record.Series.cend(), hasFiles);
    if (server->DatabaseDir == "direct") return FromRecord(record);
    // The archive is asked last, only for a record that has file names and is not marked Local. A
    // record without file names goes to the database even if there is no row.
    if (files && !record.Local && !Archive::Instance().Row(record.StudyInstanceUID))
        return FromRecord(record);
    return FromDatabase(record);
}

}  // namespace

void StudyModel::OpenStudy::Read() {
    // The revision is taken first: if the source changes while the rest is copied, the next
    // Refresh sees another number and reads again.
    revision = source->Revision();
    record = source->Study();
    series = source->Series();
    images.clear();
}

StudyModel::StudyModel(QObject* parent) : QObject(parent) {}

StudyModel::~StudyModel() = default;

void StudyModel::Open(const TArrStudyInfo& records) {
    m_studies.clear();
    for (const TStudyInfo& record : records)
        if (IndexOf(record.StudyInstanceUID) < 0) append(record);
    // Set without SetActiveIndex, which would send nothing when the index stays 0 although it now
    // means another study.
    m_active = m_studies.empty() ? -1 : 0;
    emit Opened();
    emit ActiveStudyChanged(m_active);
}

int StudyModel::Add(const TArrStudyInfo& records) {
    int last = -1;
    for (const TStudyInfo& record : records) {
        last = IndexOf(record.StudyInstanceUID);
        // With A and B open, adding C and then A opens C at 2 but returns 0, the index of A.
        if (last >= 0) continue;
        append(record);
        last = Count() - 1;
        emit StudyAdded(last);
    }
    if (m_active < 0 && Count() > 0) SetActiveIndex(0);
    return last;
}

void StudyModel::append(const TStudyInfo& record) {
    auto study = std::make_unique<OpenStudy>();
    study->record = record;
    study->use = Archive::Instance().Use(record.StudyInstanceUID, "shown");
    study->source = makeSource(record);
    study->order = SortTypeOfSettings();
    study->Read();
    m_studies.push_back(std::move(study));
}

const StudyModel::OpenStudy* StudyModel::at(int index) const {
    return index >= 0 && index < Count() ? m_studies[size_t(index)].get() : nullptr;
}

int StudyModel::IndexOf(const QString& studyUid) const {
    for (int index = 0; index < Count(); ++index)
        if (m_studies[size_t(index)]->record.StudyInstanceUID == studyUid) return index;
    return -1;
}

TStudyInfo StudyModel::Study(int index) const {
    const OpenStudy* study = at(index);
    return study ? study->record : TStudyInfo();
}

QString StudyModel::Distinct(int index, QString (*caption)(const TStudyInfo& study, bool withTime)) const {
    const TStudyInfo study = Study(index);
    const QString id = study.PatientID.trimmed();
    bool withTime = false;
    for (int other = 0; other < Count(); ++other)
        withTime |= other != index && study.StudyClock() && Study(other).StudyDay() == study.StudyDay() &&
                    IsSamePatient(Study(other), study);
    const QString text = caption(study, withTime);
    // Captions are compared as they will be shown, with the time if it was added. If two patients'
    // studies both read "CT 3 May", this one becomes "CT 3 May, ID 17"; without an ID it stays as
    // it is.
    for (int other = 0; other < Count(); ++other)
        if (other != index && !id.isEmpty() && caption(Study(other), withTime) == text)
            return text + ", ID " + id;
    return text;
}

QString StudyModel::StudyUid(int index) const {
    const OpenStudy* study = at(index);
    return study ? study->record.StudyInstanceUID : QString();
}

SeriesSource* StudyModel::Source(int index) const {
    const OpenStudy* study = at(index);
    return study ? study->source.get() : nullptr;
}

void StudyModel::SetActiveIndex(int index) {
    if (!at(index) || index == m_active) return;
    m_active = index;
    emit ActiveStudyChanged(index);
}

const QList<SeriesDescription>& StudyModel::Series(int index) const {
    // Static, because a reference to it is returned. Callers that keep a study's reference see the
    // list change when the study is read again, and lose it when the study closes.
    static const QList<SeriesDescription> none;
    const OpenStudy* study = at(index);
    return study ? study->series : none;
}

QList<SeriesPlace> StudyModel::Places(int index) const {
    QList<SeriesPlace> places;
    // A count of 0 also gives one place: two series with 0 and 3 sub-sequences give 1 + 3 = 4
    // places.
    for (const SeriesDescription& series : Series(index))
        for (int sequence = 0; sequence < std::max(1, series.sequences); ++sequence)
            places.append({StudyUid(index), series.uid, sequence});
    return places;
}

QList<SeriesPlace> StudyModel::PlacesToLayOut(int index) const {
    QList<SeriesPlace> places = Places(index);
    places.removeIf([this](const SeriesPlace& place) { return !HoldsPictures(Description(place).modality); });
    return places.isEmpty() ? Places(index) : places;
}

SeriesDescription StudyModel::Description(const SeriesPlace& place) const {
    for (const SeriesDescription& series : Series(IndexOf(place.studyUid)))
        if (series.uid == place.seriesUid) return series;
    return {};
}

std::shared_ptr<const SeriesFiles> StudyModel::Files(const SeriesPlace& place) const {
    SeriesSource* source = Source(place.studyUid);
    return source ? source->Files(place.seriesUid, place.sequence, SortType(place))
                  : std::make_shared<const SeriesFiles>();
}

std::shared_ptr<const std::vector<FramePlane>> StudyModel::Planes(const SeriesPlace& place) const {
    SeriesSource* source = Source(place.studyUid);
    return source ? source->Planes(place.seriesUid, place.sequence, SortType(place))
                  : std::make_shared<const std::vector<FramePlane>>();
}

SeriesPlace StudyModel::PlaceWith(const SeriesPlace& place, const FrameKey& picture) const {
    // If the picture has moved from sub-sequence 1 to 2, this test fails and the loop tries 0, 1
    // and 2. With a count of 0 the loop does not run, and the place comes back unchanged.
    if (Files(place)->indexOf(picture) >= 0) return place;
    SeriesPlace other = place;
    const int sequences = Description(place).sequences;
    for (other.sequence = 0; other.sequence < sequences; ++other.sequence)
        if (Files(other)->indexOf(picture) >= 0) return other;
    return place;
}

std::optional<ImagePlace> StudyModel::Find(const QString& sopInstanceUid, int frame) const {
    for (int study = 0; study < Count(); ++study)
        for (const SeriesPlace& place : Places(study)) {
            const std::shared_ptr<const SeriesFiles> files = Files(place);
            // The number found counts in the current order of the series, so it may no longer fit
            // after SetSortType.
            for (int image = 0; image < int(files->entries.size()); ++image) {
                const SeriesEntry& entry = files->entries[image];
                if (entry.sopInstanceUid == sopInstanceUid && (frame == 0 || entry.frame == frame))
                    return ImagePlace{place, image};
            }
        }
    return std::nullopt;
}

QString StudyModel::StudyOf(const QString& image) const {
    const OpenStudy* study = with(image);
    return study ? study->record.StudyInstanceUID : QString();
}

QString StudyModel::SeriesOf(const QString& image) const {
    const OpenStudy* study = with(image);
    return study ? study->images.value(image) : QString();
}

const StudyModel::OpenStudy* StudyModel::with(const QString& image) const {
    // The index is filled study by study, only as far as needed: a hit in the first study leaves
    // the others unfilled. Read empties it, so that it is built anew at the next question after a
    // change.
    for (const std::unique_ptr<OpenStudy>& study : m_studies) {
        if (study->images.isEmpty())
            for (const SeriesDescription& series : study->series)
                for (const SeriesEntry& entry : study->source->Files(series.uid, -1, study->order)->entries)
                    for (const QString& name : {entry.sopInstanceUid, FrameKey::parse(entry.key).file})
                        study->images.insert(name, series.uid);
        if (study->images.contains(image)) return study.get();
    }
    return nullptr;
}

bool StudyModel::IsOfMeantPatient(const QString& studyUid) const {
    return studyUid == ActiveStudyUid() || IsSamePatient(Study(IndexOf(studyUid)), Study(m_active));
}

QString StudyModel::OtherStudyOfPatient(const QString& studyUid) const {
    const int own = IndexOf(studyUid);
    TStudyInfo newest;
    // Visits each other study once, beginning after its own: from index 2 of 4 that is 3, 0 and 1.
    // Of studies with the same time the one visited first stays, since the comparison is strict.
    for (int step = 1; step < Count(); ++step) {
        const TStudyInfo other = Study((own + step) % Count());
        const bool isNewer =
            newest.StudyInstanceUID.isEmpty() || other.GetStudyDateTime() > newest.GetStudyDateTime();
        if (isNewer && IsSamePatient(Study(own), other)) newest = other;
    }
    return newest.StudyInstanceUID;
}

TSortDCMImage StudyModel::SortType(const SeriesPlace& place) const {
    const OpenStudy* study = at(IndexOf(place.studyUid));
    return m_sortTypes.value(place.seriesUid, study ? study->order : SortTypeOfSettings());
}

void StudyModel::SetSortType(const SeriesPlace& place, TSortDCMImage type) {
    if (SortType(place) == type) return;
    // Stored under the series alone, so its sub-sequences share one order, and before the signal,
    // so that receivers asking for Files get the new one.
    m_sortTypes.insert(place.seriesUid, type);
    emit SortTypeChanged(place);
}

QString StudyModel::ThumbId(const SeriesPlace& place) const {
    const QList<SeriesDescription>& series = Series(IndexOf(place.studyUid));
    for (int slot = 0; slot < series.size(); ++slot)
        if (series[slot].uid == place.seriesUid)
            return QStringLiteral("%1/%2").arg(slot + 1).arg(place.sequence);
    return {};
}

SeriesPlace StudyModel::PlaceOf(int index, const QString& thumbId) const {
    const QList<SeriesDescription>& series = Series(index);
    // Turns "3/1" into slot 2 and sequence 1. Text without a number gives 0 and so slot -1, which
    // ends in an empty place; "3" alone means sequence 0.
    const int slot = thumbId.section('/', 0, 0).toInt() - 1;
    if (slot < 0 || slot >= series.size()) return {};
    return {StudyUid(index), series[slot].uid, thumbId.section('/', 1, 1).toInt()};
}

void StudyModel::Refresh(int index) {
    if (!at(index)) return;
    OpenStudy& study = *m_studies[size_t(index)];
    if (study.source->Revision() == study.revision) return;
    study.Read();
    emit StudyChanged(index);
}

void StudyModel::MarkStudyLocal(const QString& studyUid) {
    const int index = IndexOf(studyUid);
    if (!at(index)) return;
    // Unlike Refresh, this reads and sends StudyChanged without comparing revisions, so receivers
    // are told even if the number stayed the same.
    m_studies[size_t(index)]->Read();
    emit StudyChanged(index);
}
