/*
 * Saves images as picture files, opens the movie dialog and copies a view to the clipboard. The
 * menu handlers gather Picture entries, each with a list of frames, the index where it starts and
 * an addition to the file name; PicturesOf builds these for a series. Export then asks for a file
 * name, derives a distinct name for each entry and passes the files to a PictureRun. Movies go to
 * TAviWriterForm instead, and the clipboard gets one view rendered by a worker.
 */
#include "viewer/output/ImageExport.h"

#include <QApplication>
#include <QClipboard>
#include <QFileInfo>
#include <QSet>

#include "core/Background.h"
#include "core/Texts.h"
#include "database/Archive.h"
#include "dicom/SopClasses.h"
#include "imageview/View.h"
#include "picture/StudyCaption.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/dialogs/ExportDialog.h"
#include "ui/language/Language.h"
#include "viewer/ActiveView.h"
#include "viewer/ImageSelection.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyModel.h"
#include "viewer/output/AviWriterForm.h"

namespace {

// Counted in UTF-8, where a letter such as ü takes two bytes, so the number of characters can be
// lower.
constexpr int maxNameBytes = 255;

// Order and length are kept: PicturesOf uses the same index for the entries and their frames.
QList<FrameKey> framesOf(const QList<SeriesEntry>& entries) {
    QList<FrameKey> frames;
    for (const SeriesEntry& entry : entries) frames << FrameKey::parse(entry.key);
    return frames;
}

// False for structures, plans and records of a radiotherapy, registrations, raw data, reports and documents.
// An unknown class may have pictures.
bool holdsPictures(const SeriesEntry& entry) {
    static const QString storage = "1.2.840.10008.5.1.4.1.1.";
    static const QSet<QString> without{"481.3", "481.4", "481.5", "481.6", "481.7", "481.8",
                                       "481.9", "66",    "66.1",  "66.2",  "66.3",  "67"};
    // Classes outside this prefix count as having pictures. For the others the rest of the UID
    // decides: one that ends in "66.1" after the prefix is in the set and gives false.
    if (!entry.sopClassUid.startsWith(storage)) return true;
    const QString kind = entry.sopClassUid.mid(storage.size());
    return !without.contains(kind) && !kind.startsWith("104.") && !IsSRSOPClass(entry.sopClassUid);
}

// The image numbers that the texts in the pictures show, by SOP Instance UID.
QHash<QString, int> imageNumbers(const TStudyInfo& study, const QString& seriesUid) {
    // The archive is asked first; the images listed in the study itself serve when it returns
    // none.
    QList<TImageInfo> images = Archive::Instance().ImagesOf(study.StudyInstanceUID, seriesUid);
    for (const TSeriesInfo& series : study.Series)
        if (images.isEmpty() && series.SerInstUID == seriesUid) images = series.Images;
    QHash<QString, int> numbers;
    for (const TImageInfo& image : std::as_const(images))
        numbers.insert(image.SopInstUID, image.ImageNumber.toInt());
    return numbers;
}

// Shortens `start` until the name fits into the bytes that file systems allow.
QString shortened(QString start, const QString& rest) {
    while ((start + rest).toUtf8().size() > maxNameBytes && !start.isEmpty()) start.chop(1);
    // Only the start is cut, so that image number and file ending survive. With 240 plain letters
    // and a rest of 20 bytes, five letters are dropped.
    return start + rest;
}

}  // namespace

ImageExport::ImageExport(const ViewerParts& parts) : m_parts(parts) {
    parts.commands.AddMenu("Bilderexportieren1", "Export images", "Datei1");
    const auto hasImage = [this] { return m_parts.active.View()->HasImage(); };
    const auto hasStudy = [this] { return m_parts.studies.Count() > 0; };
    Add("aktuellesBild1", "Current image", &ImageExport::ExportCurrentImageClick, hasImage);
    Add("aktuelleSerie1", "Whole series", &ImageExport::ExportCurrentSeriesClick, hasImage);
    Add("ganzeStudie1", "Whole study", &ImageExport::ExportWholeStudyClick, hasImage);
    Add("allegeladenenStudien1", "All loaded studies", &ImageExport::ExportLoadedStudiesClick, hasStudy);
    Add("AktuelleAuswahl1", "Current selection", &ImageExport::ExportCurrentSelectionClick,
        [this] { return HasMarkedImages(m_parts); });
    Add("ExportasAVI1", "Export as AVI", &ImageExport::ExportasAVI1Click, hasImage);
    // Where no movie can be written the command still exists, but does not appear.
    parts.commands.Find("ExportasAVI1")->setVisible(AviWriter::CanWrite());
    parts.commands.Add({.names = {"miCopyImageToClipboard"},
                        .caption = "Copy image to clipboard",
                        .icon = "copy",
                        .key = QKeySequence("Ctrl+C"),
                        .run = [this] { CopyImageToClipboard(); },
                        .enabled = hasImage});
}

