/*
 * Runs the window in which pictures from several sources are collected for one patient before they
 * are stored. Files, drops, scans, photographs and video stills go to m_queue; what it has staged
 * comes back to AddThumbnail, which puts it in FImageList, and a change of the current row leads
 * to ShowItem, which swaps the contents of the fields. SetStudy binds the window to a study and
 * remembers its patient in m_whose, with which later typing is compared. FormShow begins a session
 * and FormClose clears it. After a change of state UpdateTexts must run, since it renews the
 * title, the buttons and the commands.
 */
#include "import/Import2DcmForm.h"

#include <QApplication>
#include <QDropEvent>
#include <QFileInfo>
#include <QLabel>
#include <QMimeData>
#include <QPushButton>
#include <QScrollArea>
#include <QStandardPaths>
#include <QTimer>
#include <QUrl>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Dates.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"
#include "import/DIFrameVet.h"
#include "import/ImportDialogs.h"
#include "import/KeptFiles.h"
#include "import/ScanFolder.h"
#include "import/ScannerLink.h"
#include "import/StagedFiles.h"
#include "import/StagedPreview.h"
#include "import/StagingQueue.h"
#include "import/VideoCapture.h"
#include "network/forms/WorklistBrowserForm.h"
#include "platform/Folders.h"
#include "platform/Rights.h"
#include "ui/CommandTable.h"
#include "ui/DialogParts.h"
#include "ui/FileDialogs.h"
#include "ui/MessageDialog.h"
#include "ui/NyToolPanel.h"
#include "ui/controls/DateField.h"
#include "ui/controls/SmallControls.h"
#include "ui/controls/ToolBar.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

constexpr int dataWidth = 432, stripHeight = 112, toolHeight = 67;
constexpr int lastOfOthers = 90;  // imported series begin at 91 when no series of the study has a number

// Indexes into Messages. UpdateLanguage fills that list with two empty lines first, so these
// numbers and the order of its lines must change together.
enum Text { PendingImages = 2, DeleteImages = 3, WrongRawSettings = 4 };

QString fileFilter() {
    // The endings are filled in after the translation, so a translated text must keep its "%s".
    // With the endings "a" and "b" the first group becomes "*.a *.b *.raw *.pdf".
    return TNyLocalize::Localize("ImportFileTypes",
                                 "Supported (%s);;JPEG-Image (*.jpg *.jpeg);;Bitmap (*.bmp);;TIFF-Image "
                                 "(*.tiff *.tif);;RAW-Image (*.raw);;PDF Document (*.pdf);;DICOM (*)")
        .replace("%s", "*." + PictureEndings().join(" *.") + " *.raw *.pdf");
}

QString localFile(const QUrl& url) {
    return url.toLocalFile();
}

bool isStored(const QString& study) {
    return !study.isEmpty() && Archive::Instance().Row(study).has_value();
}

int highestSeries(const QString& study) {
    // A study that is not in the archive starts from 0. For a stored one the archive's next number
    // less one is the highest in use: a next number of 5 gives 4, while a next number of 1 gives 0
    // and so falls back to 90.
    if (!isStored(study)) return 0;
    const int highest = Archive::Instance().NextSeriesNumber(study) - 1;
    return highest > 0 ? highest : lastOfOthers;
}

QStringList filesOf(const QMimeData& data) {
    QStringList files;
    // A URL that is not a local file turns into an empty path, so it fails the test for a file
    // just as a folder does.
    for (const QUrl& url : data.urls())
        if (QFileInfo(localFile(url)).isFile()) files << localFile(url);
    return files;
}

}  // namespace

TImport2DcmForm::TImport2DcmForm(QWidget* AOwner)
    : TNyForm(AOwner),
      FImageList(new StagingModel(this)),
      m_list(new StagingList(FImageList)),
      m_queue(new StagingQueue(GetInfo()->SpoolerDir() + "Import/", this)),
      m_spooler(GetInfo()->SpoolerDir() + "Import/"),
      m_converter(GetInfo()->ConverterDir() + "Import/") {
    setWindowTitle("Create DICOM images");
    setMinimumSize(1024, 540);
    resize(1400, 980);
    setAcceptDrops(true);
    SetCloseOnEscape(false);
    m_folder = QStandardPaths::writableLocation(QStandardPaths::PicturesLocation);
    m_preview = new StagedPreview(FImageList, this);
    const QString lists = GetInfo()->CommonAppDataDir();
    FDIFrame = GetInfo()->IsVetVersion() ? static_cast<TDIFrameCustom*>(new TDIFrameVet(lists))
                                         : new TDIFrameHuman(lists);
    m_scanner = new ScannerLink(this);
    m_scanFolder = new ScanFolder(this);
    AddCommands();

    TNyToolPanel* tools = m_preview->MakeToolPanel();
    tools->setFixedHeight(toolHeight);
    auto* left = new QVBoxLayout;
    left->setSpacing(0);
    left->addWidget(MakeSources());
    left->addWidget(m_preview, 1);
    left->addWidget(tools);
    left->addWidget(MakeLine());
    left->addWidget(FDIFrame->Image);
    FDIFrame->Image->show();
    auto* all = new QHBoxLayout(this);
    all->setContentsMargins(0, 0, 0, 0);
    all->setSpacing(0);
    all->addLayout(left, 1);
    all->addWidget(MakeLine(Qt::Vertical));
    all->addWidget(MakeData());

    connect(m_list->selectionModel(), &QItemSelectionModel::currentChanged, this,
            [this](const QModelIndex& item) { ShowItem(item.row()); });
    connect(FImageList, &QAbstractItemModel::rowsMoved, this, &TImport2DcmForm::UpdateTexts);
    connect(m_list, &StagingList::DeleteWanted, this, [this](int row) { DeleteItem(FImageList->Item(row)); });
    connect(m_queue, &StagingQueue::Staged, this, &TImport2DcmForm::AddThumbnail);
    connect(m_queue, &StagingQueue::Failed, this, &TImport2DcmForm::StagingFailed);
    connect(m_queue, &StagingQueue::Emptied, this, &TImport2DcmForm::StagingEnded);
    connect(m_scanner, &ScannerLink::Changed, this, &TImport2DcmForm::UpdateTexts);
    connect(m_scanner, &ScannerLink::Scanned, this, [this](const QStringList& files) {
        // The first page that arrives in the list is shown; AddThumbnail resets the mark, so the
        // following pages do not take the selection.
        m_showsNext = true;
        for (const QString& file : files) m_queue->Add(file, true);
        UpdateTexts();
    });
    connect(m_scanner, &ScannerLink::Failed, this, [this](const QString& problem) {
        if (problem.isEmpty()) return;
        ShowMessage(this,
                    {.text = TNyLocalize::Localize("ImportNotScanned", "The page could not be scanned."),
                     .details = problem,
                     .type = QMessageBox::Warning});
    });
    connect(m_scanFolder, &ScanFolder::Arrived, this,
            [this](const QString& file) { m_queue->Add(m_photographs->Take(file), true); });
    connect(m_scanFolder, &ScanFolder::Looked, this, [this] {
        // When all pictures of a failed import were deleted, those that were held are the next patient's.
        if (!m_result && !m_isStored && IsIdle()) m_scanFolder->Release();
        UpdateTexts();
    });
    connect(m_preview, &StagedPreview::EditingEnded, this, &TImport2DcmForm::UpdateTexts);
    connect(FDIFrame, &TDIFrameCustom::WorklistImportClicked, this, &TImport2DcmForm::WorklistImportClicked);
    connect(FDIFrame, &TDIFrameCustom::Cleared, this, [this] { SetStudy({}); });
    // The title follows every keystroke, but the patient is compared with the former one when a
    // field is finished. An ID that is half typed would otherwise pass for another patient's and
    // clear the study.
    for (QLineEdit* edit : FDIFrame->findChildren<QLineEdit*>()) {
        connect(edit, &QLineEdit::textChanged, this, &TImport2DcmForm::UpdateTexts);
        connect(edit, &QLineEdit::editingFinished, this, &TImport2DcmForm::ForgetStudyOfAnother);
    }
    UpdateLanguage();
    FormCreate();
}

