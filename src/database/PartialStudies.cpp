/*
 * Keeps a record for each study that is not, or was not, completely here: which series are
 * missing, how many images are expected, which files are cut off. It lives in m_parts and as a
 * JSON mark in the study's folder, and Store and Remove keep the two in step. Begin notes what is
 * about to come and End takes off what has come, while UpdateMark and LookAgain compare the record
 * with the files. These two count files on a copy without holding m_lock, and drop their result
 * when the record has changed meanwhile. After prepares the marks for a correction without
 * touching m_parts, which ReadAgain then brings up to date.
 */
#include "database/PartialStudies.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

#include "codec/FileStructure.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "database/CorrectionNotes.h"
#include "database/DatabaseFile.h"
#include "database/SQLiteConnection.h"
#include "platform/Rights.h"

namespace {

constexpr char fileName[] = ".partial";

// Gives nothing only when the file cannot be opened. Keys that are absent read as empty, 0 or
// false, and must be spelled as in textOf.
std::optional<StudyPart> readPart(const QString& path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return {};
    const QJsonObject values = QJsonDocument::fromJson(file.readAll()).object();
    StudyPart part;
    part.archive = values["archive"].toString();
    for (const QJsonValue& series : values["missing"].toArray()) part.missing << series.toString();
    // A mark that cannot be read counts as "all", since it was written because something was missing.
    part.wholeStudyPending = values["all"].toBool(values.isEmpty());
    const QJsonObject expected = values["expected"].toObject();
    for (auto series = expected.begin(); series != expected.end(); ++series)
        part.expected[series.key()] = series->toInt();
    const QJsonObject origins = values["origins"].toObject();
    for (auto series = origins.begin(); series != origins.end(); ++series)
        part.origins[series.key()] = series->toString();
    for (const QJsonValue& cutOff : values["cutOff"].toArray()) part.cutOff << cutOff.toString();
    for (const QJsonValue& series : values["elsewhere"].toArray()) part.elsewhere << series.toString();
    part.wasWhole = values["wasWhole"].toBool();
    part.isAllGiven = values["isAllGiven"].toBool();
    return part;
}

// Only folders count, so the mark itself does not make a study look as if it had images. An empty
// series folder does count.
bool hasSeries(const QString& studyFolder) {
    return !QDir(studyFolder).entryList(QDir::Dirs | QDir::NoDotAndDotDot).isEmpty();
}

QByteArray textOf(const StudyPart& part) {
    QJsonObject expected;
    for (auto series = part.expected.begin(); series != part.expected.end(); ++series)
        expected[series.key()] = *series;
    QJsonObject origins;
    for (auto series = part.origins.begin(); series != part.origins.end(); ++series)
        origins[series.key()] = *series;
    return QJsonDocument(QJsonObject{{"archive", part.archive},
                                     {"missing", QJsonArray::fromStringList(part.missing)},
                                     {"all", part.wholeStudyPending},
                                     {"expected", expected},
                                     {"origins", origins},
                                     {"cutOff", QJsonArray::fromStringList(part.cutOff)},
                                     {"elsewhere", QJsonArray::fromStringList(part.elsewhere)},
                                     {"wasWhole", part.wasWhole},
                                     {"isAllGiven", part.isAllGiven}})
        .toJson();
}

}  // namespace

// An empty folder must give an empty path, since the bare file name would point into the working
// directory.
QString PartialStudies::FileOf(const QString& study) const {
    const QString folder = m_box.studyFolder(study);
    return folder.isEmpty() ? QString() : folder + fileName;
}

// Returns only the studies whose marks were not yet known, so it can be called repeatedly. The
// name of the folder serves as the study's key.
QStringList PartialStudies::Load() {
    QStringList studies;
    // QDir with an empty path would list the working directory.
    if (m_box.folder().isEmpty()) return studies;
    for (const QString& study : QDir(m_box.folder()).entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        const std::lock_guard guard(m_lock);  // a retrieve may end now and remove its mark
        // The record in memory takes precedence over the file, which can be older when Store
        // failed to write.
        if (m_parts.contains(study)) continue;
        const std::optional<StudyPart> part = readPart(m_box.folder() + study + '/' + fileName);
        if (!part) continue;
        m_parts.insert(study, *part);
        studies << study;
    }
    return studies;
}

// Returns a copy, so that callers can go on working with it after the lock is released.
std::optional<StudyPart> PartialStudies::Find(const QString& study) const {
    const std::lock_guard guard(m_lock);
    const auto part = m_parts.constFind(study);
    return part == m_parts.cend() ? std::nullopt : std::optional(*part);
}

// A record alone proves nothing, since Remove can keep one for its list of series elsewhere after
// everything has come.
bool PartialStudies::LacksImages(const QString& study) const {
    const std::optional<StudyPart> part = Find(study);
    return part && !part->IsWhole();
}

