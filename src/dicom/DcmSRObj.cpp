/*
 * Builds, reads and saves a structured report as a DICOM dataset, and turns a saved one into an
 * HTML page. InitializeDataset lays down the root container, to which AddContent appends coded
 * items; GetContent finds an item again by its code. Texts are encoded in m_characterSet, which
 * has to agree with the dataset, so after construction it changes only through SetCharacterSet.
 * Methods that add texts return false when one does not fit, yet leave in place what they have
 * written. For HTML, a UTF-8 copy of the file is rendered, and the file itself only when that copy
 * cannot be made.
 */
#include "dicom/DcmSRObj.h"

#include <QDateTime>
#include <QTemporaryDir>
#include <algorithm>

#include "core/FolderContents.h"
#include "core/Logger.h"
#include "dicom/DICOM.h"
#include "dicom/DicomDates.h"
#include "dicom/MetaInformation.h"
#include "dicom/PersonNames.h"
#include "dicom/Uids.h"

namespace {

struct Code {
    const char* value;
    const char* scheme;
    const char* meaning;
};

constexpr Code codes[] = {
#include "reportcodes.inc"
};

constexpr const char* basicTextReport = "1.2.840.10008.5.1.4.1.1.88.11";
constexpr const char* privateCreator = "ORV_TESSARO";
constexpr TTagArray contentSequence{0x0040, 0xA730}, conceptName{0x0040, 0xA043},
    valueTypeTag{0x0040, 0xA040};
constexpr TTagArray textValue{0x0040, 0xA160}, personName{0x0040, 0xA123}, codeValueTag{0x0008, 0x0100};
constexpr TTagArray completionTag{0x0040, 0xA491}, verificationTag{0x0040, 0xA493};

// A type without a case gives an empty value type, and GetContent then finds no text in such an
// item.
QByteArray textOf(TContentValueType type) {
    switch (type) {
        case VT_Text:
            return "TEXT";
        case VT_PName:
            return "PNAME";
        case VT_Composite:
            return "COMPOSITE";
        default:
            return {};
    }
}

QByteArray textOf(TRelationshipType type) {
    switch (type) {
        case RT_Contains:
            return "CONTAINS";
        case RT_HasObsContext:
            return "HAS OBS CONTEXT";
        default:
            return {};
    }
}

// Writes each name as one text, as people read it. The renderer would put the parts of a name into another
// order, but leaves a name without parts as it is.
void keepNamesAsTheyRead(TdcmHdrObj& object) {
    constexpr char unicode[] = "ISO_IR 192";
    // Gathered first and written after the loop, so that the entries do not change while they are
    // being walked.
    QList<std::pair<TTagArray, QString>> names;
    for (const TdcmHdrObj::Entry& entry : object.Entries()) {
        if (entry.sequence)
            for (int i = 1; i <= entry.sequence->ItemsCount(); ++i)
                keepNamesAsTheyRead(*entry.sequence->GetSequenceItem(i));
        else if (entry.tag->VR() == "PN")
            names << std::pair(entry.Tag(), ShownName(object.ReadTagValue(entry.Tag())));
    }
    // UTF-8 is right here because ConvertSRToHtmlFile passes a copy already converted to it.
    for (const auto& [tag, name] : std::as_const(names)) object.AddTagUnicode(tag, name, unicode);
}

}  // namespace

bool LookupCode(const QString& codeValue, QString& scheme, QString& meaning) {
    const QByteArray value = codeValue.toUtf8();
    // Takes the first entry with the same bytes, so of two entries with one value the later is
    // never found.
    const auto* found =
        std::find_if(std::begin(codes), std::end(codes), [&](const Code& c) { return value == c.value; });
    const bool isKnown = found != std::end(codes);
    scheme = isKnown ? QString::fromUtf8(found->scheme) : QStringLiteral("Unknown");
    meaning = isKnown ? QString::fromUtf8(found->meaning) : QString();
    return isKnown;
}

// An image count alone makes the item non-empty; the joined text is empty only when each part is.
bool TExtendedSRItem::IsEmpty() const {
    return NumberOfImagesInSeries == 0 &&
           (Modality + Manufacturer + InstitutionName + SeriesDescription + InstitutionalDepartmentName +
            PerformingPhysiciansName + ManufacturersModelName + BodyPartExamined + SeriesInstanceUID)
               .isEmpty();
}

