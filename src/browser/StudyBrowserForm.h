#pragma once

#include <QPointer>
#include <functional>
#include <memory>

#include "browser/BrowserParts.h"
#include "browser/studies/StudyColumns.h"
#include "database/StudyInfo.h"
#include "ui/NyForm.h"
#include "viewer/hosts.h"

class BrowserStatusBar;
class DatabaseWatch;
class DropOverlay;
class FolderCopy;
class JobEnds;
class PatientTable;
class PreviewPanel;
class QSplitter;
class QTimer;
class StudyActions;
class StudyDeletion;
class StudyOpening;
class TFoldPanel;
class TToolBar;
class TransferMenu;
class WelcomeNote;

/// The study browser, the program's main window. It makes the parts below and connects them; what they do
/// lies in their own classes.
///
///   menu bar, tool bar
///   +-----------------+-----------------------------------------------+
///   | PControl        | SearchMask                                    |
///   +-----------------+-----------------------------------------------+
///   | fpPatientList   | vstStudyTable                                 |
///   |                 | (ProcessPanel and WelcomeNote lie over it)    |
///   +-----------------+-----------------------------------------------+
///   | fpPreviews                                                      |
///   +-----------------------------------------------------------------+
///   | StatusBar1                                                      |
///
/// UI thread.
class TStudyBrowserForm : public TNyForm, public IStudyBrowser {
    Q_OBJECT
public:
    explicit TStudyBrowserForm(QWidget* AOwner = nullptr);
    ~TStudyBrowserForm() override;

    // The program's start, in this order
    void SetViewer(TViewerForm* viewer, IRisNotifier* ris);
    /// Opens the study database in the folders of the server settings; a problem is told to the user.
    void OpenDatabase();
    /// Shows the page that the user chose last, and makes its first search.
    void StartPages();
    /// Begins to watch the server, and starts it when it does not run.
    void StartWatching();
    /// Closes the window without the questions that its close button leads to, as when the system ends the
    /// program.
    void EndWithoutQuestions();
    /// Whether something is under way that must not be interrupted.
    bool IsWorking() const;
    /// Whether the program may end now. While something IsWorking, tells the user so and returns false. While
    /// objects are being sent, asks the user.
    bool MayStopWork();
    DatabaseWatch* Watch() const { return m_watch; }
    StudyActions* Actions() const { return m_actions; }
    QWidget* ToolBar() const;
    StudyOpening* Opening() const { return m_opening; }
    const BrowserParts& Parts() const { return m_parts; }

    // Searching
    /// `keepList`: the results are added to the list. `then` runs when they are there, unless a newer search
    /// has begun.
    void PerformSearch(bool fromPatientTable, bool keepList = false, std::function<void()> then = {});
    void ActivateNetworkTab();
    void ActivateFilesystemTab();
    void RefreshDatabaseView();
    /// Reads folders and files on the page Filesystem.
    void ScanFolder(const QStringList& paths, std::function<void(bool found)> then = {},
                    bool withSubfolders = false);
    /// Reads files that have come by mail. `then` is always called.
    void ScanReceivedFiles(const QString& folder, std::function<void(bool found)> then);
    void ShowStatus(const QString& text);
    /// Empties the list and shows the reason until the next search. When the list is empty already, its last
    /// search still counts: new studies that fit it are listed.
    void ShowNothing(const QString& reason);

    // For calls of other programs
    void ShowDatabasePage();
    void SearchExactly(const TStudyKeys& keys);  ///< lists the studies with these keys on the page Database
    void FoldPatientList();
    /// The window that was used last.
    QWidget* TopmostWindow() const;

    // Commands
    void ViewerButtonClick();  ///< opens the ticked studies; with Ctrl they join those in the viewer
    void miAppendSelectionInViewerClick();
    void TakeOver();
    void DeleteSelection(TNyCustomForm* form);
    /// Call after work on these studies. Others that the user has ticked meanwhile stay ticked.
    void UntickAndUpdateFlags(const TArrStudyInfo& studies);
    void LockTicked(bool lock);
    void SetStatusRead1Click(bool read);
    void CopyToFolder();
    void miBrowseToDirectoryClick();
    void ShowDicomSettings();
    void OpenFolder();
    void ScanChosenFolder();
    void RefreshTree();
    int TickedCount() const;
    bool ViewerIsShowing() const;
    bool FocusedRowHasFile() const;
    /// The focused image, or the first one of the focused study or series. Empty when there is no file.
    TImageInfo ImageToPreview() const;
    /// The program does not close while `isWorking` returns true.
    void RefuseClosingWhile(std::function<bool()> isWorking) { m_workers << std::move(isWorking); }
    /// Gives the welcome note its button, which calls `configure`.
    void AllowConfiguration(std::function<void()> configure);
    /// Call after the server's settings were read again. Other folders mean another study database.
    void ServerConfigurationChanged(bool foldersChanged);
    bool CanDelete() const;
    bool ScanRuns() const;
    QString ManualFile() const override;

