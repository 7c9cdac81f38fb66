/*
 * Lets a physician write, save, approve, copy and print a report, in one window that serves study
 * after study. ShowReport fills the fields from a draft or from the report on the screen;
 * ContentChanged then has KeepDraft follow the changes. Store writes in the background and ends in
 * Stored or Failed, which emit StoringEnded for whoever waits. m_base is the file that names
 * patient and study, and m_writesOn says that it is itself the report to change. m_stored is
 * compared with the fields, m_began with the file.
 */
#include "printing/report/ReportWriterForm.h"

#include <QApplication>
#include <QCheckBox>
#include <QClipboard>
#include <QCloseEvent>
#include <QEventLoop>
#include <QFile>
#include <QHBoxLayout>
#include <QScreen>
#include <QSpinBox>
#include <QSplitter>
#include <QTemporaryDir>
#include <QTimer>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Error.h"
#include "core/LocalSettings.h"
#include "database/Archive.h"
#include "database/NewObjects.h"
#include "database/ReportPages.h"
#include "database/ReportedStudy.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "dicom/SopClasses.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"
#include "imageview/DocumentPanel.h"
#include "network/SendFiles.h"
#include "picture/StudyCaption.h"
#include "printing/PrintPreviewForm.h"
#include "printing/report/IconButton.h"
#include "printing/report/ReportDraft.h"
#include "printing/report/ReportEdit.h"
#include "printing/report/ReportNames.h"
#include "printing/report/TextModules.h"
#include "ui/Busy.h"
#include "ui/DialogParts.h"
#include "ui/MessageDialog.h"
#include "ui/controls/FoldPanel.h"
#include "ui/language/AgeText.h"
#include "ui/language/Language.h"

namespace {

// The first is the pause between two looks for an image of a study that has none yet, the second
// the time from a change to its draft.
constexpr int lookAgainMs = 2000, keepAfterMs = 1000;
constexpr QSize least(700, 560);
// These arrays share the index of m_texts and m_panels: 0 technique, 1 observation, 2 summary.
constexpr const char *textNames[] = {"memTec", "memObservation", "memConclusion"},
                     *panelNames[] = {"pnTechnique", "pnObservation", "pnSummary"},
                     *panelCaptions[] = {"Technique", "Observation", "Summary"};

QString text(const char* key, const char* english) {
    return TNyLocalize::Localize(key, english);
}

// A file that names patient and study. Reports and objects that were made here come last, since the device
// can have corrected the patient after them.
QString firstFileOf(const QString& studyUid) {
    QString other;
    for (const TSeriesInfo& series : Archive::Instance().SeriesOf(studyUid)) {
        const bool isOwn = IsOwnUID(series.SerInstUID);
        for (const TImageInfo& image : Archive::Instance().ImagesOf(studyUid, series.SerInstUID)) {
            const QString file =
                Archive::Instance().Box().imageFile(studyUid, series.SerInstUID, image.SopInstUID);
            // If the first series was made here and the second comes from the device, the loop
            // only remembers a file of the first and returns one of the second. The remembered
            // file serves when there is nothing better, and the result is empty for a study
            // without files.
            if (!isOwn && !IsSRSOPClass(image.SopClassUID)) return file;
            if (other.isEmpty()) other = file;
        }
    }
    return other;
}

QString named(const TStudyInfo& study) {
    return NameAndBirthDate(study) + ": " + ImageModalities(study) + ' ' + ShownText(study.StudyDescription) +
           ", " + FormatDicomDate(study.StudyDate);
}

// The monitor beside the one with the pictures, if there is one.
const QScreen* screenForReport(const QWidget* pictures) {
    const QScreen* taken = pictures ? pictures->screen() : QApplication::primaryScreen();
    for (const QScreen* screen : QApplication::screens())
        if (screen != taken) return screen;
    // With a single monitor the report shares it with the pictures.
    return taken;
}

}  // namespace

TReportWriterForm::TReportWriterForm(IReportedStudy& host, QWidget* AOwner)
    : TNyForm(AOwner),
      m_host(host),
      m_names(new ReportNames),
      m_modules(new TextModules),
      tmAssignNewDCMObject(new QTimer(this)),
      m_keepSoon(new QTimer(this)) {
    setWindowTitle("Report");
    // The window is a dialog, so that it stays above its owner, also while somebody works in the owner.
    setWindowFlags(Qt::Dialog | Qt::WindowMinMaxButtonsHint | Qt::WindowCloseButtonHint);
    setMinimumSize(least);
    // Calls of other programs then do not close this window. Opening other studies asks about the report
    // first.
    SetWorking(this, true);
    m_body = new QSplitter(Qt::Horizontal);
    m_body->setChildrenCollapsible(false);
    m_body->addWidget(MakeTexts());
    m_body->addWidget(m_modules);
    m_body->setStretchFactor(0, 1);
    m_body->setSizes({930, 280});
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(MakeHeader());
    layout->addWidget(MakeLine());
    layout->addWidget(m_body, 1);
    layout->addWidget(MakeLine());
    layout->addWidget(m_names);
    layout->addWidget(MakeLine());
    layout->addLayout(m_status = MakeStatus());
    OrderKeys();
    connect(m_names, &ReportNames::Changed, this, &TReportWriterForm::ContentChanged);
    connect(m_modules, &TextModules::Chosen, this,
            [this](const QString& module) { m_lastText->InsertModule(module); });
    connect(tmAssignNewDCMObject, &QTimer::timeout, this, &TReportWriterForm::AssignNewDCMObjectTimer);
    m_keepSoon->setSingleShot(true);
    connect(m_keepSoon, &QTimer::timeout, this, &TReportWriterForm::KeepDraft);
    // Modules go into the observation until another text has had the cursor. The pointer must be
    // set before a module can be chosen, since its users do not test it.
    m_lastText = m_texts[1];
    // Focus in the module tree, in a name or in another program matches no text and leaves
    // m_lastText alone, so a module lands where the physician wrote last.
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) {
        for (ReportEdit* edit : m_texts)
            if (edit == now) m_lastText = edit;
    });
    UpdateLanguage();
    FormCreate();
    const int size = GetInfo()->GetAdditionalSettings()->ReportFontSize;
    seFontSize->setValue(size > 0 ? size : 10);
    // setValue gives no signal when the value stays the same, so the size is applied here in any
    // case.
    ApplyFontSize(seFontSize->value());
}