// Header is declared before m_characterSet and thus built first, so its character set can be read
// here.
TdcmSRObj::TdcmSRObj(const QString& fileName) : Header(fileName), m_characterSet(Header.GetRootCharset()) {}

void TdcmSRObj::InitializeDataset() {
    const QDateTime now = QDateTime::currentDateTime();
    const auto add = [&](int group, int element, const QString& value) {
        Header.AddTag(group, element, value.toLatin1());
    };
    // The new study UID serves until AssignStudyLevelTags, which deletes it and takes the image's.
    add(0x0020, 0x000D, GenerateUID(2));
    add(0x0008, 0x0018, GenerateUID(4));
    add(0x0008, 0x0016, basicTextReport);
    Header.AddTagUnicode({0x0008, 0x0070}, InstallationManufacturer(), m_characterSet);
    add(0x0020, 0x000E, GenerateUID(3));
    add(0x0008, 0x0060, "SR");
    add(0x0008, 0x103E, "Orv Structured Report");
    add(0x0020, 0x0011, "1");
    // Both sequences stay without items; the standard wants them present even when there is
    // nothing to list.
    Header.AddSequence({0x0008, 0x1111});
    Header.AddSequence({0x0040, 0xA372});
    add(0x0020, 0x0013, "1");
    add(0x0008, 0x0023, EncodeDicomDate(now.date()));
    add(0x0008, 0x0033, EncodeDicomTime(now.time()));
    Header.AddTag(valueTypeTag, "CONTAINER");
    WriteConceptName(Header, "1111", "Report");
    add(0x0040, 0xA050, "SEPARATE");
    Header.AddTag({0x0071, 0x0010}, privateCreator);
    SetCompletionFlag(CF_Partial);
    SetVerificationFlag(VF_Unverified);
}

bool TdcmSRObj::SetCharacterSet(const QString& characterSet) {
    // Converting comes first: if it fails, m_characterSet still matches the texts in the dataset.
    if (!Header.ConvertCharacterSet(characterSet)) return false;
    m_characterSet = characterSet;
    return true;
}

void TdcmSRObj::SetSeriesNumber(int number) {
    Header.AddTag(0x0020, 0x0011, QByteArray::number(number));
}

// Gives the item exactly one concept name, replacing a former one; GetContent looks at that first
// item only. The scheme always comes from the table, the meaning only when the caller passes none:
// for the root, "1111" with "Report" keeps "Report" whatever the table says. A code missing from
// the table gets the scheme "Unknown".
bool TdcmSRObj::WriteConceptName(TdcmHdrObj& item, const QString& codeValue, const QString& codeMeaning) {
    item.DeleteTag(conceptName);
    TdcmHdrObj* code = item.AddSequence(conceptName)->AddItem();
    QString scheme, meaning;
    LookupCode(codeValue, scheme, meaning);
    code->AddTagUnicode(codeValueTag, codeValue, m_characterSet);
    code->AddTag(0x0008, 0x0102, scheme.toLatin1());
    return code->AddTagUnicode({0x0008, 0x0104}, codeMeaning.isEmpty() ? meaning : codeMeaning,
                               m_characterSet);
}

bool TdcmSRObj::AddContent(const QString& codeMeaning, const QString& codeValue, const QString& content,
                           TContentValueType valueType, TRelationshipType relationship) {
    // Repeated calls build up the report, because each appends an item to the sequence;
    // DeleteContentSequence starts over.
    TdcmHdrObj* sequence = Header.AddSequence(contentSequence);
    if (!sequence) return false;
    TdcmHdrObj* item = sequence->AddItem();
    item->AddTag(valueTypeTag, textOf(valueType));
    item->AddTag(0x0040, 0xA010, textOf(relationship));
    // The &= below lets the text be written even after the concept name has failed; the item stays
    // in the report either way.
    bool isComplete = WriteConceptName(*item, codeValue, codeMeaning);
    if (valueType == VT_Text) isComplete &= item->AddTagUnicode(textValue, content, m_characterSet);
    if (valueType == VT_PName)
        isComplete &= item->AddTagUnicode(personName, DisplayNameToPN(content), m_characterSet);
    return isComplete;
}

