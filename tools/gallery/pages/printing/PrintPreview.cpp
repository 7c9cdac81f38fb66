// The print preview with the studies of GALLERY_FOLDER, two of whose series are selected.
#include <QDirIterator>
#include <QRadioButton>

#include "Gallery.h"
#include "core/Config.h"
#include "database/ReadStudies.h"
#include "database/SeriesSource.h"
#include "printing/PrintPreviewForm.h"

namespace {

// Reads the folder into studies, series and frames for the preview, and picks the image that is
// shown and those that are selected on the way.
PrintMaterial material() {
    PrintMaterial material;
    QStringList files;
    const QString folder = qEnvironmentVariable("GALLERY_FOLDER");
    // Without a folder the list of files stays empty.
    if (!folder.isEmpty())
        for (QDirIterator found(folder, QDir::Files, QDirIterator::Subdirectories); found.hasNext();)
            files << found.next();
    for (const TStudyInfo& info : ReadStudies(files, true)) {
        const auto source = FromRecord(info);
        PrintMaterial::Study study{info, {}};
        for (const SeriesDescription& series : source->Series()) {
            PrintMaterial::Series images{series.uid, {}, series.report || series.pdf};
            // One file can add several frames, so the sizes below count frames and not files.
            for (const SeriesEntry& entry : source->Files(series.uid, -1, stInstanceNo)->entries)
                images.images += FrameKey::parse(entry.key);
            // Skipped before anything is chosen from it, since a series without frames has no
            // middle image to show.
            if (images.images.isEmpty()) continue;
            // Overwritten in each round, so the last series with frames is the one shown at the
            // end.
            material.shownStudy = info.StudyInstanceUID;
            material.shownSeries = series.uid;
            material.shownImage = images.images[images.images.size() / 2];
            // Adds up to three frames from the middle on: of 10 those with index 5, 6 and 7, of a
            // single one just that. Reports and PDF documents are not selected.
            if (!images.isDocument) material.selection << images.images.mid(images.images.size() / 2, 3);
            study.series += images;
        }
        material.studies += study;
    }
    return material;
}

QWidget* makePreview(bool isReport) {
    // A reference to the shared settings, not a copy: the title and layout have to be in place
    // before the form is made.
    TPrintSettings& print = *TConfig::GetInstance()->GetInfo()->GetPrintSettings();
    print.PageTitle = "Northgate Hospital, Department of Radiology";
    print.PrintLayoutIndex = 4;
    auto* form = new TPrintPreviewForm;
    PrintMaterial given = material();
    if (isReport) {
        given.report = "<h2>Report</h2>";
        // 89 paragraphs, to give the report a good length.
        for (int line = 1; line < 90; ++line)
            given.report += QString("<p>Observation %1: normal.</p>").arg(line);
    }
    form->SetMaterial(given);
    // The layout button is clicked after the material has been set, and for pictures only.
    if (!isReport) form->findChild<QAbstractButton*>("ImSelect4")->click();
    return form;
}

}  // namespace

static const GalleryPage preview("print-preview", [] { return makePreview(false); });
static const GalleryPage report("print-report", [] { return makePreview(true); });
