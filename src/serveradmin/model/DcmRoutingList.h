#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcxfer.h>

#include <cstdint>
#include <string>
#include <vector>

/// A rule: what one sender stores is sent to one destination, in one transfer syntax.
struct DcmRoutingRule {
    std::string filteraet;  ///< calling AE title of the sender
    std::string aetitle;    ///< AE title of the destination
    std::string host;
    uint16_t port = 0;
    E_TransferSyntax syntax = EXS_LittleEndianImplicit;  ///< one of GetRoutingTransferSyntaxes

    bool operator==(const DcmRoutingRule&) const = default;
};

/// The routing rules in the order in which they were added, and the settings that hold for all of them.
class DcmRoutingList {
public:
    std::vector<DcmRoutingRule> rules;
    bool multithreaded = true;
    int maxassociations = 25;
    int retries = 3;
    int waittime = 30;  ///< seconds before a failed routing is tried again

    /// False, with the reason in GetError, when an AE title has not 1 to 16 bytes, the host is empty, or a
    /// rule for the same two AE titles exists.
    bool AddRule(const std::string& filteraet, const std::string& aetitle, const std::string& host,
                 uint16_t port, E_TransferSyntax syntax);
    /// Why AddRule last refused a rule.
    const std::string& GetError() const { return m_error; }
    /// Removes the rules; the settings stay.
    void Clear() { rules.clear(); }

    /// Replaces the rules of `target` by those for this calling AE title; its settings stay. False when there
    /// are none.
    bool GetRoutingEntries(const std::string& callingAETitle, DcmRoutingList& target) const;

    void SetMultithreaded(bool value) { multithreaded = value; }
    void SetMaxAssociations(int value) { maxassociations = value; }
    void SetRetries(int value) { retries = value; }
    void SetWaittime(int value) { waittime = value; }

    /// Compares rules and settings, not the error text.
    bool operator==(const DcmRoutingList& other) const;

private:
    bool refuse(const std::string& error);

    std::string m_error;
};

/// The transfer syntaxes that rules may use, in the order in which people choose from them.
const std::vector<E_TransferSyntax>& GetRoutingTransferSyntaxes();
bool IsRoutingTransferSyntax(E_TransferSyntax syntax);
/// The transfer syntax with this UID or toolkit's name; EXS_Unknown when there is none.
E_TransferSyntax TransferSyntaxFromText(const std::string& text);
std::string TransferSyntaxName(E_TransferSyntax syntax);