bool TdcmSRObj::AddVerifyingObserverSequence(const TVerifyingObserverRecord& data) {
    TdcmHdrObj* sequence = Header.AddSequence({0x0040, 0xA073});
    if (!sequence) return false;
    TdcmHdrObj* item = sequence->AddItem();
    // Kept in two variables so that the organization is written even when the name does not fit.
    const bool hasName = item->AddTagUnicode({0x0040, 0xA075}, data.VerifyingObserverName, m_characterSet);
    item->AddSequence({0x0040, 0xA088});
    const bool hasOrganization =
        item->AddTagUnicode({0x0040, 0xA027}, data.VerifyingOrganization, m_characterSet);
    item->AddTag(0x0040, 0xA030, data.VerificationDateTime.toLatin1());
    return hasName && hasOrganization;
}

bool TdcmSRObj::AssignStudyLevelTags(const TdcmHdrObj& dataset) {
    static constexpr TTagArray copied[] = {
        {0x0020, 0x000D}, {0x0020, 0x0010}, {0x0008, 0x1030}, {0x0010, 0x0010}, {0x0010, 0x0020},
        {0x0010, 0x0030}, {0x0010, 0x0040}, {0x0008, 0x0050}, {0x0008, 0x0020}, {0x0008, 0x0030},
        {0x0010, 0x2154}, {0x0010, 0x1040}, {0x0032, 0x1032}, {0x0008, 0x1080}, {0x0008, 0x0092},
        {0x0008, 0x0094}, {0x0008, 0x0090}};
    bool isComplete = true;
    for (const TTagArray tag : copied) {
        // Deleting before the check removes a value of a former patient that this image lacks.
        // Copying goes through decoded text, so the image may use another character set than the
        // report.
        Header.DeleteTag(tag);
        if (dataset.TagExists(tag))
            isComplete &= Header.AddTagUnicode(tag, dataset.ReadTagValue(tag), m_characterSet);
    }
    return isComplete;
}

bool TdcmSRObj::CreatePrivateSequenceForSR2PDFConverter(const std::vector<TExtendedSRItem>& series) {
    constexpr TTagArray privateSequence{0x0077, 0x1010};
    // In a private group, element 0010 reserves the block 1000 to 10FF for the creator it names;
    // that makes (0077,1010) an element of this creator.
    Header.AddTag({0x0077, 0x0010}, privateCreator, "LO");
    // Without this, a second call would append its series to those of the first.
    Header.DeleteTag(privateSequence);
    TdcmHdrObj* sequence = Header.AddSequence(privateSequence);
    bool isComplete = true;
    for (const TExtendedSRItem& data : series) {
        TdcmHdrObj* item = sequence->AddItem();
        const std::pair<TTagArray, const QString&> values[] = {
            {{0x0008, 0x0060}, data.Modality},
            {{0x0008, 0x0070}, data.Manufacturer},
            {{0x0008, 0x0080}, data.InstitutionName},
            {{0x0008, 0x103E}, data.SeriesDescription},
            {{0x0008, 0x1040}, data.InstitutionalDepartmentName},
            {{0x0008, 0x1050}, data.PerformingPhysiciansName},
            {{0x0008, 0x1090}, data.ManufacturersModelName},
            {{0x0018, 0x0015}, data.BodyPartExamined},
            {{0x0020, 0x000E}, data.SeriesInstanceUID}};
        for (const auto& [tag, value] : values) isComplete &= item->AddTagUnicode(tag, value, m_characterSet);
        item->AddTag(0x0020, 0x1002, QByteArray::number(data.NumberOfImagesInSeries));
    }
    if (!isComplete)
        TLogger::getInstance()->LogError("A text does not fit the report's character set",
                                         "CreatePrivateSequenceForSR2PDFConverter");
    return isComplete;
}

void TdcmSRObj::DeleteContentSequence() {
    Header.DeleteTag(contentSequence);
}

QString TdcmSRObj::GetContent(const QString& codeValue) const {
    const TdcmHdrObj* content = Header.GetObject(contentSequence).sequence;
    for (int i = 1; content && i <= content->ItemsCount(); ++i) {
        const TdcmHdrObj& item = *content->GetSequenceItem(i);
        const TdcmHdrObj* code = item.GetSubSequenceItem(conceptName, 1);
        if (!code || code->ReadTagValue(codeValueTag) != codeValue) continue;
        // A matching item of another type, such as COMPOSITE, does not end the search; a later one
        // with the same code can still supply the text.
        const QString type = item.ReadTagValue(valueTypeTag);
        if (type == "TEXT") return item.ReadTagValue(textValue);
        if (type == "PNAME") return item.ReadTagValue(personName);
    }
    return {};
}

