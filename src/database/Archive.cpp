/*
 * Answers questions about the local studies and changes them through one database adapter, which
 * Open creates and Finalize drops. Searches yield study UIDs, which Rows and Listed turn into
 * display rows kept with the cached studies. Most changes run through Changes, which turns a
 * missing database or an exception into false. StudyUses counts who works with a study, here and
 * in other programs, and deletions claim the study first. PartialStudies knows which studies lack
 * images; workers fill and check it, and their results go out as notices.
 */
#include "database/Archive.h"

#include <QDir>
#include <QMultiMap>
#include <limits>
#include <mutex>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "database/ColumnValues.h"
#include "database/PartialStudies.h"
#include "database/ReceivedStudies.h"
#include "database/SQLiteAdapter.h"
#include "database/SQLiteConnection.h"
#include "dicom/PersonNames.h"
#include "dicom/Uids.h"
#include "platform/Folders.h"
#include "platform/SharedNames.h"
#include "platform/StorageFolders.h"

// Knows which studies are in use. An Entry is one use; it may end in any thread, and even after the archive.
class StudyUses {
public:
    static QString FileOfUses() { return Folders::run() + "StudiesInUse"; }

    // Its shared pointer keeps StudyUses alive until the last use has ended. An Entry must not be
    // copied, as the destructor of each copy would call Remove.
    struct Entry {
        std::shared_ptr<StudyUses> uses;
        QString study;
        int number;
        ~Entry() { uses->Remove(study, number); }
    };

    // While a Claim lives, no other program begins to use the study.
    struct Claim {
        std::shared_ptr<StudyUses> uses;
        QString study;
        ~Claim() { uses->EndClaim(study); }
    };

    // Only uses by other programs can refuse a claim; those in m_uses are not looked at here, so
    // callers who care ask Of as well.
    bool BeginClaim(const QString& study) {
        const std::lock_guard guard(m_lock);
        if (!m_programs.Claim(study)) return false;
        m_claimed.insert(study);
        return true;
    }
    void EndClaim(const QString& study) {
        const std::lock_guard guard(m_lock);
        m_claimed.remove(study);
        // Uses of this program can have begun before or during the claim. If one is left, the
        // claim turns back into a plain use; otherwise the study is given free for other programs.
        m_uses.contains(study) ? m_programs.Use(study) : m_programs.Release(study);
    }

    int Add(const QString& study, const QString& purpose) {
        const std::lock_guard guard(m_lock);
        // Other programs are told only of the first use. During a claim nothing is told, as
        // EndClaim does it later: after claim, Add and EndClaim the study is in use, and the last
        // Remove releases it.
        if (!m_uses.contains(study) && !m_claimed.contains(study)) m_programs.Use(study);
        // The number tells apart two uses of one study with the same purpose, so that each Entry
        // removes its own.
        m_uses.insert(study, {++m_last, purpose});
        return m_last;
    }
    void Remove(const QString& study, int number) {
        const std::lock_guard guard(m_lock);
        // A QMultiMap keeps equal keys side by side, so the walk ends at the first other study.
        // The loop must stop after erase, which makes the iterator invalid.
        for (auto use = m_uses.find(study); use != m_uses.end() && use.key() == study; ++use)
            if (use->number == number) {
                m_uses.erase(use);
                break;
            }
        // While a claim lives, the release is left to EndClaim; releasing here would end the claim
        // for other programs too early.
        if (!m_uses.contains(study) && !m_claimed.contains(study)) m_programs.Release(study);
    }
    QStringList Of(const QString& study) const {
        const std::lock_guard guard(m_lock);
        QStringList purposes;
        // values() returns the newest use first, so prepending restores the order in which the
        // uses began. Two windows that show a study give "shown" once.
        for (const StudyUse& use : m_uses.values(study)) purposes.prepend(use.purpose);
        purposes.removeDuplicates();
        if (m_programs.IsUsedByOthers(study)) purposes << "elsewhere";
        return purposes;
    }

private:
    struct StudyUse {
        int number = 0;
        QString purpose;
    };
    // Guards all members below, since uses end in any thread. m_programs is called under the lock
    // too, so that what other programs see keeps step with m_uses and m_claimed. The mutex is not
    // recursive: methods that hold it must not call each other.
    mutable std::mutex m_lock;
    QMultiMap<QString, StudyUse> m_uses;
    QSet<QString> m_claimed;
    SharedNames m_programs{FileOfUses()};
    int m_last = 0;
};

// m_parts starts with an object for an empty ImageBox, so that Parts() is not null before Open.
Archive::Archive()
    : m_uses(std::make_shared<StudyUses>()), m_parts(std::make_shared<PartialStudies>(ImageBox())) {}
