/*
 * Lists the storage server in row 0 and the jobs of the queue below it. Read() makes a fresh list
 * from the server's members and the queue, and Update() works it into m_rows with the row signals
 * that views need to keep their selection. ImageReceived() and ImagesStored() only note values,
 * which appear with the next Update(); SetServerRunning() updates at once. The texts are looked up
 * by column and status number.
 */
#include "browser/dialogs/JobTable.h"

#include "browser/JobTexts.h"
#include "core/Dates.h"
#include "network/DcmNetThreadHandler.h"
#include "ui/Styles.h"
#include "ui/language/Language.h"

namespace {

constexpr int receivingFor = 1000;  // ms after an image in which the server counts as receiving

// 3725 seconds give 01:02:05: 3725 / 3600 is 1, 62 % 60 is 2 and 3725 % 60 is 5. Hours are not
// wrapped, so 100 hours show three digits.
QString elapsed(const QDateTime& start) {
    const qint64 seconds = start.secsTo(QDateTime::currentDateTime());
    return QString("%1:%2:%3")
        .arg(seconds / 3600, 2, 10, QChar('0'))
        .arg(seconds / 60 % 60, 2, 10, QChar('0'))
        .arg(seconds % 60, 2, 10, QChar('0'));
}

// The first match wins, so the order is the ranking: an aborted job stays aborted even while it is
// paused, and one whose archive is silent shows that before any error. Listening, Receiving and
// NotRunning are left to the server row.
JobTableModel::Status statusOf(const TDCMNetThrdClass& job) {
    using Status = JobTableModel::Status;
    if (job.AbortAssociation()) return Status::Aborted;
    if (job.State() == jsWaiting || job.State() == jsPaused) return Status::Suspended;
    if (job.IsSilent()) return Status::NoAnswer;
    if (!job.Success()) return Status::Errors;
    return job.ImagesDone() > 0 ? Status::Good : Status::Silent;
}

QVariant statusColor(JobTableModel::Status status) {
    const StyleColors& colors = StyleColors::Current();
    switch (status) {
        case JobTableModel::Status::Good:
        case JobTableModel::Status::Receiving:
            return colors.Success;
        case JobTableModel::Status::Suspended:
        case JobTableModel::Status::NoAnswer:
            return colors.Warning;
        case JobTableModel::Status::Errors:
        case JobTableModel::Status::Aborted:
        case JobTableModel::Status::NotRunning:
            return colors.Danger;
        case JobTableModel::Status::Listening:
        case JobTableModel::Status::Silent:
            // These get no colour of their own: the empty value makes the view use its normal text
            // colour.
            break;
    }
    return {};
}

}  // namespace

// The kinds for prior studies share the word of an ordinary retrieve.
QString JobKindText(int processType) {
    switch (processType) {
        case TDCMNetThrdClass::Retrieve:
        case TDCMNetThrdClass::LocalPrior:
        case TDCMNetThrdClass::Prior:
            return TNyLocalize::Localize("JobKindRetrieve", "RETRIEVE");
        case TDCMNetThrdClass::Send:
            return TNyLocalize::Localize("JobKindSend", "SEND");
        case TDCMNetThrdClass::Move:
            return TNyLocalize::Localize("JobKindMove", "MOVE");
        default:
            return {};
    }
}

JobTableModel::JobTableModel(QObject* parent) : QAbstractTableModel(parent), m_rows(Read()) {}

void JobTableModel::SetTexts(const QStringList& headers, const QStringList& states) {
    m_headers = headers;
    m_states = states;
    emit headerDataChanged(Qt::Horizontal, 0, Columns - 1);
    // No check for an empty table is needed: the constructor reads the server row and Update()
    // never removes it, so the last row is at least 0.
    emit dataChanged(index(0, 0), index(rowCount() - 1, Columns - 1));
}

