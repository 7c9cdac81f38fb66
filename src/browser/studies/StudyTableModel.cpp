/*
 * Presents studies, their series and images to a Qt view as a tree of three levels, and sorts,
 * filters and ticks them. Visible studies stand in m_shown, those that a filter holds back in
 * m_aside, and m_byUid finds the nodes of both. Arrange puts the whole list in order inside a
 * model reset, while PutStudy and RemoveStudy move single rows. Series and images are loaded on
 * demand: fetchMore emits a request, and SetSeries or SetImages takes the answer. Row 0 below a
 * study or series holds captions or a loading note, so entry i stands in row i + 1.
 */
#include "browser/studies/StudyTableModel.h"

#include <QGuiApplication>
#include <QMimeData>
#include <QPalette>
#include <QSet>
#include <algorithm>

#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

// Separates the UID from the server in a row key. A DICOM UID has only digits and dots, so the
// first backslash is certain to be this one.
constexpr QChar keySeparator = '\\';

// Whether there are known entries, and all of them are among the new ones in the same order.
template <class Entry>
bool holdsAllOf(const QList<Entry>& entries, const QList<Entry>& known, QString Entry::*uid) {
    // Walks through both lists once. With A, C known and A, B, C new, `found` goes 1, 1, 2 and the
    // answer is true. With C, A new it stops at 1: the order differs, and the caller builds the
    // rows anew.
    qsizetype found = 0;
    for (const Entry& entry : entries)
        if (found < known.size() && entry.*uid == known[found].*uid) ++found;
    return !known.isEmpty() && found == known.size();
}

}  // namespace

StudyTableModel::StudyTableModel(QObject* parent) : QAbstractItemModel(parent) {}

StudyTableModel::~StudyTableModel() = default;

void StudyTableModel::SetTexts(const QStringList& studyGrid, const QString& loading) {
    m_texts = studyGrid;
    m_captions = StudyColumnCaptions(studyGrid);
    m_loading = loading;
    emit headerDataChanged(Qt::Horizontal, 0, StudyColumnCount - 1);
}

void StudyTableModel::SetFileCounter(std::function<int(const QString&)> count, std::function<void()> forAll) {
    m_countFiles = std::move(count);
    m_countAllFiles = std::move(forAll);
}

// ---------------------------------------------------------------------------------------------- the list

std::unique_ptr<StudyTableModel::StudyNode> StudyTableModel::MakeNode(const SharedStudy& study) {
    auto node = std::make_unique<StudyNode>(study);
    // The place in the order in which studies came, by which the list is ordered when no column is
    // sorted.
    node->arrival = m_arrivals++;
    // The map holds plain pointers, and several for one UID when archives share a study. The
    // caller must put the node into m_shown or m_aside, and its entry must leave the map when the
    // node is deleted.
    m_byUid.insert(study->StudyInstanceUID, node.get());
    if (!study->Series.isEmpty()) {
        node->children = Known;
        MakeSeriesNodes(node.get());
    }
    return node;
}

void StudyTableModel::MakeSeriesNodes(StudyNode* study) {
    // Deletes the old nodes, to which indexes may point, so rows must have been announced as
    // removed or the model be in a reset.
    study->series.clear();
    for (int i = 0; i < study->info->Series.size(); ++i) {
        auto series = std::make_unique<SeriesNode>();
        series->parent = study;
        series->row = i + 1;  // behind the headings
        // A series without images counts as not asked yet, and opening it will request them.
        series->children = study->info->Series[i].Images.isEmpty() ? Unknown : Known;
        study->series.push_back(std::move(series));
    }
}

void StudyTableModel::SetStudies(const SharedStudies& studies) {
    // A new list: ticks come from the studies given, and series are asked for again.
    List(studies, false);
}

void StudyTableModel::RefreshStudies(const SharedStudies& studies) {
    // The same list read again: ticks and loaded series stay with studies that are still in it.
    List(studies, true);
}

// Shows these studies. Those that are listed already keep their nodes and order, so that little has to be
// sorted.
void StudyTableModel::List(const SharedStudies& studies, bool asTheyWere) {
    constexpr int gone = -1;
    const int ticked = TickedCount();
    beginResetModel();
    // Marks each node as gone. Those that the new list contains get a new arrival number below;
    // the rest are deleted.
    for (const Nodes* nodes : {&m_shown, &m_aside})
        for (const auto& node : *nodes) node->arrival = gone;
    m_arrivals = 0;
    Nodes added;
    for (const SharedStudy& study : studies) {
        StudyNode* node = m_byUid.value(study->StudyInstanceUID);
        // True when the node has series rows or the new study brings some. In a new list such a
        // study gets a fresh node rather than an adapted one.
        const bool isOpen = node && !(node->series.empty() && study->Series.isEmpty());
        // The test for `gone` gives each node to one study. If two archives list the same UID, the
        // first study takes the node found, and the second gets a node of its own.
        if (node && node->arrival == gone && (asTheyWere || !isOpen)) {
            TakeOver(node, study);
            if (!asTheyWere) {
                node->ticked = study->Checked;
                node->children = Unknown;
            }
            node->arrival = m_arrivals++;
        } else {
            added.push_back(MakeNode(study));
        }
    }
    for (Nodes* nodes : {&m_shown, &m_aside})
        std::erase_if(*nodes, [this](const auto& node) {
            // The entry leaves the map before erase_if deletes the node. The pair of key and node
            // is removed, so that another node with the same UID keeps its entry.
            return node->arrival == gone && m_byUid.remove(node->info->StudyInstanceUID, node.get());
        });
    // New nodes go to the end, behind rows that are mostly in order already, as Arrange expects
    // for its merge.
    std::move(added.begin(), added.end(), std::back_inserter(m_shown));
    Arrange();
    endResetModel();
    emit CountChanged();
    // A refresh can lose ticks only together with their rows, so the count shows it. A new list
    // replaces all ticks.
    if (!asTheyWere || TickedCount() != ticked) emit TicksChanged();
}

