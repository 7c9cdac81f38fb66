/*
 * Lets the user write a mail, choose how studies are attached and follow the sending. showEvent()
 * fills the controls from the shared mail settings, and changes of attachment type, size limit and
 * mail client go straight back into them. SendButtonClick() checks the input and starts a MailRun,
 * whose signals lead to ShowProgress() and MailingEnded(). EndMailing() lets go of the run and
 * enables the controls again, both when the run ends and when the window closes during it.
 * SetStudies() supplies the studies to send.
 */
#include "exchange/mail/SendMailForm.h"

#include <QButtonGroup>
#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QShowEvent>
#include <QSpinBox>

#include "core/Config.h"
#include "exchange/Pseudonyms.h"
#include "exchange/StudyFiles.h"
#include "exchange/mail/AddrManagerForm.h"
#include "exchange/mail/MailServerDialog.h"
#include "exchange/mail/MailSettingsForm.h"
#include "picture/StudyCaption.h"
#include "ui/Busy.h"
#include "ui/Desktop.h"
#include "ui/DialogParts.h"
#include "ui/MessageDialog.h"
#include "ui/controls/TextEdit.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

// Places in Messages. The order has to match the list in UpdateLanguage().
enum Text { Unprotected, UnprotectedPictures, PreparingText, SendingText, DownloadingText, Failed, Yes, No };

constexpr int optionsWidth = 296;

QPushButton* makeButton(const char* name, const char* caption) {
    auto* button = new QPushButton(caption);
    button->setObjectName(name);
    // In a dialog Qt makes push buttons automatic defaults, so Enter in a field could press one of
    // them.
    button->setAutoDefault(false);
    return button;
}

QRadioButton* makeChoice(const char* name, const char* caption, QButtonGroup* group) {
    auto* choice = new QRadioButton(caption);
    choice->setObjectName(name);
    // All choices of the options column get the same parent widget, where Qt would let only one of
    // them be checked. The groups keep the choice of type apart from that of the mail client.
    group->addButton(choice);
    return choice;
}

// The encryption option counts for DICOM only, a ZIP password for both types, provided that it is
// not empty. JPEG with UseEncryption set and no ZIP compression is therefore not encrypted.
bool isEncrypted(const TMailSettings& settings) {
    const bool isDicom = settings.ExportType == 0;
    return (isDicom && settings.UseEncryption) ||
           (settings.UseZIPCompression && settings.UseZIPPassword && !settings.ZIPPassword.isEmpty());
}

}  // namespace

TSendMailForm::TSendMailForm(QWidget* AOwner) : TNyCustomForm(AOwner) {
    setWindowTitle("Send email");
    SetCloseOnEscape(false);  // a letter is not thrown away by a key
    auto* content = new QHBoxLayout;
    content->setSpacing(32);
    content->addLayout(MakeLetter(), 1);
    content->addLayout(MakeOptions());
    auto* buttons = new TButtonRow;
    m_cancel = buttons->AddButton("Button2", "Cancel");
    connect(m_cancel, &QPushButton::clicked, this, &QDialog::reject);
    m_send = buttons->AddMainButton("Button1", "Send");
    m_send->setDefault(false);  // Enter in a field sends no half-written mail
    connect(m_send, &QPushButton::clicked, this, &TSendMailForm::SendButtonClick);
    buttons->AddAtLeft(MakeStatus());
    LayOutDialog(this, content, buttons);
    setMinimumSize(720, 480);
    resize(924, 504);
    // Comes last, because it writes into labels that MakeOptions() has created.
    UpdateLanguage();
}

TSendMailForm::~TSendMailForm() = default;

