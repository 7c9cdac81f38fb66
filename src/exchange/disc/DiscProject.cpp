/*
 * Builds a disc's content in a work folder and puts it in place when it is complete. Create()
 * prepares the folders, then leads each new study through AddStudy() and AddSeries() to
 * AddObject(), which copies a file and enters it in the DICOMDIR. While one thread copies, a pool
 * draws the pictures for the web pages. Viewer files, pages and the DICOMDIR follow, then Finish()
 * and Verify(), which compares the result with m_written. Cancelling and fatal errors travel as
 * exceptions to Create(); the loss of a single object is noted in m_outcome.
 */
#include "exchange/disc/DiscProject.h"

#include <QDir>
#include <QDirIterator>
#include <QImage>
#include <QImageReader>
#include <QPainter>
#include <QSet>
#include <QStorageInfo>
#include <QtConcurrent>
#include <cerrno>
#include <cstring>

#include "core/Error.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "database/HeaderClass.h"
#include "database/PresentationStateFiles.h"
#include "database/ReportPages.h"
#include "database/SeriesListing.h"
#include "dicom/DcmDirObj.h"
#include "dicom/DcmPDFObj.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"
#include "dicom/Transcoding.h"
#include "exchange/Pictures.h"
#include "exchange/StudyFiles.h"
#include "exchange/disc/DiscFiles.h"
#include "exchange/disc/HTMLPageClass.h"
#include "platform/Folders.h"
#include "ui/language/Language.h"

namespace {

constexpr char logSource[] = "Media Export";
constexpr char pdfDocument[] = "1.2.840.10008.5.1.4.1.1.104.1";
constexpr char doseOfRadiotherapy[] = "1.2.840.10008.5.1.4.1.1.481.2";
constexpr char explicitLittleEndian[] = "1.2.840.10008.1.2.1";

// numbered("S", 7) gives "S00007" and numbered("SER", 12) "SER00012". That is eight characters,
// the most that DICOM allows for one part of a file's path in a DICOMDIR.
QString numbered(const char* prefix, int number) {
    return QString("%1%2").arg(prefix).arg(number, 5, 10, QChar('0'));
}

// An empty or unreadable count converts to 0 and is taken as one frame.
int framesOf(const TImageInfo& image) {
    return qMax(1, image.NumberOfFrames.toInt());
}

/// The ending of the page that shows an object instead of a picture; empty for pictures.
QString documentEnding(const QString& sopClassUid) {
    if (sopClassUid == pdfDocument) return ".PDF";
    return kindOfObject(sopClassUid) == ObjectKind::Report ? ".HTM" : QString();
}

/// Whether pages show the object. A dose alone is only shades: it belongs above the slices that it was
/// planned on.
bool isOnPages(const QString& sopClassUid) {
    return sopClassUid != doseOfRadiotherapy && kindOfObject(sopClassUid) != ObjectKind::Nothing;
}

/// Lets everybody who gets the disc read its files. Stored objects can be read by their owner alone.
void openToAll(const QString& folder) {
    QDirIterator entries(folder, QDir::AllEntries | QDir::NoDotAndDotDot, QDirIterator::Subdirectories);
    while (entries.hasNext()) {
        const QFileInfo entry(entries.next());
        // Rights are added and none taken away: a file with 0600 gets 0644.
        QFile::Permissions wanted =
            entry.permissions() | QFile::WriteOwner | QFile::ReadGroup | QFile::ReadOther;
        // Folders and programs, which the owner can execute, become so for everybody: 0700 gets
        // 0755.
        if (wanted & QFile::ExeOwner) wanted |= QFile::ExeGroup | QFile::ExeOther;
        QFile::setPermissions(entry.filePath(), wanted);
    }
}

bool copyFile(const QString& source, const QString& target) {
    QFile file(source);
    return CopyForReaders(file, target);
}

/// The highest number of a study in a project. Gaps between the numbers are not filled.
int lastStudyOf(const QString& root) {
    int last = 0;
    // With S00001 and S00004 present the result is 4, so the next study becomes S00005. A name
    // without a number after the S converts to 0 and does not count.
    for (const QString& folder : QDir(root + "DICOM").entryList({"S?????"}, QDir::Dirs))
        last = qMax(last, folder.mid(1).toInt());
    return last;
}

/// The presentation states of a study: the viewer's own from the study's folder, and those of other makers.
QStringList statesOf(const TStudyInfo& study) {
    QStringList files = Archive::Instance().Box().presentationStates(study.StudyInstanceUID);
    // Noted before the replaced files are removed, since it decides below whether own states among
    // the study's images are passed over.
    const bool hasOwn = !files.isEmpty();
    const QStringList replaced = PresentationStateFiles::replacedBy(files);
    files.removeIf([&](const QString& file) {
        return replaced.contains(TdcmHdrObj(file).ReadTagValue(Tag::SOPInstanceUID));
    });
    // States also come as images of PR series. An own one among them is taken only when the
    // study's folder gave none, so it does not get onto the disc twice.
    for (const TSeriesInfo& series : study.Series)
        for (const TImageInfo& image : series.Images)
            if (series.SerModality == "PR" &&
                !(hasOwn && PresentationStateFiles::isOwn(TdcmHdrObj(image.ImgFilename))))
                files << image.ImgFilename;
    return files;
}

/// A picture of a sheet with lines, which stands for a report.
QImage reportIcon() {
    QImage icon(200, 200, QImage::Format_RGB32);
    icon.fill(Qt::white);
    QPainter painter(&icon);
    painter.setPen(Qt::gray);
    painter.drawRect(30, 10, 139, 179);
    // Ten rows, 15 pixels apart. The first is dark like a heading, and rows 3 and 7, counted from
    // 0, are short like the ends of paragraphs.
    for (int line = 0; line < 10; ++line)
        painter.fillRect(45, 30 + 15 * line, line % 4 == 3 ? 60 : 110, 5,
                         line == 0 ? Qt::darkGray : Qt::lightGray);
    return icon;
}

// Studies of one patient follow each other, since the pages name each patient once.
TArrStudyInfo byPatient(const TArrStudyInfo& studies) {
    TArrStudyInfo sorted;
    for (const TStudyInfo& study : studies) {
        // Searching from the back finds the patient's latest study, and base() is the place right
        // after it. The order A1, B1, A2 becomes A1, A2, B1.
        const auto last = std::find_if(sorted.rbegin(), sorted.rend(), [&](const TStudyInfo& other) {
            return AreOneOnDisc(study.Patient(), other.Patient());
        });
        sorted.insert(last == sorted.rend() ? sorted.end() : last.base(), study);
    }
    return sorted;
}

}  // namespace

