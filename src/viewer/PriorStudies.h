#pragma once

#include <QObject>
#include <QSet>
#include <memory>

#include "database/StudyInfo.h"
#include "viewer/ViewerParts.h"

class TPriorManager;
struct TPriorQueryParams;

/// Earlier studies of the patient on the screen: lists them, looks for them when a study is opened, and opens
/// them in tabs. The pictures and the tab in front of the reader stay as they are. A study that arrives after
/// he has opened other studies only goes into the database.
class PriorStudies : public QObject {
    Q_OBJECT
public:
    explicit PriorStudies(const ViewerParts& parts);
    ~PriorStudies() override;

private:
    TPriorManager& Manager();  ///< made at the first use
    TPriorQueryParams QueryPriorStudiesOfActiveImage() const;
    QString ActivePatient() const;
    bool CanSearch() const;
    void ShowQueryForm();
    void SearchPriorsOfActiveImage();
    void ApplyPriorActionIfSet();
    void UpdatePriorStudyButtons(bool Found, const QString& failure);
    void CloseQueryForm();
    void StudiesChanged();
    void PatientChanged();

    /// Opens the studies and fetches missing ones. `isByHand`: the reader has chosen them, and is told when
    /// one cannot be fetched. `besideStudy`: the main study when the reader has chosen this one alone to
    /// compare them; else empty.
    void Load(const TArrStudyInfo& priors, bool isByHand);
    void Fetch(const TStudyInfo& prior, bool isByHand, const QString& besideStudy);
    void CountFetches(int change);
    void Show(const TStudyInfo& prior, const QString& besideStudy);
    void ShowBeside();
    bool IsOfMainPatient(const TStudyInfo& prior) const;

    const ViewerParts m_parts;
    std::unique_ptr<TPriorManager> FPriorManager;
    QSet<QString> m_searched;   ///< patients that need no search until other studies are opened
    QString m_searchedPatient;  ///< the patient of the last search
    /// The prior studies that were opened last and are surely the patient's. The first one is shown beside
    /// the main study when it has arrived; then the list is emptied.
    QStringList m_toStandBeside;
    int m_opening = 0;  ///< grows when other studies are opened
    int m_fetches = 0;  ///< studies that are being fetched for those that are open
};
