/*
 * Reads and writes values that lie in the camera's memory or in an event's message. `RegisterNode`
 * works out the port, address and length, and the derived classes convert between bytes and
 * integers, floating-point numbers or text. Reading goes through `bytes`, which reuses cached
 * bytes if they are recent enough and from the same place. Writing goes through `store`, which
 * discards affected caches before it sends anything.
 */
#include "supplementary/devicedrivers/genapi/node_map/register_node.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genapi/node_map/port_node.h"

#include <algorithm>
#include <cfloat>
#include <cstring>

namespace GenApi {

using GenICam_3_1::AccessException;
using GenICam_3_1::LogicalErrorException;
using GenICam_3_1::OutOfRangeException;

std::uint64_t RegisterNode::GetAddress() const {
    const NodeFamily::Call call(*this);
    return address();
}

std::uint64_t RegisterNode::GetLength() const {
    const NodeFamily::Call call(*this);
    return length();
}

void RegisterNode::Get(void* bytes, std::size_t length) const {
    const NodeFamily::Call call(*this);
    requireReadable();
    if (length > this->length())
        throw OutOfRangeException(sentence("has no more than " + std::to_string(this->length()) + " bytes."));
    std::copy_n(this->bytes().data(), length, static_cast<std::uint8_t*>(bytes));
}

// Unlike `Get`, which can return just the first bytes, this needs the full length, because `store`
// writes exactly the bytes it gets.
void RegisterNode::Set(const void* bytes, std::size_t length) {
    const NodeFamily::Call call(*this);
    requireWritable();
    if (length != this->length())
        throw OutOfRangeException(sentence("takes " + std::to_string(this->length()) + " bytes."));
    const auto begin = static_cast<const std::uint8_t*>(bytes);
    store({begin, begin + length});
}

// The ranges exclude their ends: 4 bytes at 0x100 overlap with 2 bytes at 0x102, but not with a
// register that starts at 0x104.
void RegisterNode::clearCacheIfOverlapping(const RegisterNode& written) {
    if (m_isKnown && m_port == written.m_port && m_address < written.m_address + written.m_bytes.size() &&
        written.m_address < m_address + m_bytes.size())
        clearCache();
}

// Any access mode in the description other than "RW" and "WO" counts as read-only, including none
// at all.
EAccessMode RegisterNode::sourceAccess(Locks locks) const {
    const PortNode& port = this->port();
    if (port.access(locks) != RW)
        return NA;
    const std::string mode = textOf(Element::AccessMode);
    return mode == "RW" ? RW : mode == "WO" ? WO : RO;
}

// The `Visit` ends within this function, but the returned node remains valid because the family
// owns it.
const PortNode& RegisterNode::port() const {
    if (const auto port = dynamic_cast<const PortNode*>(&*node(textOf(Element::pPort))))
        return *port;
    throw LogicalErrorException(
        sentence("can't be used: the camera's description doesn't say where it lies."));
}

Port& RegisterNode::openPort(const PortNode& port) const {
    if (!port.port())
        throw AccessException(sentence("isn't available now."));
    return *port.port();
}

// All addresses and indexes add up. With the address 0x1000 and an index of 3, an offset of 8
// gives 0x1018; without an offset, the register's length is used, so 4 bytes give 0x100C. Negative
// numbers work too, because unsigned addition wraps around.
std::uint64_t RegisterNode::address() const {
    std::uint64_t address = 0;
    for (const Property& property : description().properties) {
        if (property.element == Element::Address || property.element == Element::pAddress) {
            address += std::uint64_t(numberOf(property).whole());
        } else if (property.element == Element::pIndex) {
            const std::int64_t offset = property.attribute.empty() ? std::int64_t(length())
                                        : family().find(property.attribute)
                                            ? node(property.attribute)->value().whole()
                                            : parsed(property.attribute).whole();
            address += std::uint64_t(numberOf(property).whole()) * std::uint64_t(offset);
        }
    }
    return address;
}

// The port's byte order matters only for registers of 4 bytes. It doesn't affect how
// `IntegerRegister::bits` numbers the bits, which depends on `isBigEndian` alone.
bool RegisterNode::areBytesBigEndian() const {
    const Port* const port = this->port().port();
    return isBigEndian() || (port && port->isBigEndian() && length() == 4);
}

std::size_t RegisterNode::length(std::size_t minLength, std::size_t maxLength) const {
    const std::int64_t length = wholeOf({Element::Length, Element::pLength}, 4);
    if (length < std::int64_t(minLength) || length > std::int64_t(maxLength))
        throw LogicalErrorException(sentence("can't be used: the camera's description gives it a length of " +
                                             std::to_string(length) + " bytes."));
    return std::size_t(length);
}

const std::vector<std::uint8_t>& RegisterNode::bytes() const {
    const PortNode& port = this->port();
    const std::uint64_t address = this->address();
    const std::size_t length = this->length();
    // The place is worked out anew on each call, because it may depend on other nodes, such as a
    // selector. Cached bytes from another place are useless.
    if (m_isKnown && liesAt(port, address, length))
        return m_bytes;

    // Stays false if reading throws, so that the resized buffer isn't mistaken for the camera's
    // bytes.
    m_isKnown = false;
    m_port = &port;
    m_address = address;
    m_bytes.resize(length);
    const bool isCachable = textOf(Element::Cachable) != "NoCache";
    // Many features are stored in the same register. If another node has already read the same bytes, use
    // them.
    const std::vector<RegisterNode*>& registers = family().registers();
    // Bytes that were read before this node's cache was cleared are too old. If it was cleared at
    // moment 7, bytes read at moment 5 are ignored, but those from moment 9 are used.
    const auto twin = std::find_if(registers.begin(), registers.end(), [&](const RegisterNode* other) {
        return other->m_isKnown && other->m_readAt > m_cacheClearedAt && other->liesAt(port, address, length);
    });
    if (isCachable && twin != registers.end()) {
        m_bytes = (*twin)->m_bytes;
        // Keep the time of the actual read, or else old bytes would seem new to the next register
        // that copies them.
        m_readAt = (*twin)->m_readAt;
    } else {
        family().readFromCamera(*this, [&] { openPort(port).read(m_bytes.data(), address, length); });
        m_readAt = family().nextMoment();
    }
    m_isKnown = isCachable;
    return m_bytes;
}

bool RegisterNode::liesAt(const PortNode& port, std::uint64_t address, std::size_t length) const {
    return m_port == &port && m_address == address && m_bytes.size() == length;
}

void RegisterNode::clearCache() {
    m_isKnown = false;
    m_cacheClearedAt = family().nextMoment();
}

// `written` compares other registers with the port, address and bytes set here, so set them before
// calling it. This node's own cache must be cleared separately, because `written` skips it.
void RegisterNode::store(std::vector<std::uint8_t> bytes) {
    clearCache();
    m_port = &port();
    m_address = address();
    m_bytes = std::move(bytes);
    // Discard the cached values before writing, because the camera may write the value and then fail to
    // respond. The written bytes aren't cached either, because cameras round values.
    family().written(*this);
    openPort(*m_port).write(m_bytes.data(), m_address, m_bytes.size());
}

// Returns the position counted from the least significant bit, and the number of bits. In a
// big-endian register of 32 bits, LSB 31 and MSB 24 become 0 and 7, which gives position 0 and 8
// bits. `Bit` serves as both ends. The swap accepts ends given in either order.
IntegerRegister::Bits IntegerRegister::bits() const {
    const unsigned all = 8 * unsigned(length(1, 8));
    const bool isSigned = textOf(Element::Sign) == "Signed";
    if (description().kind != Element::MaskedIntReg)
        return {0, all, isSigned};
    std::int64_t lowest = wholeOf({Element::Bit, Element::LSB}, 0);
    std::int64_t highest = wholeOf({Element::Bit, Element::MSB}, all - 1);
    if (std::min(lowest, highest) < 0 || std::max(lowest, highest) >= all)
        throw LogicalErrorException(sentence("can't be used: it has bits outside its register."));
    // In big-endian registers, bit 0 is the most significant bit.
    if (isBigEndian()) {
        lowest = all - 1 - lowest;
        highest = all - 1 - highest;
    }
    if (highest < lowest)
        std::swap(lowest, highest);
    return {unsigned(lowest), unsigned(highest - lowest + 1), isSigned};
}

std::uint64_t IntegerRegister::content(const std::vector<std::uint8_t>& bytes) const {
    const bool isBigEndian = areBytesBigEndian();
    std::uint64_t content = 0;
    for (std::size_t i = 0; i < bytes.size(); ++i)
        content = content << 8 | bytes[isBigEndian ? i : bytes.size() - 1 - i];
    return content;
}

// Shifting the bits to the top first drops those above them, and the shift back then extends the
// sign if there is one. For 4 bits at position 4, the content 0xF0 gives -1 if signed and 15 if
// not.
Number IntegerRegister::value() const {
    const auto [lowest, count, isSigned] = bits();
    const std::uint64_t atTop = content(bytes()) << (64 - lowest - count);
    const unsigned unused = 64 - count;
    return isSigned ? std::int64_t(atTop) >> unused : std::int64_t(atTop >> unused);
}

void IntegerRegister::assign(Number value) {
    const auto [lowest, count, isSigned] = bits();
    // With 64 bits, every integer that `Number` can hold has room, so there is nothing to check.
    if (count < 64 && (value < minimum() || maximum() < value))
        throw OutOfRangeException(
            sentence("can't be " + inWords(value) + ": the camera has no room for it."));

    // If the register can't be read, its other bits are written as 0.
    std::vector<std::uint8_t> bytes(length(1, 8));
    if (count < 8 * bytes.size() && isReadable()) {
        // Read the register again, because the camera may have changed the other bits itself.
        clearCache();
        bytes = this->bytes();
    }
    // For 4 bits at position 4, the mask is 0xF0, so writing 3 turns 0xAB into 0x3B. The mask also
    // cuts off the upper bits of negative values.
    const std::uint64_t mask = (~std::uint64_t(0) >> (64 - count)) << lowest;
    std::uint64_t content = (this->content(bytes) & ~mask) | (std::uint64_t(value.whole()) << lowest & mask);
    const bool isBigEndian = areBytesBigEndian();
    for (std::size_t i = 0; i < bytes.size(); ++i, content >>= 8)
        bytes[isBigEndian ? bytes.size() - 1 - i : i] = std::uint8_t(content);
    store(std::move(bytes));
}

Number IntegerRegister::minimum() const {
    const Bits bits = this->bits();
    return bits.isSigned ? std::int64_t(~std::uint64_t(0) << (bits.count - 1)) : std::int64_t(0);
}

// 8 bits give 255, or 127 if signed. 64 unsigned bits are limited to the highest signed integer,
// because `Number` can't hold more.
Number IntegerRegister::maximum() const {
    const Bits bits = this->bits();
    const std::uint64_t maxValue = ~std::uint64_t(0) >> (64 - bits.count) >> bits.isSigned;
    return std::int64_t(std::min<std::uint64_t>(maxValue, std::numeric_limits<std::int64_t>::max()));
}

// The second call of `length` throws for lengths of 5 to 7 bytes, so only 4 and 8 are accepted.
bool FloatRegister::isDouble() const {
    return length(4, 8) != sizeof(float) && length(sizeof(double), sizeof(double));
}

Number FloatRegister::value() const {
    // The argument only selects the type. The bytes are copied because reversing them in place
    // would change the cache.
    const auto as = [this](auto value) {
        std::vector<std::uint8_t> bytes = this->bytes();
        if (areBytesBigEndian())
            std::reverse(bytes.begin(), bytes.end());
        std::memcpy(&value, bytes.data(), sizeof value);
        return double(value);
    };
    return isDouble() ? as(double()) : as(float());
}

void FloatRegister::assign(Number number) {
    const auto storeAs = [this](auto value) {
        std::vector<std::uint8_t> bytes(sizeof value);
        std::memcpy(bytes.data(), &value, sizeof value);
        if (areBytesBigEndian())
            std::reverse(bytes.begin(), bytes.end());
        store(std::move(bytes));
    };
    isDouble() ? storeAs(number.real()) : storeAs(float(number.real()));
}

Number FloatRegister::minimum() const {
    return isDouble() ? -DBL_MAX : -double(FLT_MAX);
}
Number FloatRegister::maximum() const {
    return isDouble() ? DBL_MAX : double(FLT_MAX);
}

std::string StringRegister::text() const {
    const std::vector<std::uint8_t>& bytes = this->bytes();
    // Text that fills the whole register has no terminating zero, so the search must stop at the
    // end.
    return {bytes.begin(), std::find(bytes.begin(), bytes.end(), 0)};
}

void StringRegister::assignText(const std::string& text) {
    std::vector<std::uint8_t> bytes(text.begin(), text.end());
    if (bytes.size() > length())
        throw OutOfRangeException(sentence("takes at most " + std::to_string(length()) + " characters, not " +
                                           std::to_string(text.size()) + "."));
    // Fill the rest with zeros, so that nothing of a longer previous text remains: "abc" in a
    // register of 8 bytes is followed by 5 zeros.
    bytes.resize(length());
    store(std::move(bytes));
}

} // namespace GenApi