// One entry of a series' page. AddSeries() fills in frame, name and ending, a drawing thread sets
// the size, and AddPages() reads it all after the drawing has ended. An entry whose size is still
// empty gets no link.
struct DiscProject::Picture {
    FrameKey frame;    ///< has no file when the object is a document
    QString name;      ///< file name in the series' folder, without ending
    QSize size{};      ///< empty: there is no picture
    QString ending{};  ///< ".PDF" or ".HTM" for a document
};

DiscProject::DiscProject(const DiscOrder& order, Progress progress, const std::atomic<bool>& isCancelled)
    : m_order(order),
      m_progress(std::move(progress)),
      m_isCancelled(isCancelled),
      m_folder(order.root),
      m_directory(std::make_unique<TdcmDirObj>()) {}

DiscProject::~DiscProject() = default;

// The total for the progress display: a step per frame for copying, another for its page, and one
// for the DICOMDIR. Thirteen frames with pages make 1 + 13 * 2 = 27. Code that skips an image has
// to report its steps all the same, or the display stops short of the end.
int DiscProject::StepCount(const DiscOrder& order) {
    int count = 1;
    for (const TStudyInfo& study : order.studies)
        for (const TSeriesInfo& series : study.Series)
            for (const TImageInfo& image : series.Images)
                count += framesOf(image) * (order.withPages ? 2 : 1);
    return count;
}

// Drawing threads call this too, so m_progress must be able to run outside the copying thread.
void DiscProject::Advance(int count) {
    m_progress(m_done += count);
}