QLayout* TSendMailForm::MakeLetter() {
    m_recipients = new QComboBox;
    m_recipients->setObjectName("ComboBox1");
    m_recipients->setProperty("translated", false);
    m_recipients->setEditable(true);
    // Typed addresses do not become entries of the list, which shows the address book alone.
    m_recipients->setInsertPolicy(QComboBox::NoInsert);
    m_recipients->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    m_recipients->setMinimumContentsLength(20);
    QPushButton* book = makeButton("btnAddressBook", "Address book");
    connect(book, &QPushButton::clicked, this, &TSendMailForm::AddressBookClick);
    auto* to = new QHBoxLayout;
    to->setSpacing(8);
    to->addLayout(MakeField("lbTo", "To:", m_recipients), 1);
    to->addWidget(book, 0, Qt::AlignBottom);

    m_subject = new QLineEdit;
    m_subject->setObjectName("Edit1");
    m_text = new TTextEdit;
    m_text->setObjectName("Memo1");
    // Tab leads on to the next control instead of putting a tab into the letter.
    m_text->setTabChangesFocus(true);
    m_whose = MakeLabel("");
    m_whose->setWordWrap(true);
    auto* letter = new QVBoxLayout;
    letter->setSpacing(12);
    letter->addLayout(MakeField("lbStudies", "Images of:", m_whose));
    letter->addLayout(to);
    letter->addLayout(MakeField("lbSubject", "Subject:", m_subject));
    letter->addLayout(MakeField("lbText", "Text", m_text), 1);
    return letter;
}

QLayout* TSendMailForm::MakeOptions() {
    auto* grid = new QGridLayout;
    grid->setHorizontalSpacing(16);
    grid->setVerticalSpacing(8);
    // The helpers below share this counter, so the order of their calls is the order of the rows.
    int row = 0;
    const auto addRow = [&](const char* name, const char* caption, QWidget* value, QWidget* field = nullptr) {
        // Without a caption the first column stays empty. This puts the second choice of a pair
        // right below the first.
        if (caption) {
            QLabel* label = MakeLabel("note", caption, name);
            // The field is given apart from the value, since the spin box lies inside a container
            // that cannot take the focus for it.
            label->setBuddy(field);
            grid->addWidget(label, row, 0);
        }
        grid->addWidget(value, row++, 1);
    };
    const auto addHeading = [&](const char* name, const char* caption) {
        // An empty row of 12 pixels sets a heading off from the group above; the first heading
        // needs none.
        if (row > 0) grid->setRowMinimumHeight(row++, 12);
        grid->addWidget(MakeLabel("heading", caption, name), row++, 0, 1, 2);
    };
    const auto addButton = [&](const char* name, const char* caption, void (TSendMailForm::*run)()) {
        QPushButton* button = makeButton(name, caption);
        connect(button, &QPushButton::clicked, this, run);
        grid->addWidget(button, row++, 0, 1, 2, Qt::AlignLeft);
    };

    auto* types = new QButtonGroup(this);
    m_dicom = makeChoice("rgTypeDicom", "DICOM", types);
    m_pictures = makeChoice("rgTypeJpeg", "JPEG/ non-DICOM", types);
    // One button of the pair is enough: choosing DICOM unchecks this one, which also emits
    // toggled().
    connect(m_pictures, &QRadioButton::toggled, this, [this](bool checked) {
        GetInfo()->GetMailSettings()->ExportType = checked ? 1 : 0;
        UpdateAttachmentInfo();
    });
    m_encryption = MakeLabel("");
    m_compression = MakeLabel("");
    m_pseudonyms = MakeLabel("");
    m_pseudonyms->setWordWrap(true);
    addHeading("GroupBox1", "Image attachment");
    addRow("lbType", "Type:", m_dicom);
    addRow("", nullptr, m_pictures);
    addRow("lbEncryption", "Encryption:", m_encryption);
    addRow("lbCompression", "Compression:", m_compression);
    addRow("lbAnonymization", "Anonymization:", m_pseudonyms);
    addButton("btnOptions", "Change settings", &TSendMailForm::MailOptionsClick);

    m_sizeLimit = new QSpinBox;
    m_sizeLimit->setObjectName("SpinEdit1");
    m_sizeLimit->setRange(1, 100);
    // Connected only after setRange(), which lifts the initial value from 0 to 1 and would
    // otherwise overwrite the stored limit with 1.
    connect(m_sizeLimit, &QSpinBox::valueChanged, this,
            [this](int value) { GetInfo()->GetMailSettings()->AttachmentSplitValue = value; });
    auto* limit = new QWidget;
    auto* limitRow = new QHBoxLayout(limit);
    limitRow->setContentsMargins(0, 0, 0, 0);
    limitRow->addWidget(m_sizeLimit);
    limitRow->addWidget(new QLabel("MB"));
    limitRow->addStretch();
    auto* clients = new QButtonGroup(this);
    m_systemClient = makeChoice("RadioButton1", "System default", clients);
    m_systemClient->setToolTip(
        "While the mail program starts, other users of this computer can see subject and text.");
    m_ownClient = makeChoice("RadioButton2", "Internal", clients);
    connect(m_ownClient, &QRadioButton::toggled, this,
            [this](bool checked) { GetInfo()->GetMailSettings()->UseInternalMailClient = checked; });
    addHeading("GroupBox2", "Settings");
    addRow("lbLimit", "Attachment size limit:", limit, m_sizeLimit);
    addRow("lbClient", "Email client:", m_systemClient);
    addRow("", nullptr, m_ownClient);
    addButton("btnSetup", "Set up SMTP server", &TSendMailForm::SetupMailServerClick);

    // The row after the last one takes the spare height, so the others stay together at the top.
    grid->setRowStretch(row, 1);
    grid->setColumnStretch(1, 1);
    auto* column = new QVBoxLayout;
    column->addLayout(grid);
    // Gives the column a minimum width, so that it does not get narrower with shorter texts.
    column->addStrut(optionsWidth);
    return column;
}

