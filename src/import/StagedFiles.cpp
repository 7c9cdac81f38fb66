/*
 * Turns a source file, be it a picture, raw pixels, a PDF or a DICOM file, into DICOM files with
 * thumbnails. StageSource lets stage() choose a converter, which asks nextName for target names
 * and appends to a shared list before it writes. StageSource then checks that the results can be
 * read back. It is all or nothing: after a problem the listed files are deleted, so the caller
 * gets either the whole source or just the reason.
 */
#include "import/StagedFiles.h"

#include <QFile>
#include <QFileInfo>
#include <QImageReader>
#include <QPainter>
#include <QSemaphore>
#include <algorithm>

#include "codec/FileStructure.h"
#include "codec/FrameLayout.h"
#include "core/Logger.h"
#include "dicom/DcmPDFObj.h"
#include "dicom/Tags.h"
#include "dicom/Transcoding.h"
#include "dicom/Uids.h"
#include "import/PictureCheck.h"
#include "import/StagedPicture.h"
#include "pdf/PdfFile.h"
#include "picture/RenderView.h"
#include "picture/ViewState.h"

namespace {

constexpr int largestPicture = 2048;  // MB in memory: a film scanned in full

// Pictures that are converted at the same time share so many MB; one that needs more waits for the others.
constexpr int sharedMemory = 400;
// Shared by all threads of the process, hence at file level.
QSemaphore freeMemory(sharedMemory);

QString ending(const QString& fileName) {
    return QFileInfo(fileName).suffix().toLower();
}

bool isPicture(const QString& fileName) {
    return PictureEndings().contains(ending(fileName));
}

QImage thumbnailOf(const QImage& picture) {
    constexpr int size = StagedThumbnailSize;
    // Smooth scaling of a very large picture is slow, so it is first reduced roughly to four times
    // the final size. The smooth step then still has enough pixels to average.
    const QImage rough = picture.width() > 8 * size || picture.height() > 8 * size
                             ? picture.scaled(4 * size, 4 * size, Qt::KeepAspectRatio)
                             : picture;
    return rough.scaled(size, size, Qt::KeepAspectRatio, Qt::SmoothTransformation);
}

// Saves a picture with 16 bits, such as a scanned X-ray film, in its full depth.
bool saveDeepGrey(const QImage& picture, const QString& target) {
    PixelFrame frame;
    frame.columns = picture.width();
    frame.rows = picture.height();
    frame.bitsAllocated = frame.bitsStored = 16;
    // Copied row by row, because QImage pads its lines to multiples of 4 bytes: 3 columns take 6
    // bytes of pixels but 8 in memory.
    for (int row = 0; row < frame.rows; ++row)
        frame.bytes.append(reinterpret_cast<const char*>(picture.constScanLine(row)), frame.columns * 2);
    TdcmSCObj capture;
    // A single pixel is enough to set up the object; PutPicture then puts in the frame with all 16
    // bits.
    if (!capture.LoadImage(picture.copy(0, 0, 1, 1), SC_16bit)) return false;
    PutPicture(capture.Dataset, frame, "MONOCHROME2");
    return capture.SaveSCObject(target);
}

bool savePicture(const QImage& picture, const QString& target) {
    // Must come first, since the other path stores 8 bits per sample.
    if (picture.format() == QImage::Format_Grayscale16) return saveDeepGrey(picture, target);
    TStudyInfo study;
    study.StudyInstanceUID = GenerateUID(2);
    return CreateDcmImage(picture, picture.allGray() ? SC_8bit : SC_24bit, study,
                          {GenerateUID(3), GenerateUID(4), 1, 1, "Secondary Capture Sequence"}, target);
}

// Formats other than TIFF and JPEG count as whole here; if they are broken, that shows when they
// are read.
bool isWhole(const QString& source, const QByteArray& format) {
    if (format == "tiff") return IsWholeTiff(source);
    return format != "jpeg" || IsWholeJpeg(source);
}

// The factors are widened to 64 bits before multiplying, so large sizes do not overflow. An
// unknown size of -1 x -1 counts as 0 and passes.
bool canBeShown(QSize size, int samples) {
    return quint64(std::max(0, size.width())) * quint64(std::max(0, size.height())) * quint64(samples) <=
           FrameLayout::maxFrameBytes;
}

// Paints transparent parts white, as paper.
QImage opaque(const QImage& picture) {
    if (!picture.hasAlphaChannel()) return picture;
    // The painter in the line below is a temporary, so painting has ended before the image is
    // returned.
    QImage painted(picture.size(), QImage::Format_RGB32);
    painted.fill(Qt::white);
    QPainter(&painted).drawImage(0, 0, picture);
    return painted;
}

bool canBeReadBack(const QString& file) {
    return FileStructure::missingPart(file.toStdString()).empty();
}

StagingProblem stagePages(const QString& source, const std::function<QString()>& nextName,
                          QList<StagedFile>& files) {
    // QImageReader refuses pictures above its limit, which holds for the whole process.
    if (QImageReader::allocationLimit() < largestPicture) QImageReader::setAllocationLimit(largestPicture);
    QImageReader reader(source);
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);  // telephones store how they were held
    // A file that cannot be read at all is not called damaged: it goes on to read(), which fails
    // and gives Unreadable.
    if (reader.canRead() && !isWhole(source, reader.format())) return StagingProblem::Damaged;
    // Formats other than TIFF are taken as one picture, so the loop below runs once for them.
    const auto turnPage = [&reader, hasPages = reader.format() == "tiff"] {
        if (!hasPages) return false;
        reader.device()->seek(0);  // where the TIFF reader looks for the list of pages
        return reader.jumpToNextImage();
    };
    do {
        const QSize size = reader.size();
        // Checked before decoding, with one sample per pixel, as the colours are not known yet.
        if (!canBeShown(size, 1)) return StagingProblem::TooLarge;
        // Counts 4 bytes per pixel: 5000 x 4000 gives 80,000,000 bytes, or 76 MB. The lower bound
        // covers small and unknown sizes. The upper one is needed because acquiring more than the
        // semaphore has would wait forever.
        const int megabytes =
            int(std::clamp(qint64(size.width()) * size.height() * 4 >> 20, qint64(1), qint64(sharedMemory)));
        freeMemory.acquire(megabytes);
        // Gives the share back at the end of each page and on every return. The page is declared
        // later and so destroyed earlier, which means its memory is free before others may use the
        // share.
        const QSemaphoreReleaser share(freeMemory, megabytes);
        const QImage page = opaque(reader.read());
        if (page.isNull()) {
            TLogger::getInstance()->LogError(source + ": " + reader.errorString(), "AddImage");
            return StagingProblem::Unreadable;
        }
        // Colour is stored with three samples per pixel, so a size that passed above can be too
        // large now. The costly allGray() is asked just for such sizes.
        if (!canBeShown(page.size(), 3) && !page.allGray()) return StagingProblem::TooLarge;
        // Listed before it is saved, so that StageSource also deletes a file that was written in
        // part.
        files.append({nextName(), thumbnailOf(page)});
        if (!savePicture(page, files.last().file)) return StagingProblem::NotWritten;
    } while (turnPage());
    return StagingProblem::None;
}