TImport2DcmForm::~TImport2DcmForm() {
    hide();  // the field with the focus still reports its end of editing
    FDIFrame->PrepareDestruction();
    delete m_preview;  // before the window's command table, which has the preview's commands
    m_preview = nullptr;
}

// ------------------------------------------------------------------------------------------------- window

void TImport2DcmForm::AddCommands() {
    // The `enabled` functions read the state of the window at the moment they are called.
    // UpdateTexts asks for this through Refresh, so code that changes the scanner, the queue or
    // the list has to end in UpdateTexts, or buttons keep their old state.
    CommandTable& table = *Commands();
    table.Add({.names = {"LoadFromFileBtn"},
               .caption = "Open File",
               .icon = "folder-open",
               .key = QKeySequence::Open,
               .run = [this] { LoadFromFileBtnClick(); }});
    table.Add({.names = {"TwainBtn"},
               .caption = "Scan",
               .hint = "Scan pages. Right click: choose the scanner",
               .icon = "scanner",
               .run = [this] { TwainBtnClick(); },
               .enabled = [this] { return !m_scanner->IsScanning(); }});
    table.AddMenu("ScannerPopup", "Scan", {}, true);
    table.Add({.names = {"miSelectScanner"},
               .caption = "Choose the scanner...",
               .menu = "ScannerPopup",
               .run = [this] { m_scanner->SelectSource(); },
               .enabled = [this] { return !m_scanner->IsScanning(); }});
    table.Add({.names = {"CaptureBtn"},
               .caption = "Capture",
               .hint = "Still pictures of a video source",
               .icon = "capture",
               .run = [this] { CaptureBtnClick(); },
               .enabled = [this] { return HasVideoCapture() && !IsConverting(); }});
    table.Add({.names = {"DeleteBtn"},
               .caption = "Delete all",
               .hint = "Delete all Files",
               .icon = "delete",
               .run = [this] { DeleteBtnClick(); },
               .enabled = [this] { return FImageList->rowCount() > 0; }});
}

QWidget* TImport2DcmForm::MakeSources() {
    auto* sources = new TToolBar(*Commands(), {"LoadFromFileBtn", "TwainBtn", "CaptureBtn"});
    for (auto* button : sources->findChildren<QToolButton*>("TwainBtn")) {
        SetCornerMenu(button, Commands()->Menu("ScannerPopup"));
        button->setContextMenuPolicy(Qt::CustomContextMenu);
        connect(button, &QWidget::customContextMenuRequested, m_scanner, &ScannerLink::SelectSource);
    }
    auto* deletion = new TToolBar(*Commands(), {"DeleteBtn"});
    for (QWidget* button : deletion->findChildren<QToolButton*>("DeleteBtn")) {
        // The drop itself is handled in eventFilter, which is installed on the next line; a click
        // still runs DeleteBtnClick for the whole list.
        button->setAcceptDrops(true);  // deletes only the thumbnail that is dropped on it
        button->installEventFilter(this);
    }
    auto* strip = new QWidget;
    strip->setFixedHeight(stripHeight);
    auto* row = new QHBoxLayout(strip);
    row->setContentsMargins(8, 0, 8, 0);
    row->setSpacing(8);
    row->addWidget(sources, 0, Qt::AlignVCenter);
    row->addWidget(MakeLine(Qt::Vertical));
    row->addWidget(m_list, 1);
    row->addWidget(deletion, 0, Qt::AlignVCenter);
    return strip;
}

