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
#include "viewer/StudyDisplay.h"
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

StateFileOptions options() {
    const TNyInfo& info = *TConfig::GetInstance()->GetInfo();
    return {info.GetApplicationVersion(), *info.GetLocalSettings(), Archive::Instance().Box()};
}

QString nameOf(const TStudyInfo& study, const SeriesDescription& series) {
    return GetStudyTabCaption(study) + ", " + (series.number + " " + series.description).trimmed();
}

// Why nothing of the study can be stored now; usually nothing.
QString obstacleOf(const QString& studyUid, const SeriesSource& source) {
    if (!source.CanStore())
        return TNyLocalize::Localize("NotInDatabase", "The study is not in the database of this computer.");
    if (IsArriving(studyUid))
        return TNyLocalize::Localize("ImagesArriving", "Images of the study are still arriving.");
    return {};
}

// Without reading it: the state of a long series is large.
bool isCopied(const QString& file, const QString& copy) {
    return QFileInfo::exists(copy) && QFileInfo(copy).lastModified() >= QFileInfo(file).lastModified();
}

}  // namespace

StateStore::StateStore(const ViewerParts& parts) : m_parts(parts) {
    parts.display.MayEndProgram = [this] { return MayEndProgram(); };
    parts.display.StoreFindings = [this] { StoreFindings(); };
    const QString menu = "popupStore";
    parts.commands.AddMenu(menu, "Store presentation in database", {}, true);
    const Entry entries[] = {{{"StoreMeasurementsOnly1"}, "Store Measurements Only", PRGroup::Measurements},
                             {{"StoreFieldOfViewOnly1"}, "Store Field Of View Only", PRGroup::Area},
                             {{"StoreWindowOnly1"}, "Store Window Only", PRGroup::Window},
                             {{"StoreFlipandRotationOnly1"}, "Store Flip and Rotation Only", PRGroup::Turn},
                             {{"Storemeasurements1", "btnStore"}, "Store All Changes", PRGroup::All}};
    const auto possible = [this] {
        for (int study = 0; study < m_parts.studies.Count(); ++study)
            if (m_parts.studies.Source(study)->CanStore()) return true;
        return false;
    };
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

StateStore::~StateStore() = default;

void StateStore::Store(PRGroups groups) {
    auto order = std::make_shared<Order>();
    for (int study = 0; study < m_parts.studies.Count(); ++study)
        collect(m_parts.studies.Study(study), *m_parts.studies.Source(study), groups, *order);
    put(order);
}

void StateStore::put(const std::shared_ptr<Order>& order) {
    m_orders += order;
    if (m_orders.size() == 1) next();
}

bool StateStore::MayEndProgram() {
    if (!waitForFiles()) return false;
    const TArrStudyInfo studies = withNewFindings();
    if (studies.isEmpty()) return true;
    QStringList names;
    for (const TStudyInfo& study : studies) names << GetStudyTabCaption(study);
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
    if (answer != QMessageBox::Yes) return answer == QMessageBox::No;
    put(findingsOf(studies));
    return waitForFiles();
}

void StateStore::StoreFindings() {
    if (!m_orders.isEmpty()) return;  // being written already
    const std::shared_ptr<Order> order = findingsOf(withNewFindings());
    if (order->files.empty()) return;
    const std::shared_ptr<std::vector<StateFile>> files(order, &order->files);
    settle(*order, StoreNewObjectsNow(StateWriters(files, options())));
}

// Also studies that were closed.
TArrStudyInfo StateStore::withNewFindings() {
    TakeMeasurements(m_parts.data, m_parts.studies);
    TArrStudyInfo studies;
    for (const QString& uid : m_parts.data.presentations.StudiesWithNewFindings())
        if (const std::optional<TStudyInfo> row = Archive::Instance().Row(uid)) studies << *row;
    return studies;
}

std::shared_ptr<StateStore::Order> StateStore::findingsOf(const TArrStudyInfo& studies) {
    auto order = std::make_shared<Order>();
    for (const TStudyInfo& study : studies) collect(study, *FromDatabase(study), PRGroup::All, *order);
    return order;
}

// False when something could not be stored.
bool StateStore::waitForFiles() {
    m_hasFailed = false;
    QEventLoop wait;
    connect(this, &StateStore::Written, &wait, &QEventLoop::quit);
    if (!m_orders.isEmpty()) wait.exec(QEventLoop::ExcludeUserInputEvents);
    return !m_hasFailed;
}

// Copies of the study's states that hold changes.
void StateStore::collect(const TStudyInfo& record, SeriesSource& source, PRGroups groups, Order& order) {
    const bool isOpen = m_parts.studies.IndexOf(record.StudyInstanceUID) >= 0;
    const QString obstacle = obstacleOf(record.StudyInstanceUID, source);
    for (const SeriesDescription& series : source.Series()) {
        TdcmPRObj* working = m_parts.data.presentations.GetPRObj(series.uid);
        if (!working) continue;
        ReferToAll(*working, series.uid, *source.Files(series.uid, -1, m_parts.studies.SortType(series.uid)));
        if (isOpen) working->AddMeasurements(m_parts.data.measurements);
        if (!working->Active) continue;
        const QString what = nameOf(record, series);
        if (!obstacle.isEmpty()) {
            order.failures += what + ": " + obstacle;
            continue;
        }
        StateFile file{std::make_unique<TdcmPRObj>(), record, series.uid, what};
        file.state->TakeFrom(*working, groups);
        if (groups & PRGroup::Measurements) working->HasNewFindings = false;
        if (groups == PRGroup::All) {
            file.state->Clear(working->FromProtocol);
            file.state->Number = working->Number;
            working->Active = false;
            working->IsBeingStored = true;
        }
        order.files.push_back(std::move(file));
    }
}

void StateStore::next() {
    const std::shared_ptr<Order> order = m_orders.first();
    const std::shared_ptr<std::vector<StateFile>> files(order, &order->files);
    StoreNewObjects(this, StateWriters(files, options()), [this, order](const QList<StoredObject>& stored) {
        settle(*order, stored);
        m_orders.removeFirst();
        m_hasFailed |= !order->failures.isEmpty();
        if (!m_orders.isEmpty()) next();
        tell(*order);
        if (m_orders.isEmpty()) emit Written();
    });
}

// A state is there when its copy in the study's folder is, where it is looked for when the study opens again.
void StateStore::settle(Order& order, const QList<StoredObject>& stored) {
    for (const StateFile& file : order.files)
        // Its states are those that the reader sees.
        if (m_parts.studies.IndexOf(file.study.StudyInstanceUID) >= 0)
            m_parts.data.presentations.SetStudyLoaded(file.study.StudyInstanceUID);
    for (qsizetype i = 0; i < stored.size(); ++i) {
        const StateFile& file = order.files[size_t(i)];
        const QString path = Archive::Instance().Box().studyFolder(file.study.StudyInstanceUID) + file.Name();
        const bool isStored = stored[i] && isCopied(stored[i].path, path);
        if (isStored)
            m_parts.created.Add(path, file.study);
        else
            order.failures +=
                file.what + ": " +
                (stored[i].problem.isEmpty()
                     ? TNyLocalize::Localize("StateNotWritten", "The file could not be written.")
                     : stored[i].problem);
        TdcmPRObj* working = m_parts.data.presentations.GetPRObj(file.seriesUid);
        if (!working) continue;
        working->HasNewFindings |= !isStored;
        working->FLoadedFromFile |= isStored;
        if (file.state->Carries() != PRGroup::All) continue;
        working->IsBeingStored = false;
        working->Active |= !isStored;
        if (isStored) working->Number = file.state->Number;
    }
}

// Success is a word below the pictures, which goes by itself.
void StateStore::tell(const Order& order) {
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
