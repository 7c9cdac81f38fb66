/*
 * Lets the user turn a list of studies into a disc project that stays in a folder, is burnt in a
 * local drive or goes to a robot. All three ways pass through CreateProject, which checks the
 * studies, copies them in a worker and reports to ProjectEnded. That calls the continuation given
 * by the button's handler only when the result is wanted: it asks to close, burns, or calls the
 * robot. Between these steps m_isWorking tells whether the window is locked, and it must be false
 * again before the window can close. The burner works by signals, whose latest medium is kept in
 * m_medium and decides about the burn button and the size warnings.
 */
#include "exchange/disc/BurnCDForm.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDir>
#include <QGridLayout>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>
#include <QTableView>
#include <QToolButton>
#include <QUuid>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Dates.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"
#include "exchange/StudyFiles.h"
#include "exchange/disc/CDProcNameDialog.h"
#include "exchange/disc/CDSize.h"
#include "exchange/disc/DiscFiles.h"
#include "exchange/disc/DiscStudyModel.h"
#include "exchange/disc/MediumContentForm.h"
#include "exchange/disc/RobotSetupForm.h"
#include "platform/disc/DeviceChanges.h"
#include "ui/Desktop.h"
#include "ui/DialogParts.h"
#include "ui/FileDialogs.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

constexpr char exportSource[] = "Media Export";
// A sector thus counts as 2048 bytes: 512 * 2048 = 1048576, the same megabyte that megabytes()
// uses, so sizes of discs and of studies can be compared.
constexpr int sectorsOfMegabyte = 512;
constexpr int pictureShare = 20;  // estimated size of the web pages, in percent of the studies' size

// Indexes JobActionMessages. The order must be that of the list in UpdateLanguage.
enum Job { Preparing, Burning, Aborting, JobFinished, FinalizingTrack, VerifyingMedium };

// Indexes Messages. A new text needs its place both here and in the list in UpdateLanguage, or all
// later messages shift.
enum Text {
    AppendToProject,
    CreationFinished,
    CloseDialog,
    CleaningFailed,
    WillNotFit,
    TakeMoreSpace,
    FolderFailed,
    CreationAborted,
    NoDirectory,
    InconsistentData,
    RobotFailed,
    NotInDirectory,
    AffectedObjects,
    CouldNotBeCreated,
    NotCopied,
    NoPerrin,
    AbortBurning,
    NoDrives,
    BurnFailed,
    AlreadyWritten,
    OtherFolder,
    AlreadyThere
};

// Rounds up, so that a small study does not count as nothing: 0 bytes give 0, 1 byte gives 1,
// 1048576 give 1 and 1048577 give 2.
int megabytes(qint64 bytes) {
    return int((bytes + (1 << 20) - 1) >> 20);
}

QCheckBox* makeOption(const char* name, const char* caption, bool isChecked) {
    auto* option = new QCheckBox(caption);
    option->setObjectName(name);
    option->setChecked(isChecked);
    return option;
}

QString usualFolder() {
    return TConfig::GetInstance()->GetInfo()->CommonDocumentsDir() + "CD-Projects/";
}

// The test for an empty list is needed, because any_of finds nothing in it and would let a study
// without series pass.
bool lacksSeries(const TStudyInfo& study) {
    return study.Series.isEmpty() || std::any_of(study.Series.cbegin(), study.Series.cend(),
                                                 [](const auto& series) { return series.Images.isEmpty(); });
}

// The number of a study's images. Presentation states do not count, since they come and go as somebody looks
// at the images.
qsizetype imagesOf(TStudyInfo study) {
    // The study came by value, so the caller's series stay as they are.
    study.Series.removeIf([](const TSeriesInfo& series) { return series.SerModality == "PR"; });
    return FilesOf({study}).size();
}

// Reads the patient names from a DICOMDIR. Its records of all levels lie in one flat sequence
// (0004,1220), so only those whose type (0004,1430) is PATIENT are taken. Items count from 1.
// Without the sequence the pointer is null and the list stays empty.
QStringList patientsOf(const QString& directory) {
    QStringList names;
    const TdcmHdrObj content(directory);
    const TdcmHdrObj* records = content.GetObject({0x0004, 0x1220}).sequence;
    for (int i = 1; records && i <= records->ItemsCount(); ++i)
        if (const TdcmHdrObj& record = *records->GetSequenceItem(i);
            record.ReadTagValue({0x0004, 0x1430}) == "PATIENT")
            names << ShownName(PNToDisplayName(record.ReadTagValue(Tag::PatientName)));
    return names;
}

/// A project in the folder that is shared with the robot. Deleted unless the robot has taken it.
struct RobotProject {
    // Runs when the last lambda holding the project is gone, so each early end of the robot's way,
    // such as a cancelled copy or a refused study, removes the folder. The worker gets its own
    // copy of the path, since this object no longer exists by then. The last "/" must go before
    // path() is asked for the parent: "/share/17" gives "/share", but "/share/17/" would give the
    // folder itself.
    ~RobotProject() {
        if (!isTaken)
            RunInBackground(exportSource,
                            [folder = folder] { DeleteFolder(folder, QFileInfo(folder.chopped(1)).path()); });
    }
    const QString folder;  ///< with "/" at its end
    // Set in HandOver's worker when the robot has answered Done. From then on the folder must
    // stay, as the robot reads it later.
    bool isTaken = false;
};

}  // namespace