QWidget* TSendMailForm::MakeStatus() {
    lStatus = MakeLabel("");
    m_reason = MakeLabel("note");
    m_reason->setWordWrap(true);
    SendProgress = new QProgressBar;
    SendProgress->setTextVisible(false);
    QSizePolicy place = SendProgress->sizePolicy();
    // The hidden bar keeps its space, so the texts above it do not jump when sending starts.
    place.setRetainSizeWhenHidden(true);
    SendProgress->setSizePolicy(place);
    auto* texts = new QHBoxLayout;
    texts->setSpacing(12);
    texts->addWidget(lStatus);
    texts->addWidget(m_reason, 1);
    auto* status = new QWidget;
    status->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    auto* layout = new QVBoxLayout(status);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(6);
    layout->addLayout(texts);
    layout->addWidget(SendProgress);
    return status;
}

void TSendMailForm::SetStudies(const TArrStudyInfo& studies) {
    constexpr int mostLines = 4;
    m_studies = studies;
    QStringList lines;
    for (const TStudyInfo& study : studies) lines << GetStudyTabCaption(study);
    // Set before the lines are cut, so the tool tip names every study.
    m_whose->setToolTip(ToolTipText(lines.join('\n')));
    // Four studies are shown in full. Of six, the first three appear, followed by "..." as the
    // fourth line.
    if (lines.size() > mostLines) lines = lines.mid(0, mostLines - 1) << "...";
    m_whose->setText(lines.join('\n'));
}

void TSendMailForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    Messages = LocalizeLines(
        objectName(), "Messages",
        {"WARNING: The email encryption and/or anonymization functions are disabled. Therefore, the selected "
         "DICOM objects cannot be sent safely. The unprotected sending of patient-related data may violate "
         "existing data protection laws. Do you wish to send the email(s) anyway?",
         "WARNING: The selected data cannot be encrypted or anonymized as JPEG / non-DICOM objects. "
         "Therefore, it cannot be sent safely. The unprotected sending of patient-related data may violate "
         "existing data protection laws. Of each film only the first image is sent. Do you wish to send the "
         "email(s) anyway?",
         "Preparing", "Sending", "Downloading", "Sending to %s failed", "Yes", "No"});
    // The labels hold words from Messages, so they have to be written again in the new language.
    UpdateAttachmentInfo();
}

