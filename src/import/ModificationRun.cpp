#include "import/ModificationRun.h"

#include <QDirIterator>
#include <QFileInfo>
#include <QSet>

#include "core/Background.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "database/ImageBox.h"
#include "database/Regeneration.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"
#include "ui/language/Language.h"

namespace {

bool isState(const QString& file) {
    return file.endsWith(".pre", Qt::CaseInsensitive);
}

// The lowest number that neither the study nor this run has given away.
QString freeStateName(const QString& folder, const QString& wanted, QSet<QString>& taken) {
    QString name = wanted;
    for (int number = 0; taken.contains(name) || QFileInfo::exists(folder + name); ++number)
        name = QStringLiteral("PS%1.pre").arg(number);
    taken << name;
    return name;
}

// The objects of the order's series, and the presentation states in the study's folder that belong to them.
QStringList filesOf(const ModificationOrder& order, const ImageBox& box) {
    QStringList files;
    QDirIterator images(box.studyFolder(order.studyUid), {"*.dcm"}, QDir::Files,
                        QDirIterator::Subdirectories);
    while (images.hasNext())
        if (const QString file = images.next();
            order.series.isEmpty() || order.series.contains(box.uidsOf(file).series))
            files << file;
    files.sort();
    for (const QString& state : box.presentationStates(order.studyUid))
        if (SpeaksOfOrder(TdcmHdrObj(state), order)) files << state;
    return files;
}

}  // namespace

ModificationRun::ModificationRun(QObject* parent) : QObject(parent) {}

void ModificationRun::Start(const ModificationOrder& order) {
    m_lock = std::make_unique<InstanceLock>(Correction::lockName);
    if (!m_lock->lock())
        return End(Failed, TNyLocalize::Localize("ModifyOther", "Another window is just modifying a study."));
    for (const QString& study : {order.studyUid, order.newStudyUid})
        m_uses.push_back(Archive::Instance().Use(study, "modified"));
    RunInBackground(
        this, [this, order] { return Prepare(order); },
        [this](const Prepared& prepared) {
            if (prepared.correction)
                Commit(prepared);
            else
                End(prepared.outcome, prepared.text);
        });
}

// In a worker. The owner keeps this object until Finished.
ModificationRun::Prepared ModificationRun::Prepare(ModificationOrder order) {
    std::shared_ptr<Correction> correction;
    try {
        const ImageBox& box = Archive::Instance().Box();
        correction = std::make_shared<Correction>(box);
        const QList<Correction::Object> objects = WriteCopies(order, *correction);
        emit Registering();
        correction->TakePlaces(objects);
        const Regeneration::Content content = Regeneration::Read(correction->Places(), box.folder());
        if (content.failed.isEmpty()) return {correction, content.objects, Done, {}};
        correction->Undo();
        return {nullptr, {}, Failed, content.failed.join('\n')};
    } catch (const LostText& question) {
        correction->Drop();
        return {nullptr, {}, Question, question.Message()};
    } catch (const Error& e) {
        TLogger::getInstance()->LogError(e.Message(), "Modify");
        if (correction) correction->Drop();
        return {nullptr, {}, Failed, e.Message()};
    }
}

QList<Correction::Object> ModificationRun::WriteCopies(const ModificationOrder& given,
                                                       const Correction& correction) {
    ModificationOrder order = given;
    const ImageBox& box = Archive::Instance().Box();
    const QStringList files = filesOf(order, box);
    if (files.isEmpty()) throw Error("There are no files of study " + order.studyUid);
    for (const QString& file : order.makeNewUids ? files : QStringList()) {
        const TdcmHdrObj header(file);
        const QString series = header.ReadTagValue(Tag::SeriesInstanceUID),
                      sop = header.ReadTagValue(Tag::SOPInstanceUID);
        if (!order.newUids.contains(series)) order.newUids[series] = GenerateUID(3);
        if (!order.newUids.contains(sop)) order.newUids[sop] = GenerateUID(4);
    }
    const ModifiedCopies copies(order);
    const QString states = box.studyFolder(order.newStudyUid);
    const bool isOtherStudy = order.newStudyUid != order.studyUid;
    QSet<QString> taken;
    QHash<QString, QString> names;  // of states: the object and its copy in the study's folder share one
    QList<Correction::Object> objects;
    for (const QString& file : files) {
        const QString number = QString::number(objects.size());
        Correction::Object object{file, correction.Folder() + number + (isState(file) ? ".pre" : ".dcm"), {}};
        QString stateName;
        if (const QString carried =
                QFileInfo(TdcmHdrObj(file).ReadTagValue(0x0071, 0x0030).replace('\\', '/')).fileName();
            isOtherStudy && isState(carried)) {
            if (!names.contains(carried)) names[carried] = freeStateName(states, carried, taken);
            stateName = names[carried];
        }
        copies.Write(file, object.copy, stateName);
        const TdcmHdrObj written(object.copy);
        object.place = isState(file) ? states + (stateName.isEmpty() ? QFileInfo(file).fileName() : stateName)
                                     : box.imageFile(written.ReadTagValue(Tag::StudyInstanceUID),
                                                     written.ReadTagValue(Tag::SeriesInstanceUID),
                                                     written.ReadTagValue(Tag::SOPInstanceUID));
        if (object.place.isEmpty()) throw Error(file + " would get an invalid UID");
        objects << object;
        emit Progress(int(objects.size()), int(files.size()));
    }
    return objects;
}

void ModificationRun::Commit(const Prepared& prepared) {
    const std::shared_ptr<Correction> correction = prepared.correction;
    const bool isDone = Archive::Instance().Replace(correction->OriginalUids(), prepared.objects);
    RunInBackground(
        this,
        [correction, isDone] {
            isDone ? correction->Finish() : correction->Undo();
            return isDone;
        },
        [this](bool done) {
            End(done ? Done : Failed,
                done ? QString()
                     : TNyLocalize::Localize("ModifyRefused", "The study database has refused the change."));
        });
}

void ModificationRun::End(Outcome outcome, const QString& text) {
    m_uses.clear();
    m_lock.reset();
    emit Finished(outcome, text);
}