void ImageExport::Add(const char* name, const char* caption, void (ImageExport::*run)(),
                      std::function<bool()> enabled) {
    m_parts.commands.Add({.names = {name},
                          .caption = caption,
                          .menu = "Bilderexportieren1",
                          .run = [this, run] { (this->*run)(); },
                          .enabled = std::move(enabled)});
}

// The caption goes into file names, hence the replacement of characters that these cannot contain.
QString ImageExport::Caption(int study) const {
    return ReplaceInvalidFileNameChars(GetStudyTabCaption(m_parts.studies.Study(study)));
}

// Exports the pictures that were chosen before the dialog opens, even when the screen shows others by then.
void ImageExport::Export(const QString& proposed, const QList<Picture>& pictures) {
    if (pictures.isEmpty()) {
        ShowMessage(&m_parts.window,
                    {.text = TNyLocalize::Localize("ExportNothing", "There are no pictures to be saved."),
                     .type = QMessageBox::Information});
        return;
    }
    // The order counts: the view is captured before the dialog opens, while TakeChoice follows the
    // accepted dialog and precedes the question for ShowTexts.
    OutputPictures output(*m_parts.active.View());
    const QString study = m_parts.studies.ActiveStudyUid();
    TExportDialog& dialog = TExportDialog::GetInstance();
    // The study can be closed while the dialog is open; its index is then negative and nothing is
    // exported.
    if (!dialog.Execute(&m_parts.window, proposed) || m_parts.studies.IndexOf(study) < 0) return;
    output.TakeChoice();
    // Only the last dot separates the ending: "Study.CT.jpg" gives "Study.CT" and "jpg".
    const QFileInfo chosen(dialog.FileName());
    const QString ending = '.' + chosen.suffix();
    // Who types a name and leaves the texts out may give the pictures away without the patients' names.
    const bool isNameless = !output.ShowTexts() && chosen.completeBaseName() != proposed;
    // Kept in lower case, since some file systems treat "A.png" and "a.png" as one file. It knows
    // the names of this export only.
    QSet<QString> names;
    QList<PictureFile> files;
    for (const Picture& picture : pictures) {
        // With an owner the addition reads like " Caption S2 I5". In a nameless export the study's
        // position, counted from 1, replaces the caption: " 1 S2 I5".
        QString addition = picture.name;
        if (!picture.owner.isEmpty())
            addition.prepend(' ' + (isNameless ? QString::number(picture.study + 1) : picture.owner));
        // A single picture gets exactly the name that the user chose.
        if (pictures.size() == 1) addition.clear();
        const auto name = [&](const QString& number) {
            return chosen.path() + '/' + shortened(chosen.completeBaseName(), addition + number + ending);
        };
        // The first try carries no number; a second picture of the same name gets " (2)", the next
        // " (3)". The name is shortened anew each time, so the number is never cut off.
        QString free = name({});
        for (int number = 2; names.contains(free.toLower()); ++number)
            free = name(QString(" (%1)").arg(number));
        names << free.toLower();
        files << PictureFile{picture.images, picture.first, picture.isPage, free};
    }
    if (!files.isEmpty()) new PictureRun(output, files, &m_parts.window);
}

QList<ImageExport::Picture> ImageExport::PicturesOf(const SeriesPlace& place, int step, bool arePages) const {
    QList<SeriesEntry> entries = m_parts.studies.Files(place)->entries;
    // Filtered before the frames are made, so that both lists keep matching indexes.
    entries.removeIf([](const SeriesEntry& entry) { return !holdsPictures(entry); });
    const QList<FrameKey> frames = framesOf(entries);
    const QHash<QString, int> numbers =
        imageNumbers(m_parts.studies.Study(m_parts.studies.IndexOf(place.studyUid)), place.seriesUid);
    const QString series = m_parts.studies.Description(place).number;
    QList<Picture> pictures;
    // Every Picture holds the whole list of frames and its own start. QList shares its data
    // between copies, so this stays cheap for long series.
    for (int image = 0; image < frames.size(); image += step) {
        const SeriesEntry& entry = entries[image];
        // Frames of one file count on from its image number: number 7, frame 3 gives 7 + 3 - 1 =
        // 9. That can equal the number of another image; Export then tells the files apart. An
        // image without an entry in the table uses its position, counted from 1.
        const int number = numbers.value(entry.sopInstanceUid, image + 1) + entry.frame - 1;
        pictures << Picture{frames, image, arePages, QStringLiteral(" S%1 I%2").arg(series).arg(number)};
    }
    return pictures;
}