void TSendMailForm::showEvent(QShowEvent* event) {
    // Spontaneous events come from the window system, for example when a minimized window is
    // restored. The letter must survive these.
    if (!event->spontaneous()) {
        const TMailSettings& settings = *GetInfo()->GetMailSettings();
        (settings.ExportType == 0 ? m_dicom : m_pictures)->setChecked(true);
        (settings.UseInternalMailClient ? m_ownClient : m_systemClient)->setChecked(true);
        // The spin box takes 1 to 100. A stored 250 becomes 100, and if that changes the box, the
        // 100 is written back into the settings.
        m_sizeLimit->setValue(settings.AttachmentSplitValue);
        // Needed although the choices have slots: a button that already stands as stored emits no
        // toggled().
        UpdateAttachmentInfo();
        m_text->clear();
        m_subject->clear();
        FillAddressCombo();
        // FillAddressCombo() keeps the text of the field, so the recipients of the last mail have
        // to be cleared after it.
        m_recipients->clearEditText();
        ShowStatus({});
        SendProgress->hide();
        m_recipients->setFocus();
        // One object serves all tries while the window is open, so sending again after a failure
        // uses the same pseudonyms object. The next opening begins with a new one.
        FAnonDataList = std::make_shared<Pseudonyms>();
    }
    TNyCustomForm::showEvent(event);
}

void TSendMailForm::done(int result) {
    // Closing the window during sending ends the run here. After a successful run MailingEnded()
    // has already done so, and this call does nothing.
    EndMailing();
    FAnonDataList.reset();
    TNyCustomForm::done(result);
}

// --------------------------------------------------------------------------------- what will be sent how

void TSendMailForm::UpdateAttachmentInfo() {
    const TMailSettings& settings = *GetInfo()->GetMailSettings();
    const bool isDicom = settings.ExportType == 0;
    const auto show = [&](QLabel* label, bool isOn) {
        label->setText(Messages[isOn ? Yes : No]);
        Mark(label, "kind", isOn ? "" : "warning");
    };
    show(m_encryption, isEncrypted(settings));
    // For pictures this shows "No" even when anonymization is switched on, because the option
    // takes effect for DICOM only.
    show(m_pseudonyms, isDicom && settings.UseAnonymization);
    // Replaces the plain "Yes" that was just set, while the label keeps its unmarked look.
    if (isDicom && settings.UseAnonymization)
        m_pseudonyms->setText(
            Messages[Yes] + ", " +
            TNyLocalize::Localize("MailBurntIn", "but not what is written in the pictures"));
    QStringList compression;
    if (isDicom) compression << GetCompressionString(settings);
    if (settings.UseZIPCompression) compression << "ZIP";
    // An empty description would leave a stray " + " in the joined text. An empty entry and "ZIP"
    // give just "ZIP".
    compression.removeAll(QString());
    m_compression->setText(compression.isEmpty() ? Messages[No] : compression.join(" + "));
    m_sizeLimit->setEnabled(settings.UseZIPCompression);
}

void TSendMailForm::MailOptionsClick() {
    TMailSettingsForm(this).ShowModal();
    UpdateAttachmentInfo();
}

void TSendMailForm::SetupMailServerClick() {
    TMailServerDialog dialog(this);
    dialog.SelectSMTPSettings();
    dialog.ShowModal();
}

// -------------------------------------------------------------------------------------------- recipients