JobTableModel::Row JobTableModel::ServerRow() const {
    // m_lastImage is invalid until the first image. With an image 400 ms ago the row says
    // Receiving; at 1000 ms it falls back to Listening or NotRunning.
    const bool receives =
        m_lastImage.isValid() && m_lastImage.msecsTo(QDateTime::currentDateTime()) < receivingFor;
    const Status status = receives       ? Status::Receiving
                          : m_serverRuns ? Status::Listening
                                         : Status::NotRunning;
    // The number 0 marks the server; data() and JobId() rely on it. The count stays blank until an
    // image has been stored.
    return {0,
            TNyLocalize::Localize("JobKindServer", "STORE SCP"),
            {},
            {},
            FServerStartTime,
            m_images > 0 ? QString::number(m_images) : QString(),
            status};
}

QList<JobTableModel::Row> JobTableModel::Read() const {
    // The server must come first, since Update() leaves row 0 out of its search for ended jobs.
    QList<Row> rows{ServerRow()};
    const auto& queue = TDcmNetThreadHandler::Instance();
    for (int i = 0; i < queue.Count(); ++i) {
        const auto job = queue.At(i);
        rows << Row{job->Id(),         JobKindText(job->ProcessType),
                    JobPatients(*job), JobNode(*job),
                    job->StartTime(),  ImagesText(job->ImagesDone(), job->ImagesExpected()),
                    statusOf(*job)};
    }
    return rows;
}

void JobTableModel::Update() {
    // With the jobs 4, 5, 6 shown and 5, 6, 7 in the queue, row 1 is removed first, then row 3 is
    // inserted for job 7.
    QList<Row> rows = Read();
    // Jobs come and go one by one: those that stay keep their row and its selection.
    for (int i = int(m_rows.size()) - 1; i > 0; --i) {
        const auto same = [id = m_rows[i].id](const Row& row) { return row.id == id; };
        // Going backwards, a removal does not shift the rows still to be checked.
        if (std::any_of(rows.begin(), rows.end(), same)) continue;
        beginRemoveRows({}, i, i);
        m_rows.removeAt(i);
        endRemoveRows();
    }
    // The rows left all occur in the new list, so it can only be longer, never shorter. The
    // surplus is announced at the end, which fits a queue that appends new jobs.
    if (rows.size() > m_rows.size()) {
        beginInsertRows({}, int(m_rows.size()), int(rows.size()) - 1);
        // rowCount() must change between begin and end, so the whole list is taken over here.
        m_rows = rows;
        endInsertRows();
    }
    m_rows = rows;
    // All rows are reported, because elapsed times and counts change even when no job comes or
    // goes.
    emit dataChanged(index(0, 0), index(rowCount() - 1, Columns - 1));
}

void JobTableModel::ImageReceived() {
    m_lastImage = QDateTime::currentDateTime();
}

void JobTableModel::ImagesStored(int number) {
    m_images += number;
}

void JobTableModel::SetServerRunning(bool running) {
    m_serverRuns = running;
    Update();
}

int JobTableModel::JobId(const QModelIndex& index) const {
    return index.isValid() ? m_rows[index.row()].id : 0;
}

int JobTableModel::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : int(m_rows.size());
}

int JobTableModel::columnCount(const QModelIndex&) const {
    return Columns;
}

QVariant JobTableModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    const Row& row = m_rows[index.row()];
    if (role == Qt::ForegroundRole && index.column() == colStatus) return statusColor(row.status);
    if (role != Qt::DisplayRole) return {};
    switch (index.column()) {
        case colThreadID:
            return row.id ? QString::number(row.id) : QString("[SERVER]");
        case colProcessType:
            return row.kind;
        case colPatient:
            return row.patient;
        case colNode:
            return row.node;
        case colRunningSince:
            // A row without a valid start leaves both time columns blank.
            return row.start.isValid() ? FormatSettings().TimeToStr(row.start.time()) : QString();
        case colElapsed:
            return row.start.isValid() ? elapsed(row.start) : QString();
        case colProcessed:
            return row.processed;
        default:
            // The texts must follow Status: Suspended takes entry 1 and NoAnswer entry 8, so nine
            // are needed. A missing one shows as blank.
            return m_states.value(int(row.status));
    }
}

QVariant JobTableModel::headerData(int section, Qt::Orientation orientation, int role) const {
    if (role != Qt::DisplayRole || orientation != Qt::Horizontal) return {};
    return m_headers.value(section);
}
