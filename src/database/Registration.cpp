/*
 * Brings DICOM files into the image box and their data into the database, in two steps. PlaceFile
 * copies a file to the place that its UIDs name, after weighing it against the object stored
 * there, and returns a PlacedFile. EnterRows then writes the rows and settles the file: its mark
 * goes and, for a move, so does the source, or TakeBack undoes the placing. The mark is set before
 * the copy and spans both steps, so that interrupted work can be recognised. A caller of PlaceFile
 * has to go on with EnterRows, ReplaceRows or TakeBack, or a mark that was set stays.
 */
#include "database/Registration.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>
#include <filesystem>

#include "codec/FileStructure.h"
#include "codec/ObjectQuality.h"
#include "core/Error.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "database/CorrectionNotes.h"
#include "database/DatabaseFile.h"
#include "database/HeaderClass.h"
#include "database/ImageBox.h"
#include "database/SQLiteConnection.h"
#include "database/UnfinishedFiles.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "dicom/Transcoding.h"
#include "dicom/Uids.h"
#include "platform/DurableFiles.h"
#include "platform/Folders.h"
#include "platform/Rights.h"
#include "platform/StorageFolders.h"

namespace {

const char* const source = "RegisterImage";
const char* const explicitLittleEndian = "1.2.840.10008.1.2.1";

// With an error code given, equivalent returns false for a missing file instead of throwing, so a
// place that is still free counts as another file.
bool isSameFile(const QString& a, const QString& b) {
    std::error_code missing;
    return std::filesystem::equivalent(a.toStdString(), b.toStdString(), missing);
}

// Copies a file by way of a temporary name, so that no part of one is ever in its place. Throws Error.
void copyFile(const QString& from, const QString& to) {
    QFile file(from);
    if (!file.open(QIODevice::ReadOnly)) throw Error(from + ": " + file.errorString());
    WriteFile(to, [&](QIODevice& target) {
        while (!file.atEnd()) {
            // Blocks of 1 MiB keep the memory use small whatever the size of the file: 2.5 MiB
            // take three reads.
            const QByteArray block = file.read(1 << 20);
            // The end was not reached, so an empty block means a read error, and going on could
            // loop without end.
            if (block.isEmpty()) throw Error(from + ": " + file.errorString());
            if (target.write(block) != block.size()) throw Error(to + ": " + target.errorString());
        }
    });
}

// Writes a decompressed copy of the file. False, with a line in the log, when that fails.
bool decompressInto(const QString& from, const QString& to) {
    const QString part = to + ".part";
    QString error;
    // The data is flushed before the rename, so that the final name does not point to content that
    // a power cut has lost.
    if (DecompressDicomFile(from, part, error) && DurableFiles::flush(part) && DurableFiles::rename(part, to))
        return true;
    QFile::remove(part);
    TLogger::getInstance()->LogError("Decompression of " + from + " failed with error: " + error);
    return false;
}

// Puts the file into its place. A second attempt makes a folder anew that has just been deleted.
void placeInto(const QString& from, const QString& to, bool decompress) {
    for (int attempt = 1;; ++attempt) {
        try {
            if (!Rights::makeFolder(QFileInfo(to).path())) throw Error("Cannot make the folder of " + to);
            // When decompression fails, the file is copied as it is, so the object is still
            // stored, in its compressed form.
            if (!decompress || !decompressInto(from, to)) copyFile(from, to);
            Rights::closeFile(to);
            return;
        } catch (const std::exception&) {
            // The first failure leads to another round, the second one goes to the caller.
            if (attempt == 2) throw;
        }
    }
}

// Removes the folders of a file's series and study when they are empty.
void removeEmptyFolders(const QString& path) {
    // rmdir refuses a folder that still has entries, so it serves as the test for emptiness, too.
    // The study's folder is tried only after that of the series is gone.
    const QString seriesFolder = QFileInfo(path).path();
    if (QDir().rmdir(seriesFolder)) QDir().rmdir(QFileInfo(seriesFolder).path());
}

bool hasValidUids(const TStudyInfo& study) {
    // All three are checked because they make up the path of the file in the image box.
    return IsValidUID(study.StudyInstanceUID) && IsValidUID(study.Series.first().SerInstUID) &&
           IsValidUID(study.Series.first().Images.first().SopInstUID);
}

// Reads the header of a file in its place.
std::optional<TStudyInfo> storedObject(const QString& path) {
    // No value means that the header cannot be read. In that case place has nothing to compare
    // with and lets a whole file take over.
    TStudyInfo study;
    if (!THeaderClass().ReadImageHeader(path, study, false)) return {};
    return study;
}

ObjectQuality qualityOf(const TdcmHdrObj& header) {
    // DICOM pads values to an even length, hence the trimming. The function refers to header,
    // which must live for as long as the function is used.
    const auto value = [&](uint16_t group, uint16_t element) {
        return header.ReadTagValue(group, element).trimmed().toStdString();
    };
    return {value(0x0002, 0x0010), value};
}

CorrectionNotes notesOf(const ImageBox& box) {
    return {box, TSQLiteConnection::GetInstance()->DatabaseDir()};
}

// A corrected copy of the file when its study was corrected here, else the file itself.
class CorrectedCopy {
public:
    CorrectedCopy(const QString& file, const CorrectionNotes& notes, bool isOwnWork) : m_path(file) {
        // For own work and for files without noted changes the path stays that of the original and
        // m_folder stays null, which is what isNeeded tells.
        if (isOwnWork || !notes.ChangesFor(TdcmHdrObj(file))) return;
        // QTemporaryDir deletes its folder when this object goes, so path() can be read only until
        // then. place keeps the object until the copying is done.
        m_folder = std::make_unique<QTemporaryDir>(Folders::temp() + "corrected-XXXXXX");
        m_path = m_folder->filePath("corrected.dcm");
        notes.Correct(file, m_path);
    }
    const QString& path() const { return m_path; }
    bool isNeeded() const { return m_folder != nullptr; }

private:
    std::unique_ptr<QTemporaryDir> m_folder;
    QString m_path;
};

// Returns no value for a file that is refused and throws when the work fails. Otherwise the result
// describes the object that is in the place afterwards: when the stored one stays, placed.study is
// taken from it, so that the rows fit the file that is really there.
std::optional<PlacedFile> place(const QString& fileName, const PlacingOptions& options) {
    TLogger* log = TLogger::getInstance();
    if (StorageFolders::isMissing(options.imageBoxDir))
        throw Error(StorageFolders::missingText(options.imageBoxDir));
    const ImageBox box(options.imageBoxDir);
    const CorrectionNotes notes = notesOf(box);
    const CorrectedCopy corrected(fileName, notes, options.isOwnWork);
    // From here on the corrected copy is read, if there is one, so the place follows from the
    // corrected UIDs.
    const TdcmHdrObj header(corrected.path());
    PlacedFile placed;
    if (!THeaderClass().ReadImageHeader(header, placed.study, false)) {
        log->LogError("Not a valid DICOM file: " + fileName, source);
        return {};
    }
    if (!hasValidUids(placed.study)) {
        log->LogError("Registration failed for " + fileName + " due to an invalid UID.");
        return {};
    }
    const TSeriesInfo& series = placed.study.Series.first();
    TImageInfo& image = placed.study.Series.first().Images.first();

    // Names the original even when a corrected copy gets stored, because that copy is temporary
    // and settle may have to delete the source.
    placed.source = corrected.isNeeded() ? QFileInfo(fileName).absoluteFilePath() : header.FileName();
    placed.path = box.imageFile(placed.study.StudyInstanceUID, series.SerInstUID, image.SopInstUID);
    image.ImgFilename = placed.path;
    const bool isInPlace = isSameFile(placed.source, placed.path);
    // A file in its place needs no copying, unless a correction has to be written over it.
    if (isInPlace && !corrected.isNeeded()) return placed;

    placed.isNew = !QFileInfo::exists(placed.path);
    if (!placed.isNew) {
        const std::optional<TStudyInfo> stored = storedObject(placed.path);
        if (stored && !options.isOwnWork && notes.MustStay(placed.path)) {
            log->Log(LOG_WARNING, source, "Was corrected here and stays as it is: " + placed.path);
            placed.study = *stored;
            return placed;
        }
        const FileStructure::Result structure = FileStructure::check(header.FileName().toStdString());
        if (!structure.isWhole()) {  // a damaged file can hold less than the stored one
            log->LogError("Refused in place of the stored object: " + fileName + ", " +
                              QString::fromStdString(structure.problem),
                          source);
            return {};
        }
        // This is a function so that the stored header is read again only if MayTakePlace asks for
        // it.
        const auto isPoorer = [&] {
            return qualityOf(header).isPoorerThan(qualityOf(TdcmHdrObj(placed.path)));
        };
        if (stored && !options.isOwnWork &&
            !MayTakePlace(structure, FileStructure::check(placed.path.toStdString()), isPoorer)) {
            const bool isSame = Compare(placed.study.Patient(), stored->Patient()) == PatientMatch::Same;
            log->Log(LOG_WARNING, source,
                     "Is not replaced by a lossy copy or former report" +
                         QString(isSame ? "" : " that names the patient differently") + ": " + placed.path);
            placed.study = *stored;
            return placed;
        }
        const bool mayChangePatient =
            options.isOwnWork || options.mayChangePatient.contains(placed.study.StudyInstanceUID);
        // Without a readable stored object there is no patient to compare with, and the match
        // counts as Same.
        const PatientMatch match = stored && !mayChangePatient
                                       ? Compare(placed.study.Patient(), stored->Patient())
                                       : PatientMatch::Same;
        // The comparison relies on the order of the values of PatientMatch. A corrected copy
        // passes, since the correction itself can be what makes the patient differ.
        if (match >= PatientMatch::Corrected && !corrected.isNeeded()) {
            log->LogError("Refused: " + fileName + " is another patient's than the stored " + placed.path,
                          source);
            return {};
        }
        if (match == PatientMatch::LeftOut) {
            log->Log(LOG_WARNING, source,
                     "Is not replaced by a copy that leaves out whose it is: " + placed.path);
            placed.study = *stored;
            return placed;
        }
        // An unreadable stored object has no value and so differs from any study, which makes this
        // a replacement. With equal data it is none, and TakeBack then drops the mark.
        placed.isReplacement = stored != placed.study;
    }
    // Only a new file can be cut off here, as one that replaces another has passed the isWhole
    // check above.
    placed.isCutOff = placed.isNew && !FileStructure::missingPart(header.FileName().toStdString()).empty();
    // True for a source directly in the box, such as /box/a.dcm, and for one deeper in the box
    // whose corrected copy goes to another place. A file from outside, such as /home/a.dcm, is
    // only copied, and settle leaves it alone.
    placed.isMove = isSameFile(QFileInfo(placed.source).absolutePath(), box.folder()) ||
                    (!isInPlace && corrected.isNeeded() && placed.source.startsWith(box.folder()));
    const bool isPlain = header.ReadTagValue({0x0002, 0x0010}) == explicitLittleEndian;
    // Marked before anything is written, so that a new file does not stand in its place with
    // neither rows nor a mark.
    UnfinishedFiles::mark(placed.path);
    try {
        placeInto(header.FileName(), placed.path, options.decompress && !isPlain);
    } catch (const std::exception&) {
        // Undoes the mark and the folders made for the file before the exception goes on to
        // PlaceFile.
        UnfinishedFiles::unmark(placed.path);
        removeEmptyFolders(placed.path);
        throw;
    }
    return placed;
}

// Finishes the work on a placed file, once its rows were entered or refused.
EnteredRows settle(const PlacedFile& file, EnteredRows entered) {
    QString path = file.path;
    if (!entered) {
        // The file's series may have moved into another study. PlaceFile looks that up for files in the image
        // box.
        const PlacingOptions options{TSQLiteConnection::GetInstance()->ImageBoxDir()};
        // With isGone set, there is no second look. Otherwise PlaceFile reads the file again with
        // the corrections known by now. The same path means that nothing has moved, and the
        // refusal stands.
        const auto moved = entered.isGone ? std::nullopt : PlaceFile(path, options);
        if (moved && moved->path != path) {
            entered = EnterRows(*moved);
            path = moved->path;
        }
        // The first placing is taken back in both cases, since rows that were entered just now
        // belong to the new path.
        TakeBack(file);
        if (!entered) return entered;
    }
    if (entered.isOtherPatient)
        TLogger::getInstance()->Log(
            LOG_WARNING, source,
            "Study " + file.study.StudyInstanceUID +
                " is that of another patient than an image that has joined it: " + path);
    UnfinishedFiles::unmark(file.path);
    // The source is deleted last. Before that the stored copy must match it and the folder must be
    // flushed, or a power cut could lose both.
    if (file.isMove && CanReplace(path, file.source) && DurableFiles::flush(QFileInfo(path).path()))
        QFile::remove(file.source);
    return entered;
}

// Enters all files at once or, when one of them makes that fail, each by itself.
QList<EnteredRows> enterAll(const QList<PlacedFile>& files) {
    try {
        return TSQLiteConnection::GetInstance()->EnterRows(files);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("EnterRows", e);
    }
    QList<EnteredRows> entered;
    // A single file ends the recursion, and the default value stands for rows that were not
    // entered.
    if (files.size() == 1) return {EnteredRows()};
    // When a batch of three fails, three batches of one follow. The results keep the order of the
    // files, which EnterRows needs to match them by index.
    for (const PlacedFile& file : files) entered << enterAll({file}).first();
    return entered;
}

}  // namespace

