/*
 * Keeps finished requests and jobs as table rows, the oldest first. Both Add() overloads turn
 * their argument into a Row of ready texts, so that the table does not need the request or job
 * afterwards, and Append() puts it at the end. A job that failed or was stopped may also leave an
 * order, from which Again() makes a new job. Headers and states come from SetTexts() and are
 * looked up by number, so their order must match the enumerations Column and Status.
 */
#include "browser/dialogs/JobHistory.h"

#include "browser/JobTexts.h"
#include "browser/dialogs/JobTable.h"
#include "core/Dates.h"
#include "network/DCMNetThrdClass.h"
#include "network/forms/RequestErrors.h"
#include "ui/Styles.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

// These numbers apply to requests only; jobs get their word from JobKindText(). Another number
// gives an empty text.
QString requestKind(int processType) {
    enum { Retrieve = 0, Print = 2, Find = 6 };
    return processType == Find       ? TNyLocalize::Localize("JobKindFind", "FIND")
           : processType == Retrieve ? TNyLocalize::Localize("JobKindRetrieve", "RETRIEVE")
           : processType == Print    ? TNyLocalize::Localize("JobKindPrint", "PRINT")
                                     : QString();
}

}  // namespace

void JobHistoryModel::SetTexts(const QStringList& headers, const QStringList& states) {
    m_headers = headers;
    m_states = states;
    emit headerDataChanged(Qt::Horizontal, 0, Columns - 1);
    // Without rows the last index would be row -1, so the signal is left out.
    if (!m_rows.isEmpty()) emit dataChanged(index(0, 0), index(rowCount() - 1, Columns - 1));
}

void JobHistoryModel::Add(const TDCMNetClass& request) {
    Row row;
    row.kind = requestKind(request.ProcessType());
    // DICOM pads application entity titles with spaces, hence the trimming when there is no alias.
    row.node = request.ServerAlias.isEmpty() ? request.RemoteAET().trimmed() : request.ServerAlias;
    row.processed = QString::number(request.JobsDone());
    row.status = request.Success() ? Status::Success : Status::Errors;
    row.reason = LocalizedReason(request.LastError());
    // Without an error text the details stay empty, and the row then has no tooltip.
    if (!request.LastError().isEmpty())
        row.details = request.NodeDescription() + "\n" + LocalizedReason(request.LastError());
    Append(row);
}

void JobHistoryModel::Add(const TDCMNetThrdClass& job) {
    Row row;
    row.kind = JobKindText(job.ProcessType);
    row.patient = JobPatients(job);
    row.node = JobNode(job);
    row.processed = ImagesText(job.ImagesDone(), job.ImagesExpected());
    // An abort is tested first, so a stopped job counts as aborted whatever Success() says.
    row.status = job.AbortAssociation() ? Status::Aborted : job.Success() ? Status::Success : Status::Errors;
    row.reason = FirstReasonOf(job);
    row.details = FailuresOf(job);
    // The row stores a fresh copy of the order, not the finished job. It stays null after a
    // success or when the owner reports, which makes CanRepeat() false.
    if (row.status != Status::Success && !job.OwnerReports) row.order = job.Again();
    Append(row);
}

void JobHistoryModel::Append(const Row& row) {
    // First and last row are both inclusive: with three rows present, the new one is announced as
    // 3 to 3. The list may change only between begin and end.
    beginInsertRows({}, int(m_rows.size()), int(m_rows.size()));
    m_rows << row;
    endInsertRows();
}

void JobHistoryModel::Clear() {
    beginResetModel();
    m_rows.clear();
    endResetModel();
}

QString JobHistoryModel::Details(const QModelIndex& index) const {
    return index.isValid() ? m_rows[index.row()].details : QString();
}

std::shared_ptr<TDCMNetThrdClass> JobHistoryModel::Again(const QModelIndex& index) const {
    const auto order = index.isValid() ? m_rows[index.row()].order : nullptr;
    // The stored order itself is never handed out, so it remains as a pattern for further repeats.
    return order ? order->Again() : nullptr;
}

int JobHistoryModel::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : int(m_rows.size());
}

int JobHistoryModel::columnCount(const QModelIndex&) const {
    return Columns;
}

QVariant JobHistoryModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    const Row& row = m_rows[index.row()];
    const StyleColors& colors = StyleColors::Current();
    if (role == Qt::ToolTipRole && !row.details.isEmpty()) return ToolTipText(row.details);
    if (role == Qt::ForegroundRole && index.column() == colStatus)
        return row.status == Status::Success ? colors.Success : colors.Danger;
    if (role != Qt::DisplayRole) return {};
    switch (index.column()) {
        case colFinished:
            return FormatSettings().TimeToStr(row.finished);
        case colProcessType:
            return row.kind;
        case colPatient:
            return row.patient;
        case colNode:
            return row.node;
        case colProcessed:
            return row.processed;
        default:
            // Status::Errors is 1, so with the states "done", "failed", "stopped" and the reason
            // "no route" the cell reads "failed: no route". Before SetTexts(), value() gives an
            // empty word.
            return m_states.value(int(row.status)) + (row.reason.isEmpty() ? "" : ": " + row.reason);
    }
}

QVariant JobHistoryModel::headerData(int section, Qt::Orientation orientation, int role) const {
    if (role != Qt::DisplayRole || orientation != Qt::Horizontal) return {};
    return m_headers.value(section);
}
