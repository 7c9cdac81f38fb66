#pragma once

#include <QHash>
#include <QStringList>
#include <mutex>
#include <optional>

#include "database/ImageBox.h"

/// What an archive still has of a study, as the last retrieve has left it.
struct StudyPart {
    bool allMissing = false;  ///< the whole study was asked for, and not all has come
    QStringList missing;      ///< else the series that were asked for and are not complete
    QString archive;          ///< its name in the settings

    /// A retrieve broke off. Otherwise only some series were wanted, and these are here.
    bool IsBroken() const { return allMissing || !missing.isEmpty(); }
    bool operator==(const StudyPart&) const = default;
};

/// Studies of the image box that are not there as a whole. A file in the study's own folder says so: written
/// before the first image comes, it outlives whatever ends the retrieve, and goes where the folder goes. Any
/// thread may call.
class PartialStudies {
public:
    explicit PartialStudies(const ImageBox& box) : m_box(box) {}

    /// Reads the marks of all studies; returns those that have one.
    QStringList Load();
    std::optional<StudyPart> Find(const QString& study) const;
    /// A retrieve begins: of these series, or without any of the whole study. A study that was complete stays
    /// so.
    void Begin(const QString& study, const QStringList& series, const QString& archive);
    /// All that the retrieve was to bring has come.
    void End(const QString& study, const QStringList& series);
    /// A retrieve has ended without all. Where it has brought nothing, nothing is left of it.
    void Settle(const QString& study);
    /// The study has been deleted.
    void Forget(const QString& study);

private:
    QString FileOf(const QString& study) const;
    void Store(const QString& study, const StudyPart& part);

    const ImageBox m_box;
    mutable std::mutex m_lock;
    QHash<QString, StudyPart> m_parts;
};
