/*
 * Builds a row of caption and value pairs under a patient line and fills it from a prior
 * configuration. The constructor creates one pair of labels for each entry of the Value enum,
 * which also serves as the index into the fields. Show then passes each value through SetValue,
 * which decides whether the pair is visible; captions come separately through SetCaption.
 */
#include "network/forms/PriorReferencePanel.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QPainter>

#include "dicom/PersonNames.h"
#include "network/forms/PriorReferenceInfo.h"
#include "ui/DialogParts.h"
#include "ui/language/Texts.h"

namespace {

// A label that may become narrower than its text, which then ends in dots.
class ShortenedLabel : public QLabel {
public:
    explicit ShortenedLabel(const char* kind) {
        // The text is drawn as it stands by paintEvent, so the size hints must not treat it as
        // rich text either.
        setTextFormat(Qt::PlainText);
        setProperty("kind", kind);
    }
    // elidedText needs a little more room than the label asks for.
    QSize sizeHint() const override { return QLabel::sizeHint() + QSize(2, 0); }
    QSize minimumSizeHint() const override { return {40, QLabel::minimumSizeHint().height()}; }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setPen(palette().color(QPalette::WindowText));
        painter.drawText(rect(), Qt::AlignLeft | Qt::AlignVCenter,
                         fontMetrics().elidedText(text(), Qt::ElideRight, width()));
    }
};

}  // namespace

PriorReferencePanel::PriorReferencePanel(QWidget* parent) : QWidget(parent), m_patient(MakeLabel("heading")) {
    auto* values = new QHBoxLayout;
    values->setSpacing(24);
    for (int value = 0; value < Count; ++value) {
        Field& field = m_fields[value];
        // Only the matching expression may shrink; the other labels keep the room that their text
        // needs.
        field.caption = value == MatchingTag ? new ShortenedLabel("field") : MakeLabel("field");
        field.value = value == MatchingTag ? new ShortenedLabel("value") : MakeLabel("value");
        auto* both = new QVBoxLayout;
        both->setSpacing(2);
        both->addWidget(field.caption);
        both->addWidget(field.value);
        // The stretch takes up the spare width, which pushes the configuration to the right edge.
        if (value == Configuration) values->addStretch(1);
        values->addLayout(both);
    }
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->setSpacing(8);
    whole->addWidget(m_patient);
    whole->addLayout(values);
}

void PriorReferencePanel::SetCaption(Value value, const QString& caption) {
    m_fields[value].caption->setText(caption);
}

// Caption and value are shown or hidden together, so no caption stands without its value. The
// tooltip holds the whole text, also when the label shortens it.
void PriorReferencePanel::SetValue(Value value, const QString& text, bool isWanted) {
    const Field& field = m_fields[value];
    field.value->setText(text);
    field.value->setToolTip(ToolTipText(text));
    field.caption->setVisible(isWanted);
    field.value->setVisible(isWanted);
}

void PriorReferencePanel::Show(const TPriorConfig& config, const QString& configurationName) {
    const TPriorQueryParams& params = config.QueryParams();
    const TPriorReferenceInfoFormatter info(config);
    m_patient->setText(ShownName(params.PatientName) + " (" + info.PatientAge() + ")");
    SetValue(PatientID, params.PatientID);
    SetValue(Modality, info.ModalityCaption());
    // When the body part is itself the matching tag, the MatchingTag field stands for it and this
    // one is hidden.
    SetValue(BodyPart, params.BodyPart, !params.BodyPart.isEmpty() && config.MatchingTag() != mtBodyPart);
    SetValue(StudyDate, info.StudyDateCaption(), info.HasStudyDate());
    SetValue(MatchingTag, info.MatchExpression(), config.MatchingTag() != mtNone);
    SetValue(AccessionNumber, params.AccessionNumber, config.SameAccessionNumber);
    SetValue(Configuration, configurationName);
}
