#pragma once

#include <memory>

#include "database/StudyInfo.h"

/// A row of the study list that is copied by sharing it: an archive has hundreds of thousands, and the cache
/// of the database, searches and lists all hold the same ones. Who changes a row gets one of his own. UI
/// thread.
class SharedStudy {
public:
    SharedStudy(TStudyInfo study) : m_study(std::make_shared<TStudyInfo>(std::move(study))) {}

    const TStudyInfo& operator*() const { return *m_study; }
    const TStudyInfo* operator->() const { return m_study.get(); }
    operator const TStudyInfo&() const { return *m_study; }
    TStudyInfo& Own() {
        if (m_study.use_count() > 1) m_study = std::make_shared<TStudyInfo>(*m_study);
        return *m_study;
    }
    /// The same row, which nobody has changed; an equal one is another.
    bool IsSameAs(const SharedStudy& other) const { return m_study == other.m_study; }

private:
    std::shared_ptr<TStudyInfo> m_study;
};

using SharedStudies = QList<SharedStudy>;

/// Copies, for who changes them.
inline TArrStudyInfo OwnStudies(const SharedStudies& studies) {
    return {studies.begin(), studies.end()};
}
