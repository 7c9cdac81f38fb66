/*
 * Lays out the input fields for one picture and moves their contents to and from an ImageValues.
 * The constructor builds seven fields in a fixed order, and Arrange places them in a grid, on one
 * line or, when the widget is narrow, on two; resizeEvent calls it when the width crosses the
 * limit. Show and TakeInto are counterparts: numbers are written and read in the C locale,
 * whatever the locale of the user.
 */
#include "import/ImageFields.h"

#include <QComboBox>
#include <QGridLayout>
#include <QLineEdit>
#include <QRegularExpressionValidator>
#include <QResizeEvent>

#include "ui/DialogParts.h"
#include "ui/InputFilters.h"

namespace {

constexpr int narrow = 880;
constexpr int longestDescription = 10240;
// Index of the description in m_fields. It depends on the order of the add calls in the
// constructor, and while all fields share one line it is the column number as well.
constexpr int description = 3;

QLineEdit* makeNumber(const char* name, const char* pattern) {
    auto* edit = new QLineEdit("0");
    edit->setObjectName(name);
    // The patterns also match an empty field, which TakeInto reads as 0.
    edit->setValidator(new QRegularExpressionValidator(QRegularExpression(pattern), edit));
    edit->setContextMenuPolicy(Qt::NoContextMenu);
    edit->setFixedWidth(58);
    PasteWhatFits(edit);
    return edit;
}

QComboBox* makeList(const char* name) {
    auto* list = new QComboBox;
    list->setObjectName(name);
    // TakeInto stores the text of the list as it stands, so a translated entry would end up in the
    // values.
    list->setProperty("translated", false);
    list->setMinimumWidth(64);
    return list;
}

// DICOM numbers have a point in every locale.
QString textOf(double number) {
    return QString::number(number, 'g', 10);
}

}  // namespace

ImageFields::ImageFields(QWidget* parent) : QWidget(parent), m_heading(MakeLabel("heading")) {
    cbBodyPart = makeList("cbBodyPart");
    cbBodyPart->setEditable(true);
    cbBodyPart->setInsertPolicy(QComboBox::NoInsert);
    cbBodyPart->setMaxVisibleItems(21);
    FilterInput(cbBodyPart, TInputKind::AETitle);
    cbLaterality = makeList("cbLaterality");
    cbViewPosition = makeList("cbViewPosition");
    edImageDescription = new QLineEdit;
    edImageDescription->setObjectName("edImageDescription");
    edImageDescription->setMaxLength(longestDescription);
    FilterInput(edImageDescription, TInputKind::Text);
    seKVP = makeNumber("seKVP", "[+-]?(\\d+\\.?\\d*)?");
    seMA = makeNumber("seMA", "(\\d+\\.?\\d*)?");
    seDose = makeNumber("seDose", "(\\d+\\.?\\d*)?");
    cbDoseEntity = makeList("cbDoseEntity");
    cbDoseEntity->addItems({"dGy", "mGy", "Sv", "rad", "rem"});
    cbDoseEntity->setAccessibleName("Dose");

    const auto add = [this](QLayout* layout) {
        auto* field = new QWidget;
        layout->setContentsMargins(0, 0, 0, 0);
        field->setLayout(layout);
        m_fields << field;
    };
    add(MakeField("lbBodyPart", "Body Part examined", cbBodyPart));
    add(MakeField("lbLaterality", "Laterality", cbLaterality));
    add(MakeField("lbViewPosition", "Path of Rays", cbViewPosition));
    add(MakeField("lbImageDescription", "Image Description", edImageDescription));
    add(MakeField("lbKVP", "kVP", seKVP));
    add(MakeField("lbMA", "mA", seMA));
    auto* dose = new QHBoxLayout;
    dose->setSpacing(4);
    dose->addLayout(MakeField("lbDose", "Dose", seDose));
    dose->addWidget(cbDoseEntity, 0, Qt::AlignBottom);
    add(dose);

    m_grid = new QGridLayout;
    m_grid->setHorizontalSpacing(10);
    m_grid->setVerticalSpacing(8);
    auto* all = new QVBoxLayout(this);
    all->setContentsMargins(16, 12, 16, 16);
    all->setSpacing(8);
    all->addWidget(m_heading);
    all->addLayout(m_grid);
    Arrange(false);
}

void ImageFields::Arrange(bool isNarrow) {
    m_isNarrow = isNarrow;
    int column = 0;
    for (int i = 0; i < m_fields.size(); ++i) {
        const bool hasOwnLine = isNarrow && i == description;
        // hasOwnLine serves as the row number, 0 or 1, and a column span of -1 reaches to the
        // right edge. When narrow, fields 0 to 2 take columns 0 to 2, the description takes row 1
        // and kVP moves up to column 3. A widget that is already in the grid is moved by
        // addWidget.
        m_grid->addWidget(m_fields[i], hasOwnLine, hasOwnLine ? 0 : column, 1, hasOwnLine ? -1 : 1);
        if (!hasOwnLine) ++column;
    }
    // Column 3 holds the wide description in one arrangement and kVP in the other, so the old
    // stretch must go first.
    for (int i = 0; i < m_fields.size(); ++i) m_grid->setColumnStretch(i, 0);
    m_grid->setColumnStretch(0, 2);
    if (!isNarrow) m_grid->setColumnStretch(description, 5);
}

void ImageFields::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    // Rearranges when the limit is crossed, not at every step of a resize. A width of exactly 880
    // counts as wide.
    if ((event->size().width() < narrow) != m_isNarrow) Arrange(!m_isNarrow);
}

void ImageFields::SetHeading(const QString& text) {
    m_heading->setText(text);
}

void ImageFields::TakeInto(ImageValues& values) const {
    values.kvp = seKVP->text().toDouble();
    values.mAS = seMA->text().toDouble();
    values.Dose = seDose->text().toDouble();
    values.DoseEntity = cbDoseEntity->currentText();
    values.Description = edImageDescription->text();
    values.BodyPart = cbBodyPart->currentText().trimmed();
    values.Laterality = cbLaterality->currentText();
    values.ViewPosition = cbViewPosition->currentText();
}

void ImageFields::Show(const ImageValues& values) {
    seKVP->setText(textOf(values.kvp));
    seMA->setText(textOf(values.mAS));
    seDose->setText(textOf(values.Dose));
    cbDoseEntity->setCurrentText(values.DoseEntity);
    edImageDescription->setText(values.Description);
    // A body part outside the list gives index -1, which empties the edit line, so its text has to
    // be set afterwards.
    cbBodyPart->setCurrentIndex(cbBodyPart->findText(values.BodyPart));
    cbBodyPart->setEditText(values.BodyPart);
    cbLaterality->setCurrentIndex(cbLaterality->findText(values.Laterality));
    cbViewPosition->setCurrentIndex(cbViewPosition->findText(values.ViewPosition));
}
