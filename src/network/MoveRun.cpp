#include "network/MoveRun.h"

namespace {

QString quoted(const QString& text) {
    return "\"" + text + "\"";
}

bool hasKnownSeries(const TStudyInfo& row) {
    const auto isKnown = [](const TSeriesInfo& series) { return !series.SerInstUID.trimmed().isEmpty(); };
    return !row.Series.isEmpty() && std::all_of(row.Series.begin(), row.Series.end(), isKnown);
}

// Empty when the whole study is wanted.
QStringList tickedSeries(const TStudyInfo& row) {
    QStringList uids;
    for (const TSeriesInfo& series : row.Series)
        if (row.Checked == TriStateCheck::Mix && series.Checked) uids << series.SerInstUID;
    return uids;
}

// As the archive counts them. Nothing when it does not, for one of them: then nobody knows the whole.
QMap<QString, int> imagesOf(const TStudyInfo& row) {
    const QStringList ticked = tickedSeries(row);
    QMap<QString, int> images;
    for (const TSeriesInfo& series : row.Series) {
        if (!ticked.isEmpty() && !ticked.contains(series.SerInstUID)) continue;
        const int count = series.NumberOfFiles.toInt();
        if (count <= 0) return {};
        images[series.SerInstUID] = count;
    }
    return images;
}

}  // namespace

QString MoveRun::Title() const {
    if (IsRetrieve()) return "Retrieving images started";
    const QString source = m_rows.isEmpty() ? QString() : m_rows.first().ServerAET.trimmed();
    return "Moving images from " + source + " to " + m_job.DestinationAET.trimmed() + " started";
}

void MoveRun::Work() {
    for (TStudyInfo& row : m_rows) {
        if (row.Checked == TriStateCheck::Unchecked) continue;
        if (!MayGoOn()) return;
        PlanRow(row);
    }
    SetUnitCount(int(m_units.size()));
    for (auto unit = m_units.cbegin(); unit != m_units.cend();) {
        const TStudyInfo* row = unit->row;
        TalkToNodeOf(*row);
        const QMap<QString, int> expected = imagesOf(*row);
        const int sentBefore = Client().ImagesDone();
        PartialRetrieve retrieve(*this, row->StudyInstanceUID, tickedSeries(*row), expected);
        bool isComplete = !m_unplanned.contains(row->StudyInstanceUID);
        for (; unit != m_units.cend() && unit->row == row; ++unit) {
            if (!MayGoOn()) return;
            isComplete = Do(*unit) && isComplete;
        }
        retrieve.isComplete =
            isComplete && HaveArrived(*row, tickedSeries(*row), expected, Client().ImagesDone() - sentBefore);
    }
}

void MoveRun::PlanRow(TStudyInfo& row) {
    if (row.StudyInstanceUID.trimmed().isEmpty())
        Fail("We cannot proceed with an empty StudyInstanceUID",
             {{}, DisplayName(row), "The study has no UID"});
    else if (row.Checked == TriStateCheck::Mix)
        PlanTickedSeries(row);
    else if (!IsRetrieve())
        PlanWholeStudy(row);
    else if ((!row.Local || m_job.AlwaysReload) && !row.Server.isEmpty())
        PlanRetrieve(row);
}

void MoveRun::PlanRetrieve(TStudyInfo& row) {
    const bool areKnown = m_job.NoFindBeforeMove ? hasKnownSeries(row) : FindSeries(row);
    if (areKnown) m_named.insert(row.StudyInstanceUID);
    row.SortSeries();
    if (m_job.SeriesLevelMove && areKnown)
        PlanEachSeries(row);
    else if (!m_job.SeriesLevelMove || m_job.NoFindBeforeMove || !row.Series.isEmpty())
        PlanWholeStudy(row);
    else
        Fail("retreive failed for " + LogName(row),
             {row.StudyInstanceUID, DisplayName(row), Reason("The node has no such images")});
}

bool MoveRun::FindSeries(TStudyInfo& row) {
    const QString study = quoted(row.StudyInstanceUID);
    TalkToNodeOf(row);
    Debug("c-find request for StudyInstanceUID " + study + "\" initiated");
    TSeriesInfo filter;
    filter.StudyInstanceUID = row.StudyInstanceUID;
    // A query that broke off has named some of the series only.
    const bool isComplete = Client().FindSCUSeries(filter, row);
    if (row.Series.isEmpty())
        Debug("Find request without result for StudyInstanceUID " + study);
    else
        Debug(QStringLiteral("c-find result: %1 sequences in study with UID ").arg(row.Series.size()) +
              study);
    return isComplete && !row.Series.isEmpty();
}

