/*
 * Collects the files of ticked studies and compares them with the database later. WithObjects
 * resolves the ticks into series and images, and FilesOf flattens these into paths. The Arrived
 * functions run the same steps again and report what the earlier list lacks. CopyForReaders and
 * UnlistedFiles work on the disc itself, for copying and for finding files that the database does
 * not list.
 */
#include "exchange/StudyFiles.h"

#include <QFileInfo>
#include <QSet>
#include <filesystem>

#include "codec/FileStructure.h"
#include "core/FolderContents.h"
#include "database/Archive.h"
#include "database/PresentationStateFiles.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "picture/StudyCaption.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

// The ticks of single series count only when the study is ticked in part; otherwise every series
// goes along.
bool isTicked(const TStudyInfo& study, const QString& seriesUid) {
    if (study.Checked != TriStateCheck::Mix) return true;
    return std::any_of(study.Series.begin(), study.Series.end(), [&](const TSeriesInfo& series) {
        return series.Checked && series.SerInstUID == seriesUid;
    });
}

}  // namespace

TStudyInfo WithObjects(const TStudyInfo& ticked) {
    const Archive& archive = Archive::Instance();
    const std::optional<TStudyInfo> row = archive.Row(ticked.StudyInstanceUID);
    const bool isStored = row.has_value();
    TStudyInfo study = ticked;
    study.Series.clear();
    // A device can have sent corrected texts since the study was ticked.
    if (row)
        for (const auto text : {&TStudyInfo::PatientName, &TStudyInfo::PatientID, &TStudyInfo::PatientBD,
                                &TStudyInfo::PatientSex, &TStudyInfo::StudyDescription})
            study.*text = (*row).*text;
    // UIDs of presentation states that others replace. Their files still exist, but they are left
    // out below.
    const QStringList replaced =
        PresentationStateFiles::replacedBy(archive.Box().presentationStates(ticked.StudyInstanceUID));
    // A study without a row, such as one from a disc, brings its own series and images.
    const auto present = isStored ? archive.SeriesOf(ticked.StudyInstanceUID) : ticked.Series;
    for (TSeriesInfo series : present) {
        if (!isTicked(ticked, series.SerInstUID)) continue;
        if (isStored) series.Images = archive.ImagesOf(ticked.StudyInstanceUID, series.SerInstUID);
        const auto isReplaced = [&](const auto& image) { return replaced.contains(image.SopInstUID); };
        // Drops a series that held nothing but replaced states. One that was empty from the start
        // stays, since nothing was removed from it.
        if (series.Images.removeIf(isReplaced) > 0 && series.Images.isEmpty()) continue;
        study.Series << series;
    }
    // Series that were ticked but are gone from the database come last and without images, so that
    // a caller can see that something is missing. For a study without a row this adds nothing,
    // since `present` is then the ticked list itself.
    if (ticked.Checked == TriStateCheck::Mix)
        for (TSeriesInfo series : ticked.Series)
            if (series.Checked && std::none_of(present.begin(), present.end(), [&](const auto& own) {
                    return own.SerInstUID == series.SerInstUID;
                })) {
                series.Images.clear();
                study.Series << series;
            }
    return study;
}

// False also for a study without a row: there is nothing to compare it with.
bool HasAnotherPatient(const TStudyInfo& ticked) {
    const std::optional<TStudyInfo> row = Archive::Instance().Row(ticked.StudyInstanceUID);
    return row && Compare(row->Patient(), ticked.Patient()) == PatientMatch::Another;
}

QString ChooseAgainText() {
    return TNyLocalize::Localize("DiscStudiesGone",
                                 "These studies have been deleted or changed since they were chosen. Please "
                                 "choose them again:");
}

QStringList FilesOf(const TArrStudyInfo& studies) {
    QStringList files;
    for (const TStudyInfo& study : studies)
        for (const TSeriesInfo& series : study.Series)
            for (const TImageInfo& image : series.Images) files << image.ImgFilename;
    return files;
}

