#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmnet/diutil.h>

#include <string>

/// The parameters of an association, or a command, as a text of several lines for the log.
inline std::string messageText(T_ASC_Parameters* parameters, ASC_associateType type) {
    OFString text;
    return ASC_dumpParameters(text, parameters, type).c_str();
}

inline std::string messageText(T_DIMSE_Message& message, DIMSE_direction direction) {
    OFString text;
    return DIMSE_dumpMessage(text, message, direction).c_str();
}
