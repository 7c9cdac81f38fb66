/*
 * Turns the ticked rows of a job into move requests and carries them out. Work first plans all
 * rows: a retrieve asks the node for the series, compares them with the images stored here and
 * keeps what is lacking, while a move takes the rows as they are. Then it works off the units row
 * by row, with one PartialRetrieve and one check for each row. Units and m_wanted point into
 * m_rows, so neither the rows nor the series of a planned row may be moved or sorted afterwards.
 * All requests share one client, which TalkToNodeOf has to direct to the right node first.
 */
#include "network/MoveRun.h"

#include "database/CorrectionNotes.h"
#include "database/PartialStudies.h"
#include "network/StudyComparison.h"

namespace {

QString quoted(const QString& text) {
    return "\"" + text + "\"";
}

// The test for an empty list is needed because all_of is true for it. One blank UID is enough to
// make the series unknown.
bool hasKnownSeries(const TStudyInfo& row) {
    const auto isKnown = [](const TSeriesInfo& series) { return !series.SerInstUID.trimmed().isEmpty(); };
    return !row.Series.isEmpty() && std::all_of(row.Series.begin(), row.Series.end(), isKnown);
}

// The UIDs of the ticked series. Empty when the whole study is wanted.
QStringList tickedSeries(const TStudyInfo& row) {
    QStringList uids;
    // The ticks of single series count only in a Mix row; in a fully checked row they are ignored.
    for (const TSeriesInfo& series : row.Series)
        if (row.Checked == TriStateCheck::Mix && series.Checked) uids << series.SerInstUID;
    return uids;
}

}  // namespace

// A job for a prior study names the node itself and may have no row, so its row is made here.
MoveRun::MoveRun(TDCMNetThrdClass& job) : JobRun(job), m_rows(job.StudyInfoArray()) {
    if (!job.IsPriorStudyThread()) return;
    if (m_rows.isEmpty()) m_rows.emplace_back().StudyInstanceUID = job.StudyInstanceUID;
    TStudyInfo& row = m_rows.first();
    // Work skips unchecked rows, and a Mix row would ask for single series only. The node is
    // copied as well, because a retrieve talks to the node of the row, not to that of the job.
    row.Checked = TriStateCheck::Checked;
    row.Server = job.ServerAlias;
    row.ServerAET = job.RemoteAET();
    row.ServerIP = job.IP;
    row.ServerPort = job.Port;
}

QString MoveRun::Title() const {
    if (IsRetrieve()) return "Retrieving images started";
    const QString source = m_rows.isEmpty() ? QString() : m_rows.first().ServerAET.trimmed();
    return "Moving images from " + source + " to " + m_job.DestinationAET.trimmed() + " started";
}

void MoveRun::Work() {
    for (TStudyInfo& row : m_rows) {
        if (row.Checked == TriStateCheck::Unchecked) continue;
        // Planning sends queries and can take long, so pause and abort are obeyed here, too. No
        // image has been requested yet when it ends here.
        if (!MayGoOn()) return;
        PlanRow(row);
    }
    SetUnitCount(int(m_units.size()));
    // Each pass handles one row, and the inner loop moves on to the first unit of the next. This
    // relies on the units of a row being adjacent, which planning row by row ensures: three series
    // of one study and then a whole study are four units, but two passes.
    for (auto unit = m_units.cbegin(); unit != m_units.cend();) {
        const TStudyInfo* row = unit->row;
        // Has to come before PartialRetrieve, which reads the archive's name from the client.
        TalkToNodeOf(*row);
        const Wanted wanted = m_wanted.value(row);
        // Only the difference belongs to this row: 50 before and 170 after mean that 120 images
        // were sent for it.
        const int toldBefore = Client().ImagesDone();
        PartialRetrieve retrieve(*this, row->StudyInstanceUID, wanted.ticked, NumbersOfImages(wanted.series));
        // A series without a UID was never requested, so the study cannot become complete even if
        // all its units succeed.
        bool isComplete = !m_unplanned.contains(row->StudyInstanceUID), isAllGiven = isComplete;
        for (; unit != m_units.cend() && unit->row == row; ++unit) {
            // Leaves both flags of `retrieve` false, so the study stays marked as partly here.
            if (!MayGoOn()) return;
            const bool isDone = Do(*unit);
            isComplete = isComplete && isDone;
            // A unit that failed because the archive has no such images leaves nothing more to
            // wait for. LastError still belongs to this unit, as Do sends no request after the
            // move.
            isAllGiven = isAllGiven && (isDone || Client().LastError() == TDCMNetClass::NoSuchImages);
        }
        // Has to precede Check, which may replace the value with a stricter one.
        retrieve.isAllGiven = isAllGiven;
        if (isComplete) Check(retrieve, *row, ExpectedSeries(*row), Client().ImagesDone() - toldBefore);
        if (IsRetrieve()) FindJoined(row->StudyInstanceUID, wanted.series);
    }
}

