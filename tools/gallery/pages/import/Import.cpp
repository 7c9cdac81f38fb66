// Gallery pages: importing pictures and documents into a study.
#include <QLineEdit>
#include <QPainter>

#include "Gallery.h"
#include "core/Config.h"
#include "core/IniFile.h"
#include "import/Import2DcmForm.h"
#include "import/ImportDialogs.h"
#include "ui/dialogs/OverlayDialogForm.h"

namespace {

// Paints three pictures, saves them as JPEG files in the folder for temporary files and returns
// their paths. A later call writes over the same three names.
QStringList examplePictures() {
    const QString folder = TConfig::GetInstance()->GetInfo()->TempDir();
    QStringList files;
    for (int i = 0; i < 3; ++i) {
        QImage picture(900, 700, QImage::Format_RGB32);
        picture.fill(Qt::black);
        QPainter painter(&picture);
        QRadialGradient light(450, 350, 330);
        light.setColorAt(0, QColor(230, 130, 90));
        // The red part of the rim tells the pictures apart: 120, 150 and 180 for i from 0 to 2.
        light.setColorAt(1, QColor(120 + 30 * i, 50, 35));
        painter.setBrush(light);
        painter.drawEllipse(QPoint(450, 350), 320, 320);
        // Drawing has to be finished before the picture is saved, and a painter must not outlive
        // its image while still active.
        painter.end();
        // Folder and name are joined without a separator, so the folder has to end in one.
        files << folder + QString("example%1.jpg").arg(i);
        picture.save(files.last());
    }
    return files;
}

TStudyInfo exampleStudy() {
    TStudyInfo study;
    study.PatientName = "Lindqvist, Maren";
    study.PatientID = "4711-0098";
    study.PatientBD = "19681103";
    study.PatientSex = "F";
    study.AccessionNumber = "A2505140061";
    study.StudyDescription = "Fundus photography, both eyes";
    study.Modalities = "OP";
    return study;
}

// An empty form gets neither study nor pictures and a lower window, 540 instead of 980 pixels
// high.
QWidget* makeForm(bool isEmpty) {
    auto* form = new TImport2DcmForm;
    if (!isEmpty) {
        form->LoadStudyInformations(exampleStudy());
        form->OpenFiles(examplePictures());
    }
    form->resize(isEmpty ? QSize(1024, 540) : QSize(1400, 980));
    return form;
}

const GalleryPage form("import", [] { return makeForm(false); });
const GalleryPage empty("import-empty", [] { return makeForm(true); });

// An installation with a list of species is the edition for animals.
QWidget* makeAnimalForm() {
    TNyInfo* info = TConfig::GetInstance()->GetInfo();
    IniFile lists(info->CommonAppDataDir() + "ImportToDicom.ini");
    lists.WriteString("Species", "Cat", {});
    // Writes the entry to the file before the edition is determined again from it.
    lists.UpdateFile();
    info->DetermineIsVetVersion();
    // The form is built between the two calls of DetermineIsVetVersion, while the list of species
    // exists.
    QWidget* form = makeForm(true);
    // Takes the list out again and determines the edition anew, so that forms made after this one
    // are not affected.
    lists.EraseSection("Species");
    lists.UpdateFile();
    info->DetermineIsVetVersion();
    return form;
}
const GalleryPage animal("import-animal", makeAnimalForm);
const GalleryPage raw("import-raw", [] { return new TRawImageForm; });
const GalleryPage text("overlay-text", [] { return new TOverlayDialogForm; });
const GalleryPage progress("import-progress", [] {
    auto* window = new TProgressForm("Lindqvist, Maren   4711-0098");
    // Halfway: three of six.
    window->SetProgress(3, 6);
    return window;
});
const GalleryPage done("import-done",
                       [] { return new TImportInfoDialog({.stored = 6, .all = 6, .canSend = true}); });
// The numbers have to agree: 4 stored and 2 failed make 6 in all, and the first detail names two
// images to match.
const GalleryPage failed("import-failed", [] {
    return new TImportInfoDialog(
        {.stored = 4,
         .failed = 2,
         .all = 6,
         .details = {"Image 5, Image 6", "Storage server (SERVER, 127.0.0.1:11112): Connection refused"},
         .canSend = true});
});

}  // namespace
