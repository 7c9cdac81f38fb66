#pragma once

#include <QObject>
#include <QStringList>
#include <QTimer>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "database/SharedStudy.h"

class BackgroundRequest;
class StudyTableModel;
class TDCMNetClass;

/// Fills the study list from the local database or from archives. Archives are asked side by side and their
/// rows come as they answer; a newer search drops what is still under way.
class StudySearch : public QObject {
    Q_OBJECT
public:
    explicit StudySearch(StudyTableModel* list, QObject* parent = nullptr);
    ~StudySearch() override;

    /// Searches the local database, and has the result when it returns. `keepList`: the results are added to
    /// the list.
    void SearchLocal(const TStudyInfo& filter, bool keepList);
    /// Lists the studies of the local database that have exactly these keys.
    void SearchExactly(const TStudyKeys& keys);
    /// `then` runs when all archives have answered or failed; never for a search that a newer one replaced.
    void SearchArchives(const QStringList& archives, const TStudyInfo& filter, bool keepList,
                        std::function<void()> then = {});
    /// Runs a change of the list that a search makes. The window can set a function that waits for a good
    /// moment; without it the change is made at once.
    std::function<void(std::function<void()> change)> WhenListMayChange = [](const auto& change) {
        change();
    };
    /// Ends a search of archives. Its rows in the list stay, and `then` is not called.
    void Cancel();
    bool IsRunning() const { return !m_waiting.isEmpty(); }
    /// The archives for which the present search still waits, and those that have failed.
    QStringList Waiting() const { return m_waiting; }
    QStringList Failed() const { return m_failed; }

    /// Ask an archive for the series of a study, or for the images of a series.
    void FindSeries(const TStudyInfo& study);
    void FindImages(const TStudyInfo& study, const QString& seriesUid);

    /// Whether the list began with SearchExactly.
    bool IsExact() const { return m_keys.has_value(); }
    /// The studies that the list's local searches would find now, and whether one would find this study.
    SharedStudies FindAgain() const;
    bool Fits(const QString& studyUid) const;

    /// The rows by which archives are asked for missing images of a local study: one for the study itself,
    /// and one for each study from which a correction has moved incomplete series here. Empty when the user
    /// wanted only a part of the study. Archives that the settings no longer have get no row.
    static TArrStudyInfo RowsOfArchives(const TStudyInfo& study);

signals:
    void Started(const QStringList& archives);
    void Answered();  ///< one archive has answered; others are still to come
    /// `problems`: a line for each archive that failed.
    void Finished(const QStringList& archives, const QStringList& problems);
    void Cancelled();

private:
    struct Answer;
    using Client = std::shared_ptr<TDCMNetClass>;

    static Client MakeClient(const QString& archive);
    void AskArchive(const QString& archive, const TStudyInfo& filter);
    void ArchiveAnswered(TDCMNetClass& client, const Answer& answer);
    void TakeRows(const TArrStudyInfo& rows);
    void ListRows();
    BackgroundRequest* NewRequest();

    StudyTableModel* m_list;
    TArrStudyInfo m_filters;           ///< the filters of the local searches that have filled the list
    std::optional<TStudyKeys> m_keys;  ///< the keys of SearchExactly, when the list began with it
    std::vector<std::unique_ptr<BackgroundRequest>> m_requests;
    QStringList m_waiting, m_failed;
    int m_number = 0;         ///< the number of the search; rows of an older one are dropped
    TArrStudyInfo m_arrived;  ///< rows that are not in the list yet
    QTimer m_listing;
    QStringList m_archives, m_problems;
    std::function<void()> m_then;
};
