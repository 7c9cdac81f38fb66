/*
 * Turns the reader's changes into presentation state files and holds back the end of the program
 * or a change of studies while findings are not stored. An order goes from collect(), which copies
 * the changed series, through put() into the queue and from there to next(), which gives it to the
 * writers. Their result comes back to settle(), which brings the working state in line with what
 * was written, and tell() reports it. The queue m_orders links these steps: its first order is the
 * one being written, and it leaves only after settle(). MayEndProgram() and MayChange() wait for
 * the queue to empty, which Written signals.
 */
#include "viewer/output/StateStore.h"

#include <QEventLoop>
#include <QFileInfo>

#include "core/Config.h"
#include "database/Archive.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "picture/StudyCaption.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/controls/QuietNotice.h"
#include "ui/language/Language.h"
#include "viewer/ActiveView.h"
#include "viewer/CreatedObjects.h"
#include "viewer/ReadersWork.h"
#include "viewer/StudyLoader.h"
#include "viewer/StudyModel.h"
#include "viewer/ViewPool.h"
#include "viewer/output/StateFiles.h"

namespace {

struct Entry {
    QStringList names;
    const char* caption;
    PRGroup groups;
};

// Called for each order in next(), so an order is written with the settings in force when its turn
// comes.
StateFileOptions options() {
    const TNyInfo& info = *TConfig::GetInstance()->GetInfo();
    return {info.GetApplicationVersion(), *info.GetLocalSettings(), Archive::Instance().Box()};
}

// Trimming removes the space that is left over when the number or the description is empty: number
// "3" without a description gives "caption, 3".
QString nameOf(const TStudyInfo& study, const SeriesDescription& series) {
    return GetStudyTabCaption(study) + ", " + (series.number + " " + series.description).trimmed();
}

// Why nothing of the study can be stored now; empty when it can.
QString obstacleOf(const QString& studyUid, const SeriesSource& source) {
    // Comes first, so a study that cannot be stored at all gets this reason even while its images
    // are arriving.
    if (!source.CanStore())
        return TNyLocalize::Localize("NotInDatabase", "The study is not in the database of this computer.");
    if (IsArriving(studyUid))
        return TNyLocalize::Localize("ImagesArriving", "Images of the study are still arriving.");
    return {};
}

// Whether the copy exists and is as new as the file. Reads neither of them, since the state of a long series
// is large.
bool isCopied(const QString& file, const QString& copy) {
    // Equal times count as new enough: a file of 10:00:05 accepts a copy of 10:00:05 but not one
    // of 10:00:04.
    return QFileInfo::exists(copy) && QFileInfo(copy).lastModified() >= QFileInfo(file).lastModified();
}

}  // namespace

// Gives the shared work object its callbacks and adds the store commands. The callbacks and
// commands hold this, so they are valid only as long as the store exists.
StateStore::StateStore(const ViewerParts& parts) : m_parts(parts) {
    parts.work.MayEndProgram = [this] { return MayEndProgram(); };
    parts.work.MayChange = [this](const QStringList& studies) { return MayChange(studies); };
    parts.work.StudiesWithNewFindings = [this] { return StudiesWithNewFindings(); };
    // Asks for all groups instead of the default, so a series also counts when just its window or
    // field of view is in the queue.
    parts.work.AreBeingStored = [this](const QString& series) {
        return !pendingOf(series, PRGroup::All).isEmpty();
    };
    const QString menu = "popupStore";
    parts.commands.AddMenu(menu, "Store presentation in database", {}, true);
    // The groups of an entry become the filter in collect(). The loop below recognises the main
    // command by PRGroup::All and gives only that one the icon, the key M and the short caption.
    const Entry entries[] = {{{"StoreMeasurementsOnly1"}, "Store Measurements Only", PRGroup::Measurements},
                             {{"StoreFieldOfViewOnly1"}, "Store Field Of View Only", PRGroup::Area},
                             {{"StoreWindowOnly1"}, "Store Window Only", PRGroup::Window},
                             {{"StoreFlipandRotationOnly1"}, "Store Flip and Rotation Only", PRGroup::Turn},
                             {{"Storemeasurements1", "btnStore"}, "Store All Changes", PRGroup::All}};
    // One study that can be stored is enough to enable the commands. Changed series of the other
    // studies then end up among the failures of the order.
    const auto possible = [this] {
        for (int study = 0; study < m_parts.studies.Count(); ++study)
            if (m_parts.studies.Source(study)->CanStore()) return true;
        return false;
    };
    // The run callback takes its own copy of the groups, since this table is gone when the
    // constructor returns.
    for (const Entry& entry : entries) {
        const bool isWhole = entry.groups == PRGroup::All;
        parts.commands.Add({.names = entry.names,
                            .caption = entry.caption,
                            .icon = isWhole ? "save" : "",
                            .menu = menu,
                            .key = isWhole ? QKeySequence(Qt::Key_M) : QKeySequence(),
                            .run = [this, groups = entry.groups] { Store(groups); },
                            .enabled = possible,
                            .shortCaption = isWhole ? "Store" : ""});
    }
}

