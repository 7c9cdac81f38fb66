/*
 * Carries out a ModificationOrder in steps that alternate between a worker and the thread of the
 * caller. Start marks both studies as used and lets Work::Prepare take the lock, write corrected
 * copies, put them in place and read them again. A good result goes to Commit, which replaces the
 * database rows and then finishes or undoes the change of the files. Any other result goes to Ask,
 * which makes a question or a failure of it and keeps the order for GoOn. Both lead to End, which
 * releases lock and studies before it emits Finished.
 */
#include "import/ModificationRun.h"

#include <QDirIterator>
#include <QFileInfo>
#include <QPointer>
#include <QSet>
#include <QtConcurrent>
#include <atomic>

#include "core/Background.h"
#include "core/Logger.h"
#include "core/Workers.h"
#include "database/Archive.h"
#include "database/CorrectionNotes.h"
#include "database/ImageBox.h"
#include "database/PartialStudies.h"
#include "database/Regeneration.h"
#include "database/SQLiteConnection.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"
#include "platform/InstanceLock.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

bool isState(const QString& file) {
    return file.endsWith(".pre", Qt::CaseInsensitive);
}

// The wanted name for a presentation state's file. When the study or this correction uses it already, a name
// with the lowest free number.
QString freeStateName(const QString& folder, const QString& wanted, QSet<QString>& taken) {
    QString name = wanted;
    // `taken` holds names given out in this run, whose files are not in the folder yet. When
    // `A.pre` is used already, PS0.pre is tried first, then PS1.pre.
    for (int number = 0; taken.contains(name) || QFileInfo::exists(folder + name); ++number)
        name = QStringLiteral("PS%1.pre").arg(number);
    taken << name;
    return name;
}

// The files that an order changes: the objects of its series, and this suite's presentation states for them.
// A state is an object of another series, and has a copy in the study's folder.
QStringList filesOf(const ModificationOrder& order, const ImageBox& box) {
    // A list of files in the order is taken as it is, without a search for further images or
    // states.
    if (!order.files.isEmpty()) return order.files;
    QStringList files, states;
    QSet<QString> seriesOfStates;
    for (const QString& state : box.presentationStates(order.studyUid)) {
        const TdcmHdrObj header(state);
        const QString series = header.ReadTagValue(Tag::SeriesInstanceUID);
        // The series is noted also for a state that is not taken, since the loop below needs to
        // know which series hold states.
        seriesOfStates << series;
        if (SpeaksOfOrder(header, order) || order.series.contains(series)) states << state;
    }
    QDirIterator images(box.studyFolder(order.studyUid), {"*.dcm"}, QDir::Files,
                        QDirIterator::Subdirectories);
    while (images.hasNext()) {
        const QString file = images.next(), series = box.uidsOf(file).series;
        // An order without series takes every image file. Otherwise a header is opened only for
        // files in a series that holds states, as the UIDs from the box decide about the rest.
        if (order.series.isEmpty() || order.series.contains(series) ||
            (seriesOfStates.contains(series) && SpeaksOfOrder(TdcmHdrObj(file), order)))
            files << file;
    }
    // QDirIterator promises no order. Sorting makes the numbers that WriteCopies gives to the
    // copies repeatable.
    files.sort();
    return files + states;
}

// Names files as people find them, a line for each: "Series 2, image 17".
QString namesOf(const QStringList& files) {
    const Archive& archive = Archive::Instance();
    QStringList names;
    for (const QString& file : files) {
        const ImageBox::Uids uids = archive.Box().uidsOf(file);
        QString series, image;
        for (const TSeriesInfo& row : archive.SeriesOf(uids.study))
            if (row.SerInstUID == uids.series) series = row.SeriesNumber;
        for (const TImageInfo& row : archive.ImagesOf(uids.study, uids.series))
            if (row.SopInstUID == uids.sop) image = row.ImageNumber;
        names << FillPlaceholders(TNyLocalize::Localize("ModifyImage", "Series %s, image %s"),
                                  {series, image});
    }
    return names.join('\n');
}

// A file of an order and its corrected copy.
struct Copy {
    Correction::Object object;
    QString stateName{};  // file name of a presentation state that goes to another study
    bool isDamaged = false;
    std::exception_ptr problem{};