StagingProblem stageRaw(const QString& source, const QString& target, const RawLayout& raw,
                        QList<StagedFile>& files) {
    TdcmSCObj capture;
    if (!capture.LoadImage(source, raw.type, raw.rows, raw.columns)) return StagingProblem::TooShort;
    // In MONOCHROME1 the lowest value is shown white, so the picture is inverted without touching
    // its pixels. The tag has no such meaning for colour.
    if (raw.isInverse && raw.type != SC_24bit)
        capture.Dataset.AddTag(Tag::PhotometricInterpretation, "MONOCHROME1");
    files.append({target, {}});
    if (!capture.SaveSCObject(target)) return StagingProblem::NotWritten;
    // Rendered from the saved file, so it shows the inversion too.
    files.last().thumbnail = StagedThumbnail(target);
    return StagingProblem::None;
}

StagingProblem stagePdf(const QString& source, const QString& target, QList<StagedFile>& files) {
    QFile file(source);
    // peek() leaves the position at the start, so readAll() below still gets the whole file. The
    // mark may come after other bytes, as long as it is within the first 1024.
    if (!file.open(QFile::ReadOnly) || !file.peek(1024).contains("%PDF-")) return StagingProblem::Unreadable;
    if (const PdfFile::State state = PdfFile::Check(file.readAll()); state != PdfFile::State::Whole)
        return state == PdfFile::State::Locked ? StagingProblem::Locked : StagingProblem::Damaged;
    TdcmPDFObj document;
    document.CreateNewDocument({GenerateUID(2), GenerateUID(3), GenerateUID(4)}, "Orv PDF IMPORT", false);
    document.LoadPDF(source);
    files.append({target, {}, true});
    return document.SaveAsDICOM(target) ? StagingProblem::None : StagingProblem::NotWritten;
}

