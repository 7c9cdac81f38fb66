/*
 * Turns the chosen studies into the files of a mail. Prepare lists one object for each stored file
 * and works through the list on several threads: DICOM files are copied, compressed, put under
 * pseudonyms and scrambled as the settings say, otherwise pictures and report pages are made. Pack
 * then collects what lies in the files folder, zips it and splits the archive if asked. Prepare
 * has to run first, since Pack finds its input on the disk. An object that cannot be copied or
 * drawn is reported as missing, while a failed protection ends the work with an Error.
 */
#include "exchange/mail/MailContent.h"

#include <QDir>
#include <QFileInfo>
#include <QMutex>
#include <QSet>
#include <QtConcurrent>

#include "core/Error.h"
#include "core/Files.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "core/Workers.h"
#include "database/ReportPages.h"
#include "database/SeriesListing.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PersonNames.h"
#include "dicom/Transcoding.h"
#include "exchange/Pictures.h"
#include "exchange/Pseudonyms.h"
#include "exchange/ScrambledFiles.h"
#include "exchange/StudyFiles.h"
#include "exchange/ZipArchive.h"
#include "exchange/mail/StudyMail.h"
#include "ui/language/Language.h"

struct MailContent::Object {
    QString source, target;  ///< the stored file; the file for the mail, without ending
    QString title;           ///< names the object in messages to the user
    ObjectKind kind = ObjectKind::Picture;
    std::shared_ptr<const TprivatePRContainer> states;  ///< of the object's study, for pictures
    // Set by the worker that handles the object. Later steps skip it, and its title goes into the
    // list that Prepare returns.
    bool isMissing = false;
};

namespace {

constexpr char source[] = "email send";

/// A form of compression as the toolkit numbers it.
struct Coding {
    int syntax, quality;
};

Coding codingOf(const TMailSettings& settings) {
    constexpr int jpegLossless = 21, jpeg = 5, j2kLossless = 26, j2k = 27;
    switch (settings.CompressionType.toInt()) {
        case 2:
            return {jpeg, 95};
        case 3:
            return {jpeg, 60};
        case 4:
            return {j2kLossless, 100};
        case 5:
            return {j2k, settings.J2KMediumCompressionValue};
        case 6:
            return {j2k, settings.J2KStrongCompressionValue};
        // Also taken for text that is no number, which toInt() turns into 0, so the fallback loses
        // no picture quality.
        default:
            return {jpegLossless, 100};
    }
}

void copyFile(const QString& from, const QString& to) {
    QFile file(from);
    // QFile::copy does not overwrite: an existing target is a failure, too.
    if (!file.copy(to)) throw Error(from + ": " + file.errorString());
}

}  // namespace

MailContent::MailContent(const TMailSettings& settings, std::shared_ptr<Pseudonyms> pseudonyms,
                         const QString& folder, std::function<bool()> goOn)
    : m_settings(settings),
      m_pseudonyms(std::move(pseudonyms)),
      m_folder(folder),
      m_files(folder + "Files/"),
      m_goOn(std::move(goOn)) {}

// Objects are named after their files. Folders of a disc may have files of the same name: these get numbers.
QList<MailContent::Object> MailContent::ObjectsOf(const TArrStudyInfo& studies) const {
    QList<Object> objects;
    QSet<QString> sources, names;
    std::shared_ptr<const TprivatePRContainer> states;
    const auto add = [&](const QString& file, const QString& title, ObjectKind kind) {
        // Entries that differ only after "#FRM" share one file: "a.dcm#FRM1" and "a.dcm#FRM2" both
        // give "a.dcm", and the second is dropped.
        const QString path = file.section("#FRM", 0, 0);
        if (path.isEmpty() || sources.contains(path)) return;
        sources << path;
        const QFileInfo info(path);
        // Only "dcm" counts as an ending, because names made of numbers have dots of their own:
        // "1.2.840" stays whole, where completeBaseName() would leave "1.2".
        const bool hasEnding = info.suffix().compare("dcm", Qt::CaseInsensitive) == 0;
        const QString own = hasEnding ? info.completeBaseName() : info.fileName();
        QString name = own;
        // Compared in lower case, since "IMG1" and "img1" are one file on some file systems. A
        // second "IMG1" becomes "2-IMG1", a third "3-IMG1".
        for (int i = 2; names.contains(name.toLower()); ++i) name = QString("%1-").arg(i) + own;
        names << name.toLower();
        objects.append({path, m_files + name, title, kind, states});
    };
    for (const TStudyInfo& study : studies) {
        if (!IsDicom()) states = StoredStates(study);
        for (const TSeriesInfo& series : study.Series) {
            // A presentation state alone is no picture.
            if (!IsDicom() && series.SerModality == "PR") continue;
            const QString title =
                ShownName(study.PatientName) + ", " + study.StudyDate + ", " + series.SerDesc;
            for (const TImageInfo& image : series.Images)
                add(image.ImgFilename, title + ' ' + image.ImageNumber, kindOfObject(image.SopClassUID));
            // Comes after the listed images: a file that is in both keeps the title and kind of
            // its image, because `add` ignores a path it already has.
            for (const QString& file : UnlistedFiles(series)) add(file, title, ObjectKind::Nothing);
        }
    }
    return objects;
}

