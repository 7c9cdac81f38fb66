/*
 * Plans everything that is to be sent as parcels, announces the totals, and then sends one parcel
 * after another. Planning comes first so that the totals cover the whole job. A parcel is either
 * one unit, whose failures are gathered by reason, or a group of files that each count as a unit.
 * Parcels point to rows of the job, so those rows must stay in place during the run.
 */
#include "network/SendRun.h"

#include <QDir>
#include <QDirIterator>
#include <QFileInfo>

#include "database/ImageBox.h"
#include "database/PresentationStateFiles.h"

void SendRun::Work() {
    const TArrStudyInfo& rows = m_job.StudyInfoArray();
    // An explicit file list takes precedence over the rows. Its parcel has no row and is never one
    // unit, which is why FileEnded tests the row and UnitFailed need not.
    if (!m_job.Filenames().isEmpty()) {
        Parcel& parcel = m_parcels.emplace_back();
        parcel.files = m_job.Filenames();
    } else {
        for (const TStudyInfo& row : rows) {
            // Stopping during the planning ends the run before anything is sent, even for rows
            // already planned.
            if (!MayGoOn()) return;
            if (row.Checked == TriStateCheck::Unchecked) continue;
            if (row.StudyInstanceUID.trimmed().isEmpty())
                Fail("We cannot proceed with an empty StudyInstanceUID",
                     {{}, DisplayName(row), "The study has no UID"});
            else if (row.Checked == TriStateCheck::Checked)
                PlanStudy(row);
            else
                PlanTickedSeries(row);
        }
    }
    qsizetype units = 0, images = 0;
    for (const Parcel& parcel : m_parcels) {
        // Three series with 40 images in all count as 3 units when complete series are sent,
        // otherwise as 40. The image count is 40 either way.
        units += parcel.isOneUnit ? 1 : parcel.files.size();
        images += parcel.files.size();
    }
    SetUnitCount(int(units));
    SetImageCount(int(images));
    for (const Parcel& parcel : m_parcels) {
        if (!MayGoOn()) return;
        if (parcel.row) SetCurrentSerCount(std::max(0, int(parcel.row->Series.size()) - 1));
        SendFiles(parcel);
    }
}

QStringList SendRun::ImagesOf(const TStudyInfo& row, const QString& folder) {
    QStringList files;
    if (!folder.isEmpty()) {
        QDirIterator entry(folder, {"*.dcm"}, QDir::Files, QDirIterator::Subdirectories);
        while (entry.hasNext()) files << entry.next();
        // Adds files that the job already knows below this folder, since the search finds only
        // names that end in .dcm.
        for (const QString& listed : m_job.ListedFiles)
            if (listed.startsWith(folder)) files << listed;
        files.removeDuplicates();
        m_job.ListedFiles << files;
    }
    // The directory search has no defined order; sorting makes the order of sending repeatable.
    files.sort();
    // Fail does not end the run. The planner gets the empty list, makes no parcel of it and goes
    // on with the next row or series.
    if (files.isEmpty())
        Fail("store failed for " + LogName(row),
             {row.StudyInstanceUID, DisplayName(row), "There are no images of it in the local database"});
    const QStringList replaced = PresentationStateFiles::replacedBy(
        ImageBox(m_job.DatabasePath).presentationStates(row.StudyInstanceUID));
    // Presentation states that others replace are not sent. The comparison drops only the last
    // suffix, so "1.2.3.dcm" matches the entry "1.2.3".
    files.removeIf(
        [&](const QString& file) { return replaced.contains(QFileInfo(file).completeBaseName()); });
    return files;
}

void SendRun::PlanStudy(const TStudyInfo& row) {
    const ImageBox box(m_job.DatabasePath);
    const QStringList files = ImagesOf(row, box.studyFolder(row.StudyInstanceUID));
    if (files.isEmpty()) return;
    // Otherwise the whole study shares one association, and its parcel carries no series UID
    // because the files may belong to several.
    if (!m_job.SendCompleteSeries) {
        m_parcels.push_back({&row, {}, files});
        return;
    }
    QMap<QString, QStringList> bySeries;
    for (const QString& file : files) bySeries[box.uidsOf(file).series] << file;
    for (auto series = bySeries.cbegin(); series != bySeries.cend(); ++series)
        m_parcels.push_back(
            {&row, series.key(), series.value(), true, LogName(row) + " Series: " + series.key()});
}