QStringList ArrivedFiles(const TStudyInfo& ticked, const QStringList& files) {
    // Without a row, WithObjects would return the files that the ticked study names itself, and
    // these have not arrived.
    if (!Archive::Instance().Row(ticked.StudyInstanceUID)) return {};
    const QSet<QString> known(files.begin(), files.end());
    TStudyInfo study = WithObjects(ticked);
    // Presentation states are no images, and a reader may store one at any time.
    study.Series.removeIf([](const TSeriesInfo& series) { return series.SerModality == "PR"; });
    QStringList others = FilesOf({study});
    others.removeIf([&](const QString& file) { return known.contains(file); });
    return others;
}

// With 12 files in the database and 10 of them in `files`, the study gets a line that ends in
// "images: 2". Studies without new images get none.
QStringList ArrivedMeanwhile(const TArrStudyInfo& ticked, const QStringList& files) {
    QStringList lines;
    for (const TStudyInfo& row : ticked)
        if (const QStringList others = ArrivedFiles(row, files); !others.isEmpty())
            lines << GetStudyTabCaption(row) + ", " +
                         FillPlaceholders(TNyLocalize::Localize("ArrivedImages", "images: %d"),
                                          {QString::number(others.size())});
    return lines;
}

QString ArrivedMeanwhileText() {
    return TNyLocalize::Localize("ArrivedMeanwhile",
                                 "More images have arrived meanwhile. They did not go along.");
}

void TellArrivedMeanwhile(QWidget* window, const TArrStudyInfo& ticked, const QStringList& files) {
    const QStringList lines = ArrivedMeanwhile(ticked, files);
    if (!lines.isEmpty())
        ShowMessage(
            window,
            {.text = ArrivedMeanwhileText(), .details = lines.join('\n'), .type = QMessageBox::Warning});
}

QString MissingPart(const QString& file) {
    return QString::fromStdString(FileStructure::missingPart(file.toStdString()));
}

bool CopyForReaders(QFile& file, const QString& copy) {
    const auto isCopied = [&] {
        // An existing file is neither overwritten nor removed. QFile::copy refuses it as well, so
        // the whole call returns false.
        if (QFileInfo::exists(copy)) return false;
        std::error_code problem;
        if (std::filesystem::copy_file(file.filesystemFileName(), QFileInfo(copy).filesystemFilePath(),
                                       problem))
            return true;
        // Clears away a partial copy, which would otherwise make the second try fail because its
        // target exists.
        QFile::remove(copy);
        return false;
    };
    // The second try is slower, since QFile waits for the disc after each file. But it also copies to shares
    // and sticks where permissions cannot be set.
    if (!isCopied() && !file.copy(copy)) return false;
    // In a folder that its group may read but others may not, the copy gains the right to read for
    // the group alone.
    const QFile::Permissions readers =
        QFile::permissions(QFileInfo(copy).path()) & (QFile::ReadGroup | QFile::ReadOther);
    // The result is not checked: a target without permissions still has a complete copy.
    QFile::setPermissions(copy, QFile::permissions(copy) | readers);
    return true;
}

QStringList UnlistedFiles(const TSeriesInfo& series) {
    // The first image gives both the folder and the header to compare with, so a series without
    // images has no answer.
    if (series.Images.isEmpty() || series.SerModality == "PR") return {};
    QSet<QString> listed;
    // Names are compared without their paths, as the search covers the folder of the first image.
    for (const TImageInfo& image : series.Images) listed << QFileInfo(image.ImgFilename).fileName();
    QStringList files;
    FindFilesToList(QFileInfo(series.Images.first().ImgFilename).path() + '/', "*.dcm", files);
    files.removeIf([&](const QString& file) { return listed.contains(QFileInfo(file).fileName()); });
    // Spares reading the header of the series in the usual case that nothing is left over.
    if (files.isEmpty()) return files;
    const TdcmHdrObj own(series.Images.first().ImgFilename);
    // Being in the folder is not enough: a file must have the same series UID and a patient who
    // matches.
    files.removeIf([&](const QString& file) {
        const TdcmHdrObj header(file);
        return header.ReadTagValue(Tag::SeriesInstanceUID) != own.ReadTagValue(Tag::SeriesInstanceUID) ||
               !AreOneOnDisc(PatientIdentity::Of(header), PatientIdentity::Of(own));
    });
    return files;
}
