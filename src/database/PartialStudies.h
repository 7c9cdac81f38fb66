#pragma once

#include <QHash>
#include <QMap>
#include <QSet>
#include <QStringList>
#include <mutex>
#include <numeric>
#include <optional>

#include "database/Correction.h"
#include "database/ImageBox.h"

struct ModificationOrder;

/// What is missing of a study after the last retrieve or import.
struct StudyPart {
    bool wholeStudyPending = false;  ///< the whole study was to come and is not complete
    QStringList missing;             ///< single series that were to come and are not complete
    QString archive;                 ///< name of the archive that has the rest; empty for files and discs
    QMap<QString, int> expected;     ///< images of the series that were to come, where their number is known
    /// For series that a correction has moved here from another study: the study in which the archive has
    /// them. A study that is mapped to itself stands for all its series.
    QMap<QString, QString> origins;
    /// Files of the image box that are missing or cut off. A path outside the image box is that of a damaged
    /// image on a disc or in a folder, whose UIDs are not known.
    QStringList cutOff;
    /// Series that a correction has moved to another study. When they are deleted there, nobody fetches them
    /// unasked.
    QStringList elsewhere;
    bool wasWhole = false;  ///< the study was complete here once
    /// The archive has sent all that it gives, but counts more. It is asked again when its count changes.
    bool isAllGiven = false;

    /// Whether images are missing that were to come. Series that nobody wanted do not count.
    bool IsBroken() const { return wholeStudyPending || !missing.isEmpty() || !cutOff.isEmpty(); }
    /// Whether nothing is missing. The mark then only names the series that are elsewhere.
    bool IsWhole() const { return wasWhole && !IsBroken(); }
    /// Whether the whole study will be complete when all that was to come is here. False when only some of
    /// its series are wanted.
    bool IsWholeWithThese() const { return wholeStudyPending || wasWhole; }
    /// 0 when the number is not known.
    int ImagesExpected() const { return std::accumulate(expected.begin(), expected.end(), 0); }
    bool operator==(const StudyPart&) const = default;
};

/// Knows which studies of the image box are incomplete. A mark in the study's folder, the file ".partial",
/// says what is missing. It is written before the first image comes, so it outlives a killed retrieve or
/// import, and it is deleted with the folder. Any thread may call.
class PartialStudies {
public:
    explicit PartialStudies(const ImageBox& box) : m_box(box) {}

    /// Reads the marks of all studies; returns those that have one.
    QStringList Load();
    std::optional<StudyPart> Find(const QString& study) const;
    /// Whether the study is incomplete, also when only some series were wanted.
    bool LacksImages(const QString& study) const;
    /// Call when a retrieve or import begins. An empty `series` means the whole study. An import has no
    /// archive, and neither here nor in End does it change the mark of a retrieve.
    void Begin(const QString& study, const QStringList& series, const QString& archive,
               const QMap<QString, int>& expected = {});
    /// Call when the retrieve or import has brought all that was to come.
    void End(const QString& study, const QStringList& series, const QString& archive);
    /// Call last when a retrieve has ended, and when an import has ended without all images. Removes the mark
    /// when no image has come, or when all expected ones are here after all. `isAllGiven`: see StudyPart.
    void UpdateMark(const QString& study, bool isAllGiven = false);
    /// Call after a part of the study was deleted here. It comes again only when somebody asks for it.
    void DoNotFetchAgain(const QString& study, const QString& archive);
    /// SOP instance UIDs of the images that are here, by series. `series` are looked for in whichever study
    /// they are now; without any the whole study counts.
    using Images = QHash<QString, QSet<QString>>;
    Images ImagesHere(const QString& study, const QStringList& series = {}) const;
    /// The studies in which these series are now, as the database's file says; those that are not here are
    /// left out.
    static QHash<QString, QString> StudiesOf(const QStringList& series);
    /// Without an image box nobody can tell which images are here.
    bool HasImageBox() const { return !m_box.folder().isEmpty(); }
    /// Notes that this file of the study is cut off or missing.
    void AddCutOff(const QString& study, const QString& file);
    /// Call after images have come by another way, perhaps from the device. Checks whether all images are
    /// here now, and none is cut off. True when the mark has changed.
    bool LookAgain(const QString& study);
    /// Writes the marks of both studies, as they are after a correction that moves images, into `folder`.
    /// Returns them as objects of this correction. Call ReadAgain when they are in their places.
    QList<Correction::Object> After(const ModificationOrder& order, const QString& folder) const;
    void ReadAgain(const QStringList& studies);
    /// Call after the study was deleted.
    void Forget(const QString& study);

private:
    QString FileOf(const QString& study) const;
    void Store(const QString& study, const StudyPart& part);
    void Remove(const QString& study);
    bool HasAllExpected(const QString& study, const StudyPart& part) const;

    const ImageBox m_box;
    mutable std::mutex m_lock;
    QHash<QString, StudyPart> m_parts;
};
