/*
 * Shows the program's log and its network jobs on two tabs under a common tool bar. Log lines
 * reach TheLog through the logger, while jobs and requests arrive by the JobEnded signal, the
 * TDCMNetClass::History pointer or direct calls, and are passed on to m_jobs. The tool bar's
 * switches live in the additional settings: each setter stores its value and applies it, and the
 * buttons read their checked state from the same place. The constructor publishes the form through
 * two global pointers, and the destructor clears them again.
 */
#include "browser/dialogs/LogForm.h"

#include <QAction>
#include <QDateTime>
#include <QFontDatabase>
#include <QStatusBar>
#include <QTabWidget>
#include <QVBoxLayout>

#include "browser/dialogs/JobsPage.h"
#include "browser/dialogs/LogView.h"
#include "browser/dialogs/SessionHeader.h"
#include "core/Config.h"
#include "core/Files.h"
#include "network/DcmNetThreadHandler.h"
#include "ui/CommandTable.h"
#include "ui/DialogParts.h"
#include "ui/FileDialogs.h"
#include "ui/MessageDialog.h"
#include "ui/controls/ToolBar.h"
#include "ui/language/Language.h"

TLogForm::TLogForm(QWidget* AOwner)
    : TNyForm(AOwner),
      TheLog(new LogView),
      m_jobs(new JobsPage),
      m_pcLogWindow(new QTabWidget),
      m_status(new QStatusBar) {
    setWindowTitle("Log");
    SetCloseOnEscape(true);
    setMinimumSize(600, 500);
    resize(872, 532);
    // This creates m_tools, which the layout below needs.
    AddCommands();
    TheLog->setObjectName("TheLog");
    TheLog->setAccessibleName("Log");
    m_jobs->setObjectName("tsJobs");
    auto* logPage = new QWidget;
    logPage->setObjectName("tsLog");
    auto* logLayout = new QVBoxLayout(logPage);
    logLayout->setContentsMargins(0, 0, 0, 0);
    logLayout->addWidget(TheLog);
    m_pcLogWindow->addTab(m_jobs, "Job status");
    m_pcLogWindow->addTab(logPage, "Process log");
    m_status->setSizeGripEnabled(false);

    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->setSpacing(0);
    whole->addWidget(m_tools);
    whole->addWidget(MakeLine());
    whole->addWidget(m_pcLogWindow, 1);
    whole->addWidget(MakeLine());
    whole->addWidget(m_status);

    // Connected only after both tabs were added, because adding the first one already reports page
    // 0 and would overwrite the stored tab index.
    connect(m_pcLogWindow, &QTabWidget::currentChanged, this, [this](int page) {
        GetInfo()->GetAdditionalSettings()->LogTabIndex = page;
        Commands()->Refresh();
    });
    connect(&TDcmNetThreadHandler::Instance(), &TDcmNetThreadHandler::JobEnded, this,
            [this](const TDcmNetThreadHandler::Job& job) { UpdateHistoryWith(*job); });
    // Other code reaches the window through these two pointers, so they are set only when all
    // child widgets exist.
    TDCMNetClass::History = this;
    LogWindowForm = this;
    UpdateLanguage();
    FormCreate();
    // Comes last, when the view has long been registered with the logger and the stored log level
    // can be in force.
    LogSessionHeader();
}

TLogForm::~TLogForm() {
    // Deleting a child widget also takes it out of its parent, so the base class does not delete
    // it a second time.
    delete TheLog;  // first of all, since the logger still writes into it
    TDCMNetClass::History = nullptr;
    LogWindowForm = nullptr;
}