void StudyTableModel::AppendStudies(const SharedStudies& studies) {
    beginResetModel();
    for (const SharedStudy& study : studies) {
        // The same UID on another server is a row of its own; on the same server it is left out.
        // MakeNode fills the map at once, so doubles within the added studies are found too.
        const QList<StudyNode*> known = m_byUid.values(study->StudyInstanceUID);
        const bool isListed = std::any_of(known.begin(), known.end(), [&](const StudyNode* node) {
            return node->info->Server == study->Server;
        });
        if (!isListed) m_shown.push_back(MakeNode(study));
    }
    Arrange();
    endResetModel();
    emit CountChanged();
}

// Gives a study new values from the database. Ticks and series stay, and so does its place until the list is
// arranged anew.
void StudyTableModel::TakeOver(StudyNode* study, const SharedStudy& from) {
    // Equal values leave the sort key valid, which saves making it again.
    if (study->info.IsSameAs(from)) return;
    // Copied before `info` is replaced, which would drop the loaded series with their ticks and
    // images.
    const QList<TSeriesInfo> series = study->info->Series;
    study->info = from;
    if (!series.isEmpty()) study->info.Own().Series = series;
    // The old key itself stays until Arrange makes a new one, so the list is still in order by the
    // keys it holds, and PutStudy can search it.
    study->hasKey = false;
}

bool StudyTableModel::IsShown(const TStudyInfo& study) const {
    // Without a patient filter the status alone decides.
    return PassesStatusFilter(study, m_statusFilter) && (!m_patientFilter || m_patientFilter(study));
}

void StudyTableModel::Arrange() {
    // Must run inside a model reset, since all rows can change. Both lists are pooled, because a
    // new filter can move studies either way.
    Nodes all = std::move(m_shown);
    std::move(m_aside.begin(), m_aside.end(), std::back_inserter(all));
    // A moved-from vector has no certain content, so both are cleared before they are filled
    // again.
    m_shown.clear();
    m_aside.clear();

    const bool byImages = m_sortColumn == colImages;  // images may have come, so keys are made anew
    if (byImages && m_countAllFiles) m_countAllFiles();
    StudySortKeys keys(m_sortColumn);
    for (auto& node : all) {
        // Keys survive from one arrangement to the next, and making them is the dear part. Hidden
        // studies get theirs too.
        if (!node->hasKey || byImages) MakeKey(*node, keys);
        // Stays so for studies set aside; Renumber gives the shown ones their row.
        node->row = hidden;
        const bool shown = IsShown(*node->info);
        // A study out of sight loses its ticks, so that no command reaches a row that the user
        // cannot see.
        if (!shown) TickAllSeries(node.get(), false);
        (shown ? m_shown : m_aside).push_back(std::move(node));
    }
    const auto before = [this](const auto& a, const auto& b) { return GoesBefore(*a, *b); };
    // Finds how far the list is in order already. With 1000 old rows and 3 new ones behind them,
    // only the 3 are sorted and then merged in. An old row with a changed key ends the ordered
    // part earlier; the result is the same.
    const auto sorted = std::is_sorted_until(m_shown.begin(), m_shown.end(), before);
    std::sort(sorted, m_shown.end(), before);
    std::inplace_merge(m_shown.begin(), sorted, m_shown.end(), before);
    Renumber(0);
}

// The UID decides between equal rows, so that they keep their order when the list is arranged anew.
bool StudyTableModel::GoesBefore(const StudyNode& a, const StudyNode& b) const {
    if (m_sortColumn < 0) return a.arrival < b.arrival;
    // The direction applies to the key alone. Among equal keys the later study date comes first,
    // whether ascending or descending.
    const auto order = a.key <=> b.key;
    if (order != 0) return m_descending ? order > 0 : order < 0;
    if (a.day != b.day) return a.day > b.day;
    return a.info->StudyInstanceUID < b.info->StudyInstanceUID;
}

void StudyTableModel::MakeKey(StudyNode& study, StudySortKeys& keys) const {
    // Set even when no column is sorted; sort() clears the flag when a column is chosen.
    study.hasKey = true;
    if (m_sortColumn < 0) return;
    // Zeros in front make texts compare like numbers: 9 and 12 become "0000000009" and
    // "0000000012", while "12" alone would come before "9".
    study.key = m_sortColumn == colImages ? QString::number(FileCount(*study.info)).rightJustified(10, '0')
                                          : keys.Key(*study.info);
    study.day = ColumnInfo(colStudyDate).key(*study.info, keys);
}

void StudyTableModel::Renumber(size_t from) {
    // IndexOf builds indexes from these numbers, so each insertion and removal must renumber from
    // its position on.
    for (size_t row = from; row < m_shown.size(); ++row) m_shown[row]->row = int(row);
}

void StudyTableModel::sort(int column, Qt::SortOrder order) {
    // A view may ask for the sorting that is already there; this saves a reset.
    if (column == m_sortColumn && m_descending == (order == Qt::DescendingOrder)) return;
    beginResetModel();
    m_sortColumn = column;
    m_descending = order == Qt::DescendingOrder;
    // The hidden studies need new keys as well, since a filter can bring them back.
    for (const Nodes* nodes : {&m_shown, &m_aside})
        for (const auto& node : *nodes) node->hasKey = false;
    Arrange();
    endResetModel();
    emit CountChanged();
}

