/*
 * Shows the mails of a POP3 mailbox, fetches one of them, unpacks its attachments and hands the
 * studies to the host, which copies them into the database. The commands start a job in m_work and
 * return at once; its signals, wired in Connect(), lead to MailChecked(), MailsRetrieved() and
 * MailsDeleted(). SetBusy() brackets each job and locks the commands meanwhile. m_retrieving,
 * m_received and m_folder describe the mail last fetched and feed the display, the import and the
 * final deletion. m_work exists only from showEvent() to done(), so callbacks that come late test
 * it first.
 */
#include "exchange/mail/EMailInterface.h"

#include <QGridLayout>
#include <QHeaderView>
#include <QLabel>
#include <QMenuBar>
#include <QMouseEvent>
#include <QProgressBar>
#include <QPushButton>
#include <QShowEvent>
#include <QSplitter>
#include <QStackedWidget>
#include <QTreeView>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Texts.h"
#include "exchange/hosts.h"
#include "exchange/mail/MailList.h"
#include "exchange/mail/MailServerDialog.h"
#include "exchange/mail/MailText.h"
#include "exchange/mail/ReceivedArchives.h"
#include "ui/CommandTable.h"
#include "ui/DialogParts.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"
#include "ui/controls/ToolBar.h"
#include "ui/dialogs/EnterPwdDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

// Indices into Messages. The order has to match the default lines in UpdateLanguage(), or the
// window shows the wrong sentences.
enum Text {
    Connecting,
    LoginFailed,
    RetrievingMessage,
    NumberOfMails,
    ConnectedTo,
    ReallyDelete,
    NoMessages,
    PartsMissing
};

constexpr char source[] = "e-mail retrieve";

// Reads the settings afresh at each call, so a job started after SetupExecute() already uses the
// new server.
MailServer mailbox() {
    return IncomingServer(TConfig::GetInstance()->GetInfo()->GetMailSettings()->POP3);
}

QLabel* makeValue(const char* name) {
    QLabel* label = MakeLabel("", {}, name);
    label->setProperty("translated", false);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    // With the width ignored, a long subject or list of recipients is cut off instead of widening
    // the window. ShowMail() gives the full text as a tooltip.
    label->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    return label;
}

}  // namespace

TEMailInterface::TEMailInterface(QWidget* AOwner)
    : TNyCustomForm(AOwner, Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint),
      m_mails(new MailList(this)) {
    setWindowTitle("E-Mail");
    lvHeaders = new QTreeView;
    lvHeaders->setObjectName("lvHeaders");
    // setModel() gives the view a new selection model, so it has to come before the connections to
    // selectionModel() below.
    lvHeaders->setModel(m_mails);
    lvHeaders->setRootIsDecorated(false);
    lvHeaders->setAllColumnsShowFocus(true);
    SetUpTree(lvHeaders);
    lvHeaders->setSelectionMode(QAbstractItemView::ExtendedSelection);
    QHeaderView* header = lvHeaders->header();
    header->setStretchLastSection(false);
    header->setSectionResizeMode(MailList::Subject, QHeaderView::Stretch);
    header->resizeSection(MailList::From, 160);
    for (const int column : {MailList::Date, MailList::Size})
        header->setSectionResizeMode(column, QHeaderView::ResizeToContents);
    connect(lvHeaders, &QTreeView::clicked, this, &TEMailInterface::HeaderClicked);
    // A double click bypasses the command table and its enabled state, so it has to check for a
    // running job itself.
    connect(lvHeaders, &QTreeView::doubleClicked, this, [this] {
        if (!m_isBusy) RetrieveExecute();
    });
    connect(lvHeaders->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            [this] { Commands()->Refresh(); });
    // Moving to a row that does not belong to the letter shown empties the display. While a job
    // runs the display stays, and SetBusy(false) leads the user back to the shown mail afterwards.
    connect(lvHeaders->selectionModel(), &QItemSelectionModel::currentRowChanged, this,
            [this](const QModelIndex& row) {
                if (!m_isBusy && !IsShown(row.row())) ClearMessageDisplay();
            });
    connect(m_mails, &MailList::modelReset, this, &TEMailInterface::ClearMessageDisplay);
    // The commands must exist before MakeTop() runs, since the menu and the tool bar look them up
    // by name.
    AddCommands();

    html = new MailText;
    html->setObjectName("html");
    auto* message = new QWidget;
    auto* parts = new QVBoxLayout(message);
    parts->setContentsMargins(0, 0, 0, 0);
    parts->setSpacing(0);
    parts->addWidget(MakeHead());
    parts->addWidget(html, 1);
    parts->addWidget(MakeStrip());
    auto* splitter = new QSplitter(Qt::Vertical);
    splitter->addWidget(lvHeaders);
    splitter->addWidget(message);
    splitter->setStretchFactor(0, 2);
    splitter->setStretchFactor(1, 3);
    splitter->setSizes({200, 300});
    splitter->setChildrenCollapsible(false);

    StatusBarBottom = MakeLabel("note");
    StatusBarBottom->setContentsMargins(16, 5, 16, 5);
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->setSpacing(0);
    whole->addWidget(MakeTop());
    whole->addWidget(MakeLine());
    whole->addWidget(splitter, 1);
    whole->addWidget(MakeLine());
    whole->addWidget(StatusBarBottom);
    setMinimumSize(700, 500);
    resize(924, 700);
    // Comes last because it needs the finished widgets and commands, and because it fills
    // Messages, which SetBusy() and the job handlers index without a check.
    UpdateLanguage();
}