// The Make methods create the controls that the slots use, so the signals are connected after
// them. UpdateLanguage comes last: it fills Messages and then calls FitColumns and UpdateSizes,
// which need the table, the size bar and the labels.
TBurnCDForm::TBurnCDForm(QWidget* AOwner)
    : TNyCustomForm(AOwner, Qt::Window | Qt::WindowMinimizeButtonHint | Qt::WindowCloseButtonHint),
      m_studies(new DiscStudyModel(this)),
      m_burner(new DiscBurner(this)) {
    setWindowTitle("CD Creator");
    lvBurnStudies = new QTableView;
    lvBurnStudies->setObjectName("lvBurnStudies");
    lvBurnStudies->setProperty("framed", true);
    SetUpTable(lvBurnStudies);
    lvBurnStudies->setWordWrap(false);
    lvBurnStudies->setModel(m_studies);
    auto* columns = new QHBoxLayout;
    columns->setSpacing(32);
    columns->addLayout(MakeOptions(), 336);
    columns->addLayout(MakeMedium(), 524);
    auto* content = new QVBoxLayout;
    content->setSpacing(16);
    content->addWidget(lvBurnStudies, 1);
    content->addLayout(columns);
    content->addLayout(MakeProgress());

    LayOutDialog(this, content, MakeButtons());

    connect(m_studies, &DiscStudyModel::Counted, this, [this] {
        FitColumns();
        UpdateSizes();
    });
    connect(m_burner, &DiscBurner::DrivesFound, this, &TBurnCDForm::ShowDrives);
    connect(m_burner, &DiscBurner::MediumRead, this, &TBurnCDForm::UpdateMediumDisplay);
    connect(m_burner, &DiscBurner::Progress, this, &TBurnCDForm::BurnProgress);
    connect(m_burner, &DiscBurner::Burnt, this, &TBurnCDForm::Burnt);
    setMinimumSize(612, 504);
    resize(924, 504);
    UpdateLanguage();
}

TButtonRow* TBurnCDForm::MakeButtons() {
    auto* buttons = new TButtonRow;
    btnProject = new QPushButton("Create Project");
    btnProject->setObjectName("btnProject");
    btnCarrow = new QPushButton("Burn with Carrow");
    btnCarrow->setObjectName("btnCarrow");
    btnCarrow->setToolTip("Right click: Carrow interface configuration");
    // With this policy a right click emits customContextMenuRequested. It is the way to change a
    // robot setup that is already complete, since a left click opens the setup only when something
    // is lacking.
    btnCarrow->setContextMenuPolicy(Qt::CustomContextMenu);
    auto* others = new QWidget;
    auto* row = new QHBoxLayout(others);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(8);
    row->addWidget(btnProject);
    row->addWidget(btnCarrow);
    row->addStretch();
    btnStartBurn = buttons->AddMainButton("btnStartBurn", "Burn with local burner");
    buttons->AddAtLeft(others);
    connect(btnProject, &QPushButton::clicked, this, &TBurnCDForm::btnProjectClick);
    connect(btnStartBurn, &QPushButton::clicked, this, &TBurnCDForm::btnStartBurnClick);
    connect(btnCarrow, &QPushButton::clicked, this, &TBurnCDForm::btnCarrowClick);
    connect(btnCarrow, &QWidget::customContextMenuRequested, this, [this] { SetUpRobot(); });
    return buttons;
}

// The worker has its own copy of the pointer to the cancel flag, so a project still being made
// learns here that nobody waits for it. The three options are stored here, whereas done() stores
// the project folder.
TBurnCDForm::~TBurnCDForm() {
    *FCancelWasPressed = true;
    WatchDiscs(false);
    TCDBurnSettings& settings = *GetInfo()->GetCDBurnSettings();
    settings.IncludeViewer = m_withViewer->isChecked();
    settings.IncludeHTML = m_withPages->isChecked();
    settings.CheckCD = CheckAfterBurn->isChecked();
}

QLayout* TBurnCDForm::MakeOptions() {
    const TCDBurnSettings& settings = *GetInfo()->GetCDBurnSettings();
    m_withPages = makeOption("CheckBox2", "Include JPEG images", settings.IncludeHTML);
    m_withViewer = makeOption("CheckBox1", "Include Pellam viewer", settings.IncludeViewer);
    CheckAfterBurn = makeOption("CheckAfterBurn", "Check medium after creation", settings.CheckCD);
    // Only these two change the project's size. The check after burning adds no data, so it is not
    // connected.
    for (const QCheckBox* option : {m_withViewer, m_withPages})
        connect(option, &QCheckBox::toggled, this, &TBurnCDForm::UpdateSizes);

    const QString folder = GetInfo()->GetAdditionalSettings()->CDProjectPath;
    edProjectDirectory = new QLineEdit(folder.isEmpty() ? usualFolder() : folder);
    edProjectDirectory->setObjectName("edProjectDirectory");
    edProjectDirectory->setProperty("translated", false);
    edProjectDirectory->setAccessibleName("Project folder");
    edProjectDirectory->installEventFilter(this);
    m_chooseFolder = MakeSmallButton("SpeedButton2", "folder-open", "Select an output folder");
    connect(m_chooseFolder, &QToolButton::clicked, this, &TBurnCDForm::SelectProjectFolderClick);
    auto* row = new QHBoxLayout;
    row->setSpacing(4);
    row->addWidget(edProjectDirectory);
    row->addWidget(m_chooseFolder);

    auto* column = new QVBoxLayout;
    column->setSpacing(8);
    column->addWidget(MakeLabel("heading", "Options", "gbBurnOptions"));
    for (QCheckBox* option : {m_withPages, m_withViewer, CheckAfterBurn}) column->addWidget(option);
    column->addSpacing(6);
    column->addWidget(MakeLabel("heading", "Project folder", "gbProjectFolder"));
    column->addLayout(row);
    column->addStretch();
    return column;
}

