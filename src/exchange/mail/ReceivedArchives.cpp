/*
 * Unpacks what mails brought and counts the files that may belong to studies. Unpack() takes
 * either the one archive that joined() makes from numbered parts, or each attachment with the
 * ending .zip, and gives every archive a folder of its own. FilesOfStudies() then searches the
 * whole received folder, so attachments saved there without an archive count too. Exceptions from
 * joining and unpacking end up in the result as a failed outcome with its text.
 */
#include "exchange/mail/ReceivedArchives.h"

#include <QDir>
#include <QFileInfo>

#include "core/Error.h"
#include "core/Files.h"
#include "core/FolderContents.h"
#include "exchange/mail/StudyMail.h"

namespace {

// Joins the archive from one part of each mail. Parts are known by their ending: mail programs may have
// changed the name, and mails may have other attachments.
QString joined(const QList<ReceivedMail>& mails, const QString& folder) {
    // The name is appended directly, so the folder has to end with a slash.
    const QString archive = folder + MailArchiveName;
    for (int i = 0; i < mails.size(); ++i) {
        // The second of three mails has to bring a part that ends in ".2_3". Mails therefore have
        // to come in the order of their parts.
        const QString ending = QString("%1_%2").arg(i + 1).arg(mails.size());
        const QString place = folder + QFileInfo(archive).completeBaseName() + '.' + ending;
        if (QFile::exists(place)) continue;  // joined by an earlier try
        QString part;
        for (const QString& file : mails[i].attachments)
            if (QFileInfo(file).suffix() == ending) part = file;
        // The part is moved, not copied. On a later try the attachment is no longer under its old
        // name, but the check above finds it in its new place.
        if (part.isEmpty() || !QFile::rename(part, place))
            throw Error(QString("Part %1 of %2 is missing").arg(i + 1).arg(mails.size()));
    }
    JoinFileParts(archive, archive, int(mails.size()));
    return archive;
}

QStringList archivesOf(const QList<ReceivedMail>& mails) {
    QStringList archives;
    for (const ReceivedMail& mail : mails)
        for (const QString& file : mail.attachments)
            if (file.endsWith(".zip", Qt::CaseInsensitive)) archives << file;
    return archives;
}

}  // namespace

QStringList ReceivedArchives::FilesOfStudies(const QString& folder) {
    constexpr int preamble = 128;
    QStringList all, found;
    ScanSubFolder(folder, "*", all);
    for (const QString& name : all) {
        // A DICOMDIR is itself a DICOM file and would pass the test below, but it is an index and
        // holds no images.
        if (QFileInfo(name).fileName().compare("DICOMDIR", Qt::CaseInsensitive) == 0) continue;
        QFile file(name);
        // Files with these two endings count without being opened. Others need the mark "DICM"
        // after the 128 bytes of the preamble; a file that is too short yields an empty text and
        // fails the test.
        if (name.endsWith(".enc", Qt::CaseInsensitive) || name.endsWith(".dcm", Qt::CaseInsensitive) ||
            (file.open(QFile::ReadOnly) && file.read(preamble + 4).mid(preamble) == "DICM"))
            found << name;
    }
    return found;
}

ReceivedArchives ReceivedArchives::Unpack(const QList<ReceivedMail>& mails, bool areParts,
                                          const QString& folder, const ZipArchive::Questions& questions) {
    ReceivedArchives result;
    QStringList unpacked;
    try {
        const QStringList archives = areParts ? QStringList(joined(mails, folder)) : archivesOf(mails);
        // The first archive that cannot be unpacked ends the loop.
        for (int i = 0; i < archives.size() && result.outcome == ZipArchive::Outcome::Unpacked; ++i) {
            const QString target = folder + QString("Archive%1/").arg(i + 1);
            DeleteFolder(target, folder);  // left by a try with another password
            QDir().mkpath(target);
            // Noted before unpacking, so that a folder that is only half filled is deleted below
            // as well.
            unpacked << target;
            result.outcome =
                ZipArchive::Unpack(archives[i], target, questions, result.problem, &result.leftOut);
        }
    } catch (const std::exception& e) {
        result.outcome = ZipArchive::Outcome::Failed;
        result.problem = QString::fromUtf8(e.what());
    }
    const QStringList studies = FilesOfStudies(folder);
    // Remains are not counted as files, but they are still in the list of studies and so do not
    // appear among the other attachments.
    for (const QString& file : studies) result.files += !file.endsWith(ZipArchive::Remains);
    for (const ReceivedMail& mail : mails) {
        result.others += mail.notSaved;
        for (const QString& file : mail.attachments)  // joined() has renamed the parts of an archive
            if (!studies.contains(file) && !archivesOf(mails).contains(file) && QFile::exists(file))
                result.others << QFileInfo(file).fileName();
    }
    // Files without studies can be large, so they are deleted at once.
    if (result.outcome != ZipArchive::Outcome::Unpacked || result.files == 0)
        for (const QString& target : unpacked) DeleteFolder(target, folder);
    return result;
}
