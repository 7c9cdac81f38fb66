#pragma once

#include <QObject>
#include <QSet>
#include <memory>

#include "database/StudyInfo.h"
#include "viewer/ViewerParts.h"

class TPriorManager;
struct TPriorQueryParams;

/// Earlier studies of the patient on the screen: the window that lists them, the search by itself when a
/// study is opened, and their way into tabs. Pictures and tab in front of the reader stay as they are; a
/// study that arrives after he has gone on to other studies stays in the database.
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

    /// What the reader has chosen himself (`isByHand`) is reported when it cannot be fetched; one that he has
    /// chosen alone (`isAlone`) comes beside the main study.
    void Load(const TArrStudyInfo& priors, bool isByHand);
    void Fetch(const TStudyInfo& prior, bool isByHand, bool isAlone);
    void Show(const TStudyInfo& prior, bool isAlone);
    void ShowBeside();

    const ViewerParts m_parts;
    std::unique_ptr<TPriorManager> FPriorManager;
    QSet<QString> m_searched;     ///< patients of this opening whose priors were looked for
    QString m_searchedPatient;    ///< of the last search
    QStringList m_toStandBeside;  ///< studies on their way; the first of them will stand beside the main one
    int m_opening = 0;            ///< grows when other studies are opened
};