// The place where cancelling takes effect, by an exception that ends Create(). Step(0) just looks
// at the flag, for work that StepCount() does not include.
void DiscProject::Step(int count) {
    if (m_isCancelled) throw Cancelled();
    if (count > 0) Advance(count);
}

// Turns exceptions into a result, so the caller gets an outcome in these cases too. Finish() is
// reached only after the DICOMDIR has been written; until then the new files exist in the work
// folder alone.
DiscOutcome DiscProject::Create() {
    try {
        // A new project needs a free place; only an extension may go into a folder with content.
        if (!m_order.isExtended && ProjectFolder::Look(m_order.root) != ProjectFolder::Place::Free)
            throw Error(m_order.root + ": " + QString::fromLocal8Bit(std::strerror(ENOTEMPTY)));
        m_folder.Begin();
        m_work = m_folder.Work();
        PrepareFolders();
        const TStudyInfo* before = nullptr;
        // Counted in the existing project and not in the work folder, so that added studies go on
        // after the former numbers.
        int number = lastStudyOf(m_order.root);
        const TArrStudyInfo studies = byPatient(m_order.studies);
        for (const TStudyInfo& study : studies) {
            if (IsThere(study)) continue;
            AddStudy(study, numbered("S", ++number),
                     !before || !AreOneOnDisc(before->Patient(), study.Patient()));
            // Set for added studies only. A study that is left out must not keep the next one from
            // starting its patient's entry.
            before = &study;
        }
        // No study was added, since the project had them already or the order was empty. Returning
        // here leaves the project as it was.
        m_outcome.isUnchanged = !before;
        if (!before) return m_outcome;
        AddDiscFiles();
        m_outcome.hasDirectory = m_directory->WriteToFile(m_work + "DICOMDIR");
        Step(1);
        if (m_outcome.hasDirectory) {
            // The rights are set while the files are still in the work folder. Verify() looks
            // below the project's root and therefore has to come after Finish().
            openToAll(m_work);
            m_folder.Finish();
            Verify();
        } else {
            m_outcome.result = DiscOutcome::Faulty;
        }
    } catch (const Cancelled&) {
        TLogger::getInstance()->Log(LOG_DEBUG, logSource,
                                    "Project creation canceled. Deleting project folder.");
        m_outcome.result = DiscOutcome::Cancelled;
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("Error during media creation procedure.", e);
        m_outcome.result = DiscOutcome::FolderFailed;
        m_outcome.reason = QString::fromUtf8(e.what());
    }
    return m_outcome;
}

// Whether the extended project has this study already. Such a study is left out, since the DICOMDIR would
// name its objects twice, or list a changed study beside its older form.
bool DiscProject::IsThere(const TStudyInfo& study) {
    // m_former is filled only for an extension, so in a new project this finds nothing.
    const bool isThere = std::any_of(m_former.cbegin(), m_former.cend(), [&](const TStudyInfo& other) {
        return other.StudyInstanceUID == study.StudyInstanceUID;
    });
    if (!isThere) return false;
    m_outcome.alreadyThere << ShownName(study.PatientName) + ", " + study.StudyDate + ' ' +
                                  study.StudyDescription;
    // The study was counted in StepCount(), so its steps are reported although nothing is copied.
    for (const TSeriesInfo& series : study.Series)
        for (const TImageInfo& image : series.Images) Step(framesOf(image) * (m_order.withPages ? 2 : 1));
    return true;
}

void DiscProject::NeedRoom(qint64 size) const {
    const QStorageInfo disc(m_work);
    // A negative number means that the free space is unknown; the work then goes on, and a copy
    // may still fail later. Exactly enough room passes.
    if (disc.bytesAvailable() >= 0 && disc.bytesAvailable() < size)
        throw Error(m_order.root + ": " + QString::fromUtf8(std::strerror(ENOSPC)));
}

