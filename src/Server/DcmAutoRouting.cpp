#include "Server/DcmAutoRouting.h"

// Nothing is forwarded: a configuration that wants it does not start.

DcmAutoRouting* DcmAutoRouting::GetInstance() {
    static DcmAutoRouting instance;
    return &instance;
}

void DcmAutoRouting::ReleaseInstance() {}
bool DcmAutoRouting::Init(const DcmConfiguration&, const std::string&, const std::string&,
                          const std::string&) {
    return false;
}
bool DcmAutoRouting::Start() {
    return false;
}
bool DcmAutoRouting::Stop() {
    return true;
}
bool DcmAutoRouting::IsEnabled() const {
    return false;
}
bool DcmAutoRouting::RegisterAssociation(uint32_t, const std::string&) {
    return false;
}
bool DcmAutoRouting::AddFile(uint32_t, const std::string&) {
    return false;
}
bool DcmAutoRouting::AssociationFinished(uint32_t) {
    return false;
}