bool CanReplace(const QString& stored, const QString& original) {
    // Compares the SOP Instance UID and whether there is pixel data, but not the pixels
    // themselves, which a decompressed copy holds in another form. An object without pixels
    // matches a copy without them.
    constexpr TTagArray sop{0x0008, 0x0018}, pixels{0x7FE0, 0x0010};
    const TdcmHdrObj copy(stored), source(original);
    return copy.IsValid() && copy.ReadTagValue(sop) == source.ReadTagValue(sop) &&
           copy.TagExists(pixels) == source.TagExists(pixels);
}

std::optional<PlacedFile> PlaceFile(const QString& fileName, const PlacingOptions& options,
                                    QString* problem) {
    try {
        std::optional<PlacedFile> placed = place(fileName, options);
        // The file's study may have been corrected while it was copied.
        if (placed && !options.isOwnWork && notesOf(ImageBox(options.imageBoxDir)).IsOutdated(placed->path)) {
            // Takes the outdated copy back and places the file again, now with the newer
            // corrections. This is done once at most.
            TakeBack(*placed);
            placed = place(fileName, options);
        }
        return placed;
    } catch (const std::exception& e) {
        // Only an exception fills in the problem. A refusal returns no value either, but leaves
        // the text untouched and is explained in the log.
        if (problem) *problem = QString::fromUtf8(e.what());
        TLogger::getInstance()->LogException(source, e, fileName);
        return {};
    }
}