// Defined here because Order holds StateFile objects, a type that the header only declares.
StateStore::~StateStore() = default;

// Puts all open studies into one order, so the reader gets one result. An order that stays empty
// is queued as well, since tell() then says that nothing has changed.
void StateStore::Store(PRGroups groups) {
    auto order = std::make_shared<Order>();
    for (int study = 0; study < m_parts.studies.Count(); ++study)
        collect(m_parts.studies.Study(study), *m_parts.studies.Source(study), groups, *order);
    put(order);
}

void StateStore::put(const std::shared_ptr<Order>& order) {
    m_orders += order;
    // Starts writing only if the queue was empty. With one order in progress the size is now 2,
    // and the callback in next() will go on to the new one.
    if (m_orders.size() == 1) next();
}

bool StateStore::MayEndProgram() {
    // Waiting comes first: findings that are just being written would otherwise be counted as new
    // and asked about.
    if (!waitForFiles() || !mayLose(withNewFindings())) return false;
    // Remaining findings are discarded when their series is in no study here.
    QStringList gone;
    // Only an empty study UID marks a series as belonging to no study. A result without a value is
    // not equal to it, so those findings are kept. The series are gathered before discarding,
    // which could alter the findings that this loop runs over.
    for (const auto& [series, findings] : m_parts.work.Now().asKeyValueRange())
        if (findings.IsChanged() && Archive::Instance().StudyOf(series) == QString()) gone << series;
    m_parts.work.Discard(gone);
    return true;
}

// Asks only about the given studies, but waits for the orders of all studies. A failure in another
// study during that wait therefore also gives false.
bool StateStore::MayChange(const QStringList& studyUids) {
    if (!waitForFiles()) return false;
    StudiesWithSeries studies = withNewFindings();
    studies.removeIf([&](const auto& study) { return !studyUids.contains(study.key()); });
    return mayLose(studies);
}

// Yes stores the findings and returns whether that worked, No discards them and returns true, and
// Cancel returns false and leaves them alone. Nothing is asked when there is no study to name.
bool StateStore::mayLose(const StudiesWithSeries& studies) {
    QStringList names;
    for (const QString& study : studies.keys())
        if (const auto row = Archive::Instance().Row(study)) names << GetStudyTabCaption(*row);
    if (names.isEmpty()) return true;
    const auto answer = ShowMessage(
        &m_parts.window, {.text = TNyLocalize::Localize("FindingsNotStored",
                                                        "Findings of these studies have not been stored."),
                          .details = names.join('\n'),
                          .type = QMessageBox::Warning,
                          .buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
                          .defaultButton = QMessageBox::Yes,
                          .captions = {TNyLocalize::Localize("FindingsStore", "Store"),
                                       TNyLocalize::Localize("FindingsDiscard", "Discard"),
                                       TNyLocalize::Localize("FindingsCancel", "Cancel")}});
    if (answer == QMessageBox::No)
        for (const QStringList& series : studies) m_parts.work.Discard(series);
    if (answer != QMessageBox::Yes) return answer == QMessageBox::No;
    // Uses the ordinary queue, but takes measurements only; other unstored settings, such as the
    // window, are not part of this question.
    put(findingsOf(studies.keys()));
    return waitForFiles();
}