// Appends a row: rowCount is one past the last row, so the pairs stand in the order of the calls.
void TBurnCDForm::AddSize(QGridLayout* grid, const char* name, const char* caption, QLabel* value) {
    const int row = grid->rowCount();
    grid->addWidget(MakeLabel("note", caption, name), row, 0);
    grid->addWidget(value, row, 1);
}

QLayout* TBurnCDForm::MakeMedium() {
    DriveCombo = new QComboBox;
    DriveCombo->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    DriveCombo->setObjectName("DriveCombo");
    DriveCombo->setProperty("translated", false);
    DriveCombo->setAccessibleName("Medium");
    // Sent only when the user chooses an entry, not by setCurrentIndex. ShowDrives therefore calls
    // DriveComboChange itself.
    connect(DriveCombo, &QComboBox::activated, this, &TBurnCDForm::DriveComboChange);
    m_readMedium = MakeSmallButton("SpeedButton1", "refresh", "Read Medium");
    connect(m_readMedium, &QToolButton::clicked, m_burner, &DiscBurner::ReadMedium);
    auto* row = new QHBoxLayout;
    row->setSpacing(4);
    row->addWidget(DriveCombo);
    row->addWidget(m_readMedium);

    CDSize1 = new TCDSize;
    SizeLabel = MakeLabel("");
    SZLabel = MakeLabel("");
    m_note = MakeLabel("note");
    auto* sizes = new QGridLayout;
    sizes->setHorizontalSpacing(16);
    sizes->setVerticalSpacing(4);
    sizes->setColumnStretch(1, 1);
    AddSize(sizes, "lbProjectSize", "Project size:", SizeLabel);
    AddSize(sizes, "CDSizeLabel", "Available space:", SZLabel);

    auto* column = new QVBoxLayout;
    column->setSpacing(8);
    column->addWidget(MakeLabel("heading", "Medium", "gbMedium"));
    column->addLayout(row);
    column->addWidget(CDSize1);
    column->addLayout(sizes);
    column->addWidget(m_note);
    column->addStretch();
    return column;
}

QLayout* TBurnCDForm::MakeProgress() {
    lbBurnMessages = MakeLabel("");
    m_percent = MakeLabel("note");
    m_progress = new QProgressBar;
    m_progress->setTextVisible(false);
    btnCancel = new QPushButton("Abort");
    btnCancel->setObjectName("btnCancel");
    btnCancel->setEnabled(false);
    connect(btnCancel, &QPushButton::clicked, this, &TBurnCDForm::btnCancelClick);
    auto* texts = new QHBoxLayout;
    texts->setSpacing(8);
    texts->addWidget(MakeLabel("note", "Progress:", "Label3"));
    texts->addWidget(lbBurnMessages, 1);
    texts->addWidget(m_percent);
    auto* bar = new QVBoxLayout;
    bar->setSpacing(6);
    bar->addLayout(texts);
    bar->addWidget(m_progress);
    auto* row = new QHBoxLayout;
    row->setSpacing(16);
    row->addLayout(bar, 1);
    row->addWidget(btnCancel);
    return row;
}

void TBurnCDForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    m_studies->SetHeaders(LocalizeLines(objectName(), "TableHeaders",
                                        {"Name", "ID", "Study date", "Images", "Size", "Study UID"}));
    JobActionMessages =
        LocalizeLines(objectName(), "JobActionMessages",
                      {"Preparing project data ...", "Burning disc ...", "Aborting operation ...",
                       "Burn job finished", "Finalizing track ...", "Verifying medium ..."});
    Messages = LocalizeLines(
        objectName(), "Messages",
        {"Project already contains data, append new data to the existing data?",
         "CD project creation finished.",
         "Close burn dialog?",
         "Cleaning of cache folder failed, please do it manually before burning the next patient CD",
         "Data will not fit on medium !",
         "Please remove parts of the project or insert a disc with more free space.",
         "CD-Folder creation failed!",
         "CD-project creation aborted",
         "Error creating DICOMDIR. The DICOMDIR creation process failed because of DICOM-File incompliancy.",
         "Warning: inconsistent data. Different patient name attributes are used with the same patient ID. "
         "Do you really wish to proceed anyway? If so, a new patient ID / new patient IDs will be generated "
         "for the inconsistent data.",
         "Error: Communication with Robot Client failed!",
         "DICOMDIR - CD-Content mismatch! Some files could not be included into the DICOMDIR.",
         "Affected objects are:",
         "could not be created!",
         "DICOMDIR - CD-Content mismatch! Some files could not be copied to CD.",
         "An error occurred loading the Perrin.dll",
         "Attention: Cancelling the burning process will result in a corrupt medium. Are you sure that you "
         "want to terminate the burning process?",
         "Failed to initialize drives. See process log for more information.",
         "Failed to burn data.",
         "The disc in this drive is already written.",
         "This folder holds something else than a disc project. Please choose another name.",
         "These studies are in the project already, as they were when they were added. If they have changed "
         "since, please create a new project for them:"});
    // New captions may need wider columns, and the note below the medium is taken from Messages,
    // so both are made again.
    FitColumns();
    UpdateSizes();
}

// Makes each column wide enough for its caption and its content.
void TBurnCDForm::FitColumns() {
    // The least width of each column. In the second column, content of 60 pixels still gets 98,
    // and content of 120 gets 120. The assertion stops the build when a column is added without a
    // width.
    constexpr int widths[] = {176, 98, 102, 74, 90, 150};
    static_assert(std::size(widths) == DiscStudyModel::ColumnCount);
    lvBurnStudies->resizeColumnsToContents();
    for (int column = 0; column < DiscStudyModel::ColumnCount; ++column)
        lvBurnStudies->setColumnWidth(column, qMax(widths[column], lvBurnStudies->columnWidth(column)));
}

