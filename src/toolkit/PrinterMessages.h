#pragma once

#include <optional>

#include "toolkit/Association.h"

/// Sends a film printer one message after the other and returns its answers. What the printer reports in
/// between, such as missing film, is only acknowledged.
class PrinterMessages {
public:
    static const std::vector<Association::Context> contexts;

    struct Answer {
        std::uint16_t status = 0;
        std::string comment;                 ///< the printer's own words on the status; mostly empty
        std::string instance;                ///< UID of a created object
        std::unique_ptr<DcmDataset> values;  ///< null when the printer sends none
    };

    PrinterMessages(Request& request, Association& association)
        : m_request(request), m_association(association) {}

    /// All operations return nothing when no answer came; the request then has the reason.
    std::optional<Answer> create(const char* sopClass, DcmDataset& values);
    std::optional<Answer> set(const char* sopClass, const std::string& instance, DcmDataset& values);
    std::optional<Answer> get(const char* sopClass, const std::string& instance);
    std::optional<Answer> act(const char* sopClass, const std::string& instance, std::uint16_t action);
    std::optional<Answer> remove(const char* sopClass, const std::string& instance);

private:
    std::optional<Answer> exchange(T_DIMSE_Message& request, DcmDataset* values = nullptr);
    bool acknowledge(const T_DIMSE_N_EventReportRQ& event);

    Request& m_request;
    Association& m_association;
};
