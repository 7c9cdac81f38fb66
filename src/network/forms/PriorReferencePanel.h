#pragma once

#include <QWidget>

#include "network/priors/PriorConfig.h"

class QLabel;

/// Shows the study whose earlier ones are listed: its values side by side, each below its caption. Values
/// that the configuration does not use are hidden.
class PriorReferencePanel : public QWidget {
    Q_OBJECT
public:
    enum Value {
        PatientID,
        Modality,
        BodyPart,
        StudyDate,
        MatchingTag,
        AccessionNumber,
        Configuration,
        Count
    };

    explicit PriorReferencePanel(QWidget* parent = nullptr);

    void SetCaption(Value value, const QString& caption);
    void Show(const TPriorConfig& config, const QString& configurationName);

private:
    void SetValue(Value value, const QString& text, bool isWanted = true);

    struct Field {
        QLabel *caption, *value;
    };
    QLabel* m_patient;
    Field m_fields[Count];
};
