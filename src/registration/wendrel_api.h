#pragma once

#include <cstddef>
#include <cstdint>

class IDcmDataset;

/// The interface of the module Wendrel, which enters stored files in the study database. Needs neither Qt nor
/// DCMTK.

/// A stored file and what its header says: zero-ended UTF-16 texts, none null, valid during the call only.
/// A missing value is the empty text; several values are joined by "\".
struct DcmRegistrationData {
    const char16_t* fileName;
    const char16_t* transferSyntaxUid;
    const char16_t* callingAeTitle;
    const char16_t* patientId;
    const char16_t* patientName;
    const char16_t* patientBirthDate;
    const char16_t* patientSex;
    const char16_t* studyInstanceUid;
    const char16_t* studyDate;
    const char16_t* studyTime;
    const char16_t* referringPhysicianName;
    const char16_t* accessionNumber;
    const char16_t* studyDescription;
    const char16_t* institutionName;
    const char16_t* seriesInstanceUid;
    const char16_t* seriesNumber;
    const char16_t* modality;
    const char16_t* seriesDate;
    const char16_t* seriesTime;
    const char16_t* seriesDescription;
    const char16_t* patientPosition;
    const char16_t* bodyPartExamined;
    const char16_t* manufacturer;
    const char16_t* frameOfReferenceUid;
    const char16_t* sopClassUid;
    const char16_t* sopInstanceUid;
    const char16_t* acquisitionNumber;
    const char16_t* instanceNumber;
    const char16_t* instanceCreationDate;
    const char16_t* instanceCreationTime;
    const char16_t* echoNumbers;
    const char16_t* numberOfFrames;
    const char16_t* sliceLocation;
    const char16_t* imageOrientationPatient;
    const char16_t* imagePositionPatient;
    const char16_t* imageType;
    const char16_t* echoTime;
    const char16_t* repetitionTime;
    const char16_t* diffusionBValue;
    const char16_t* diffusionGradientOrientation;
    const char16_t* temporalPositionIdentifier;
    const char16_t* triggerTime;
};
static_assert(sizeof(DcmRegistrationData) == 42 * sizeof(void*));

/// Enters one file in the database of this installation's server, for programs that do this now and then.
/// Tells the running viewers without waiting for them. Returns 0 after a failure, whose reason is in the
/// system log. A file that is known already is no failure. May be called from changing threads, one at a
/// time.
using RegimageFunction = std::uint8_t (*)(const DcmRegistrationData*);

extern "C" std::uint8_t regimage(const DcmRegistrationData* data);

/// What became of an object that the server has stored.
enum class DcmEntry : std::uint8_t {
    Entered,       ///< the rows of the object are there, now or from before
    OtherPatient,  ///< entered, but the study's other images name another patient
    Refused,       ///< never possible: an invalid UID, or another study has its series or image
    Gone,          ///< the file is no longer in its place: somebody has deleted the study
    Unavailable    ///< the database cannot be written now
};

/// What became of a received file that may belong to a corrected study.
enum class DcmCorrection : std::uint8_t {
    None,     ///< nothing to correct: the file stays as it was received
    Done,     ///< the file has new content
    Refused,  ///< a document would name the patient of an anonymous study
    Lost,     ///< nobody knows any more what was corrected in the study
    Failed
};

/// A stored file with further values that the rows hold, so that the file need not be opened for them.
struct DcmStoredObject : DcmRegistrationData {
    const char16_t* studyId;
    const char16_t* acquisitionDate;
    const char16_t* acquisitionTime;
    bool isReplacement;  ///< the file replaced one with other content, so the rows follow it
    DcmEntry entry;      ///< what became of the object; Enter sets it
};

/// The study database as the storage server uses it. Files are flushed to the disc, rows are not. After a
/// crash or a power cut Settle makes the rows that are missing anew from the files.
///
/// One thread calls it; Expect, Correct and Keeps may come from others.
class StudyRegistry {
public:
    /// Opens the database in place of a former one. Null when that went well, else the reason, valid until
    /// the next call. A damaged file is put aside and replaced, as soon as no other program has it open.
    virtual const char16_t* Open(const char16_t* databaseFolder, const char16_t* imageBox) = 0;
    /// After a failed Open: whether the database is damaged.
    virtual bool IsDamaged() const = 0;
    /// The character set that the user has chosen for objects that name none; valid until the next call.
    virtual const char16_t* UnnamedCharacterSet() = 0;
    /// Brings the rows of one study into line with its files, and corrects files without rows as Correct
    /// does. False when no study is left. `workspace` is any dataset; its content is lost.
    virtual bool Settle(IDcmDataset& workspace) = 0;
    /// Call before a file gets its place. Notes on the disc that its study has to be settled after a crash.
    /// False when that is impossible.
    virtual bool Expect(const char16_t* fileName, bool isReplacement) = 0;
    /// Brings a file that has no row yet up to date when its study was corrected on this computer. The file
    /// gets the patient's new name and the study that its series was moved to. `isRefused`: another study has
    /// its series. `workspace` is any dataset; its content is lost.
    virtual DcmCorrection Correct(const char16_t* studyUid, const char16_t* seriesUid,
                                  const char16_t* fileName, bool isRefused, IDcmDataset& workspace) = 0;
    /// Whether a stored file was changed on this computer, so that no received object replaces it.
    virtual bool Keeps(const char16_t* fileName) = 0;
    /// Enters all objects in one transaction, and tells the running viewers without waiting for them. False
    /// when the database must be opened anew.
    virtual bool Enter(DcmStoredObject* const* objects, std::size_t count) = 0;
    /// Flushes all rows, and forgets what Expect has noted. Call while no file is on its way. False when it
    /// has to be tried again, as on a full disc.
    virtual bool Secure() = 0;
    /// Does what Secure does, and closes the database.
    virtual void Close() = 0;

protected:
    ~StudyRegistry() = default;
};

/// Returns the one object of the process. It stays until the process ends.
using StudyRegistryFunction = StudyRegistry* (*)();
extern "C" StudyRegistry* studyRegistry();
