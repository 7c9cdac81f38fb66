// TStudyBrowserForm: what its commands do, and what the viewer asks of it.
#include <QCursor>
#include <QDir>
#include <QFileInfo>

#include "browser/BrowserPages.h"
#include "browser/LocalStudies.h"
#include "browser/ProgressPanel.h"
#include "browser/StudyActions.h"
#include "browser/StudyBrowserForm.h"
#include "browser/StudyDeletion.h"
#include "browser/StudyOpening.h"
#include "browser/TransferMenu.h"
#include "browser/files/FileScan.h"
#include "browser/files/FolderCopy.h"
#include "browser/files/FolderPage.h"
#include "browser/studies/StudyTable.h"
#include "core/Config.h"
#include "core/FolderContents.h"
#include "database/Archive.h"
#include "database/ImageBox.h"
#include "network/forms/DicomSettingsForm.h"
#include "ui/CommandTable.h"
#include "ui/Desktop.h"
#include "ui/FileDialogs.h"
#include "ui/controls/FoldPanel.h"
#include "ui/controls/ToolBar.h"
#include "ui/language/Language.h"
#include "viewer/ViewerForm.h"

// ------------------------------------------------------------------------------------------------ opening

void TStudyBrowserForm::ViewerButtonClick() {
    // Holding Ctrl passes true, just as the append command below does.
    m_opening->ViewerButtonClick(IsCtrlDown());
}

void TStudyBrowserForm::miAppendSelectionInViewerClick() {
    m_opening->ViewerButtonClick(true);
}

void TStudyBrowserForm::StudyRowClicked(const QModelIndex& row) {
    // Headings do not open anything, and no row reacts while a folder scan is running.
    if (m_parts.list->IsHeading(row) || ScanRuns()) return;
    // An image row is previewed; a study or series row has a negative image index and goes on to
    // the viewer.
    if (m_parts.list->PlaceOf(row).image >= 0) return Commands()->Find("miPreview")->trigger();
    ViewerButtonClick();
}

void TStudyBrowserForm::ShowStudyPopup(const QPoint& position) {
    m_parts.table->Choose(m_parts.table->currentIndex());  // the menu is about the row under the pointer
    m_actions->StudyPopup()->popup(position);
}

void TStudyBrowserForm::TakeOver() {
    // Only the studies given to the callback lose their ticks, so one that was not passed on stays
    // ticked.
    m_parts.local->MakeLocal(m_parts.list->TickedStudies(), [this](const TArrStudyInfo& studies) {
        UntickAndUpdateFlags(studies);
        for (const TStudyInfo& study : studies) TellImagesHere(study.StudyInstanceUID);
    });
}

// Steps from the study opened last: from row 4 a step of 1 leads to row 5. False means that there
// is no study to start from or no row to go to.
bool TStudyBrowserForm::OpenNeighbour(int step) {
    const QModelIndex from = m_parts.list->IndexOf(m_opening->LastOpened());
    if (!from.isValid()) return false;
    const QModelIndex to = m_parts.list->index(from.row() + step, 0);
    if (!to.isValid()) return false;
    // Asked before the choice changes, so a refusal leaves the table as it was. The result is
    // still true, because a neighbour exists.
    if (!m_parts.viewer->MayLeaveStudies()) return true;
    m_parts.table->ChooseOnly(to);
    m_opening->ViewerButtonClick(false);
    return true;
}

// ------------------------------------------------------------------------------------------------ database

void TStudyBrowserForm::DeleteSelection(TNyCustomForm* form) {
    m_deletion->DeleteSelection(form);
}

bool TStudyBrowserForm::CanDelete() const {
    // The null test comes first, so this may be asked while m_deletion is not yet set.
    return m_deletion && DatabaseIsActive() && !m_parts.progress->IsActive() && m_deletion->IsPossible();
}

void TStudyBrowserForm::LockTicked(bool lock) {
    for (const TStudyInfo& study : m_parts.list->TickedStudies())
        Archive::Instance().SetLocked(study.StudyInstanceUID, lock);
    // The ticks are cleared only after the loop, which takes its studies from them.
    UncheckAllStudiesAndUpdateFlags();
}