void StudyTableModel::SetStatusFilter(StatusFilter filter) {
    if (filter == m_statusFilter) return;
    // Arrange unticks what the filter hides, so the count before and after tells whether ticks
    // have changed.
    const int ticked = TickedCount();
    beginResetModel();
    m_statusFilter = filter;
    Arrange();
    endResetModel();
    emit CountChanged();
    if (TickedCount() != ticked) emit TicksChanged();
}

void StudyTableModel::SetPatientFilter(std::function<bool(const TStudyInfo&)> filter) {
    // Two functions cannot be compared, so only the step from no filter to no filter is skipped.
    if (!filter && !m_patientFilter) return;
    const int ticked = TickedCount();
    beginResetModel();
    m_patientFilter = std::move(filter);
    Arrange();
    endResetModel();
    emit CountChanged();
    if (TickedCount() != ticked) emit TicksChanged();
}

void StudyTableModel::PutStudy(const SharedStudy& study) {
    StudyNode* known = m_byUid.value(study->StudyInstanceUID);
    // A hidden study has no row that could be announced as changed. It is removed and then
    // inserted like a new one.
    if (known && known->row == hidden && IsShown(*study)) {  // it was read, and is unread again
        RemoveStudy(study->StudyInstanceUID);
        known = nullptr;
    }
    if (known) {
        // A visible study stays in its row, even if its new values would sort elsewhere or no
        // longer pass the filter, until the list is arranged again.
        TakeOver(known, study);
        if (known->row != hidden) RowChanged(known);
        return;
    }
    auto node = MakeNode(study);
    if (!IsShown(*study)) {
        // Gets its key when Arrange next runs.
        m_aside.push_back(std::move(node));
        return emit CountChanged();
    }
    StudySortKeys keys(m_sortColumn);
    MakeKey(*node, keys);
    // A binary search, which relies on m_shown being in the order of GoesBefore. Without a sorted
    // column the new study has the highest arrival number and comes last.
    const auto place = std::partition_point(m_shown.begin(), m_shown.end(),
                                            [&](const auto& row) { return GoesBefore(*row, *node); });
    const auto position = place - m_shown.begin();
    beginInsertRows({}, int(position), int(position));
    m_shown.insert(place, std::move(node));
    // Before endInsertRows, since the view then asks for indexes and they must carry the new
    // numbers.
    Renumber(size_t(position));
    endInsertRows();
    emit CountChanged();
}

void StudyTableModel::RemoveStudy(const QString& studyUid) {
    // Takes one node after another, so that the study goes from each archive that lists it.
    while (StudyNode* node = m_byUid.take(studyUid)) {
        const int row = node->row;
        // No row signals here: the view does not know hidden studies.
        if (row == hidden) {
            std::erase_if(m_aside, [node](const auto& other) { return other.get() == node; });
            emit CountChanged();
            continue;
        }
        // Read now, because the erase below deletes the node.
        const bool wasTicked = node->ticked != TriStateCheck::Unchecked;
        beginRemoveRows({}, row, row);
        m_shown.erase(m_shown.begin() + row);
        Renumber(size_t(row));
        endRemoveRows();
        if (wasTicked) emit TicksChanged();
        emit CountChanged();
    }
}

void StudyTableModel::ChangeStudies(const std::function<void(TStudyInfo&)>& change) {
    // Reaches hidden studies as well, but neither sorts nor filters anew. The signal below is for
    // visible rows alone.
    for (const auto& node : m_shown) change(node->info.Own());
    for (const auto& node : m_aside) change(node->info.Own());
    if (!m_shown.empty()) emit dataChanged(index(0, 0), index(Count() - 1, StudyColumnCount - 1));
}

// The study's values with its present tick.
TStudyInfo StudyTableModel::RowOf(const StudyNode& study) {
    // Works on a copy. The present tick is kept in the node, and `Checked` in its values can be
    // older.
    TStudyInfo row = *study.info;
    row.Checked = study.ticked;
    return row;
}

TArrStudyInfo StudyTableModel::Studies() const {
    TArrStudyInfo studies;
    studies.reserve(qsizetype(m_shown.size()));
    for (const auto& node : m_shown) studies.append(RowOf(*node));
    return studies;
}

int StudyTableModel::HiddenByStatus() const {
    if (m_statusFilter == StatusFilter::All) return 0;
    // Counts those that pass the patient filter, so the status alone holds them back. A study that
    // fails both is not counted.
    return int(std::count_if(m_aside.begin(), m_aside.end(), [this](const auto& node) {
        return !m_patientFilter || m_patientFilter(*node->info);
    }));
}

std::optional<SharedStudy> StudyTableModel::Row(const QString& studyUid) const {
    // Finds hidden studies too. If several archives list the UID, it takes the one entered last.
    const StudyNode* node = m_byUid.value(studyUid);
    return node ? std::optional(node->info) : std::nullopt;
}

SharedStudies StudyTableModel::AllStudies() const {
    SharedStudies studies;
    studies.reserve(qsizetype(m_shown.size() + m_aside.size()));
    // Visible studies first, in their order, then the hidden ones. The values are passed on
    // without the present ticks, unlike in Studies.
    for (const Nodes* nodes : {&m_shown, &m_aside})
        for (const auto& node : *nodes) studies.append(node->info);
    return studies;
}

// ------------------------------------------------------------------------------------------------- ticks

int StudyTableModel::TickedCount() const {
    // A study of which some series are ticked counts as ticked.
    return int(std::count_if(m_shown.begin(), m_shown.end(),
                             [](const auto& node) { return node->ticked != TriStateCheck::Unchecked; }));
}

