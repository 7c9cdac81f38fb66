#pragma once

#include <QHash>
#include <QObject>
#include <QSet>
#include <memory>
#include <optional>
#include <vector>

#include "database/SeriesSource.h"

/// A series of an open study, or one of its sub-sequences. UIDs name it, since positions change when series
/// arrive.
struct SeriesPlace {
    QString studyUid{}, seriesUid{};
    int sequence = 0;  ///< number of the sub-sequence, from 0; 0 for a series that is not split

    bool IsEmpty() const { return seriesUid.isEmpty(); }
    bool operator==(const SeriesPlace&) const = default;
};

/// An image of an open study: its series, and its number there from 0.
struct ImagePlace {
    SeriesPlace series;
    int image = 0;
};

/// The open studies in the order of their tabs, and which of them is the active one. Tab, study index and
/// place in this list are one number.
///
/// Everything that is asked about a study's series comes from its SeriesSource; the answers are kept until
/// the study changes, so asking at every image step costs nothing. No file is read here.
class StudyModel : public QObject {
    Q_OBJECT
public:
    explicit StudyModel(QObject* parent = nullptr);
    ~StudyModel() override;

    int Count() const { return int(m_studies.size()); }
    /// Replaces the open studies; the first one becomes active. A study given twice opens once.
    void Open(const TArrStudyInfo& records);
    /// Appends studies that are not open yet. Returns the index of the last study given; -1 for an empty
    /// list.
    int Add(const TArrStudyInfo& records);
    void Clear() { Open({}); }

    int IndexOf(const QString& studyUid) const;  ///< -1 when the study is not open
    /// A copy of the study's record; an empty one for an index without study.
    TStudyInfo Study(int index) const;
    QString StudyUid(int index) const;
    /// The study's `caption`, with its time when another study of the patient's same day is open, and with
    /// the patient's ID when another open study still has the same caption.
    QString Distinct(int index, QString (*caption)(const TStudyInfo& study, bool withTime)) const;
    SeriesSource* Source(int index) const;  ///< null for an index without study
    SeriesSource* Source(const QString& studyUid) const { return Source(IndexOf(studyUid)); }

    /// The study that commands act on: the one in the active view or, while that view is empty, the one that
    /// was active before. -1 without studies.
    int ActiveIndex() const { return m_active; }
    QString ActiveStudyUid() const { return StudyUid(m_active); }
    /// Makes a study active. SeriesPlacement calls this when the active view shows another study,
    /// StudyDisplay when the reader opens another tab.
    void SetActiveIndex(int index);

    /// @name Series
    /// @{
    const QList<SeriesDescription>& Series(int index) const;
    /// All that can be shown of a study, sub-sequences one by one, in display order. Stepping from series to
    /// series follows this list.
    QList<SeriesPlace> Places(int index) const;
    /// The places that are opened automatically: all but structures, plans and registrations, unless the
    /// study has nothing else.
    QList<SeriesPlace> PlacesToLayOut(int index) const;
    /// The description of the series of a place; an empty one when the study has no such series.
    SeriesDescription Description(const SeriesPlace& place) const;
    /// The images in the order chosen for the series. Never null.
    std::shared_ptr<const SeriesFiles> Files(const SeriesPlace& place) const;
    /// The plane of each image, in the order of Files. Never null.
    std::shared_ptr<const std::vector<FramePlane>> Planes(const SeriesPlace& place) const;
    /// The sub-sequence of this series with the picture; `place` itself when there is none. Images that
    /// arrive can divide a series in another way, so that its sub-sequences get other numbers.
    SeriesPlace PlaceWith(const SeriesPlace& place, const FrameKey& picture) const;
    /// Finds an image in the open studies; with frame 0 the first of its frames. Looks through all images, so
    /// do not call it at every step.
    std::optional<ImagePlace> Find(const QString& sopInstanceUid, int frame) const;
    /// The study and the series of an image, which is named by its SOP Instance UID or by its file; empty
    /// when it is not open.
    QString StudyOf(const QString& image) const;
    QString SeriesOf(const QString& image) const;
    /// Whether the study belongs to the patient of the active study.
    bool IsOfMeantPatient(const QString& studyUid) const;
    /// The newest other study of the study's patient; empty when there is none.
    QString OtherStudyOfPatient(const QString& studyUid) const;
    /// The image order of a series: the one chosen for it, else the setting ImageSortOrder as it was when the
    /// study opened.
    TSortDCMImage SortType(const SeriesPlace& place) const;
    void SetSortType(const SeriesPlace& place, TSortDCMImage type);
    /// @}

    /// "3/0": the third series, its first sub-sequence. Thumbnails and menus name series so; empty for a
    /// place that is not open.
    QString ThumbId(const SeriesPlace& place) const;
    SeriesPlace PlaceOf(int index, const QString& thumbId) const;

    /// Looks whether the study's images have changed, and sends StudyChanged if so. Cheap when they have not.
    void Refresh(int index);
    /// Call when a network study has arrived in the local database.
    void MarkStudyLocal(const QString& studyUid);

signals:
    void Opened();               ///< other studies were opened
    void StudyAdded(int index);  ///< the study was appended
    void ActiveStudyChanged(int index);
    void StudyChanged(int index);  ///< images or series have come, gone or changed
    void SortTypeChanged(const SeriesPlace& place);

private:
    struct OpenStudy {
        TStudyInfo record;
        std::shared_ptr<void> use;  ///< protects the study from being deleted while it is open
        std::unique_ptr<SeriesSource> source;
        TSortDCMImage order;  ///< for series without an order of their own
        quint64 revision = 0;
        QList<SeriesDescription> series;
        /// The series of each image, by UID and by file; filled at the first question.
        QHash<QString, QString> images;
        void Read();
    };
    void append(const TStudyInfo& record);
    const OpenStudy* at(int index) const;
    const OpenStudy* with(const QString& image) const;

    std::vector<std::unique_ptr<OpenStudy>> m_studies;
    QHash<QString, TSortDCMImage> m_sortTypes;  ///< by series, also in studies that were closed
    int m_active = -1;
};
