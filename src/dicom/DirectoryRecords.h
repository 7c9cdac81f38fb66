#pragma once

#include <functional>
#include <tuple>

#include "dicom/DcmHdrObj.h"

/// Fills the directory records of one DICOM object. Texts are copied as they are stored, together with their
/// character set. What a record must have and the object lacks is invented, with a warning; what cannot be
/// invented is an error.
class DirectoryRecords {
public:
    using Report = std::function<void(const QString& message)>;
    /// The object gains a Transfer Syntax UID when it has none. `warn` gets warnings, `refuse` errors.
    DirectoryRecords(TdcmHdrObj& dataset, Report warn, Report refuse)
        : m_dataset(dataset), m_warn(std::move(warn)), m_refuse(std::move(refuse)) {}

    void FillPatient(TdcmHdrObj& record, const QString& patientId);
    void FillStudy(TdcmHdrObj& record);
    /// When the study was made, as far as one object tells. A study's record gets the smallest moment of all
    /// its objects: that from the best source, and among equal sources the earliest.
    struct StudyMoment {
        enum Source { Study, Device, Creation, Now } source = Now;
        QByteArray date, time;
        bool operator<(const StudyMoment& other) const {
            return std::tie(source, date, time) < std::tie(other.source, other.date, other.time);
        }
    };
    StudyMoment MomentOfStudy() const;
    static void WriteMoment(TdcmHdrObj& record, const StudyMoment& moment);
    void FillSeries(TdcmHdrObj& record);
    /// `referencedFileId` is the path below the folder of the directory, its parts joined by "\".
    void FillImage(TdcmHdrObj& record, const QString& referencedFileId);

private:
    void Begin(TdcmHdrObj& record, const QByteArray& type);
    void Copy(TdcmHdrObj& record, TTagArray tag);
    bool IsEmpty(TTagArray tag) const { return m_dataset.ReadTagValue(tag).isEmpty(); }
    StudyMoment Moment(StudyMoment::Source source, TTagArray date, TTagArray time) const;
    void CopyOr(TdcmHdrObj& record, TTagArray tag, const QByteArray& value, const QString& warning);
    void Reference(TdcmHdrObj& record, TTagArray tag, TTagArray source, const QString& name,
                   const QString& target);
    void FillFileId(TdcmHdrObj& record, const QString& referencedFileId);
    void FillKey(TdcmHdrObj& record, TTagArray tag, int otherwise);
    void FillReportKeys(TdcmHdrObj& record);

    TdcmHdrObj& m_dataset;
    Report m_warn, m_refuse;
};
