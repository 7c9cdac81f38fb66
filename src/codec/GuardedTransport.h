#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmnet/dcmlayer.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>

/// Follows the bytes of an association and measures its command sets. Good ones have some hundred bytes;
/// DCMTK parses them by recursion, so that a long one full of nested items would end the whole process.
class CommandWatch {
public:
    static constexpr std::uint64_t longestCommand = 16 * 1024;

    /// Takes the next bytes received. False as soon as a command set is too long.
    bool pass(const unsigned char* bytes, std::size_t size);

private:
    void readHeader();

    /// The header of the present PDU or fragment: six bytes for both.
    std::array<unsigned char, 6> m_header = {};
    std::size_t m_headerBytes = 0;
    std::uint64_t m_pduLeft = 0;       ///< bytes of the data PDU after the present fragment
    std::uint64_t m_contentLeft = 0;   ///< bytes left of the present fragment, or of another PDU
    std::uint64_t m_commandBytes = 0;  ///< bytes of the present command set so far
    bool m_isCommand = false, m_isLast = false;
};

/// Plain connections that end as soon as the peer sends a command set that is too long, and some two minutes
/// after the peer has vanished without a word. Every network of the suite uses this layer:
///     ASC_setTransportLayer(network, &layer, 0);
class GuardedTransportLayer : public DcmTransportLayer {
public:
    /// `isGivenUp` is asked once a second while the peer sends or takes nothing; true ends the connection.
    /// `isCancelled` is asked while the peer takes nothing; true ends the connection after 5 such seconds.
    /// Empty functions count as false.
    explicit GuardedTransportLayer(std::function<bool()> isGivenUp = {},
                                   std::function<bool()> isCancelled = {})
        : m_isGivenUp(std::move(isGivenUp)), m_isCancelled(std::move(isCancelled)) {}
    DcmTransportConnection* createConnection(DcmNativeSocketType openSocket, OFBool useSecureLayer) override;

private:
    std::function<bool()> m_isGivenUp, m_isCancelled;
};
