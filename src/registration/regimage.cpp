/*
 * Registers a single file through the process's StudyRegistry. The first call opens the database
 * with the folders from the server's settings; each call adds three header values to the caller's
 * data and enters the result as a batch of one.
 */
#include "core/Logger.h"
#include "core/ServerSettings.h"
#include "dicom/DcmHdrObj.h"
#include "platform/Folders.h"
#include "registration/wendrel_api.h"

// Implements RegimageFunction, for programs that register one file at a time.

namespace {

void openDatabase(StudyRegistry& registry) {
    TServerSettings settings(Folders::database(), Folders::server() + "server.xml", Folders::server());
    settings.ReadServerConfig();
    const char16_t* const problem = registry.Open(settings.DatabaseDir.toStdU16String().c_str(),
                                                  settings.ImageBoxDir.toStdU16String().c_str());
    if (problem) throw std::runtime_error(QString::fromUtf16(problem).toStdString());
}

bool registerFile(const DcmRegistrationData& data) {
    // Runs once. If opening throws, the variable stays uninitialised and the next call tries
    // again.
    static StudyRegistry& registry = [&]() -> StudyRegistry& {
        openDatabase(*studyRegistry());
        return *studyRegistry();
    }();
    const TdcmHdrObj header(QString::fromUtf16(data.fileName));
    const auto text = [&](quint16 group, quint16 element) {
        return header.ReadTagValue({group, element}).toStdU16String();
    };
    // These strings own the texts that object points to, so they must live until Enter returns.
    const std::u16string studyId = text(0x0020, 0x0010), date = text(0x0008, 0x0022),
                         time = text(0x0008, 0x0032);
    DcmStoredObject object{data, studyId.c_str(), date.c_str(), time.c_str(), false, {}};
    DcmStoredObject* const objects[] = {&object};
    registry.Enter(objects, 1);
    // OtherPatient is a success too, since the rows were entered.
    return object.entry == DcmEntry::Entered || object.entry == DcmEntry::OtherPatient;
}

}  // namespace

extern "C" __attribute__((visibility("default"))) std::uint8_t regimage(const DcmRegistrationData* data) {
    // No exception may leave a function with a C interface.
    try {
        return registerFile(*data);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("regimage", e);
        return 0;
    }
}