void TStudyBrowserForm::SetStatusRead1Click(bool read) {
    for (const TStudyInfo& study : m_parts.list->TickedStudies())
        Archive::Instance().SetRead(study.StudyInstanceUID, read);
    UncheckAllStudiesAndUpdateFlags();
}

// ---------------------------------------------------------------------------------------- files and folders

void TStudyBrowserForm::CopyToFolder() {
    // Whether work may begin is asked first, so that nobody chooses a folder in vain. A cancelled
    // choice ends the command.
    if (!m_parts.local->MayBegin() || !m_folderCopy->ChooseFolder()) return;
    m_parts.local->HandOn(m_parts.list->TickedStudies(), [this](const TArrStudyInfo& studies) {
        m_folderCopy->Copy(studies);
        UntickAndUpdateFlags(studies);
    });
}

void TStudyBrowserForm::OpenFolder() {
    QString folder = m_parts.pages->Folders()->Folder();
    // The dialog starts in the home folder if the last one is gone. The same variable then
    // receives the chosen folder.
    if (!SafeDirectoryExists(folder)) folder = QDir::homePath();
    if (!SelectFolder(TNyLocalize::Localize("OpenFolder", "Open a folder with studies"), {}, folder)) return;
    m_parts.pages->Folders()->ShowFolder(folder);
    ScanFolder({folder});
}

void TStudyBrowserForm::ScanChosenFolder() {
    ScanFolder({m_parts.pages->Folders()->Folder()});
}

void TStudyBrowserForm::RefreshTree() {
    m_parts.pages->Folders()->RefreshTree();
}

bool TStudyBrowserForm::ScanRuns() const {
    return m_parts.scan && m_parts.scan->IsRunning();
}

// The folder of the focused study or series, or the focused image's file.
QString TStudyBrowserForm::FocusedFile() const {
    const auto place = m_parts.list->PlaceOf(m_parts.table->currentIndex());
    if (!place.study || m_parts.pages->Page() == BrowserPage::Network) return {};
    const TStudyInfo& study = *place.study;
    if (place.image >= 0) return study.Series[place.series].Images[place.image].ImgFilename;
    if (m_parts.pages->Page() == BrowserPage::Filesystem) {
        // A study row has a negative series index, which becomes 0, so its first series is used.
        // value() gives an empty series when the list has none, and the result is then empty.
        const TSeriesInfo series = study.Series.value(qMax(0, place.series));
        return series.Images.isEmpty() ? QString() : QFileInfo(series.Images.first().ImgFilename).path();
    }
    // The image box is asked for folders only while the archive is open. A negative series index
    // selects the study's folder, any other the folder of that series.
    if (!Archive::Instance().IsOpen()) return {};
    const ImageBox& box = Archive::Instance().Box();
    return place.series < 0 ? box.studyFolder(study.StudyInstanceUID)
                            : box.seriesFolder(study.StudyInstanceUID, study.Series[place.series].SerInstUID);
}

bool TStudyBrowserForm::FocusedRowHasFile() const {
    return !FocusedFile().isEmpty();
}

TImageInfo TStudyBrowserForm::ImageToPreview() const {
    const auto place = m_parts.list->PlaceOf(m_parts.table->currentIndex());
    if (!place.study || m_parts.pages->Page() == BrowserPage::Network) return {};
    const QList<TSeriesInfo>& listed = place.study->Series;
    if (place.image >= 0) return listed[place.series].Images[place.image];
    if (m_parts.pages->Page() == BrowserPage::Filesystem)
        return listed.value(qMax(0, place.series)).Images.value(0);
    const QString study = place.study->StudyInstanceUID;
    // For a study row the series are fetched from the archive instead of the row's own list; a
    // series row already has its entry there.
    const QList<TSeriesInfo> series = place.series < 0 ? Archive::Instance().SeriesOf(study) : listed;
    // A series index of -1 becomes 0, so a study shows the first image of its first series. Where
    // there is no series or image, value() supplies an empty one.
    return Archive::Instance().ImagesOf(study, series.value(qMax(0, place.series)).SerInstUID).value(0);
}

