#pragma once

#include <QObject>
#include <QStringList>
#include <deque>
#include <functional>

#include "database/StudyInfo.h"

class ProgressPanel;
class StudyTable;
class StudyTableModel;
class TNyCustomForm;

/// Deletes what is ticked, or the focused image, from the local database: one question, then one study after
/// the other while the window can be used. Studies in use are left out, also those whose use begins while the
/// question is open or others are deleted. So are studies that have got more images since the question.
class StudyDeletion : public QObject {
    Q_OBJECT
public:
    StudyDeletion(StudyTable* table, StudyTableModel* list, ProgressPanel* progress,
                  QObject* parent = nullptr);

    /// Returns the studies with findings that are not stored yet; may be null.
    std::function<QStringList()> StudiesWithNewFindings;
    std::function<void(const QStringList& seriesUids)> DiscardFindings;

    bool IsPossible() const;
    /// `form` is the owner of the messages.
    void DeleteSelection(TNyCustomForm* form);

private:
    struct Step {
        QString name;  ///< for people: the patient, and what is deleted
        QString study;
        bool isWhole = false;  ///< the whole study is deleted; else `series`, or only `image`
        QStringList series = {};
        QString image = {};
        int files = 0;  ///< the number of the study's files when the question was asked
    };
    QList<Step> Selected() const;
    /// Whether the step's study may be deleted. One that is in use or has changed is noted for NameUsed.
    bool IsFree(const Step& step);
    void NameUsed(TNyCustomForm* form);
    bool Confirm(TNyCustomForm* form, const QList<Step>& steps) const;
    void DeleteNext();
    bool Delete(const Step& step);

    StudyTable* m_table;
    StudyTableModel* m_list;
    ProgressPanel* m_progress;
    TNyCustomForm* m_form = nullptr;
    std::deque<Step> m_steps;
    int m_count = 0;
    QStringList m_inUse, m_failed;
};