void MoveRun::PlanWholeStudy(const TStudyInfo& row) {
    const int serCount = std::max(0, int(row.Series.size()) - 1);
    const QString name = LogName(row);
    if (IsRetrieve())
        m_units.push_back({&row,
                           nullptr,
                           serCount,
                           0,
                           0,
                           {},
                           "retreive failed for " + name,
                           "c-move request for " + name + " successful."});
    else
        m_units.push_back(
            {&row, nullptr, serCount, 0, 0,
             "c-move request for StudyInstanceUID " + quoted(row.StudyInstanceUID) + " initated",
             "move failed for " + name, "c-move request successful."});
}

void MoveRun::PlanEachSeries(const TStudyInfo& row) {
    const int last = int(row.Series.size()) - 1;
    for (int index = 0; index <= last; ++index) {
        const TSeriesInfo& series = row.Series[index];
        const QString name = LogName(row) + ", Sequence: " + series.SeriesNumber;
        if (series.SerInstUID.trimmed().isEmpty()) {
            m_unplanned.insert(row.StudyInstanceUID);
            Fail("We cannot proceed with an empty SeriesInstanceUID",
                 {row.StudyInstanceUID, DisplayName(row), "A series has no UID"});
        } else
            m_units.push_back({&row, &series, last, last, index,
                               "c-move request for sequence " + quoted(series.SerInstUID) + " initiated.",
                               "retrieve failed for " + name, "c-move request for " + name + " successful."});
    }
}

void MoveRun::PlanTickedSeries(const TStudyInfo& row) {
    const int ticked = int(std::count_if(row.Series.begin(), row.Series.end(),
                                         [](const TSeriesInfo& series) { return series.Checked; }));
    for (int index = 0; index < row.Series.size(); ++index) {
        const TSeriesInfo& series = row.Series[index];
        if (!series.Checked) continue;
        if (series.SerInstUID.trimmed().isEmpty()) {
            m_unplanned.insert(row.StudyInstanceUID);
            Fail("We cannot proceed with an empty SeriesInstanceUID",
                 {row.StudyInstanceUID, DisplayName(row), "A series has no UID"});
        } else
            m_units.push_back(
                {&row, &series, ticked - 1, int(row.Series.size()) - 1, index,
                 "c-move request for SeriesInstanceUID " + quoted(series.SerInstUID) + " initated",
                 "move failed for " + LogName(row) + ", Sequence: " + series.SeriesNumber,
                 "c-move request successful."});
    }
}

// A retrieve, and single series of a move, go by the node that the row was found on.
void MoveRun::TalkToNodeOf(const TStudyInfo& row) {
    const bool isOwnNode = !IsRetrieve() && row.Checked == TriStateCheck::Checked;
    Client().IP = isOwnNode ? m_job.IP : row.ServerIP;
    Client().Port = isOwnNode ? m_job.Port : row.ServerPort;
    Client().ServerAlias = isOwnNode ? m_job.ServerAlias : row.Server;
    if (!isOwnNode) m_job.SetRemoteAET(row.ServerAET);
    Client().SetRemoteAET(m_job.RemoteAET());
}

QList<TSeriesInfo> MoveRun::ExpectedSeries(const TStudyInfo& row) const {
    if (row.Checked != TriStateCheck::Mix)
        return m_named.contains(row.StudyInstanceUID) ? row.Series : QList<TSeriesInfo>();
    QList<TSeriesInfo> ticked = row.Series;
    ticked.removeIf([](const TSeriesInfo& series) { return !series.Checked; });
    return ticked;
}

bool MoveRun::Do(const Unit& unit) {
    const TStudyInfo& row = *unit.row;
    TalkToNodeOf(row);
    SetCurrentSeries(ExpectedSeries(row));
    BeginUnit(row.StudyInstanceUID, unit.series ? unit.series->SerInstUID : QString());
    SetCurrentSerCount(unit.serCount);
    if (!unit.started.isEmpty()) Debug(unit.started);
    bool isDone = false;
    if (unit.series) {
        Client().StaticProgressbarMode(unit.parts, unit.index);
        isDone = Client().MoveSCUSeries(row.StudyInstanceUID, unit.series->SerInstUID, MoveGauge(),
                                        m_job.DestinationAET);
    } else {
        Client().LeaveStaticProgressbarMode();
        isDone = Client().MoveSCUStudy(row.StudyInstanceUID, MoveGauge(), m_job.DestinationAET);
    }
    if (isDone)
        Debug(unit.succeeded);
    else
        Fail(unit.failed, {row.StudyInstanceUID, DisplayName(row), Reason()});
    EndUnit();
    return isDone;
}
