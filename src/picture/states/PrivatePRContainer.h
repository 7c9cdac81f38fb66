#pragma once

#include <QDateTime>
#include <QHash>
#include <QSet>
#include <QString>
#include <QStringList>
#include <memory>
#include <vector>

#include "picture/states/PresentationState.h"

/// The working presentation states of the open studies, one for each series. The views write into them what
/// the user does and read it on every load; files feed them when a study opens. One container serves the
/// viewer's whole life. It owns the states: pointers stay valid until Clear.
class TprivatePRContainer {
public:
    int ItemCount() const { return int(m_states.size()); }
    QString GetSerInstUIDofItem(int index) const;  ///< empty outside the range
    TdcmPRObj* GetPRObj(int index) const;          ///< null outside the range
    TdcmPRObj* GetPS(int index) const { return GetPRObj(index); }
    TdcmPRObj* GetPRObj(const QString& seriesUid) const;  ///< null when there is none
    TdcmPRObj* GetPRObj(const TdcmHdrObj& image) const;   ///< by its Series Instance UID

    /// The series' state, made when there is none yet. Never null.
    TdcmPRObj* AddPS(const QString& seriesUid, const QString& studyUid = {});
    /// Also takes patient and study elements from the image when the state has none.
    TdcmPRObj* AddPS(const TdcmHdrObj& image);

    /// Records what a file says in the state of each series that it references. False, and scope -1, when the
    /// file is no state of this system.
    bool AddPSFromFile(const QString& file, int& scope);
    /// The same with several files, in the order in which they were made: a full state replaces all that was
    /// recorded for its series, a reduced one its own group. scope: that of the files, -1 when they differ.
    void AddPSFromFiles(const QStringList& files, int& scope);
    /// The same in two steps, for files that a worker reads. Any thread. With a valid time only files that
    /// have come or changed since.
    static std::vector<std::unique_ptr<TdcmPRObj>> ReadStates(const QStringList& files,
                                                              const QDateTime& since = {});
    void AddStates(const std::vector<std::unique_ptr<TdcmPRObj>>& loaded, int& scope);

    /// The states of these studies take over the store's measurements of their images.
    void TakeMeasurements(const MeasurementStore& store, const QSet<QString>& studyUids);
    /// Adds the measurements that a study's states hold now and the store lacks. After all files are read:
    /// what a later file no longer has was deleted.
    void AddMeasurementsTo(MeasurementStore& store, const QString& studyUid) const;

    /// The state that references an image, and the reference. Null when none does.
    TdcmPRObj* GetRefPRObj(const QString& sopUid, PRImage& image) const;

    bool StudyAlreadyLoaded(const QString& studyUid) const { return m_loadedStudies.contains(studyUid); }
    void SetStudyLoaded(const QString& studyUid) { m_loadedStudies.insert(studyUid); }
    /// Forgets what the states of a study record, but for the filters.
    void ResetStudy(const QString& studyUid);
    /// Studies of which a state holds changes that no file has yet.
    QSet<QString> ChangedStudies() const;
    /// Those among them that have other measurements, texts or shutters than their files.
    QStringList StudiesWithNewFindings() const;
    /// Forgets the states of all other studies; and which states have been loaded, of all.
    void Keep(const QSet<QString>& studyUids);
    void Clear() { Keep({}); }

    /// The same states once more, for a worker that makes pictures while the user goes on.
    std::shared_ptr<const TprivatePRContainer> Copy() const;

private:
    struct Item {
        QString seriesUid, studyUid;
        std::unique_ptr<TdcmPRObj> state;
    };
    std::vector<Item> m_states;
    QHash<QString, int> m_bySeries;
    QSet<QString> m_loadedStudies;
};
