/*
 * Runs the dialog for a calibration value in millimetres. FAllowCalibration and FModifiedCalib
 * have to be set before ShowModal: the first decides through Prepare which texts are shown and
 * whether a value can be entered, the second whether the field keeps its earlier value and how
 * done reports the result.
 */
#include "imageview/CalibrationQuery.h"

#include "ui/Language.h"
#include "ui_CalibrationQuery.h"

#include <QPalette>

TCalibrationQueryForm::TCalibrationQueryForm(QWidget* owner)
    : TNyCustomForm(owner), ui(std::make_unique<Ui::CalibrationQueryForm>()) {
    ui->setupUi(this);
    QPalette warning = ui->lbUSRegionWarning->palette();
    warning.setColor(QPalette::WindowText, QColor(0xF0, 0x70, 0x68));
    ui->lbUSRegionWarning->setPalette(warning);
    connect(ui->btnOK, &QPushButton::clicked, this, &QDialog::accept);
    connect(ui->btnCancel, &QPushButton::clicked, this, &QDialog::reject);
    UpdateLanguage();
}

TCalibrationQueryForm::~TCalibrationQueryForm() = default;

void TCalibrationQueryForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    Localize = LocalizeLines(
        QStringLiteral("CalibrationQueryForm"), QStringLiteral("Localize"),
        {QStringLiteral("Cancel"), QStringLiteral("Close"),
         QStringLiteral(
             "ATTENTION: This image contains ultrasound region calibration with one or more defined regions. "
             "A calibration made in one region may not produce correct measurements in a different region. "
             "Only use measurements in the region in which the calibration was made."),
         QStringLiteral("This image cannot be calibrated.")});
    Prepare();
}

void TCalibrationQueryForm::SetUltrasoundRegions(bool present) {
    regions = present;
    Prepare();
}

void TCalibrationQueryForm::SetValue(double millimetres) {
    ui->edValue->setText(QString::number(millimetres, 'g', 10));
}

double TCalibrationQueryForm::Value() const {
    // A decimal comma counts as a point, so "12,5" gives 12.5. Text that is no number gives 0.
    return ui->edValue->text().trimmed().replace(',', '.').toDouble();
}

void TCalibrationQueryForm::Prepare() {
    ui->lbUSRegionWarning->setText(Localize.value(FAllowCalibration ? 2 : 3));
    // The label serves two messages: the region warning, and the notice that calibration is not
    // possible, which shows even without regions.
    ui->lbUSRegionWarning->setVisible(regions || !FAllowCalibration);
    ui->btnCancel->setText(Localize.value(FAllowCalibration ? 0 : 1));
    for (QWidget* widget : {static_cast<QWidget*>(ui->lbPrompt), static_cast<QWidget*>(ui->edValue),
                            static_cast<QWidget*>(ui->btnOK)})
        widget->setEnabled(FAllowCalibration);
    adjustSize();
}

int TCalibrationQueryForm::ShowModal() {
    // A value from SetValue survives only with FModifiedCalib set; otherwise the field starts
    // empty.
    if (FModifiedCalib)
        FOldCalibValue = ui->edValue->text();
    else
        ui->edValue->clear();
    Prepare();
    ui->edValue->setFocus();
    ui->edValue->selectAll();
    return TNyCustomForm::ShowModal();
}

void TCalibrationQueryForm::done(int result) {
    // With FModifiedCalib set, cancelling puts back the text from the opening and still reports
    // Accepted, so Value then gives the old value. The flag is cleared below and must be set again
    // for the next such use.
    if (FModifiedCalib && FAllowCalibration) {
        if (result != QDialog::Accepted) ui->edValue->setText(FOldCalibValue);
        result = QDialog::Accepted;
    }
    FModifiedCalib = false;
    TNyCustomForm::done(result);
}