TEMailInterface::~TEMailInterface() = default;

void TEMailInterface::AddCommands() {
    CommandTable& table = *Commands();
    // These conditions are evaluated again with Refresh(), which SetBusy() and each change of the
    // selection call. A new condition that depends on other state needs its own call of Refresh().
    const auto isFree = [this] { return !m_isBusy; };
    const auto isSelected = [this] { return !m_isBusy && !SelectedRows().isEmpty(); };
    table.AddMenu("MessageFunctions1", "&Message Functions");
    // Has no condition, so the window can be left during a job too; done() then ends the job.
    table.Add({.names = {"Exit1"}, .caption = "E&xit", .run = [this] { reject(); }});
    table.Add({.names = {"CheckMail"},
               .caption = "&Check mail",
               .hint = "Connect to server and get headers",
               .icon = "email",
               .menu = "MessageFunctions1",
               .key = QKeySequence::Refresh,
               .run = [this] { CheckMailExecute(); },
               .enabled = isFree,
               .shortCaption = "Check mail"});
    table.Add({.names = {"Retrieve"},
               .caption = "&Retrieve",
               .hint = "Retrieve current message",
               .icon = "retrieve",
               .menu = "MessageFunctions1",
               .run = [this] { RetrieveExecute(); },
               .enabled = isSelected});
    table.Add({.names = {"Delete"},
               .caption = "&Delete",
               .hint = "Delete the selected messages from the server",
               .icon = "delete",
               .menu = "MessageFunctions1",
               .key = QKeySequence::Delete,
               .run = [this] { DeleteMessages(true); },
               .enabled = isSelected});
    table.AddSeparator("MessageFunctions1");
    table.Add({.names = {"DeleteAllMails"},
               .caption = "Delete &all messages",
               .menu = "MessageFunctions1",
               .run = [this] { DeleteMessages(true, true); },
               .enabled = [this] { return !m_isBusy && m_mails->rowCount() > 0; }});
    table.Add({.names = {"Setup"},
               .caption = "Setup",
               .hint = "Setup POP/SMTP",
               .icon = "settings",
               .run = [this] { SetupExecute(); },
               .enabled = isFree});
    // This command has no icon, since a menu bar would show it instead of the caption.
    table.Add(
        {.names = {"Setup1"}, .caption = "&Setup", .run = [this] { SetupExecute(); }, .enabled = isFree});
}

