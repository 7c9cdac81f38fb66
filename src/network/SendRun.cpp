#include "network/SendRun.h"

#include <QDir>
#include <QDirIterator>
#include <QFileInfo>

#include "database/ImageBox.h"

void SendRun::Work() {
    const TArrStudyInfo& rows = m_job.StudyInfoArray();
    if (!m_job.Filenames().isEmpty()) {
        Parcel& parcel = m_parcels.emplace_back();
        parcel.files = m_job.Filenames();
    } else {
        for (const TStudyInfo& row : rows) {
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
    qsizetype units = 0;
    for (const Parcel& parcel : m_parcels) units += parcel.folder.isEmpty() ? parcel.files.size() : 1;
    SetUnitCount(int(units));
    for (const Parcel& parcel : m_parcels) {
        if (!MayGoOn()) return;
        if (parcel.row) SetCurrentSerCount(std::max(0, int(parcel.row->Series.size()) - 1));
        if (parcel.folder.isEmpty())
            SendFiles(parcel);
        else
            SendFolder(parcel);
    }
}

QStringList SendRun::ImagesOf(const TStudyInfo& row, const QString& folder) {
    QStringList files;
    if (!folder.isEmpty()) {
        QDirIterator entry(folder, {"*.dcm"}, QDir::Files, QDirIterator::Subdirectories);
        while (entry.hasNext()) files << entry.next();
    }
    files.sort();
    if (files.isEmpty())
        Fail("store failed for " + LogName(row),
             {row.StudyInstanceUID, DisplayName(row), "There are no images of it in the local database"});
    return files;
}

void SendRun::PlanStudy(const TStudyInfo& row) {
    const QString folder = ImageBox(m_job.DatabasePath).studyFolder(row.StudyInstanceUID);
    const QStringList files = ImagesOf(row, folder);
    if (files.isEmpty()) return;
    if (!m_job.SendCompleteSeries) {
        m_parcels.push_back({&row, {}, files, {}, {}, {}, {}});
        return;
    }
    for (const QString& series : QDir(folder).entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name)) {
        const QString name = LogName(row) + " Series: " + series;
        m_parcels.push_back({&row,
                             series,
                             {},
                             folder + series + "/",
                             "c-store request for Series " + series + " initiated.",
                             "store failed for " + name,
                             "c-store request for " + name + " successful."});
    }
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
        if (m_job.SendCompleteSeries)
            m_parcels.push_back({&row,
                                 series.SerInstUID,
                                 {},
                                 folder,
                                 "c-store request for Series \"" + series.SerInstUID + "\" initiated.",
                                 "store failed for " + LogName(row) + ", Sequence: " + series.SeriesNumber,
                                 "c-store request successful."});
        else
            m_parcels.push_back({&row, series.SerInstUID, files, {}, {}, {}, {}});
    }
}

void SendRun::SendFolder(const Parcel& parcel) {
    BeginUnit(parcel.row->StudyInstanceUID, parcel.seriesUid);
    Debug(parcel.started);
    if (Client().StoreSCU(parcel.folder, m_job.PreferredTransferSyntax, m_job.StoreSettings.AlwaysOfferLEI,
                          MoveGauge()))
        Debug(parcel.succeeded);
    else
        Fail(parcel.failed, {parcel.row->StudyInstanceUID, DisplayName(*parcel.row), Reason()});
    EndUnit();
}

// All over one association. A pause ends it, and what is left goes over the next one.
void SendRun::SendFiles(const Parcel& parcel) {
    QStringList left = parcel.files;
    while (!left.isEmpty() && MayGoOn()) {
        const qsizetype before = left.size();
        Client().StoreFiles(left, m_job.PreferredTransferSyntax, m_job.StoreSettings.AlwaysOfferLEI,
                            [&](const QString& path, const QString& problem) {
                                left.removeOne(path);
                                FileEnded(parcel, path, problem);
                                return !IsInterrupted();
                            });
        if (left.size() < before || IsInterrupted()) continue;
        // The request could not even begin.
        for (const QString& path : std::as_const(left)) FileEnded(parcel, path, Client().LastError());
        return;
    }
}

void SendRun::FileEnded(const Parcel& parcel, const QString& path, const QString& problem) {
    const QString study = parcel.row ? parcel.row->StudyInstanceUID : QString();
    const QString name = QFileInfo(path).fileName();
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