void DiscProject::PrepareFolders() {
    for (const char* folder : {"DICOM", "REPORTS"})
        if (!QDir().mkpath(m_work + folder)) throw Error(m_work + folder);
    // Checked before the first copy, so that a disc that is too small is noticed at once and not
    // after a long wait.
    NeedRoom(m_order.size);

    m_directory->OnNotification = [](const QString& text) {
        TLogger::getInstance()->Log(LOG_BASIC, "DICOMDIR", text);
    };
    // The former DICOMDIR is read twice: into m_directory, to which the new objects are added, and
    // into m_former, which IsThere() and AddStudy() search for known studies and patients.
    if (m_order.isExtended) {
        if (!m_directory->LoadFromFile(m_order.root + "DICOMDIR")) throw Error(m_order.root + "DICOMDIR");
        THeaderClass().DicomDir(m_order.root + "DICOMDIR", m_former);
    }
    // m_pages stays null from here on, which is how the other methods know that no pages are
    // wanted.
    if (!m_order.withPages) return;
    const QList<DiscFile> files = DiscFiles(m_order.withViewer);
    // A file counts when the former project has it or this run will copy it. An extension without
    // the viewer still finds the viewer that is already there.
    const auto has = [&](const char* name) {
        return QFileInfo::exists(m_order.root + name) ||
               std::any_of(files.begin(), files.end(),
                           [name](const DiscFile& file) { return file.target == name; });
    };
    m_pages =
        std::make_unique<THtmlPageClass>(THtmlPageClass::Disc{.banner = DiscBanner().size(),
                                                              .institution = m_order.institution,
                                                              .hasViewer = has("Pellam") || has("Pellam.exe"),
                                                              .isForWindows = has("Pellam.exe"),
                                                              .hasManual = has("MANUAL.PDF"),
                                                              .hasReadme = has("README.TXT")},
                                         m_order.isExtended ? m_order.root : QString());
}

void DiscProject::AddStudy(const TStudyInfo& study, const QString& folder, bool isNewPatient) {
    if (m_pages) {
        // Relies on byPatient(): were a patient's studies scattered, the index would name the
        // patient several times.
        if (isNewPatient) {
            // The patient is known when the former project has an index page and one of its
            // studies belongs to the same patient.
            const bool isKnown =
                QFileInfo::exists(m_order.root + "INDEX.HTM") &&
                std::any_of(m_former.cbegin(), m_former.cend(), [&](const TStudyInfo& other) {
                    return AreOneOnDisc(study.Patient(), other.Patient());
                });
            m_pages->AddPatient2Index(ShownName(study.PatientName), study.PatientBD, isKnown);
        }
        // DICOM separates several values by a backslash, so "CT\SR" is shown as "CT/SR".
        m_pages->AddStudy2Index(study.StudyDate, QString(study.Modalities).replace('\\', '/'), folder);
    }
    AddPresentationStates(study, folder);
    // Must be set before AddSeries(), whose drawing threads read it.
    m_states = StoredStates(study);
    int number = 0;
    // PR series are passed over here, as their objects are already in the PRE folder. They take no
    // number, so the SER folders are numbered without gaps.
    for (const TSeriesInfo& series : study.Series)
        if (series.SerModality != "PR") AddSeries(series, folder, numbered("SER", ++number));
}

void DiscProject::AddPresentationStates(const TStudyInfo& study, const QString& folder) {
    // These steps are reported at once, since the files copied below can differ in number from the
    // PR images that were counted: statesOf() adds the viewer's own and drops replaced ones.
    for (const TSeriesInfo& series : study.Series)
        if (series.SerModality == "PR")
            for (const TImageInfo& image : series.Images) Advance(framesOf(image) * (m_pages ? 2 : 1));
    const QStringList files = statesOf(study);
    if (!files.isEmpty()) QDir().mkpath(m_work + "DICOM/" + folder + "/PRE");
    for (int number = 0; number < files.size(); ++number) {
        // Gives DICOM/S00001/PRE/PRE0, then PRE1 and so on.
        const QString path = QString("DICOM/%1/PRE/PRE%2").arg(folder).arg(number);
        AddObject(files.at(number), path, "PR");
        if (m_pages) m_pages->AddNonImageObjectToRefObj(path);
        Step(0);
    }
}

