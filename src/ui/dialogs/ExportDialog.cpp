/*
 * Shows a save dialog with added controls for resolution and overlay, and keeps the answers in a
 * single instance. Execute() builds the dialog afresh from the stored choices, takes a file name
 * from the user or from prepared answers, completes its ending, and stores the choices only when a
 * name came back. The accessors are meant to be read after it has returned true.
 */
#include "ui/dialogs/ExportDialog.h"

#include <QCheckBox>
#include <QFileDialog>
#include <QFileInfo>
#include <QGridLayout>
#include <QRadioButton>
#include <QStandardPaths>

#include "ui/AnswerScript.h"
#include "ui/DialogParts.h"
#include "ui/FileDialogs.h"
#include "ui/language/Language.h"

namespace {

// The key "OverlayControl" is looked up as "ExportDialog.OverlayControl.Label".
QString text(const char* key, const char* english) {
    return TNyLocalize::Localize("ExportDialog", QStringLiteral("ExportDialog.%1.Label").arg(key), english);
}

}  // namespace

TExportDialog& TExportDialog::GetInstance() {
    static TExportDialog instance;
    return instance;
}

bool TExportDialog::Execute(QWidget* owner, const QString& FileName) {
    // The folder of the picture saved last; Qt would begin in the program's own folder.
    const QString folder =
        !m_folder.isEmpty() ? m_folder : QStandardPaths::writableLocation(QStandardPaths::PicturesLocation);
    QFileDialog dialog(owner, TNyLocalize::Localize("ExportCaption", "Save image"),
                       QFileInfo(FileName).isAbsolute() ? QFileInfo(FileName).path() : folder);
    // Needed for the options below: they go into the grid layout of Qt's own dialog, which a
    // native one does not offer.
    dialog.setOption(QFileDialog::DontUseNativeDialog);
    dialog.setOption(QFileDialog::DontConfirmOverwrite);
    dialog.setAcceptMode(QFileDialog::AcceptSave);
    dialog.setNameFilters({"JPEG (*.jpg)", "Bitmap (*.bmp)", "Tiff (*.tiff)"});
    dialog.setDefaultSuffix("jpg");
    if (!FileName.isEmpty()) dialog.selectFile(QFileInfo(FileName).fileName());
    // Changes the ending of the name with the filter. Qt would keep the former ending, and the file would be
    // written in the wrong format.
    QObject::connect(&dialog, &QFileDialog::filterSelected, &dialog, [&dialog](const QString& filter) {
        dialog.setDefaultSuffix(EndingOf(filter));
        const QFileInfo typed(dialog.selectedFiles().value(0));
        // selectedFiles() can name the folder itself while no name is typed; that must not become
        // a file name. completeBaseName() cuts only the last ending, so "trip.day1.jpg" keeps
        // "trip.day1".
        if (!typed.completeBaseName().isEmpty() && !typed.isDir())
            dialog.selectFile(typed.completeBaseName() + '.' + EndingOf(filter));
    });

    auto* visible = new QRadioButton(text("ClientResolution", "Visible resolution"));
    auto* native = new QRadioButton(text("OriginalResolution", "Native resolution"));
    auto* overlay = new QCheckBox(text("OverlayControl", "Show overlay"));
    (FResolutionSelection == Native ? native : visible)->setChecked(true);
    overlay->setChecked(FShowOverlay);
    auto* row = new QHBoxLayout;
    for (QWidget* choice : std::initializer_list<QWidget*>{visible, native, overlay}) row->addWidget(choice);
    row->addStretch();
    if (auto* grid = qobject_cast<QGridLayout*>(dialog.layout())) {
        // Read before anything is added, so that the label and the choices share one new row under
        // Qt's own.
        const int below = grid->rowCount();
        grid->addWidget(MakeLabel("field", text("VisualGroupExportResolution", "Options:")), below, 0);
        grid->addLayout(row, below, 1, 1, 2);
    }

    PrepareFileDialog(dialog);

    if (auto* script = PreparedAnswers::Current()) {
        script->asked << dialog.windowTitle();
        // An empty list of files plays the user's Cancel.
        m_fileName = script->files.isEmpty() ? QString() : script->files.takeFirst().value(0);
    } else {
        m_fileName = dialog.exec() == QDialog::Accepted ? dialog.selectedFiles().value(0) : QString();
    }
    if (m_fileName.isEmpty()) return false;
    static const QStringList endings{"jpg", "jpeg", "bmp", "tif", "tiff"};
    // Another ending is kept as part of the name: "photo.png" with the JPEG filter becomes
    // "photo.png.jpg".
    if (!endings.contains(QFileInfo(m_fileName).suffix().toLower()))
        m_fileName += '.' + EndingOf(dialog.selectedNameFilter());
    m_folder = QFileInfo(m_fileName).path();
    FResolutionSelection = native->isChecked() ? Native : Visible;
    FShowOverlay = overlay->isChecked();
    return true;
}
