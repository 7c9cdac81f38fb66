/*
 * Puts the tables of running and finished jobs on one page and acts on the selected rows. The
 * running table is refreshed by a timer while the page is visible and by the Changed signal of the
 * job handler; ShowButtons() follows, since a job can change state or vanish while it is selected.
 * Running jobs are addressed by number and looked up again when needed. Finished rows are added
 * from outside through Finished(), and repeating one puts a new job into the queue.
 */
#include "browser/dialogs/JobsPage.h"

#include <QHeaderView>
#include <QPushButton>
#include <QTableView>
#include <QTimer>
#include <QVBoxLayout>

#include "network/DcmNetThreadHandler.h"
#include "ui/DialogParts.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"

namespace {

// Texts of the list "Localize" in the language file.
enum Word {
    // The values are positions in the list, from 0 for Suspend to 11 for Terminate. An entry
    // without a use here, such as Slashes, must stay, or those after it would pick the wrong text.
    Suspend,
    Resume,
    Good,
    Suspended,
    Listening,
    Receiving,
    Slashes,
    Errors,
    Success,
    Failed,
    Aborted,
    Terminate
};

QTableView* makeTable(const char* name, QAbstractItemModel* model) {
    auto* table = new QTableView;
    table->setObjectName(name);
    table->setProperty("framed", true);
    table->setModel(model);
    SetUpTable(table);
    table->horizontalHeader()->setSectionResizeMode(QHeaderView::ResizeToContents);
    // With one row at most, the handlers can take the first selected row as the whole selection.
    table->setSelectionMode(QAbstractItemView::SingleSelection);
    return table;
}

}  // namespace

JobsPage::JobsPage(QWidget* parent)
    : QWidget(parent),
      m_running(new JobTableModel(this)),
      m_finished(new JobHistoryModel(this)),
      btnSuspend(new QPushButton),
      btnTerminate(new QPushButton("Terminate job")),
      btnRepeat(new QPushButton("Repeat job")) {
    // Built here and not in the initialiser list: the table pointers are declared before the
    // models, so the models would not exist yet.
    ActiveThreads = makeTable("ActiveThreads", m_running);
    JobHistory = makeTable("JobHistory", m_finished);
    btnSuspend->setObjectName("btnSuspend");
    btnSuspend->setProperty("translated", false);
    btnTerminate->setObjectName("btnTerminate");
    btnRepeat->setObjectName("btnRepeat");

    setFocusProxy(ActiveThreads);

    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(8);
    buttons->addStretch();
    buttons->addWidget(btnSuspend);
    buttons->addWidget(btnTerminate);
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(16, 16, 16, 16);
    whole->setSpacing(8);
    whole->addWidget(MakeLabel("heading", "Running", "lbRunning"));
    // Spare height is shared 2 to 3 with the history below: of 500 pixels, about 200 go here and
    // 300 there.
    whole->addWidget(ActiveThreads, 2);
    whole->addLayout(buttons);
    whole->addWidget(MakeLabel("heading", "Finished", "lbFinished"));
    whole->addWidget(JobHistory, 3);
    whole->addWidget(btnRepeat, 0, Qt::AlignRight);

    connect(btnSuspend, &QPushButton::clicked, this, &JobsPage::SuspendClick);
    connect(btnTerminate, &QPushButton::clicked, this, &JobsPage::TerminateClick);
    connect(btnRepeat, &QPushButton::clicked, this, &JobsPage::RepeatClick);
    // A view has this selection model only once its model is set, and another setModel() would
    // replace it and lose the connection.
    connect(JobHistory->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            &JobsPage::ShowButtons);
    connect(JobHistory, &QTableView::activated, this, &JobsPage::ShowDetails);
    connect(ActiveThreads->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            &JobsPage::ShowButtons);
    connect(&TDcmNetThreadHandler::Instance(), &TDcmNetThreadHandler::Changed, this, &JobsPage::Update);
    // People look for the job that has ended last.
    connect(m_finished, &QAbstractItemModel::rowsInserted, JobHistory, &QTableView::scrollToBottom,
            Qt::QueuedConnection);
    auto* tmUpdateThreadGrid = new QTimer(this);
    // Elapsed times and the fallback from Receiving come with the clock and not with a signal,
    // hence the timer. A hidden page skips the work.
    connect(tmUpdateThreadGrid, &QTimer::timeout, this, [this] {
        if (isVisible()) Update();
    });
    tmUpdateThreadGrid->start(500);
}