void TStudyBrowserForm::miBrowseToDirectoryClick() {
    const QFileInfo file(FocusedFile());
    // The focused path is a folder for a study or series but a file for an image, whose parent
    // folder is then taken.
    const QString folder = file.isDir() ? file.filePath() : file.path();
    // The status text appears when the folder is missing and also when the desktop fails to open
    // it.
    if (!QFileInfo(folder).isDir() || !ShellOpenFile(folder))
        ShowStatus(TNyLocalize::Localize("PathsMissing", "Not found: %s").replace("%s", folder));
}

// ------------------------------------------------------------------------------------------- other windows

void TStudyBrowserForm::ShowDicomSettings() {
    TDicomSettingsForm(this).ShowModal();
}

QString TStudyBrowserForm::ManualFile() const {
    const QString folder = GetInfo()->InstallDir();
    // For a language "xx" the candidates are "Manual_xx.pdf" and the general "Manual.pdf".
    return FindEntryIgnoringCase(folder, {"Manual_" + GetInfo()->CurrentLanguage() + ".pdf", "Manual.pdf"});
}

void TStudyBrowserForm::ShowManual() {
    ShellOpenFile(ManualFile());
}

void TStudyBrowserForm::ShowJobs() {
    // Triggers the registered command, so this call takes the same path as the command itself. The
    // name must be registered, since the result is used directly.
    Commands()->Find("btnJobs")->trigger();
}

void TStudyBrowserForm::ShowAboutForm() {
    Commands()->Find("miAbout")->trigger();
}

void TStudyBrowserForm::ShowTransferPopup(TransferKind kind) {
    TransferPopup->ShowTransferPopup(kind, QCursor::pos());
}

// ------------------------------------------------------------------------------------------- for the viewer

int TStudyBrowserForm::TickedCount() const {
    return m_parts.list->TickedCount();
}

bool TStudyBrowserForm::ViewerIsShowing() const {
    // The viewer pointer may be null, which counts as not showing.
    return m_parts.viewer && m_parts.viewer->isVisible();
}

bool TStudyBrowserForm::DatabaseIsActive() const {
    return m_parts.pages->Page() == BrowserPage::Database;
}

void TStudyBrowserForm::UncheckAllStudiesAndUpdateFlags() {
    m_parts.list->TickAll(false);
    UpdateLocalFlagOnStudyList();
}

void TStudyBrowserForm::UntickAndUpdateFlags(const TArrStudyInfo& studies) {
    // Unticks just these studies, unlike the function above, which clears every tick; both then
    // refresh the flags.
    m_parts.list->Untick(studies);
    UpdateLocalFlagOnStudyList();
}

void TStudyBrowserForm::CompareNames(const QStringList& studyUids, const std::function<void()>& then) {
    m_parts.local->CompareNames(studyUids, then);
}

void TStudyBrowserForm::ClearFocusedStudy() {
    m_opening->ForgetLastOpened();
}

void TStudyBrowserForm::BringToFront() {
    // Removes only the minimised bit, so a window that was maximised before comes back maximised.
    // Showing, raising and activating are separate steps: a visible window can still lie behind
    // others or lack the focus.
    setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    raise();
    activateWindow();
}

void TStudyBrowserForm::FoldPatientList() {
    // Both records of other folding are reset before the panel is folded, so this fold is not
    // counted among those made while it was empty.
    m_foldedWhileEmpty.removeAll(fpPatientList);
    m_foldsByWidth = false;
    fpPatientList->Collaps();
}

void TStudyBrowserForm::OnActiveFormChange(QWidget* now) {
    // Null means that no widget has the focus now; the order of windows is then kept.
    if (!now) return;
    QWidget* window = now->window();
    // Removed before it is put in front, so a window is listed once, the latest first: with A, B
    // in the list, activating B gives B, A. Null entries are dropped on the way.
    m_windows.removeAll(window);
    m_windows.removeAll(nullptr);
    m_windows.prepend(window);
}

QWidget* TStudyBrowserForm::TopmostWindow() const {
    // Goes from the latest active window backwards; hidden ones stay in the list but are passed
    // over.
    for (const auto& window : m_windows)
        if (window && window->isVisible()) return window;
    return nullptr;
}

QWidget* TStudyBrowserForm::ToolBar() const {
    return pnTop;
}
