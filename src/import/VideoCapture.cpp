/*
 * Finds and loads the capture module and calls its exported function with the folder; a failed
 * load is logged and ends the call.
 */
#include "import/VideoCapture.h"

#include "core/Logger.h"
#include "platform/Module.h"

bool HasVideoCapture() {
    return !Module::find("capture.dll").isEmpty();
}

void CaptureStills(const QString& folder, const QString& moduleName) {
    using Open = void (*)(const char16_t* folder);
    TLogger* log = TLogger::getInstance();
    Module module(moduleName);
    if (!module.load())
        return log->LogError("Could not load " + module.fileName() + ' ' + module.errorString(), "Import");
    const auto open = module.resolve<Open>("OpenNyCapture");
    if (!open) return log->LogError("Could not load OpenNyCapture function.", "Import");
    // The pointer belongs to the string and is valid only while folder lives unchanged.
    open(reinterpret_cast<const char16_t*>(folder.utf16()));
}