void SendRun::PlanTickedSeries(const TStudyInfo& row) {
    const ImageBox box(m_job.DatabasePath);
    for (const TSeriesInfo& series : row.Series) {
        if (!series.Checked) continue;
        if (series.SerInstUID.trimmed().isEmpty()) {
            Fail("We cannot proceed with an empty SeriesInstanceUID",
                 {row.StudyInstanceUID, DisplayName(row), "A series has no UID"});
            continue;
        }
        const QString folder = box.seriesFolder(row.StudyInstanceUID, series.SerInstUID);
        const QStringList files = ImagesOf(row, folder);
        if (files.isEmpty()) continue;
        m_parcels.push_back({&row, series.SerInstUID, files, m_job.SendCompleteSeries,
                             LogName(row) + ", Sequence: " + series.SeriesNumber});
    }
}

// Sends the files over one association. A pause ends it, and the other files are sent over a new one.
void SendRun::SendFiles(const Parcel& parcel) {
    if (parcel.isOneUnit) {
        BeginUnit(parcel.row->StudyInstanceUID, parcel.seriesUid);
        Debug("c-store request for " + parcel.name + " initiated.");
    }
    QStringList left = parcel.files;
    // The files that failed, by reason. Used when the parcel is one unit.
    QMap<QString, QStringList> problems;
    while (!left.isEmpty() && MayGoOn()) {
        const qsizetype before = left.size();
        Client().StoreFiles(
            left, m_job.PreferredTransferSyntax, m_job.StoreSettings.AlwaysOfferLEI,
            [&](const QString& path, const QString& problem) {
                // A file leaves the list whether it was stored or not, so a failed one is not
                // tried again over the next association.
                left.removeOne(path);
                if (!parcel.isOneUnit)
                    FileEnded(parcel, path, problem);
                else if (!problem.isEmpty())
                    problems[problem] << QFileInfo(path).fileName();
                return !IsInterrupted();
            },
            parcel.isOneUnit ? MoveGauge() : TDCMNetClass::TProgress());
        // If 4 of 10 files ended before a pause, the next pass begins with the other 6. A pass
        // that ends no file and was not interrupted would repeat forever, so all files left fail
        // with the client's last error and the loop stops.
        if (left.size() < before || IsInterrupted()) continue;
        // The request could not even begin.
        if (parcel.isOneUnit)
            problems[Client().LastError()] = left;
        else
            for (const QString& path : std::as_const(left)) FileEnded(parcel, path, Client().LastError());
        break;
    }
    if (!parcel.isOneUnit) return;
    // Each reason gives one failure: three files with one error and two with another are reported
    // as two failures, not five.
    for (auto problem = problems.cbegin(); problem != problems.cend(); ++problem)
        UnitFailed(parcel, problem.key(), problem.value());
    EndUnit();
}

void SendRun::UnitFailed(const Parcel& parcel, const QString& problem, const QStringList& files) {
    constexpr int most = 5;
    QString what = DisplayName(*parcel.row);
    // When the whole parcel failed, its name says enough. When 7 of 20 files failed, the first
    // five names and ", ..." follow; the log gets all seven.
    if (files.size() < parcel.files.size())
        what += ", " + files.mid(0, most).join(", ") + (files.size() > most ? ", ..." : "");
    Fail("store failed for " + parcel.name + ", Files: " + files.join(", "),
         {parcel.row->StudyInstanceUID, what, Client().NodeDescription() + ": " + problem});
}

void SendRun::FileEnded(const Parcel& parcel, const QString& path, const QString& problem) {
    const QString study = parcel.row ? parcel.row->StudyInstanceUID : QString();
    const QString name = QFileInfo(path).fileName();
    // The client reports a file when it has ended, so the unit is begun and ended here in one go.
    BeginUnit(study, parcel.seriesUid);
    Debug("c-store request for file " + path + ", single association mode.");
    if (problem.isEmpty())
        Debug("c-store request successful.");
    else
        Fail(parcel.row ? "store failed for " + LogName(*parcel.row) + ", File: " + name
                        : "store failed for file: " + name,
             {study, name, Client().NodeDescription() + ": " + problem});
    EndUnit();
}
