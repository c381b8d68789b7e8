#pragma once

#include "supplementary/devicedrivers/genapi/node_map/node.h"

namespace GenApi {

class Port;
class PortNode;

/// Bytes of the camera. What was read is known until something makes it doubtful.
class RegisterNode : public Node, public IRegister {
public:
    using Node::Node;

    EInterfaceType GetPrincipalInterfaceType() const override { return intfIRegister; }
    std::uint64_t GetAddress() const override;
    std::uint64_t GetLength() const override;
    void Get(void* bytes, std::size_t length) const override;
    void Set(const void* bytes, std::size_t length) override;

    void clearCache() override;
    /// What lies, in part, where the other one has just written.
    void clearCacheIfOverlapping(const RegisterNode& written);

protected:
    EAccessMode sourceAccess(Locks locks) const override;
    const std::vector<std::uint8_t>& bytes() const;
    /// As many as `length` says.
    void store(std::vector<std::uint8_t> bytes);
    /// Raises `LogicalErrorException` where it isn't in the given range.
    std::size_t length(std::size_t minLength = 1, std::size_t maxLength = 16 << 20) const;
    /// As the description has it, which counts its bits by that.
    bool isBigEndian() const { return textOf(Element::Endianess) == "BigEndian"; }
    /// As its bytes come.
    bool areBytesBigEndian() const;

private:
    std::uint64_t address() const;
    const PortNode& port() const;
    Port& openPort(const PortNode& port) const;

    bool liesAt(const PortNode& port, std::uint64_t address, std::size_t length) const;

    // The bytes read last, with their place, for it may depend on other features.
    mutable const PortNode* m_port = nullptr;
    mutable std::uint64_t m_address = 0;
    mutable std::vector<std::uint8_t> m_bytes;
    mutable bool m_isKnown = false;
    mutable std::uint64_t m_readAt = 0;
    std::uint64_t m_cacheClearedAt = 0;
};

/// A whole number in some or all bits of its register.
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