TAddrManagerForm* TSendMailForm::AddrManagerForm() {
    // Made at first use and then kept, with this window as its owner. The first showing already
    // needs it, since the list of recipients is filled from it.
    if (!FAddrManagerForm) FAddrManagerForm = new TAddrManagerForm(this);
    return FAddrManagerForm;
}

void TSendMailForm::AddressBookClick() {
    const bool isChosen = AddrManagerForm()->ShowModal() == Accepted;
    // Done however the address book was closed, because its entries may have changed in the
    // meantime.
    FillAddressCombo();
    if (isChosen && !AddrManagerForm()->FAddress.isEmpty())
        m_recipients->setEditText(AddrManagerForm()->FAddress);
    // Shows the beginning of a long list of recipients rather than its end.
    m_recipients->lineEdit()->home(false);
}

void TSendMailForm::FillAddressCombo() {
    // Clearing the list also empties the field, and adding entries to an empty list selects the
    // first. The text is therefore kept and put back at the end.
    const QString text = m_recipients->currentText();
    m_recipients->clear();
    m_recipients->addItems(AddrManagerForm()->GetEMailAddresses());
    m_recipients->setEditText(text);
}

bool TSendMailForm::CheckRecipients() {
    if (AreValidAddresses(ReadMailAddresses(m_recipients->currentText()))) return true;
    MessageDlgCentered(this, LocalizeLines("AddrManagerForm", "Messages", {"No valid email address"})[0]);
    m_recipients->setFocus();
    return false;
}

// Without a complete address nobody could answer, and some servers turn a bare name into an address of their
// own.
bool TSendMailForm::CheckSender() {
    const TMailSettings& settings = *GetInfo()->GetMailSettings();
    // The own address is needed only for the internal client; with the system's mail program the
    // check is passed at once.
    if (!settings.UseInternalMailClient || settings.POP3.EMail.contains('@')) return true;
    MessageDlgCentered(
        this, TNyLocalize::Localize("MailOwnAddress", "Please enter your own e-mail address first."));
    TMailServerDialog dialog(this);
    dialog.SelectOwnAddress();
    // `settings` is a reference to the shared settings, so this sees the address as it stands
    // after the dialog. An accepted dialog without an "@" in the address still stops the sending.
    return dialog.ShowModal() == Accepted && settings.POP3.EMail.contains('@');
}

