#pragma once

#include <QObject>
#include <QStringList>
#include <optional>

#include "database/StudyInfo.h"
#include "ui/NyForm.h"

class QButtonGroup;
class StudyModel;

/// Asks which of a patient's studies is being read.
class TReadStudyDialog : public TNyCustomForm {
    Q_OBJECT
public:
    /// The first study is chosen. `report`: offered as one more choice behind them; empty: none.
    TReadStudyDialog(const TArrStudyInfo& studies, const QString& report, QWidget* AOwner = nullptr);
    int Choice() const;  ///< the place in the list; behind its end the report

private:
    QButtonGroup* m_choices;
};

/// Which of a patient's open studies the physician reads while earlier ones stand beside it: report,
/// dictation and the read mark mean that one, wherever the frame is. The answer to the one question holds
/// until studies are opened or a tab is clicked.
class StudyBeingRead : public QObject {
    Q_OBJECT
public:
    StudyBeingRead(TNyForm& window, const StudyModel& studies);

    struct Answer {
        QString studyUid;
        bool isFramed = true;  ///< what the frame shows is meant, also when that is a stored report
    };
    /// Asks when a later study than the one in the frame is open. Nothing when the physician has cancelled,
    /// or when the study has gone meanwhile. `framedReport`: the frame shows a stored report.
    std::optional<Answer> Ask(bool framedReport = false);
    /// The same without a question: until there is an answer, the newest one.
    QString StudyUid() const;
    void Forget() { m_answers.clear(); }

private:
    QString answered() const;
    TArrStudyInfo ofPatient() const;
    bool isLatest(const TStudyInfo& study) const;

    TNyForm& m_window;
    const StudyModel& m_studies;
    QStringList m_answers;  ///< a study of each patient
};