QWidget* TImport2DcmForm::MakeData() {
    auto* area = new QScrollArea;
    area->setWidget(FDIFrame);
    area->setWidgetResizable(true);
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_notice = MakeLabel("warning");
    m_notice->setWordWrap(true);
    m_notice->setContentsMargins(16, 8, 16, 8);
    m_notice->hide();

    CloseBtn = new QPushButton("Close");
    CloseBtn->setObjectName("CloseBtn");
    CloseBtn->setToolTip("Close Import Dialog");
    Imp2DCMBtn = new QPushButton("Import in local database");
    Imp2DCMBtn->setObjectName("Imp2DCMBtn");
    Imp2DCMBtn->setProperty("main", true);
    // Enter must not store a patient half typed.
    for (QPushButton* button : {CloseBtn, Imp2DCMBtn}) button->setAutoDefault(false);
    connect(CloseBtn, &QPushButton::clicked, this, &QWidget::close);
    connect(Imp2DCMBtn, &QPushButton::clicked, this, &TImport2DcmForm::OnImport2DCMClick);
    auto* buttons = new QHBoxLayout;
    buttons->setContentsMargins(16, 12, 16, 12);
    buttons->setSpacing(8);
    buttons->addWidget(CloseBtn, 1);
    buttons->addWidget(Imp2DCMBtn, 1);

    auto* column = new QWidget;
    column->setFixedWidth(dataWidth);
    auto* layout = new QVBoxLayout(column);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(area, 1);
    layout->addWidget(m_notice);
    layout->addWidget(MakeLine());
    layout->addLayout(buttons);
    return column;
}

void TImport2DcmForm::InitializeVariables() {
    if (TAppForms* forms = GetInfo()->GetApplicationsForms()) FFormSizePos = &forms->ImportForm;
}

void TImport2DcmForm::InitializeControls() {
    // The setting counts from 1 and the list from 0: a stored 1, 2 or 3 selects entry 0, 1 or 2. A
    // value outside the range goes to the nearest end, so 0 selects entry 0 and 7 selects entry 2.
    // FormClose writes the index back plus one.
    FDIFrame->cbDependencies->setCurrentIndex(
        qBound(0, GetInfo()->GetAdditionalSettings()->ImageSplitMode - 1, 2));
}

void TImport2DcmForm::UpdateLanguage() {
    TNyForm::UpdateLanguage();
    Messages = LocalizeLines(
        objectName(), "Messages",
        {"", "",
         "You have imported images pending that haven't been saved or forwarded. Proceeding will "
         "delete those images. Do you want to close?",
         "Do you want to delete all imported images?",
         "Wrong image settings specified for raw file import."});
    // The title, the heading and the state of the fields are put together at run time, so they are
    // made again from the texts of the new language.
    UpdateTexts();
}

// Joins the name, the ID and the date of birth, leaving out what is empty; with no patient the
// result is empty. "Doe, " without a first name becomes "Doe". The text is more than a caption: it
// is given to the kept files as their owner and compared with m_calledFor and with the owner of
// left files, so a change of its form would stop them from matching.
QString TImport2DcmForm::PatientText() const {
    QStringList names = PNToDisplayName(FDIFrame->PatientName()).split(", ");
    names.removeAll({});
    QStringList parts = {names.join(", "), FDIFrame->PatientID(), FDIFrame->dtpBirth->text()};
    parts.removeAll({});
    return parts.join("   ");
}

// Updates the texts in the window and its title. The title names the patient, so that he can be read even
// when another window covers the form.
void TImport2DcmForm::UpdateTexts() {
    const QString title =
        TNyLocalize::Localize(objectName(), objectName() + ".Caption", "Create DICOM images");
    const QString patient = PatientText();
    // The owner is renewed at each change, so pictures left behind by a cut-off import carry the
    // patient who was on the screen last. Without a watched folder there is no m_photographs.
    for (const auto* kept : {&m_photographs, &m_scans})
        if (*kept) (*kept)->SetOwner(patient);
    setWindowTitle(patient.isEmpty() ? title : title + " - " + patient);

    // Without a current item the row is -1, so `shown` is 0 and the heading has no numbers.
    const int count = FImageList->rowCount(), shown = m_list->currentIndex().row() + 1;
    QString heading = TNyLocalize::Localize("ImportImage", "Image");
    if (shown > 0) heading = TNyLocalize::Localize("ImportImageOf", "Image %1 of %2").arg(shown).arg(count);
    if (const int waiting = m_queue->Waiting())
        heading +=
            "   " + TNyLocalize::Localize("ImportConverting", "(%1 more are being converted)").arg(waiting);
    FDIFrame->Image->SetHeading(heading);
    // The fields stay open while no picture is shown, because AddThumbnail gives the first picture
    // what was typed before it came. They are closed for a document.
    FDIFrame->Image->setEnabled(!m_preview->Shown() || !m_preview->Shown()->staged.isDocument);
    FDIFrame->MarkMissing(count > 0);
    Imp2DCMBtn->setEnabled(count > 0 && !IsConverting() && !m_run);
    if (m_result) m_result->AllowNextStudy(IsIdle());
    Commands()->Refresh();
}

void TImport2DcmForm::showEvent(QShowEvent* event) {
    // A spontaneous event comes from the window system, for example when a minimized window is
    // restored. FormShow must not run then, nor while there are items: it empties the spooler
    // folder, where the staged files are.
    if (!event->spontaneous() && !HasItems()) FormShow();
    TNyForm::showEvent(event);
}

void TImport2DcmForm::FormShow() {
    for (const QString& folder : {m_spooler, m_converter}) {
        if (!CreateDirectoryLogged(folder))
            GetLogger()->LogError("Could not create \"" + folder + "\". File conversion will fail.",
                                  "Import");
        // What a former session has left in the working folders goes before new files are staged
        // there.
        DeleteFilesInFolder(folder, "*", false);
    }
    m_notice->hide();
    m_scanner->Open();
    m_scanFolder->Start(GetInfo()->GetTwainSettings()->ImageFolderToScan);
    if (!m_scanFolder->Folder().isEmpty())
        m_photographs = std::make_unique<KeptFiles>(m_scanFolder->Folder());
    const QString scans = Folders::personal() + "Scans/";
    Rights::makePersonalFolder(scans);
    m_scans = std::make_unique<KeptFiles>(scans);
    // A study or a patient can have been loaded before the window is shown; its date is kept.
    // Today is set only for an empty form.
    if (ImportStudyUID.isEmpty() && FDIFrame->Patient().IsEmpty())
        FDIFrame->SetStudyDate(QDate::currentDate());
    FDIFrame->setFocus();
    UpdateTexts();
    // The list is emptied before the call, since OpenFiles itself adds to it while the window is
    // hidden.
    OpenFiles(std::exchange(m_waitingFiles, {}));
    QTimer::singleShot(0, this, &TImport2DcmForm::OfferLeftFiles);  // when the window is on the screen
}

