#pragma once

#include <QHash>
#include <QString>
#include <QStringList>
#include <memory>
#include <vector>

#include "picture/states/PresentationState.h"

/// Presentation states, one for each series: the working ones, which the views write into and read on every
/// load, or what the files of a study say. It owns them: pointers stay valid until KeepChanged or Clear.
class TprivatePRContainer {
public:
    int ItemCount() const { return int(m_states.size()); }
    QString GetSerInstUIDofItem(int index) const;  ///< empty outside the range
    TdcmPRObj* GetPRObj(int index) const;          ///< null outside the range
    TdcmPRObj* GetPS(int index) const { return GetPRObj(index); }
    TdcmPRObj* GetPRObj(const QString& seriesUid) const;  ///< null when there is none

    /// The series' state, made when there is none yet. Never null.
    TdcmPRObj* AddPS(const QString& seriesUid);

    /// Records what a file says in the state of each series that it references. False, and scope -1, when the
    /// file is no state of this system.
    bool AddPSFromFile(const QString& file, int& scope);
    /// Records what several files say, in the order in which they were made: a full state replaces all that
    /// was recorded for its series, a reduced one its own group. `scope`: the scope that all files have, or
    /// -1 when they differ or none is a state of this system.
    void AddPSFromFiles(const QStringList& files, int& scope);

    /// Forgets all but what the reader has changed and no file has.
    void KeepChanged();
    void Clear();

    /// A copy of the series' state, for a worker. Never null.
    std::unique_ptr<TdcmPRObj> CopyOf(const QString& seriesUid) const;
    /// A copy of all states, for a worker that makes pictures while the user goes on.
    std::shared_ptr<const TprivatePRContainer> Copy() const;

private:
    struct Item {
        QString seriesUid;
        std::unique_ptr<TdcmPRObj> state;
    };
    std::vector<Item> m_states;
    QHash<QString, int> m_bySeries;
};