void TLogForm::AddCommands() {
    // The lambdas below capture the settings object that GetInfo() holds, not a copy. They outlive
    // this method, read the present value at each click, and need that object to stay in place.
    const TAdditionalSettings& settings = *GetInfo()->GetAdditionalSettings();
    Commands()->Add({.names = {"btnDebug"},
                     .caption = "Debug",
                     .hint = "Enable enhanced debug logging",
                     .icon = "tools",
                     .run = [this, &settings] { SetDebug(!settings.LogOnDebugLevel); },
                     .checked = [&settings] { return settings.LogOnDebugLevel; }});
    Commands()->Add({.names = {"btnSaveLog"},
                     .caption = "Save",
                     .hint = "Save the log to a file",
                     .icon = "save",
                     .run = [this] { SaveLog(); }});
    Commands()->Add({.names = {"btnClear"},
                     .caption = "Clear",
                     .hint = "Clear the log content",
                     .icon = "erase",
                     .run = [this] { Clear(); }});
    Commands()->Add({.names = {"btnScroll"},
                     .caption = "Scroll",
                     .hint = "Enable/ Disable automatic scrolling",
                     .icon = "arrow-down",
                     .run = [this, &settings] { SetAutoScroll(!settings.AutoScrollLog); },
                     .checked = [&settings] { return settings.AutoScrollLog; }});
    Commands()->Add({.names = {"btnStayOnTop"},
                     .caption = "On top",
                     .hint = "Stick the Log window on top of all other windows",
                     .icon = "pin",
                     .run = [this, &settings] { SetStayOnTop(!settings.LogStayOnTop); },
                     .checked = [&settings] { return settings.LogStayOnTop; }});
    Commands()->Add({.names = {"btnClose"},
                     .caption = "Close",
                     .hint = "Close the Log window",
                     .icon = "close",
                     .run = [this] { close(); }});
    m_tools = new TToolBar(*Commands(),
                           {"btnDebug", "btnSaveLog", "btnClear", "btnScroll", "btnStayOnTop", "btnClose"});
    auto* space = new QWidget;
    space->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    // The stretching space before "Close" pushes that button to the far end of the bar.
    m_tools->insertWidget(Commands()->Find("btnClose"), space);
    // widgetForAction() returns null for an action that is not in the bar, so each command added
    // above must also be in the bar's list of names.
    for (QAction* action : Commands()->All()) m_tools->widgetForAction(action)->installEventFilter(this);
}

void TLogForm::InitializeVariables() {
    FFormSizePos = &GetInfo()->GetApplicationsForms()->LogForm;
}

void TLogForm::InitializeControls() {
    // The setters write back the value they are given, so these calls leave the settings as they
    // were and only bring the widgets and the logger in line with them.
    const TAdditionalSettings& settings = *GetInfo()->GetAdditionalSettings();
    m_pcLogWindow->setCurrentIndex(settings.LogTabIndex);
    SetStayOnTop(settings.LogStayOnTop);
    SetAutoScroll(settings.AutoScrollLog);
    SetDebug(settings.LogOnDebugLevel);
    Commands()->Refresh();
}

void TLogForm::UpdateCompProperties() {
    m_tools->SetButtonSize(GetInfo()->GetLocalSettings()->ToolButtonSize);
    // A fixed-width font keeps times and levels aligned in columns; only its size is the user's
    // choice.
    QFont font = QFontDatabase::systemFont(QFontDatabase::FixedFont);
    font.setPointSize(GetInfo()->GetLocalSettings()->GeneralFontSize);
    TheLog->setFont(font);
}

void TLogForm::UpdateLanguage() {
    TNyForm::UpdateLanguage();
    // The job page gets both lists without keys, so the meaning of a text depends on its position.
    // New texts must be fitted in here and in JobsPage alike.
    const QStringList headers = LocalizeLines(objectName(), "GridHeaders",
                                              {"ThreadID", "Process type", "Running since", "Time elapsed",
                                               "Items processed", "Status", "Time finished"});
    const QStringList words =
        LocalizeLines(objectName(), "Localize",
                      {"Suspend job", "Resume job", "good", "suspended", "listening", "receiving", "//",
                       "there are errors", "Success", "Errors", "Aborted", "Terminate job with ID [%d]?"});
    m_jobs->SetTexts(headers, words);
}

// The status bar tells what the button under the mouse does.
bool TLogForm::eventFilter(QObject* watched, QEvent* event) {
    // The cast holds because AddCommands() installs this filter on tool bar widgets only.
    if (event->type() == QEvent::Enter) m_status->showMessage(static_cast<QWidget*>(watched)->toolTip());
    if (event->type() == QEvent::Leave) m_status->clearMessage();
    // The event is passed on, so the buttons still react to the mouse as usual.
    return false;
}

// ------------------------------------------------------------------------------------------- for the browser

