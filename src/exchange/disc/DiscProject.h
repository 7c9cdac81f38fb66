#pragma once

#include <QFuture>
#include <QStringList>
#include <atomic>
#include <functional>
#include <memory>

#include "database/StudyInfo.h"
#include "exchange/disc/ProjectFolder.h"

class QThreadPool;
class TdcmDirObj;
class TdcmHdrObj;
class TprivatePRContainer;
class THtmlPageClass;

/// The order for a disc project: what it holds, and where it is made. The UI thread writes the order; any
/// thread can carry it out.
struct DiscOrder {
    TArrStudyInfo studies;    ///< each with its chosen series and their objects
    QString root;             ///< the project's folder, with "/" at its end
    bool isExtended = false;  ///< the folder holds a project, whose studies stay
    bool withPages = false;   ///< pages and pictures for a web browser
    bool withViewer = false;
    bool withAutorun = false;
    bool toLittleEndian = false;  ///< objects uncompressed, as every program reads them
    QString institution;
    qint64 size = 0;  ///< estimated size of the project in bytes
};

/// How the making of a project ended.
struct DiscOutcome {
    enum Result { Complete = 0, Cancelled = 1, FolderFailed = 2, NotEmptied = 3, Faulty = 5 };
    Result result = Complete;
    QString reason{};            ///< the reason of FolderFailed
    bool hasDirectory = true;    ///< a DICOMDIR could be written
    QStringList notListed{};     ///< objects on the disc that are not in its DICOMDIR
    QStringList notCopied{};     ///< objects that are not on the disc, also because their files are damaged
    QStringList alreadyThere{};  ///< studies left out, since the extended project has them
    bool isUnchanged = false;    ///< nothing was left to be put into the project
    QStringList content{};       ///< what the disc holds, by study, as text for the user
};

/// Builds the folder that becomes a disc:
///
///     DICOMDIR, INDEX.HTM, README.TXT, the disc viewer
///     DICOM/S00001/SER00001/I00001          the objects; DICOM/S00001/PRE/PRE0: its presentation states
///     REPORTS/S00001/SER00001/I00001.HTM    structured reports as pages
///     IHE_PDI/...                           pages and pictures, by the same numbers
///
/// The project's place stays empty, and a project that is extended stays unchanged, until everything new is
/// complete (ProjectFolder).
class DiscProject {
public:
    /// `done` counts up to StepCount. Called by several threads.
    using Progress = std::function<void(int done)>;

    DiscProject(const DiscOrder& order, Progress progress, const std::atomic<bool>& isCancelled);
    ~DiscProject();

    static int StepCount(const DiscOrder& order);

    /// For a worker. Throws nothing.
    DiscOutcome Create();

private:
    struct Picture;
    class Cancelled {};

    void PrepareFolders();
    void NeedRoom(qint64 size) const;  ///< throws Error when fewer bytes are free for the project
    void AddStudy(const TStudyInfo& study, const QString& folder, bool isNewPatient);
    bool IsThere(const TStudyInfo& study);
    void AddPresentationStates(const TStudyInfo& study, const QString& folder);
    void AddSeries(const TSeriesInfo& series, const QString& study, const QString& folder);
    bool IsWhole(const QString& file);
    void AddObject(const QString& source, const QString& path, const QString& modality);
    void AddReport(const QString& source, const QString& study, const QString& path);
    void AddDocument(const QString& source, const QString& page);
    QFuture<void> Draw(QList<Picture>& pictures, const QString& folder, QThreadPool* threads);
    void AddPages(const QList<Picture>& pictures, const QString& folder, const QString& modality);
    void List(TdcmHdrObj& header, const QString& path, const QString& modality);
    void AddDiscFiles();
    void Verify();
    void Advance(int count);
    void Step(int count);

    const DiscOrder& m_order;
    Progress m_progress;
    const std::atomic<bool>& m_isCancelled;
    ProjectFolder m_folder;
    QString m_work;          ///< the folder in which the new files are written
    TArrStudyInfo m_former;  ///< studies of the project that is extended
    std::unique_ptr<TdcmDirObj> m_directory;
    std::unique_ptr<THtmlPageClass> m_pages;
    std::shared_ptr<const TprivatePRContainer> m_states;  ///< of the study that is being added
    QStringList m_written;  ///< paths of the written objects, below the disc's root
    DiscOutcome m_outcome;
    std::atomic<int> m_done = 0;
};
