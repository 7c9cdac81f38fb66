#pragma once

#include <memory>

#include "database/StudyInfo.h"

/// A row of the study list that is copied by sharing it: an archive has hundreds of thousands, and the cache
/// of the database, searches and lists all hold the same ones. A row that is to be changed is copied first.
/// UI thread.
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
    /// Whether both share one row. An equal copy does not count.
    bool IsSameAs(const SharedStudy& other) const { return m_study == other.m_study; }

private:
    std::shared_ptr<TStudyInfo> m_study;
};

using SharedStudies = QList<SharedStudy>;

/// Copies that the caller may change.
inline TArrStudyInfo OwnStudies(const SharedStudies& studies) {
    return {studies.begin(), studies.end()};
}