void MoveRun::PlanRow(TStudyInfo& row) {
    // The failure concerns this row alone; the others are still planned.
    if (row.StudyInstanceUID.trimmed().isEmpty())
        Fail("We cannot proceed with an empty StudyInstanceUID",
             {{}, DisplayName(row), "The study has no UID"});
    else if (IsRetrieve())
        PlanRetrieve(row);
    else if (row.Checked == TriStateCheck::Mix)
        PlanTickedSeries(row, int(tickedSeries(row).size()) - 1);
    else
        PlanWholeStudy(row);
}

void MoveRun::PlanRetrieve(TStudyInfo& row) {
    const PartialStudies* parts = Parts();
    // Without an image box to compare with, the row's own Local flag decides whether there is
    // anything to fetch.
    if (row.Server.isEmpty() || (!parts && row.Local && !m_job.AlwaysReload)) return;
    const QStringList ticked = tickedSeries(row);
    const bool isHere = parts && !parts->ImagesHere(row.StudyInstanceUID).isEmpty();
    // The archive is asked only when images are stored here, since otherwise there is nothing that
    // could be replaced.
    if (isHere && NamesAnother(row))
        return Fail("retrieve refused for " + LogName(row),
                    {row.StudyInstanceUID, DisplayName(row), storedAsOthers});
    const std::optional<StudyPart> part = parts ? parts->Find(row.StudyInstanceUID) : std::nullopt;
    bool areKnown = hasKnownSeries(row);
    // Stored images can only be compared with a list of series, so the node is asked for it even
    // if NoFindBeforeMove is set. Ticked series of a study that is not here are requested without
    // a query.
    if (isHere || (ticked.isEmpty() && !m_job.NoFindBeforeMove)) {
        const QList<TSeriesInfo> listed = row.Series;
        areKnown = FindSeries(row);
        // FindSeries writes into row.Series. After a failed query the old list comes back, so that
        // the ticked series can still be requested; the ticks are then set anew by UID.
        if (!ticked.isEmpty() && !areKnown) row.Series = listed;
        for (TSeriesInfo& series : row.Series) series.Checked = ticked.contains(series.SerInstUID);
        if (isHere && !areKnown && !(part && part->IsBroken())) {
            // The images stored here stay. It is no failure when the archive does not know the study any
            // more.
            if (!Client().LastError().isEmpty())
                Fail("retrieve failed for " + LogName(row),
                     {row.StudyInstanceUID, DisplayName(row), Reason()});
            return;
        }
    }
    if (areKnown) m_named.insert(row.StudyInstanceUID);
    Wanted& wanted = m_wanted[&row];
    wanted.ticked = ticked;
    if (areKnown) wanted.series = row.Series;
    // Only the wish is narrowed to the ticked series. The row keeps them all, as their positions
    // are needed for the progress.
    if (!ticked.isEmpty()) wanted.series.removeIf([](const TSeriesInfo& series) { return !series.Checked; });
    // Sorting has to happen before planning, because units keep pointers to the series and their
    // indexes.
    row.SortSeries();
    if (!TickWhatIsMissing(row)) return;
    // The row is Mix through the user's ticks or because TickWhatIsMissing found only some series
    // lacking. If 2 of 5 series of a whole study are lacking, the highest index passed is 4; if
    // the user ticked 3 series, it is 2, however many of them are lacking.
    if (row.Checked == TriStateCheck::Mix)
        PlanTickedSeries(row, int(ticked.isEmpty() ? row.Series.size() : ticked.size()) - 1);
    else if (m_job.SeriesLevelMove && areKnown)
        PlanEachSeries(row);
    else if (!m_job.SeriesLevelMove || m_job.NoFindBeforeMove || !row.Series.isEmpty())
        PlanWholeStudy(row);
    else
        Fail("retreive failed for " + LogName(row),
             {row.StudyInstanceUID, DisplayName(row), Reason(TDCMNetClass::NoSuchImages)});
}

// Whether the archive has the study as another patient's, whose images would replace the stored ones. Asks
// the archive itself, since the row can be from the local database, or older than a change in the archive.
bool MoveRun::NamesAnother(const TStudyInfo& row) {
    TalkToNodeOf(row);
    TStudyInfo study;
    study.StudyInstanceUID = row.StudyInstanceUID;
    TArrStudyInfo found;
    // A failed query, or an answer that is not exactly one study, counts as no conflict.
    return Client().FindSCUStudy(study, found) && found.size() == 1 &&
           CorrectionNotes::Here().StoredAsOther(found.first());
}