TReportWriterForm::~TReportWriterForm() {
    // Saves a change whose draft is still due when the window is destroyed without being closed.
    // closeEvent stops the timer, so a discarded text does not come back this way.
    if (m_keepSoon->isActive()) KeepDraft();
}

void TReportWriterForm::InitializeVariables() {
    FFormSizePos = &GetInfo()->GetApplicationsForms()->ReportWriterForm;
}

// The first time, and when its monitor has gone, the window leaves the pictures free as far as it can.
// Otherwise it comes back as it was left.
void TReportWriterForm::RestoreFormSizePos() {
    constexpr QSize beside(1210, 1040);
    constexpr int titleBar = 32;
    if (HasPlace()) return TNyForm::RestoreFormSizePos();
    const QScreen* screen = screenForReport(parentWidget());
    // resize counts without the title bar, move counts with it. The 32 pixels taken off keep the
    // lower edge on the screen.
    const QRect area = screen->availableGeometry().adjusted(0, 0, 0, -titleBar);
    const bool isAlone = QApplication::screens().size() == 1;
    // On a single monitor with 1920 x 1040 free at 0,0 the window gets 700 x 1008 and stands at x
    // = 1220, against the right edge. On a second one with 1920 x 1080 free from x = 1920 it gets
    // 1210 x 1040 and is centred at x = 2275.
    resize(isAlone ? QSize(minimumWidth(), area.height()) : beside.boundedTo(area.size()));
    move(isAlone ? area.right() + 1 - width() : area.left() + (area.width() - width()) / 2, area.top());
}

void TReportWriterForm::RestoreWindowState() {
    if (HasPlace()) TNyForm::RestoreWindowState();
    const auto& place = GetInfo()->GetApplicationsForms()->ReportWriterForm;
    const std::pair<TFoldPanel*, bool> panels[] = {{m_panels[0], place.FoldPanelTecExpanded},
                                                   {m_panels[1], place.FoldPanelObsExpanded},
                                                   {m_panels[2], place.FoldPanelSumExpanded},
                                                   {m_modules, place.FoldPanelMacExpanded}};
    for (const auto& [panel, isExpanded] : panels)
        panel->SetFoldStatus(isExpanded ? TFoldStatus::fsExpanded : TFoldStatus::fsCollapsed);
}

// Gives the splitters their former sizes, once the window has its size. Folded panels keep their strips.
void TReportWriterForm::RestoreSplitters() {
    const auto& place = GetInfo()->GetApplicationsForms()->ReportWriterForm;
    // Sizes equal to those of a fresh object mean that none have been stored, and the ones set
    // when the splitters were made stay.
    const TReportWriterSizePos untouched;
    const auto share = [](const TFoldPanel* panel, int size) {
        return panel->isExpanded() ? size : panel->CollapsedSize();
    };
    // Brings the layout up to date, since the heights and widths read below must be the final
    // ones.
    layout()->activate();
    if (place.TecHeight() != untouched.TecHeight() || place.ObsHeight() != untouched.ObsHeight()) {
        const int technique = share(m_panels[0], place.TecHeight()),
                  observation = share(m_panels[1], place.ObsHeight());
        // The summary gets what is left: of 900 pixels with 150 for technique and 400 for
        // observation, 350. In a window that has become too low it gets 0, not a negative size.
        m_rows->setSizes({technique, observation, qMax(0, m_rows->height() - technique - observation)});
    }
    if (place.HorSplit() != untouched.HorSplit()) {
        const int modules = share(m_modules, place.HorSplit());
        m_body->setSizes({qMax(0, m_body->width() - modules), modules});
    }
}

void TReportWriterForm::SaveWindowState() {
    TNyForm::SaveWindowState();
    auto& place = GetInfo()->GetApplicationsForms()->ReportWriterForm;
    place.FoldPanelTecExpanded = m_panels[0]->isExpanded();
    place.FoldPanelObsExpanded = m_panels[1]->isExpanded();
    place.FoldPanelSumExpanded = m_panels[2]->isExpanded();
    place.FoldPanelMacExpanded = m_modules->isExpanded();
    const QList<int> heights = m_rows->sizes();
    // A folded panel only has the size of its strip. Storing that would lose the size it should
    // unfold to.
    if (m_panels[0]->isExpanded()) place.SetTecHeight(heights[0]);
    if (m_panels[1]->isExpanded()) place.SetObsHeight(heights[1]);
    if (m_modules->isExpanded()) place.SetHorSplit(m_body->sizes().last());
}