// The series with findings that are not stored, by study. Closed studies and findings from an earlier run of
// the program count, too. The archive is asked for the study, since a correction may have moved the series to
// another one.
StateStore::StudiesWithSeries StateStore::withNewFindings() {
    StudiesWithSeries studies;
    for (const auto& [series, findings] : m_parts.work.Now().asKeyValueRange())
        if (findings.IsChanged())
            if (const auto study = Archive::Instance().StudyOf(series); study && !study->isEmpty())
                studies[*study] << series;
    // Brings the archive up to date for these studies before mayLose() and findingsOf() ask it for
    // their rows.
    Archive::Instance().Refresh(studies.keys());
    return studies;
}

// Takes the series from the database and not from the open studies, so findings of closed studies
// can be stored, too.
std::shared_ptr<StateStore::Order> StateStore::findingsOf(const QStringList& studyUids) {
    auto order = std::make_shared<Order>();
    for (const QString& study : studyUids)
        if (const auto row = Archive::Instance().Row(study))
            collect(*row, *FromDatabase(*row), PRGroup::Measurements, *order);
    return order;
}

// Waits until all orders are carried out. False when something could not be stored.
bool StateStore::waitForFiles() {
    // Cleared here, so failures from before this wait do not count again.
    m_hasFailed = false;
    QEventLoop wait;
    connect(this, &StateStore::Written, &wait, &QEventLoop::quit);
    // With an empty queue Written would not come and the loop would not end. User input is held
    // back so the reader changes nothing meanwhile, while other events still bring in the results
    // of the writers.
    if (!m_orders.isEmpty()) wait.exec(QEventLoop::ExcludeUserInputEvents);
    return !m_hasFailed;
}

// Looks through the whole queue, including the order being written. The pointers lead into the
// orders and must not be kept once an order can leave the queue.
QList<StateFile*> StateStore::pendingOf(const QString& seriesUid, PRGroups groups) const {
    QList<StateFile*> pending;
    for (const std::shared_ptr<Order>& order : m_orders)
        for (StateFile& file : order->files)
            if (file.seriesUid == seriesUid && file.groups & groups) pending << &file;
    return pending;
}

// Adds the changes in the series of the study to the order.
void StateStore::collect(const TStudyInfo& record, SeriesSource& source, PRGroups groups, Order& order) {
    const QString obstacle = obstacleOf(record.StudyInstanceUID, source);
    const QHash<QString, Findings>& findings = m_parts.work.Now();
    for (const SeriesDescription& series : source.Series()) {
        const TdcmPRObj* working = m_parts.data.presentations.GetPRObj(series.uid);
        const Findings found = findings.value(series.uid);
        PRGroups changed = working ? working->Changed : PRGroups();
        // Findings that are being written count as changed, since the reader may have undone them.
        changed.setFlag(PRGroup::Measurements, found.IsChanged() || !pendingOf(series.uid).isEmpty());
        // If window and measurements have changed, "Store Window Only" gets past this line, while
        // "Store Flip and Rotation Only" skips the series.
        if (!(changed & groups)) continue;
        const QString what = nameOf(record, series);
        // Comes after the test for changes, so unchanged series of a study that cannot be stored
        // cause no message.
        if (!obstacle.isEmpty()) {
            order.failures += what + ": " + obstacle;
            continue;
        }
        // Findings are stored without the reader's other changes.
        auto state = groups == PRGroup::Measurements ? TprivatePRContainer().CopyOf(series.uid)
                                                     : m_parts.data.presentations.CopyOf(series.uid);
        // From here on the state has to be reached through the file, since the local variable has
        // been moved from.
        StateFile file{std::move(state), found, groups, record, series.uid, what};
        const SeriesPlace place{record.StudyInstanceUID, series.uid};
        const auto images = source.Files(series.uid, -1, m_parts.studies.SortType(place));
        // The copy may already refer to images of this series. The references are removed and
        // built anew from the current list, so none is entered twice.
        file.state->DeleteRefSerSeqItem(series.uid);
        for (const SeriesEntry& image : images->entries)  // also images that no view has shown
            file.state->AddImageReference({image.sopClassUid, image.sopInstanceUid, image.frame, image.key},
                                          series.uid);
        order.files.push_back(std::move(file));
    }
}