    void Write(const ModificationOrder& order, const ImageBox& box);
};

void Copy::Write(const ModificationOrder& order, const ImageBox& box) {
    const QFileInfo file(object.original);
    if (!isState(file.fileName())) object.changed = file.lastModified().toMSecsSinceEpoch();
    ModifiedCopies(order).Write(object.original, object.copy, stateName);
    // The place follows from the UIDs that the copy really has, so the copy is read back after
    // writing. A presentation state goes by its file name instead, directly in the folder of the
    // new study.
    const TdcmHdrObj written(object.copy);
    object.place = isState(file.fileName()) ? box.studyFolder(order.newStudyUid) +
                                                  (stateName.isEmpty() ? file.fileName() : stateName)
                                            : box.imageFile(written.ReadTagValue(Tag::StudyInstanceUID),
                                                            written.ReadTagValue(Tag::SeriesInstanceUID),
                                                            written.ReadTagValue(Tag::SOPInstanceUID));
    if (object.place.isEmpty()) throw Error(object.original + " would get an invalid UID");
}

// Writes all copies. Damaged originals are only marked; the first other problem is thrown.
void writeAll(QList<Copy>& copies, const ModificationOrder& order, const ImageBox& box,
              const std::function<void(int done, int all)>& tell) {
    std::atomic<int> written = 0;
    std::atomic<bool> hasFailed = false;
    QtConcurrent::blockingMap(&PartWorkers(), copies, [&](Copy& copy) {
        // After a failure the remaining copies are skipped, since their result would be dropped
        // anyway. A damaged original does not stop the others, so that one question can name all
        // damaged files.
        if (hasFailed) return;
        try {
            copy.Write(order, box);
            tell(++written, int(copies.size()));
        } catch (const DamagedObject& e) {
            TLogger::getInstance()->LogError(e.Message(), "Modify");
            copy.isDamaged = true;
        } catch (...) {
            copy.problem = std::current_exception();
            hasFailed = true;
        }
    });
    // "First" means the order of the list here, which need not be the order in time.
    for (const Copy& copy : std::as_const(copies))
        if (copy.problem) std::rethrow_exception(copy.problem);
}

// Files about which the user has to be asked: damaged ones, or documents that have arrived since the user was
// asked about the study's documents.
struct QuestionableFiles {
    QStringList files;
    bool areDocuments = false;
};

}  // namespace

struct ModificationRun::Prepared {
    std::shared_ptr<Correction> correction;  // null: no file has changed, and the other fields say why
    QList<PlacedFile> objects;
    QString problem;
    std::optional<ModifiedElement> lostText;
    QuestionableFiles questionable;
};

struct ModificationRun::Work {
    ModificationOrder order;
    std::function<void(int done, int all)> tell;
    InstanceLock lock{Correction::lockName};
    // Work is shared with the worker's task, so the order, the lock and these uses outlive a
    // ModificationRun that is deleted in between.
    std::vector<std::shared_ptr<void>> uses = {};

    Prepared Prepare();
    void WriteCopies(Correction& correction) const;
    QStringList NewDocuments() const;
};

ModificationRun::ModificationRun(QObject* parent) : QObject(parent) {}

void ModificationRun::Start(const ModificationOrder& order) {
    // Workers call this on their own threads, so the signal is posted. `self` is checked only when
    // the post arrives, since the run can have been deleted by then.
    const auto tell = [self = QPointer(this)](int done, int all) {
        PostToUiThread([=] {
            if (self) emit self->Progress(done, all);
        });
    };
    m_work = std::make_shared<Work>(order, tell);
    for (const QString& study : {order.studyUid, order.newStudyUid})
        m_work->uses.push_back(Archive::Instance().Use(study, "modified"));
    RunInBackground(
        this, [work = m_work] { return work->Prepare(); },
        [this](const auto& prepared) {
            if (!prepared)
                End(Failed, prepared.Problem());
            else if (prepared->correction)
                Commit(*prepared);
            else
                Ask(*prepared);
        });
}

