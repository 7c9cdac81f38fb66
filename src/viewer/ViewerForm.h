#pragma once

#include <memory>

#include "database/StudyInfo.h"
#include "ui/NyForm.h"
#include "viewer/ViewerParts.h"

class TdView;

/// The diagnostic window. It makes the parts below, connects them, and closes them in order. All other work
/// is done in the parts.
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
/// The window is made at the program's start and lives to its end. It is hidden between
/// openings. Use it in the UI thread only.
class TViewerForm : public TNyForm {
    Q_OBJECT
public:
    explicit TViewerForm(QWidget* AOwner = nullptr);
    ~TViewerForm() override;

    /// Sets the study browser and the information system that the window works with. Call once at start. Both
    /// must outlive the window, and can be null.
    void SetHosts(IStudyBrowser* browser, IRisNotifier* ris);

    /// Opens the studies and brings the window to the front. `append` adds them to the studies on the screen,
    /// if there are any. A single study that is open already is shown again.
    void ShowStudies(const TArrStudyInfo& studies, bool append);
    void BringToFront();
    /// Call before the open studies are closed or replaced: asks about a report that is being written. False
    /// when they have to stay. `reason`: why the reader is asked, when he has not caused the question
    /// himself.
    bool MayLeaveStudies(const QString& reason = {});
    /// Call before the program ends: asks about all that would be lost. False when the program has to go on.
    bool MayEndProgram();
    /// Call before these studies are corrected or merged: asks about findings that are not stored. False when
    /// the studies have to stay as they are.
    bool MayChange(const QStringList& studyUids);
    QStringList StudiesWithNewFindings() const;  ///< also closed studies
    /// Call when series were deleted, so that the reader's work on them does not come back with their images.
    void DiscardFindings(const QStringList& seriesUids);
    /// Whether a report of the open studies is being written.
    bool HoldsStudies() const;
    /// Takes all studies off the screen; the window stays.
    void ClearViewer();

    /// @name While studies are fetched
    /// @{
    bool ShowsStudy(const QString& studyUid) const;
    /// Call when a network study has arrived in the local database.
    void MarkStudyLocal(const QString& studyUid);
    /// Looks for images that have arrived, and lays out the main study unless that has been done.
    void UpdateTimerTimer();
    /// Looks for new images and series. `Force` lays out the main study anew. Call after a retrieve, or when
    /// series are split in another way.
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
    /// Shows an object that the reader has made, and remembers it for sending.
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