Archive::~Archive() = default;

// Drops only the database. Entries that are still held outside keep their StudyUses and can end
// later.
void Archive::Finalize() {
    m_database.reset();
}

// Can be called again, for instance with other folders. The old database is closed first, so after
// any early return the archive has none. An empty result therefore also stands for "direct" or no
// folder at all; IsOpen tells the difference.
QString Archive::Open() {
    const TNyInfo* info = TConfig::GetInstance()->GetInfo();
    const TServerSettings* server = info->GetServerSettings();
    m_database.reset();
    if (server->DatabaseDir.isEmpty() || server->DatabaseDir == "direct") return {};
    for (const QString& folder : {server->ImageBoxDir, server->DatabaseDir}) {
        if (!QDir::isAbsolutePath(folder))  // older settings can name a folder of another system
            return QDir::cleanPath(folder) +
                   "\nThis is no folder of this computer. Choose another one in Steward.";
        if (StorageFolders::isMissing(folder)) return StorageFolders::missingText(folder);
    }
    try {
        auto database = std::make_unique<TSQLiteAdapter>();
        database->SetIBDirectory(server->ImageBoxDir);
        database->SetDBDirectory(server->DatabaseDir);
        // Handed over only after both folders were accepted: if one of them throws, m_database
        // stays null.
        m_database = std::move(database);
        ReadParts();
        SetSplitsSeries(info->GetCustomSettings()->AutoSplitSeries);
        return {};
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("Database", e, server->DatabaseDir);
        return server->DatabaseDir + "\n" + QString::fromUtf8(e.what());
    }
}

// Starts a fresh PartialStudies for the current box and fills it in a worker. The worker shares
// ownership of the object, so a second call can replace m_parts while the first load still runs.
// Until the load is done, studies can appear complete; the notices then correct their rows.
void Archive::ReadParts() {
    m_parts = std::make_shared<PartialStudies>(Box());
    RunInBackground(
        &m_context, [parts = m_parts] { return parts->Load(); },
        [this](const auto& studies) {
            for (const QString& study : studies.ValueOr()) emit Notices().changed(study);
        });
}

void Archive::LookAgainAtParts(const QStringList& studyUids) {
    QStringList partial = studyUids;
    // Only studies known as partial can become complete, so the others are dropped here, and
    // without any left no worker starts.
    partial.removeIf([this](const QString& study) { return !m_parts->Find(study); });
    if (partial.isEmpty()) return;
    RunInBackground(
        &m_context,
        [parts = m_parts, partial] {
            QStringList changed = partial;
            // LookAgain runs in the worker and keeps those studies whose state has changed; only
            // they are reported.
            changed.removeIf([&](const QString& study) { return !parts->LookAgain(study); });
            return changed;
        },
        [this](const auto& changed) {
            for (const QString& study : changed.ValueOr()) emit Notices().changed(study);
        });
}

bool Archive::IsEmpty() const {
    return !m_database || m_database->Connection().ORMCache().KVListStudy.isEmpty();
}

// ------------------------------------------------------------------------------------------------- finding

SharedStudies Archive::Find(const TStudyInfo& filter, const QString& onlyStudy) const {
    if (!m_database) return {};
    // Gathers the hits of both searches. For a vet version the word REX is also searched as
    // "*^REX", which finds "SMITH^REX"; a study that fits both would be listed twice without
    // removeDuplicates.
    QStringList found;
    TSQLiteConnection& connection = m_database->Connection();
    connection.BuildAndRunFilterQuery(filter, found, onlyStudy);
    // An animal is named "OWNER^ANIMAL", so a single typed word can also be the animal's own name.
    const QString name = filter.PatientName.trimmed();
    const bool isOnePart = !name.isEmpty() && name != "*" && !name.contains('^') && !name.contains(' ');
    if (isOnePart && TConfig::GetInstance()->GetInfo()->IsVetVersion()) {
        TStudyInfo animals = filter;
        animals.PatientName = "*^" + name;
        connection.BuildAndRunFilterQuery(animals, found, onlyStudy);
        found.removeDuplicates();
    }
    return Rows(found);
}

SharedStudies Archive::Find(const TStudyKeys& keys) const {
    return m_database ? Rows(m_database->Connection().FindStudies(keys)) : SharedStudies();
}

// A UID without a cached study is left out, so the result can be shorter than the list.
SharedStudies Archive::Rows(const QStringList& studyUids) const {
    SharedStudies rows;
    rows.reserve(studyUids.size());
    for (const QString& uid : studyUids)
        if (std::optional<SharedStudy> row = Listed(uid)) rows.append(*std::move(row));
    return rows;
}

