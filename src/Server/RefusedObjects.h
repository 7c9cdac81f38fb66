#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>

/// Tells people of objects that the server does not store: of an association's first one at once, of all
/// together at its end. Any thread.
class RefusedObjects {
public:
    void Add(uint32_t associationId, const std::string& sender, const std::string& reason);
    void AssociationEnded(uint32_t associationId);

private:
    struct Refused {
        std::string sender, reason;
        int count = 0;
    };
    static void tell(const Refused& refused);

    std::mutex m_mutex;
    std::map<uint32_t, Refused> m_associations;
};