QWidget* TEMailInterface::MakeTop() {
    auto* menu = new QMenuBar;
    menu->addAction(Commands()->Find("Exit1"));
    Commands()->FillMenuBar(menu);
    menu->addAction(Commands()->Find("Setup1"));
    m_bar = new TToolBar(*Commands(), {"CheckMail", "Retrieve", "Delete", "", "Setup"});
    pnlServerName = MakeLabel("");
    StatusBarHeader = MakeLabel("note");
    auto* server = new QVBoxLayout;
    server->setSpacing(2);
    server->addStretch();
    server->addWidget(pnlServerName);
    server->addWidget(StatusBarHeader);
    server->addStretch();
    auto* row = new QHBoxLayout;
    row->setContentsMargins(0, 0, 16, 0);
    row->addWidget(m_bar, 1);
    row->addLayout(server);
    auto* top = new QWidget;
    auto* layout = new QVBoxLayout(top);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->setMenuBar(menu);
    layout->addLayout(row);
    return top;
}

QWidget* TEMailInterface::MakeHead() {
    auto* head = new QWidget;
    auto* grid = new QGridLayout(head);
    grid->setContentsMargins(16, 10, 16, 10);
    grid->setHorizontalSpacing(12);
    grid->setVerticalSpacing(2);
    // Puts a caption into the given column and its value into the next one, and stores the value
    // label in the member passed by reference. "Subject:" in column 2 has its value in column 3,
    // which is why columns 1 and 3 are the ones that stretch.
    const auto add = [grid](int row, int column, const char* name, const char* caption, QLabel*& value,
                            const char* valueName) {
        grid->addWidget(MakeLabel("note", caption, name), row, column);
        value = makeValue(valueName);
        grid->addWidget(value, row, column + 1);
    };
    add(0, 0, "lbFrom", "From:", From, "From");
    add(1, 0, "lbTo", "To:", Recipients, "Recipients");
    add(2, 0, "lbCc", "Cc:", Cc, "Cc");
    add(0, 2, "lbSubject", "Subject:", Subject, "Subject");
    add(1, 2, "lbDate", "Date:", Date, "Date");
    grid->setColumnStretch(1, 1);
    grid->setColumnStretch(3, 1);
    return head;
}

// Builds the strip below the letter with two pages: progress at index 0 and import at index 1.
// ShowStrip() relies on this order.
QWidget* TEMailInterface::MakeStrip() {
    const auto makeBar = [] {
        auto* bar = new QProgressBar;
        bar->setTextVisible(false);
        return bar;
    };
    OverallProgress = makeBar();
    PartialProgress = makeBar();
    auto* progress = new QWidget;
    auto* bars = new QGridLayout(progress);
    bars->setContentsMargins(16, 10, 16, 10);
    bars->setHorizontalSpacing(12);
    bars->addWidget(MakeLabel("", "Overall", "lbOverall"), 0, 0);
    bars->addWidget(OverallProgress, 0, 1);
    bars->addWidget(MakeLabel("", "Part", "lbPart"), 1, 0);
    bars->addWidget(PartialProgress, 1, 1);
    auto* cancel = new QPushButton("Cancel");
    cancel->setObjectName("CancelButton");
    cancel->setAutoDefault(false);
    // Reads m_work at the click and not now, as showEvent() makes a new object each time the
    // window is opened.
    connect(cancel, &QPushButton::clicked, this, [this] { m_work->Cancel(); });
    bars->addWidget(cancel, 0, 2, 2, 1);

    auto* import = new QWidget;
    auto* row = new QHBoxLayout(import);
    row->setContentsMargins(16, 8, 16, 8);
    QLabel* sentence =
        MakeLabel("", "Click here to import the attachments into the filesystem table", "lbImport");
    sentence->setCursor(Qt::PointingHandCursor);
    sentence->installEventFilter(this);
    m_showStudies = new QPushButton("Show in Study Browser");
    m_showStudies->setObjectName("BitBtn1");
    m_showStudies->setProperty("main", true);
    m_showStudies->setAutoDefault(false);
    connect(m_showStudies, &QPushButton::clicked, this, &TEMailInterface::ImportButtonClick);
    row->addWidget(sentence, 1);
    row->addWidget(m_showStudies);

    m_strip = new QStackedWidget;
    m_strip->setObjectName("pnlAttachments");
    m_strip->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    m_strip->addWidget(progress);
    m_strip->addWidget(import);
    m_strip->hide();
    return m_strip;
}