// Offers the pictures of an import that was cut off, by a power failure or the end of the session. While the
// window is open for one patient, those of others are not offered: they would be stored as his.
void TImport2DcmForm::OfferLeftFiles() {
    // Collected anew at each use. A question lets the window be closed meanwhile, and FormClose
    // deletes both objects, so pointers kept from before the question could dangle.
    const auto places = [this] {
        QList<KeptFiles*> kept{m_photographs.get(), m_scans.get()};
        kept.removeAll(nullptr);
        return kept;
    };
    QList<LeftFiles> imports;
    for (const KeptFiles* kept : places())
        for (const LeftFiles& left : kept->Left()) {
            // One import can have left files in both folders. They are offered as one entry with
            // the counts added: 3 photographs and 2 scans make one question about 5 pictures.
            const auto same = std::find_if(imports.begin(), imports.end(), [&](const LeftFiles& other) {
                return other.IsOfSameImport(left);
            });
            same == imports.end() ? void(imports << left) : void(same->count += left.count);
        }
    for (const LeftFiles& left : std::as_const(imports)) {
        // The answer to the question before can have come after the window was closed.
        if (!isVisible()) return;
        if (const QString patient = PatientText(); !patient.isEmpty() && patient != left.whose) continue;
        QStringList whose{left.whose, FormatSettings().DateToStr(left.day)};
        whose.removeAll({});
        const Message question{
            .text = TNyLocalize::Localize("ImportLeft",
                                          "The last import has ended before all pictures were stored. Do you "
                                          "want to import the others now?"),
            .details = whose.join("   ") + '\n' +
                       FillPlaceholders(TNyLocalize::Localize("ImportLeftCount", "Pictures: %d"),
                                        {QString::number(left.count)}),
            .type = QMessageBox::Question,
            .buttons = QMessageBox::Yes | QMessageBox::No,
            .defaultButton = QMessageBox::No,
            .captions = {TNyLocalize::Localize("ImportLeftNow", "Import now"),
                         TNyLocalize::Localize("ImportLeftLater", "Later")}};
        if (ShowMessage(this, question) != QMessageBox::Yes) continue;
        for (KeptFiles* kept : places())
            for (const QString& file : kept->TakeLeft(left)) m_queue->Add(file, true);
        return UpdateTexts();  // offers no further import: it may be of another patient
    }
}

bool TImport2DcmForm::HasItems() const {
    return FImageList->rowCount() > 0 || m_queue->Waiting() > 0;
}

bool TImport2DcmForm::IsConverting() const {
    // Three kinds of work hold back the import: files waiting in the queue, objects whose patients
    // are still being read in the background, and a picture that is being edited.
    return m_queue->Waiting() > 0 || m_reading > 0 || m_preview->IsEditing();
}

bool TImport2DcmForm::IsScanning() const {
    return m_scanner->IsScanning() || m_scanFolder->IsExpecting();
}

bool TImport2DcmForm::IsIdle() const {
    // Stricter than an empty list: a running import, a background reading or a scan can still
    // bring pictures or need the present patient.
    return !HasItems() && !m_run && m_reading == 0 && !IsScanning();
}

bool TImport2DcmForm::IsUnused() const {
    // The window counts as unused when nothing is in it or on its way, no dialog other than itself
    // is open, and the fields are empty or still show just what the last call filled in. Once the
    // user has changed the name, the ID or the date of birth, the text differs from m_calledFor
    // and the window is in use.
    const QWidget* dialog = QApplication::activeModalWidget();
    return IsIdle() && (!dialog || dialog == this) &&
           (PatientText().isEmpty() || PatientText() == m_calledFor);
}

// Whether the fields still show the patient of the last study after "Next study". Pictures that have come
// since are the next patient's.
bool TImport2DcmForm::IsNextUnnamed() const {
    const PatientKey shown = FDIFrame->Patient();
    return m_isNextStudy && shown.id == m_whose.id && shown.name == m_whose.name;
}

bool TImport2DcmForm::IsFree() const {
    const QWidget* dialog = QApplication::activeModalWidget();
    // While m_result is open it is the dialog on top, so it takes the place of this window in the
    // test. Otherwise the window is free when it is unused, or when it still shows the last
    // patient after "Next study"; in that second case pictures may already be waiting.
    if (m_result) return IsIdle() && (!dialog || dialog == m_result);
    const bool isReady = !m_run && m_reading == 0 && (!dialog || dialog == this);
    return IsUnused() || (isReady && IsNextUnnamed());
}

bool TImport2DcmForm::FormCloseQuery() {
    // A running import cannot be interrupted by closing, and no question is asked.
    if (m_run) return false;
    m_scanFolder->ListFiles();  // a photograph of the last seconds is this patient's, too
    if (!HasItems() && !IsScanning()) return true;
    const QString scanRuns =
        TNyLocalize::Localize("ImportScanRuns", "Pictures are still arriving. Do you want to close?");
    return MayDelete(HasItems() ? Messages[PendingImages] : scanRuns, QMessageBox::Warning);
}