TArrStudyInfo StudyTableModel::TickedStudies() const {
    TArrStudyInfo ticked;
    QSet<QString> taken;
    for (const auto& node : m_shown) {
        const QString& uid = node->info->StudyInstanceUID;
        // A study ticked in two archives is returned once, with the values of the upper row.
        // TickedCount counts both rows.
        if (node->ticked == TriStateCheck::Unchecked || taken.contains(uid)) continue;
        taken.insert(uid);
        ticked.append(RowOf(*node));
    }
    return ticked;
}

void StudyTableModel::TickAllSeries(StudyNode* study, bool ticked) {
    // Keeps study and series in agreement: the tick of a study is full exactly when all its known
    // series are ticked. Sends no signal; that is left to the caller.
    study->ticked = ticked ? TriStateCheck::Checked : TriStateCheck::Unchecked;
    if (study->info->Series.isEmpty()) return;
    for (TSeriesInfo& series : study->info.Own().Series) series.Checked = ticked;
}

void StudyTableModel::TickSeries(StudyNode* study, int series, bool ticked) {
    study->info.Own().Series[series].Checked = ticked;
    TickBySeries(study);
}

// Sets the tick of a study from the ticks of its series: all, some or none. A study whose series are not
// known keeps its tick.
void StudyTableModel::TickBySeries(StudyNode* study) {
    const QList<TSeriesInfo>& all = study->info->Series;
    if (all.isEmpty()) return;
    // Of three series, none ticked gives Unchecked, three give Checked, and one or two give Mix.
    const auto count =
        std::count_if(all.cbegin(), all.cend(), [](const TSeriesInfo& entry) { return entry.Checked; });
    study->ticked = count == 0            ? TriStateCheck::Unchecked
                    : count == all.size() ? TriStateCheck::Checked
                                          : TriStateCheck::Mix;
}

void StudyTableModel::TicksOf(const StudyNode* study) {
    // Announces the row of the study and the ticks of its series, since a change of one can alter
    // the others.
    RowChanged(study);
    if (!study->series.empty())
        emit dataChanged(IndexOf(study->series.front().get()), IndexOf(study->series.back().get()),
                         {Qt::CheckStateRole});
}

void StudyTableModel::TickAll(bool ticked) {
    const auto wanted = ticked ? TriStateCheck::Checked : TriStateCheck::Unchecked;
    int first = -1, last = -1;
    for (const auto& node : m_shown) {
        // A partly ticked study differs from both wanted states, so it is set in either case.
        if (node->ticked == wanted) continue;
        TickAllSeries(node.get(), ticked);
        if (!node->series.empty()) TicksOf(node.get());
        if (first < 0) first = node->row;
        last = node->row;
    }
    // One signal for all rows, which is quicker for a view than one for each.
    if (first >= 0) emit dataChanged(index(first, 0), index(last, StudyColumnCount - 1));
    // Sent even if no tick has changed; StudyTable then forgets that a click had set the tick.
    emit TicksChanged();
}

void StudyTableModel::TickOnly(const QStringList& studyUids) {
    // UIDs that are not listed or hidden have no effect, as the loop goes over visible rows.
    const QSet<QString> wanted(studyUids.begin(), studyUids.end());
    for (const auto& node : m_shown) {
        TickAllSeries(node.get(), wanted.contains(node->info->StudyInstanceUID));
        TicksOf(node.get());
    }
    emit TicksChanged();
}

void StudyTableModel::TickStudy(const QString& studyUid, bool ticked) {
    for (StudyNode* node : m_byUid.values(studyUid)) {  // several archives can have it
        if (node->row == hidden) continue;
        TickAllSeries(node, ticked);
        TicksOf(node);
    }
    emit TicksChanged();
}

void StudyTableModel::Untick(const TArrStudyInfo& studies) {
    for (const TStudyInfo& study : studies) TickStudy(study.StudyInstanceUID, false);
}

void StudyTableModel::TickOnlyRow(const QModelIndex& row) {
    if (!row.isValid() || IsHeading(row)) return;
    // Clears the other ticks first, including those of other series of the same study.
    for (const auto& node : m_shown) {
        if (node->ticked == TriStateCheck::Unchecked) continue;
        TickAllSeries(node.get(), false);
        TicksOf(node.get());
    }
    StudyNode* study = StudyOf(row);
    // For an image neither branch below applies, so afterwards nothing is ticked. For a series its
    // study becomes partly ticked, or fully if it has no other.
    const Place place = PlaceOf(row);
    if (place.series < 0)
        TickAllSeries(study, true);
    else if (place.image < 0)
        TickSeries(study, place.series, true);
    TicksOf(study);
    emit TicksChanged();
}

void StudyTableModel::ToggleTick(const QModelIndex& row) {
    // The tick lives in this column, whichever cell of the row was given.
    const QModelIndex box = row.siblingAtColumn(colModality);
    // Captions and images have no check state, so nothing happens for them. A partly ticked study
    // becomes fully ticked, because its state is not Checked.
    const QVariant state = box.data(Qt::CheckStateRole);
    if (state.isValid())
        setData(box, state.toInt() == Qt::Checked ? Qt::Unchecked : Qt::Checked, Qt::CheckStateRole);
}

bool StudyTableModel::setData(const QModelIndex& index, const QVariant& value, int role) {
    if (role != Qt::CheckStateRole || !index.isValid() || IsHeading(index)) return false;
    StudyNode* study = StudyOf(index);
    const bool ticked = value.toInt() != Qt::Unchecked;
    const int series = PlaceOf(index).series;
    if (series < 0)
        TickAllSeries(study, ticked);
    else
        TickSeries(study, series, ticked);
    TicksOf(study);
    emit TicksChanged();
    return true;
}

// ---------------------------------------------------------------------------------- rows below the studies

