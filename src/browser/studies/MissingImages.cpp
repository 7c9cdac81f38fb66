#include "browser/studies/MissingImages.h"

#include "database/Archive.h"
#include "database/PartialStudies.h"
#include "dicom/PersonNames.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

QStringList MissingImages::describe(const TArrStudyInfo& studies) {
    QStringList lines;
    for (const TStudyInfo& study : studies) {
        const std::optional<StudyPart> part = Archive::Instance().Parts()->Find(study.StudyInstanceUID);
        if (!part || !part->IsBroken()) continue;
        const QString here = QString::number(Archive::Instance().NumberOfFiles(study.StudyInstanceUID));
        const int all = part->ImagesExpected();
        const QString images =
            all > 0 ? FillPlaceholders(TNyLocalize::Localize("PartOf", "%d of %d images"),
                                       {here, QString::number(all)})
                    : FillPlaceholders(TNyLocalize::Localize("PartUnknown", "%d images"), {here});
        lines << ShownName(study.PatientName) + ": " + ShownText(study.StudyDescription) + ", " + images;
    }
    return lines;
}

bool MissingImages::mayGoOn(QWidget* window, const TArrStudyInfo& studies) {
    const QStringList lines = describe(studies);
    return lines.isEmpty() ||
           ShowMessage(window, {.text = TNyLocalize::Localize(
                                    "HandOnPart",
                                    "Images are missing. Do you want to go on with those that are here?"),
                                .details = lines.join('\n'),
                                .type = QMessageBox::Warning,
                                .buttons = QMessageBox::Yes | QMessageBox::No,
                                .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
}
