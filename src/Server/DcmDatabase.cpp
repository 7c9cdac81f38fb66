/*
 * Hands stored DICOM objects to a study registry that is loaded from a separate library at run
 * time. RegisterFile copies the texts of a dataset into an Object and queues it with a promise.
 * One worker thread opens the registry, enters the queue in batches and answers the promises; when
 * nothing waits, it settles and later flushes. m_mutex guards the queue and the state flags, and
 * the worker releases it while it opens, enters or settles, so that callers can go on queueing.
 * The lock that Expect returns keeps flushes away for as long as the caller holds it.
 */
#include "Server/DcmDatabase.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>

#include <array>
#include <stdexcept>
#include <utility>
#include <vector>

#include "ServerLib/Loggers.h"
#include "ServerLib/TagValues.h"
#include "codec/CharacterSets.h"
#include "serveradmin/model/ServerNotices.h"
#include "toolkit/Dataset.h"

namespace Server {

namespace {

const char* const moduleName = "Wendrel.dll";
const char* const exportName = "studyRegistry";
// The first is the wait before another attempt to open, the second the quiet time before entered
// rows are flushed.
constexpr std::chrono::seconds pauseAfterFailure(1), idleTime(60);

// Pairs a text pointer of the record with the tag that fills it. Each row names its own target, so
// the order of the table does not matter.
struct Attribute {
    const char16_t* DcmStoredObject::*entry;
    DcmTagKey tag;
};

const std::array attributes = {
    Attribute{&DcmRegistrationData::patientId, DCM_PatientID},
    Attribute{&DcmRegistrationData::patientName, DCM_PatientName},
    Attribute{&DcmRegistrationData::patientBirthDate, DCM_PatientBirthDate},
    Attribute{&DcmRegistrationData::patientSex, DCM_PatientSex},
    Attribute{&DcmRegistrationData::studyInstanceUid, DCM_StudyInstanceUID},
    Attribute{&DcmRegistrationData::studyDate, DCM_StudyDate},
    Attribute{&DcmRegistrationData::studyTime, DCM_StudyTime},
    Attribute{&DcmRegistrationData::referringPhysicianName, DCM_ReferringPhysicianName},
    Attribute{&DcmRegistrationData::accessionNumber, DCM_AccessionNumber},
    Attribute{&DcmRegistrationData::studyDescription, DCM_StudyDescription},
    Attribute{&DcmRegistrationData::institutionName, DCM_InstitutionName},
    Attribute{&DcmRegistrationData::seriesInstanceUid, DCM_SeriesInstanceUID},
    Attribute{&DcmRegistrationData::seriesNumber, DCM_SeriesNumber},
    Attribute{&DcmRegistrationData::modality, DCM_Modality},
    Attribute{&DcmRegistrationData::seriesDate, DCM_SeriesDate},
    Attribute{&DcmRegistrationData::seriesTime, DCM_SeriesTime},
    Attribute{&DcmRegistrationData::seriesDescription, DCM_SeriesDescription},
    Attribute{&DcmRegistrationData::patientPosition, DCM_PatientPosition},
    Attribute{&DcmRegistrationData::bodyPartExamined, DCM_BodyPartExamined},
    Attribute{&DcmRegistrationData::manufacturer, DCM_Manufacturer},
    Attribute{&DcmRegistrationData::frameOfReferenceUid, DCM_FrameOfReferenceUID},
    Attribute{&DcmRegistrationData::sopClassUid, DCM_SOPClassUID},
    Attribute{&DcmRegistrationData::sopInstanceUid, DCM_SOPInstanceUID},
    Attribute{&DcmRegistrationData::acquisitionNumber, DCM_AcquisitionNumber},
    Attribute{&DcmRegistrationData::instanceNumber, DCM_InstanceNumber},
    Attribute{&DcmRegistrationData::instanceCreationDate, DCM_InstanceCreationDate},
    Attribute{&DcmRegistrationData::instanceCreationTime, DCM_InstanceCreationTime},
    Attribute{&DcmRegistrationData::echoNumbers, DCM_EchoNumbers},
    Attribute{&DcmRegistrationData::numberOfFrames, DCM_NumberOfFrames},
    Attribute{&DcmRegistrationData::sliceLocation, DCM_SliceLocation},
    Attribute{&DcmRegistrationData::imageOrientationPatient, DCM_ImageOrientationPatient},
    Attribute{&DcmRegistrationData::imagePositionPatient, DCM_ImagePositionPatient},
    Attribute{&DcmRegistrationData::imageType, DCM_ImageType},
    Attribute{&DcmRegistrationData::echoTime, DCM_EchoTime},
    Attribute{&DcmRegistrationData::repetitionTime, DCM_RepetitionTime},
    Attribute{&DcmRegistrationData::diffusionBValue, DCM_DiffusionBValue},
    Attribute{&DcmRegistrationData::diffusionGradientOrientation, DCM_DiffusionGradientOrientation},
    Attribute{&DcmRegistrationData::temporalPositionIdentifier, DCM_TemporalPositionIdentifier},
    Attribute{&DcmRegistrationData::triggerTime, DCM_TriggerTime},
    Attribute{&DcmStoredObject::studyId, DCM_StudyID},
    Attribute{&DcmStoredObject::acquisitionDate, DCM_AcquisitionDate},
    Attribute{&DcmStoredObject::acquisitionTime, DCM_AcquisitionTime},
};
// Stops the build when a field is added to DcmRegistrationData and this table stays as it is. The
// 42 rows ask for 42 pointers, which are 336 bytes where a pointer has 8.
static_assert(attributes.size() * sizeof(const char16_t*) == sizeof(DcmRegistrationData));

}  // namespace

// An object with the texts that its record points to.
struct DcmDatabase::Object {
    // The braces set every pointer to null until RegisterFile fills it.
    DcmStoredObject record{};
    // Three more than the attributes, for file name, transfer syntax and calling AE title: 42 + 3
    // = 45. The array must not become a growing vector, since short strings hold their characters
    // inside themselves and the record's pointers would break when they move.
    std::array<std::u16string, attributes.size() + 3> texts;
    std::promise<DcmEntry> entry;
};

// Throws when the library or its function is missing. A database that cannot be opened does not
// throw here, as the worker opens it later and leaves the reason for GetProblem. The thread starts
// last, because run() needs m_registry.
DcmDatabase::DcmDatabase(const std::string& databaseFolder, const std::string& imageBox)
    : m_databaseFolder(CharacterSets::utf16(databaseFolder)),
      m_imageBox(CharacterSets::utf16(imageBox)),
      m_module(moduleName) {
    if (!m_module.load())
        throw std::runtime_error(std::string("failed to load ") + moduleName + " (" +
                                 m_module.errorString().toStdString() + ")");
    const auto registry = m_module.resolve<StudyRegistryFunction>(exportName);
    if (!registry)
        throw std::runtime_error(std::string("database function ") + exportName + " not found in " +
                                 moduleName);
    m_registry = registry();
    m_thread = std::thread([this] {
        run();
        dcmtk::log4cplus::threadCleanup();
    });
}

DcmDatabase::~DcmDatabase() {
    {
        // Set under the mutex, or the worker could miss the change between testing the flag and
        // going to sleep. It still answers all waiting objects before it ends, so the join can
        // take a while.
        const std::lock_guard lock(m_mutex);
        m_isEnding = true;
    }
    m_changed.notify_all();
    m_thread.join();
}

void DcmDatabase::WaitUntilSettled(std::chrono::milliseconds time) {
    std::unique_lock lock(m_mutex);
    // A failed opening ends the wait as well, so returning does not mean that the database is
    // settled.
    m_changed.wait_for(lock, time, [this] { return m_isSettled || m_hasFailed; });
}

std::string DcmDatabase::GetProblem() const {
    const std::lock_guard lock(m_mutex);
    return m_problem;
}

// Passes while the worker has not yet tried to open the database, because the problem is still
// empty then.
void DcmDatabase::checkIsOpen() const {
    if (const std::string problem = GetProblem(); !problem.empty()) throw std::runtime_error(problem);
}

DcmDatabase::OnItsWay DcmDatabase::Expect(const std::string& fileName, bool isReplacement) {
    checkIsOpen();
    // Taken before the registry is told, so that no flush can begin in between. If the call fails,
    // the exception releases it.
    OnItsWay onItsWay(m_onTheirWay);
    if (!m_registry->Expect(CharacterSets::utf16(fileName).c_str(), isReplacement))
        throw std::runtime_error("the image box cannot be written");
    return onItsWay;
}

DcmCorrection DcmDatabase::Correct(const std::string& studyUid, const std::string& seriesUid,
                                   const std::string& fileName, bool isRefused) const {
    checkIsOpen();
    Dataset workspace;
    return m_registry->Correct(CharacterSets::utf16(studyUid).c_str(),
                               CharacterSets::utf16(seriesUid).c_str(),
                               CharacterSets::utf16(fileName).c_str(), isRefused, workspace);
}

bool DcmDatabase::Keeps(const std::string& fileName) const {
    return m_registry->Keeps(CharacterSets::utf16(fileName).c_str());
}

std::future<DcmEntry> DcmDatabase::RegisterFile(DcmItem* dataset, const std::string& fileName,
                                                const std::string& transferSyntaxUID,
                                                const std::string& callingAETitle, bool isReplacement) {
    {
        const std::lock_guard lock(m_mutex);
        // Must come before the texts are read below, because it decides how texts without a named
        // character set are understood.
        followSettings();
    }
    auto object = std::make_unique<Object>();
    auto text = object->texts.begin();
    // Moves a text into the next free slot and returns the pointer from there. A pointer taken
    // before the move could be left dangling. The calls below use up exactly the 45 slots.
    const auto keep = [&](std::u16string value) {
        *text = std::move(value);
        return (text++)->c_str();
    };
    DcmStoredObject& record = object->record;
    record.fileName = keep(CharacterSets::utf16(fileName));
    record.transferSyntaxUid = keep(CharacterSets::utf16(transferSyntaxUID));
    record.callingAeTitle = keep(CharacterSets::utf16(callingAETitle));
    for (const Attribute& attribute : attributes)
        record.*attribute.entry = keep(GetTagValueW(dataset, attribute.tag));
    record.isReplacement = isReplacement;

    // Taken before the object is queued, since the worker may answer and delete it as soon as the
    // mutex is free.
    std::future<DcmEntry> entry = object->entry.get_future();
    {
        const std::lock_guard lock(m_mutex);
        m_waiting.push_back(std::move(object));
    }
    // Wakes all, because callers of WaitUntilSettled sleep on the same condition and a single
    // wake-up could go to one of them.
    m_changed.notify_all();
    return entry;
}

void DcmDatabase::followSettings() {
    CharacterSets::readUnnamedIn(CharacterSets::utf8(m_registry->UnnamedCharacterSet()));
}

void DcmDatabase::run() {
    bool isOpen = false, isSecure = true;
    std::unique_lock lock(m_mutex);
    // Each round does one thing, in this order: open, enter, settle, flush. The end waits for an
    // empty queue, but not for settling.
    while (!m_isEnding || !m_waiting.empty()) {
        followSettings();
        if (!isOpen) {
            isOpen = open(lock);
        } else if (!m_waiting.empty()) {
            // False means that the registry is no longer open, and the next round opens it again.
            isOpen = enter(lock);
            isSecure = false;
        } else if (!m_isSettled) {
            lock.unlock();
            Dataset workspace;
            // Settles one step per round, so that objects which arrive meanwhile are entered
            // before the next step. Settle returns false when nothing is left.
            const bool isDone = !m_registry->Settle(workspace);
            lock.lock();
            m_isSettled = isDone;
            m_changed.notify_all();
        } else if (m_changed.wait_for(lock, idleTime) == std::cv_status::timeout && !isSecure) {
            // Reached only after 60 seconds without a notification, and only if something was
            // entered since the last flush. A flush that fails is tried again after the next quiet
            // time.
            isSecure = secure();
        }
    }
    lock.unlock();
    if (isOpen) m_registry->Close();
}

bool DcmDatabase::open(std::unique_lock<std::mutex>& lock) {
    lock.unlock();
    const char16_t* const problem = m_registry->Open(m_databaseFolder.c_str(), m_imageBox.c_str());
    lock.lock();
    const std::string text = problem ? CharacterSets::utf8(problem) : std::string();
    // The same problem is logged and told once, however often the opening is repeated. A different
    // text is reported anew.
    if (text != m_problem && problem) {
        OFLOG_ERROR(getScpLogger(), "Study database: " << text);
        ServerNotice::Tell(
            m_registry->IsDamaged() ? ServerNotice::databaseDamaged : ServerNotice::databaseProblem,
            {QString::fromStdString(text)});
    }
    m_problem = text;
    m_hasFailed = problem != nullptr;
    // Each attempt to open makes settling start again, also after the registry was lost during an
    // entry.
    m_isSettled = false;
    m_changed.notify_all();
    if (!problem) return true;
    // Answers the callers at once instead of letting them wait for a database that may stay
    // closed.
    for (const auto& object : std::exchange(m_waiting, {})) object->entry.set_value(DcmEntry::Unavailable);
    // Only the end cuts this pause short. An object queued 0.2 seconds into it waits the other 0.8
    // seconds for the next attempt.
    m_changed.wait_for(lock, pauseAfterFailure, [this] { return m_isEnding; });
    return false;
}

// Enters all waiting objects in one transaction.
bool DcmDatabase::enter(std::unique_lock<std::mutex>& lock) {
    // Takes the whole queue at once. If 30 objects arrive while this batch is entered, they form
    // the next one together.
    const Objects objects = std::exchange(m_waiting, {});
    lock.unlock();
    std::vector<DcmStoredObject*> records;
    for (const auto& object : objects) records.push_back(&object->record);
    const bool isOpen = m_registry->Enter(records.data(), records.size());
    // The registry has left its result in each record. The local list keeps the objects and their
    // texts alive until all are answered.
    for (const auto& object : objects) object->entry.set_value(object->record.entry);
    lock.lock();
    return isOpen;
}

// Flushes the rows to the disc, so that there is less to settle after a crash. False when this has to be
// tried again, as while a file is being stored.
bool DcmDatabase::secure() {
    // Must not wait for the lock: run() holds m_mutex here, and a caller that still holds its lock
    // from Expect may need that mutex in RegisterFile, so both would stand still.
    const std::unique_lock nobody(m_onTheirWay, std::try_to_lock);
    return nobody.owns_lock() && m_registry->Secure();
}

}  // namespace Server