// Asks before the pictures in the list are deleted. Photographs that come meanwhile do not join them.
bool TImport2DcmForm::MayDelete(const QString& question, QMessageBox::Icon type) {
    // The question runs its own event loop, in which the folder would go on reporting files.
    // Continue must follow whatever the answer is.
    m_scanFolder->Stop();
    const auto answer = ShowMessage(this, {.text = question,
                                           .type = type,
                                           .buttons = QMessageBox::Yes | QMessageBox::No,
                                           .defaultButton = QMessageBox::No});
    m_scanFolder->Continue();
    return answer == QMessageBox::Yes;
}

void TImport2DcmForm::done(int result) {
    // When the user refuses, nothing has been touched yet. Otherwise the session is cleared before
    // the base class ends the dialog.
    if (!FormCloseQuery()) return;
    FormClose();
    TNyForm::done(result);
}

void TImport2DcmForm::FormClose() {
    // Background readings of this session carry the old number, so OfferObjects drops their
    // answers. Such an answer returns before it counts m_reading down, which is why the counter is
    // set to 0 here.
    ++m_import;
    m_reading = 0;
    m_calledFor.clear();
    m_offered.invalidate();
    m_scanFolder->ListFiles();  // more can have come while the question was open
    // Photographs that still come are offered to the next window as this patient's.
    if (!PatientText().isEmpty() && !IsNextUnnamed())
        for (const QString& file : m_scanFolder->Expected()) m_photographs->Take(file);
    // Watching ends before m_photographs is deleted below, because the handler of Arrived uses it
    // without a test.
    m_scanFolder->Start({});
    m_scanner->Close();
    DeleteAll();
    DeleteFilesInFolder(m_converter, "*", false);
    m_photographs.reset();
    m_scans.reset();
    m_preview->Reset();
    m_isStored = false;
    FOriginalCharacterSet.clear();
    FDIFrame->SwitchStudyLevelTags(true);
    FDIFrame->ClearInputMaskContent();
    // SetStudy copies the patient of the fields into m_whose, so the fields have to be empty by
    // now.
    SetStudy({});
    GetInfo()->GetAdditionalSettings()->ImageSplitMode = FDIFrame->cbDependencies->currentIndex() + 1;
}

// -------------------------------------------------------------------------------------------------- study

void TImport2DcmForm::LoadStudyInformations(const TStudyInfo& study) {
    // The fields are filled first: AddTo calls SetStudy, which reads the patient from them. The
    // overload for a file keeps the same order.
    FDIFrame->ShowStudy(study);
    AddTo(study.StudyInstanceUID);
}

void TImport2DcmForm::TakeCall(const TStudyInfo& patient) {
    if (m_result) {
        // The result dialog is still open, so the patient is put by in m_call and the dialog is
        // ended as if "Next study" had been chosen.
        m_call = patient;
        return m_result->done(TImportInfoDialog::NextStudy);
    }
    const Message question{.text = TNyLocalize::Localize("ImportAreOf", "Are the new pictures of %s?")
                                       .replace("%s", PNToDisplayName(patient.PatientName)),
                           .type = QMessageBox::Question,
                           .buttons = QMessageBox::Yes | QMessageBox::No,
                           .defaultButton = QMessageBox::No};
    // After "Next study" pictures can be of the former patient, too, whom the window still shows.
    const bool isUnclear =
        IsNextUnnamed() && !IsIdle() && AreDifferent(m_whose, {patient.PatientID, patient.PatientName});
    if (isUnclear && ShowMessage(this, question) != QMessageBox::Yes) return;
    // The open window can have texts for a picture of the last call's patient.
    if (!m_preview->Shown()) FDIFrame->Image->Clear();
    LoadStudyInformations(patient);
    // Taken after the fields were filled. As long as PatientText still equals this text and no
    // picture has come, IsUnused holds, and a further call can replace the patient without the
    // user having lost any work.
    m_calledFor = PatientText();
    // Pictures offered after this call are a new matter: the next offer asks, even if the last one
    // was accepted a moment ago.
    m_offered.invalidate();
}

void TImport2DcmForm::LoadStudyInformations(const QString& filename) {
    const TdcmHdrObj file(filename);
    FDIFrame->ShowFile(file);
    AddTo(file.ReadTagValue(Tag::StudyInstanceUID));
}

void TImport2DcmForm::AddTo(const QString& studyUid) {
    SetStudy(studyUid);
    // A study can have a UID without being in the archive. Its study fields stay open for input;
    // those of a stored study are switched off, and ForgetStudyOfAnother then leaves the study
    // alone.
    m_isStored = isStored(studyUid);
    FDIFrame->SwitchStudyLevelTags(!m_isStored);
    UpdateTexts();
}

// Binds the window to a study, or to none with an empty UID. The fields must already show the
// patient, because m_whose is read from them and later serves as the measure for what the user
// types. The marks for "next patient" are reset, so a caller that needs one sets it afterwards.
// Photographs that were held back are released.
void TImport2DcmForm::SetStudy(const QString& studyUid) {
    ImportStudyUID = studyUid;
    FSeriesNumber = highestSeries(studyUid);
    m_whose = FDIFrame->Patient();
    m_isNext = m_isNextStudy = m_hadFamilyName = false;
    m_scanFolder->Release();
}

// Forgets the study of a worklist order, of another program's call or of the last import, and all that came
// with its patient, when the user has typed another patient since.
void TImport2DcmForm::ForgetStudyOfAnother() {
    PatientKey typed = FDIFrame->Patient();
    // A new name with the same ID is a correction. After "Next study" it is the next patient, whose ID is not
    // typed yet.
    if (m_isNext && typed.id == m_whose.id) typed.id.clear();
    // Nothing is forgotten for a stored study, when no patient is known yet, or while the fields
    // are empty.
    if (m_isStored || m_whose.IsEmpty() || typed.IsEmpty() || !AreDifferent(m_whose, typed)) return;
    // Read before ForgetFormerPatient changes the fields and set after SetStudy, which resets the
    // mark to false.
    const bool hadFamilyName = FDIFrame->HasFamilyName();
    FDIFrame->ForgetFormerPatient(typed);
    SetStudy({});
    m_hadFamilyName = hadFamilyName;
    m_whose = {};  // all that is left was typed
}

