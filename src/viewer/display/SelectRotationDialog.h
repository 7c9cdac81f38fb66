#pragma once

#include "ui/NyForm.h"

class QSpinBox;

/// Asks by how many degrees the picture is to turn.
class TSelectRotationDialog : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TSelectRotationDialog(QWidget* AOwner = nullptr);

    /// Clockwise, 0 to 360: a turn to the left comes as the turn to the right that ends at the same place.
    int Degrees() const;

private:
    QSpinBox* m_angle;
};
