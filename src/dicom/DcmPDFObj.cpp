/*
 * Builds an encapsulated PDF object in a header dataset and gets the PDF back out of it. A new
 * object begins with a cleared dataset, so identifiers and title are written first, and the
 * elements of patient and study, and the PDF itself, come after. Both save methods refuse an
 * object without a document. The PDF's exact byte count is stored beside it, because a DICOM value
 * has an even length and may carry one padding byte.
 */
#include "dicom/DcmPDFObj.h"

#include <QFile>

#include "core/Error.h"
#include "core/Files.h"
#include "dicom/MetaInformation.h"
#include "dicom/Tags.h"

namespace {

constexpr const char* pdfStorage = "1.2.840.10008.5.1.4.1.1.104.1";
constexpr TTagArray documentLength{0x0042, 0x0015};

}  // namespace

TdcmPDFObj::TdcmPDFObj(const QString& fileName) : Dataset(fileName) {
    Dataset.SetWriteWithPreamble(true);
}

void TdcmPDFObj::CreateNewDocument(const Place& place, const QString& documentTitle,
                                   bool burnedInAnnotation) {
    Dataset.Clear();
    Dataset.AddTag(Tag::SpecificCharacterSet, "ISO_IR 100");
    Dataset.AddTag(Tag::StudyInstanceUID, place.studyUid.toLatin1());
    Dataset.AddTag(Tag::SeriesInstanceUID, place.seriesUid.toLatin1());
    Dataset.AddTag(Tag::SOPInstanceUID, place.instanceUid.toLatin1());
    Dataset.AddTag(Tag::SOPClassUID, pdfStorage);
    Dataset.AddTag(Tag::Modality, "DOC");
    Dataset.AddTagUnicode(Tag::Manufacturer, InstallationManufacturer(), "ISO_IR 100");
    WriteDayOfMaking(Dataset);
    Dataset.AddTag(Tag::AcquisitionDatetime, {});  // nobody knows when the document's content was made
    Dataset.AddTag(Tag::ConversionType, "WSD");
    Dataset.AddTag(Tag::SeriesDescription, "Orv PDF Storage");
    Dataset.AddTag(Tag::SeriesNumber, QByteArray::number(place.seriesNumber));
    Dataset.AddTag(Tag::InstanceNumber, QByteArray::number(place.instanceNumber));
    Dataset.AddTag(Tag::BurnedInAnnotation, burnedInAnnotation ? "YES" : "NO");
    Dataset.AddSequence(Tag::ConceptNameCodeSequence);
    Dataset.AddSequence(Tag::PerformedProcedureCodeSequence);
    // A title that does not fit Latin-1, such as one in Cyrillic, makes AddTagUnicode return
    // false. The texts written so far are then converted to UTF-8 before the title is added, so
    // that one character set holds for the whole dataset.
    if (!Dataset.AddTagUnicode(Tag::DocumentTitle, documentTitle, "ISO_IR 100")) {
        Dataset.ConvertCharacterSet("ISO_IR 192");
        Dataset.AddTagUnicode(Tag::DocumentTitle, documentTitle, "ISO_IR 192");
    }
    Dataset.AddTag(Tag::MIMETypeOfEncapsulatedDocument, "application/pdf");
}

void TdcmPDFObj::LoadPDF(const QString& fileName) {
    QFile file(fileName);
    if (!file.open(QFile::ReadOnly)) throw Error(fileName + ": " + file.errorString());
    const QByteArray document = file.readAll();
    // A read that breaks off midway still returns bytes, so the error state is checked before the
    // dataset is touched.
    if (file.error() != QFile::NoError) throw Error(fileName + ": " + file.errorString());
    Dataset.AddTag(Tag::EncapsulatedDocument, document, "OB");
    Dataset.AddTag(documentLength, QByteArray::number(document.size()), "UL", "EncapsulatedDocumentLength");
}

bool TdcmPDFObj::SaveAsDICOM(const QString& fileName) const {
    return Dataset.TagExists(Tag::EncapsulatedDocument) && Dataset.SaveAsDicom(fileName);
}

bool TdcmPDFObj::SaveAsPDF(const QString& fileName) const {
    const QByteArray document = DocumentOf(Dataset);
    if (document.isEmpty()) return false;
    WriteFile(fileName, document);
    return true;
}

QByteArray TdcmPDFObj::DocumentOf(const TdcmHdrObj& header) {
    QByteArray document = header.ReadTagValueAsANSIString(Tag::EncapsulatedDocument);
    bool isKnown = false;
    // A 1001-byte PDF is stored as 1002 bytes; the length 1001 cuts off the last. A length beyond
    // the stored size is ignored.
    const qint64 length = header.ReadTagValue(documentLength).toLongLong(&isKnown);
    // Objects from before 2019 lack the length. No PDF ends in a zero byte, so such a byte is padding.
    if (isKnown && length >= 0 && length <= document.size())
        document.truncate(length);
    else if (document.endsWith('\0'))
        document.chop(1);
    return document;
}