// Builds the display row once and keeps it in the study. The kept row serves as long as its
// Partial flag fits, which is compared at each call because m_parts changes independently of the
// study.
std::optional<SharedStudy> Archive::Listed(const QString& studyUid) const {
    const std::shared_ptr<TStudy> study =
        m_database ? m_database->Connection().GetStudyBySUID(studyUid) : nullptr;
    if (!study) return {};
    const bool isPartial = m_parts->LacksImages(studyUid);
    if (study->Listed && (*study->Listed)->Partial == isPartial) return study->Listed;
    TStudyInfo row = makeStudyRow(*study);
    row.PatientName = PNToDisplayName(row.PatientName);
    row.PhysiciansName = PNToDisplayName(row.PhysiciansName);
    // The backslash separates several values in DICOM, so "A\B" is shown as "A,B".
    for (QString* text : {&row.PatientID, &row.StudyDescription, &row.AccessionNumber})
        text->replace('\\', ',');
    // Left empty because counting costs time; Row fills it in, and lists ask NumberOfFiles.
    row.NumberOfFiles.clear();
    row.Local = true;
    row.Partial = isPartial;
    return study->Listed = std::move(row);
}

std::optional<TStudyInfo> Archive::Row(const QString& studyUid) const {
    const std::optional<SharedStudy> listed = Listed(studyUid);
    if (!listed) return {};
    // A copy, since the listed row is shared with others and must not change.
    TStudyInfo row = **listed;
    // Takes the number only if it has been counted already; otherwise the text stays empty.
    if (const auto& files = m_database->Connection().GetStudyBySUID(studyUid)->NumberOfFiles)
        row.NumberOfFiles = QString::number(*files);
    return row;
}

std::optional<QString> Archive::StudyOf(const QString& seriesUid) const {
    try {
        if (m_database) return m_database->Connection().StudyOf(seriesUid);
    } catch (const std::exception&) {  // has been logged
    }
    return {};
}

QList<TSeriesInfo> Archive::SeriesOf(const QString& studyUid) const {
    QList<TSeriesInfo> rows;
    if (!m_database) return rows;
    QStringList uids;
    m_database->getAllSerInstUIDs(studyUid, uids, false, false);
    for (const QString& uid : std::as_const(uids)) {
        const auto series = m_database->Connection().GetSeriesBySeriesIUID(uid);
        // A series can be missing from the cache although its UID was listed; it is skipped.
        if (!series) continue;
        TSeriesInfo row;
        row.SerInstUID = uid;
        row.StudyInstanceUID = studyUid;
        row.SerDesc = series->series_description;
        row.SeriesNumber = series->series_number;
        row.SerModality = series->modality;
        row.SerDate = DateValueToText(series->series_date);
        row.SerTime = TimeValueToText(series->series_time);
        row.BodyPart = series->body_part;
        row.InstitutionName = series->institution_name;
        row.NumberOfFiles = QString::number(series->NumberOfFiles);
        rows.append(row);
    }
    return rows;
}

QList<TImageInfo> Archive::ImagesOf(const QString& studyUid, const QString& seriesUid) const {
    QList<TImageInfo> rows;
    if (!m_database) return rows;
    TSQLiteConnection& connection = m_database->Connection();
    // The images must be in the cache before they are sorted. Loading works by study, so one
    // missing series brings in those of the whole study.
    if (!connection.GetSeriesBySeriesIUID(seriesUid)) connection.LoadSeriesFromDB(studyUid);
    QStringList uids;
    connection.SortImagesBySortType(seriesUid, stInstanceNo, uids, 0, true);
    for (const QString& uid : std::as_const(uids)) {
        const auto image = connection.GetImageBySopIUID(uid);
        if (!image) continue;
        TImageInfo row;
        row.SopInstUID = uid;
        row.SopClassUID = image->sop_cuid;
        row.SerInstUID = seriesUid;
        row.StudyInstUID = studyUid;
        row.ImageType = image->image_type;
        row.ImageNumber = image->instance_number;
        row.ImageDate = DateValueToText(image->instance_creation_date);
        row.ImageTime = TimeValueToText(image->instance_creation_time);
        row.SliceLocation = image->slice_location;
        row.NumberOfFrames = QString::number(image->FrameCount());
        // The path is built from the three UIDs; whether the file exists is not checked here.
        row.ImgFilename = connection.Box().imageFile(studyUid, seriesUid, uid);
        rows.append(row);
    }
    return rows;
}