// Adds a request to the study's record before the images come; empty series stands for the whole
// study. A request without an archive leaves a record alone that names one, and End follows the
// same rule, so both must get the same archive.
void PartialStudies::Begin(const QString& study, const QStringList& series, const QString& archive,
                           const QMap<QString, int>& expected) {
    const QString folder = m_box.studyFolder(study);
    if (folder.isEmpty()) return;
    const std::lock_guard guard(m_lock);
    StudyPart part = m_parts.value(study);
    if (!m_parts.contains(study)) {
        // Another user's viewer may be fetching the study, and have written its mark.
        if (const auto stored = readPart(FileOf(study)))
            part = *stored;
        else
            part.wasWhole = hasSeries(folder);
    }
    if (archive.isEmpty() && !part.archive.isEmpty()) return;
    if (!archive.isEmpty()) part.archive = archive;
    part.isAllGiven = false;
    // The numbers of some series do not tell how many images the whole study has.
    const bool isCounted =
        series.isEmpty() ? !expected.isEmpty() : !part.wholeStudyPending || !part.expected.isEmpty();
    // An archive's numbers of the whole study take the place of older ones.
    if (series.isEmpty() && (!isCounted || !archive.isEmpty()))
        part.expected.removeIf([&](const auto& count) { return !part.origins.contains(count.key()); });
    // Stays set when single series are requested later. Only End for the whole study clears it.
    part.wholeStudyPending = part.wholeStudyPending || series.isEmpty();
    part.missing += series;
    part.missing.removeDuplicates();
    // If the whole study is pending without numbers and series A is now requested with 40 images,
    // isCounted is false and the 40 is not kept. HasAllExpected would otherwise take the study for
    // complete as soon as those 40 are here. Where numbers are kept, the larger one wins: 40 stays
    // when 25 is given later.
    for (auto count = expected.begin(); isCounted && count != expected.end(); ++count)
        part.expected[count.key()] = std::max(part.expected.value(count.key()), *count);
    Store(study, part);
}

// Takes off what has come, where empty series again stands for the whole study. The record goes
// when nothing is left to wait for, otherwise it is stored with the rest.
void PartialStudies::End(const QString& study, const QStringList& series, const QString& archive) {
    const std::lock_guard guard(m_lock);
    // A correction can have moved series of this study to another one. They have come, too.
    for (const QString& other : m_parts.keys()) {
        // The loop runs over a separate list of keys, so Store and Remove may change m_parts
        // meanwhile.
        StudyPart part = m_parts[other];
        part.missing.removeIf([&](const QString& one) {
            return part.origins.value(one) == study && (series.isEmpty() || series.contains(one));
        });
        if (part.missing == m_parts[other].missing) continue;
        part.IsWhole() ? Remove(other) : Store(other, part);
    }
    // Looked up only after the loop, because the changes made there could invalidate the iterator.
    const auto known = m_parts.constFind(study);
    if (known == m_parts.cend() || (archive.isEmpty() && !known->archive.isEmpty())) return;
    StudyPart part = *known;
    if (series.isEmpty()) {
        part.wholeStudyPending = false;
        part.wasWhole = true;
        // Series with an origin were moved here from another study, so they do not come with this
        // one and remain missing until their own study ends.
        part.missing.removeIf([&](const QString& one) { return !part.origins.contains(one); });
        part.cutOff.removeIf([this](const QString& file) { return !file.startsWith(m_box.folder()); });
    }
    part.missing.removeIf([&](const QString& one) { return series.contains(one); });
    // A study that was complete here is complete again when the new series has come.
    if (!part.IsBroken() && (series.isEmpty() || part.wasWhole)) return Remove(study);
    // Reached, for example, when only series A was fetched into an empty study: nothing is missing
    // any more, but wasWhole is false, so the record must stay to tell that the study was never
    // fetched completely.
    Store(study, part);
}

// Checks the record against the files, and removes it when everything has come or when no series
// folder exists at all.
void PartialStudies::UpdateMark(const QString& study, bool isAllGiven) {
    const std::optional<StudyPart> known = Find(study);
    if (!known) return;
    StudyPart part = *known;
    part.isAllGiven = isAllGiven;
    const bool hasAll = HasAllExpected(study, part);
    // HasAllExpected has found a number for each missing series and at least that many files, so
    // the list is settled.
    if (hasAll) part.missing.clear();
    const std::lock_guard guard(m_lock);
    if (m_parts.value(study) != *known) return;  // another retrieve has changed the mark
    if (!hasSeries(m_box.studyFolder(study)) || (hasAll && part.IsWholeWithThese()))
        Remove(study);
    else if (part != *known)
        Store(study, part);
}