// Makes the sentence in the import strip work like the button beside it. SetBusy() disables that
// button, so its state also tells whether a click may start an import. The event is passed on in
// any case.
bool TEMailInterface::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::MouseButtonRelease && m_showStudies->isEnabled()) ImportButtonClick();
    return TNyCustomForm::eventFilter(watched, event);
}

void TEMailInterface::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    Messages = LocalizeLines(
        objectName(), "Messages",
        {"Connecting....", "Login to %s failed.", "Retrieving message",
         "Number of emails: %s Overall size on server: %s", "Connected to %s",
         "Are you sure you want to delete the selected message(s) irrevocably from the mail server?",
         "No messages on the server", "This is a multi-part DICOM E-mail. There are still parts missing."});
    m_mails->SetHeaders(LocalizeLines(objectName(), "TableHeaders", {"Subject", "From", "Date", "size"}));
}

// ----------------------------------------------------------------------------------------------- showing

void TEMailInterface::showEvent(QShowEvent* event) {
    // Spontaneous events come from the window system, for example when a minimised window is
    // restored. Only a real opening may start afresh, otherwise the list and the fetched mail
    // would be lost.
    if (!event->spontaneous()) {
        m_closesAfterDeletion = m_wasChecked = false;
        m_work = new MailboxWork(this);
        Connect(m_work);
        m_mails->Clear();
        ShowStatus(TNyLocalize::Localize("MailNoneSelected", "No message selected"));
        StatusBarHeader->clear();
        pnlServerName->setText(GetInfo()->GetMailSettings()->POP3.ServerName);
        SetBusy(false);
        lvHeaders->setFocus();
    }
    TNyCustomForm::showEvent(event);
}

void TEMailInterface::done(int result) {
    // The member becomes null before the object is deleted, so whatever runs during or after the
    // deletion already finds the window closed. accept() and reject() both pass through here.
    delete std::exchange(m_work, nullptr);
    TNyCustomForm::done(result);
}

// Called for each new job object. The connections end with that object, so they do not add up when
// the window is opened again.
void TEMailInterface::Connect(MailboxWork* work) {
    connect(work, &MailboxWork::Connected, this, [this](int count, qint64) {
        ShowStatus(FillPlaceholders(Messages[ConnectedTo], {mailbox().Title()}));
        // Replaces the line just set, as an empty mailbox is more important to the user than the
        // connection.
        if (count == 0) ShowStatus(Messages[NoMessages]);
    });
    connect(work, &MailboxWork::Found, this, [this](const QList<MailboxEntry>& entries, int done, int count) {
        m_mails->Append(entries);
        StatusBarHeader->setText(FillPlaceholders(TNyLocalize::Localize("MailHeaders", "Message %d of %d"),
                                                  {QString::number(done), QString::number(count)}));
    });
    connect(work, &MailboxWork::Checked, this, &TEMailInterface::MailChecked);
    // mail counts from 1. With sizes of 100, 300 and 600 bytes and 150 bytes of the second mail
    // received, before is 100 and whole is 1000, so the overall bar shows 25 percent and the
    // partial one 50.
    connect(work, &MailboxWork::Receiving, this, [this](int mail, qint64 bytes) {
        qint64 whole = 0, before = 0;
        for (int i = 0; i < m_retrieving.size(); ++i) {
            whole += m_retrieving[i].size;
            if (i + 1 < mail) before += m_retrieving[i].size;
        }
        const MailboxEntry& present = m_retrieving[mail - 1];
        // Limits the result to 100, since more bytes may arrive than the list announced, and
        // divides by at least 1, so a mail of size 0 does no harm.
        const auto share = [](qint64 part, qint64 all) {
            return int(qMin<qint64>(100, part * 100 / qMax<qint64>(1, all)));
        };
        OverallProgress->setValue(share(before + bytes, whole));
        PartialProgress->setValue(share(bytes, present.size));
        ShowStatus(Messages[RetrievingMessage] + " \"" + present.head.subject + '"');
    });
    connect(work, &MailboxWork::Retrieved, this, &TEMailInterface::MailsRetrieved);
    connect(work, &MailboxWork::Deleted, this, &TEMailInterface::MailsDeleted);
}

