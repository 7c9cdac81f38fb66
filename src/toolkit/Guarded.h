#pragma once

#include <exception>

#include "toolkit/Logging.h"

/// Runs the work of an export. An exception is logged and gives an empty result, since none may leave the
/// module.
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
