#pragma once

#include <mutex>
#include <string>

#include "platform/Module.h"
#include "registration/wendrel_api.h"

class DcmItem;

namespace Server {

/// The registration module, which enters stored files in the viewer's study database.
class DcmDatabase {
public:
    /// Throws std::runtime_error when the module or its export is missing.
    DcmDatabase();

    /// Enters a stored file; known rows do not change. Throws std::runtime_error on failure. From any thread.
    void RegisterFile(DcmItem* dataset, const std::string& fileName, const std::string& transferSyntaxUID,
                      const std::string& callingAETitle);

private:
    Module m_module;
    RegimageFunction m_regimage;
    std::mutex m_mutex;  ///< the module takes one call at a time
};

}  // namespace Server
