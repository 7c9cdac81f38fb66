#pragma once

#include <cstdint>
#include <string>

class DcmConfiguration;

/// Forwards what the storage server receives to further DICOM nodes, by the rules of the configuration. There
/// is one object in the process, made by the first GetInstance. The storage server drives it: associations
/// and their files are announced from the associations' threads, the rest from the server's.
class DcmAutoRouting {
public:
    static DcmAutoRouting* GetInstance();
    /// Frees the object, after Stop.
    static void ReleaseInstance();

    /// Takes settings and rules over.
    bool Init(const DcmConfiguration& configuration, const std::string& productName,
              const std::string& productVersion, const std::string& fileVersion);
    bool Start();
    bool Stop();
    bool IsEnabled() const;

    /// Before the first command of an association that can store something.
    bool RegisterAssociation(uint32_t id, const std::string& callingAETitle);
    /// After each stored object; an empty path is refused.
    bool AddFile(uint32_t id, const std::string& path);
    /// When the association has ended: its files may go.
    bool AssociationFinished(uint32_t id);
};
