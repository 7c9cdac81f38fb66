#pragma once

#include <QString>
#include <vector>

#include "dicom/DcmHdrObj.h"

enum TCompletionFlag { CF_Invalid, CF_Partial, CF_Complete };
enum TVerificationFlag { VF_Invalid, VF_Unverified, VF_Verified };
enum TContentValueType {
    VT_Invalid,
    VT_Text,
    VT_Code,
    VT_Num,
    VT_DateTime,
    VT_Date,
    VT_Time,
    VT_UIDRef,
    VT_PName,
    VT_SCoord,
    VT_TCoord,
    VT_Composite,
    VT_Image,
    VT_Waveform,
    VT_Container,
    VT_ByReference
};
enum TRelationshipType {
    RT_Contains,
    RT_HasObsContext,
    RT_HasAcqContext,
    RT_HasConceptMod,
    RT_HasProperties,
    RT_inferredFrom,
    RT_selectedFrom
};

struct TVerifyingObserverRecord {
    QString VerifyingObserverName, VerifyingOrganization, VerificationDateTime;
};

/// What a report says about a series on which it is based.
struct TExtendedSRItem {
    QString Modality, Manufacturer, InstitutionName, SeriesDescription, InstitutionalDepartmentName,
        PerformingPhysiciansName, ManufacturersModelName, BodyPartExamined, SeriesInstanceUID;
    int NumberOfImagesInSeries = 0;

    bool IsEmpty() const;
};

/// A written report as a Basic Text SR object: a container "Report" whose items hold texts and names, each
/// under a coded concept.
class TdcmSRObj : public TdcmBaseObj {
public:
    /// Reads the report when the file exists; otherwise it is empty: call InitializeDataset.
    explicit TdcmSRObj(const QString& fileName = {});

    TdcmHdrObj Header;

    void InitializeDataset();
    /// Sets the character set of the texts, and converts those that the report holds already. False, with
    /// nothing changed, when one of them does not fit.
    bool SetCharacterSet(const QString& characterSet);
    void SetSeriesNumber(int number);

    /// False when a text does not fit the character set. An empty meaning is taken from the table of codes.
    bool AddContent(const QString& codeMeaning, const QString& codeValue, const QString& content,
                    TContentValueType valueType, TRelationshipType relationship);
    bool AddVerifyingObserverSequence(const TVerifyingObserverRecord& data);
    /// Takes patient and study from an image, and keeps nothing of former ones.
    bool AssignStudyLevelTags(const TdcmHdrObj& dataset);
    bool CreatePrivateSequenceForSR2PDFConverter(const std::vector<TExtendedSRItem>& series);
    void DeleteContentSequence();
    /// Text or name of the first item with this code; empty when there is none.
    QString GetContent(const QString& codeValue) const;

    TCompletionFlag CompletionFlag() const;
    void SetCompletionFlag(TCompletionFlag flag);
    TVerificationFlag VerificationFlag() const;
    void SetVerificationFlag(TVerificationFlag flag);

    /// False, with a line in the log, when the file could not be written.
    bool SaveFile(const QString& fileName);

private:
    bool WriteConceptName(TdcmHdrObj& item, const QString& codeValue, const QString& codeMeaning);

    QString m_characterSet;
};

/// Coding scheme and meaning of a code; false, and the scheme "Unknown", when the table lacks it.
bool LookupCode(const QString& codeValue, QString& scheme, QString& meaning);

/// Writes the report as an HTML page. Failures are logged and leave no page. `tempDir` is made when missing;
/// nothing stays there.
void ConvertSRToHtmlFile(const QString& reportFile, const QString& htmlFile, const QString& tempDir);
bool RenderSRToHtml(const QString& reportFile, const QString& htmlFile);
