/*
 * Settles which of a patient's open studies is meant when the one in the frame may be an earlier
 * study. Ask opens the dialog if a later study is open and no answer holds for this patient, and
 * adds the chosen study to m_answers. StudyUid uses the same answers, but falls back on the dates
 * instead of asking. The model's Opened signal empties the answers, so the question can come up
 * again.
 */
#include "viewer/StudyBeingRead.h"

#include <QButtonGroup>
#include <QRadioButton>
#include <QVBoxLayout>
#include <algorithm>

#include "dicom/DicomDates.h"
#include "ui/DialogParts.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/StudyModel.h"

namespace {

QString dateAndDescription(const TStudyInfo& study) {
    const std::optional<QTime> time = study.StudyClock();
    QStringList parts{FormatDicomDate(study.StudyDate) + (time ? ' ' + time->toString("HH:mm") : QString()),
                      study.Modalities, study.StudyDescription};
    // An empty modality or description would otherwise leave a gap of two separators in the
    // caption.
    parts.removeAll(QString());
    return parts.join("   ");
}

}  // namespace

TReadStudyDialog::TReadStudyDialog(const TArrStudyInfo& studies, const QString& report, QWidget* AOwner)
    : TNyCustomForm(AOwner), m_choices(new QButtonGroup(this)) {
    setWindowTitle("Study being read");
    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    content->addWidget(MakeLabel("sentence", "Which study are you reading?", "lbQuestion"));
    const auto offer = [&](const QString& text) {
        auto* choice = new QRadioButton(AsCaption(text));
        // The ids count up from 0, so they equal the index in `studies`. With two studies these
        // are 0 and 1, and the report, added last, gets 2.
        m_choices->addButton(choice, int(m_choices->buttons().size()));
        content->addWidget(choice);
    };
    for (const TStudyInfo& study : studies) offer(dateAndDescription(study));
    if (!report.isEmpty()) offer(report);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("btnContinue", "Continue"), &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    m_choices->buttons().first()->setChecked(true);
    m_choices->buttons().first()->setFocus();
    UpdateLanguage();
}

int TReadStudyDialog::Choice() const {
    return m_choices->checkedId();
}

StudyBeingRead::StudyBeingRead(TNyForm& window, const StudyModel& studies)
    : m_window(window), m_studies(studies) {
    connect(&studies, &StudyModel::Opened, this, &StudyBeingRead::Forget);
}

// Answers for other patients stay in the list and are passed over here, so they hold again when
// their patient is back.
QString StudyBeingRead::answered() const {
    for (const QString& studyUid : m_answers)
        if (m_studies.IsOfMeantPatient(studyUid)) return studyUid;
    return {};
}

// The newest first.
TArrStudyInfo StudyBeingRead::ofPatient() const {
    TArrStudyInfo studies;
    for (int index = 0; index < m_studies.Count(); ++index)
        if (m_studies.IsOfMeantPatient(m_studies.StudyUid(index))) studies << m_studies.Study(index);
    TStudyInfoHelper::SortByDescendingDateTime(studies);
    return studies;
}

// Compares days, not times: of two studies from the same day, at 09:00 and 15:00, both count as
// latest, and no question is asked. A study without a date also counts as latest.
bool StudyBeingRead::isLatest(const TStudyInfo& study) const {
    const TArrStudyInfo all = ofPatient();
    const std::optional<QDate> day = study.StudyDay();
    return !day || std::none_of(all.cbegin(), all.cend(), [&](const TStudyInfo& other) {
        return other.StudyDay() && *other.StudyDay() > *day;
    });
}

QString StudyBeingRead::StudyUid() const {
    if (const QString studyUid = answered(); !studyUid.isEmpty()) return studyUid;
    const TStudyInfo framed = m_studies.Study(m_studies.ActiveIndex());
    // When isLatest is false, ofPatient holds at least that later study, so first() has an
    // element.
    return isLatest(framed) ? framed.StudyInstanceUID : ofPatient().first().StudyInstanceUID;
}

std::optional<StudyBeingRead::Answer> StudyBeingRead::Ask(bool framedReport) {
    const TStudyInfo framed = m_studies.Study(m_studies.ActiveIndex());
    // An earlier answer may name another study than the one now in the frame, so isFramed is
    // worked out anew.
    if (!answered().isEmpty() || isLatest(framed))
        return Answer{StudyUid(), StudyUid() == framed.StudyInstanceUID};
    const TArrStudyInfo studies = ofPatient();
    const QString report = TNyLocalize::Localize("StoredReportOf", "The stored report on the screen, of %s");
    TReadStudyDialog dialog(
        studies, framedReport ? QString(report).replace("%s", FormatDicomDate(framed.StudyDate)) : QString(),
        &m_window);
    if (dialog.ShowModal() != QDialog::Accepted) return {};
    // The id behind the last study exists only if the report was offered. The report belongs to
    // the framed study.
    const bool isReport = dialog.Choice() == studies.size();
    const QString studyUid = isReport ? framed.StudyInstanceUID : studies[dialog.Choice()].StudyInstanceUID;
    // `studies` was copied before the dialog opened, so the chosen study may have left the model
    // since. Then no answer is kept.
    if (m_studies.IndexOf(studyUid) < 0) return {};
    m_answers << studyUid;
    return Answer{studyUid, isReport};
}
