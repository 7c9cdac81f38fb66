/*
 * Sets up and tears down the archive the database tests share, and makes records that hold one
 * study, one series and one image. Paths and rows are derived from such a record, so a test
 * changes it before entering it.
 */
#include "TestArchive.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include "core/Workers.h"

TestArchive::TestArchive() {
    QDir().mkpath(boxFolder);
    database.SetIBDirectory(boxFolder);
    database.SetDBDirectory(installation.path("db"));
}

TestArchive::~TestArchive() {
    // Workers may still use the singletons, so they finish first. The connection reference must
    // not be used after the next line.
    Workers().waitForDone();
    FreeAllSingletons();
}

TStudyInfo TestArchive::object(int study, int series, int image) {
    TImageInfo picture;
    picture.SopInstUID = sopUid(study, series, image);
    picture.SopClassUID = "1.2.840.10008.5.1.4.1.1.2";
    picture.ImageNumber = QString::number(image);
    TSeriesInfo record;
    record.SerInstUID = seriesUid(study, series);
    record.SeriesNumber = QString::number(series);
    record.SerModality = "CT";
    record.Images.append(picture);
    TStudyInfo result;
    result.StudyInstanceUID = studyUid(study);
    result.PatientID = "P" + QString::number(study);
    result.PatientName = "Doe^John";
    result.Series.append(record);
    return result;
}

QString TestArchive::pathOf(const TStudyInfo& object) const {
    const TSeriesInfo& series = object.Series.first();
    return connection.Box().imageFile(object.StudyInstanceUID.trimmed(), series.SerInstUID,
                                      series.Images.first().SopInstUID);
}

EnteredRows TestArchive::enter(const TStudyInfo& object) {
    const QString path = pathOf(object);
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    // The content is no DICOM file; tests that need values for frames write their own. Closing it
    // before EnterRows puts the bytes on disk.
    if (file.open(QIODevice::WriteOnly)) file.write("image");
    file.close();
    return EnterRows(object, path);
}

QStringList TestArchive::look(const char* sql) const {
    DatabaseFile file(installation.path("db"));
    return Query(file, sql).texts();
}