int Archive::NextSeriesNumber(const QString& studyUid) const {
    const int highest = m_database ? m_database->GetHighestSeriesNumber(studyUid) : 0;
    // The bounds are set before adding 1: a highest number of 7 gives 8, -3 gives 1, and the
    // largest int does not overflow.
    return qBound(0, highest, std::numeric_limits<int>::max() - 1) + 1;
}

int Archive::NumberOfStates(const QString& studyUid) const {
    return m_database ? m_database->Connection().NumberOfStates(studyUid) : 0;
}

int Archive::NumberOfFiles(const QString& studyUid) const {
    return m_database ? m_database->Connection().NumberOfFiles(studyUid) : 0;
}

void Archive::CountFilesOfAllStudies() const {
    if (m_database) m_database->Connection().CountFilesOfAllStudies();
}

// Looks only into the cache, so it is quick enough for rows from elsewhere. A study that is not
// there loses all flags, except that a row with Damaged set stays partial.
void Archive::ApplyFlags(TStudyInfo& row) const {
    const auto study =
        m_database ? m_database->Connection().ORMCache().KVListStudy.value(row.StudyInstanceUID) : nullptr;
    row.Local = study != nullptr;
    row.Partial = !row.Damaged.isEmpty() || (study && m_parts->LacksImages(row.StudyInstanceUID));
    row.Locked = study && study->Row->locked;
    row.Read = study && study->Row->read;
    // Compares whole entries: "CT\PR" has presentation states, while a longer code that merely
    // contains PR would not count.
    row.PresState = study && study->Modalities.split('\\').contains("PR");
}

void Archive::Refresh(const QStringList& studyUids) const {
    if (!m_database) return;
    TSQLiteConnection& connection = m_database->Connection();
    for (const QString& study : studyUids) {
        connection.LoadStudyFromDB(study);
        const std::shared_ptr<TStudy> cached = connection.GetStudyBySUID(study);
        // Series are read again only if the cache holds some for this study; otherwise they can
        // wait until somebody asks for them.
        if (cached && !cached->Series.isEmpty()) connection.LoadSeriesFromDB(study);
        connection.RefreshStudy(study);
    }
}

// ------------------------------------------------------------------------------------------------- changes

bool Archive::Changes(const char* what, const QString& study,
                      const std::function<bool(TSQLiteAdapter&)>& change) {
    if (!m_database) return false;
    try {
        return change(*m_database);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException(what, e, study);
        return false;
    }
}

QStringList Archive::Enter(const QList<PlacedFile>& files) {
    if (m_database) {
        // Cut-off files are noted before the rows are entered, so that a row built from then on
        // can already show the study as partial.
        for (const PlacedFile& file : files)
            if (file.isCutOff) m_parts->AddCutOff(file.study.StudyInstanceUID, file.path);
        return EnterRows(files);
    }
    // Without a database nothing is stored, so all sources go back to the caller.
    QStringList sources;
    for (const PlacedFile& file : files) sources << file.source;
    return sources;
}

bool Archive::Replace(const QStringList& sopUids, const QList<PlacedFile>& files) {
    return m_database && ReplaceRows(sopUids, files);
}

bool Archive::Delete(const QString& studyUid, const QString& seriesUid, const QString& sopUid) {
    // Held until the method returns, so no other program begins to use the study during the
    // deletion. Uses within this program do not stop it; DeletionWaitsFor names them.
    const std::shared_ptr<void> claim = Claim(studyUid);
    if (!claim) {
        TLogger::getInstance()->LogError("Another program uses study " + studyUid, "Delete");
        return false;
    }
    return Changes("Delete", studyUid, [&](TSQLiteAdapter& database) {
        if (seriesUid.isEmpty()) {
            // An image without its series is refused. Without this test, a forgotten series UID
            // would delete the whole study.
            if (!sopUid.isEmpty() || !database.DeleteStudy(studyUid)) return false;
            m_parts->Forget(studyUid);
            return true;
        }
        const bool isDeleted = sopUid.isEmpty() ? database.DeleteSeries(studyUid, seriesUid)
                                                : database.DeleteImage(studyUid, seriesUid, sopUid);
        // Row is asked after the deletion, so a study that went with its last series is left
        // alone. For one that remains, the gap is deliberate and must not be filled from the
        // archive again; objects with an own UID are excepted.
        if (isDeleted && Row(studyUid) && !IsOwnUID(sopUid.isEmpty() ? seriesUid : sopUid))
            m_parts->DoNotFetchAgain(studyUid, database.Connection().ArchiveOf(studyUid));
        return isDeleted;
    });
}

