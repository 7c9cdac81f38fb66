#pragma once

#include <exception>

#include "toolkit/Logging.h"

/// For exports: no exception may leave the module.
template <typename Work>
auto guarded(Work work) -> decltype(work()) {
    try {
        return work();
    } catch (const std::exception& error) {
        OFLOG_ERROR(Logging::dicom(), error.what());
        return {};
    }
}

template <typename Object>
Object* create() {
    return guarded([] { return new Object; });
}
