#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"
#include "viewer/output/PictureRun.h"

/// Images as picture files, as a movie and in the clipboard.
class ImageExport : public QObject {
    Q_OBJECT
public:
    explicit ImageExport(const ViewerParts& parts);

private:
    void Add(const char* name, const char* caption, void (ImageExport::*run)(),
             std::function<bool()> enabled);
    void ExportCurrentImageClick();
    void ExportCurrentSeriesClick();
    void ExportWholeStudyClick();
    void ExportLoadedStudiesClick();
    void ExportCurrentSelectionClick();
    void ExportasAVI1Click();
    void CopyImageToClipboard();

    /// Asks for a name, then writes the pictures that `list` makes of it.
    struct Target {
        QString folder, base, ending;
        QString Name(const QString& addition) const;
    };
    void Export(const QString& proposed, const std::function<QList<PictureFile>(const Target&)>& list);
    QList<PictureFile> PicturesOf(int study, const Target& target) const;
    QString Caption(int study) const;

    const ViewerParts m_parts;
};
