/*
 * Builds and takes apart the paths below one root folder by joining and cutting strings; the disk
 * is touched only to list presentation states. The path builders test the root and the UIDs first
 * and give an empty string on failure, which callers have to check for. uidsOf goes the other way
 * and tests nothing.
 */
#include "database/ImageBox.h"

#include <QDir>
#include <QFileInfo>

#include "core/FolderContents.h"
#include "core/Logger.h"
#include "dicom/Uids.h"

namespace {

bool areValid(std::initializer_list<QString> uids) {
    for (const QString& uid : uids) {
        if (IsValidUID(uid)) continue;
        TLogger::getInstance()->LogError("Refused as part of a path: \"" + uid + "\" is no UID.", "ImageBox");
        return false;
    }
    return true;
}

}  // namespace

ImageBox::ImageBox(const QString& folder)
    : m_folder(folder.isEmpty() ? QString() : QDir::cleanPath(QDir::fromNativeSeparators(folder)) + '/') {
    // cleanPath keeps the slash of the root folder, so adding another would give "//", and uidsOf,
    // which cuts by length, would take one letter too many.
    if (m_folder == "//") m_folder = "/";
}

QString ImageBox::studyFolder(const QString& study) const {
    return !m_folder.isEmpty() && areValid({study}) ? m_folder + study + '/' : QString();
}

QString ImageBox::seriesFolder(const QString& study, const QString& series) const {
    return !m_folder.isEmpty() && areValid({study, series}) ? m_folder + study + '/' + series + '/'
                                                            : QString();
}

QString ImageBox::imageFile(const QString& study, const QString& series, const QString& sop) const {
    if (m_folder.isEmpty() || !areValid({study, series, sop})) return {};
    return m_folder + study + '/' + series + '/' + sop + ".dcm";
}

QString ImageBox::htmlPage(const QString& imageFile) {
    return imageFile.chopped(imageFile.endsWith(".dcm") ? 4 : 0) + ".htm";
}

QStringList ImageBox::presentationStates(const QString& study) const {
    QStringList files;
    const QString folder = studyFolder(study);
    if (!folder.isEmpty() && SafeDirectoryExists(folder)) FindFilesToList(folder, "*.pre", files);
    return files;
}

ImageBox::Uids ImageBox::uidsOf(const QString& path) const {
    const QString below = path.mid(m_folder.size());
    // In a box "/box/", the path "/box/1.2/1.3/1.4.5.dcm" gives "1.2", "1.3" and "1.4.5", as
    // completeBaseName drops only what follows the last dot.
    return {below.section('/', 0, 0), below.section('/', 1, 1),
            QFileInfo(below.section('/', 2)).completeBaseName()};
}
