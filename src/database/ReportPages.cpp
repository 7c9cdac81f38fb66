#include "database/ReportPages.h"

#include <QFile>
#include <QTemporaryDir>

#include "dicom/DcmSRObj.h"
#include "platform/Folders.h"

// A disc's own page is not taken: earlier versions burnt pages with the former text of corrected reports.
QByteArray ReportPage(const QString& reportFile) {
    // Memory comes first, so that reports can be read when the disk is full. Containers can have little of
    // it.
    for (const QString& place : {QString("/dev/shm/"), Folders::temp()}) {
        const QTemporaryDir folder(place + "page");
        QFile page(folder.filePath("page.htm"));
        ConvertSRToHtmlFile(reportFile, page.fileName(), folder.path());
        if (page.open(QFile::ReadOnly)) return page.readAll();
    }
    return {};
}