// Writes rows only: no mark is cleared, no source is deleted, and an exception reaches the caller.
EnteredRows EnterRows(const TStudyInfo& study, const QString& path) {
    return TSQLiteConnection::GetInstance()->EnterRows(study, path);
}

EnteredRows EnterRows(const PlacedFile& file) {
    return settle(file, enterAll({file}).first());
}

QStringList EnterRows(const QList<PlacedFile>& files) {
    // The files are entered together but settled one by one, so a refused file does not undo the
    // others. The result names sources, not places.
    const QList<EnteredRows> entered = enterAll(files);
    QStringList failed;
    for (qsizetype i = 0; i < files.size(); ++i)
        if (!settle(files[i], entered[i])) failed << files[i].source;
    return failed;
}

bool ReplaceRows(const QStringList& sopUids, const QList<PlacedFile>& files) {
    try {
        TSQLiteConnection::GetInstance()->ReplaceRows(sopUids, files);
    } catch (const std::exception& e) {
        // No file is settled in this case, so marks and sources stay, and the caller still has the
        // placed files to deal with.
        TLogger::getInstance()->LogException("ReplaceRows", e);
        return false;
    }
    for (const PlacedFile& file : files) settle(file, {true, true});
    return true;
}

// Failures go to the log alone, and the caller gets no sign of them.
void EraseFormerRows() {
    try {
        // The database file itself has no deleted rows, but its journal holds them until it is emptied.
        DatabaseFile database(TSQLiteConnection::GetInstance()->DatabaseDir());
        if (!database.flushJournal())
            TLogger::getInstance()->Log(LOG_WARNING, source, "The database's journal is in use and stays");
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("EraseFormerRows", e);
    }
}

void TakeBack(const PlacedFile& file) {
    try {
        // A connection of its own, as this may be any thread. Another process may have registered the object
        // meanwhile.
        DatabaseFile database(TSQLiteConnection::GetInstance()->DatabaseDir());
        Change change(database);
        // All three UIDs must match: an image that has moved into another study has a row, but not
        // one for this path.
        Query row(database,
                  "SELECT 1 FROM image JOIN series USING (series_iuid) "
                  "WHERE sop_iuid = ? AND series_iuid = ? AND study_iuid = ?");
        const TSeriesInfo& series = file.study.Series.first();
        row << series.Images.first().SopInstUID << series.SerInstUID << file.study.StudyInstanceUID;
        // A file that was there before the placing is not deleted, nor is one that has its row.
        if (file.isNew && !row.next()) QFile::remove(file.path);
        // A replacement stays in its place and keeps its mark, so that the next start enters its rows.
        if (!file.isReplacement) UnfinishedFiles::unmark(file.path);
        // Has no effect on folders in which other files remain.
        removeEmptyFolders(file.path);
    } catch (const std::exception& e) {
        // The next start finds the file by its mark (UnfinishedFiles) and enters its rows.
        TLogger::getInstance()->LogException("TakeBack", e, file.path);
    }
}
