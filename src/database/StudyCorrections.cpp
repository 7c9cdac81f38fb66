/*
 * Keeps a list of corrections for each study as a JSON file and applies them to DICOM files that
 * still carry the old values. Describe turns an order into an entry, and Add files it under the
 * study UID that the images had before the correction. Correct then replays the entries on one
 * file: Next picks the entry that fits the header, orderOf turns it back into an order, and the
 * result is looked up again. CorrectLate does this for files of a study that turned up while a
 * correction was running. The "number" of an entry, a time in milliseconds, gives the order of
 * replay.
 */
#include "database/StudyCorrections.h"

#include <QCryptographicHash>
#include <QDateTime>
#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>

#include "core/Files.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"
#include "platform/InstanceLock.h"
#include "platform/Rights.h"

namespace {

// Held from reading a file to writing it: one program corrects while another deletes.
struct ChangeTurn {
    ChangeTurn() { lock.lock(10'000); }
    InstanceLock lock{"Corrections"};
};

QJsonArray toJson(const QStringList& texts) {
    return QJsonArray::fromStringList(texts);
}

// A missing key gives an empty list, which for "series" means that the whole study is concerned.
QStringList textsOf(const QJsonValue& values) {
    QStringList texts;
    for (const QJsonValue& value : values.toArray()) texts << value.toString();
    return texts;
}

QJsonObject toJson(const Anonymizer& anonymizer) {
    const Anonymizer::Names& names = anonymizer.NewNames();
    // The names are stored by position, so this order has to match the one in anonymizerOf. Lists
    // already on disk depend on it too.
    return {{"names", toJson({names.patient, names.patientId, names.accessionNumber, names.otherPerson})},
            {"date", anonymizer.NewStudyDate().toString(Qt::ISODate)}};
}

Anonymizer anonymizerOf(const QJsonObject& values) {
    Anonymizer anonymizer;
    const QStringList names = textsOf(values["names"]);
    anonymizer.SetNames({names.value(0), names.value(1), names.value(2), names.value(3)});
    anonymizer.SetNewStudyDate(QDate::fromString(values["date"].toString(), Qt::ISODate));
    return anonymizer;
}

ModificationOrder orderOf(const QJsonObject& correction) {
    ModificationOrder order;
    order.studyUid = correction["from"].toString();
    order.newStudyUid = correction["study"].toString();
    const QStringList series = textsOf(correction["series"]);
    order.series = {series.begin(), series.end()};
    for (const QJsonValue& element : correction["elements"].toArray())
        order.elements << ModifiedElement{
            {element[0].toInt(), element[1].toInt()}, {}, element[2].toString()};
    order.characterSet = correction["charset"].toString();
    order.acceptLostTexts = true;  // nobody can be asked
    const QJsonObject uids = correction["uids"].toObject();
    for (auto uid = uids.begin(); uid != uids.end(); ++uid) order.newUids[uid.key()] = uid->toString();
    if (correction.contains("anonymous")) order.anonymizer = anonymizerOf(correction["anonymous"].toObject());
    return order;
}

// Plain means that only element values change: the study keeps its UID, no series is singled out,
// no UIDs are replaced and nothing is made anonymous. Only such entries can be merged without
// changing which study or series they reach.
bool isPlain(const QJsonObject& correction) {
    return correction["from"] == correction["study"] && correction["series"].toArray().isEmpty() &&
           correction["uids"].toObject().isEmpty() && !correction.contains("anonymous");
}

// Two plain corrections of a study, one after the other, are one.
QJsonObject joined(const QJsonObject& first, const QJsonObject& second) {
    // Starting from the second entry keeps its number and lets its values win. If the first sets
    // name A and description X and the second sets name B, the result has name B and description
    // X. The patients of both are kept, because a file may carry the patient from before the first
    // correction or from after it.
    QJsonObject both = second;
    QStringList patients = textsOf(first["patients"]) + textsOf(second["patients"]);
    patients.removeDuplicates();
    both["patients"] = toJson(patients);
    QJsonArray elements = second["elements"].toArray();
    for (const QJsonValue& element : first["elements"].toArray())
        if (std::none_of(elements.begin(), elements.end(), [&](const QJsonValue& later) {
                return later[0] == element[0] && later[1] == element[1];
            }))
            elements << element;
    both["elements"] = elements;
    if (both["charset"].toString().isEmpty()) both["charset"] = first["charset"];
    return both;
}

}  // namespace

// An empty result means that no list can exist for this UID. Read, Add and HasAny test for it
// before they touch the disk.
QString StudyCorrections::FileOf(const QString& studyUid) const {
    // The box makes no name of what is no UID.
    return m_box.studyFolder(studyUid).isEmpty() ? QString()
                                                 : m_box.folder() + ".corrected/" + studyUid + ".json";
}

// Identifies the patient of a file without regard to case or trailing carets. The study UID is
// hashed as well, so the same patient gives another value in another study. A correction that
// changes name or ID also changes this value, so the next correction has to list the new one.
QString StudyCorrections::PatientOf(const TdcmHdrObj& header) {
    const QString patient = StripTrailingCarets(header.ReadTagValue(Tag::PatientName)).toUpper() + '\n' +
                            header.ReadTagValue(Tag::PatientID).toUpper();
    const QString salted = header.ReadTagValue(Tag::StudyInstanceUID) + '\n' + patient;
    return QCryptographicHash::hash(salted.toUtf8(), QCryptographicHash::Sha256).toHex();
}

// The counterpart of orderOf: keys and the order inside each element array have to agree in both.
// The patients must be values from PatientOf, as Next compares them with its result.
QJsonObject StudyCorrections::Describe(const ModificationOrder& order, const QSet<QString>& patients) {
    QJsonArray elements;
    for (const ModifiedElement& element : order.elements)
        elements << QJsonArray{element.tag.Group, element.tag.Element, element.text};
    QJsonObject uids;
    for (auto uid = order.newUids.begin(); uid != order.newUids.end(); ++uid) uids[uid.key()] = *uid;
    QJsonObject correction{{"number", QDateTime::currentMSecsSinceEpoch()},
                           {"from", order.studyUid},
                           {"study", order.newStudyUid},
                           {"series", toJson(order.series.values())},
                           {"patients", toJson(patients.values())},
                           {"elements", elements},
                           {"charset", order.characterSet},
                           {"uids", uids}};
    if (order.anonymizer) correction["anonymous"] = toJson(*order.anonymizer);
    return correction;
}

QList<QJsonObject> StudyCorrections::Read(const QString& studyUid) const {
    QList<QJsonObject> corrections;
    QFile file(FileOf(studyUid));
    // A list that is missing, cannot be opened or is no valid JSON reads as having no corrections.
    if (file.fileName().isEmpty() || !file.open(QIODevice::ReadOnly)) return corrections;
    for (const QJsonValue& correction : QJsonDocument::fromJson(file.readAll()).array())
        corrections << correction.toObject();
    return corrections;
}

void StudyCorrections::Add(const QJsonObject& correction) const {
    const QString study = correction["from"].toString(), file = FileOf(study);
    if (file.isEmpty()) return;
    // Taken before Read, because the whole file is written anew from the list read here; an entry
    // added in between would be lost.
    const ChangeTurn turn;
    QList<QJsonObject> corrections = Read(study);
    // Adding the same entry twice in a row changes nothing. This also holds after a merge, since
    // the merged entry has the number of the later one.
    if (!corrections.isEmpty() && corrections.last()["number"] == correction["number"]) return;
    if (!corrections.isEmpty() && isPlain(corrections.last()) && isPlain(correction))
        corrections.last() = joined(corrections.last(), correction);
    else
        corrections << correction;
    QJsonArray all;
    for (const QJsonObject& one : std::as_const(corrections)) all << one;
    Rights::makeFolder(QFileInfo(file).path());
    WriteFile(file, QJsonDocument(all).toJson(QJsonDocument::Compact));
}

void StudyCorrections::Forget(const QString& studyUid) const {
    const ChangeTurn turn;
    const QDir folder(m_box.folder() + ".corrected");
    // Entries are filed under the study they start from, but studyUid is compared with the study
    // they lead to. Any list may hold a match, so all are searched.
    for (const QString& name : folder.entryList({"*.json"}, QDir::Files)) {
        const QString from = name.chopped(5);
        const QList<QJsonObject> corrections = Read(from);
        QJsonArray kept;
        for (const QJsonObject& correction : corrections)
            if (correction["study"].toString() != studyUid) kept << correction;
        // Nothing matched, so the file stays untouched. That includes a list that could not be
        // read, where both sizes are 0.
        if (kept.size() == corrections.size()) continue;
        if (kept.isEmpty())
            QFile::remove(FileOf(from));
        else
            WriteFile(FileOf(from), QJsonDocument(kept).toJson(QJsonDocument::Compact));
    }
}

// Looks only for the file and does not read it. Forget therefore removes a list that has become
// empty instead of writing an empty array.
bool StudyCorrections::HasAny(const QString& studyUid) const {
    const QString file = FileOf(studyUid);
    return !file.isEmpty() && QFileInfo::exists(file);
}

// Gives the first entry in the list that is newer than `after` and fits both the series and the
// patient of the header.
std::optional<QJsonObject> StudyCorrections::Next(const TdcmHdrObj& header, qint64 after) const {
    const QString patient = PatientOf(header), series = header.ReadTagValue(Tag::SeriesInstanceUID);
    for (const QJsonObject& correction : Read(header.ReadTagValue(Tag::StudyInstanceUID))) {
        const QStringList only = textsOf(correction["series"]);
        if (correction["number"].toInteger() > after && (only.isEmpty() || only.contains(series)) &&
            textsOf(correction["patients"]).contains(patient))
            return correction;
    }
    return {};
}

QString StudyCorrections::Correct(const QString& file, const QString& folder, IDcmDataset* workspace) const {
    QString current = file;
    qint64 last = 0;
    for (int step = 0;; ++step) {
        // The header is read again in each round, since a correction may have moved the file to
        // another study with a list of its own. Say entry 100 leads from study A to B, and B has
        // entries 90 and 200: 90 is older and passed over, 200 is applied. Because `last` grows
        // with each step, no entry is applied twice.
        const TdcmHdrObj header(current);
        if (!HasAny(header.ReadTagValue(Tag::StudyInstanceUID))) break;
        const std::optional<QJsonObject> correction = Next(header, last);
        if (!correction) break;
        last = (*correction)["number"].toInteger();
        ModificationOrder order = orderOf(*correction);
        // The anonymizer sees the header as it is before this step, so this has to come before the
        // copy is written.
        if (order.anonymizer) order.anonymizer->Learn(header);
        const QString next = QDir(folder).filePath(QString("%1.dcm").arg(step));
        ModifiedCopies(order, workspace).Write(current, next);
        // Only copies made here are deleted, never the file that was passed in.
        if (current != file) QFile::remove(current);
        current = next;
    }
    // Empty tells the caller that no correction applied and no copy exists.
    return current == file ? QString() : current;
}

QList<Correction::Object> StudyCorrections::CorrectLate(const QString& studyUid, const QDateTime& begun,
                                                        const QStringList& done,
                                                        const QString& folder) const {
    QList<Correction::Object> objects;
    if (!HasAny(studyUid)) return objects;
    const QSet<QString> known(done.begin(), done.end());
    const QDateTime since = begun.addSecs(-1);  // the clock of files lags behind
    for (QDirIterator files(m_box.studyFolder(studyUid), {"*.dcm"}, QDir::Files,
                            QDirIterator::Subdirectories);
         files.hasNext();) {
        const QString file = files.next();
        if (known.contains(file) || files.fileInfo().lastModified() < since) continue;
        // Each object gets a folder of its own, because Correct names its copies by step and would
        // use 0.dcm again. No separator is added, so `folder` has to end in one for the parts to
        // lie inside it.
        const QString part = folder + QString("late%1").arg(objects.size());
        Rights::makeFolder(part);
        const QString copy = Correct(file, part);
        if (copy.isEmpty()) continue;
        const TdcmHdrObj header(copy);
        // The place follows from the corrected UIDs, so it may lie in another study than the file
        // itself.
        const QString place = m_box.imageFile(header.ReadTagValue(Tag::StudyInstanceUID),
                                              header.ReadTagValue(Tag::SeriesInstanceUID),
                                              header.ReadTagValue(Tag::SOPInstanceUID));
        // What is at its place already was corrected with the others.
        const bool isRepeat = place != file && QFileInfo::exists(place);
        // When the UIDs stay the same, place equals file; that file exists but is no repeat. A
        // repeat is still listed, with copy and place left empty.
        objects << Correction::Object{file, isRepeat ? QString() : copy, isRepeat ? QString() : place};
    }
    return objects;
}