ModificationRun::Prepared ModificationRun::Work::Prepare() {
    constexpr int patience = 5000;  // ms; a colleague's correction rarely takes longer
    std::shared_ptr<Correction> correction;
    Prepared failed;
    if (!lock.lock(patience)) {
        failed.problem = TNyLocalize::Localize("ModifyOther", "Another window is just modifying a study.");
        return failed;
    }
    try {
        const ImageBox& box = Archive::Instance().Box();
        correction = std::make_shared<Correction>(box);
        WriteCopies(*correction);
        // The new rows are read from the files in their final places. A file that cannot be read
        // thus shows up before the database is touched, and Undo takes the exchange back.
        const Regeneration::Content content = Regeneration::Read(correction->Places(), box.folder());
        if (content.failed.isEmpty()) return {correction, content.objects, {}, {}, {}};
        correction->Undo();
        failed.problem = content.failed.join('\n');
        return failed;
    } catch (const LostText& lost) {
        failed.lostText = lost.element;
    } catch (const QuestionableFiles& questionable) {
        failed.questionable = questionable;
    } catch (...) {
        failed.problem = LogCaught("Modify");
    }
    // `correction` is still null when its constructor has thrown.
    if (correction) correction->Drop();
    return failed;
}

void ModificationRun::Work::WriteCopies(Correction& correction) const {
    // This copy gets generated UIDs and what the anonymizer learns. The order in Work stays as it
    // was given, and Ask builds the next attempt on that.
    ModificationOrder order = this->order;
    const ImageBox& box = Archive::Instance().Box();
    const QStringList files = filesOf(order, box);
    if (files.isEmpty()) throw Error("There are no files of study " + order.studyUid);
    const bool isOtherStudy = order.newStudyUid != order.studyUid;
    const QString states = box.studyFolder(order.newStudyUid);
    QSet<QString> taken;
    QHash<QString, QString> names;  // new names of state files; an object and its copy share one
    CorrectionNotes::FormerNames formerNames;
    QList<Correction::Object> objects;
    QList<Copy> copies;
    // This pass only collects. A file can refer to objects further down the list, so all new UIDs
    // and former names have to be known before writeAll writes the first copy.
    for (const QString& file : files) {
        // A deleted file is entered without a copy. Its header is not read, so a damaged file that
        // the user has agreed to delete cannot stop the run again.
        if (order.deleted.contains(file)) {
            objects << Correction::Object{file, {}, {}};
            continue;
        }
        const TdcmHdrObj header(file);
        CorrectionNotes::Learn(header, formerNames);
        if (order.anonymizer) order.anonymizer->Learn(header);
        const QString series = header.ReadTagValue(Tag::SeriesInstanceUID),
                      sop = header.ReadTagValue(Tag::SOPInstanceUID);
        // Presentation states that go into another study with their images get a new series. A series belongs
        // to one study, and their former one also has states that stay.
        const bool leavesItsSeries =
            isOtherStudy && !order.series.isEmpty() && !order.series.contains(series);
        // The test for an existing entry gives all files of a series the same new UID, and lets a
        // series UID typed in the form win over a generated one.
        if ((order.makeNewUids || leavesItsSeries) && !order.newUids.contains(series))
            order.newUids[series] = GenerateUID(3);
        if (order.makeNewUids && !order.newUids.contains(sop)) order.newUids[sop] = GenerateUID(4);
        // Copies are named by their position, such as `0.dcm` and `1.pre`, so equal file names
        // from different folders cannot meet.
        const QString path = correction.Folder() + QString::number(copies.size());
        Copy copy{.object = {file, path + (isState(file) ? ".pre" : ".dcm"), {}}};
        // Backslashes are turned so that fileName() also cuts a Windows path: `C:\x\PS1.pre` gives
        // `PS1.pre`.
        if (const QString carried =
                QFileInfo(header.ReadTagValue(0x0071, 0x0030).replace('\\', '/')).fileName();
            isOtherStudy && isState(carried)) {
            if (!names.contains(carried)) names[carried] = freeStateName(states, carried, taken);
            copy.stateName = names[carried];
        }
        copies << copy;
    }
    writeAll(copies, order, box, tell);
    QuestionableFiles damaged;
    for (const Copy& copy : std::as_const(copies)) {
        if (copy.isDamaged) damaged.files << copy.object.original;
        objects << copy.object;
    }
    // Both questions are thrown before TakePlaces, so Prepare only has to drop the copies when the
    // user is to be asked.
    if (!damaged.files.isEmpty()) throw damaged;
    if (const QStringList documents = NewDocuments(); !documents.isEmpty())
        throw QuestionableFiles{documents, true};
    const CorrectionNotes notes(box, TSQLiteConnection::GetInstance()->DatabaseDir());
    const QList<Correction::Object> marks = Archive::Instance().Parts()->After(order, correction.Folder());
    correction.TakePlaces(notes.WriteNotesAfter(order, formerNames, objects, correction.Folder()) + marks +
                          objects);
}