// Notes how many images each study has now, in the order of the list. CreateProject compares by
// position and refuses a study that has lost images since: one chosen with 120 images and now
// holding 118 is not written.
void TBurnCDForm::NewBurnProject(const TArrStudyInfo& Studies) {
    m_studies->SetStudies(Studies);
    m_chosenImages.clear();
    for (const TStudyInfo& study : Studies) m_chosenImages << imagesOf(WithObjects(study));
}

void TBurnCDForm::TellToWait() {
    ShowMessage(this, {.text = TNyLocalize::Localize(
                           "DiscNotFinished",
                           "This disc is not finished yet. Please choose the other studies after it.")});
}

void TBurnCDForm::showEvent(QShowEvent* event) {
    TNyCustomForm::showEvent(event);
    // Spontaneous events come from the window system, for example when a minimised window is
    // restored. Without this line such an event would unlock the controls in the middle of a burn
    // and search for the drives anew.
    if (event->spontaneous()) return;
    // The difference counts only what the viewer adds. Files that are written with and without it
    // cancel out.
    m_viewerSize = megabytes(SizeOf(DiscFiles(true)) - SizeOf(DiscFiles(false)));
    ShowProgress({}, 0);
    UnlockControls();
    setFocus();  // so Enter presses the main button
    InitializeDrives();
}

// Ctrl+click opens the project folder.
bool TBurnCDForm::eventFilter(QObject* watched, QEvent* event) {
    const QString folder = edProjectDirectory->text();
    // The type is tested first, because the cast is valid only for mouse events. The folder may
    // not exist yet, since it can be typed freely. The event then goes on to the base class, so
    // the click still works in the field.
    if (event->type() == QEvent::MouseButtonRelease &&
        static_cast<QMouseEvent*>(event)->modifiers() == Qt::ControlModifier && QFileInfo(folder).isDir())
        ShellOpenFile(folder);
    return TNyCustomForm::eventFilter(watched, event);
}

// Every way to close the window ends here.
void TBurnCDForm::done(int result) {
    // The work uses the staging folder and reports to this window, so the window stays until
    // UnlockControls has run. The user can abort first.
    if (m_isWorking) return;
    const QString folder = edProjectDirectory->text();
    // The usual folder is stored as an empty text, which MakeOptions turns back into the usual
    // folder. The setting thus follows the documents folder when that moves, instead of keeping an
    // old path.
    GetInfo()->GetAdditionalSettings()->CDProjectPath = folder == usualFolder() ? QString() : folder;
    WatchDiscs(false);
    // Deleting takes time, so the folder gets another name first. The next project can use the former name at
    // once.
    const QString temp = GetInfo()->TempDir(),
                  old = temp + QUuid::createUuid().toString(QUuid::WithoutBraces);
    // The new name lies in the same temporary folder, so nothing is copied. Renaming fails when no
    // disc was prepared, and then there is nothing to delete. If it fails for another reason,
    // CreateProject deletes the old content before it stages the next disc.
    if (QFile::rename(StagingFolder().chopped(1), old))
        RunInBackground("BurnCD", [old, temp] { DeleteFolder(old, temp); });
    TNyCustomForm::done(result);
}

// ------------------------------------------------------------------------------------------------ the medium

void TBurnCDForm::InitializeDrives() {
    // Clears all that belongs to the former drive before the search begins. The answer comes later
    // through ShowDrives, and until a writable medium is reported the burn button stays off.
    DriveCombo->clear();
    DriveCombo->setEnabled(false);
    btnStartBurn->setEnabled(false);
    // UnlockControls decides by this value, so an old medium must not stay in it.
    m_medium = {};
    CDSize1->SetMedium(TCDSize::Medium::Unknown);
    SZLabel->clear();
    m_burner->FindDrives();
}

void TBurnCDForm::ShowDrives(const QStringList& drives, bool problem) {
    DriveCombo->addItems(drives);
    DriveCombo->setEnabled(!drives.isEmpty() && !m_isWorking);
    const int last = GetInfo()->GetCDBurnSettings()->ActiveBurner;
    // The stored position may come from a time with more drives. With two drives, 1 is taken,
    // while 2 or -1 leads to the first drive.
    DriveCombo->setCurrentIndex(last >= 1 && last < drives.size() ? last : 0);
    // Without a drive nothing will be read, so an empty medium is shown at once, which also keeps
    // the burn button off.
    if (drives.isEmpty())
        UpdateMediumDisplay({});
    else
        DriveComboChange();
    // The search may end after the window was closed, and a hidden window must not start to listen
    // again.
    WatchDiscs(isVisible() && !drives.isEmpty());
    if (problem) Tell(Messages[NoDrives]);
}

void TBurnCDForm::DriveComboChange() {
    DriveCombo->setToolTip(ToolTipText(DriveCombo->currentText()));
    GetInfo()->GetCDBurnSettings()->ActiveBurner = DriveCombo->currentIndex();
    m_burner->ChooseDrive(DriveCombo->currentText());
}

// Reads a new disc a second after it was put in, when the drive has recognised it. Switched off during a
// burn, since questions would disturb the drive.
void TBurnCDForm::WatchDiscs(bool isOn) {
    // Asking for the present state does nothing, so callers need not know whether the listener
    // exists. A handle of 0 means that there is none.
    if (isOn == (m_discListener != 0)) return;
    // The handle is set to 0 as it is given back, so it cannot be given back twice.
    if (!isOn) return disc::DeviceChanges::unadvise(std::exchange(m_discListener, 0));
    m_discListener =
        disc::DeviceChanges::adviseDiscs([self = QPointer<TBurnCDForm>(this)](auto, auto, const auto*) {
            // Moves the work to the UI thread. The form is destroyed there too, so it cannot
            // vanish between the test of the pointer and its use.
            QMetaObject::invokeMethod(
                qApp,
                [self] {
                    // The burner is the timer's context, so the call is dropped if the window and
                    // its burner are deleted within this second.
                    if (self) QTimer::singleShot(1000, self->m_burner, &DiscBurner::ReadMedium);
                },
                Qt::QueuedConnection);
        });
}