// A record that still lacks something stays as it is, since it is needed to complete the study.
// Otherwise the archive is noted and wasWhole cleared, so that a later End for single series keeps
// the record instead of removing it.
void PartialStudies::DoNotFetchAgain(const QString& study, const QString& archive) {
    const std::lock_guard guard(m_lock);
    StudyPart part = m_parts.value(study);
    if ((m_parts.contains(study) && !part.IsWhole()) || archive.isEmpty()) return;
    part.archive = archive;
    part.wasWhole = false;
    Store(study, part);
}

// Returns the base names of the image files by series, for the whole study when series is empty. A
// series without files gets no key, so keys() lists just those with an image here. The key is the
// UID that was asked for, even when the files now lie under another study or UID.
PartialStudies::Images PartialStudies::ImagesHere(const QString& study, const QStringList& series) const {
    const QString folder = m_box.studyFolder(study);
    if (folder.isEmpty()) return {};
    const QStringList wanted =
        series.isEmpty() ? QDir(folder).entryList(QDir::Dirs | QDir::NoDotAndDotDot) : series;
    // Only series without a folder in this study are looked up in the database.
    QStringList elsewhere = wanted;
    elsewhere.removeIf([&](const QString& uid) { return QFileInfo::exists(m_box.seriesFolder(study, uid)); });
    const QHash<QString, QString> studies = StudiesOf(elsewhere);
    const CorrectionNotes notes = CorrectionNotes::Here();
    Images images;
    for (const QString& uid : wanted) {
        QString place = m_box.seriesFolder(studies.value(uid, study), uid);
        if (place.isEmpty()) continue;
        // The last resort is the UID that the correction notes give for the series within the same
        // study.
        if (!QFileInfo::exists(place)) place = m_box.seriesFolder(study, notes.SeriesNow(study, uid));
        for (const QString& file : QDir(place).entryList({"*.dcm"}, QDir::Files))
            images[uid] << QFileInfo(file).completeBaseName();
    }
    return images;
}

QHash<QString, QString> PartialStudies::StudiesOf(const QStringList& seriesUids) {
    return StudiesWith(TSQLiteConnection::GetInstance()->DatabaseDir(), seriesUids);
}

void PartialStudies::AddCutOff(const QString& study, const QString& file) {
    const std::lock_guard guard(m_lock);
    StudyPart part = m_parts.value(study);
    // A study without a record counts as complete until now, so its record can go again once the
    // file is whole.
    if (!m_parts.contains(study)) part.wasWhole = true;
    if (part.cutOff.contains(file)) return;
    part.cutOff << file;
    Store(study, part);
}

// Returns true only when the record was changed or removed. False can also mean that another
// thread changed it during the check.
bool PartialStudies::LookAgain(const QString& study) {
    const std::optional<StudyPart> before = Find(study);
    if (!before) return false;
    StudyPart part = *before;
    // Must come before HasAllExpected, which returns false as long as a cut-off file is listed.
    part.cutOff.removeIf(
        [](const QString& file) { return FileStructure::missingPart(file.toStdString()).empty(); });
    const bool hasAll = HasAllExpected(study, part), isWhole = hasAll && part.IsWholeWithThese();
    if (hasAll) part.missing.clear();
    const std::lock_guard guard(m_lock);
    if (m_parts.value(study) != *before || (!isWhole && part == *before)) return false;
    // The second test is for records without numbers, such as those AddCutOff creates, for which
    // hasAll is false.
    if (isWhole || part.IsWhole())
        Remove(study);
    else
        Store(study, part);
    return true;
}

// Whether all images are here that were to come. False when their number is not known for every series, or
// when a file is cut off. Series that were made here do not count.
bool PartialStudies::HasAllExpected(const QString& study, const StudyPart& part) const {
    if (part.expected.isEmpty() || !part.cutOff.isEmpty()) return false;
    for (const QString& series : part.missing)
        if (!part.expected.contains(series)) return false;
    const Images here = ImagesHere(study, part.expected.keys());
    // More files than expected are accepted: with 40 expected, 39 are too few and 41 will do. A
    // series without files counts as 0.
    for (auto series = part.expected.begin(); series != part.expected.end(); ++series)
        if (here.value(series.key()).size() < *series) return false;
    return true;
}

