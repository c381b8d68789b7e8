#pragma once

#include "supplementary/devicedrivers/genapi/node_map/node.h"

namespace GenApi {

class Port;
class PortNode;

/// A register in the camera. Bytes that have been read are cached until they may have changed.
class RegisterNode : public Node, public IRegister {
public:
    using Node::Node;

    EInterfaceType GetPrincipalInterfaceType() const override { return intfIRegister; }
    std::uint64_t GetAddress() const override;
    std::uint64_t GetLength() const override;
    void Get(void* bytes, std::size_t length) const override;
    void Set(const void* bytes, std::size_t length) override;

    void clearCache() override;
    /// Discards the cached bytes if they overlap with those of the register `written`.
    void clearCacheIfOverlapping(const RegisterNode& written);

protected:
    EAccessMode sourceAccess(Locks locks) const override;
    const std::vector<std::uint8_t>& bytes() const;
    /// Writes the register. The number of `bytes` must be `length()`.
    void store(std::vector<std::uint8_t> bytes);
    /// Returns the length in bytes. Throws `LogicalErrorException` if it isn't in the given range.
    std::size_t length(std::size_t minLength = 1, std::size_t maxLength = 16 << 20) const;
    /// Returns true if the register is big-endian according to the description. This also determines how the
    /// description numbers the bits.
    bool isBigEndian() const { return textOf(Element::Endianess) == "BigEndian"; }
    /// Returns true if the port transfers the bytes of this register in big-endian order.
    bool areBytesBigEndian() const;

private:
    std::uint64_t address() const;
    const PortNode& port() const;
    Port& openPort(const PortNode& port) const;

    bool liesAt(const PortNode& port, std::uint64_t address, std::size_t length) const;

    // The last bytes and their address, which can change because it may depend on other features.
    mutable const PortNode* m_port = nullptr;
    mutable std::uint64_t m_address = 0;
    mutable std::vector<std::uint8_t> m_bytes;
    mutable bool m_isKnown = false;
    mutable std::uint64_t m_readAt = 0;
    std::uint64_t m_cacheClearedAt = 0;
};

/// An integer in some or all bits of its register.
class IntegerRegister : public RegisterNode {
public:
    using RegisterNode::RegisterNode;

    Number value() const override;
    void assign(Number value) override;
    Number minimum() const override;
    Number maximum() const override;

private:
    struct Bits {
        unsigned lowest, count;
        bool isSigned;
    };
    Bits bits() const;
    std::uint64_t content(const std::vector<std::uint8_t>& bytes) const;
};

class FloatRegister : public RegisterNode {
public:
    using RegisterNode::RegisterNode;

    Number value() const override;
    void assign(Number value) override;
    Number minimum() const override;
    Number maximum() const override;

private:
    bool isDouble() const;
};

class StringRegister : public RegisterNode {
public:
    using RegisterNode::RegisterNode;

    std::string text() const override;
    void assignText(const std::string& text) override;
};

} // namespace GenApi