bool StudyTableModel::MergeSeries(StudyNode* study, const QList<TSeriesInfo>& series) {
    // False means that nothing has been touched and the caller has to build the rows anew. Merging
    // can only add, so all known series must still be there in the same order.
    if (study->children != Known || !holdsAllOf(series, study->info->Series, &TSeriesInfo::SerInstUID))
        return false;
    QList<TSeriesInfo>& known = study->info.Own().Series;
    const QModelIndex parent = IndexOf(study);
    QStringList grown;  // opened series that have more images now
    for (int i = 0; i < series.size(); ++i) {
        // All known entries appear in the new list in order, so whatever does not match at i is
        // new. With A, C known and A, B, C given, A is updated, B inserted at 1, and C then
        // matches at 2.
        const bool isKnown = i < known.size() && known[i].SerInstUID == series[i].SerInstUID;
        if (!isKnown) {
            beginInsertRows(parent, i + 1, i + 1);
            known.insert(i, series[i]);
            // A new series joins a fully ticked study as ticked; in a partly ticked one it comes
            // without a tick.
            known[i].Checked = study->ticked == TriStateCheck::Checked;
            auto node = std::make_unique<SeriesNode>();
            node->parent = study;
            study->series.insert(study->series.begin() + i, std::move(node));
            // The nodes from the new one on have moved down by one; their rows must be right
            // before endInsertRows.
            for (size_t row = size_t(i); row < study->series.size(); ++row)
                study->series[row]->row = int(row) + 1;
            endInsertRows();
            continue;
        }
        const bool hasGrown = known[i].NumberOfFiles != series[i].NumberOfFiles;
        if (hasGrown && study->series[size_t(i)]->children == Known) grown << series[i].SerInstUID;
        TSeriesInfo fresh = series[i];
        // Tick and loaded images belong to this model, not to the answer, and would be lost with
        // the old entry.
        fresh.Checked = known[i].Checked;
        fresh.Images = std::move(known[i].Images);
        known[i] = std::move(fresh);
        RowChanged(study->series[size_t(i)].get());
    }
    TickBySeries(study);
    // Holds the values while the requests run, because an answer can change the study's own. They
    // are sent after the merge, when rows and entries agree again.
    const SharedStudy asked = study->info;
    for (const QString& uid : grown) emit ImagesWanted(*asked, uid);
    return true;
}

bool StudyTableModel::MergeImages(const QModelIndex& parent, QList<TImageInfo>& known,
                                  const QList<TImageInfo>& images) {
    // Called for a series whose images are known. False leaves the rows untouched, and SetImages
    // replaces them.
    if (!holdsAllOf(images, known, &TImageInfo::SopInstUID)) return false;
    for (int i = 0; i < images.size(); ++i) {
        if (i < known.size() && known[i].SopInstUID == images[i].SopInstUID) continue;
        beginInsertRows(parent, i + 1, i + 1);
        known.insert(i, images[i]);
        endInsertRows();
    }
    return true;
}

void StudyTableModel::SetSeries(const QString& studyUid, const QString& server,
                                const QList<TSeriesInfo>& series) {
    StudyNode* study = Find(studyUid, server);
    // A merge keeps the open rows and their images in the view. What follows throws the old rows
    // away.
    if (!study || MergeSeries(study, series)) return;
    const QModelIndex parent = IndexOf(study);
    QSet<QString> ticked;
    // Ticks are remembered by UID, since the new list can have another order.
    for (const TSeriesInfo& known : study->info->Series)
        if (known.Checked) ticked.insert(known.SerInstUID);

    // These can also be the single row that says that series are being loaded.
    if (const int rows = rowCount(parent)) {
        beginRemoveRows(parent, 0, rows - 1);
        // Without entries and with this state rowCount gives 0, as endRemoveRows demands.
        study->children = Unknown;
        study->series.clear();
        study->info.Own().Series.clear();
        endRemoveRows();
    }
    const auto loaded = int(series.size());
    // One row more than there are series, for the captions: three series fill rows 0 to 3. With
    // none there are no captions either.
    if (loaded) beginInsertRows(parent, 0, loaded);
    QList<TSeriesInfo>& own = study->info.Own().Series;
    own = series;
    for (TSeriesInfo& entry : own)
        entry.Checked = study->ticked == TriStateCheck::Checked || ticked.contains(entry.SerInstUID);
    // Needed before endInsertRows, because rowCount reports the new rows only in this state.
    study->children = Known;
    MakeSeriesNodes(study);
    if (loaded) endInsertRows();
    const TriStateCheck before = study->ticked;
    TickBySeries(study);
    RowChanged(study);
    // The study's tick can change when ticked series have gone or others have come without one.
    if (study->ticked != before) emit TicksChanged();
}

void StudyTableModel::SetImages(const QString& studyUid, const QString& server, const QString& seriesUid,
                                const QList<TImageInfo>& images) {
    StudyNode* study = Find(studyUid, server);
    const QModelIndex parent = study ? IndexOf(RowKey(*study->info), seriesUid) : QModelIndex();
    // The study or series can have gone while the images were being read.
    if (!parent.isValid()) return;
    SeriesNode* series = SeriesOf(parent);
    // A series in row 1 is entry 0 of the list.
    QList<TImageInfo>& own = study->info.Own().Series[series->row - 1].Images;
    if (series->children == Known && MergeImages(parent, own, images)) return;
    if (const int rows = rowCount(parent)) {
        beginRemoveRows(parent, 0, rows - 1);
        // From here rowCount gives 0 although the old images are still in the list; they are
        // replaced below.
        series->children = Unknown;
        endRemoveRows();
    }
    if (!images.isEmpty()) beginInsertRows(parent, 0, int(images.size()));
    own = images;
    series->children = Known;
    if (!images.isEmpty()) endInsertRows();
}

