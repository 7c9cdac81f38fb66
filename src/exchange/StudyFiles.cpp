#include "exchange/StudyFiles.h"

#include <QFileInfo>
#include <QSet>

#include "codec/FileStructure.h"
#include "core/FolderContents.h"
#include "database/Archive.h"

namespace {

bool isTicked(const TStudyInfo& study, const QString& seriesUid) {
    if (study.Checked != TriStateCheck::Mix) return true;
    return std::any_of(study.Series.begin(), study.Series.end(), [&](const TSeriesInfo& series) {
        return series.Checked && series.SerInstUID == seriesUid;
    });
}

}  // namespace

TStudyInfo WithObjects(const TStudyInfo& ticked) {
    const Archive& archive = Archive::Instance();
    const bool isStored = archive.Row(ticked.StudyInstanceUID).has_value();
    TStudyInfo study = ticked;
    study.Series.clear();
    for (TSeriesInfo series : isStored ? archive.SeriesOf(ticked.StudyInstanceUID) : ticked.Series) {
        if (!isTicked(ticked, series.SerInstUID)) continue;
        if (isStored) series.Images = archive.ImagesOf(ticked.StudyInstanceUID, series.SerInstUID);
        study.Series << series;
    }
    if (ticked.Checked == TriStateCheck::Mix)
        for (TSeriesInfo series : ticked.Series)
            if (series.Checked &&
                std::none_of(study.Series.begin(), study.Series.end(),
                             [&](const auto& own) { return own.SerInstUID == series.SerInstUID; })) {
                series.Images.clear();
                study.Series << series;
            }
    return study;
}

QString MissingPart(const QString& file) {
    return QString::fromStdString(FileStructure::missingPart(file.toStdString()));
}

QStringList UnlistedFiles(const TSeriesInfo& series) {
    if (series.Images.isEmpty()) return {};
    QSet<QString> listed;
    for (const TImageInfo& image : series.Images) listed << QFileInfo(image.ImgFilename).fileName();
    QStringList files;
    FindFilesToList(QFileInfo(series.Images.first().ImgFilename).path() + '/', "*.dcm", files);
    files.removeIf([&](const QString& file) { return listed.contains(QFileInfo(file).fileName()); });
    return files;
}
