/*
 * Enters images in the text tables and takes images, series and studies out again. Registration
 * puts the file into the image box first and then adds the lines that are missing for it. Deletion
 * climbs from image to series to study whenever the last entry of a table goes. Each change reads
 * a whole table, alters the list of lines and writes the list back. An Error from SaveTable makes
 * registration try again, while deletions and changes of a study's row log it and give up.
 */
#include <QDir>
#include <QFile>
#include <QThread>
#include <algorithm>

#include "core/Error.h"
#include "core/FolderContents.h"
#include "database/PresentationStateFiles.h"
#include "database/Registration.h"
#include "database/UnfinishedFiles.h"
#include "database/legacy/PacsDataBase.h"
#include "database/legacy/TableLines.h"
#include "dicom/Modalities.h"

// Changing the tables. Each is written beside the old one and renamed.

namespace {

// Three attempts have two pauses between them, so a registration that fails sleeps 600 ms in all.
constexpr int maxWriteAttempts = 3;
constexpr int writePauseMs = 300;
// Counted from 0, so this is the ninth field of a line in the study table.
constexpr int modalitiesField = 8;

// Gives the index of the first line whose field equals the UID exactly, or -1. Fields count from
// 0: the UID is field 0 in the study table, 1 in Series.dir and 2 in Image.dir.
qsizetype lineOf(const QStringList& lines, const QString& uid, int field) {
    const auto found = std::find_if(lines.begin(), lines.end(), [&](const QString& line) {
        return line.section(',', field, field) == uid;
    });
    return found == lines.end() ? -1 : found - lines.begin();
}

}  // namespace

// Throws Error when there is no folder or it cannot be made, so callers must catch it or pass it
// on.
void TPACSDatabaseClass::SaveTable(const QString& folder, const char* name, const QStringList& lines) const {
    if (folder.isEmpty() || !QDir().mkpath(folder)) throw Error(QStringLiteral("No folder for ") + name);
    WriteFile(TableFile(folder, name), ContentOf(lines));
}

// Writes the study table anew. The former one stays beside it, as "LRStudy.dir.bak".
bool TPACSDatabaseClass::SaveStudies(const QStringList& lines) const {
    try {
        const QString table = TableFile(m_tables.folder(), studyTable);
        QFile before(table);
        // The copy is made before the table is touched, so an Error here leaves the table as it
        // was. Without a former table there is nothing to copy, and the new one is written at
        // once.
        if (before.open(QFile::ReadOnly)) WriteFile(table + ".bak", before.readAll());
        SaveTable(m_tables.folder(), studyTable, lines);
        return true;
    } catch (const Error& e) {
        GetLogger()->LogError(e.Message(), "Database");
        return false;
    }
}

// The order matters: the file is placed, then the tables are written, and only then is the mark of
// an unfinished file taken off. The source of a move goes last, so it still exists if registration
// fails.
bool TPACSDatabaseClass::RegisterImage() {
    const std::optional<PlacedFile> placed = PlaceFile(Filename, {m_images.folder(), DecompressImage});
    if (!placed) return false;
    const TStudyInfo& study = placed->study;
    if (study.Series.first().Images.first().SopClassUID == PresentationStateFiles::sopClass)
        PresentationStateFiles::copyInto(m_images.studyFolder(study.StudyInstanceUID), placed->path);
    if (!RegisterImage(study)) {
        // All attempts at the tables have failed, so the placed file is withdrawn and the box
        // keeps no image without a line.
        TakeBack(*placed);
        GetLogger()->LogError("Database registration failed with file: " + Filename, "RegisterImage");
        return false;
    }
    UnfinishedFiles::unmark(placed->path);
    if (placed->isMove && CanReplace(placed->path, placed->source)) QFile::remove(placed->source);
    FOutFn = placed->path;
    return true;
}

// Trying again is harmless after a partial success: WriteLines looks up each UID anew and adds
// only what is still missing.
bool TPACSDatabaseClass::RegisterImage(const TStudyInfo& Object) {
    for (int attempt = 1;; ++attempt) try {
            WriteLines(Object);
            return true;
        } catch (const Error& e) {
            GetLogger()->Log(LOG_WARNING, "Database", e.Message());
            if (attempt == maxWriteAttempts) return false;
            QThread::msleep(writePauseMs);
        }
}