bool MoveRun::TickWhatIsMissing(TStudyInfo& row) {
    Wanted& wanted = m_wanted[&row];
    // With nothing to compare, all that the row asks for is fetched, and its images are missing
    // from the planned count.
    if (!Parts() || wanted.series.isEmpty()) return true;
    if (!m_job.AlwaysReload) {
        TalkToNodeOf(row);
        const QStringList lacking =
            CompareWithHere(Client(), *Parts(), row.StudyInstanceUID, wanted.series).lacking;
        if (lacking.isEmpty()) {
            // The row gets no unit, so Work will not come to it. What Work would do at the end is
            // done here: the mark of a partial study is ended and the joined study noted.
            Parts()->End(row.StudyInstanceUID, wanted.ticked, row.Server);
            FindJoined(row.StudyInstanceUID, wanted.series);
            return false;
        }
        // With 2 of 5 series lacking the row becomes Mix with these 2 ticked. If all are lacking
        // it stays as it was, so a whole study can still be fetched with one request.
        if (lacking.size() < wanted.series.size()) {
            row.Checked = TriStateCheck::Mix;
            for (TSeriesInfo& series : row.Series) series.Checked = lacking.contains(series.SerInstUID);
        }
    }
    // The sum runs over all rows planned so far. A series without a readable number adds 0: "24",
    // "" and "30" give 54.
    for (const TSeriesInfo& series : std::as_const(row.Series))
        if (row.Checked == TriStateCheck::Checked || series.Checked) m_images += series.NumberOfFiles.toInt();
    SetImageCount(m_images);
    return true;
}

bool MoveRun::FindSeries(TStudyInfo& row) {
    const QString study = quoted(row.StudyInstanceUID);
    TalkToNodeOf(row);
    Debug("c-find request for StudyInstanceUID " + study + "\" initiated");
    TSeriesInfo filter;
    filter.StudyInstanceUID = row.StudyInstanceUID;
    // A query that broke off has named only some of the series.
    const bool isComplete = Client().FindSCUSeries(filter, row);
    if (row.Series.isEmpty())
        Debug("Find request without result for StudyInstanceUID " + study);
    else
        Debug(QStringLiteral("c-find result: %1 sequences in study with UID ").arg(row.Series.size()) +
              study);
    // An empty answer is no success either, even if the query itself went well.
    return isComplete && !row.Series.isEmpty();
}

void MoveRun::PlanWholeStudy(const TStudyInfo& row) {
    // The highest index, not the number: 4 for five series, and 0 also when no series is known.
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
            // Lets Work treat the study as incomplete, although its other series are still
            // fetched.
            m_unplanned.insert(row.StudyInstanceUID);
            Fail("We cannot proceed with an empty SeriesInstanceUID",
                 {row.StudyInstanceUID, DisplayName(row), "A series has no UID"});
        } else
            m_units.push_back({&row, &series, last, last, index,
                               "c-move request for sequence " + quoted(series.SerInstUID) + " initiated.",
                               "retrieve failed for " + name, "c-move request for " + name + " successful."});
    }
}

// `serCount` is given by the caller, while the progress uses positions in the full list: with the
// second and fourth of 5 series ticked, the units have the indexes 1 and 3 and the highest index
// 4.
void MoveRun::PlanTickedSeries(const TStudyInfo& row, int serCount) {
    for (int index = 0; index < row.Series.size(); ++index) {
        const TSeriesInfo& series = row.Series[index];
        if (!series.Checked) continue;
        if (series.SerInstUID.trimmed().isEmpty()) {
            m_unplanned.insert(row.StudyInstanceUID);
            Fail("We cannot proceed with an empty SeriesInstanceUID",
                 {row.StudyInstanceUID, DisplayName(row), "A series has no UID"});
        } else
            m_units.push_back(
                {&row, &series, serCount, int(row.Series.size()) - 1, index,
                 "c-move request for SeriesInstanceUID " + quoted(series.SerInstUID) + " initated",
                 "move failed for " + LogName(row) + ", Sequence: " + series.SeriesNumber,
                 "c-move request successful."});
    }
}

// Directs the next requests to the node that the row was found on. Only a move of a whole study uses the
// job's node.
void MoveRun::TalkToNodeOf(const TStudyInfo& row) {
    // False for each retrieve, so the node stays the same when planning changes a row from Checked
    // to Mix.
    const bool isOwnNode = !IsRetrieve() && row.Checked == TriStateCheck::Checked;
    Client().IP = isOwnNode ? m_job.IP : row.ServerIP;
    Client().Port = isOwnNode ? m_job.Port : row.ServerPort;
    Client().ServerAlias = isOwnNode ? m_job.ServerAlias : row.Server;
    if (!isOwnNode) m_job.SetRemoteAET(row.ServerAET);
    Client().SetRemoteAET(m_job.RemoteAET());
}

QList<TSeriesInfo> MoveRun::ExpectedSeries(const TStudyInfo& row) const {
    // An empty list makes Check ask the archive, which is right as long as the node has not named
    // all series. In a Mix row only the ticked series are expected from this job.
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
        // The unit before may have been a single series and have left the shared client in the
        // other mode.
        Client().LeaveStaticProgressbarMode();
        isDone = Client().MoveSCUStudy(row.StudyInstanceUID, MoveGauge(), m_job.DestinationAET);
    }
    if (isDone)
        Debug(unit.succeeded);
    else
        Fail(unit.failed, {row.StudyInstanceUID, DisplayName(row), Reason()});
    // Also after a failure, so that the gauge reaches its end.
    EndUnit();
    return isDone;
}
