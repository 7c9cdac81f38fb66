#include "database/ReportPages.h"

#include <QFileInfo>
#include <QStringList>
#include <QTemporaryDir>

#include "dicom/DcmDirObj.h"
#include "dicom/DcmSRObj.h"
#include "platform/Folders.h"

QByteArray ReportPage(const QString& reportFile) {
    const QTemporaryDir folder(Folders::temp() + "page");
    QString page = FindReportPage(reportFile);
    if (page.isEmpty()) {
        page = folder.filePath("page.htm");
        ConvertSRToHtmlFile(reportFile, page, folder.path());
    }
    QFile file(page);
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

QString FindReportPage(const QString& reportFile) {
    QStringList parts = reportFile.split('/');
    for (qsizetype i = parts.size() - 2; i >= 0; --i) {
        if (parts.at(i).compare("DICOM", Qt::CaseInsensitive) != 0) continue;
        QStringList below = parts.mid(i + 1);
        below.last() = QFileInfo(below.last()).completeBaseName() + ".HTM";
        const QString disc = parts.first(i).join('/') + '/', name = '\\' + below.join('\\');
        const QString page = TdcmDirObj::FindReferencedFile(disc, "IHE_PDI" + name);
        return page.isEmpty() ? TdcmDirObj::FindReferencedFile(disc, "REPORTS" + name) : page;
    }
    return {};
}