void TBurnCDForm::UpdateMediumDisplay(const DiscMedium& medium) {
    m_medium = medium;
    const auto size = [](quint32 sectors) {
        // Rounds up to whole megabytes: 512 sectors give 1, 513 give 2. With 360000 sectors in
        // total and 350000 free, the sizes are 704 and 684, and the bar shows 20 MB as used.
        return int((sectors + sectorsOfMegabyte - 1) / sectorsOfMegabyte);
    };
    const int free = size(medium.freeSectors), total = size(medium.totalSectors);
    CDSize1->SetMedium(medium.isWritable ? TCDSize::Medium::Present : TCDSize::Medium::None, total,
                       total - free);
    QString text = QLocale().toString(free) + " MB";
    if (!medium.type.isEmpty()) text += " (" + medium.type + ')';
    SZLabel->setText(text);
    // A medium can be read while a project is being prepared. The button then stays off, and
    // UnlockControls sets it later from m_medium.
    btnStartBurn->setEnabled(medium.isWritable && !m_isWorking);
    UpdateSizes();
}

// An estimate in megabytes, which also becomes the size in the order. Studies of 500 MB with pages
// and a viewer of 40 MB give 500 + 100 + 40 = 640. The share for the pages is rounded down, so 4
// MB of studies add nothing for them.
int TBurnCDForm::ProjectSize() const {
    const int studies = megabytes(m_studies->TotalSize());
    return studies + (m_withPages->isChecked() ? studies * pictureShare / 100 : 0) +
           (m_withViewer->isChecked() ? m_viewerSize : 0);
}

void TBurnCDForm::UpdateSizes() {
    const int size = ProjectSize();
    // The bar must get the new size before Fits() is asked below, as that takes no size of its
    // own.
    CDSize1->SetMemShaded(size);
    SizeLabel->setText(QLocale().toString(size) + " MB");
    // Without a writable medium there is no space to compare with, so a project is not called too
    // large then.
    const bool isTooLarge = m_medium.isWritable && !CDSize1->Fits();
    Mark(SizeLabel, "kind", isTooLarge ? "danger" : "");
    Mark(m_note, "kind", isTooLarge ? "danger" : "note");
    m_note->setText(isTooLarge                                   ? Messages[WillNotFit]
                    : m_medium.isPresent && !m_medium.isWritable ? Messages[AlreadyWritten]
                                                                 : QString());
}

// ----------------------------------------------------------------------------------------------- the project

QString TBurnCDForm::StagingFolder() {
    // Ends with "/", since paths are built by appending to it. Callers that need the folder's name
    // for renaming cut that character off.
    return TConfig::GetInstance()->GetInfo()->TempDir() + "BurnTemp/";
}

