#pragma once

#include <QStringList>

#include "ui/NyForm.h"

class QLabel;
class QLineEdit;
class QPushButton;

/// Asks for the true length of a line in millimetres.
class TCalibrationQueryForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TCalibrationQueryForm(QWidget* owner = nullptr);

    bool FAllowCalibration = true;  ///< false: the dialog only says why calibration is impossible

    /// Says whether the image has regions with spacings of their own.
    void SetUltrasoundRegions(bool present);
    void SetValue(double millimetres);
    double Value() const;  ///< 0 for a text that is no number

    int ShowModal() override;
    void UpdateLanguage() override;

private:
    void Prepare();

    QLabel* lbUSRegionWarning;
    QLineEdit* edValue;
    QPushButton *btnOK, *btnCancel;
    QStringList Localize;  ///< texts in this order: Cancel, Close, warning, refusal
    bool m_regions = false;
};
