/*
 * Rewrites DICOM files with one anonymizer for each study UID. Learn and Apply both feed the
 * table, and Apply adds its own file's header before it uses the entry. The lock covers the table
 * but not the loading and saving, so threads can work on several files at once.
 */
#include "exchange/Pseudonyms.h"

#include <QFile>
#include <QMutexLocker>

#include "core/Error.h"
#include "core/Texts.h"
#include "dicom/DICOM.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"

void Pseudonyms::Learn(const TdcmHdrObj& header) {
    const QMutexLocker lock(&m_lock);
    if (header.IsValid()) m_studies[header.ReadTagValue(Tag::StudyInstanceUID)].Learn(header);
}

void Pseudonyms::Apply(const QString& file) {
    const DatasetPtr object = NewDataset();
    if (!object) throw Error("The DICOM toolkit is missing");
    const auto check = [&](bool isDone) {
        if (!isDone) throw Error(file + ": " + QString::fromUtf16(object->GetLastError()));
    };
    check(object->LoadFile(Utf16(file)));
    const TdcmHdrObj header(file);
    if (!header.IsValid()) throw Error(file + ": the header cannot be read");
    // A copy leaves the lock, so that other threads can go on learning while this file is
    // rewritten.
    const Anonymizer anonymizer = [&] {
        const QMutexLocker lock(&m_lock);
        Anonymizer& study = m_studies[header.ReadTagValue(Tag::StudyInstanceUID)];
        study.Learn(header);
        return study;
    }();
    anonymizer.Apply(header, *object);

    // The result goes into a second file first: when saving fails, the original is still there.
    const QString written = file + ".anm";
    check(object->SaveFile(Utf16(written), object->GetOriginalXfer(), 1, 3, 0, 0, 0));
    object->Clear();  // closes the file
    if (!QFile::remove(file) || !QFile::rename(written, file)) {
        QFile::remove(written);
        throw Error(file + ": the file could not be replaced");
    }
}