// Locks or frees the window for a job. Set m_received and m_wasChecked before calling it with
// false: the first decides which row is highlighted, the second which hint an empty list shows.
void TEMailInterface::SetBusy(bool busy) {
    m_isBusy = busy;
    // Must follow the change of m_isBusy. The new current row then runs through the handler in the
    // constructor, which keeps the display because that row is the shown one.
    if (!busy) HighlightShownMail();
    m_showStudies->setEnabled(!busy);
    Commands()->Refresh();
    // An empty list says that there are no messages only after a successful check; before that it
    // names the command to use, and during a job it says nothing.
    const QString hint = busy ? QString()
                         : m_wasChecked
                             ? Messages[NoMessages]
                             : WithoutAccessKey(CommandTable::Caption(Commands()->Find("CheckMail")));
    SetEmptyText(lvHeaders, hint);
}

void TEMailInterface::ShowStatus(const QString& text) {
    StatusBarBottom->setText(text);
}

// Logs a failure and shows it in the status bar. Success and cancelling by the user leave no
// trace.
void TEMailInterface::ShowFailure(const MailResult& result) {
    if (result || result.reason == MailResult::Cancelled) return;
    const QString text = FillPlaceholders(Messages[LoginFailed], {mailbox().Title()});
    // The four reasons listed here are reported without the sentence about the failed login; other
    // failures get it in front, with the name of the server.
    const bool isLogin = result.reason != MailResult::Gone && result.reason != MailResult::File &&
                         result.reason != MailResult::Interrupted && result.reason != MailResult::Refused;
    GetLogger()->LogError((isLogin ? text + ' ' : QString()) + ForLog(result), source);
    ShowStatus((isLogin ? text + ' ' : QString()) + InWords(result));
}

void TEMailInterface::ShowCount(int count, qint64 size) {
    StatusBarHeader->setText(
        FillPlaceholders(Messages[NumberOfMails], {QString::number(count), FormatByteSize(size)}));
}

void TEMailInterface::ShowStrip(Strip strip) {
    m_strip->setVisible(strip != Strip::None);
    m_strip->setCurrentIndex(strip == Strip::Import ? 1 : 0);
}

// Empties m_received but leaves m_retrieving alone. This is enough for IsShown(), which finds no
// shown mail as long as m_received is empty.
void TEMailInterface::ClearMessageDisplay() {
    ShowMail({});
    m_received.clear();
    ShowStrip(Strip::None);
}

// Whether the letter below the list is that of this row.
bool TEMailInterface::IsShown(int row) const {
    // Compares keys and not rows, as rows move when mails are deleted. For a mail sent in parts,
    // the row of each fetched part counts as shown.
    return row >= 0 && !m_received.isEmpty() &&
           std::any_of(m_retrieving.begin(), m_retrieving.end(),
                       [&](const MailboxEntry& mail) { return mail.key == m_mails->At(row).key; });
}

