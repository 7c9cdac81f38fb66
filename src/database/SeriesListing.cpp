/*
 * Turns a series of the connection's cache into the entries a viewer shows. SortImagesBySortType
 * supplies names in display order, listSeries looks each one up among the cached images, and
 * kindOfObject decides whether it becomes pictures, a report or nothing. The entries point into
 * the cache and own nothing.
 */
#include "database/SeriesListing.h"

#include <QFile>
#include <QSet>

#include "database/ImageBox.h"
#include "database/SQLiteConnection.h"
#include "dicom/DcmSRObj.h"
#include "dicom/Frames.h"
#include "dicom/SopClasses.h"
#include "platform/Folders.h"
#include "platform/Rights.h"

ObjectKind kindOfObject(const QString& sopClassUid) {
    static const QSet<QString> neither = {
        "1.2.840.10008.5.1.4.1.1.8",     "1.2.840.10008.5.1.4.1.1.9",     "1.2.840.10008.5.1.4.1.1.9.1.1",
        "1.2.840.10008.5.1.4.1.1.9.1.2", "1.2.840.10008.5.1.4.1.1.9.1.3", "1.2.840.10008.5.1.4.1.1.9.2.1",
        "1.2.840.10008.5.1.4.1.1.9.3.1", "1.2.840.10008.5.1.4.1.1.9.4.1", "1.2.840.10008.5.1.4.1.1.10",
        "1.2.840.10008.5.1.4.1.1.11",    "1.2.840.10008.5.1.4.1.1.11.1",  "1.2.840.10008.5.1.4.1.1.129"};
    // A class that passes neither test counts as a picture, so an unknown one is listed and not
    // dropped.
    if (neither.contains(sopClassUid)) return ObjectKind::Nothing;
    return IsSRSOPClass(sopClassUid) ? ObjectKind::Report : ObjectKind::Picture;
}

QList<ListedImage> listSeries(TSQLiteConnection& connection, const QString& seriesUid, TSortDCMImage order,
                              int sequence) {
    const std::shared_ptr<TSeries> series = connection.GetSeriesBySeriesIUID(seriesUid);
    if (!series) return {};
    QStringList names;
    // A negative sequence becomes index 0 with splitting ignored, which gives the whole series; 2
    // asks for the third sub-sequence.
    connection.SortImagesBySortType(seriesUid, order, names, qMax(0, sequence), sequence < 0);
    QList<ListedImage> list;
    for (const QString& name : std::as_const(names)) {
        const bool isFrame = name.contains("#FRM");
        const FrameKey key = FrameKey::parse(name);
        // Images are keyed by the bare SOP instance UID, so a frame reference loses its ".dcm":
        // "1.2.3.dcm#FRM5" looks up "1.2.3".
        const TImage* image = series->Images.value(isFrame ? key.file.chopped(4) : name);
        if (!image) continue;
        const ObjectKind kind = kindOfObject(image->sop_cuid);
        if (kind == ObjectKind::Nothing) continue;
        // A frame reference adds just its own frame. A plain name adds frames 1 to FrameCount for
        // a picture, so three frames make three entries, and one entry for a report.
        const int last = isFrame ? key.frame : kind == ObjectKind::Picture ? image->FrameCount() : 1;
        for (int frame = isFrame ? key.frame : 1; frame <= last; ++frame) list.append({image, kind, frame});
    }
    return list;
}

void makeReportPage(const QString& reportFile) {
    const QString page = ImageBox::htmlPage(reportFile);
    QFile::remove(page);  // no old text stays when the report cannot be read
    ConvertSRToHtmlFile(reportFile, page, Folders::temp());
    Rights::closeFile(page);
}
