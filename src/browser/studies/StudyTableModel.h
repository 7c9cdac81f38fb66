#pragma once

#include <QAbstractItemModel>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "browser/studies/StudyColumns.h"
#include "browser/studies/StudySort.h"
#include "database/SharedStudy.h"

/// The browser's study list with its ticks, as a tree of studies, series and images.
///
/// The first row below a study and below a series holds captions. Studies that a filter hides leave the list
/// unticked and come back when it is taken away, so a command never means a row that nobody sees. Rows
/// are remembered by Study Instance UID: positions change whenever images arrive.
class StudyTableModel : public QAbstractItemModel {
    Q_OBJECT
public:
    enum Level { StudyLevel, SeriesLevel, ImageLevel };
    enum Role { MarksRole = Qt::UserRole, HeadingRole };
    enum Mark { LockedMark = 1, ReadMark = 2, StateMark = 4, PartialMark = 8 };

    explicit StudyTableModel(QObject* parent = nullptr);
    ~StudyTableModel() override;

    /// Sets the captions of columns and headings, and the text below a study while its series are asked for.
    void SetTexts(const QStringList& studyGrid, const QString& loading);
    /// `count` tells how many files a local study has, when its row is painted. `forAll` is called before the
    /// list is sorted by these numbers.
    void SetFileCounter(std::function<int(const QString& studyUid)> count, std::function<void()> forAll);
    /// `count` tells how many files of a study are presentation states, which are not counted as images.
    void SetStateCounter(std::function<int(const QString& studyUid)> count) {
        m_countStates = std::move(count);
    }
    /// `expect` tells how many images a partial study will have when it is complete; 0 when that is not
    /// known.
    void SetExpectedFiles(std::function<int(const QString& studyUid)> expect) {
        m_expectFiles = std::move(expect);
    }

    // The list
    void SetStudies(const SharedStudies& studies);     ///< also forgets the studies that a filter hides
    void AppendStudies(const SharedStudies& studies);  ///< leaves out rows that are listed already
    /// Shows the result of the same search again. Studies that stay keep their ticks and series.
    void RefreshStudies(const SharedStudies& studies);
    /// Adds the study at its sorted place, or gives its row the new values; ticks and series stay.
    void PutStudy(const SharedStudy& study);
    void RemoveStudy(const QString& studyUid);
    /// Lets the function change each row in place, hidden ones too; it must not touch ticks, series or UIDs.
    void ChangeStudies(const std::function<void(TStudyInfo&)>& change);
    TArrStudyInfo Studies() const;     ///< the studies that are shown, in their order
    SharedStudies AllStudies() const;  ///< also hidden studies; the rows do not say which are ticked
    bool HidesStudies() const { return !m_aside.empty(); }
    int HiddenByStatus() const;  ///< the number of studies that only the status filter hides
    std::optional<SharedStudy> Row(const QString& studyUid) const;  ///< also one that a filter hides
    int Count() const { return int(m_shown.size()); }
    bool Contains(const QString& studyUid) const { return Find(studyUid) != nullptr; }

    // What is shown
    void SetStatusFilter(StatusFilter filter);
    /// Shows only studies that the function accepts; an empty function shows all.
    void SetPatientFilter(std::function<bool(const TStudyInfo&)> filter);
    void sort(int column, Qt::SortOrder order) override;

    // Ticks
    int TickedCount() const;
    TArrStudyInfo TickedStudies() const;  ///< each study once, in the order shown
    void TickAll(bool ticked);
    void TickOnly(const QStringList& studyUids);
    void TickStudy(const QString& studyUid, bool ticked);  ///< in the rows of all archives
    void Untick(const TArrStudyInfo& studies);             ///< unticks only these studies
    /// Ticks only this row: a study with all its series, or one series. For an image no row is ticked.
    void TickOnlyRow(const QModelIndex& row);
    void ToggleTick(const QModelIndex& row);

    /// Set the rows below a study or a series: the answers to SeriesWanted and ImagesWanted.
    void SetSeries(const QString& studyUid, const QString& server, const QList<TSeriesInfo>& series);
    void SetImages(const QString& studyUid, const QString& server, const QString& seriesUid,
                   const QList<TImageInfo>& images);
    /// Asks again for the series of a study whose series are known.
    void ReloadSeries(const QString& studyUid);