// Sets the order of the Tab key: from text to text and on to the names. Controls that only arrange the window
// come last, so that a key meant for a text folds nothing away.
void TReportWriterForm::OrderKeys() {
    QWidgetList order(m_texts.begin(), m_texts.end());
    for (QComboBox* name : m_names->Fields()) order << name;
    order << chkComplete << chkVerified << btnApprove << btnSaveClose << m_modules->Tree() << seFontSize;
    // Each call links one pair, so the chain must be built from front to back.
    for (qsizetype i = 1; i < order.size(); ++i) setTabOrder(order[i - 1], order[i]);
}

// Leads from a text to the modules, and back. Tab would pass the other texts, and the last one would get the
// module.
void TReportWriterForm::SwitchToModules() {
    if (m_modules->Tree()->hasFocus()) return m_lastText->TakeCursor();
    // Unfolded first, since the cursor would not be seen in a folded tree.
    m_modules->Expand();
    m_modules->Tree()->setFocus();
}

void TReportWriterForm::UpdateLanguage() {
    TNyForm::UpdateLanguage();
    for (size_t i = 0; i < m_panels.size(); ++i)
        m_panels[i]->SetCaption(text(panelCaptions[i], panelCaptions[i]));
    m_modules->SetCaption(text("TextModules", "Text modules"));
    // In some languages the texts of the status line need more than the least width.
    setMinimumWidth(qMax(least.width(), m_status->minimumSize().width()));
    // The constructor comes through here before there is a study, and then has nothing to display.
    if (!FStudyInfo.StudyInstanceUID.isEmpty()) UpdateDisplayedPatientData();
}

QWidget* TReportWriterForm::MakeHeader() {
    lbPatientName = MakeLabel("title");
    m_facts = MakeLabel("note");
    m_facts->setWordWrap(true);
    m_state = MakeLabel("note");
    m_state->setWordWrap(true);
    seFontSize = new QSpinBox;
    seFontSize->setObjectName("seFontSize");
    seFontSize->setRange(1, 100);
    connect(seFontSize, &QSpinBox::valueChanged, this, &TReportWriterForm::ApplyFontSize);
    auto* copy = MakeIconButton("btnClipboard", "copy", text("ReportCopy", "Copy text to clipboard"));
    btnPrint = MakeIconButton("btnPrint", "print", text("ReportPrint", "Transfer to print manager"));
    connect(copy, &QToolButton::clicked, this, &TReportWriterForm::btnClipboardClick);
    connect(btnPrint, &QToolButton::clicked, this, &TReportWriterForm::btnPrintClick);

    m_studyDate = MakeLabel("title");
    m_title = new QHBoxLayout;
    m_title->addWidget(lbPatientName);
    m_title->addWidget(m_studyDate);
    m_title->addStretch();
    auto* study = new QVBoxLayout;
    study->setSpacing(4);
    study->addLayout(m_title);
    study->addWidget(m_facts);
    study->addWidget(m_state);
    auto* tools = new QHBoxLayout;
    tools->setSpacing(8);
    tools->addWidget(MakeLabel("note", "Font size:", "lbFontSize"));
    tools->addWidget(seFontSize);
    tools->addWidget(copy);
    tools->addWidget(btnPrint);
    auto* header = new QWidget;
    auto* layout = new QHBoxLayout(header);
    layout->setContentsMargins(16, 12, 16, 12);
    layout->addLayout(study, 1);
    layout->addLayout(tools);
    layout->setAlignment(tools, Qt::AlignTop);
    return header;
}

QWidget* TReportWriterForm::MakeTexts() {
    QSplitter* texts = m_rows = new QSplitter(Qt::Vertical);
    texts->setChildrenCollapsible(false);
    for (size_t i = 0; i < m_texts.size(); ++i) {
        auto* edit = new ReportEdit;
        edit->setObjectName(textNames[i]);
        edit->setProperty("translated", false);
        edit->setAccessibleName(panelCaptions[i]);
        edit->setTabChangesFocus(true);
        connect(edit, &TTextEdit::textChanged, this, &TReportWriterForm::ContentChanged);
        auto* panel = new TFoldPanel(TFoldOrientation::foVertical);
        panel->setObjectName(panelNames[i]);
        auto* layout = new QVBoxLayout(panel->ContentsWidget());
        layout->setContentsMargins(0, 8, 16, 8);
        layout->setSpacing(4);
        layout->addWidget(MakeLabel("heading", panelCaptions[i], QString("lb") + panelCaptions[i]));
        layout->addWidget(edit);
        texts->addWidget(panel);
        m_texts[i] = edit;
        m_panels[i] = panel;
    }
    // The observation takes the room that a higher window brings.
    texts->setStretchFactor(1, 1);
    texts->setSizes({140, 400, 180});
    return texts;
}

