/*
 * Finds out which images an archive has and this installation lacks. CompareWithHere weighs the
 * archive's numbers and image lists against the stored images, and hasMore adds the series query
 * and the record of earlier retrieves. FindMissing starts a search that puts one background
 * question to each archive and gathers the rows with missing images. The search counts its open
 * questions; when none is left, whether answered or given up, it delivers the result and deletes
 * itself.
 */
#include "network/StudyComparison.h"

#include <QTimer>
#include <vector>

#include "database/Archive.h"
#include "database/PartialStudies.h"
#include "network/BackgroundRequest.h"
#include "network/RetrieveJob.h"

namespace {

// The UIDs of a series' images. Empty when the archive gives no list.
QSet<QString> listedImages(TDCMNetClass& client, const QString& study, const QString& series) {
    TSeriesInfo answer;
    TImageInfo filter;
    filter.StudyInstUID = study;
    filter.SerInstUID = series;
    if (!client.FindSCUImage(filter, answer)) return {};
    QSet<QString> images;
    for (const TImageInfo& image : std::as_const(answer.Images)) images << image.SopInstUID;
    // An image without a UID could never be matched with a stored one and would always seem
    // missing. The whole list is dropped then, and the caller keeps to the archive's number.
    return images.contains(QString()) ? QSet<QString>() : images;
}

// Whether the archive has images that are not here. False also when an earlier retrieve got all images that
// the archive gives, and its numbers are still the same. Empty when the archive does not answer.
std::optional<bool> hasMore(TDCMNetClass& client, const PartialStudies& parts, const TStudyInfo& row) {
    TStudyInfo answer;
    TSeriesInfo filter;
    filter.StudyInstanceUID = row.StudyInstanceUID;
    if (!client.FindSCUSeries(filter, answer)) return {};
    QList<TSeriesInfo>& series = answer.Series;
    // In a partly ticked study only the ticked series matter, so the others are dropped before
    // anything is counted.
    if (row.Checked == TriStateCheck::Mix)
        series.removeIf([&](const TSeriesInfo& one) {
            return std::none_of(row.Series.begin(), row.Series.end(), [&](const TSeriesInfo& ticked) {
                return ticked.Checked && ticked.SerInstUID == one.SerInstUID;
            });
        });
    // Series ticked one by one are marked as such for CompareWithHere, which then does not pass
    // over those that were moved to another study and deleted. For a study ticked as a whole it
    // does.
    for (TSeriesInfo& one : series) one.Checked = row.Checked == TriStateCheck::Mix;
    if (CompareWithHere(client, parts, row.StudyInstanceUID, series).lacking.isEmpty()) return false;
    const std::optional<StudyPart> part = parts.Find(row.StudyInstanceUID);
    // Images are lacking by the numbers, but the archive may have nothing more to give. If 18
    // images came of an expected 20, and it still says 20, the answer is false; if it now says 21,
    // the answer is true.
    return !part || !part->isAllGiven || part->expected != NumbersOfImages(series);
}

// Does the work of FindMissing. Deletes itself after its answer, or is deleted with its owner.
class MissingSearch : public QObject {
public:
    MissingSearch(QObject* owner, std::function<void(const MissingStudies&)> then)
        : QObject(owner), m_then(std::move(then)) {}

    void Start(const TArrStudyInfo& rows) {
        // Rows of one archive share a client and are asked in turn, while different archives are
        // asked independently. The address is taken from the first row of each group.
        QMap<QString, TArrStudyInfo> archives;
        for (const TStudyInfo& row : rows) archives[row.Server] << row;
        for (const TArrStudyInfo& studies : std::as_const(archives)) Ask(studies);
        connect(&m_watch, &QTimer::timeout, this, [this] { GiveUpSilent(); });
        m_watch.start(std::chrono::seconds(1));
        // Without rows there is no question whose end would call End. The timer calls it from the
        // event loop, so the caller has the returned object before the answer comes.
        if (m_waiting == 0) QTimer::singleShot(0, this, [this] { End(); });
    }

private:
    struct Question {
        std::shared_ptr<TDCMNetClass> client;
        BackgroundRequest request;
    };

    void Ask(const TArrStudyInfo& studies) {
        Question& question = *m_questions.emplace_back(std::make_unique<Question>());
        const TStudyInfo& first = studies.first();
        const auto client = question.client = std::make_shared<TDCMNetClass>();
        client->IP = first.ServerIP;
        client->Port = first.ServerPort;
        client->ServerAlias = first.Server;
        client->SetRemoteAET(first.ServerAET);
        client->SetLocalAET(GetCallingAETitle());
        ++m_waiting;
        // The worker fills these two and the closing function reads them afterwards. The worker
        // does not touch the search object itself.
        const auto missing = std::make_shared<TArrStudyInfo>();
        const auto problem = std::make_shared<QString>();
        question.request.Start(
            client,
            [studies, missing, problem, parts = Archive::Instance().Parts()](TDCMNetClass& net) {
                for (const TStudyInfo& study : studies) {
                    const std::optional<bool> isMissing = hasMore(net, *parts, study);
                    // A later failure replaces the reason of an earlier one, so an archive adds at
                    // most one line to the silent ones. Studies already found missing are kept.
                    if (!isMissing) *problem = net.NodeDescription() + ": " + net.LastError();
                    if (isMissing.value_or(false)) *missing << study;
                }
            },
            [this, missing, problem](TDCMNetClass&) {
                m_found.rows << *missing;
                if (!problem->isEmpty()) m_found.silent << *problem;
                if (--m_waiting == 0) End();
            });
    }

