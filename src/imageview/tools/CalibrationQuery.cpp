/*
 * Asks for a length and returns it in millimetres, or only explains why the image cannot be
 * calibrated. The constructor builds the widgets before UpdateLanguage, since that ends in
 * Prepare, which writes to the label and both buttons. Prepare brings texts, visibility and
 * enabled states in line with m_regions and FAllowCalibration, and runs again whenever the
 * language or the regions are set and before the dialog is shown.
 */
#include "imageview/tools/CalibrationQuery.h"

#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRegularExpressionValidator>
#include <QVBoxLayout>

#include "core/Texts.h"
#include "ui/DialogParts.h"
#include "ui/InputFilters.h"
#include "ui/language/Language.h"

constexpr int warningWidth = 400;

TCalibrationQueryForm::TCalibrationQueryForm(QWidget* owner)
    : TNyCustomForm(owner), lbUSRegionWarning(MakeLabel("danger")), edValue(new QLineEdit) {
    setWindowTitle(QStringLiteral("Calibration"));
    lbUSRegionWarning->setWordWrap(true);
    edValue->setMaximumWidth(160);
    // Allows digits with one point or comma, then an optional blank and unit, such as "12,5 cm" or
    // "125mm". Each part is optional, so an empty field passes too.
    edValue->setValidator(
        new QRegularExpressionValidator(QRegularExpression("[0-9]*[.,]?[0-9]* ?[CMcm]?[Mm]?"), edValue));
    PasteWhatFits(edValue);
    auto* content = new QVBoxLayout;
    content->setSpacing(10);
    content->addWidget(lbUSRegionWarning);
    content->addLayout(MakeField(QStringLiteral("lbPrompt"), QStringLiteral("Enter value in mm:"), edValue));
    auto* buttons = new TButtonRow;
    btnCancel = buttons->AddButton(QStringLiteral("btnCancel"), QStringLiteral("Cancel"));
    btnOK = buttons->AddMainButton(QStringLiteral("btnOK"), QStringLiteral("Accept"));
    connect(btnCancel, &QPushButton::clicked, this, &QDialog::reject);
    connect(btnOK, &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    UpdateLanguage();
}

void TCalibrationQueryForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    // Prepare picks from this list by index, so the order of the texts must stay as it is.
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
    m_regions = present;
    Prepare();
}

void TCalibrationQueryForm::SetValue(double millimetres) {
    edValue->setText(QString::number(millimetres, 'g', 10));
}

double TCalibrationQueryForm::Value() const {
    QString length = edValue->text().toLower();
    // The unit is read before its letters are removed: "2.5 cm" contains a c, so 2.5 becomes 25.
    // Without a c the number counts as millimetres.
    const int unit = length.contains('c') ? 10 : 1;
    return ReadNumber(length.remove(QRegularExpression("[ cm]"))).value_or(0) * unit;
}

void TCalibrationQueryForm::Prepare() {
    lbUSRegionWarning->setText(Localize.value(FAllowCalibration ? 2 : 3));
    // The height of wrapped text depends on its width, so it is worked out for the fixed width,
    // before adjustSize fits the dialog around it.
    lbUSRegionWarning->setFixedSize(warningWidth, lbUSRegionWarning->heightForWidth(warningWidth));
    lbUSRegionWarning->setVisible(m_regions || !FAllowCalibration);
    btnCancel->setText(Localize.value(FAllowCalibration ? 0 : 1));
    edValue->setEnabled(FAllowCalibration);
    btnOK->setEnabled(FAllowCalibration);
    adjustSize();
}

int TCalibrationQueryForm::ShowModal() {
    // Polishing applies the style first, as its font decides the height of the warning. Prepare is
    // repeated because FAllowCalibration is a plain field, and setting it updates nothing by
    // itself.
    ensurePolished();
    Prepare();
    edValue->setFocus();
    edValue->selectAll();
    return TNyCustomForm::ShowModal();
}
