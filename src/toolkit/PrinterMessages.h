#pragma once

#include <optional>

#include "toolkit/Association.h"

/// What a film printer is asked over an association, one message after the other. What it reports of itself
/// in between, such as missing film, is acknowledged and no more.
class PrinterMessages {
public:
    static const std::vector<Association::Context> contexts;

    struct Answer {
        std::uint16_t status = 0;
        std::string comment;                 ///< the printer's own words on the status; mostly none
        std::string instance;                ///< of what was created
        std::unique_ptr<DcmDataset> values;  ///< null when it sends none
    };

    PrinterMessages(Request& request, Association& association)
        : m_request(request), m_association(association) {}

    /// All give nothing when no answer came; the request then knows why.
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