void TImport2DcmForm::WorklistImportClicked() {
    TWorklistBrowserForm* worklist = TWorklistBrowserForm::GetInstance();
    worklist->CenterInRect(GetAbsoluteClientRect());
    if (worklist->ShowModal() != QDialog::Accepted) return;
    const TWorklistSettings& settings = GetInfo()->GetDicomSettings()->Worklist;
    const TStudyInfo& entry = worklist->SelectedWorklistStudy();
    FDIFrame->ShowWorklistEntry(entry, settings);
    // The UID of the entry is used only when the settings say so. With an empty UID the window has
    // the patient but no study, and series are counted from 0.
    SetStudy(settings.QueryStudyUID ? entry.StudyInstanceUID : QString());
    UpdateTexts();
}

// --------------------------------------------------------------------------------------------------- list

void TImport2DcmForm::LoadFromFileBtnClick() {
    const QStringList files =
        OpenFileNames(this, TNyLocalize::Localize("ImportOpenFiles", "Open pictures and documents"), m_folder,
                      fileFilter());
    if (files.isEmpty()) return;
    m_folder = QFileInfo(files.first()).path();
    OpenFiles(files);
}

// Sorts files into three groups: pictures and PDF files that can be imported go straight to the
// queue, raw files need their layout from the user first, and all others are collected in
// `objects`, so that OfferObjects can ask about them once. While the window is hidden the files
// wait for FormShow.
void TImport2DcmForm::OpenFiles(const QStringList& files) {
    if (!isVisible()) {
        m_waitingFiles << files;
        return;
    }
    m_problems.clear();
    m_showsNext = !files.isEmpty();
    // The answer to the raw dialog can count for the rest of this batch, a refusal as well: with
    // three raw files and "for all" chosen at the first, one dialog is shown, and after Cancel all
    // three are skipped. The size of each accepted file is still checked against the settings.
    bool isRemembered = false, isAccepted = false;
    QStringList objects;
    for (const QString& file : files) {
        if (!IsRawFile(file)) {
            IsImportable(file) ? m_queue->Add(file) : objects.append(file);
            continue;
        }
        if (!m_raw) m_raw = new TRawImageForm(this);
        if (!isRemembered) {
            m_raw->SetFile(file);
            isAccepted = m_raw->ShowModal() == QDialog::Accepted;
            isRemembered = m_raw->IsForAllItems();
        }
        if (!isAccepted) continue;
        if (m_raw->ValidImageSettings(file))
            m_queue->Add(file, false, m_raw->Layout());
        else
            ShowMessage(this, {.text = Messages[WrongRawSettings],
                               .details = QFileInfo(file).fileName(),
                               .type = QMessageBox::Warning,
                               .topMost = true});
    }
    // The choice ends with the batch; the next raw files bring up the dialog again.
    if (m_raw) m_raw->ForgetAllItems();
    if (!objects.isEmpty()) OfferObjects(objects);
    UpdateTexts();
}

// Asks whether to take pictures from another program. Programs send them one by one, so the answer counts for
// all that come while the question is shown, or soon after. Pictures that come soon after the one that has
// opened the window need no question.
void TImport2DcmForm::OfferFiles(const QStringList& files) {
    constexpr int together = 5000;  // ms
    // Added before the test, so that files which come during the question are in the list when it
    // is answered. The call that asked takes them all out below.
    m_offers << files;
    if (m_isAsking) return;
    const bool opens = !isVisible();
    if (opens) {
        m_takesOffers = true;
        m_offered.start();
    }
    // The clock starts again with every offer that gets through. With offers at 0, 3 and 7 seconds
    // the last two need no question, since neither gap exceeds 5 seconds; one at 13 seconds comes
    // 6 seconds after the last and asks.
    if (!m_offered.isValid() || m_offered.hasExpired(together)) {
        const QString patient = PatientText();
        const Message question{
            .text = patient.isEmpty() ? TNyLocalize::Localize("ImportAddToThese", "Add to these pictures?")
                                      : TNyLocalize::Localize("ImportAddTo", "Add to the pictures of %s?")
                                            .replace("%s", patient),
            .details = QFileInfo(files.value(0)).fileName(),
            .type = QMessageBox::Question,
            .buttons = QMessageBox::Yes | QMessageBox::No,
            .defaultButton = QMessageBox::No};
        m_isAsking = true;
        // An unused window without a patient takes the files without asking, because the second
        // part is not evaluated then.
        m_takesOffers = (IsUnused() && patient.isEmpty()) || ShowMessage(this, question) == QMessageBox::Yes;
        m_isAsking = false;
    }
    m_offered.start();
    const QStringList offers = std::exchange(m_offers, {});
    // If the window was closed during the question the files are dropped. If this offer is the one
    // that opens it, OpenFiles keeps them until the window is shown.
    if (m_takesOffers && (opens || isVisible())) OpenFiles(offers);
}