void TLogForm::ActivateJobTab() {
    m_pcLogWindow->setCurrentWidget(m_jobs);
    m_jobs->setFocus();
}

void TLogForm::ActivateLogTab() {
    // Page 1 is the process log because the constructor adds it after the job page.
    m_pcLogWindow->setCurrentIndex(1);
    TheLog->setFocus();
}

void TLogForm::ShowInFront() {
    // Only the minimized flag is removed, so a window that was maximized before comes back
    // maximized.
    setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    raise();
    activateWindow();
}

void TLogForm::UpdateHistoryWith(const TDCMNetClass& request) {
    m_jobs->Finished()->Add(request);
}

void TLogForm::UpdateHistoryWith(const TDCMNetThrdClass& job) {
    m_jobs->Finished()->Add(job);
}

void TLogForm::ImageReceived() {
    m_jobs->Running()->ImageReceived();
}

void TLogForm::ImagesStored(int number) {
    m_jobs->Running()->ImagesStored(number);
}

void TLogForm::SetServerRunning(bool running) {
    m_jobs->Running()->SetServerRunning(running);
}

// --------------------------------------------------------------------------------------------------- buttons

bool TLogForm::LogPageIsActive() const {
    // There are just two pages, so whatever is not the job page is the log. A third tab would need
    // another test.
    return m_pcLogWindow->currentWidget() != m_jobs;
}

void TLogForm::Clear() {
    // Clears only what the user is looking at. On the job page this is the list of finished jobs;
    // the running ones stay.
    if (LogPageIsActive())
        TheLog->clear();
    else
        m_jobs->Finished()->Clear();
}

// Saves the shown lines where the user wants. The proposed name has the time, which keeps it apart from the
// file that the logger writes today.
void TLogForm::SaveLog() {
    // The time goes down to minutes, so two saves within the same minute propose the same name.
    // LogDir() must end with a separator, since the name is appended directly.
    const QString name = GetInfo()->GetApplicationName() + "_" +
                         QDateTime::currentDateTime().toString("yyyy-MM-dd_HHmm") + ".log";
    const QString file =
        SaveFileName(this, TNyLocalize::Localize("SaveLog", "Save the log"), GetInfo()->LogDir() + name,
                     TNyLocalize::Localize("LogFileTypes", "Logfiles (*.log);;All (*)"));
    // An empty name means that the user cancelled.
    if (file.isEmpty()) return;
    try {
        // This takes the text of the view whichever tab is open. Lines that the view has already
        // dropped are not in it. The added line break ends the last line.
        WriteFile(file, TheLog->toPlainText().toUtf8() + '\n');
    } catch (const std::exception& e) {
        ShowMessage(this, {.text = TNyLocalize::Localize("LogNotSaved", "The log could not be saved."),
                           .details = file + "\n" + QString::fromUtf8(e.what()),
                           .type = QMessageBox::Critical});
    }
}

void TLogForm::SetDebug(bool on) {
    GetInfo()->GetAdditionalSettings()->LogOnDebugLevel = on;
    // The limit belongs to the logger, not to this view, and affects later records only; lines
    // already shown stay.
    GetLogger()->SetLogLimit(on ? LOG_DEBUG : LOG_BASIC);
}

void TLogForm::SetAutoScroll(bool on) {
    GetInfo()->GetAdditionalSettings()->AutoScrollLog = on;
    TheLog->SetAutoScroll(on);
}

// The window is shown again afterwards, since the system makes it anew and hides it.
void TLogForm::SetStayOnTop(bool on) {
    GetInfo()->GetAdditionalSettings()->LogStayOnTop = on;
    // The setting is stored before this return, but an unchanged flag must not touch the window,
    // which would otherwise vanish and reappear for nothing.
    if (bool(windowFlags() & Qt::WindowStaysOnTopHint) == on) return;
    const bool wasVisible = isVisible();
    // The position is read before the flag changes and restored before show(), so that the window
    // does not jump.
    const QPoint place = pos();
    setWindowFlag(Qt::WindowStaysOnTopHint, on);
    // A hidden window stays hidden, which matters when the stored setting is applied while the
    // program starts.
    if (!wasVisible) return;
    move(place);
    show();
}
