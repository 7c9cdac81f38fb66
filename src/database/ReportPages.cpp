#include "database/ReportPages.h"

#include <QFile>
#include <QTemporaryDir>

#include "dicom/DcmSRObj.h"

// A disc's own page is not taken: earlier versions burnt pages with the former text of corrected reports.
QByteArray ReportPage(const QString& reportFile) {
    const QTemporaryDir folder("/dev/shm/page");  // memory, so that reports can be read when the disk is full
    QFile page(folder.filePath("page.htm"));
    ConvertSRToHtmlFile(reportFile, page.fileName(), folder.path());
    return page.open(QFile::ReadOnly) ? page.readAll() : QByteArray();
}