bool Archive::SetRead(const QString& studyUid, bool read) {
    return Changes("SetRead", studyUid, [&](TSQLiteAdapter& database) {
        database.UpdateReadFlag(studyUid, read);
        // The update reports no result, so success is read from the row afterwards. An unknown
        // study has no row and gives false.
        const std::optional<TStudyInfo> row = Row(studyUid);
        return row && row->Read == read;
    });
}

bool Archive::SetLocked(const QString& studyUid, bool locked) {
    return Changes("SetLocked", studyUid, [&](TSQLiteAdapter& database) {
        database.UpdateLockFlag(studyUid, locked);
        const std::optional<TStudyInfo> row = Row(studyUid);
        return row && row->Locked == locked;
    });
}

QString Archive::PutAside(const QString& studyUid) {
    QString folder;
    // If PutAside throws or there is no database, the folder is never assigned and stays empty.
    Changes("PutAside", studyUid, [&](TSQLiteAdapter& database) {
        folder = database.Connection().PutAside(studyUid);
        return true;
    });
    return folder;
}

Archive::StudyCount Archive::CountOldStudies(int days) {
    StudyCount count;
    Changes("CountOldStudies", {}, [&](TSQLiteAdapter& database) {
        TSQLiteConnection& connection = database.Connection();
        count.due = connection.GetStudiesForOverflowManagement(days).size();
        // Adds 1 for each study that is not locked: of ten studies with three locked, `all`
        // becomes 7.
        for (const auto& study : connection.ORMCache().KVListStudy) count.all += !study->Row->locked;
        return true;
    });
    return count;
}

QStringList Archive::ManageStudyOverflow(int days, const std::function<void(int)>& begun,
                                         const std::function<void()>& deletedOne) {
    TArrStudyInfo due;
    Changes("ManageStudyOverflow", {}, [&](TSQLiteAdapter& database) {
        // Lives outside the callback, so that the claim on a study outlasts the callback's return
        // and covers its deletion. It ends when the next study is asked about, or with the whole
        // run.
        std::shared_ptr<void> claim;
        database.ManageStudyOverflow(unsigned(days), begun, deletedOne, [&](const QString& study) {
            claim.reset();
            // Uses are asked first, as a claim alone would overlook those of this program.
            // Returning false spares the study.
            if (!UsesOf(study).isEmpty() || !(claim = Claim(study))) return false;
            // Name and date are copied now, because the row is gone after the deletion.
            if (const std::optional<TStudyInfo> row = Row(study)) due << *row;
            m_parts->Forget(study);
            return true;
        });
        return true;
    });
    QStringList gone;
    // A study can be due and still fail to be deleted, so only those without a row are reported.
    // This also holds when an exception ended the run halfway.
    for (const TStudyInfo& study : std::as_const(due))
        if (!Row(study.StudyInstanceUID)) gone << study.PatientName + " (" + study.StudyDate + ')';
    return gone;
}

// The flag sits in the connection's single instance, so it can be set without an open database.
void Archive::SetSplitsSeries(bool splits) {
    TSQLiteConnection::GetInstance()->AutoSplitMultiSequenceEnabled = splits;
}

// ---------------------------------------------------------------------------------------------------- uses

std::shared_ptr<void> Archive::Use(const QString& studyUid, const QString& purpose) {
    // Add registers the use, and the destructor of Entry ends it. A shared_ptr<void> remembers how
    // to destroy the Entry, so callers need not know StudyUses.
    return std::shared_ptr<StudyUses::Entry>(
        new StudyUses::Entry{m_uses, studyUid, m_uses->Add(studyUid, purpose)});
}

std::shared_ptr<void> Archive::Claim(const QString& studyUid) {
    if (!m_uses->BeginClaim(studyUid)) return nullptr;
    return std::shared_ptr<StudyUses::Claim>(new StudyUses::Claim{m_uses, studyUid});
}

QStringList Archive::UsesOf(const QString& studyUid) const {
    return m_uses->Of(studyUid);
}

QStringList Archive::DeletionWaitsFor(const QString& studyUid) const {
    QStringList uses = UsesOf(studyUid);
    constexpr std::chrono::seconds pause(5);  // while a study arrives, its images follow each other faster
    // An image that came three seconds ago still counts as arriving; after five quiet seconds
    // "received" disappears.
    if (m_database && ReceivedStudies::IsArriving(Box(), studyUid, pause)) uses << "received";
    return uses;
}

// Taken from the connection's instance instead of m_database, so listeners can connect before Open
// and stay connected when it is called again.
StudyNotices& Archive::Notices() const {
    return *TSQLiteConnection::GetInstance()->Notices();
}

const ImageBox& Archive::Box() const {
    return TSQLiteConnection::GetInstance()->Box();
}
