#pragma once

#include <QWidget>

#include "network/priors/PriorConfig.h"

class QLabel;

/// The study whose earlier ones are listed, one value beside the other with its caption above. What the
/// configuration does not ask for takes no room.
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
