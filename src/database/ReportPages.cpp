#include "database/ReportPages.h"

#include <QFileInfo>
#include <QStringList>

#include "dicom/DcmDirObj.h"

QString FindReportPage(const QString& fileName, const QString& folder) {
    QStringList parts = fileName.split('/');
    for (qsizetype i = parts.size() - 2; i >= 0; --i) {
        if (parts.at(i).compare("DICOM", Qt::CaseInsensitive) != 0) continue;
        QStringList below = parts.mid(i + 1);
        below.last() = QFileInfo(below.last()).completeBaseName() + ".HTM";
        return TdcmDirObj::FindReferencedFile(parts.first(i).join('/') + '/',
                                              folder + '\\' + below.join('\\'));
    }
    return {};
}