// Adds a series. Other threads make its pictures while this one copies the objects.
void DiscProject::AddSeries(const TSeriesInfo& series, const QString& study, const QString& folder) {
    const QString objects = "DICOM/" + study + '/' + folder + '/',
                  pages = "IHE_PDI/" + study + '/' + folder + '/';
    if (!QDir().mkpath(m_work + objects)) throw Error(m_work + objects);
    QList<Picture> pictures;
    QList<std::pair<const TImageInfo*, QString>> copies;
    int number = 0;
    for (const TImageInfo& image : series.Images) {
        // An incomplete object takes no number, but its steps are reported.
        if (!IsWhole(image.ImgFilename)) {
            Step(framesOf(image) * (m_pages ? 2 : 1));
            continue;
        }
        // An object is named after its first frame, and its pictures use up one number per frame.
        // A single image, one of three frames and another single one become the objects I00001,
        // I00002 and I00005, with pictures I00001 to I00005.
        copies.append({&image, numbered("I", number + 1)});
        const int frames = framesOf(image);
        for (int frame = 1; frame <= frames; ++frame) {
            const QString name = numbered("I", ++number);
            if (const QString ending = documentEnding(image.SopClassUID); !ending.isEmpty())
                pictures.append({{}, name, {}, ending});
            else if (isOnPages(image.SopClassUID))
                pictures.append({{image.ImgFilename, frame}, name});
        }
    }

    // Declared after "pictures", so it is destroyed before the list into which its threads write.
    QThreadPool threads;
    QFuture<void> drawing;
    if (m_pages) drawing = Draw(pictures, pages, &threads);
    // Marks where this series begins in m_written, so that the end of this method passes on its
    // own paths and not those of earlier series.
    const qsizetype first = m_written.size();
    // AddObject() and Step() can throw. The threads must then have ended before the objects they
    // use go away.
    const auto finish = qScopeGuard([&drawing] { drawing.waitForFinished(); });
    for (const auto& [image, name] : std::as_const(copies)) {
        AddObject(image->ImgFilename, objects + name, series.SerModality);
        if (kindOfObject(image->SopClassUID) == ObjectKind::Report)
            AddReport(image->ImgFilename, study, folder + '/' + name);
        if (m_pages && image->SopClassUID == pdfDocument) AddDocument(image->ImgFilename, pages + name);
        const bool isDrawn = m_pages && isOnPages(image->SopClassUID);
        // The step for the page comes from Draw() when the object is drawn, otherwise from here.
        // An image of ten frames with pages gives ten steps here and ten there; without a picture
        // it gives twenty here.
        Step(framesOf(*image) * (m_pages && !isDrawn ? 2 : 1));
    }
    // Files that the series' list of images lacks are copied too. They continue the numbering,
    // have no picture, and were not counted, hence Step(0).
    for (const QString& file : UnlistedFiles(series)) {
        if (!IsWhole(file)) continue;
        AddObject(file, objects + numbered("I", ++number), series.SerModality);
        Step(0);
    }
    // From here on the sizes are final and may be read in this thread.
    drawing.waitForFinished();
    if (!m_pages) return;
    for (Picture& picture : pictures)  // a document that could not be written gets no link
        if (picture.frame.file.isEmpty() &&
            !QFileInfo::exists(m_work + pages + picture.name + picture.ending))
            picture.size = {};
    AddPages(pictures, folder, series.SerModality);
    for (const QString& path : std::as_const(m_written).sliced(first)) m_pages->AddObject(path);
}

QFuture<void> DiscProject::Draw(QList<Picture>& pictures, const QString& folder, QThreadPool* threads) {
    if (!QDir().mkpath(m_work + folder)) throw Error(m_work + folder);
    // Works on the caller's list in place, one entry per task. The list must not change or go away
    // until the returned future has finished.
    return QtConcurrent::map(threads, pictures, [this, folder](Picture& picture) {
        // No exception is needed here: the copying thread meets the same flag in its next Step().
        if (m_isCancelled) return;
        const QString file = m_work + folder + picture.name + ".JPG";
        try {
            if (picture.frame.file.isEmpty())
                reportIcon().save(file, "JPG", 100);
            else
                SaveWholePicture(picture.frame, *m_states, file);
            // Read back from the saved file. If that file is missing or unreadable the size is
            // empty, and the page leaves the picture out.
            picture.size = QImageReader(file).size();
        } catch (const std::exception& e) {
            TLogger::getInstance()->LogError(QString("Object could not be converted to JPG. ") + e.what(),
                                             "HTML CLASS");
        }
        // Counted after a failure as well, since the step was part of the total.
        Advance(1);
    });
}