QList<ImageExport::Picture> ImageExport::PicturesOf(const QList<SeriesPlace>& places) const {
    QList<Picture> pictures;
    // Step 1 without pages: each image becomes a file of its own, whatever the layout of the view.
    for (const SeriesPlace& place : places) pictures += PicturesOf(place, 1, false);
    return pictures;
}

void ImageExport::ExportCurrentImageClick() {
    const TdView* view = m_parts.active.View();
    const SeriesPlace series = m_parts.placement.PlaceOf(view);
    // The list is not filtered here, because the view's image number is used as an index into all
    // entries of the series.
    Export(Caption(m_parts.studies.IndexOf(series.studyUid)),
           {{framesOf(m_parts.studies.Files(series)->entries), view->LoadedImageNumber(), true, {}}});
}

void ImageExport::ExportCurrentSeriesClick() {
    const TdView* view = m_parts.active.View();
    const SeriesPlace series = m_parts.placement.PlaceOf(view);
    // The step is the number of images on a page, so no image is exported twice: with 4 per page
    // the files start at images 0, 4 and 8.
    Export(Caption(m_parts.studies.IndexOf(series.studyUid)),
           PicturesOf(series, OutputPictures(*view).ImagesOnPage(), true));
}

void ImageExport::ExportWholeStudyClick() {
    const int study = m_parts.studies.IndexOf(m_parts.placement.PlaceOf(m_parts.active.View()).studyUid);
    Export(Caption(study), PicturesOf(m_parts.studies.PlacesToLayOut(study)));
}

void ImageExport::ExportLoadedStudiesClick() {
    QList<Picture> pictures;
    for (int study = 0; study < m_parts.studies.Count(); ++study)
        for (Picture picture : PicturesOf(m_parts.studies.PlacesToLayOut(study))) {
            // Series and image numbers can recur in different studies, so the owner goes into each
            // file name. The index serves as its substitute in a nameless export.
            picture.owner = Caption(study);
            picture.study = study;
            pictures << picture;
        }
    Export(TNyLocalize::Localize("ExportStudies", "AllStudies"), pictures);
}

void ImageExport::ExportCurrentSelectionClick() {
    QList<FrameKey> selected = MarkedImages(m_parts);
    QHash<QString, QString> names;
    QHash<QString, int> owners;
    for (int study = 0; study < m_parts.studies.Count(); ++study)
        for (const Picture& picture : PicturesOf(m_parts.studies.Places(study))) {
            // This part of the key identifies an image in both lists; the marks are matched to
            // names and studies through it.
            const QString image = picture.images[picture.first].text(2);
            names.insert(image, picture.name);
            owners.insert(image, study);
        }
    // Drops marked images for which PicturesOf made no entry. The lookups of name and study below
    // therefore find a value for each one left.
    selected.removeIf([&](const FrameKey& image) { return !names.contains(image.text(2)); });
    // When there are several studies, each file name says whose picture it is.
    QSet<int> studies;
    for (const FrameKey& image : std::as_const(selected)) studies << owners.value(image.text(2));
    const bool areSeveral = studies.size() > 1;
    QList<Picture> pictures;
    for (int image = 0; image < selected.size(); ++image) {
        const QString key = selected[image].text(2);
        const int study = owners.value(key);
        pictures << Picture{selected, image, false, names.value(key), areSeveral ? Caption(study) : QString(),
                            study};
    }
    // With nothing left the set is empty, so the general name is used and Export only shows its
    // message.
    Export(studies.size() == 1 ? Caption(*studies.cbegin())
                               : TNyLocalize::Localize("ExportSelection", "Selection"),
           pictures);
}

void ImageExport::ExportasAVI1Click() {
    const TdView* view = m_parts.active.View();
    // The selection may be empty, in which case the form disables that choice. A frame time of 0
    // makes it start with the player's default interval.
    TAviWriterForm form({.output = OutputPictures(*view),
                         .series = framesOf(m_parts.studies.Files(m_parts.placement.PlaceOf(view))->entries),
                         .selection = MarkedImages(m_parts),
                         .frameTimeMs = view->DicomData().FrameRate},
                        &m_parts.window);
    form.CenterOnMonitorFromMousePosition();
    form.ShowModal();
}

// A worker makes the picture. Until it is ready the clipboard is empty, so that it does not offer another
// patient's picture.
void ImageExport::CopyImageToClipboard() {
    QApplication::clipboard()->clear();
    const TdView* view = m_parts.active.View();
    // Layout and state are copied here, so the worker does not need the view, which may show
    // something else by then.
    const OutputPictures output(*view);
    const ViewState state = StateOf(*view);
    RunInBackground(
        this, [output, state] { return RenderView(state, output.size, output.layers); },
        [](const auto& picture) {
            // The clipboard belongs to the GUI thread, so the worker just returns the image. After
            // a failure or a null picture the clipboard stays empty.
            if (picture && !picture->isNull()) QApplication::clipboard()->setImage(*picture);
        });
}
