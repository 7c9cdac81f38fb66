#pragma once

#include <QHash>
#include <QList>
#include <QString>
#include <functional>
#include <memory>
#include <vector>

#include "database/StudyInfo.h"
#include "dicom/Frames.h"
#include "dicom/Vec3.h"

/// One thing that a view can show.
struct SeriesEntry {
    QString key;  ///< names a frame (FrameKey::text)
    QString sopInstanceUid, sopClassUid;
    int frame = 1;
};

/// Where a frame lies in the patient. Valid with six orientation and three position values.
struct FramePlane {
    bool valid = false;
    Vec3 row, column, position;
    QString orientation, positionText;  ///< the values as the file has them
};

/// The entries of one series or sub-sequence in display order. Read only, shared between views.
class SeriesFiles {
public:
    explicit SeriesFiles(QList<SeriesEntry> list = {});

    const QList<SeriesEntry> entries;
    /// Position of the picture, -1 when it is not in the list. "a.dcm" and "a.dcm#FRM1" are the same picture.
    int indexOf(const FrameKey& picture) const;

private:
    QHash<QString, int> m_positions;  ///< by file and frame
};

struct SeriesDescription {
    QString uid, number, description, modality, bodyPart, frameOfReferenceUid;
    int sequences = 1;  ///< the number of sub-sequences
    int images = 0;     ///< the number of pictures; each frame is one
    bool multiFrame = false, pdf = false, report = false;
};

/// Answers what a viewer asks of an open study, whether it is in the study database or in files anywhere. No
/// question changes a current study, series or image. Answers are kept until Revision changes, so asking
/// again costs nothing. An object belongs to the thread that made it.
///
/// No answer opens a file. Workers read the facts that only files have: where files of several frames are
/// divided, and the planes of their frames. Until then such a file counts as one sequence without planes.
/// Revision grows when a file has been read.
class SeriesSource {
public:
    virtual ~SeriesSource() = default;

    /// The study's row, with names and dates as people read them. Ticks and origin are those of the row that
    /// the source was made with.
    virtual TStudyInfo Study() const = 0;
    /// Calls `then` when workers have read all facts that only the files have: at once, or from the event
    /// loop. Never after the source was destroyed.
    virtual void Prepare(std::function<void()> then) = 0;
    /// Grows when one of the functions below may answer differently.
    virtual quint64 Revision() const = 0;
    /// The series in display order, without presentation states and audio. When only some series are ticked,
    /// just these.
    virtual QList<SeriesDescription> Series() const = 0;
    /// The entries of a sub-sequence, counted from 0; -1: all images, not split. Never null; an unknown
    /// series gives an empty list.
    virtual std::shared_ptr<const SeriesFiles> Files(const QString& seriesUid, int sequence,
                                                     TSortDCMImage order) = 0;
    /// One plane for each entry of Files. Never null.
    virtual std::shared_ptr<const std::vector<FramePlane>> Planes(const QString& seriesUid, int sequence,
                                                                  TSortDCMImage order) = 0;
    /// Returns a function that finds the files with presentation states. Call it in a worker, as it may read
    /// a folder.
    virtual std::function<QStringList()> PresentationStates() const = 0;
    /// The presentation states that lie among the images, also those of other makers.
    virtual QStringList StateObjects() const = 0;
    /// The first image file, empty when there is none.
    virtual QString ReferenceFile() const = 0;
    /// -1 when the study has no series.
    virtual int HighestSeriesNumber() const = 0;
    /// Whether new objects of this study can be stored.
    virtual bool CanStore() const = 0;
};

/// A study of the local database, named by its StudyInstanceUID.
std::unique_ptr<SeriesSource> FromDatabase(const TStudyInfo& study);
/// A study record with its files: a folder, a disc.
std::unique_ptr<SeriesSource> FromRecord(const TStudyInfo& study);