void DiscProject::AddPages(const QList<Picture>& pictures, const QString& folder, const QString& modality) {
    // The first entry that could be drawn stands for the series. For a document this is the JPG of
    // the report icon.
    const auto first =
        std::find_if(pictures.begin(), pictures.end(), [](const Picture& p) { return !p.size.isEmpty(); });
    const bool hasPreview = first != pictures.end();
    m_pages->AddSeries2Study(folder, hasPreview ? first->name + ".JPG" : QString(),
                             hasPreview ? first->size : QSize());
    m_pages->AddModalityToStudy(modality);
    for (const Picture& picture : pictures) {
        if (picture.size.isEmpty()) continue;
        const bool isDocument = picture.frame.file.isEmpty();
        // A document's link leads to its PDF or HTM file, while a picture's leads to the JPG.
        m_pages->AddImage2Series(picture.name + (isDocument ? picture.ending : ".JPG"), picture.size,
                                 isDocument);
    }
}

// Whether an object's file is complete. One that is missing or cut off is left out, and the user is told.
bool DiscProject::IsWhole(const QString& file) {
    const QString reason = MissingPart(file);
    if (reason.isEmpty()) return true;
    TLogger::getInstance()->LogError(file + " is left out: " + reason, logSource);
    // This entry is enough to make Verify() call the project faulty, even if the other objects are
    // there.
    m_outcome.notCopied << file;
    return false;
}

// Copies an object to the disc, and enters the copy in the DICOMDIR.
void DiscProject::AddObject(const QString& source, const QString& path, const QString& modality) {
    const QString target = m_work + path;
    // Entered before the copy is tried, so that Verify() finds the object missing if the copy
    // fails.
    m_written << path;
    TdcmHdrObj header;
    header.ReadDCMHeader(source);
    QString reason;
    // The element (0002,0010) names the transfer syntax, that is, how the object is encoded.
    // Objects already in explicit little endian are copied as they are.
    const bool isOther =
        m_order.toLittleEndian && header.ReadTagValue(0x0002, 0x0010) != explicitLittleEndian;
    // When decompressing fails, the next branch copies the object in its original form.
    if (isOther && DecompressDicomFile(source, target, reason)) {
        // The header is read again from the converted file, so that the DICOMDIR describes what is
        // on the disc.
        header.ReadDCMHeader(target);
    } else if (!copyFile(source, target) || QFileInfo(source).size() != QFileInfo(target).size()) {
        // Removes a partial copy. Verify() then reports the object as not copied instead of
        // finding a cut-off file.
        QFile::remove(target);
        NeedRoom(QFileInfo(source).size());  // throws on a full disc; otherwise only this object is left out
        return;
    }
    List(header, path, modality);
}

void DiscProject::List(TdcmHdrObj& header, const QString& path, const QString& modality) {
    // Without a modality from the series it is derived from the object's SOP class, element
    // (0008,0016).
    const QString known =
        modality.isEmpty() ? TdcmBaseObj::GetModFromSOPClass(header.ReadTagValue(0x0008, 0x0016)) : modality;
    // Changes the header in memory, for the DICOMDIR entry; the object was copied before.
    header.AddTag(0x0008, 0x0060, known.toLatin1());
    // A DICOMDIR separates the parts of a path by backslashes: DICOM\S00001\SER00001\I00001.
    m_directory->AddDatasetToDir(header, QString(path).replace('/', '\\'));
}

void DiscProject::AddReport(const QString& source, const QString& study, const QString& path) {
    const QByteArray page = ReportPage(source);
    // Without a page no file is written, and AddSeries() then drops the report's link.
    if (page.isEmpty()) return;
    QStringList folders{"REPORTS/"};
    // The second copy lies where the web page expects it, for example
    // IHE_PDI/S00001/SER00001/I00001.HTM.
    if (m_pages) folders << "IHE_PDI/";
    for (const QString& folder : std::as_const(folders)) {
        const QString target = m_work + folder + study + '/' + path + ".HTM";
        QDir().mkpath(QFileInfo(target).path());
        WriteFile(target, page);
    }
}