void StudyTableModel::ReloadSeries(const QString& studyUid) {
    const StudyNode* study = Find(studyUid);
    // For other studies there is nothing to renew: their series are requested when they are
    // opened, or are under way.
    if (!study || study->children != Known) return;
    // Keeps the values alive during the signal, as the answer can replace those of the node.
    const SharedStudy asked = study->info;
    emit SeriesWanted(*asked);
}

bool StudyTableModel::canFetchMore(const QModelIndex& parent) const {
    if (!parent.isValid() || IsHeading(parent)) return false;
    const Level level = LevelOf(parent);
    // The state Loading does not count, so a request that is under way is not sent twice.
    if (level == StudyLevel) return StudyOf(parent)->children == Unknown;
    return level == SeriesLevel && SeriesOf(parent)->children == Unknown;
}

// Asks for the rows below a study or series. The local database answers before the signal returns. Its answer
// may only add rows, since the view is just reading the model.
void StudyTableModel::fetchMore(const QModelIndex& parent) {
    if (!canFetchMore(parent)) return;
    StudyNode* study = StudyOf(parent);
    Node* node = LevelOf(parent) == StudyLevel ? static_cast<Node*>(study) : SeriesOf(parent);
    const SharedStudy asked = study->info;  // the answer changes the row
    if (node == study)
        emit SeriesWanted(*asked);
    else
        emit ImagesWanted(*asked, asked->Series[node->row - 1].SerInstUID);
    // The answer has come during the signal, and its rows are in place. Otherwise one row says
    // that loading goes on, until SetSeries or SetImages replaces it.
    if (node->children != Unknown) return;
    beginInsertRows(parent, 0, 0);
    node->children = Loading;
    endInsertRows();
}

// -------------------------------------------------------------------------------------------------- rows

StudyTableModel::StudyNode* StudyTableModel::Find(const QString& studyUid, const QString& server) const {
    // Entries with the same UID lie side by side in the map. Hidden studies are passed over, since
    // they have no row, and an empty server accepts any.
    for (auto node = m_byUid.constFind(studyUid); node != m_byUid.cend() && node.key() == studyUid; ++node)
        if ((*node)->row != hidden && (server.isEmpty() || (*node)->info->Server == server)) return *node;
    return nullptr;
}

// An index points to the node above its row, and to none for a study.
StudyTableModel::Level StudyTableModel::LevelOf(const QModelIndex& row) const {
    const auto* above = static_cast<const Node*>(row.internalPointer());
    // Nothing above means a study. A node above that has a parent is a series, so the row is an
    // image; one without is a study, so the row is a series.
    return !above ? StudyLevel : above->parent ? ImageLevel : SeriesLevel;
}

StudyTableModel::StudyNode* StudyTableModel::StudyOf(const QModelIndex& index) const {
    auto* above = static_cast<Node*>(index.internalPointer());
    // The index must be current: its row number leads straight into m_shown.
    if (!above) return m_shown[size_t(index.row())].get();
    return static_cast<StudyNode*>(above->parent ? above->parent : above);
}

StudyTableModel::SeriesNode* StudyTableModel::SeriesOf(const QModelIndex& index) const {
    auto* above = static_cast<Node*>(index.internalPointer());
    // For an image, and for the captions above images, the node above is the series itself. A
    // study's row or the captions above series must not be passed in: the first has no node above,
    // the second would give entry -1.
    if (above->parent) return static_cast<SeriesNode*>(above);
    return static_cast<StudyNode*>(above)->series[size_t(index.row() - 1)].get();
}

// True for captions, and for the row that says that more is being loaded.
bool StudyTableModel::IsHeading(const QModelIndex& row) const {
    // The first study also has row 0, but its pointer is null.
    return row.internalPointer() && row.row() == 0;
}

StudyTableModel::Place StudyTableModel::PlaceOf(const QModelIndex& row) const {
    if (!row.isValid()) return {};
    // Points into the values of the node, so the place must not be kept beyond a change of the
    // study. Captions get the study alone, with series at -1 like the study's own row; IsHeading
    // tells them apart.
    Place place{&*StudyOf(row)->info};
    if (IsHeading(row)) return place;
    if (LevelOf(row) == SeriesLevel) place.series = row.row() - 1;
    if (LevelOf(row) == ImageLevel) {
        place.series = SeriesOf(row)->row - 1;
        place.image = row.row() - 1;
    }
    return place;
}

QModelIndex StudyTableModel::IndexOf(const Node* node, int column) const {
    // The pointer is that of the node above, which is what LevelOf and StudyOf read.
    return createIndex(node->row, column, node->parent);
}

QString StudyTableModel::RowKey(const TStudyInfo& study) {
    // Study 1.2.3 on server ARCH gives "1.2.3\ARCH"; without a server the key ends with the
    // backslash.
    return study.StudyInstanceUID + keySeparator + study.Server;
}

StudyTableModel::StudyNode* StudyTableModel::FindRow(const QString& key) const {
    // The second part takes all that follows the first backslash, so a server name may contain
    // one.
    return Find(key.section(keySeparator, 0, 0), key.section(keySeparator, 1));
}

QModelIndex StudyTableModel::IndexOf(const QString& key) const {
    const StudyNode* study = FindRow(key);
    return study ? IndexOf(study) : QModelIndex();
}

QModelIndex StudyTableModel::IndexOf(const QString& key, const QString& seriesUid) const {
    const StudyNode* study = FindRow(key);
    if (!study) return {};
    for (const auto& series : study->series)
        if (study->info->Series[series->row - 1].SerInstUID == seriesUid) return IndexOf(series.get());
    return {};
}

