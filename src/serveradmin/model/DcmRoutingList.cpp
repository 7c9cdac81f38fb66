/*
 * Keeps the rules that tell to which hosts images from a sender are forwarded, and names the
 * transfer syntaxes allowed for them. AddRule checks a rule before storing it, and
 * GetRoutingEntries picks the rules for one sender. The syntax functions turn text into a DCMTK
 * value and test it, which the reading of the configuration does before it calls AddRule.
 */
#include "serveradmin/model/DcmRoutingList.h"

#include <QByteArray>
#include <algorithm>

namespace {

std::string trimmed(const std::string& text) {
    return QByteArray::fromStdString(text).trimmed().toStdString();
}

bool isAETitle(const std::string& text) {
    return !text.empty() && text.size() <= 16;
}

}  // namespace

bool DcmRoutingList::AddRule(const std::string& filteraet, const std::string& aetitle,
                             const std::string& host, uint16_t port, E_TransferSyntax syntax) {
    // Blanks at the ends belong to no title, and would make a rule that never applies.
    const DcmRoutingRule added{trimmed(filteraet), trimmed(aetitle), trimmed(host), port, syntax};
    if (!isAETitle(added.filteraet))
        return refuse("CONFIG: FilterAET '" + filteraet + "' not valid (skip routing entry)");
    if (!isAETitle(added.aetitle))
        return refuse("CONFIG: AET '" + aetitle + "' not valid (skip routing entry)");
    if (added.host.empty()) return refuse("CONFIG: IP '' not valid (skip routing entry)");
    // Only the pair of titles counts, so a second rule with another host or port is still refused,
    // while one sender may have several targets.
    for (const DcmRoutingRule& rule : rules)
        if (rule.filteraet == added.filteraet && rule.aetitle == added.aetitle)
            return refuse("CONFIG: Doubled routing entry for FilterAET=" + added.filteraet +
                          " - AET=" + added.aetitle + " (skip routing entry)");
    rules.push_back(added);
    return true;
}

bool DcmRoutingList::refuse(const std::string& error) {
    m_error = error;
    return false;
}

bool DcmRoutingList::GetRoutingEntries(const std::string& callingAETitle, DcmRoutingList& target) const {
    // The target must be another list than this one, or the rules would be gone before the search.
    target.Clear();
    // The comparison is exact and the stored title is trimmed, so pass a title without blanks at
    // its ends.
    for (const DcmRoutingRule& rule : rules)
        if (rule.filteraet == callingAETitle) target.rules.push_back(rule);
    return !target.rules.empty();
}

bool DcmRoutingList::operator==(const DcmRoutingList& other) const {
    return rules == other.rules && multithreaded == other.multithreaded &&
           maxassociations == other.maxassociations && retries == other.retries && waittime == other.waittime;
}

const std::vector<E_TransferSyntax>& GetRoutingTransferSyntaxes() {
    static const std::vector<E_TransferSyntax> syntaxes = {
        EXS_LittleEndianImplicit, EXS_LittleEndianExplicit, EXS_BigEndianExplicit, EXS_JPEGProcess1,
        EXS_JPEGProcess2_4,       EXS_JPEGProcess14SV1,     EXS_RLELossless,       EXS_JPEGLSLossless,
        EXS_JPEGLSLossy,          EXS_JPEG2000LosslessOnly, EXS_JPEG2000};
    return syntaxes;
}

bool IsRoutingTransferSyntax(E_TransferSyntax syntax) {
    const std::vector<E_TransferSyntax>& syntaxes = GetRoutingTransferSyntaxes();
    return std::find(syntaxes.begin(), syntaxes.end(), syntax) != syntaxes.end();
}

E_TransferSyntax TransferSyntaxFromText(const std::string& text) {
    // Text that DCMTK does not know gives EXS_Unknown, which IsRoutingTransferSyntax rejects.
    return DcmXfer(text.c_str()).getXfer();
}

std::string TransferSyntaxName(E_TransferSyntax syntax) {
    return DcmXfer(syntax).getXferName();
}
