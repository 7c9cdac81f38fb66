#pragma once

#include "dicom/DcmBaseObj.h"
#include "dicom/DcmHdrObj.h"

/// A PDF document as a DICOM object. To make a new one, call CreateNewDocument, add the elements of patient
/// and study (database/StudyElements.h), then call LoadPDF and SaveAsDICOM.
class TdcmPDFObj : public TdcmBaseObj {
public:
    /// Reads the object of that name, or begins an empty one.
    explicit TdcmPDFObj(const QString& fileName = {});

    struct Place {
        QString studyUid, seriesUid, instanceUid;
        int seriesNumber = 1, instanceNumber = 1;
    };
    /// Begins a new object in place of the former one. `burnedInAnnotation`: whether the pages name the
    /// patient.
    void CreateNewDocument(const Place& place, const QString& documentTitle, bool burnedInAnnotation);
    /// Puts a PDF file into the object. Throws Error, and leaves the object as it was, when it cannot be
    /// read.
    void LoadPDF(const QString& fileName);
    /// False without a document, or when the file could not be written (the log has the reason).
    bool SaveAsDICOM(const QString& fileName) const;
    /// False, and no file, without a document. Throws Error when the file cannot be written.
    bool SaveAsPDF(const QString& fileName) const;

    /// The document of an object without the byte that makes its length even; empty when there is none.
    static QByteArray DocumentOf(const TdcmHdrObj& header);

    TdcmHdrObj Dataset;
};