QLayout* TReportWriterForm::MakeStatus() {
    chkComplete = new QCheckBox("Complete");
    chkComplete->setObjectName("chkComplete");
    chkVerified = new QCheckBox("Verified");
    chkVerified->setObjectName("chkVerified");
    for (QCheckBox* box : {chkComplete, chkVerified}) {
        box->setFocusPolicy(Qt::TabFocus);  // a click leaves the cursor in the text
        connect(box, &QCheckBox::toggled, this, &TReportWriterForm::ContentChanged);
    }
    auto* buttons = new TButtonRow;
    btnApprove = buttons->AddButton("btnApprove", "Approve");
    btnApprove->setToolTip(
        text("ReportApproveHint", "Locks the report and sends it to the archive (Ctrl+Enter)"));
    btnSaveClose = buttons->AddMainButton("btnSaveClose", "Save && Close");
    btnSaveClose->setDefault(false);  // Enter ends a name or a size, and saves nothing
    connect(btnApprove, &QPushButton::clicked, this, &TReportWriterForm::btnApproveClick);
    connect(btnSaveClose, &QPushButton::clicked, this, &TReportWriterForm::btnSaveCloseClick);
    auto* row = new QHBoxLayout;
    row->setContentsMargins(16, 12, 16, 12);
    row->setSpacing(12);
    row->addWidget(MakeLabel("note", "Status", "lbStatus"));
    row->addWidget(chkComplete);
    row->addWidget(chkVerified);
    row->addStretch();
    row->addWidget(buttons);
    return row;
}

// --- the study ---

void TReportWriterForm::ShowReport() {
    // True from MakesWayFor means that the window has closed and can be filled anew. Otherwise it
    // keeps its report and only comes to the front.
    if (isVisible() && !MakesWayFor(m_host.ActiveStudy())) {
        if (isMinimized()) showNormal();
        raise();
        return activateWindow();
    }
    // Refused before a field changes, so nothing of the foreign report gets into the window.
    if (ReportFile::IsForeignReport(m_host.ShownFile()))
        return void(ShowMessage(
            parentWidget(),
            {.text = text("ReportForeign",
                          "Only Structured Reports created with this application can be opened!")}));
    FStudyInfo = m_host.ActiveStudy();
    m_base.clear();
    m_stored = m_began = {};
    SetEditable(true);
    // The names are only a beginning: a draft or a stored report replaces them below. Alone they
    // do not make the report count as being written.
    SetText(ReportNames::OfUser());
    UpdateDisplayedPatientData();
    m_modules->Load();
    // Must come before TakeDraft, which replaces m_base and m_writesOn with those of the draft. A
    // stored report is loaded only when there is no draft, as it would overwrite the unsaved text.
    const bool hasBase = FindBaseObject();
    m_isDraft = TakeDraft();
    if (!hasBase)
        tmAssignNewDCMObject->start(lookAgainMs);
    else if (!m_isDraft)
        LoadReport();
    ShowState();
    // Up to here the window was hidden, so ContentChanged has started no timer and filling the
    // fields has made no draft.
    show();
    activateWindow();  // the window with the pictures may just have come to the front
}

// Decides whether closing asks and whether a draft is kept. Once text is there, a changed name or
// check box counts as well. Three blank texts do not count, whatever the names and boxes say. A
// report on its way to the disk counts until it has arrived.
bool TReportWriterForm::IsBeingWritten() const {
    if (!isVisible() || !m_isEditable) return false;
    const ReportText now = Text();
    return m_isStoring ||
           (now != m_stored && !(now.technique + now.observation + now.summary).trimmed().isEmpty());
}

// Waits first, because closeEvent refuses to close during storing. The reason is kept in m_reason
// for the question that closeEvent may ask, and is cleared afterwards so that a later question
// does not repeat it. True means that the window is gone.
bool TReportWriterForm::MayEnd(const QString& reason) {
    WaitForStoring();
    m_reason = reason;
    const bool hasEnded = !isVisible() || close();
    m_reason.clear();
    return hasEnded;
}

// Null while nothing can be typed: the report is locked, or the window is hidden or minimized.
QWidget* TReportWriterForm::TextField() const {
    return m_isEditable && isVisible() && !isMinimized() ? m_lastText : nullptr;
}

// Whether the window is free for the report of `study`. An unfinished one is saved first if the physician
// agrees.
bool TReportWriterForm::MakesWayFor(const TStudyInfo& study) {
    WaitForStoring();
    // The same study keeps its window, unless the storing that was waited for has just closed it.
    if (study.StudyInstanceUID == FStudyInfo.StudyInstanceUID) return !isVisible();
    // With nothing unsaved closeEvent asks no question.
    if (!IsBeingWritten()) return close();
    const auto answer = ShowMessage(
        this,
        {.text = text("ReportOfAnother", "The report of another study is not finished."),
         .details = text("ReportWritten", "Being written:") + ' ' + named(FStudyInfo) + '\n' +
                    text("ReportNext", "To begin:") + ' ' + named(study),
         .type = QMessageBox::Question,
         .buttons = QMessageBox::Yes | QMessageBox::No,
         .defaultButton = QMessageBox::No,
         .captions = {text("ReportSaveFirst", "Save it, then begin"), text("ReportGoBack", "Back to it")}});
    if (answer != QMessageBox::Yes) return false;
    // This can leave the window open: a name is missing, no image has arrived yet, or the storing
    // fails. Only a hidden window lets the next study begin, hence the test at the end.
    btnSaveCloseClick();
    WaitForStoring();
    return !isVisible();
}