bool TSendMailForm::ConfirmUnprotected() {
    const TMailSettings& settings = *GetInfo()->GetMailSettings();
    // Pseudonyms alone are not enough here: DICOM that is anonymized but not encrypted still leads
    // to the question. "No" is the default button, so pressing Enter does not send.
    if (isEncrypted(settings)) return true;
    const bool isDicom = settings.ExportType == 0;
    return ShowMessage(this, {.text = Messages[isDicom ? Unprotected : UnprotectedPictures],
                              .type = QMessageBox::Warning,
                              .buttons = QMessageBox::Yes | QMessageBox::No,
                              .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
}

// ----------------------------------------------------------------------------------------------- sending

void TSendMailForm::SendButtonClick() {
    // The checks stop at the first that fails, so the user gets one question or message at a time
    // and nothing has started yet.
    if (!CheckRecipients() || !CheckSender() || !ConfirmUnprotected()) return;
    m_run = new MailRun({.studies = m_studies,
                         .to = ReadMailAddresses(m_recipients->currentText()),
                         .subject = m_subject->text(),
                         .text = m_text->toPlainText(),
                         .settings = *GetInfo()->GetMailSettings()},
                        FAnonDataList, this);
    // The answer decides whether the run goes on without the missing items. It is set before
    // Start(), as are the connections, so that no report is lost.
    m_run->OnMissing = [this](const QStringList& missing) {
        return ShowMessage(
                   this, {.text = TNyLocalize::Localize(
                              "MailIncomplete", "Not everything can be sent. Do you want to send the rest?"),
                          .details = missing.join('\n'),
                          .type = QMessageBox::Warning,
                          .buttons = QMessageBox::Yes | QMessageBox::No,
                          .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
    };
    connect(m_run, &MailRun::Progress, this, &TSendMailForm::ShowProgress);
    connect(m_run, &MailRun::Finished, this, &TSendMailForm::MailingEnded);
    // Cancel stays enabled: it calls reject(), which leads through done() to EndMailing().
    DisableControlsExcept({m_cancel, lStatus, m_reason, SendProgress});
    SetWorking(this, true);
    // Shows activity at once, before the run sends its first report.
    ShowProgress(MailRun::Preparing, -1);
    m_run->Start();
}

void TSendMailForm::ShowProgress(MailRun::Step step, int percent) {
    const QString text = Messages[step == MailRun::Downloading ? DownloadingText
                                  : step == MailRun::Preparing ? PreparingText
                                                               : SendingText];
    // A negative percentage means that the progress is unknown. -1 gives "Sending" alone, 40 gives
    // "Sending 40%".
    ShowStatus(percent < 0 ? text : text + QString(" %1%").arg(percent));
    // With the range 0 to 0 Qt shows a bar that moves without a value.
    SendProgress->setRange(0, percent < 0 ? 0 : 100);
    SendProgress->setValue(qMax(0, percent));
    SendProgress->show();
}

void TSendMailForm::ShowStatus(const QString& text, const QString& reason) {
    // A reason is given for failures only, so it also decides whether the status is marked as
    // danger.
    Mark(lStatus, "kind", reason.isEmpty() ? "" : "danger");
    lStatus->setText(text);
    m_reason->setText(reason);
}

void TSendMailForm::MailingEnded(const MailResult& result, const QString& problem) {
    // Fetched first, because EndMailing() sets m_run to null.
    const QStringList files = m_run->Files();
    EndMailing();
    if (result) {
        TellArrivedMeanwhile(this, m_studies, files);
        return accept();
    }
    // The button can take the focus again because EndMailing() has enabled the controls.
    m_send->setFocus();
    ShowStatus({});
    // Ends the moving state that a step of unknown length may have left, so that reset() leaves an
    // empty bar.
    SendProgress->setRange(0, 100);
    SendProgress->reset();
    // After a failure the empty bar stays visible, while after a cancellation the window looks as
    // it did before sending.
    SendProgress->setVisible(result.reason != MailResult::Cancelled);
    if (result.reason == MailResult::Cancelled) return;
    // A problem text means that no mail was made, whichever client is chosen, so this case comes
    // before the question of the client.
    if (!problem.isEmpty()) {
        ShowMessage(this, {.text = TNyLocalize::Localize("MailNotPrepared",
                                                         "The mail could not be made. Nothing was sent."),
                           .details = problem,
                           .type = QMessageBox::Critical});
    } else if (GetInfo()->GetMailSettings()->UseInternalMailClient) {
        const QString server = OutgoingServer(GetInfo()->GetMailSettings()->SMTP).Title();
        // The translated text keeps "%s" as the place for the title of the server.
        const QString text = QString(Messages[Failed]).replace("%s", server);
        GetLogger()->LogError(text, "email send");
        ShowStatus(text, InWords(result));
    } else {
        ShowMessage(this,
                    {.text = TNyLocalize::Localize("MailProgramFailed",
                                                   "Email not sent (error or aborted). See application log."),
                     .details = result.answer,
                     .type = QMessageBox::Critical});
    }
}

void TSendMailForm::EndMailing() {
    // Both done() and MailingEnded() call this, and either may find that the run has already
    // ended.
    if (!m_run) return;
    // The run exists until the event loop deletes it. Without disconnecting, a late signal could
    // reach MailingEnded() when m_run is already null.
    m_run->disconnect(this);
    // Not deleted directly, because this can be called from a slot of the run's own Finished
    // signal.
    m_run->deleteLater();
    m_run = nullptr;
    SetWorking(this, false);
    EnableControls();
}