// Asks about images that have a patient already: they are rarely meant to get another one.
void TImport2DcmForm::OfferObjects(const QStringList& files) {
    // Counted until the answer is back. IsConverting holds meanwhile, so the import button stays
    // off and no picture can miss its import.
    ++m_reading;
    const auto take = [this, files, import = m_import](const QMap<QString, PatientKey>& patients) {
        if (import != m_import) return;  // the window has been closed meanwhile
        --m_reading;
        // Reduces the files to the patients that differ from each other, so ten images of one
        // patient make one entry. Both the question and the rule below work on this list.
        QList<PatientKey> different;
        for (const PatientKey& patient : patients)
            if (std::none_of(different.begin(), different.end(),
                             [&](const PatientKey& known) { return !AreDifferent(known, patient); }))
                different << patient;
        bool isTaken = false;
        if (!different.isEmpty() && OnTakeOver) {
            const Message question{
                .text = TNyLocalize::Localize("ImportTakeOver",
                                              "These are images of %s. Take them over as they are?")
                            .replace("%s", NamesOf(different)),
                .type = QMessageBox::Question,
                .buttons = QMessageBox::Yes | QMessageBox::No,
                .defaultButton = QMessageBox::Yes};
            isTaken = ShowMessage(this, question) == QMessageBox::Yes;
            // The window can have been closed during the question as well, and this session's
            // queue is gone then.
            if (import != m_import) return;
        }
        // Files without a patient go to the queue in any case. Those with one join them if the
        // user did not take them over and they are all of one patient. Take 2 files without and 3
        // with the same patient: "Yes" queues 2 and hands over 3, "No" queues all 5. Were the 3 of
        // two patients, "No" would queue just the 2.
        for (const QString& file : files)
            if (!patients.contains(file) || (!isTaken && different.size() == 1)) m_queue->Add(file);
        UpdateTexts();
        if (isTaken) OnTakeOver(patients.keys());
    };
    RunInBackground(
        this, [files] { return PatientsOf(files); },
        [take](const auto& outcome) { take(outcome.ValueOr()); });
}

void TImport2DcmForm::AddThumbnail(const StagedFile& file) {
    // Brings the values of the shown picture up to date first, since the new one copies from them.
    UpdatePropertiesOfCurrentImage();
    auto item = std::make_shared<TImportThumb>();
    item->staged = file;
    // A new picture gets the body part and the description of the picture on the screen. Side, markers and
    // dose belong to one picture alone. The first picture gets all that was typed before it came.
    if (const ImportThumbPtr& shown = m_preview->Shown()) {
        item->values.BodyPart = shown->values.BodyPart;
        item->values.Description = shown->values.Description;
    } else {
        FDIFrame->Image->TakeInto(item->values);
    }
    KeepFirstVersion(file.file);
    // Holds for the first picture of a study that is not in the archive; the date of a stored
    // study is left alone.
    if (!m_isStored && FImageList->rowCount() == 0) FDIFrame->dtpStudy->FollowToday();
    FImageList->Add(item);
    // The exchange stands first so that the mark is reset in any case. Selecting the row leads to
    // ShowItem, which shows the picture and its values.
    if (std::exchange(m_showsNext, false) || !m_preview->Shown())
        m_list->setCurrentIndex(FImageList->index(FImageList->rowCount() - 1));
    UpdateTexts();
}

void TImport2DcmForm::StagingFailed(const QString& source, bool isTemporary, StagingProblem problem) {
    const auto reason = [problem] {
        switch (problem) {
            case StagingProblem::Damaged:
                return TNyLocalize::Localize("ImportDamaged", "is damaged: a part of it is missing");
            case StagingProblem::Locked:
                return TNyLocalize::Localize("ImportLocked", "can only be opened with a password");
            case StagingProblem::TooLarge:
                return TNyLocalize::Localize("ImportTooLarge", "has too many pixels");
            case StagingProblem::Unsupported:
                return TNyLocalize::Localize("ImportUnsupported", "no picture, PDF or DICOM file");
            case StagingProblem::NotWritten:
                return TNyLocalize::Localize("ImportNotWritten", "could not be converted: is the disc full?");
            default:
                return TNyLocalize::Localize("ImportUnreadable", "cannot be read");
        }
    };
    const QString text = QFileInfo(source).fileName() + ": " + reason();
    const bool isPhotograph = m_photographs && m_photographs->Holds(source);
    // A temporary file that cannot be used is put aside and its new place is named in the message.
    // After NotWritten it stays where it is, because the retry in StagingEnded opens it from
    // there. Files of the user are not moved.
    const bool goesAside = isTemporary && problem != StagingProblem::NotWritten;
    const QString place = !goesAside ? source : (isPhotograph ? m_photographs : m_scans)->PutAside(source);
    // A failed photograph is reported in the window and not in the dialog of StagingEnded, so it
    // does not interrupt the typing and is not retried.
    if (isPhotograph) return Notice(text + '\n' + place);
    m_problems << (isTemporary ? text + '\n' + place : text);
    // A raw file is left out, since the list for the retry holds no layout and the file could not
    // be read without one.
    if (problem == StagingProblem::NotWritten && !IsRawFile(source))
        m_unwritten.append({source, isTemporary});
}

void TImport2DcmForm::StagingEnded() {
    UpdateTexts();
    if (m_problems.isEmpty()) return;
    // Both lists are emptied before the message is shown, so failures that come while it is open
    // are gathered for the next one.
    const auto unwritten = std::exchange(m_unwritten, {});
    const QMessageBox::StandardButtons again = QMessageBox::Retry | QMessageBox::Cancel;
    const auto button = ShowMessage(
        this, {.text = TNyLocalize::Localize("ImportNotOpened", "Some files could not be opened."),
               .details = std::exchange(m_problems, {}).join('\n'),
               .type = QMessageBox::Warning,
               .buttons = unwritten.isEmpty() ? QMessageBox::Ok : again});
    if (button != QMessageBox::Retry) return;
    for (const auto& [source, isTemporary] : unwritten) m_queue->Add(source, isTemporary);
    UpdateTexts();
}

void TImport2DcmForm::Notice(const QString& text) {
    m_notice->setText(text);
    m_notice->show();
}

void TImport2DcmForm::TwainBtnClick() {
    const bool isOneFile = GetInfo()->GetTwainSettings()->TransferMode == 1;
    const QString folder = m_scans->Folder().isEmpty() ? m_converter : m_scans->Folder();
    // The time down to the millisecond begins the file names, which keeps the pages of one scan
    // apart from those of another.
    m_scanner->Scan(folder + QDateTime::currentDateTime().toString("yyyyMMdd-HHmmss-zzz "), isOneFile);
}

void TImport2DcmForm::CaptureBtnClick() {
    const QString folder = m_converter;
    // Emptied first, so that the search below finds the stills of this capture and no older ones.
    DeleteFilesInFolder(folder, "*", false);
    CaptureStills(folder);
    QStringList stills;
    FindFilesToList(folder, "*.bmp", stills);
    m_showsNext = !stills.isEmpty();
    for (const QString& still : std::as_const(stills)) m_queue->Add(m_scans->Take(still), true);
    UpdateTexts();
}