PatientKey patientOf(const TdcmHdrObj& header) {
    return {header.ReadTagValue(Tag::PatientID), header.ReadTagValue(Tag::PatientName)};
}

// Makes a copy with uncompressed pixels, which can be edited without touching the original.
StagingProblem stageDicom(const QString& source, const QString& target, QList<StagedFile>& files) {
    const TdcmHdrObj header(source);
    const bool isDocument = header.TagExists(Tag::EncapsulatedDocument);
    // Of DICOM files, those with pixels or with an embedded document are taken; others, such as
    // plain reports, are refused.
    if (!header.IsValid() || (!isDocument && !header.TagExists(Tag::PixelData)))
        return StagingProblem::Unsupported;
    // Checks the source before copying, so that a cut-off file is reported as damaged and not as a
    // failure to write.
    if (!canBeReadBack(source)) return StagingProblem::Damaged;
    // The patient comes from the source header and is kept with the file, so that the caller can
    // compare him with others.
    files.append({target, {}, isDocument, header.FrameCount() > 1, patientOf(header)});
    QString error;
    if (!DecompressDicomFile(source, target, error)) {
        TLogger::getInstance()->LogError(source + ": " + error, "AddImage");
        return StagingProblem::NotWritten;
    }
    if (!isDocument) files.last().thumbnail = StagedThumbnail(target);
    return StagingProblem::None;
}

// The ending of the name decides, and whatever has no known ending is tried as DICOM, since such
// files often have none. Pictures receive the function itself, because a TIFF needs a name for
// each page; the other kinds need one name.
StagingProblem stage(const QString& source, const std::function<QString()>& nextName, const RawLayout& raw,
                     QList<StagedFile>& files) {
    if (!QFileInfo(source).isReadable()) return StagingProblem::Unreadable;
    if (isPicture(source)) return stagePages(source, nextName, files);
    if (IsRawFile(source)) return stageRaw(source, nextName(), raw, files);
    return IsPdfFile(source) ? stagePdf(source, nextName(), files) : stageDicom(source, nextName(), files);
}

}  // namespace

StagingOutcome StageSource(const QString& source, const std::function<QString()>& nextName,
                           const RawLayout& raw) {
    StagingOutcome outcome;
    // The list is passed by reference, so files added before an exception are still known and get
    // deleted below.
    try {
        outcome.problem = stage(source, nextName, raw, outcome.files);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("AddImage", e, source);
        outcome.problem = StagingProblem::NotWritten;
    }
    // A save that reported success can still have left an incomplete file. Once one is found, the
    // rest are not checked.
    for (const StagedFile& staged : std::as_const(outcome.files))
        if (outcome.problem == StagingProblem::None && !canBeReadBack(staged.file))
            outcome.problem = StagingProblem::NotWritten;
    if (outcome.problem == StagingProblem::None) return outcome;
    // If the third page of a TIFF fails, the two pages already written go as well. Removing a
    // listed file that was never created does no harm.
    for (const StagedFile& staged : std::as_const(outcome.files)) QFile::remove(staged.file);
    outcome.files.clear();
    return outcome;
}

QImage StagedThumbnail(const QString& file) {
    return thumbnailOf(RenderWhole(StateOfFile(FrameKey{file}), ViewLayer::Picture | ViewLayer::Shutters));
}

// Files that are no valid DICOM objects, or that have neither ID nor name, get no entry, so a
// missing key does not mean that a file is missing.
QMap<QString, PatientKey> PatientsOf(const QStringList& files) {
    QMap<QString, PatientKey> patients;
    for (const QString& file : files) {
        const TdcmHdrObj header(file);
        if (!header.IsValid() || !header.TagExists(Tag::SOPInstanceUID)) continue;
        if (const PatientKey patient = patientOf(header); !patient.IsEmpty()) patients[file] = patient;
    }
    return patients;
}

// Lower case and without the dot; callers must convert an ending before they look it up, as
// ending() does.
const QStringList& PictureEndings() {
    static const QStringList endings = {"jpg", "jpeg", "bmp", "tiff", "tif", "png"};
    return endings;
}

bool IsPdfFile(const QString& fileName) {
    return ending(fileName) == "pdf";
}

bool IsRawFile(const QString& fileName) {
    return ending(fileName) == "raw";
}

// Narrower than what stage() accepts: raw files, which need a layout from the caller, and DICOM
// files give false.
bool IsImportable(const QString& fileName) {
    return isPicture(fileName) || IsPdfFile(fileName);
}