// Leads back whoever has chosen another mail while the window was busy.
void TEMailInterface::HighlightShownMail() {
    // Stops at the first matching row, since SelectMailParts() extends the selection to the other
    // parts from there.
    for (int row = 0; row < m_mails->rowCount(); ++row) {
        if (!IsShown(row)) continue;
        lvHeaders->selectionModel()->setCurrentIndex(
            m_mails->index(row, 0), QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
        return SelectMailParts();
    }
}

// An empty mail clears the display; its invalid date gives an empty text.
void TEMailInterface::ShowMail(const ReceivedMail& mail) {
    const auto show = [](QLabel* label, const QString& text) {
        label->setText(text);
        label->setToolTip(ToolTipText(text));
    };
    show(From, mail.from);
    show(Recipients, mail.to);
    show(Cc, mail.cc);
    show(Subject, mail.subject);
    show(Date, mail.date.isValid() ? QLocale().toString(mail.date, "dd MMM yyyy HH:mm:ss") : QString());
    html->ShowMail(mail);
}

// ------------------------------------------------------------------------------------------- the mailbox

void TEMailInterface::CheckMailExecute() {
    // The list is emptied first because the headers arrive in portions, which the Found handler
    // appends.
    SetBusy(true);
    m_jumpToNewest = true;
    m_mails->Clear();
    StatusBarHeader->clear();
    ShowStatus(Messages[Connecting]);
    m_work->Check(mailbox());
}

void TEMailInterface::MailChecked(const MailboxState& state) {
    // Has to be set before SetBusy(), which chooses the hint for an empty list by it. A failed or
    // cancelled check leaves it false.
    m_wasChecked = bool(state.result);
    SetBusy(false);
    if (!state.result) return ShowFailure(state.result);
    ShowCount(state.count, state.size);
    if (m_mails->rowCount() == 0) return;
    // Without a click during the check, the last row is selected and nothing is fetched. After a
    // click, HeaderClicked() has cleared the flag and the current mail is fetched at once.
    if (!m_jumpToNewest) return RetrieveExecute();
    lvHeaders->setCurrentIndex(m_mails->index(m_mails->rowCount() - 1, 0));
    SelectMailParts();
}

void TEMailInterface::HeaderClicked() {
    if (m_isBusy)
        m_jumpToNewest = false;  // the clicked mail is fetched when the list is complete
    else if (SelectedRows().size() == 1)
        SelectMailParts();
}

// The selection model gives the rows in no useful order, so they are sorted to follow the list.
QList<int> TEMailInterface::SelectedRows() const {
    QList<int> rows;
    for (const QModelIndex& index : lvHeaders->selectionModel()->selectedRows()) rows << index.row();
    std::sort(rows.begin(), rows.end());
    return rows;
}

// Selects the parts that belong to the current mail, so that Delete takes them together. If part 2
// of 3 is clicked and the others are listed, three rows end up selected. The current row stays,
// and RetrieveExecute() starts from it.
void TEMailInterface::SelectMailParts() {
    const int row = lvHeaders->currentIndex().row();
    if (row < 0 || !m_mails->At(row).part.IsPart()) return;
    QItemSelection parts;
    for (const int part : m_mails->PartsOf(row))
        parts.select(m_mails->index(part, 0), m_mails->index(part, 0));
    lvHeaders->selectionModel()->select(parts,
                                        QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
}

// Fetches the current mail, not the whole selection, together with its other parts. The answer
// comes in MailsRetrieved().
void TEMailInterface::RetrieveExecute() {
    const int row = lvHeaders->currentIndex().row();
    if (row < 0) return;
    const QList<int> rows = m_mails->PartsOf(row);
    // If a part says that it is one of 3 and only 2 are in the list, nothing is fetched, since the
    // archive could not be put together.
    if (m_mails->At(row).part.IsPart() && rows.size() < m_mails->At(row).part.count) {
        MessageDlgCentered(this, Messages[PartsMissing]);
        return;
    }
    // The host provides the folder now and takes over the studies later, so nothing is fetched
    // without it.
    if (!m_host) return;
    ClearMessageDisplay();
    // Keeps copies of the entries, so progress, import and deletion do not depend on what happens
    // to the rows or the selection meanwhile.
    m_retrieving.clear();
    for (const int part : rows) m_retrieving << m_mails->At(part);
    OverallProgress->setValue(0);
    PartialProgress->setValue(0);
    ShowStrip(Strip::Progress);
    SetBusy(true);
    m_folder = m_host->NewFolder();
    m_work->Retrieve(mailbox(), m_retrieving, m_folder);
}

void TEMailInterface::MailsRetrieved(const MailResult& result, const QList<ReceivedMail>& mails) {
    // Comes before SetBusy(), so that the fetched mail counts as shown and its row is highlighted.
    // After a failure m_received stays empty and the selection is left alone.
    if (result) m_received = mails;
    SetBusy(false);
    ShowStrip(Strip::None);
    if (!result) return ShowFailure(result);
    // For a mail in parts, the head and text of the first part stand for the whole; the other
    // parts wait in m_received for the import.
    ShowMail(mails.first());
    ShowStatus(FillPlaceholders(Messages[ConnectedTo], {mailbox().Title()}));
    const bool hasFiles = std::any_of(mails.begin(), mails.end(),
                                      [](const ReceivedMail& mail) { return !mail.attachments.isEmpty(); });
    if (hasFiles) ShowStrip(Strip::Import);
}

void TEMailInterface::DeleteMessages(bool confirm, bool all) {
    if (confirm && ShowMessage(this, {.text = Messages[ReallyDelete],
                                      .type = QMessageBox::Warning,
                                      .buttons = QMessageBox::Yes | QMessageBox::No,
                                      .defaultButton = QMessageBox::No}) != QMessageBox::Yes)
        return;
    // Collected after the question and as keys, because the answer arrives later in
    // MailsDeleted(), which removes the entries by key.
    QStringList keys;
    if (all)
        for (int row = 0; row < m_mails->rowCount(); ++row) keys << m_mails->At(row).key;
    else
        for (const int row : SelectedRows()) keys << m_mails->At(row).key;
    SetBusy(true);
    m_work->Delete(mailbox(), keys);
}

void TEMailInterface::MailsDeleted(const MailboxState& state, const QStringList& keys) {
    SetBusy(false);
    // Happens before the result is looked at, so the mails reported in keys leave the list after a
    // failure too.
    m_mails->Remove(keys);
    if (state.result)
        ShowCount(state.count, state.size);
    else
        ShowFailure(state.result);
    // Set only by AskForDeletion(), when the deletion is the last step of an import. Otherwise the
    // window stays open.
    if (!m_closesAfterDeletion) return;
    // The status bar disappears with the window, so its text is repeated in a box that the user
    // has to close.
    if (!state.result) ShowMessage(this, {.text = StatusBarBottom->text(), .type = QMessageBox::Warning});
    accept();
}

void TEMailInterface::SetupExecute() {
    TMailServerDialog dialog(this);
    dialog.SelectPOP3Settings();
    if (dialog.ShowModal() != Accepted) return;
    pnlServerName->setText(GetInfo()->GetMailSettings()->POP3.ServerName);
    // The old list belongs to the former settings. With m_wasChecked reset, the empty list offers
    // the check again instead of claiming that there are no messages.
    m_mails->Clear();
    StatusBarHeader->clear();
    m_wasChecked = false;
    SetBusy(false);
}

// -------------------------------------------------------------------------------------- received studies

QString TEMailInterface::AskZipPassword(bool again) {
    TEnterPwdDialog dialog(this);
    dialog.SetZIPPasswordCaption();
    if (again) dialog.SetShowPasswordIsWrong();
    return dialog.ShowModal() == Accepted ? dialog.Password() : QString();
}

// Unpacks the attachments in the background and ends in Imported(). The strip that leads here
// appears only after a successful retrieval, so m_retrieving has at least one entry.
void TEMailInterface::ImportButtonClick() {
    SetBusy(true);
    const ZipArchive::Questions questions{
        [this, self = QPointer<QObject>(this)](bool again) {
            return AskFromBackground(self, [this, again] { return AskZipPassword(again); }).value_or("");
        },
        [self = QPointer(this), isCancelled = m_work->Cancelled()](int percent) {
            // Widgets may be touched only in the main thread, so the value is queued there. It may
            // arrive after the end of the job or of the window, hence the test of both.
            QMetaObject::invokeMethod(
                qApp,
                [self, percent] {
                    if (self && self->m_isBusy) self->OverallProgress->setValue(percent);
                },
                Qt::QueuedConnection);
            return !isCancelled();
        }};
    PartialProgress->setValue(0);
    ShowStrip(Strip::Progress);
    ShowStatus(TNyLocalize::Localize("ScanUnpacking", "Unpacking the archive..."));
    const bool areParts = m_retrieving.first().part.IsPart();
    RunInBackground(
        this,
        [mails = m_received, areParts, folder = m_folder, questions] {
            return ReceivedArchives::Unpack(mails, areParts, folder, questions);
        },
        [this](const auto& result) {
            // An exception from the task becomes an ordinary Failed outcome, so Imported() has one
            // path for all failures.
            Imported(result.ValueOr({ZipArchive::Outcome::Failed, result.Problem()}));
        });
}

void TEMailInterface::Imported(const ReceivedArchives& result) {
    if (!m_work) return;
    SetBusy(false);
    // The import page comes back after a failure or a cancelled password too, and m_received is
    // kept, so the user can try again without fetching the mail.
    ShowStrip(Strip::Import);
    ShowStatus({});
    if (result.outcome == ZipArchive::Outcome::Cancelled) return;
    if (result.outcome != ZipArchive::Outcome::Unpacked) {
        ShowMessage(
            this, {.text = TNyLocalize::Localize("ArchiveNotUnpacked", "The archive could not be unpacked."),
                   .details = ZipArchive::InWords(result.outcome, result.problem),
                   .type = QMessageBox::Warning});
        return;
    }
    // Damaged parts do not stop the import. At most the first ten are listed, to keep the box
    // small.
    if (!result.leftOut.isEmpty())
        ShowMessage(this, {.text = TNyLocalize::Localize("ArchiveInPart",
                                                         "Parts of the archive are damaged and left out."),
                           .details = result.leftOut.mid(0, 10).join('\n'),
                           .type = QMessageBox::Warning});
    const QString nothing = TNyLocalize::Localize("MailWithoutStudies", "This mail brings no studies.");
    if (result.files == 0) return ShowStatus(nothing);
    // The window was free for the messages above and is locked again until the host answers, here
    // or in KeepStudies().
    SetBusy(true);
    m_host->ScanReceivedFiles(
        m_folder, [self = QPointer<TEMailInterface>(this), nothing, others = result.others](bool found) {
            if (!self || !self->m_work) return;
            if (found) return self->KeepStudies(others);
            self->SetBusy(false);
            self->ShowStatus(nothing);
        });
}

// Received files are deleted with the next mail, and the mail perhaps with the next clean-up of the mailbox.
// So the studies are copied into the database whatever the user answers then.
void TEMailInterface::KeepStudies(const QStringList& others) {
    ShowStatus(TNyLocalize::Localize("MailKeeping", "The studies are copied into the database..."));
    m_host->KeepReceivedStudies([self = QPointer<TEMailInterface>(this), others](bool areKept) {
        if (!self || !self->m_work) return;
        self->SetBusy(false);
        self->ShowStatus(areKept ? QString()
                                 : TNyLocalize::Localize(
                                       "MailNotKept",
                                       "Not all studies could be copied into the database. They are in the "
                                       "list behind this window."));
        // The deletion is offered only when the host reports the studies as kept. Otherwise the
        // mail stays on the server and the window stays open.
        if (areKept) self->AskForDeletion(others);
    });
}

// Last step of the import. Both answers close the window: No at once, Yes after the deletion, in
// MailsDeleted(). The names in others are shown as a warning of what would be lost with the mail.
void TEMailInterface::AskForDeletion(const QStringList& others) {
    const QString question = TNyLocalize::Localize("StudyBrowserForm", "StudyBrowserForm.StudyGrid.lines[19]",
                                                   "Delete message from server?");
    const QString lost = TNyLocalize::Localize("MailLoses", "Not kept:") + ' ' + others.join(", ");
    const bool deletes = ShowMessage(this, {.text = question,
                                            .details = others.isEmpty() ? QString() : lost,
                                            .type = QMessageBox::Warning,
                                            .buttons = QMessageBox::Yes | QMessageBox::No,
                                            .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
    if (!deletes) return accept();
    SetBusy(true);
    m_closesAfterDeletion = true;
    QStringList keys;
    // Takes the fetched mails and not the selection, so all parts of a split mail go together.
    // DeleteMessages() is bypassed, as it would go by the selection and ask a second time.
    for (const MailboxEntry& mail : std::as_const(m_retrieving)) keys << mail.key;
    m_work->Delete(mailbox(), keys);
}
