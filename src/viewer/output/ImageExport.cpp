#include "viewer/output/ImageExport.h"

#include <QApplication>
#include <QClipboard>
#include <QFileInfo>
#include <QPointer>

#include "core/Background.h"
#include "core/Texts.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "picture/PictureFile.h"
#include "picture/StudyCaption.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/dialogs/ExportDialog.h"
#include "ui/language/Language.h"
#include "viewer/ActiveView.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyModel.h"
#include "viewer/output/AviWriterForm.h"

namespace {

constexpr int maxNameBytes = 255;

QList<FrameKey> framesOf(const SeriesFiles& files) {
    QList<FrameKey> frames;
    for (const auto& entry : files.entries) frames << FrameKey::parse(entry.key);
    return frames;
}

QString place(int series, int image) {
    return QStringLiteral(" S%1 I%2").arg(series).arg(image);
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
        [this] { return !m_parts.data.selected.IsEmpty(); });
    Add("ExportasAVI1", "Export as AVI", &ImageExport::ExportasAVI1Click, hasImage);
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

// File systems take names of so many bytes.
QString ImageExport::Target::Name(const QString& addition) const {
    QString start = base;
    while ((start + addition + ending).toUtf8().size() > maxNameBytes && !start.isEmpty()) start.chop(1);
    return folder + start + addition + ending;
}

QString ImageExport::Caption(int study) const {
    return ReplaceInvalidFileNameChars(GetStudyTabCaption(m_parts.studies.Study(study)));
}

void ImageExport::Export(const QString& proposed,
                         const std::function<QList<PictureFile>(const Target&)>& list) {
    TExportDialog& dialog = TExportDialog::GetInstance();
    if (!dialog.Execute(&m_parts.window, proposed)) return;
    const QFileInfo chosen(dialog.FileName());
    Target target{chosen.path() + '/', chosen.completeBaseName(), '.' + chosen.suffix()};
    if (!IsSupportedExportExtension(target.ending)) target = {chosen.path() + '/', chosen.fileName(), ".jpg"};
    const QList<PictureFile> files = list(target);
    if (!files.isEmpty()) new PictureRun(OutputPictures(*m_parts.active.View()), files, &m_parts.window);
}

void ImageExport::ExportCurrentImageClick() {
    const TdView* view = m_parts.active.View();
    const SeriesPlace series = m_parts.placement.PlaceOf(view);
    const int study = m_parts.studies.IndexOf(series.studyUid);
    const int slot = int(m_parts.studies.Places(study).indexOf(series)), image = view->LoadedImageNumber();
    const QList<FrameKey> frames = framesOf(*m_parts.studies.Files(series));
    Export(Caption(study), [&](const Target& target) {
        return QList{PictureFile{frames, image, true, target.Name(place(slot, image))}};
    });
}

void ImageExport::ExportCurrentSeriesClick() {
    const TdView* view = m_parts.active.View();
    const SeriesPlace series = m_parts.placement.PlaceOf(view);
    const int study = m_parts.studies.IndexOf(series.studyUid);
    const int slot = int(m_parts.studies.Places(study).indexOf(series));
    const int step = OutputPictures(*view).ImagesOnPage();
    Export(Caption(study), [&](const Target& target) {
        const QList<FrameKey> frames = framesOf(*m_parts.studies.Files(series));
        QList<PictureFile> files;
        for (int image = 0; image < frames.size(); image += step)
            files << PictureFile{frames, image, true, target.Name(place(slot, image))};
        return files;
    });
}

QList<PictureFile> ImageExport::PicturesOf(int study, const Target& target) const {
    QList<PictureFile> files;
    const QList<SeriesPlace> all = m_parts.studies.Places(study);
    for (int slot = 0; slot < all.size(); ++slot) {
        const QList<FrameKey> frames = framesOf(*m_parts.studies.Files(all[slot]));
        for (int image = 0; image < frames.size(); ++image)
            files << PictureFile{frames, image, false, target.Name(place(slot, image))};
    }
    return files;
}

void ImageExport::ExportWholeStudyClick() {
    const int study = m_parts.studies.IndexOf(m_parts.placement.PlaceOf(m_parts.active.View()).studyUid);
    Export(Caption(study), [&](const Target& target) { return PicturesOf(study, target); });
}

void ImageExport::ExportLoadedStudiesClick() {
    Export("AllStudies", [&](const Target& target) {
        QList<PictureFile> files;
        for (int study = 0; study < m_parts.studies.Count(); ++study)
            files += PicturesOf(study, {target.folder, Caption(study), target.ending});
        return files;
    });
}

void ImageExport::ExportCurrentSelectionClick() {
    const QList<FrameKey> selected = m_parts.data.selected.Keys();
    if (selected.isEmpty()) return;
    Export("Selection", [&](const Target& target) {
        QList<PictureFile> files;
        for (int image = 0; image < selected.size(); ++image)
            files << PictureFile{selected, image, false, target.Name(QString::number(image))};
        return files;
    });
}

void ImageExport::ExportasAVI1Click() {
    const TdView* view = m_parts.active.View();
    TAviWriterForm form({.output = OutputPictures(*view),
                         .series = framesOf(*m_parts.studies.Files(m_parts.placement.PlaceOf(view))),
                         .selection = m_parts.data.selected.Keys(),
                         .frameTimeMs = view->DicomData().FrameRate},
                        &m_parts.window);
    form.CenterOnMonitorFromMousePosition();
    form.ShowModal();
}

// The picture is made by a worker; the clipboard keeps its former content until it is there.
void ImageExport::CopyImageToClipboard() {
    const TdView* view = m_parts.active.View();
    const OutputPictures output(*view);
    const ViewState state = StateOf(*view);
    RunInBackground(
        this, [output, state] { return RenderView(state, output.size, output.layers); },
        [](const QImage& picture) {
            if (!picture.isNull()) QApplication::clipboard()->setImage(picture);
        });
}
