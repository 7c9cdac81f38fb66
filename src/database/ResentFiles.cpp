/*
 * Moves a study's folder out of the image box with one rename and later sorts its files back one
 * by one, since by then the box may hold new files of the same study. The folder under ".resend"
 * is the only record of this state: while it exists, studiesIn lists the study and settle can be
 * run again.
 */
#include "database/ResentFiles.h"

#include <QDir>
#include <QDirIterator>
#include <filesystem>

#include "core/FolderContents.h"
#include "core/Logger.h"
#include "database/ImageBox.h"
#include "database/Registration.h"
#include "platform/Rights.h"

namespace {

QString aside(const ImageBox& box) {
    return box.folder() + ".resend/";
}

// Moves a file, and replaces one that is there.
bool moveTo(const QString& from, const QString& to) {
    std::error_code error;
    if (!Rights::makeFolder(QFileInfo(to).path())) return false;
    std::filesystem::rename(from.toStdString(), to.toStdString(), error);
    if (error)
        TLogger::getInstance()->LogError(from + ": " + QString::fromStdString(error.message()),
                                         "ResentFiles");
    return !error;
}

}  // namespace

QString ResentFiles::take(const ImageBox& box, const QString& study) {
    const QString from = box.studyFolder(study), to = aside(box) + study + '/';
    // A folder left aside from before is not overwritten or mixed with the new one; the call fails
    // instead.
    if (from.isEmpty() || QFileInfo::exists(to) || !Rights::makeFolder(aside(box))) return {};
    return QDir().rename(from, to) ? to : QString();
}

bool ResentFiles::settle(const ImageBox& box, const QString& study) {
    const QString place = box.studyFolder(study), folder = aside(box) + study + '/';
    if (place.isEmpty()) return false;
    QStringList files;
    for (QDirIterator entries(folder, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
         entries.hasNext();)
        files << entries.next();
    // A second call goes on with what is left, as each file leaves the folder once it has been
    // dealt with.
    bool done = true;
    for (const QString& file : std::as_const(files)) {
        // With study 1.2, the file ".resend/1.2/1.3/1.4.dcm" gives "1.3/1.4.dcm" below the study's
        // place.
        const QString target = place + file.mid(folder.size());
        // Pages, pictures and copied states are made anew with their image, so those that exist are newer and
        // stay.
        const bool isNeeded = file.endsWith(".dcm") ? !(QFileInfo::exists(target) && CanReplace(target, file))
                                                    : !QFileInfo::exists(target);
        // `done` stands last, so that one failure does not keep the other files from being moved.
        done = (isNeeded ? moveTo(file, target) : QFile::remove(file)) && done;
    }
    if (done) DeleteFolder(folder, box.folder());
    return done;
}

QStringList ResentFiles::studiesIn(const ImageBox& box) {
    return QDir(aside(box)).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
}
