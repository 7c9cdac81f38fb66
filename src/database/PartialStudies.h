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

/// What is missing of a study, as the last retrieve or import has left it.
struct StudyPart {
    bool allMissing = false;      ///< the whole study was to come, and not all has
    QStringList missing;          ///< else the series that were to come and are not complete
    QString archive;              ///< that has the rest: its name in the settings; empty for files and discs
    QMap<QString, int> expected;  ///< images of the series that were to come, where their number is known
    /// The archive's studies of those series that have come from another one, by a correction made here. A
    /// study that is its own origin: all of it.
    QMap<QString, QString> origins;
    /// Files of the image box that are not here, or in part only. Others are images of which nothing is known
    /// but where they were.
    QStringList cutOff;
    /// Series that a correction took to another study. Deleted there, they do not come back unasked.
    QStringList elsewhere;
    bool wasWhole = false;  ///< all of it has been here once
    /// The archive has sent what it gives, and counts more. Until it counts otherwise, asking again is no
    /// use.
    bool isAllGiven = false;

    /// Something broke off. Otherwise only some series were wanted, and these are here.
    bool IsBroken() const { return allMissing || !missing.isEmpty() || !cutOff.isEmpty(); }
    /// Nothing is missing: the mark only says what went elsewhere.
    bool IsWhole() const { return wasWhole && !IsBroken(); }
    /// Whether nothing is missing once all that was to come is here: not when only some series were wanted.
    bool IsWholeWithThese() const { return allMissing || wasWhole; }
    /// 0: not known.
    int ImagesExpected() const { return std::accumulate(expected.begin(), expected.end(), 0); }
    bool operator==(const StudyPart&) const = default;
};

/// Studies of the image box that are not there as a whole. A file in the study's own folder says so: written
/// before the first image comes, it outlives whatever ends the retrieve or import, and goes where the folder
/// goes. Any thread may call.
class PartialStudies {
public:
    explicit PartialStudies(const ImageBox& box) : m_box(box) {}

    /// Reads the marks of all studies; returns those that have one.
    QStringList Load();
    std::optional<StudyPart> Find(const QString& study) const;
    /// Also when only some series were wanted.
    bool LacksImages(const QString& study) const;
    /// A retrieve or import begins: of these series, or without any of the whole study. An import, which has
    /// no archive, leaves the mark of a retrieve as it is: here and in End.
    void Begin(const QString& study, const QStringList& series, const QString& archive,
               const QMap<QString, int>& expected = {});
    /// All that it was to bring has come.
    void End(const QString& study, const QStringList& series, const QString& archive);
    /// It has ended without all. Where it has brought nothing, nothing is left of it. `isAllGiven`: see
    /// StudyPart.
    void Settle(const QString& study, bool isAllGiven = false);
    /// A part of the study was deleted here: it is not asked for without the user.
    void KeepAsItIs(const QString& study, const QString& archive);
    /// SOP instance UIDs of the images that are here, by series: of these, in whichever study they are now,
    /// or without any of all that the study has.
    using Images = QHash<QString, QSet<QString>>;
    Images ImagesHere(const QString& study, const QStringList& series = {}) const;
    /// The studies in which these series are now, as the database's file says; those that are not here are
    /// left out.
    static QHash<QString, QString> StudiesOf(const QStringList& series);
    /// False: nobody can tell what is here.
    bool HasImageBox() const { return !m_box.folder().isEmpty(); }
    /// This file of the study is here in part only, or not at all.
    void AddCutOff(const QString& study, const QString& file);
    /// Images have come by another way, from the device perhaps: looks whether all are there now, and whole.
    /// True when the mark has changed.
    bool LookAgain(const QString& study);
    /// The marks after a correction that these objects are part of: they go where the images go. Written into
    /// `folder`. ReadAgain must follow.
    QList<Correction::Object> After(const ModificationOrder& order, const QString& folder) const;
    void ReadAgain(const QStringList& studies);
    /// The study has been deleted.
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