    // Gives up archives that leave a single question unanswered for some seconds. Many questions may take
    // longer.
    void GiveUpSilent() {
        constexpr std::chrono::seconds patience(10);
        for (const auto& question : m_questions) {
            // With a check each second, an archive is given up about 10 to 11 seconds after it
            // fell silent. One that answers 50 questions in 3 seconds each is left alone for all
            // 150 seconds.
            if (!question->request.IsRunning() || question->client->SilentFor() < patience) continue;
            question->request.Cancel();
            m_found.silent << question->client->NodeDescription() + ": The connection was not made in time";
            m_found.givenUp << question->client->ServerAlias;
            // The given-up question is counted as ended here, so that one silent archive does not
            // hold back the answers of the others.
            --m_waiting;
        }
        if (m_waiting == 0) End();
    }

    void End() {
        m_watch.stop();
        // Leaves the owner first: if the handler deletes the owner, this object is not destroyed
        // in the middle of its own method.
        setParent(nullptr);
        deleteLater();
        const MissingStudies found = m_found;  // this object may be deleted meanwhile
        // The handler is taken out before it is called, so a second End would deliver nothing.
        if (const auto then = std::exchange(m_then, nullptr)) then(found);
    }

    std::function<void(const MissingStudies&)> m_then;
    // Held by pointer, so that a question with its running request keeps its address when the
    // vector grows.
    std::vector<std::unique_ptr<Question>> m_questions;
    MissingStudies m_found;
    QTimer m_watch;
    int m_waiting = 0;
};

}  // namespace

StudyComparison CompareWithHere(TDCMNetClass& client, const PartialStudies& parts, const QString& study,
                                QList<TSeriesInfo>& series) {
    QStringList uids;
    for (const TSeriesInfo& one : std::as_const(series)) uids << one.SerInstUID;
    const PartialStudies::Images images =
        uids.isEmpty() ? PartialStudies::Images() : parts.ImagesHere(study, uids);
    const std::optional<StudyPart> part = parts.Find(study);
    const bool isBroken = part && part->IsBroken();
    StudyComparison result;
    for (TSeriesInfo& one : series) {
        const QSet<QString> here = images.value(one.SerInstUID);
        result.here += int(here.size());
        const int count = one.NumberOfFiles.toInt();
        int missing = count - int(here.size());
        // Archives may count an image twice, or count one that they do not send.
        if (!here.isEmpty() && (count <= 0 || missing > 0)) {
            const QSet<QString> listed = listedImages(client, study, one.SerInstUID);
            if (!listed.isEmpty()) {
                // If the archive says 20, 18 images are here and its list names these and one
                // more, then 1 is missing and the number becomes 19.
                missing = int((listed - here).size());
                one.NumberOfFiles = QString::number(here.size() + missing);
            }
        }
        // Such a series affects neither the missing images nor isCounted.
        if (here.isEmpty() && !one.Checked && part && part->elsewhere.contains(one.SerInstUID)) continue;
        const bool isCounted = one.NumberOfFiles.toInt() > 0;
        result.isCounted = result.isCounted && isCounted;
        // With a number, a series is complete when nothing is missing. Without one, any image here
        // is enough, unless the record of the study is broken.
        if (isCounted ? missing <= 0 : !here.isEmpty() && !isBroken) continue;
        // Without a number the difference can be negative, such as 0 - 3; the series then counts
        // as lacking but adds no images.
        result.missing += std::max(0, missing);
        result.lacking << one.SerInstUID;
    }
    return result;
}

QMap<QString, int> NumbersOfImages(const QList<TSeriesInfo>& series) {
    QMap<QString, int> images;
    for (const TSeriesInfo& one : series) {
        images[one.SerInstUID] = one.NumberOfFiles.toInt();
        // Text that is empty or not a number gives 0 and so also counts as unknown.
        if (images[one.SerInstUID] <= 0) return {};
    }
    return images;
}

QObject* FindMissing(QObject* owner, const TArrStudyInfo& rows,
                     std::function<void(const MissingStudies&)> then) {
    auto* search = new MissingSearch(owner, std::move(then));
    search->Start(rows);
    return search;
}
