#pragma once

#include <QDateTime>
#include <atomic>

#include "exchange/disc/DiscBurner.h"
#include "exchange/disc/DiscProject.h"
#include "exchange/disc/RobotClient.h"
#include "ui/NyForm.h"

class DiscStudyModel;
class QCheckBox;
class QComboBox;
class QGridLayout;
class QLabel;
class QLineEdit;
class QProgressBar;
class QTableView;
class QToolButton;
class TButtonRow;
class TCDSize;

/// Puts studies onto a disc: burns it here, hands it to the robot, or keeps it as a folder. In all three
/// cases DiscProject makes the files first. Other windows can be used meanwhile; during the work this one can
/// only be minimised.
class TBurnCDForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TBurnCDForm(QWidget* AOwner = nullptr);
    ~TBurnCDForm() override;

    /// Chooses the studies: local ones, ticked as a whole or in part. Call before the window is shown.
    void NewBurnProject(const TArrStudyInfo& Studies);
    /// Whether a project is being made, burnt or handed over, which must not be interrupted.
    bool IsWorking() const { return m_isWorking; }
    /// Tells the user that other studies have to wait until this disc is finished.
    void TellToWait();

    void UpdateLanguage() override;
    void done(int result) override;

signals:
    void Completed();  ///< the studies are on the disc, in the robot's hands or in their folder

protected:
    void showEvent(QShowEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    enum class Target { Folder, Disc, Robot };
    using Then = std::function<void()>;

    QLayout* MakeOptions();
    QLayout* MakeMedium();
    QLayout* MakeProgress();
    TButtonRow* MakeButtons();
    void AddSize(QGridLayout* grid, const char* name, const char* caption, QLabel* value);

    void FitColumns();

    // The medium
    void InitializeDrives();
    void ShowDrives(const QStringList& drives, bool problem);
    void DriveComboChange();
    void UpdateMediumDisplay(const DiscMedium& medium);
    void WatchDiscs(bool isOn);
    int ProjectSize() const;  ///< in MB, with the options chosen now
    void UpdateSizes();

    // The project
    void btnProjectClick();
    void btnStartBurnClick();
    void btnCarrowClick();
    void btnCancelClick();
    bool SetUpRobot();
    void HandOver(const QString& address);
    void TellOfRobot(const RobotClient::Answer& answer);
    /// Builds the project and calls `then` when it is complete.
    void CreateProject(Target target, const QString& root, const Then& then);
    /// `isLeaving`: the project goes onto a disc at once, and the user may agree to leave out unreadable
    /// images.
    void ProjectEnded(const DiscOutcome& outcome, bool isLeaving, const Then& then);
    bool ConfirmPatientData();
    bool ConfirmExtension(const QString& root, bool* isExtended);
    void Burn();
    void BurnProgress(int percent, int stage);
    void Burnt(bool isAborted, const QString& reason);

    void LockControls();
    void UnlockControls();
    void ShowProgress(const QString& text, int percent);  ///< the text is empty when no work runs
    void ShowPercent(int percent);
    void Tell(const QString& text, const QString& details = {});
    void AskToClose();
    void SelectProjectFolderClick();
    static QString StagingFolder();

    DiscStudyModel* m_studies;
    DiscBurner* m_burner;
    std::shared_ptr<std::atomic<bool>> FCancelWasPressed = std::make_shared<std::atomic<bool>>(false);
    QList<qsizetype> m_chosenImages;      ///< number of images in each study when it was chosen
    QList<std::shared_ptr<void>> m_uses;  ///< keep others from changing the project's studies
    DiscMedium m_medium;
    int m_discListener = 0;
    int m_viewerSize = 0;  ///< size of the disc viewer, in MB
    bool m_isWorking = false, m_isBurning = false, m_isAborting = false;

    QTableView* lvBurnStudies;
    QCheckBox *m_withViewer, *m_withPages, *CheckAfterBurn;
    QLineEdit* edProjectDirectory;
    QComboBox* DriveCombo;
    QToolButton *m_readMedium, *m_chooseFolder;
    TCDSize* CDSize1;
    QLabel *SizeLabel, *SZLabel, *m_note;
    QLabel *lbBurnMessages, *m_percent;
    QProgressBar* m_progress;
    QPushButton *btnCancel, *btnProject, *btnCarrow, *btnStartBurn;
    QStringList JobActionMessages, Messages;
};