void JobsPage::SetTexts(const QStringList& headers, const QStringList& words) {
    Localize = words;
    // value() gives an empty text for a line that is absent, so a short language file does no
    // harm.
    const auto pick = [](const QStringList& texts, std::initializer_list<int> lines) {
        QStringList picked;
        for (const int line : lines) picked << texts.value(line);
        return picked;
    };
    const QStringList whose{TNyLocalize::Localize("JobPatient", "Patient"),
                            TNyLocalize::Localize("JobNode", "Node")};
    // Two headers, the two of whose and four more fill the eight columns of the running table. The
    // states follow JobTableModel::Status: six picked words, then NotRunning, Silent and NoAnswer.
    m_running->SetTexts(pick(headers, {0, 1}) + whose + pick(headers, {2, 3, 4, 5}),
                        pick(words, {Good, Suspended, Errors, Listening, Receiving, Aborted})
                            << TNyLocalize::Localize("ServerNotRunning", "not running")
                            << TNyLocalize::Localize("NoAnswerYet", "no answer yet")
                            << TNyLocalize::Localize("ArchiveIsSilent", "the archive is silent"));
    // Again in the order of the enumerations: six columns, and the states Success, Errors and
    // Aborted.
    m_finished->SetTexts(pick(headers, {6, 1}) + whose + pick(headers, {4, 5}),
                         pick(words, {Success, Failed, Aborted}));
    SetEmptyText(JobHistory, TNyLocalize::Localize("NoFinishedJobs", "Nothing yet"));
    // The text of btnSuspend comes from the new words, so it must be set again.
    ShowButtons();
}

int JobsPage::SelectedJob() const {
    // Without a selection, value(0) is an invalid index and the result is 0, the same as for the
    // server row.
    return m_running->JobId(ActiveThreads->selectionModel()->selectedRows().value(0));
}

void JobsPage::Update() {
    m_running->Update();
    ShowButtons();
}

void JobsPage::ShowButtons() {
    TDcmNetThreadHandler::Job job;
    // job may be used only when found is true, which is why each use below tests found first.
    const bool found = TDcmNetThreadHandler::Instance().TryGetThreadByHandle(SelectedJob(), job);
    btnSuspend->setText(Localize.value(found && job->State() == jsPaused ? Resume : Suspend));
    // A job that waits for its turn cannot be suspended.
    btnSuspend->setEnabled(found && job->State() != jsWaiting);
    btnTerminate->setEnabled(found && !job->AbortAssociation());
    btnRepeat->setEnabled(m_finished->CanRepeat(JobHistory->selectionModel()->selectedRows().value(0)));
}

void JobsPage::SuspendClick() {
    const int id = SelectedJob();
    TDcmNetThreadHandler::Job job;
    if (!TDcmNetThreadHandler::Instance().TryGetThreadByHandle(id, job)) return;
    // Toggles: a paused job is resumed, one in another state is paused.
    TDcmNetThreadHandler::Instance().SetPaused(id, job->State() != jsPaused);
    Update();
}

void JobsPage::TerminateClick() {
    // Taken before the question, because the table goes on updating while the box is open. The
    // answer then concerns the job named in the text, even if the selection has changed.
    const int id = SelectedJob();
    // Neither the server row nor an empty selection can be terminated.
    if (id == 0) return;
    const QString question = Localize.value(Terminate);
    if (ShowMessage(this, {.text = QString(question).replace("%d", QString::number(id)),
                           .type = QMessageBox::Question,
                           .buttons = QMessageBox::Yes | QMessageBox::No}) == QMessageBox::Yes)
        TDcmNetThreadHandler::Instance().Abort(id);
}

void JobsPage::RepeatClick() {
    const auto job = m_finished->Again(JobHistory->selectionModel()->selectedRows().value(0));
    // Null when nothing is selected or the row has no order.
    if (!job) return;
    JobHistory->clearSelection();  // so that a second click does not repeat the job once more
    TDcmNetThreadHandler::Instance().Add(job);
}

void JobsPage::ShowDetails(const QModelIndex& index) {
    const QString details = m_finished->Details(index);
    // Activating a row without details, such as a success, does nothing.
    if (details.isEmpty()) return;
    // The heading comes from the status cell, whichever column was activated.
    ShowMessage(this, {.text = index.siblingAtColumn(JobHistoryModel::colStatus).data().toString(),
                       .details = details,
                       .type = QMessageBox::Warning});
}