// Writes the image first and the study last, so that a listed study always has the lines below it.
void TPACSDatabaseClass::WriteLines(const TStudyInfo& object) const {
    // The object must have at least one series with at least one image, as first() may not be
    // called on an empty list.
    const TSeriesInfo& series = object.Series.first();
    const TImageInfo& image = series.Images.first();
    const QString studyFolder = m_tables.studyFolder(object.StudyInstanceUID);
    const QString seriesFolder = m_tables.seriesFolder(object.StudyInstanceUID, series.SerInstUID);

    // A table that does not exist yet starts as an empty list, and SaveTable creates its folder.
    QStringList lines = ReadTable(seriesFolder, "Image.dir").value_or(QStringList());
    if (lineOf(lines, image.SopInstUID.trimmed(), 2) < 0)
        SaveTable(seriesFolder, "Image.dir", lines << ImageDirLine(image));

    lines = ReadTable(studyFolder, "Series.dir").value_or(QStringList());
    if (lineOf(lines, series.SerInstUID, 1) < 0) {
        lines << SeriesDirLine(series);
        // Sorting compares whole lines as text. Readers that want the order of series numbers sort
        // again in getAllSerInstUIDs.
        lines.sort(Qt::CaseInsensitive);
        SaveTable(studyFolder, "Series.dir", lines);
    }
    EnterStudyLine(object, series.SerModality);
}

// A new study starts with the modality of this series alone. A listed one gets it added: "CT" and
// a new "MR" become "CT\MR", which the sorter then puts in order.
void TPACSDatabaseClass::EnterStudyLine(const TStudyInfo& object, const QString& modality) const {
    QStringList lines = ReadTable(m_tables.folder(), studyTable).value_or(QStringList());
    const qsizetype row = lineOf(lines, object.StudyInstanceUID, 0);
    if (row < 0) {
        TStudyInfo study = object;
        study.Modalities = modality;
        lines << StudyDirLine(study, false);
    } else {
        QStringList fields = lines[row].split(',');
        // A line too short to have the field stays as it is. A modality already listed needs no
        // change, which spares rewriting the study table for every further image.
        if (fields.size() <= modalitiesField || fields[modalitiesField].contains(modality)) return;
        fields[modalitiesField] += '\\' + modality;
        TModalitySorter::Sort(fields[modalitiesField]);
        lines[row] = fields.join(',');
    }
    // Errors are not caught here, unlike in SaveStudies, so that they reach the loop in
    // RegisterImage and the write is tried again. No ".bak" copy is made on this way.
    SaveTable(m_tables.folder(), studyTable, lines);
}

// Selects study, series and image in turn, since each selection needs the one above it and the
// last gives the file's path. The current selection of the object is therefore changed.
bool TPACSDatabaseClass::DeleteImage(const QString& StudyInstanceUID, const QString& SeriesInstanceUID,
                                     const QString& SOPInstanceUID) {
    if (!SetStudyInstanceUID(StudyInstanceUID) || !SetSeriesInstanceUID(SeriesInstanceUID) ||
        !SetSOPInstUID(SOPInstanceUID))
        return false;
    QFile file(FImageInfo.ImgFilename);
    // The file goes before its line. If it cannot be removed, the image stays listed and can be
    // deleted later; a file that is already gone does not stop the removal of the line.
    if (file.exists() && !file.remove()) {
        GetLogger()->LogError("Image with UID " + SOPInstanceUID +
                                  " could not be deleted from database. Reason: " + file.errorString(),
                              "Database");
        return false;
    }
    const QString folder = m_tables.seriesFolder(StudyInstanceUID, SeriesInstanceUID);
    QStringList lines = ReadTable(folder, "Image.dir").value_or(QStringList());
    if (const qsizetype row = lineOf(lines, SOPInstanceUID, 2); row >= 0) lines.removeAt(row);
    // A series without images could not be selected any more, so it goes with its last image.
    if (lines.isEmpty()) return DeleteSeries(StudyInstanceUID, SeriesInstanceUID);
    try {
        SaveTable(folder, "Image.dir", lines);
    } catch (const Error& e) {
        GetLogger()->LogError(e.Message(), "Database");
        return false;
    }
    GetLogger()->Log(LOG_DEBUG, "Image with UID " + SOPInstanceUID + " deleted from database");
    return true;
}

