#pragma once

#include "ui/NyForm.h"

class QSpinBox;

/// Asks by how many degrees the picture is to turn.
class TSelectRotationDialog : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TSelectRotationDialog(QWidget* AOwner = nullptr);

    /// The angle, clockwise from 0 to 360. A turn to the left is given as the equal turn to the right.
    int Degrees() const;

private:
    QSpinBox* m_angle;
};