    // For the viewer
    bool DatabaseIsActive() const override;
    void UpdateLocalFlagOnStudyList() override;
    void UncheckAllStudiesAndUpdateFlags() override;
    void ClearFocusedStudy() override;
    bool OpenNeighbour(int step) override;
    void CompareNames(const QStringList& studyUids, const std::function<void()>& then) override;
    void ShowTransferPopup(TransferKind kind) override;
    void ShowJobs() override;
    void ShowManual() override;
    void ShowAboutForm() override;
    void BringToFront() override;
    QString GetFormCaption() const;

    void UpdateLanguage() override;

signals:
    /// The window has closed: the program ends.
    void Closed();
    /// The storage server takes an image from this node.
    void ImageReceived(const QString& callingTitle);
    void ImagesStored(int number);  ///< the storage server has stored so many since the last signal

protected:
    void InitializeVariables() override;
    void InitializeControls() override;
    void UpdateCompProperties() override;
    void closeEvent(QCloseEvent* event) override;
    void reject() override { close(); }
    void changeEvent(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    void TellLeftOut(const QStringList& paths);

private:
    void MakeWidgets();
    void MakeWorkers();
    void LayOut();
    void Connect();
    void WatchColumns();
    void ConnectTables();
    void RefreshPreviews();
    void PControlChange(BrowserPage page);
    void suchenClick();
    void ForgetEvents();
    bool BeginScan(const QString& folder);
    bool ShowFound(const TArrStudyInfo& studies, bool cancelled);
    bool ConfirmUnfilteredNetworkQuery();
    void SearchForPatient(const TStudyInfo& patient);
    void SearchStarted(const QStringList& archives);
    void ShowSearch();
    void SearchFinished(const QStringList& archives, const QStringList& problems);
    void SearchEnded();
    void ListReplaced(bool fromPatientTable);
    void FillSeries(const TStudyInfo& study);
    void FillImages(const TStudyInfo& study, const QString& seriesUid);
    void StudiesChanged(const QStringList& studyUids);
    void StudyChanged(const QString& studyUid);
    void ImagesReceived(const QString& studyUid);
    void TellImagesHere(const QString& studyUid);
    void StudyRowClicked(const QModelIndex& row);
    void ShowStudyPopup(const QPoint& position);
    void PageShown();
    void UpdateWelcome();
    void GivePatientsRoom();
    void FoldByWidth();
    void FoldWhileEmpty();
    void ReadServerConfiguration();
    QString EmptyListText() const;
    void ShowServerStatus();
    void OnActiveFormChange(QWidget* now);
    QString FocusedFile() const;
    bool FormCloseQuery();
    void FormClose();

    BrowserParts m_parts;
    DatabaseWatch* m_watch = nullptr;
    StudyOpening* m_opening = nullptr;
    JobEnds* m_jobEnds = nullptr;
    StudyDeletion* m_deletion = nullptr;
    FolderCopy* m_folderCopy = nullptr;
    StudyActions* m_actions = nullptr;

    TToolBar* pnTop = nullptr;
    QSplitter *m_rows = nullptr, *m_columns = nullptr;
    PatientTable* vstPatientTable = nullptr;
    TFoldPanel* fpPatientList = nullptr;
    PreviewPanel* fpPreviews = nullptr;
    BrowserStatusBar* StatusBar1 = nullptr;
    QWidget* m_studyArea = nullptr;  ///< the study table, and what lies over it
    WelcomeNote* m_welcome = nullptr;
    DropOverlay* m_dropOverlay = nullptr;
    TransferMenu* TransferPopup = nullptr;
    QTimer* m_searchTimer = nullptr;   ///< shows the progress panel when a search of archives takes long
    QTimer* m_previewTimer = nullptr;  ///< gathers changes, so that the panel is filled once
    IRisNotifier* m_ris = nullptr;
    QList<QPointer<QWidget>> m_windows;  ///< in the order in which they were used, the last one first
    QList<TFoldPanel*> m_foldedWhileEmpty;
    /// The patient list folds in a narrow window, until the user folds or opens it.
    bool m_foldsByWidth = false;
    QList<std::function<bool()>> m_workers;  ///< each tells whether a window is working
    bool m_nothingAsked = true;              ///< no search since the page was chosen
    QString m_emptyReason;  ///< shown in the empty list; without a text it says that no study was found
    bool m_showsServerStatus = false;
    bool m_closed = false;
};