void TReportWriterForm::WaitForStoring() {
    if (!m_isStoring) return;
    // quit takes effect after the event in hand. Stored, which emits the signal in its middle,
    // therefore runs on to its close() before this method returns, and callers may then ask
    // whether the window is visible. Clicks and keys are held back meanwhile, so nobody can change
    // the report under the caller.
    QEventLoop wait;
    connect(this, &TReportWriterForm::StoringEnded, &wait, &QEventLoop::quit);
    wait.exec(QEventLoop::ExcludeUserInputEvents);
}

void TReportWriterForm::showEvent(QShowEvent* event) {
    TNyForm::showEvent(event);
    // Only the first showing does this. Later the splitters stand as the user left them.
    if (!std::exchange(m_wasShown, true)) RestoreSplitters();
    if (event->spontaneous()) return;  // a window that was minimized keeps its cursor
    // The physician goes on in the last text that was begun, or begins in the first one that is unfolded.
    ReportEdit* next = nullptr;
    // Counting down leaves the first unfolded text in `next`. The second loop counts up and leaves
    // the last text with content, which wins. With all texts empty and the technique folded, the
    // cursor goes to the observation; with all folded too, nowhere.
    for (size_t i = m_texts.size(); i-- > 0;)
        if (m_panels[i]->isExpanded()) next = m_texts[i];
    for (ReportEdit* edit : m_texts)
        if (!edit->toPlainText().isEmpty()) next = edit;
    if (next) next->TakeCursor();
}

// Finds the object from which the report takes patient and study; false when there is none. When the viewer
// shows a report of this study, that report is changed. Otherwise a new one is written, also when the viewer
// shows another study.
bool TReportWriterForm::FindBaseObject() {
    const QString shown = m_host.ShownFile();
    m_writesOn = !shown.isEmpty() && ReportFile::IsReport(shown) &&
                 TdcmHdrObj(shown).ReadTagValue(Tag::StudyInstanceUID) == FStudyInfo.StudyInstanceUID;
    m_base = m_writesOn ? shown : firstFileOf(FStudyInfo.StudyInstanceUID);
    return !m_base.isEmpty();
}

void TReportWriterForm::AssignNewDCMObjectTimer() {
    m_base = firstFileOf(FStudyInfo.StudyInstanceUID);
    if (m_base.isEmpty()) return;
    // Once there is a base, ShowState enables the buttons that have waited for it.
    tmAssignNewDCMObject->stop();
    ShowState();
}

void TReportWriterForm::LoadReport() {
    if (!m_writesOn) return;
    // Equal for now, but with different tasks: m_stored shows whether the window has changes,
    // m_began lets ReportFile::Write notice that somebody else has changed the file.
    m_stored = m_began = ReportFile::Read(m_base);
    SetText(m_stored);
    SetEditable(!m_stored.IsLocked());
}

// Goes on with the study's draft, if there is one, whatever the viewer shows.
bool TReportWriterForm::TakeDraft() {
    const std::optional<ReportDraft> draft = ReportDraft::Of(FStudyInfo.StudyInstanceUID);
    if (!draft) return false;
    // If the draft's report has gone from the disk, its text goes on as a new report, with an
    // image as its base.
    m_writesOn = QFile::exists(draft->report) && ReportFile::IsReport(draft->report);
    m_base = m_writesOn ? draft->report : firstFileOf(FStudyInfo.StudyInstanceUID);
    // Taken from the draft, not from the file as it is now. A change that a colleague has made
    // since then is so still noticed when the report is written.
    if (m_writesOn) m_stored = m_began = draft->began;
    SetText(draft->text);
    return true;
}

void TReportWriterForm::StudyChanged(const TStudyInfo& study) {
    // Only the displayed data follow a correction. The texts stay as they are.
    if (study.StudyInstanceUID != FStudyInfo.StudyInstanceUID) return;
    FStudyInfo = study;
    UpdateDisplayedPatientData();
}

void TReportWriterForm::UpdateDisplayedPatientData() {
    const std::optional<QDate> birth = FStudyInfo.BirthDay(), day = FStudyInfo.StudyDay();
    // The age on the day of the study, not today's. It is empty when either date is missing.
    const QString age = birth && day ? CalcAge(*day, *birth) : QString();
    lbPatientName->setText(ShownName(FStudyInfo.PatientName) + " (" + AgeText(age) + ", " +
                           FStudyInfo.PatientSex + ')');
    QStringList parts;
    for (const TSeriesInfo& series : Archive::Instance().SeriesOf(FStudyInfo.StudyInstanceUID))
        if (!series.BodyPart.isEmpty() && !parts.contains(series.BodyPart)) parts << series.BodyPart;
    const std::optional<QTime> time = FStudyInfo.StudyClock();
    m_studyDate->setText(text("ReportStudyDate", "Study date:") + ' ' +
                         FormatDicomDate(FStudyInfo.StudyDate) +
                         (time ? ' ' + time->toString("HH:mm") : QString()));
    const std::pair<QString, QString> facts[] = {
        {text("ReportPatientID", "Patient ID:"), FStudyInfo.PatientID},
        {text("ReportAccession", "Accession number:"), FStudyInfo.AccessionNumber},
        {text("ReportDescription", "Study description:"), FStudyInfo.StudyDescription},
        {text("ReportModality", "Modality:"), ImageModalities(FStudyInfo)},
        {text("ReportBodyParts", "Body parts:"), parts.join('\\')}};
    QStringList lines;
    for (const auto& [caption, value] : facts)
        if (!value.isEmpty()) lines << caption + ' ' + value;
    m_facts->setText(lines.join("     "));
    ArrangeTitle();
}

