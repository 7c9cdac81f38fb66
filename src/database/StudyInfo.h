#pragma once

#include <QDateTime>
#include <QList>
#include <QString>
#include <QStringList>
#include <optional>
#include <variant>

#include "dicom/PatientIdentity.h"

/// The study list: plain rows that the study database, the network client, the folder scan and the DICOMDIR
/// reader fill, and that browser, viewer, sending and disc export read. Rows are values: assignment copies
/// all of them, and an empty text means that the value is absent. Dates are "yyyymmdd" or texts in the local
/// short form, and times likewise; StudyDay and the like return them as values.

/// Order of the images of a series.
enum TSortDCMImage {
    stNone,
    stInstanceNo,
    stAquisitionNo,
    stInstanceTime,
    stSlicePos,
    stRevInstanceNo,
    stRevInstanceTime,
    stRevSlicePos
};

/// Mix: only some series of the study are ticked.
enum class TriStateCheck { Unchecked, Checked, Mix };

/// One image, or one file of several frames.
struct TImageInfo {
    QString ImageDate, ImageTime;
    QString ImageNumber;
    QString AcqDate, AcqTime, AcqNumber;
    QString SopInstUID, SopClassUID;
    QString SeriesNumber, SerInstUID, StudyInstUID;
    QString SliceLocation;
    QString ImageType;
    QString NumberOfFrames;
    QString EchoTime, RepetitionTime, EchoNumber;
    QString DiffusionBValue, DiffusionGradientOrientation;
    QString TemporalPositionIdentifier, TriggerTime;
    QString ImgFilename;  ///< full path
    QString ImOrPat, ImPosPat;
    bool Compressed = false;

    void Clear() { *this = {}; }
    void CopyFrom(const TImageInfo& Source) { *this = Source; }
    bool operator==(const TImageInfo&) const = default;
};

struct TSeriesInfo {
    QString SerDesc;
    QString SerDate, SerTime;
    QString BodyPart;
    QString InstitutionName;
    QString NumberOfFiles;
    QString SeriesNumber;
    QString SerModality;
    QString ProtocolName;
    QString PatPosition;
    QString SerInstUID, StudyInstanceUID, FrameOfRefUID;
    bool Checked = false;
    QList<TImageInfo> Images;

    void Clear() { *this = {}; }
    void CopyFrom(const TSeriesInfo& Source) { *this = Source; }
    /// Sorts by instance number. Images without one come first, equal numbers keep their order.
    void SortImages();
    bool operator==(const TSeriesInfo&) const = default;
};

/// Whether the storage server takes a study's images.
enum class Readable { Yes, UnknownClass, UnknownSyntax };

struct TStudyInfo {
    QString PatientName, PatientID, PatientAge, PatientSex, PatientBD;
    QString StudyDate, StudyTime;
    QString StudyID, StudyDescription, StudyInstanceUID;
    QString InstitutionName, PhysiciansName;
    QString Modalities;  ///< joined by "\"
    QString NumberOfFiles;
    QString AccessionNumber;
    QString RegistrationDate;
    QString Server;  ///< where the row comes from; "Filesystem" for files and discs
    TriStateCheck Checked = TriStateCheck::Unchecked;
    int Image = 0;       ///< free for the code that makes the row
    bool Local = false;  ///< the study is in the local database, wherever the row comes from
    int Level = 0;       ///< free for the code that makes the row
    QString ServerAET, ServerIP, ServerPort;
    bool Locked = false;
    bool Read = false;
    bool PresState = false;
    bool Partial = false;  ///< not all images of the study are here
    /// Damaged images of a folder or disc, which are left out. Of some only the file name is known.
    QList<TImageInfo> Damaged;
    Readable IsReadable = Readable::Yes;
    QList<TSeriesInfo> Series;

    void Clear() { *this = {}; }
    void CopyFrom(const TStudyInfo& Source) { *this = Source; }
    bool operator==(const TStudyInfo&) const = default;

    /// Dates and times as values, in whatever form the texts are. Nothing for a text that is no date or time.
    std::optional<QDate> StudyDay() const;
    std::optional<QDate> BirthDay() const;
    std::optional<QTime> StudyClock() const;

    PatientIdentity Patient() const { return {PatientName, PatientID, BirthDay().value_or(QDate())}; }

    /// Ticks or clears every series as the study is; Mix leaves them alone.
    void CheckSeriesLevel();
    /// False, with StudyDateTime unchanged, when the row has no readable date.
    bool ConvertStudyDateToDateTime(QDateTime& StudyDateTime) const;
    /// Date and time as a number to sort by: days since 1899-12-30; -36522 (1 January 1800) without a date.
    double GetStudyDateTime() const;
    /// The positions of all series ("0", "1", ...), not their UIDs.
    void GetAllSerInstUIDs(QStringList& IndexList) const;
    void GetCheckedSeriesIndices(QStringList& CheckedSeriesList) const;
    /// The different body parts of the series in alphabetical order, each followed by CR LF.
    QString GetCompositeBodyParts() const;
    /// Whether the row has this sex. A row with O also fits M and F, but not the other way round.
    bool HasEqualPatientSex(const QString& Sex) const;
    /// The form in which names of different sources are compared: lower case, at most two parts.
    static QString NormalizedPatientName(const QString& PatientName);
    /// Sorts by series number, with presentation states first.
    void SortSeries();
    /// Sets Modalities and the numbers of files from the series and their images.
    void SetDerivedValues();
};

using TArrStudyInfo = QList<TStudyInfo>;

/// Values by which studies are looked up as a whole: without wildcards, not as beginnings. A study fits when
/// it has one of the values of every list that is not empty.
struct TStudyKeys {
    QStringList PatientIDs = {}, StudyInstanceUIDs = {}, AccessionNumbers = {};
};

/// An entry to sort: the key, and the row that goes with it.
struct TSISortRecord {
    std::variant<double, QString> Index;
    TStudyInfo Value;
};

enum class TShellSortType { sstSortAsString, sstSortAsInteger };

/// Operations on whole study lists.
class TStudyInfoHelper {
public:
    TStudyInfoHelper() = delete;

    static void CopyArray(const TArrStudyInfo& InArray, TArrStudyInfo& OutArray, bool AppendArray);
    /// Appends the rows whose study MergedStudies did not hold before the call.
    static void MergeStudyInfoArrays(const TArrStudyInfo& InStudies, TArrStudyInfo& MergedStudies);
    /// Appends one row for each patient of InArray, with name, ID, sex and birth date only.
    static void FilterPatientLevel(const TArrStudyInfo& InArray, TArrStudyInfo& outArray);
    /// Positions of the ticked rows as decimal texts, each study once.
    static void FindCheckedStudies(QStringList& SelNodes, const TArrStudyInfo& Studies);
    static void GetCheckedFilenames(const TArrStudyInfo& StudyInfoArray, QStringList& lOut);
    static void UncheckAllStudies(TArrStudyInfo& InputArray);
    /// Ticks exactly these studies. An empty list changes nothing.
    static void SelectStudies(TArrStudyInfo& AllStudies, const QStringList& ToBeSelected);
    /// Sorts in ascending order. Throws std::invalid_argument when a key is to be compared as integer and is
    /// none.
    static void ShellSort(QList<TSISortRecord>& Arr,
                          TShellSortType ShellSortType = TShellSortType::sstSortAsString);
    /// Sorts the newest study first, and rows without a date last.
    static void SortByDescendingDateTime(TArrStudyInfo& InputArray);
};
