/*
 * Tells the user which studies are incomplete and asks whether to go on with them. A study counts
 * as incomplete when the archive keeps a part for it that is broken; others are passed over.
 * mayGoOn builds its question from the lines of describe, which takes the full number from
 * expected.
 */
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
        // Zero means that the full number is unknown, and the line then names only the images that
        // are here.
        const int all = expected(study.StudyInstanceUID);
        const QString images =
            all > 0 ? FillPlaceholders(TNyLocalize::Localize("PartOf", "%d of %d images"),
                                       {here, QString::number(all)})
                    : FillPlaceholders(TNyLocalize::Localize("PartUnknown", "%d images"), {here});
        lines << ShownName(study.PatientName) + ": " + ShownText(study.StudyDescription) + ", " + images;
    }
    return lines;
}

// Series without an expected number count with the images that are here.
int MissingImages::expected(const QString& studyUid) {
    const Archive& archive = Archive::Instance();
    const std::optional<StudyPart> part = archive.Parts()->Find(studyUid);
    if (!part || !part->IsBroken() || part->expected.isEmpty()) return 0;
    QMap<QString, int> images = part->expected;
    // The larger number wins, and a series missing from the map starts at 0. With 100 expected for
    // each of A and B, and 39 images of A and 5 of C here, the sum is 100 + 100 + 5 = 205.
    for (const TSeriesInfo& series : archive.SeriesOf(studyUid))
        images[series.SerInstUID] = std::max(images[series.SerInstUID], series.NumberOfFiles.toInt());
    return std::accumulate(images.begin(), images.end(), 0);
}

// Asks nothing when no study is incomplete and no problem is given. Only the answer Yes lets the
// caller go on, and No is the default button.
bool MissingImages::mayGoOn(QWidget* window, const TArrStudyInfo& studies, const QStringList& problems) {
    const QStringList lines = describe(studies);
    if (lines.isEmpty() && problems.isEmpty()) return true;
    return ShowMessage(window, {.text = TNyLocalize::Localize("HandOnPart",
                                                              "Images are missing. Do you want to go on with "
                                                              "those that are here?"),
                                .details = (lines + problems).join('\n'),
                                .type = QMessageBox::Warning,
                                .buttons = QMessageBox::Yes | QMessageBox::No,
                                .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
}
