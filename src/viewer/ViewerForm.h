#pragma once

#include <memory>

#include "database/StudyInfo.h"
#include "ui/NyForm.h"
#include "viewer/ViewerParts.h"

class TdView;

/// The diagnostic window. It makes the parts below, connects them, and closes them in order; pixels, rows and
/// rules live in the parts.
///
///   +------------------------------------------------------------------+
///   | menu bar        | TabControl: a tab for each open study          |
///   +----------+-------------------------------------------------------+
///   | LeftBar  |  views: the ViewPool                                  |
///   |          |                                                       |
///   +----------+-------------------------------------------------------+
///   | fpSeriesThumb: SeriesScrollBox, SeriesScrollBox2                 |
///   +------------------------------------------------------------------+
///   | NyToolPanel                                                      |
///   +------------------------------------------------------------------+
///
/// One object is made at the program's start and lives to its end; hidden between openings. UI thread.
class TViewerForm : public TNyForm {
    Q_OBJECT
public:
    explicit TViewerForm(QWidget* AOwner = nullptr);
    ~TViewerForm() override;

    /// Called once at start. Both must outlive the window; null: not there.
    void SetHosts(IStudyBrowser* browser, IRisNotifier* ris);

    /// Opens the studies and brings the window to the front. `append` adds them to the ones on the screen,
    /// when the window shows any; a study that is open already gets its tab chosen.
    void ShowStudies(const TArrStudyInfo& studies, bool append);
    void BringToFront();
    /// Before other studies take the place of the open ones, or these are closed: asks about a report that is
    /// being written. False: they stay. `reason`: why, when it was not the reader's doing.
    bool MayLeaveStudies(const QString& reason = {});
    /// Before the program ends: asks about all that would be lost with it. False: it goes on.
    bool MayEndProgram();
    /// Before these studies are corrected or merged: asks about findings that no file has. False: they stay.
    bool MayChange(const QStringList& studyUids);
    QStringList StudiesWithNewFindings() const;  ///< also those that were closed
    /// The series have been deleted: what was measured on them does not come back with their images.
    void DiscardFindings(const QStringList& seriesUids);
    /// A report of them is being written.
    bool HoldsStudies() const;
    /// Takes all studies off the screen; the window stays.
    void ClearViewer();

    /// @name For the studies' way here
    /// @{
    bool ShowsStudy(const QString& studyUid) const;
    /// A network study has arrived in the local database.
    void MarkStudyLocal(const QString& studyUid);
    /// Looks for images that have arrived and lays the active study out when that is still to be done.
    void UpdateTimerTimer();
    /// The same for a study of split series that may need another layout. `Force`: in any case.
    void RefreshAutoLayoutForMultiSequence(bool Force);
    /// Asks what to do with objects that the reader has made, before their studies leave the screen.
    void CheckAddedFiles();
    /// @}

    /// @name For printing, reports and export
    /// @{
    const ViewerParts& Parts() const;
    TdView* GetActViewer() const;  ///< never null
    /// The first view that shows the active tab's study; null when none does.
    TdView* GetFirstdViewOfActTab() const;
    TStudyInfo GetStudyInfoForViewListIndex(int Index) const;
    /// Reads a study again, after objects of it were changed.
    void LoadLocalStudy(int Index);
    void RefreshSeriesThumbnails(int Index);
    /// An object that the reader has made: it is shown, and remembered for sending.
    void AddCreatedObject(const QString& FileName, const QString& StudyInstanceUID);
    /// @}

    void UpdateLanguage() override;

signals:
    void Closed();

protected:
    void InitializeVariables() override;
    void RestoreFormSizePos() override;
    void SaveFormSizePos() override;
    void RestoreWindowState() override;
    void SaveWindowState() override;
    void UpdateCompProperties() override;
    void closeEvent(QCloseEvent* event) override;
    void reject() override { close(); }

private:
    void ConnectParts();
    void BuildWindow();
    void OpenStudies(const TArrStudyInfo& studies);
    void AddStudiesToViewer(const TArrStudyInfo& studies);

    struct Private;
    std::unique_ptr<Private> m_d;
};