// Works out the records of both studies after a correction moves series from studyUid to
// newStudyUid. The new marks are written as copies into folder, and the returned list pairs them
// with their places.
QList<Correction::Object> PartialStudies::After(const ModificationOrder& order, const QString& folder) const {
    if (order.newStudyUid == order.studyUid) return {};
    const std::optional<StudyPart> known = Find(order.studyUid);
    StudyPart source = known.value_or(StudyPart());
    // A source without a record is complete.
    source.wasWhole = source.wasWhole || !known;
    const std::optional<StudyPart> before = Find(order.newStudyUid);
    StudyPart target = before.value_or(StudyPart());
    if (target.archive.isEmpty()) target.archive = source.archive;

    QStringList series = ImagesHere(order.studyUid).keys();
    const auto moves = [&](const QString& uid) {
        return order.series.isEmpty() || order.series.contains(uid);
    };
    // Also true when no series is here at all, so such a study counts as moving entirely.
    const bool isWhole = std::all_of(series.begin(), series.end(), moves);
    if (!known && isWhole) return {};
    // If only some series move, the new study consists of just these and is complete in itself. If
    // all move, it is as complete as the source was.
    if (!before) target.wasWhole = !isWhole || source.IsWholeWithThese();
    source.elsewhere += order.series.values();
    target.elsewhere.removeIf([&](const QString& uid) { return order.series.contains(uid); });
    // Without numbers the archive may have series of which nothing is here, so the whole study counts as
    // missing.
    if (source.wholeStudyPending && source.expected.isEmpty() && isWhole) series << order.studyUid;
    // From here on the list holds what is still to come. While the whole study is pending, this
    // includes series that are already here, since more of their images may follow.
    series = source.wholeStudyPending ? series + source.expected.keys() : source.missing;
    series.removeDuplicates();
    for (const QString& uid : std::as_const(series)) {
        if (!isWhole && !moves(uid)) continue;
        target.missing << uid;
        // A series moved twice keeps its first origin. After moves from A to B and from B to C,
        // the record of C names A, so End for A still finds it. UIDs stay the old ones here, and
        // ImagesHere finds renamed folders through the correction notes.
        target.origins[uid] = source.origins.value(uid, order.studyUid);
        if (source.expected.contains(uid)) target.expected[uid] = source.expected.take(uid);
        source.missing.removeAll(uid);
    }
    // Goes through a copy, since the loop takes files out of source.cutOff. A moved file is listed
    // under its future path; one whose UIDs cannot be told keeps its path.
    for (const QString& file : QStringList(source.cutOff)) {
        const ImageBox::Uids uids = m_box.uidsOf(file);
        if (!isWhole && !moves(uids.series)) continue;
        source.cutOff.removeAll(file);
        target.cutOff << (uids.sop.isEmpty() ? file
                                             : m_box.imageFile(order.newStudyUid,
                                                               order.newUids.value(uids.series, uids.series),
                                                               order.newUids.value(uids.sop, uids.sop)));
    }

    QList<Correction::Object> marks;
    const auto write = [&](const QString& study, const StudyPart& part, bool isNeeded) {
        const QString place = FileOf(study), copy = folder + study + fileName;
        // An existing mark that is no longer needed is listed with its old place only, a new one
        // with copy and target only, and a replaced one with all three.
        const bool exists = QFileInfo::exists(place);
        if (isNeeded) WriteFile(copy, textOf(part));
        if (exists || isNeeded)
            marks << Correction::Object{exists ? place : QString(), isNeeded ? copy : QString(),
                                        isNeeded ? place : QString()};
    };
    write(order.newStudyUid, target, before || target.IsBroken() || isWhole);
    // When everything has moved, the source needs no mark, and an existing one is listed for
    // removal.
    write(order.studyUid, source, !isWhole);
    return marks;
}

// For marks that were changed on disk, where the file now takes precedence. A study whose mark has
// gone is no longer known afterwards.
void PartialStudies::ReadAgain(const QStringList& studies) {
    const std::lock_guard guard(m_lock);
    for (const QString& study : studies) {
        m_parts.remove(study);
        if (const auto part = readPart(FileOf(study))) m_parts.insert(study, *part);
    }
}

// Call while m_lock is held.
void PartialStudies::Remove(const QString& study) {
    // The list of series that were moved elsewhere outlives the rest of the record, as long as the
    // study still has series here.
    StudyPart rest;
    rest.elsewhere = m_parts.take(study).elsewhere;
    rest.wasWhole = true;
    if (!rest.elsewhere.isEmpty() && hasSeries(m_box.studyFolder(study))) return Store(study, rest);
    // The mark has to go first, since a folder that contains a file cannot be removed.
    QFile::remove(FileOf(study));
    QDir().rmdir(m_box.studyFolder(study));  // succeeds only when no image has come
}

// Drops the record from memory only. A mark still on disk would be read again by Load.
void PartialStudies::Forget(const QString& study) {
    const std::lock_guard guard(m_lock);
    m_parts.remove(study);
}

// Call while m_lock is held.
void PartialStudies::Store(const QString& study, const StudyPart& part) {
    // Memory comes first, so the record holds for this run even when writing fails, which is
    // logged and not passed on to the caller.
    m_parts.insert(study, part);
    try {
        const QString path = FileOf(study);
        // Begin can store a mark before the first image has created the study's folder.
        Rights::makeFolder(QFileInfo(path).path());
        WriteFile(path, textOf(part));
        Rights::closeFile(path);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("PartialStudies", e, study);
    }
}