// Deletes the folders of a series, or of the whole study when `series` is empty.
bool TPACSDatabaseClass::EraseFolders(const QString& study, const QString& series) const {
    bool isGone = true;
    for (const ImageBox* box : {&m_tables, &m_images}) {
        const QString folder = series.isEmpty() ? box->studyFolder(study) : box->seriesFolder(study, series);
        if (folder.isEmpty() || !QDir(folder).exists()) continue;
        // A failure in the first box does not keep the second from being cleared; the result is
        // true only if nothing failed. A folder that does not exist counts as gone.
        isGone &= DeleteFolder(folder, box->folder());
    }
    const QString what = series.isEmpty() ? "Study with UID " + study : "Series with UID " + series;
    if (isGone)
        GetLogger()->Log(LOG_DEBUG, what + " deleted from database");
    else
        GetLogger()->LogError(what + " could not be deleted completely from database.", "Database");
    return isGone;
}

bool TPACSDatabaseClass::DeleteSeries(const QString& StudyInstanceUID, const QString& SeriesInstanceUID) {
    const QString folder = m_tables.studyFolder(StudyInstanceUID);
    QStringList lines = ReadTable(folder, "Series.dir").value_or(QStringList());
    const qsizetype row = lineOf(lines, SeriesInstanceUID, 1);
    // Selecting the study fills FStudyInfo, from which the new study row is made below.
    if (row < 0 || !SetStudyInstanceUID(StudyInstanceUID)) return false;
    const QString modality = ParseSeriesDirLine(lines.takeAt(row)).Modality;
    if (lines.isEmpty()) return DeleteStudy(StudyInstanceUID);
    try {
        SaveTable(folder, "Series.dir", lines);
    } catch (const Error& e) {
        GetLogger()->LogError(e.Message(), "Database");
        return false;
    }
    // Copies of presentation states lie in the study's folder, so erasing the folder of the series
    // would leave them behind.
    if (modality == "PR")
        for (const QString& state : m_images.presentationStates(StudyInstanceUID))
            if (PresentationStateFiles::isOfSeries(state, SeriesInstanceUID)) QFile::remove(state);
    const bool isGone = EraseFolders(StudyInstanceUID, SeriesInstanceUID);
    // The study keeps the modality while another series has it. With two CT series and one MR,
    // deleting one CT changes nothing, but deleting the MR turns "CT\MR" into "CT".
    if (lineOf(lines, modality, 2) >= 0) return isGone;
    TStudyInfo study = FStudyInfo;
    QStringList modalities = study.Modalities.split('\\');
    modalities.removeAll(modality);
    study.Modalities = modalities.join('\\');
    // The record is updated before isGone is looked at, so the study row is right even when some
    // files could not be deleted.
    return UpdateStudyRecord(StudyInstanceUID, study) && isGone;
}

bool TPACSDatabaseClass::DeleteStudy(const QString& StudyInstanceUID) {
    QStringList lines = ReadTable(m_tables.folder(), studyTable).value_or(QStringList());
    // An empty UID is refused, as it would match a line whose first field is empty.
    const qsizetype row = StudyInstanceUID.isEmpty() ? -1 : lineOf(lines, StudyInstanceUID, 0);
    if (row < 0) return false;
    lines.removeAt(row);
    // Folders are erased only after the table was saved without the study; a failed save leaves
    // the files in place.
    return SaveStudies(lines) && EraseFolders(StudyInstanceUID, {});
}

void TPACSDatabaseClass::UpdateLockFlag(const QString& SUID, bool LockStudy) {
    if (!SetStudyInstanceUID(SUID)) return;
    // UpdateStudyRecord writes the whole line, so the change starts from the row just read to keep
    // the other fields. Only the copy is changed: FStudyInfo shows the former flag until the study
    // is selected again.
    TStudyInfo study = FStudyInfo;
    study.Locked = LockStudy;
    UpdateStudyRecord(SUID, study);
}

void TPACSDatabaseClass::UpdateReadFlag(const QString& SUID, bool MarkAsRead) {
    if (!SetStudyInstanceUID(SUID)) return;
    TStudyInfo study = FStudyInfo;
    study.Read = MarkAsRead;
    UpdateStudyRecord(SUID, study);
}

// The row replaces the line completely, so it must hold every value that is to be kept. Returns
// false for a study that is not listed, and never adds one.
bool TPACSDatabaseClass::UpdateStudyRecord(const QString& StudyInstanceUID, const TStudyInfo& Study) {
    QStringList lines = ReadTable(m_tables.folder(), studyTable).value_or(QStringList());
    const qsizetype row = lineOf(lines, StudyInstanceUID, 0);
    if (row < 0) return false;
    lines[row] = StudyDirLine(Study, true);
    return SaveStudies(lines);
}