// True without a question when the patient data agree. No is the default button, because going on
// means new patient IDs, as the message says.
bool TBurnCDForm::ConfirmPatientData() {
    return !m_studies->PatientDataIsInconsistent() ||
           ShowMessage(this, {.text = Messages[InconsistentData],
                              .type = QMessageBox::Warning,
                              .buttons = QMessageBox::Yes | QMessageBox::No,
                              .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
}

// Lets a new project pass without a question, asks before adding to an existing one and refuses a
// folder that holds something else. In that last case isExtended is left unset, so it counts only
// when the result is true.
bool TBurnCDForm::ConfirmExtension(const QString& root, bool* isExtended) {
    const ProjectFolder::Place place = ProjectFolder::Look(root);
    if (place == ProjectFolder::Place::Other) {
        Tell(Messages[OtherFolder], root);
        return false;
    }
    *isExtended = place == ProjectFolder::Place::Project;
    if (!*isExtended || ShowMessage(this, {.text = Messages[AppendToProject],
                                           .details = root + '\n' + patientsOf(root + "DICOMDIR").join('\n'),
                                           .type = QMessageBox::Question,
                                           .buttons = QMessageBox::Yes | QMessageBox::No,
                                           .defaultButton = QMessageBox::Yes}) == QMessageBox::Yes)
        return true;
    GetLogger()->Log(LOG_BASIC, exportSource, Messages[CreationAborted]);
    ShowMessage(this, {.text = Messages[CreationAborted]});
    return false;
}

void TBurnCDForm::btnProjectClick() {
    // A relative path, or an empty one, would depend on the program's current folder.
    if (!QDir::isAbsolutePath(edProjectDirectory->text()))
        return Tell(Messages[FolderFailed], edProjectDirectory->text());
    if (!ConfirmPatientData()) return;
    TCDProcNameDialog name(this);
    if (name.ShowModal() != Accepted) return;
    // cleanPath removes doubled slashes and also the last one, so that one is added again:
    // "/data/CD-Projects/" and "A" give "/data/CD-Projects/A/".
    const QString root = QDir::cleanPath(edProjectDirectory->text() + '/' + name.Name()) + '/';
    CreateProject(Target::Folder, root, [this] { AskToClose(); });
}

void TBurnCDForm::CreateProject(Target target, const QString& root, const Then& then) {
    DiscOrder order;
    order.root = root;
    // Only a project folder can be extended. The staging folder is emptied first, and the robot
    // gets a new folder each time.
    if (target == Target::Folder && !ConfirmExtension(root, &order.isExtended)) return;
    GetLogger()->Log(LOG_DEBUG, exportSource, "start preparing data for burn process");
    const TCDBurnSettings& settings = *GetInfo()->GetCDBurnSettings();
    QStringList gone;
    for (const TStudyInfo& ticked : m_studies->Studies()) {
        // The window may have been open for long, so each study is looked up again. It is refused
        // when it has no series or an empty one, when HasAnotherPatient says so, or when it has
        // fewer images than at the time of choosing. More images are no obstacle.
        const TStudyInfo study = WithObjects(ticked);
        if (lacksSeries(study) || HasAnotherPatient(ticked) ||
            imagesOf(study) < m_chosenImages.value(order.studies.size()))
            gone << ShownName(ticked.PatientName) + "  " + FormatDicomDate(study.StudyDate) + "  " +
                        study.StudyDescription;
        // Refused studies are appended too. The size of this list serves as the position in
        // m_chosenImages above, and leaving one out would compare all later studies with the wrong
        // counts.
        order.studies << study;
        // Held while the worker copies. ProjectEnded lets go of them, and so does the refusal
        // below.
        m_uses << Archive::Instance().Use(study.StudyInstanceUID, "burnt");
    }
    // One refused study stops the whole project before anything is copied, so no disc lacks a
    // study without the user's knowledge.
    if (!gone.isEmpty()) {
        m_uses.clear();
        return Tell(ChooseAgainText(), gone.join('\n'));
    }
    order.withPages = m_withPages->isChecked();
    order.withViewer = m_withViewer->isChecked();
    order.withAutorun = settings.EnableCDAutostart;
    order.toLittleEndian = GetInfo()->GetAdditionalSettings()->ExportLittleEndianExplicit;
    order.institution = settings.InstitutionInformation;
    // Widened before the shift: 2048 MB are already 2^31 bytes, one more than an int can hold.
    order.size = qint64(ProjectSize()) << 20;

    *FCancelWasPressed = false;
    LockControls();
    btnCancel->setEnabled(true);
    ShowProgress(JobActionMessages[Preparing], 0);
    const int steps = DiscProject::StepCount(order);
    // Shows each new percent; called by several threads.
    const auto shown = std::make_shared<std::atomic<int>>(0);
    const auto tell = [self = QPointer<TBurnCDForm>(this), steps, shown](int done) {
        // Widened because done * 100 would leave the range of int above 21474836 steps. With 400
        // steps, 300 done give 75 percent.
        const int percent = int(qint64(done) * 100 / steps);
        // exchange returns the former value in one step, so of several threads reporting the same
        // new percent only one posts it. A thousand steps thus send about a hundred events to the
        // window, not a thousand.
        if (shown->exchange(percent) == percent) return;
        // Posted to the application, since the form may be gone by then. Whether it still exists
        // is tested in the UI thread.
        QMetaObject::invokeMethod(
            qApp,
            [self, percent] {
                // A percent that arrives after ProjectEnded must not overwrite the final display.
                if (self && self->m_isWorking) self->ShowPercent(percent);
            },
            Qt::QueuedConnection);
    };
    RunInBackground(
        this,
        [order, tell, isCancelled = FCancelWasPressed, isStaged = target == Target::Disc,
         temp = GetInfo()->TempDir()]() -> DiscOutcome {
            // Leftovers of an earlier disc would be burnt along with the new patient's data, so
            // the work ends here when they cannot be deleted. Other targets are not emptied, as a
            // project folder may hold data that the user wants to extend.
            if (isStaged && QFileInfo::exists(order.root) && !DeleteFolder(order.root, temp))
                return {.result = DiscOutcome::NotEmptied};
            return DiscProject(order, tell, *isCancelled).Create();
        },
        [this, then, isLeaving = target != Target::Folder, studies = m_studies->Studies(),
         files = FilesOf(order.studies)](const auto& outcome) {
            // Holds copies of all it needs. TellArrivedMeanwhile comes first, because the
            // continuation may close the window.
            const auto end = [=, this] {
                TellArrivedMeanwhile(this, studies, files);
                then();
            };
            // A worker that failed without a result counts as FolderFailed, with its problem as
            // the reason.
            ProjectEnded(outcome.ValueOr({DiscOutcome::FolderFailed, outcome.Problem()}), isLeaving, end);
        });
}

// Unlocks the window, reports each kind of trouble by itself and decides whether the way goes on.
// Only a complete project continues unasked. For a disc or the robot, a faulty one with some
// content continues if the user agrees. A project folder just gets the error, since what was
// copied is already in its place.
void TBurnCDForm::ProjectEnded(const DiscOutcome& outcome, bool isLeaving, const Then& then) {
    m_uses.clear();
    btnCancel->setEnabled(false);
    UnlockControls();
    ShowProgress({}, outcome.result == DiscOutcome::Complete ? 100 : 0);
    const auto affected = [this](const QStringList& files) {
        return Messages[AffectedObjects] + '\n' + files.join('\n');
    };
    if (outcome.result == DiscOutcome::NotEmptied) Tell(Messages[CleaningFailed], StagingFolder());
    if (outcome.result == DiscOutcome::FolderFailed) Tell(Messages[FolderFailed], outcome.reason);
    if (!outcome.hasDirectory) Tell(Messages[NoDirectory]);
    bool isWanted = outcome.result == DiscOutcome::Complete;
    if (isLeaving && outcome.result == DiscOutcome::Faulty && !outcome.content.isEmpty())
        isWanted = ShowMessage(this, {.text = TNyLocalize::Localize(
                                          "DiscWithoutThem",
                                          "Some images are missing or damaged. Do you want to create the "
                                          "disc without them?"),
                                      .details = affected(outcome.notCopied),
                                      .type = QMessageBox::Warning,
                                      .buttons = QMessageBox::Yes | QMessageBox::No,
                                      .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
    else if (!outcome.notCopied.isEmpty())
        Tell(Messages[NotCopied], affected(outcome.notCopied));
    if (!outcome.notListed.isEmpty()) Tell(Messages[NotInDirectory], affected(outcome.notListed));
    if (!outcome.alreadyThere.isEmpty()) {
        GetLogger()->Log(LOG_BASIC, exportSource,
                         Messages[AlreadyThere] + ' ' + outcome.alreadyThere.join("; "));
        ShowMessage(this, {.text = Messages[AlreadyThere], .details = outcome.alreadyThere.join('\n')});
    }
    // The way ends here without the continuation, so nothing is burnt and no robot is called. For
    // the robot, the continuation held the RobotProject, whose folder is deleted when it goes.
    if (!isWanted || outcome.isUnchanged) return m_burner->ReadMedium();
    if (GetInfo()->GetCDBurnSettings()->ShowMediaContent) {
        TMediumContentForm content(this);
        content.PassCDContent(outcome.content, m_withPages->isChecked());
        // Modal, so burning waits until the list is closed. Its result is not used, so closing it
        // does not cancel.
        content.ShowModal();
    }
    then();
}

// --------------------------------------------------------------------------------------------------- burning

void TBurnCDForm::btnStartBurnClick() {
    // Asked before the long copying, not after it.
    if (!CDSize1->Fits()) return Tell(Messages[WillNotFit], Messages[TakeMoreSpace]);
    if (!ConfirmPatientData()) return;
    CreateProject(Target::Disc, StagingFolder(), [this] { Burn(); });
}

void TBurnCDForm::Burn() {
    // ProjectEnded has unlocked the window for its messages, so it is locked again for the burn,
    // until Burnt.
    LockControls();
    WatchDiscs(false);
    m_isBurning = true;
    m_isAborting = false;
    btnCancel->setEnabled(true);
    GetLogger()->Log(LOG_BASIC, exportSource, "Starting the burn process.");
    ShowProgress(JobActionMessages[Burning], 0);
    m_burner->Burn(StagingFolder(), CheckAfterBurn->isChecked());
}

void TBurnCDForm::BurnProgress(int percent, int stage) {
    // Drops progress that arrives after Burnt, which has already set the final display.
    if (!m_isBurning) return;
    // A requested abort goes before the stage, or the next signal would replace its text while the
    // drive is still stopping.
    const Job job = m_isAborting ? Aborting
                    : stage == 6 ? FinalizingTrack
                    : stage == 8 ? VerifyingMedium
                                 : Burning;
    ShowProgress(JobActionMessages[job], percent);
}

// Handles three endings. A reason means failure and is told, even after an abort. An abort without
// a reason ends quietly with an empty bar. Only when there is neither does the bar stay full and
// the question about closing follow.
void TBurnCDForm::Burnt(bool isAborted, const QString& reason) {
    m_isBurning = false;
    btnCancel->setEnabled(false);
    UnlockControls();
    WatchDiscs(isVisible());
    const bool isComplete = !isAborted && reason.isEmpty();
    ShowProgress(isComplete ? JobActionMessages[JobFinished] : QString(), isComplete ? 100 : 0);
    // The burn has changed the disc, so its free space and state are read anew.
    m_burner->ReadMedium();
    if (!reason.isEmpty()) return Tell(Messages[BurnFailed], reason);
    if (isAborted) return;
    GetLogger()->Log(LOG_BASIC, exportSource, "Burn Process finished");
    AskToClose();
}

void TBurnCDForm::btnCancelClick() {
    // While the project is prepared no disc is touched, so no question is needed. The worker sees
    // the flag and ends in its own time. The controls stay locked until ProjectEnded.
    if (!m_isBurning) {
        *FCancelWasPressed = true;
        btnCancel->setEnabled(false);
        return lbBurnMessages->setText(JobActionMessages[Aborting]);
    }
    // Signals still arrive while the question is open, so the burn may end before the answer.
    // m_isBurning is therefore tested again afterwards, and a late Yes does nothing.
    if (ShowMessage(this, {.text = Messages[AbortBurning],
                           .type = QMessageBox::Warning,
                           .buttons = QMessageBox::Yes | QMessageBox::No,
                           .defaultButton = QMessageBox::No}) != QMessageBox::Yes ||
        !m_isBurning)
        return;
    // Set before Abort(), so that any progress from then on shows the abort. The window is
    // unlocked by Burnt, not here.
    m_isAborting = true;
    m_burner->Abort();
    btnCancel->setEnabled(false);
    lbBurnMessages->setText(JobActionMessages[Aborting]);
    GetLogger()->Log(LOG_BASIC, exportSource, "Burn process aborted by user");
}

// ------------------------------------------------------------------------------------------------- the robot

bool TBurnCDForm::SetUpRobot() {
    return TRobotSetupForm(this).ShowModal() == Accepted;
}

void TBurnCDForm::btnCarrowClick() {
    // A reference, so values that the setup changes are seen when the address is read below.
    const TCDBurnSettings& settings = *GetInfo()->GetCDBurnSettings();
    const bool isSetUp =
        !settings.CarrowServerIPAddress.isEmpty() && SafeDirectoryExists(settings.CarrowProjectPath);
    if ((!isSetUp && !SetUpRobot()) || !ConfirmPatientData()) return;
    // The connection is tried before anything is copied, in a worker, so the window does not
    // freeze while the robot is silent.
    LockControls();
    RunInBackground(
        this, [address = settings.CarrowServerIPAddress] { return RobotClient::CheckConnection(address); },
        [this, address = settings.CarrowServerIPAddress](const auto& outcome) {
            UnlockControls();
            if (!outcome) return Tell(Messages[RobotFailed], outcome.Problem());
            if (outcome->result == RobotClient::Result::Done) return HandOver(address);
            TellOfRobot(*outcome);
        });
}

// A module that could not be loaded has a text of its own. All other results count as failed
// communication.
void TBurnCDForm::TellOfRobot(const RobotClient::Answer& answer) {
    Tell(Messages[answer.result == RobotClient::Result::NoModule ? NoPerrin : RobotFailed], answer.reason);
}

// Each project has a folder of its own, since the robot reads it later, when its turn comes.
void TBurnCDForm::HandOver(const QString& address) {
    const QDir share(GetInfo()->GetCDBurnSettings()->CarrowProjectPath);
    // The clock in milliseconds, cut to 32 bits, starts again after about 49.7 days, so a number
    // may be in use already. The loop takes the next free one: if 1000 and 1001 exist, it is 1002.
    quint32 number = quint32(QDateTime::currentMSecsSinceEpoch());
    while (share.exists(QString::number(number))) ++number;
    const QString folder = share.absoluteFilePath(QString::number(number)) + '/';
    // Also fails when somebody else has made the same folder since the loop looked.
    if (!share.mkdir(QString::number(number))) {
        GetLogger()->LogError("Carrow subdirectory (" + folder + ") could not be created.", exportSource);
        return Tell(folder + ' ' + Messages[CouldNotBeCreated]);
    }
    // Made only after mkdir has succeeded, so its destructor can never delete a folder that
    // belongs to another project. The lambdas below share it and keep the folder alive between the
    // steps.
    const auto project = std::make_shared<RobotProject>(folder);
    // The robot reads with an account of its own, so the folder gets the share's permissions back.
    const QFile::Permissions permissions = QFile::permissions(folder);
    CreateProject(Target::Robot, folder, [this, address, project, permissions] {
        // Must come before the robot is called, as it may begin to read at once.
        QFile::setPermissions(project->folder, permissions);
        LockControls();
        RunInBackground(
            this,
            [address, project] {
                const RobotClient::Answer answer = RobotClient::Burn(address, project->folder);
                // Set before the answer returns. If Burn throws, it stays false and the folder is
                // deleted.
                project->isTaken = answer.result == RobotClient::Result::Done;
                return answer;
            },
            [this](const auto& answer) {
                UnlockControls();
                if (!answer) return Tell(Messages[RobotFailed], answer.Problem());
                if (answer->result == RobotClient::Result::Done) return AskToClose();
                TellOfRobot(*answer);
            });
    });
}

// --------------------------------------------------------------------------------------------- the window

void TBurnCDForm::LockControls() {
    // A second call while locked does nothing. Locks do not nest, so one UnlockControls is enough.
    if (std::exchange(m_isWorking, true)) return;
    // The list can still be scrolled, and btnCancel keeps its own state, which the callers set.
    DisableControlsExcept({lvBurnStudies, btnCancel, lbBurnMessages, m_percent, m_progress});
}

void TBurnCDForm::UnlockControls() {
    // showEvent calls this without a lock before it, and then nothing changes.
    if (!std::exchange(m_isWorking, false)) return;
    EnableControls();
    // Comes after EnableControls, which does not know the medium. A disc read during the work has
    // only changed m_medium, and here it takes effect.
    btnStartBurn->setEnabled(m_medium.isWritable);
    DriveCombo->setEnabled(DriveCombo->count() > 0);  // drives may have been found meanwhile
}

void TBurnCDForm::ShowProgress(const QString& text, int percent) {
    lbBurnMessages->setText(text);
    ShowPercent(percent);
    // ShowPercent has just written the number, so it is cleared afterwards. An empty text at 100
    // thus leaves a full bar without words.
    if (text.isEmpty()) m_percent->clear();
}

void TBurnCDForm::ShowPercent(int percent) {
    m_progress->setValue(percent);
    m_percent->setText(QString::number(percent) + " %");
}

// Logs the error first and then waits until the user has closed the message. Being void, it can
// stand in a return statement, with which many callers end.
void TBurnCDForm::Tell(const QString& text, const QString& details) {
    GetLogger()->LogError(details.isEmpty() ? text : text + ' ' + details, exportSource);
    ShowMessage(this, {.text = text, .details = details, .type = QMessageBox::Critical});
}

void TBurnCDForm::AskToClose() {
    // Sent before the question, so listeners learn of the finished work even if the window stays
    // open.
    emit Completed();
    const QDateTime now = QDateTime::currentDateTime();
    const FormatSettings formats;
    const QString text = formats.DateToStr(now.date()) + ' ' + formats.TimeToStr(now.time()) + ' ' +
                         Messages[CreationFinished] + '\n' + Messages[CloseDialog];
    // The callers have unlocked the window before this, as done() would refuse to close it
    // otherwise.
    if (ShowMessage(this, {.text = text,
                           .type = QMessageBox::Question,
                           .buttons = QMessageBox::Yes | QMessageBox::No,
                           .defaultButton = QMessageBox::Yes}) == QMessageBox::Yes)
        close();
}

void TBurnCDForm::SelectProjectFolderClick() {
    QString folder = edProjectDirectory->text();
    // The added "/" keeps the path in the form of usualFolder(), with which done() compares it:
    // "D:/Discs" becomes "D:/Discs/". If no folder is chosen, the field keeps its text.
    if (SelectFolder(TNyLocalize::Localize("ProjectFolder", "Project folder"), {}, folder))
        edProjectDirectory->setText(folder.endsWith('/') ? folder : folder + '/');
}