TCompletionFlag TdcmSRObj::CompletionFlag() const {
    const QString flag = Header.ReadTagValue(completionTag);
    // A missing or unknown flag reads as CF_Invalid, which SetCompletionFlag ignores, so writing
    // back what was read never overwrites an unknown text.
    return flag == "PARTIAL" ? CF_Partial : flag == "COMPLETE" ? CF_Complete : CF_Invalid;
}

void TdcmSRObj::SetCompletionFlag(TCompletionFlag flag) {
    if (flag != CF_Invalid) Header.AddTag(completionTag, flag == CF_Complete ? "COMPLETE" : "PARTIAL");
}

TVerificationFlag TdcmSRObj::VerificationFlag() const {
    const QString flag = Header.ReadTagValue(verificationTag);
    return flag == "UNVERIFIED" ? VF_Unverified : flag == "VERIFIED" ? VF_Verified : VF_Invalid;
}

void TdcmSRObj::SetVerificationFlag(TVerificationFlag flag) {
    if (flag != VF_Invalid) Header.AddTag(verificationTag, flag == VF_Verified ? "VERIFIED" : "UNVERIFIED");
}

bool TdcmSRObj::SaveFile(const QString& fileName) {
    // The file meta information repeats class and instance of the dataset. It is filled in at each
    // save, so that the instance UID follows (0008,0018) as it is now. The transfer syntax is
    // Explicit VR Little Endian.
    Header.AddTag({0x0002, 0x0002}, basicTextReport);
    Header.AddTag({0x0002, 0x0003}, Header.ReadTagValueAsANSIString({0x0008, 0x0018}));
    Header.AddTag({0x0002, 0x0010}, "1.2.840.10008.1.2.1");
    Header.AddTag({0x0002, 0x0012}, ImplementationClassUid().toLatin1());
    Header.AddTag({0x0002, 0x0013}, ImplementationVersionName);
    Header.SetWriteWithPreamble(true);
    const bool isSaved = Header.SaveAsDicom(fileName);
    if (!isSaved) TLogger::getInstance()->LogError("Could not save " + fileName);
    return isSaved;
}

bool RenderSRToHtml(const QString& reportFile, const QString& htmlFile) {
    return TDICOM::GetInstance()->ConvertSR2HtmlFile(reportFile, htmlFile, {}, 62, 164);
}

void ConvertSRToHtmlFile(const QString& reportFile, const QString& htmlFile, const QString& tempDir) {
    const auto log = [](const QString& message) {
        TLogger::getInstance()->LogError(message, "Structured Report");
    };
    const DatasetPtr dataset = NewDataset();
    if (!dataset || !dataset->LoadFile(reportFile.toStdU16String().c_str()))
        return log("Could not load " + reportFile);
    if (!CreateDirectoryLogged(tempDir)) return log("Could not create " + tempDir);

    // The copy gets a folder of its own, since among images it would count as a second report.
    const QTemporaryDir folder(tempDir + "/report-XXXXXX");
    // QTemporaryDir deletes the folder when the function returns, so the rendering has to finish
    // before that.
    const QString unicodeFile = folder.filePath("UnicodeSR.dcm");
    // Each step runs only if the one before succeeded; isUnicode thus means that the UTF-8 copy
    // was written.
    const bool isUnicode = folder.isValid() && dataset->ConvertToUtf8() &&
                           dataset->SaveFile(unicodeFile.toStdU16String().c_str(), -1, 1, 3, 0, 0, 0);
    if (isUnicode) {
        // Names are changed in the copy alone; the report file keeps its own.
        TdcmHdrObj copy(unicodeFile);
        keepNamesAsTheyRead(copy);
        copy.SetWriteWithPreamble(true);
        copy.SaveAsDicom(unicodeFile);
    }
    if (!isUnicode)
        log("Unicode Conversion of" + reportFile + " failed. This might result in an unreadable HTML file.");
    if (!RenderSRToHtml(isUnicode ? unicodeFile : reportFile, htmlFile))
        log("HTML Conversion of " + reportFile + " failed.");
}
