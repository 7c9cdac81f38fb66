/*
 * Builds a page of three buttons that open the export, file and folder dialogs on a click, not
 * while the page is being built. What the user picks is not used.
 */
#include "ui/FileDialogs.h"

#include <QVBoxLayout>

#include "Gallery.h"
#include "ui/DialogParts.h"
#include "ui/dialogs/ExportDialog.h"

// Buttons for dialogs that the gallery cannot show as a page.
static const GalleryPage page("file-dialogs", [] {
    auto* widget = new QWidget;
    auto* column = new QVBoxLayout(widget);
    const auto add = [&](const QString& text, const std::function<void()>& open) {
        auto* button = new QPushButton(text);
        // The page is the context of the connection, so Qt drops the connection when the page is
        // destroyed.
        QObject::connect(button, &QPushButton::clicked, widget, open);
        column->addWidget(button);
    };
    add("Export", [widget] { TExportDialog::GetInstance().Execute(widget, "/tmp/CT 1.jpg"); });
    add("Open", [widget] { OpenFileNames(widget, "Import", "/tmp", "DICOM (*.dcm);;All files (*)"); });
    add("Folder", [] {
        QString folder = "/tmp";
        SelectFolder("Target folder", {}, folder);
    });
    return widget;
});