// Puts the date below the name in a narrow window, so that neither is ever cut.
void TReportWriterForm::ArrangeTitle() {
    constexpr int gap = 32, tools = 260;
    // Gives the labels their own font.
    for (const QWidget* label : {lbPatientName, m_studyDate}) label->ensurePolished();
    // A name of 300 and a date of 200 pixels need 300 + 32 + 200 + 260 = 792. At a width of 700
    // the date goes below the name, at 930 beside it. The 260 leave room for the tools at the
    // right.
    const int needed = lbPatientName->sizeHint().width() + gap + m_studyDate->sizeHint().width() + tools;
    const bool isNarrow = needed > width();
    m_title->setDirection(isNarrow ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
    m_title->setSpacing(isNarrow ? 4 : gap);
}

void TReportWriterForm::resizeEvent(QResizeEvent* event) {
    TNyForm::resizeEvent(event);
    ArrangeTitle();
}

// --- the texts ---

void TReportWriterForm::SetText(const ReportText& value) {
    m_texts[0]->setPlainText(value.technique);
    m_texts[1]->setPlainText(value.observation);
    m_texts[2]->setPlainText(value.summary);
    for (TTextEdit* edit : m_texts) edit->moveCursor(QTextCursor::End);  // the physician writes on there
    m_names->SetNames(value);
    chkComplete->setChecked(value.isComplete);
    chkVerified->setChecked(value.isVerified);
    ContentChanged();
}

// The counterpart of SetText. A new field of ReportText belongs in both, or a loaded report that
// uses it would differ from m_stored at once and look unsaved.
ReportText TReportWriterForm::Text() const {
    ReportText report = m_names->Names();
    report.technique = m_texts[0]->toPlainText();
    report.observation = m_texts[1]->toPlainText();
    report.summary = m_texts[2]->toPlainText();
    report.isComplete = chkComplete->isChecked();
    report.isVerified = chkVerified->isChecked();
    return report;
}

// A locked report cannot differ from its file. A new one counts as not stored until it has been
// saved once, even while its texts are empty.
bool TReportWriterForm::IsStored() const {
    return !m_isEditable || (m_writesOn && Text() == m_stored);
}

void TReportWriterForm::ContentChanged() {
    m_names->ForgetMissing();
    // A running timer is left alone, so whoever types without a pause still gets a draft about
    // every second. Starting it again with each key would put the draft off until the typing
    // stops.
    if (isVisible() && !m_keepSoon->isActive()) m_keepSoon->start(keepAfterMs);
}

// Keeps unsaved text in a draft, since nobody is asked when the computer fails or the session ends.
void TReportWriterForm::KeepDraft() {
    // Text that was changed back to its stored state needs no draft, and the one kept before would
    // be out of date.
    if (!IsBeingWritten()) return ReportDraft::Remove(FStudyInfo.StudyInstanceUID);
    ReportDraft{FStudyInfo.StudyInstanceUID, named(FStudyInfo), m_writesOn ? m_base : QString(), Text(),
                m_began}
        .Keep();
}

void TReportWriterForm::SetEditable(bool editable) {
    m_isEditable = editable;
    for (TTextEdit* edit : m_texts) {
        edit->setReadOnly(!editable);
        Mark(edit, "locked", !editable);
    }
    ApplyFontSize(seFontSize->value());  // a widget that gets another look loses its font
    m_names->SetEditable(editable);
    for (QCheckBox* box : {chkComplete, chkVerified}) box->setEnabled(editable);
    ShowState();
}

// Derives buttons and message from m_base, m_isStoring, m_isEditable and m_isDraft, so it must run
// after a change to one of them. The first message that applies wins: waiting, then locked, then
// draft. A locked report can still be printed.
void TReportWriterForm::ShowState() {
    const bool isReady = !m_base.isEmpty() && !m_isStoring;
    btnApprove->setEnabled(isReady && m_isEditable);
    btnSaveClose->setEnabled(isReady && m_isEditable);
    btnPrint->setEnabled(isReady);
    m_state->setText(m_base.isEmpty() ? text("ReportWaits", "Waiting for the first image of the study")
                     : !m_isEditable  ? text("ReportLocked", "This report is approved and cannot be changed.")
                     : m_isDraft      ? text("ReportIsDraft", "This text is not saved yet.")
                                      : QString());
    m_state->setVisible(!m_state->text().isEmpty());
}

void TReportWriterForm::ApplyFontSize(int size) {
    for (QWidget* widget :
         std::initializer_list<QWidget*>{m_texts[0], m_texts[1], m_texts[2], m_modules->Tree()}) {
        QFont font = widget->font();
        font.setPointSize(size);
        widget->setFont(font);
    }
}

// --- storing ---

void TReportWriterForm::btnSaveCloseClick() {
    // MakesWayFor calls this without a click, so the state of the button is tested here. That also
    // keeps a second storing from starting during the first.
    if (!btnSaveClose->isEnabled()) return;
    if (IsStored()) return void(close());
    if (m_names->AreGiven(chkVerified->isChecked())) Store(false);
}

void TReportWriterForm::btnApproveClick() {
    // Asks for the names of a verified report although the box may not be checked yet, since
    // approving checks it. Ctrl+Enter comes here too, whether the button is enabled or not.
    if (!btnApprove->isEnabled() || !m_names->AreGiven(true)) return;
    // Store reads the boxes, so they are set before it. Failed puts them back.
    chkComplete->setChecked(true);
    chkVerified->setChecked(true);
    Store(true);
}

// The report as it is in the window, stored or not.
ReportFile::Order TReportWriterForm::Order() const {
    // Filled by position, in the order of the fields of ReportFile::Order. The image is looked up
    // here because m_base can be the report itself, with the patient as he was named before a
    // correction. Series number, character set and series are enough for a printed page; Store
    // replaces them.
    return {Text(),
            firstFileOf(FStudyInfo.StudyInstanceUID),
            1,
            "ISO_IR 192",
            {m_panels[0]->Caption(), m_panels[1]->Caption(), m_panels[2]->Caption()},
            m_writesOn ? m_base : QString(),
            {},
            m_began};
}

void TReportWriterForm::Store(bool approve) {
    if (GetInfo()->GetAdditionalSettings()->CopyReportToClipboardOnSave) btnClipboardClick();
    // From here until Stored or Failed the window refuses to close and its buttons are off.
    m_isStoring = true;
    ShowState();
    ReportFile::Order order = Order();
    order.seriesNumber = Archive::Instance().NextSeriesNumber(FStudyInfo.StudyInstanceUID);
    order.series = ReportedStudy::Series(FStudyInfo.StudyInstanceUID);
    order.characterSet = GetInfo()->GetLocalSettings()->GetCharSetAccordingToBehavior(
        TdcmHdrObj(order.base).ReadTagValue(Tag::SpecificCharacterSet));
    // The order goes along as a copy, so writing the file touches no widget, and what is typed
    // meanwhile does not get into it.
    StoreNewObject(
        this, [order](const QString& file) { ReportFile::Write(order, file); },
        [this, written = order.text, approve](const StoredObject& stored) {
            if (!stored) return Failed(ReasonOrLog(stored.problem), approve);
            // The file is read back because it can differ from the fields: a text that ends with a
            // line break is stored trimmed. Compared with the typed text, the file would look as
            // if somebody else had changed it. If reading fails, the typed text has to do.
            RunInBackground(
                this, [path = stored.path] { return ReportFile::Read(path); },
                [this, path = stored.path, written, approve](const auto& read) {
                    m_began = read.ValueOr(written);
                    Stored(path, written, approve);
                });
        });
}

void TReportWriterForm::Failed(const QString& reason, bool approve) {
    // Cleared before the signal, so that the window is free again for whoever has waited.
    m_isStoring = false;
    emit StoringEnded();
    ShowState();
    GetLogger()->LogError("Structured report could not be imported into local database.",
                          "TReportWriterForm");
    ShowMessage(this, {.text = text("ReportNotSaved", "Structured report could not be saved."),
                       .details = reason,
                       .type = QMessageBox::Critical});
    // Without this a failed approval would leave both boxes checked, and the next simple saving
    // would lock the report. A new report gets both unchecked, as m_stored is still empty.
    if (approve)
        for (QCheckBox* box : {chkComplete, chkVerified})
            box->setChecked(box == chkComplete ? m_stored.isComplete : m_stored.isVerified);
}

void TReportWriterForm::Stored(const QString& path, const ReportText& written, bool approve) {
    // Must be worked out before m_base and m_writesOn change below. Another path than that of the
    // report being changed means that the text has become a report of its own.
    const bool isBeside = m_writesOn && path != m_base;
    // The text as it was handed over, so that close() below finds nothing unsaved.
    m_stored = written;
    if (!m_writesOn) ReportNames::KeepForUser(written);  // a changed report may have a colleague's names
    m_base = path;
    m_writesOn = !written.IsLocked();
    // Must be down before close(), which closeEvent would otherwise ignore.
    m_isStoring = false;
    emit StoringEnded();
    ShowState();
    // Another patient can be on the screen by now.
    const auto tell = [this](const QString& what) {
        m_host.Tell((NameAndBirthDate(FStudyInfo) + '\n' + what).trimmed());
    };
    if (isBeside)
        tell(text("ReportBeside", "Somebody else has changed this report. Yours is stored beside it."));
    const QString node = ReportedStudy::Receiver(FStudyInfo);
    const TDicomSettings& nodes = *GetInfo()->GetDicomSettings();
    // Tested from left to right, so nothing is sent unless the report was approved and its node
    // can receive. The host then learns of a locked report that was not sent.
    const bool sends = approve && nodes.NodeCanReceive(node) && SendFiles({path}, node);
    m_host.ReportStored(path, FStudyInfo.StudyInstanceUID, written.IsLocked() && !sends);
    // Told for an approved or complete report that went nowhere, but only where receiving nodes
    // are set up at all. One that is merely complete and was stored beside another has already had
    // its message.
    if ((approve || (written.isComplete && !isBeside)) && !sends && !nodes.GetReceivingNodeNames().isEmpty())
        tell(text("ReportStaysHere", "The report is stored here. It was sent to no archive."));
    // Asks only if somebody has typed on while the report was being stored.
    close();
}

void TReportWriterForm::btnClipboardClick() {
    QStringList lines{text("ReportPatientName", "Patient Name:") + ' ' + ShownName(FStudyInfo.PatientName),
                      text("ReportPatientID", "Patient ID:") + ' ' + FStudyInfo.PatientID,
                      text("ReportBirthDate", "Date Of Birth:") + ' ' + FormatDicomDate(FStudyInfo.PatientBD),
                      text("ReportStudyDate", "Study date:") + ' ' + FormatDicomDate(FStudyInfo.StudyDate)};
    const ReportText report = Text();
    const std::pair<QString, QString> names[] = {
        {text("ReportObserver", "Observer:"), report.observer},
        {text("ReportVerifier", "Verifier:"), report.verifier},
        {text("ReportInstitution", "Institution:"), report.institution}};
    for (const auto& [caption, name] : names)
        if (!name.isEmpty()) lines << caption + ' ' + name;
    lines << QString();
    // An empty text keeps its caption, so the three parts stand in the copy in any case.
    for (size_t i = 0; i < m_texts.size(); ++i)
        lines << QString() << m_panels[i]->Caption() + ':' << m_texts[i]->toPlainText();
    QApplication::clipboard()->setText(lines.join('\n'));
}

QString TReportWriterForm::Page() const {
    // Exists until the method returns, so the temporary report can be read while the page is made,
    // and disappears with the folder.
    const QTemporaryDir folder(GetInfo()->TempDir() + "report");
    const QString report = IsStored() ? m_base : folder.filePath("SR.dcm");
    // Unsaved text is written as a report too, so the page is made in the same way whether it is
    // stored or not. The archive gets nothing of it. Errors go on to btnPrintClick, which shows
    // them.
    if (!IsStored()) ReportFile::Write(Order(), report);
    const QByteArray page = ReportPage(report);
    if (page.isEmpty()) throw Error(report + " cannot be read");
    return ReportHtml(page);
}

void TReportWriterForm::btnPrintClick() {
    // A stored report is printed as it is. An unsaved one has to be written first and therefore
    // needs its names.
    if (!IsStored() && !m_names->AreGiven(chkVerified->isChecked())) return;
    PrintMaterial material;
    material.studies = {{FStudyInfo, {}}};
    material.shownStudy = FStudyInfo.StudyInstanceUID;
    try {
        material.report = Page();
    } catch (const Error& e) {
        ShowMessage(this, {.text = text("ReportNotPrinted", "The report cannot be printed."),
                           .details = e.Message(),
                           .type = QMessageBox::Critical});
        return;
    }
    TPrintPreviewForm preview(this);
    preview.SetMaterial(material);
    preview.ShowModal();
}

// --- end ---

void TReportWriterForm::keyPressEvent(QKeyEvent* event) {
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // Tested with & because Enter on the number pad carries a modifier of its own, and a
    // comparison for equality would miss it.
    if (isEnter && event->modifiers() & Qt::ControlModifier) return btnApproveClick();
    if (event->key() == Qt::Key_M && event->modifiers() == Qt::ControlModifier) return SwitchToModules();
    // Takes the way through closeEvent, with its question about unsaved text.
    if (event->key() == Qt::Key_Escape) return void(close());
    TNyForm::keyPressEvent(event);
}

void TReportWriterForm::closeEvent(QCloseEvent* event) {
    // The background work comes back to this window when it is done. Whoever must close it calls
    // WaitForStoring first.
    if (m_isStoring) return event->ignore();
    const auto answer =
        IsBeingWritten()
            ? ShowMessage(this,
                          {.text = text("ReportNotYetSaved",
                                        "Report was not yet saved or printed, do you "
                                        "want to close it anyway?"),
                           .details = (m_reason.isEmpty() ? QString() : m_reason + '\n') + named(FStudyInfo),
                           .type = QMessageBox::Warning,
                           .buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Ignore,
                           .captions = {text("ReportDiscard", "Discard"), text("ReportGoBack", "Back to it"),
                                        text("ReportFinishLater", "Finish later")}})
            : QMessageBox::Yes;
    // Yes discards the text, Ignore keeps it as a draft. With No or any other answer the window
    // stays.
    if (answer != QMessageBox::Yes && answer != QMessageBox::Ignore) return event->ignore();
    if (!m_modules->Keep())
        ShowMessage(this, {.text = text("ModulesNotSaved", "The text modules could not be saved."),
                           .type = QMessageBox::Critical});
    tmAssignNewDCMObject->stop();
    // Must not fire after the window has closed: KeepDraft takes a hidden window for one without
    // text and would remove the draft that "Finish later" leaves.
    m_keepSoon->stop();
    // Called while the window is still visible, since KeepDraft would otherwise remove the draft
    // instead of writing it.
    if (answer == QMessageBox::Ignore)
        KeepDraft();  // the command "Report" goes on with this text
    else
        ReportDraft::Remove(FStudyInfo.StudyInstanceUID);
    GetInfo()->GetAdditionalSettings()->ReportFontSize = seFontSize->value();
    TNyForm::closeEvent(event);
}