    // Rows
    Level LevelOf(const QModelIndex& row) const;
    bool IsHeading(const QModelIndex& row) const;
    /// A row's study, and its series and image, which are -1 for rows above them. Valid until the list
    /// changes. Does not say what is ticked: see TickedStudies and the row's check state.
    struct Place {
        const TStudyInfo* study = nullptr;
        int series = -1, image = -1;
    };
    Place PlaceOf(const QModelIndex& row) const;
    /// Names a row by study and archive, as two archives may list the same study.
    static QString RowKey(const TStudyInfo& study);
    /// The row with this key. A study's UID alone finds its first row.
    QModelIndex IndexOf(const QString& key) const;
    QModelIndex IndexOf(const QString& key, const QString& seriesUid) const;

    QModelIndex index(int row, int column, const QModelIndex& parent = {}) const override;
    QModelIndex parent(const QModelIndex& child) const override;
    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return StudyColumnCount; }
    bool hasChildren(const QModelIndex& parent = {}) const override;
    bool canFetchMore(const QModelIndex& parent) const override;
    void fetchMore(const QModelIndex& parent) override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    bool setData(const QModelIndex& index, const QVariant& value, int role) override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    QMimeData* mimeData(const QModelIndexList& indexes) const override;
    QStringList mimeTypes() const override { return {StudyMimeType}; }

    /// The type of a dragged study, whose data are its UID in UTF-8.
    static constexpr char StudyMimeType[] = "application/x-tessaro-study";

signals:
    void SeriesWanted(const TStudyInfo& study);
    void ImagesWanted(const TStudyInfo& study, const QString& seriesUid);
    void TicksChanged();
    void CountChanged();

private:
    enum Children { Unknown, Loading, Known };
    static constexpr int hidden = -1;  ///< Node::row of a study that a filter hides
    struct Node {
        Node* parent = nullptr;
        int row = 0;
        Children children = Unknown;
    };
    struct SeriesNode : Node {};
    struct StudyNode : Node {
        explicit StudyNode(const SharedStudy& study) : info(study), ticked(study->Checked) { row = hidden; }

        SharedStudy info;  ///< with the series and images that have been looked at
        TriStateCheck ticked;
        int arrival = 0;  ///< its place in a list that is not sorted by a column
        SortKey key;
        SortKey day;  ///< with the time; of rows with equal keys the newest comes first
        bool hasKey = false;
        std::vector<std::unique_ptr<SeriesNode>> series;
    };
    using Nodes = std::vector<std::unique_ptr<StudyNode>>;

    StudyNode* StudyOf(const QModelIndex& index) const;
    SeriesNode* SeriesOf(const QModelIndex& index) const;
    StudyNode* Find(const QString& studyUid, const QString& server = {}) const;
    StudyNode* FindRow(const QString& key) const;
    QModelIndex IndexOf(const Node* node, int column = 0) const;
    bool IsShown(const TStudyInfo& study) const;
    std::unique_ptr<StudyNode> MakeNode(const SharedStudy& study);
    void MakeSeriesNodes(StudyNode* study);
    /// Adds new rows among the known ones, so that these stay in view. False when some of them have gone.
    bool MergeSeries(StudyNode* study, const QList<TSeriesInfo>& series);
    bool MergeImages(const QModelIndex& parent, QList<TImageInfo>& known, const QList<TImageInfo>& images);
    void List(const SharedStudies& studies, bool asTheyWere);
    void Arrange();  ///< filters and sorts everything anew
    bool GoesBefore(const StudyNode& a, const StudyNode& b) const;
    void MakeKey(StudyNode& study, StudySortKeys& keys) const;
    static void TakeOver(StudyNode* study, const SharedStudy& from);
    static TStudyInfo RowOf(const StudyNode& study);
    void Renumber(size_t from);
    void TickAllSeries(StudyNode* study, bool ticked);
    void TickSeries(StudyNode* study, int series, bool ticked);
    void TickBySeries(StudyNode* study);
    void RowChanged(const Node* node);
    void TicksOf(const StudyNode* study);

    int FileCount(const TStudyInfo& study) const;
    QString StudyText(const TStudyInfo& study, int column) const;
    QString SeriesText(const TSeriesInfo& series, int column) const;
    QString ImageText(const TImageInfo& image, int column) const;
    QString HeadingText(Level level, int column) const;
    QString TextOf(const QModelIndex& index) const;
    QVariant StudyHint(const TStudyInfo& study, int column) const;

    Nodes m_shown, m_aside;
    QMultiHash<QString, StudyNode*> m_byUid;
    int m_arrivals = 0;
    QStringList m_texts, m_captions;
    QString m_loading;
    std::function<int(const QString&)> m_countFiles, m_countStates, m_expectFiles;
    std::function<void()> m_countAllFiles;
    StatusFilter m_statusFilter = StatusFilter::All;
    std::function<bool(const TStudyInfo&)> m_patientFilter;
    int m_sortColumn = -1;
    bool m_descending = false;
};