QStringList ModificationRun::Work::NewDocuments() const {
    // Looks only when an anonymous order is to be without documents. The folder is read again,
    // since objects can arrive while the copies are written.
    if (!order.anonymizer || order.keepDocuments) return {};
    QStringList documents = filesOf(order, Archive::Instance().Box());
    documents.removeIf([this](const QString& file) {
        return order.deleted.contains(file) || !Anonymizer::HoldsDocument(TdcmHdrObj(file));
    });
    return documents;
}

// Replaces the rows in the database, then corrects objects that have arrived under the former name meanwhile.
void ModificationRun::Commit(const Prepared& prepared) {
    const std::shared_ptr<Correction> correction = prepared.correction;
    // The files are in their new places by now, but the originals can still be restored. A refusal
    // by the database therefore leads to Undo, and PlaceLate is told which of the two outcomes
    // holds.
    const bool isDone = Archive::Instance().Replace(correction->OriginalUids(), prepared.objects);
    RunInBackground(
        this,
        [correction, isDone] {
            if (!isDone) correction->Undo();
            return PlaceLate(*correction, isDone);
        },
        [this, correction, isDone](const auto& late) {
            Archive::Instance().Enter(late.ValueOr());
            if (!isDone)
                return End(Failed, TNyLocalize::Localize("ModifyRefused",
                                                         "The study database has refused the change."));
            RunInBackground(
                this,
                [correction] {
                    // Finish comes last, after the rows are replaced and the late objects entered,
                    // because Undo is no longer needed from here on.
                    correction->Finish();
                    EraseFormerRows();
                },
                [this](const auto&) { End(Done, {}); });
        });
}

void ModificationRun::Ask(const Prepared& prepared) {
    // Starts from the order of the last attempt, so that consents add up. After a yes to damaged
    // files and another to a lost text, the third attempt has both `deleted` and
    // `acceptLostTexts`.
    m_agreed = m_work->order;
    if (const auto& [files, areDocuments] = prepared.questionable; !files.isEmpty()) {
        m_agreed.deleted += QSet(files.begin(), files.end());
        const QString question =
            areDocuments
                ? TNyLocalize::Localize("ModifyNewDocuments",
                                        "These documents have just arrived and can show the patient's name. "
                                        "Do you want to delete them and modify the others?")
                : TNyLocalize::Localize("ModifyDamaged",
                                        "These images are damaged. Do you want to delete them and modify the "
                                        "others?");
        return End(Question, question + '\n' + namesOf(files));
    }
    if (!prepared.lostText) return End(Failed, prepared.problem);
    m_agreed.acceptLostTexts = true;
    const ModifiedElement& lost = *prepared.lostText;
    End(Question,
        lost.label.isEmpty()
            ? TNyLocalize::Localize("ModifyConversion",
                                    "The original data cannot be converted to the defined specific "
                                    "character set. Continuing now with the conversion could result in "
                                    "unreadable data. Do you really wish to proceed?")
            : FillPlaceholders(
                  TNyLocalize::Localize("ModifyInsertion",
                                        "Could not insert %s: \"%s\". Do you wish to proceed anyway?"),
                  {lost.label, lost.text}));
}

void ModificationRun::End(Outcome outcome, const QString& text) {
    Archive::Instance().Parts()->ReadAgain({m_work->order.studyUid, m_work->order.newStudyUid});
    // Released before the signal, since its receiver may show a question and wait for the user, or
    // start the next run at once.
    m_work->uses.clear();
    m_work->lock.unlock();
    emit Finished(outcome, text);
}