void MailContent::Copy(const Object& object) const {
    const QString target = object.target + ".dcm";
    if (m_settings.UseJpegCompression) {
        const auto [syntax, quality] = codingOf(m_settings);
        QString error;
        if (!TranscodeDicomFile(object.source, target, quality, syntax, error))
            TLogger::getInstance()->Log(LOG_DEBUG, source,
                                        "Compression failed: " + error + "\r\nSource file: " + object.source);
    }
    // Makes the plain copy when there is no target yet: without compression, or when a failed
    // compression left none. So a failed compression is logged but does not cost the object.
    if (!QFile::exists(target)) copyFile(object.source, target);
}

void MailContent::MakePicture(const Object& object) const {
    if (object.kind == ObjectKind::Report) {
        const QByteArray page = ReportPage(object.source);
        if (page.isEmpty()) throw Error(object.source + ": the report cannot be read");
        return WriteFile(object.target + ".HTM", page);
    }
    // Prepare calls this only for mails of pictures, the same case in which ObjectsOf fills
    // `states`. For DICOM mails the pointer is null.
    SaveWholePicture({object.source}, *object.states, object.target + ".JPG");
}

QStringList MailContent::Prepare(const TArrStudyInfo& studies) {
    if (!QDir().mkpath(m_files)) throw Error(m_files + ": the folder could not be made");
    QList<Object> objects = ObjectsOf(studies);
    const bool isAnonymous = IsDicom() && m_settings.UseAnonymization;
    // A pass of its own, finished before the first file is written, so that Apply later works with
    // what was learned from the headers of all objects. Each worker changes only its own object,
    // which needs no lock.
    if (isAnonymous)
        QtConcurrent::blockingMap(&PartWorkers(), objects, [&](Object& object) {
            const TdcmHdrObj header(object.source);
            m_pseudonyms->Learn(header);
            if (!Anonymizer::HoldsDocument(header)) return;
            object.isMissing = true;
            object.title += ": " + TNyLocalize::Localize("MailDocument", "A document can show the name.");
        });
    QMutex lock;
    QString unprotected;  // the reason why nothing may be sent
    const auto prepare = [&](Object& object) {
        if (object.isMissing || !m_goOn()) return;
        try {
            // Thrown inside the try, so that an incomplete source is logged and marked just like a
            // failed copy.
            if (const QString reason = MissingPart(object.source); !reason.isEmpty())
                throw Error(object.source + ": " + reason);
            IsDicom() ? Copy(object) : MakePicture(object);
        } catch (const std::exception& e) {
            TLogger::getInstance()->LogException(source, e);
            object.isMissing = true;
            return;
        }
        if (!IsDicom()) return;
        // Kept apart from the block above: a file that was not made is merely missing, but one
        // that lies in the folder without its protection must stop the mail. The pseudonyms come
        // first, as they have to be written before the file is scrambled.
        try {
            if (isAnonymous) m_pseudonyms->Apply(object.target + ".dcm");
            if (m_settings.UseEncryption) ScrambledFiles::Scramble(object.target + ".dcm");
        } catch (const std::exception& e) {
            // Several workers can fail at once. The last text wins, and one is enough to stop.
            const QMutexLocker locked(&lock);
            unprotected = QString::fromUtf8(e.what());
        }
    };
    QtConcurrent::blockingMap(&PartWorkers(), objects, prepare);
    // Thrown only after all workers are done, and before the key is written.
    if (!unprotected.isEmpty()) throw Error(unprotected);
    QStringList missing;
    for (const Object& object : std::as_const(objects))
        if (object.isMissing) missing << object.title;
    m_count = int(objects.size() - missing.size());
    if (IsDicom() && m_settings.UseEncryption)
        ScrambledFiles::WriteKey(m_files, m_settings.EncryptionPassword);
    return missing;
}

QList<QStringList> MailContent::Pack() {
    QStringList files;
    FindFilesToList(m_files, "*", files);
    if (!m_settings.UseZIPCompression) return {files};
    const QString archive = m_folder + MailArchiveName;
    const QString password = m_settings.UseZIPPassword ? m_settings.ZIPPassword : QString();
    if (!ZipArchive::Pack(archive, files, password, [this](int) { return m_goOn(); })) return {};

    // Mail servers take a megabyte for a million bytes.
    const qint64 limit = qint64(m_settings.AttachmentSplitValue) * 1'000'000;
    // Pictures are not split, and a limit of 0 turns splitting off. The estimated size of the mail
    // is compared, not that of the archive: a value of 10 allows mails of 10,000,000 bytes.
    if (!IsDicom() || limit < 1 || EstimateMailSize(GetFileSizeByName(archive)) <= limit) return {{archive}};
    QStringList parts;
    SplitFile(archive, GetPartSize(limit), parts);
    QList<QStringList> mails;
    for (const QString& part : parts) mails << QStringList{part};
    return mails;
}
