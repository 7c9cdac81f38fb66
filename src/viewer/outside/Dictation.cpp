/*
 * Offers the command that opens a dictation for a study and reports what goes wrong with it.
 * Dictate() asks which study is meant, takes the patient and study data from the header of one of
 * its images and passes them to the DictationLink. The link answers through signals, which end in
 * a message to the reader. Without an installed dictation program the command exists but stays
 * disabled, and the link is not started.
 */
#include "viewer/outside/Dictation.h"

#include "dicom/DcmHdrObj.h"
#include "imageview/View.h"
#include "picture/StudyCaption.h"
#include "platform/Folders.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"
#include "viewer/ActiveView.h"
#include "viewer/MeantStudy.h"
#include "viewer/StudyModel.h"
#include "viewer/ViewPool.h"

namespace {

constexpr TTagArray studyUid{0x0020, 0x000D};

}  // namespace

Dictation::Dictation(const ViewerParts& parts) : m_parts(parts) {
    if (Folders::isDiscEdition()) return;
    // Determined once and copied into the enabled test below, so a program that is installed later
    // is noticed only when this object is created again.
    const bool isInstalled = TDictationModule::IsVoiceInstalled();
    parts.commands.Add({.names = {"DictateBtn"},
                        .caption = "Dictate",
                        .hint = "Opens a dictation for this study. Needs a dictation program.",
                        .icon = "dictate",
                        .run = [this] { Dictate(); },
                        .enabled = [=, this] { return isInstalled && m_parts.active.View()->HasImage(); }});
    if (!isInstalled) {
        // Marks the command, so other code can tell a missing program from a view without an
        // image; both disable it.
        parts.commands.Find("DictateBtn")->setProperty("notInstalled", true);
        return;
    }
    connect(&m_link, &DictationLink::Failed, this, [this](const QString& name) {
        ShowMessage(&m_parts.window,
                    {.text = TNyLocalize::Localize("DictationFailed", "The dictation could not be started."),
                     .details = name,
                     .type = QMessageBox::Warning});
    });
    connect(&m_link, &DictationLink::Refused, this, &Dictation::TellProblem);
    // Comes after both connections, so a failure reported while starting is not missed.
    m_link.StartMurmel();
}

// Reports a problem. Also names the dictation that is still open, since the reader's words are recorded
// there.
void Dictation::TellProblem(const TDictateAnswer& answer) {
    // Text stays empty unless a case sets it, and then becomes "could not be started" below. The
    // reason starts with the detail of the answer, which remains for problems without a wording of
    // their own.
    QString text, reason = answer.detail;
    switch (answer.problem) {
        case TDictateAnswer::NotRunning:
            reason = TNyLocalize::Localize("DictationNotRunning", "The dictation program does not run.");
            break;
        case TDictateAnswer::Refused:
            reason =
                TNyLocalize::Localize("DictationRefused", "The dictation program opens no new dictation.");
            break;
        case TDictateAnswer::Incomplete:
            // Sets the text and not the reason: the dictation was opened, so the general sentence
            // would be wrong, and the detail of the answer is still shown.
            text = TNyLocalize::Localize("DictationIncomplete",
                                         "The dictation program did not take all data of the study.");
            break;
        default:
            break;
    }
    const QString open = answer.open.isEmpty() ? QString()
                                               : TNyLocalize::Localize("DictationStillOpen",
                                                                       "What is spoken now belongs to: %s")
                                                     .replace("%s", answer.open);
    if (text.isEmpty())
        text = TNyLocalize::Localize("DictationFailed", "The dictation could not be started.");
    // Trimming removes the line break that remains when the reason or the open dictation is
    // missing.
    ShowMessage(&m_parts.window,
                {.text = text, .details = (reason + '\n' + open).trimmed(), .type = QMessageBox::Warning});
}

// Returns the header of an image on the screen if possible, since it is in memory.
std::shared_ptr<const TdcmHdrObj> Dictation::HeaderOf(const QString& study) const {
    // The active view is asked first and may come up again among the visible ones, which does no
    // harm.
    for (TdView* view : QList{m_parts.active.View()} + m_parts.views.VisibleViews()) {
        const std::shared_ptr<const TdcmHdrObj> header = view->GetActiveHdrObj();
        // Views can show other studies or have no header, so the study UID is compared; a wrong
        // header would put another patient's data into the dictation.
        if (header && header->ReadTagValue(studyUid) == study) return header;
    }
    // Otherwise reads the first file of the first series that has any. Series whose images have
    // not arrived yet are passed over.
    for (const SeriesPlace& place : m_parts.studies.PlacesToLayOut(m_parts.studies.IndexOf(study)))
        if (const auto files = m_parts.studies.Files(place); !files->entries.isEmpty())
            return std::make_shared<const TdcmHdrObj>(FrameKey::parse(files->entries.first().key).file);
    return nullptr;
}

void Dictation::Dictate() {
    const QString study = AskForMeantStudy(m_parts);
    const std::shared_ptr<const TdcmHdrObj> header = study.isEmpty() ? nullptr : HeaderOf(study);
    // Ends quietly when no study was chosen or none of its images is there yet.
    if (!header) return;
    // The name and UID come from the chosen study, the other values from the header. Since these
    // belong to the study or patient, or in the case of the modality to the series, any image of
    // the study can supply them.
    m_link.Dictate(
        {.DictationName = GetStudyTabCaption(m_parts.studies.Study(m_parts.studies.IndexOf(study))),
         .InstitutionName = header->ReadTagValue(0x0008, 0x0080),
         .ReferringPhysician = header->ReadTagValue(0x0008, 0x0090),
         .Modality = header->ReadTagValue(0x0008, 0x0060),
         .StudyDescription = header->ReadTagValue(0x0008, 0x1030),
         .StudyDate = header->ReadTagValue(0x0008, 0x0020),
         .StudyUID = study,
         .AccessionNumber = header->ReadTagValue(0x0008, 0x0050),
         .PatientSex = header->ReadTagValue(0x0010, 0x0040),
         .PatientBirthdate = header->ReadTagValue(0x0010, 0x0030),
         .PatientName = header->ReadTagValue(0x0010, 0x0010),
         .PatientID = header->ReadTagValue(0x0010, 0x0020)});
}