void DiscProject::AddDocument(const QString& source, const QString& page) {
    try {
        // A failure costs just the PDF and its link. The DICOM object itself is copied by
        // AddObject().
        TdcmPDFObj(source).SaveAsPDF(m_work + page + ".PDF");
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException(logSource, e, source);
    }
}

void DiscProject::AddDiscFiles() {
    const QList<DiscFile> files = DiscFiles(m_order.withViewer);
    for (const DiscFile& file : files) {
        const QString target = m_work + file.target;
        QDir().mkpath(QFileInfo(target).path());
        QFile::remove(target);
        if (!copyFile(file.source, target)) {
            // Unlike a lost object, a missing file here ends the project. NeedRoom() comes first,
            // so that a full disc is named as the reason.
            NeedRoom(QFileInfo(file.source).size());
            throw Error(target);
        }
        Step(0);
    }
    // A missing viewer is logged but does not fail the project: the studies can be read by other
    // programs.
    if (m_order.withViewer && ViewerAmong(files).isEmpty())
        TLogger::getInstance()->LogError(Folders::discFiles() + "Pellam not found.", logSource);
    if (m_order.withAutorun && QFile::exists(m_work + "Pellam.exe"))  // only Windows reads autorun files
        WriteFile(m_work + "autorun.inf", "[autorun]\r\nopen=Pellam.exe\r\n");
    if (!m_pages && !m_order.withViewer) return;
    const QString banner = m_work + "IHE_PDI/BANNER.JPG";
    if (!QDir().mkpath(m_work + "IHE_PDI") || !DiscBanner().save(banner, "JPG", 100)) throw Error(banner);
    // Saved here, after the last study has been added to the pages.
    if (m_pages) m_pages->Save(m_work);
}

void DiscProject::Verify() {
    const QString root = m_order.root;
    TArrStudyInfo studies;
    // Reads the DICOMDIR back from its final place, so the check covers what was really written.
    // In an extended project the summary includes the former studies, too.
    THeaderClass().DicomDir(root + "DICOMDIR", studies);
    QSet<QString> listed;
    const QString line(111, '-');
    for (const TStudyInfo& study : std::as_const(studies)) {
        int images = 0;
        for (const TSeriesInfo& series : study.Series)
            for (const TImageInfo& image : series.Images) {
                ++images;
                listed << image.ImgFilename;
            }
        const auto fact = [this](const char* key, const char* english, const QString& value) {
            m_outcome.content << "  " + TNyLocalize::Localize(key, english) + ' ' + value;
        };
        m_outcome.content << line;
        fact("DiscStudyFrom", "STUDY from", study.StudyDate);
        m_outcome.content << line;
        fact("DiscFactID", "ID =", study.PatientID);
        fact("DiscFactName", "Name =", ShownName(study.PatientName));
        fact("DiscFactBirth", "Date Of Birth =", study.PatientBD);
        fact("DiscFactDescription", "Study Description =", study.StudyDescription);
        fact("DiscFactModality", "Study Modality =", study.Modalities);
        fact("DiscFactImages", "Number of Images =", QString::number(images));
        m_outcome.content << QString();
    }
    // Goes through the objects of this run. A missing file and one that the DICOMDIR does not list
    // are kept apart, since they have different consequences below.
    for (const QString& path : std::as_const(m_written)) {
        if (!QFileInfo::exists(root + path))
            m_outcome.notCopied << root + path;
        else if (!listed.contains(root + path))
            m_outcome.notListed << root + path;
    }
    // Objects that are merely unlisted do not change the result; they are passed on in notListed.
    // Missing ones make the project faulty, including those that IsWhole() left out.
    if (m_outcome.notCopied.isEmpty()) return;
    m_outcome.result = DiscOutcome::Faulty;
    TLogger::getInstance()->Log(
        LOG_WARNING, "MEDIUM VERIFICATION",
        "Verification error: object(s) not found. Affected objects: " + m_outcome.notCopied.join("\r\n"));
}