void TImport2DcmForm::UpdatePropertiesOfCurrentImage() {
    if (const ImportThumbPtr& shown = m_preview->Shown()) FDIFrame->Image->TakeInto(shown->values);
}

void TImport2DcmForm::ShowItem(int row) {
    // Must come before the preview changes: until then Shown() is the picture to which the
    // contents of the fields belong. In the other order its input would be written to the next
    // picture.
    UpdatePropertiesOfCurrentImage();
    const ImportThumbPtr item = FImageList->Item(row);
    m_preview->Show(item);
    FDIFrame->Image->Show(item ? item->values : ImageValues());
    UpdateTexts();
}

void TImport2DcmForm::DeleteItem(const ImportThumbPtr& item) {
    if (!item) return;
    const QString question = TNyLocalize::Localize(
        "ImportOnlyCopy", "There is no other copy of this picture. Delete it for good?");
    // While other pages of the same file are in the list the file stays, and is marked as cut.
    // With the last page the file itself goes, to the recycle bin if possible; if not, the user is
    // asked before the only copy is lost. In a scan of three pages, deleting two sets the mark and
    // deleting the third moves the file.
    if (!IsLastOfSource(item))
        m_cutSources << item->staged.source;
    else if (!DeleteToRecycleBin(item->staged.source) && !MayDelete(question, QMessageBox::Warning))
        return;
    FImageList->Remove(item);
    DeleteStagedFile(item->staged.file);
    // If the file is in the recycle bin already, nothing is left to do here. After a "Yes" to the
    // question above, this removes it for good.
    ReleaseSource(item);
    UpdateTexts();
}

// Whether no other page of a temporary file waits in the list.
bool TImport2DcmForm::IsLastOfSource(const ImportThumbPtr& gone) const {
    const QString& source = gone->staged.source;
    const QList<ImportThumbPtr>& items = FImageList->Items();
    // Pages that are stored do not count, as they need the file no longer. An empty source means
    // that there is no temporary file to delete, so the answer is false.
    return !source.isEmpty() && std::none_of(items.begin(), items.end(), [&](const ImportThumbPtr& item) {
        return item != gone && item->staged.source == source && !m_stored.contains(item);
    });
}

// Deletes a temporary file when the last of its pages has left the list. It goes to the trash when one of
// them was not stored.
void TImport2DcmForm::ReleaseSource(const ImportThumbPtr& gone) {
    if (!IsLastOfSource(gone)) return;
    const QString& source = gone->staged.source;
    const bool isCut = m_cutSources.remove(source);
    // One page that was deleted or not stored is enough for the recycle bin. With two pages, both
    // stored, the file is removed; with one deleted and one stored, it can still be recovered. If
    // the recycle bin fails, the file is removed as well.
    if ((isCut || !m_stored.contains(gone)) && DeleteToRecycleBin(source)) return;
    if (QFile::exists(source) && !QFile::remove(source))
        GetLogger()->LogError(source + " cannot be deleted", "Import");
}

void TImport2DcmForm::RemoveItems(const QList<ImportThumbPtr>& items) {
    // Held here because removing rows can change what the preview shows. If that picture has gone,
    // indexOf gives -1 and the first row is selected instead.
    const ImportThumbPtr shown = m_preview->Shown();
    FImageList->Remove(items);
    const int row = int(FImageList->Items().indexOf(shown));
    if (FImageList->rowCount() > 0)
        m_list->setCurrentIndex(FImageList->index(std::max(0, row)));
    else
        ShowItem(-1);
}

void TImport2DcmForm::DeleteAll() {
    // The queue goes first, so that no waiting file joins the list while it is being emptied.
    m_queue->Drop();
    const QList<ImportThumbPtr> items = FImageList->Items();
    // The list is emptied before the sources are released, since IsLastOfSource would otherwise
    // find the other pages of a file and keep it. The copy above keeps the items alive for that
    // loop.
    RemoveItems(items);
    for (const ImportThumbPtr& item : items) ReleaseSource(item);
    DeleteFilesInFolder(m_spooler, "*", false);
    UpdateTexts();
}

void TImport2DcmForm::DeleteBtnClick() {
    if (MayDelete(Messages[DeleteImages], QMessageBox::Question)) DeleteAll();
}

// Files can be dropped anywhere in the window, a thumbnail on the button that deletes it.
void TImport2DcmForm::dragEnterEvent(QDragEnterEvent* event) {
    if (!filesOf(*event->mimeData()).isEmpty()) event->acceptProposedAction();
}

void TImport2DcmForm::dropEvent(QDropEvent* event) {
    const QStringList files = filesOf(*event->mimeData());
    event->acceptProposedAction();
    // Opened later, since the program from which the files come waits for the end of the drop.
    QTimer::singleShot(0, this, [this, files] { OpenFiles(files); });
}

bool TImport2DcmForm::eventFilter(QObject* watched, QEvent* event) {
    const bool isDrag = event->type() == QEvent::DragEnter || event->type() == QEvent::DragMove;
    if (!isDrag && event->type() != QEvent::Drop) return TNyForm::eventFilter(watched, event);
    auto* drop = static_cast<QDropEvent*>(event);
    const QByteArray row = drop->mimeData()->data(StagingList::MimeType);
    // A drag without a row from the thumbnail list is refused here; Qt then offers it to the
    // parent widgets, so files can still be dropped over this button into the window.
    drop->setAccepted(!row.isEmpty());
    // The item is looked up now and not in the timer, because rows can shift before it runs, and
    // the same number could then mean another picture.
    if (!isDrag && !row.isEmpty())  // the drag must end before a question can be asked
        QTimer::singleShot(0, this, [this, item = FImageList->Item(row.toInt())] { DeleteItem(item); });
    return true;
}