void StateStore::next() {
    const std::shared_ptr<Order> order = m_orders.first();
    // Points to the files but shares ownership of the whole order, so the lock also lives as long
    // as a writer holds the files.
    const std::shared_ptr<std::vector<StateFile>> files(order, &order->files);
    StoreNewObjects(this, StateWriters(files, options(), order->lock),
                    [this, order](const QList<StoredObject>& stored) {
                        // Settled while the order is still in the queue, so the series count as
                        // being stored until their findings are up to date.
                        settle(*order, stored);
                        m_orders.removeFirst();
                        m_hasFailed |= !order->failures.isEmpty();
                        // The next order starts before the result is told, so an open message does
                        // not hold up the writing.
                        if (!m_orders.isEmpty()) next();
                        tell(*order);
                        // Tested again after tell(), since orders can be added or finished while a
                        // message is open.
                        if (m_orders.isEmpty()) emit Written();
                    });
}

// A state counts as stored when its copy is in the study's folder, where the next opening looks for it.
void StateStore::settle(Order& order, const QList<StoredObject>& stored) {
    // Writing has ended when the results arrive, so the lock is not held during the bookkeeping
    // below.
    order.lock.unlock();
    for (qsizetype i = 0; i < stored.size(); ++i) {
        // Results are matched to files by position, so the writers have to deliver them in the
        // order of the files.
        const StateFile& file = order.files[size_t(i)];
        const QString path = Archive::Instance().Box().studyFolder(file.study.StudyInstanceUID) + file.Name();
        // A reported success is not enough: the copy in the folder must be there and current. If
        // it is not and the writer named no problem, the general text below is used.
        const bool isStored = stored[i] && isCopied(stored[i].path, path);
        if (!isStored) {
            order.failures +=
                file.what + ": " +
                (stored[i].problem.isEmpty()
                     ? TNyLocalize::Localize("StateNotWritten", "The file could not be written.")
                     : stored[i].problem);
            continue;
        }
        m_parts.created.Add(path, file.study);
        if (file.groups & PRGroup::Measurements) {
            // Copied before the loop below, because the file being settled is still in the queue
            // and pendingOf() returns it as well.
            const QList<MeasurementEntry> given = file.findings.own, written = file.state->Measurements();
            m_parts.work.FollowStoring(file.seriesUid, given, written);
            // Waiting files took their findings before this one was written. They get the same
            // stored list, so their own results are later compared with the right state.
            for (StateFile* next : pendingOf(file.seriesUid)) {
                next->findings.stored = given;
                next->findings.Follow(written);
            }
        }
        TdcmPRObj* working = m_parts.data.presentations.GetPRObj(file.seriesUid);
        if (!working) continue;
        working->FLoadedFromFile = true;
        // If Changes differs from that of the written state, the flags stay and the next store
        // takes the series again. Otherwise only the groups of this file are cleared: storing the
        // window leaves a changed rotation marked.
        if (working->Changes == file.state->Changes) working->Changed &= ~file.groups;
    }
    m_parts.work.Write();
    for (const StateFile& file : order.files)
        m_parts.studies.Refresh(m_parts.studies.IndexOf(file.study.StudyInstanceUID));
}

// Tells the result. A success is only a short notice on the view, which disappears by itself.
void StateStore::tell(const Order& order) {
    // A single failure replaces the notice, even if other series of the order were stored; the
    // message then lists just the failures.
    if (order.failures.isEmpty()) {
        const QString text = order.files.empty()
                                 ? TNyLocalize::Localize("NothingToStore", "Nothing has changed")
                                 : TNyLocalize::Localize("Stored", "Stored");
        TellQuietly(&m_parts.views, m_parts.active.View(), text);
        return;
    }
    ShowMessage(&m_parts.window,
                {.text = TNyLocalize::Localize("NotStored", "These changes were not stored."),
                 .details = order.failures.join('\n'),
                 .type = QMessageBox::Warning});
}