void StudyTableModel::RowChanged(const Node* node) {
    emit dataChanged(IndexOf(node), IndexOf(node, StudyColumnCount - 1));
}

QModelIndex StudyTableModel::index(int row, int column, const QModelIndex& parent) const {
    // rowCount gives 0 below captions and images, so the lines after this meet only the top level,
    // a study or a series.
    if (row < 0 || column < 0 || column >= StudyColumnCount || row >= rowCount(parent)) return {};
    if (!parent.isValid()) return createIndex(row, column, nullptr);
    Node* above = LevelOf(parent) == StudyLevel ? static_cast<Node*>(StudyOf(parent)) : SeriesOf(parent);
    return createIndex(row, column, above);
}

QModelIndex StudyTableModel::parent(const QModelIndex& child) const {
    const auto* above = static_cast<const Node*>(child.internalPointer());
    // The parent is given in column 0, where rowCount expects rows to hang.
    return above ? IndexOf(above) : QModelIndex();
}

int StudyTableModel::rowCount(const QModelIndex& parent) const {
    if (!parent.isValid()) return Count();
    if (parent.column() > 0 || IsHeading(parent) || LevelOf(parent) == ImageLevel) return 0;
    const StudyNode* study = StudyOf(parent);
    const bool ofStudy = LevelOf(parent) == StudyLevel;
    const Node* node = ofStudy ? static_cast<const Node*>(study) : SeriesOf(parent);
    // The single row that says that loading goes on.
    if (node->children == Loading) return 1;
    const QList<TSeriesInfo>& series = study->info->Series;
    const auto count = ofStudy ? series.size() : series[node->row - 1].Images.size();
    // Three series give four rows because of the captions. An empty list has no captions, so
    // nothing unfolds.
    return node->children == Unknown || count == 0 ? 0 : int(count) + 1;
}

bool StudyTableModel::hasChildren(const QModelIndex& parent) const {
    // Rows that are still to be asked for show an arrow. It goes away when the answer turns out to
    // be empty.
    return canFetchMore(parent) || rowCount(parent) > 0;
}

Qt::ItemFlags StudyTableModel::flags(const QModelIndex& index) const {
    if (!index.isValid()) return Qt::NoItemFlags;
    // Enabled, so that captions are not greyed, but not selectable.
    if (IsHeading(index)) return Qt::ItemIsEnabled | Qt::ItemNeverHasChildren;
    Qt::ItemFlags flags = Qt::ItemIsEnabled | Qt::ItemIsSelectable;
    const Level level = LevelOf(index);
    // StudyTable looks at this flag when a row is pressed, so series and images cannot start a
    // drag.
    if (level == StudyLevel) flags |= Qt::ItemIsDragEnabled;
    if (level == ImageLevel)
        flags |= Qt::ItemNeverHasChildren;
    else if (index.column() == colModality)
        flags |= Qt::ItemIsUserCheckable;
    return flags;
}

QMimeData* StudyTableModel::mimeData(const QModelIndexList& indexes) const {
    if (indexes.isEmpty()) return nullptr;
    auto* data = new QMimeData;
    // Carries the UID of one study, that of the first index. A series or image stands for its
    // study.
    data->setData(StudyMimeType, StudyOf(indexes.first())->info->StudyInstanceUID.toUtf8());
    return data;
}

// ------------------------------------------------------------------------------------------------- texts

int StudyTableModel::FileCount(const TStudyInfo& study) const {
    // Files are counted for studies of the local database that bring no number of their own.
    // Elsewhere the given number is used, and an empty or unreadable one gives 0.
    const bool isCounted = m_countFiles && study.Server.isEmpty() && study.NumberOfFiles.isEmpty();
    return isCounted ? m_countFiles(study.StudyInstanceUID) : study.NumberOfFiles.toInt();
}

QString StudyTableModel::StudyText(const TStudyInfo& study, int column) const {
    // The column shows "Local". In a partial study's row its mark needs this room.
    if (column == colStatus)
        return study.Local && !study.Partial && !study.ServerAET.isEmpty() ? m_texts.value(gridLocal)
                                                                           : QString();
    if (column == colPatientName) return ShownName(study.PatientName);
    if (column == colPhysician) return ShownName(study.PhysiciansName);
    if (column != colImages) return ColumnInfo(column).text(study);
    const bool isFromDatabase = study.Server.isEmpty();
    if (!m_countFiles || !isFromDatabase) return study.NumberOfFiles;
    const int count = FileCount(study);
    // An empty cell rather than a 0.
    if (count == 0) return {};
    const bool hasStates = m_countStates && study.Modalities.contains("PR");
    const int states = hasStates ? m_countStates(study.StudyInstanceUID) : 0;
    // Stays 0 for complete studies, so that the comparison below fails for them. With 12 files
    // here, 20 expected and 2 presentation states, a partial study shows "12 of 20", while a
    // complete one with 12 files shows 12 - 2 = "10".
    const int all = study.Partial && m_expectFiles ? m_expectFiles(study.StudyInstanceUID) : 0;
    return all > count ? FillPlaceholders(TNyLocalize::Localize("ImagesOfAll", "%d of %d"),
                                          {QString::number(count), QString::number(all)})
                       : QString::number(count - states);
}

QString StudyTableModel::SeriesText(const TSeriesInfo& series, int column) const {
    // A series has no columns of its own: its values stand below those of the study, such as its
    // description under the patient's name. The captions in HeadingText must match.
    switch (column) {
        case colModality:
            return series.SerModality;
        case colPatientName:
            return series.SerDesc;
        case colPatientID:
            return series.SeriesNumber;
        case colStudyDate:
            return FormatDicomDate(series.SerDate);
        case colDescription:
            return series.BodyPart;
        case colTime:
            return FormatDicomTime(series.SerTime, "HH:mm:ss");
        case colInstitution:
            return series.InstitutionName;
        case colImages:
            return series.NumberOfFiles;
        default:
            return {};
    }
}

QString StudyTableModel::ImageText(const TImageInfo& image, int column) const {
    // Uses the same columns as the captions for images; the time is shown without one.
    switch (column) {
        case colPatientName:
            return image.ImageType;
        case colPatientID:
            return image.ImageNumber;
        case colStudyDate:
            return FormatDicomDate(image.ImageDate);
        case colDescription:
            return image.SliceLocation;
        case colTime:
            return FormatDicomTime(image.ImageTime, "HH:mm:ss");
        case colImages:
            return image.NumberOfFrames;
        default:
            return {};
    }
}

QString StudyTableModel::HeadingText(Level level, int column) const {
    // The captions lie one after another in m_texts, in the order of this list. The study date is
    // at index 2, so its caption is number first + 2. Reordering the columns here would mix up the
    // captions.
    constexpr int columns[] = {colPatientName, colPatientID, colStudyDate, colDescription, colImages};
    const auto* place = std::find(std::begin(columns), std::end(columns), column);
    if (place == std::end(columns)) return {};
    const int first = level == SeriesLevel ? gridSeriesHeadings : gridImageHeadings;
    return m_texts.value(first + int(place - columns));
}

QString StudyTableModel::TextOf(const QModelIndex& index) const {
    const StudyNode* study = StudyOf(index);
    const Level level = LevelOf(index);
    if (level == StudyLevel) return StudyText(*study->info, index.column());
    if (IsHeading(index)) {
        const auto* above = static_cast<const Node*>(index.internalPointer());
        // While rows are being loaded, row 0 holds the loading note in place of captions.
        if (above->children == Loading) return index.column() == colPatientName ? m_loading : QString();
        return HeadingText(level, index.column());
    }
    const Place place = PlaceOf(index);
    // Studies and captions have returned above, so the place has a valid series here.
    const TSeriesInfo& series = study->info->Series[place.series];
    return level == SeriesLevel ? SeriesText(series, index.column())
                                : ImageText(series.Images[place.image], index.column());
}

QVariant StudyTableModel::StudyHint(const TStudyInfo& study, int column) const {
    // A problem with the images is told in each column of the row and goes before the marks.
    if (study.IsReadable == Readable::UnknownClass)
        return TNyLocalize::Localize("StudyNotSupported", "Images of this kind are not fully supported.");
    if (study.IsReadable == Readable::UnknownSyntax)
        return TNyLocalize::Localize("StudyUnknownSyntax", "The images are compressed in an unknown way.");
    if (column != colStatus) return {};
    QStringList marks;
    if (!study.Server.isEmpty()) marks << study.Server;  // two archives may have the same study
    if (study.Partial) marks << TNyLocalize::Localize("StudyPartial", "Not all images are here");
    if (study.Locked) marks << TNyLocalize::Localize("StudyLocked", "Locked");
    if (study.Read) marks << TNyLocalize::Localize("StudyRead", "Read");
    if (study.PresState) marks << TNyLocalize::Localize("StudyHasStates", "Has presentation states");
    // The null value matters: StudyTableDelegate::helpEvent shows the full text of a cut cell only
    // where there is no hint.
    return marks.isEmpty() ? QVariant() : marks.join(", ");
}

QVariant StudyTableModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    const bool heading = IsHeading(index);
    // These roles are answered for captions too; they have none of the others.
    switch (role) {
        case Qt::DisplayRole:
            return TextOf(index);
        case Qt::TextAlignmentRole:
            return int((index.column() == colImages ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter);
        case HeadingRole:
            return heading;
        default:
            break;
    }
    if (heading) return {};
    const StudyNode* node = StudyOf(index);
    const TStudyInfo& study = *node->info;
    const Level level = LevelOf(index);
    // Only this column has ticks. Elsewhere the value is invalid, which means no box for Qt and no
    // tick for StudyTable::IsOnTick.
    if (role == Qt::CheckStateRole && index.column() == colModality && level != ImageLevel) {
        // Row 0 holds the captions, so the entry is one less than the row.
        if (level == SeriesLevel) return study.Series[index.row() - 1].Checked ? Qt::Checked : Qt::Unchecked;
        return node->ticked == TriStateCheck::Mix       ? Qt::PartiallyChecked
               : node->ticked == TriStateCheck::Checked ? Qt::Checked
                                                        : Qt::Unchecked;
    }
    if (level != StudyLevel) return {};
    // One bit for each mark; the delegate tests them one by one when it paints the status column.
    if (role == MarksRole)
        return (study.Partial ? PartialMark : 0) | (study.Locked ? LockedMark : 0) |
               (study.Read ? ReadMark : 0) | (study.PresState ? StateMark : 0);
    if (role == Qt::ToolTipRole || role == Qt::AccessibleDescriptionRole)
        return StudyHint(study, index.column());
    // Studies whose images cannot be read fully are greyed but can still be selected.
    if (role == Qt::ForegroundRole && study.IsReadable != Readable::Yes)
        return QGuiApplication::palette().brush(QPalette::Disabled, QPalette::Text);
    return {};
}

QVariant StudyTableModel::headerData(int section, Qt::Orientation orientation, int role) const {
    if (orientation != Qt::Horizontal) return {};
    if (role == Qt::DisplayRole) return m_captions.value(section);
    // Numbers are aligned to the right in this column, so their caption is as well.
    if (role == Qt::TextAlignmentRole && section == colImages) return int(Qt::AlignRight | Qt::AlignVCenter);
    return {};
}
