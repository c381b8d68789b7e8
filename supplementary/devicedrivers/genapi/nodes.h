#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

/// Interfaces for the features of a camera. Each node belongs to its `NodeMap` and exists as long as the map
/// does. Functions that access the camera throw the exceptions in exceptions.h. Texts, children, types and
/// the visibility come only from the description. All strings are encoded in UTF-8.
namespace GenApi {

/// Not implemented, not available, write-only, read-only, read and write.
enum EAccessMode { NI, NA, WO, RO, RW };
enum EVisibility { Beginner, Expert, Guru, Invisible };
enum ERepresentation { Linear, Logarithmic, Boolean, PureNumber, HexNumber, IPV4Address, MACAddress };
enum EInterfaceType {
    intfIValue,
    intfIBase,
    intfIInteger,
    intfIBoolean,
    intfICommand,
    intfIFloat,
    intfIString,
    intfIRegister,
    intfICategory,
    intfIEnumeration,
    intfIEnumEntry,
    intfIPort
};

class INode {
public:
    virtual ~INode() = default;

    virtual std::string GetName() const = 0;
    /// Returns the name to show to the user. If the description doesn't have one, this is the feature's name.
    virtual std::string GetDisplayName() const = 0;
    virtual std::string GetToolTip() const = 0;
    virtual std::string GetDescription() const = 0;
    virtual EVisibility GetVisibility() const = 0;
    virtual EInterfaceType GetPrincipalInterfaceType() const = 0;
    /// Returns the features of a category, or the entries of an enumeration.
    virtual std::vector<INode*> GetChildren() const = 0;

    /// May read from the camera, because other features can lock this one or make it unavailable.
    virtual EAccessMode GetAccessMode() const = 0;
    /// Discards the cached values that this node's value depends on, so that they are read again.
    virtual void InvalidateNode() = 0;
};

class IBoolean {
public:
    virtual bool GetValue(bool verify = false, bool ignoreCache = false) const = 0;
    virtual void SetValue(bool value, bool verify = true) = 0;

protected:
    ~IBoolean() = default;
};

class ICommand {
public:
    virtual void Execute(bool verify = true) = 0;
    virtual bool IsDone(bool verify = true) const = 0;

protected:
    ~ICommand() = default;
};

class IInteger {
public:
    virtual std::int64_t GetValue(bool verify = false, bool ignoreCache = false) const = 0;
    virtual void SetValue(std::int64_t value, bool verify = true) = 0;
    virtual std::int64_t GetMin() const = 0;
    virtual std::int64_t GetMax() const = 0;
    virtual std::int64_t GetInc() const = 0;
    virtual std::string GetUnit() const = 0;
    virtual ERepresentation GetRepresentation() const = 0;

protected:
    ~IInteger() = default;
};

class IFloat {
public:
    virtual double GetValue(bool verify = false, bool ignoreCache = false) const = 0;
    virtual void SetValue(double value, bool verify = true) = 0;
    virtual double GetMin() const = 0;
    virtual double GetMax() const = 0;
    virtual std::int64_t GetDisplayPrecision() const = 0;
    virtual std::string GetUnit() const = 0;

protected:
    ~IFloat() = default;
};

class IString {
public:
    virtual std::string ToString(bool verify = false, bool ignoreCache = false) const = 0;
    virtual void SetValue(const std::string& value, bool verify = true) = 0;

protected:
    ~IString() = default;
};

class IEnumEntry {
public:
    virtual std::int64_t GetValue() const = 0;
    virtual std::string GetSymbolic() const = 0;

protected:
    ~IEnumEntry() = default;
};

class IEnumeration {
public:
    /// Returns all entries, even if they aren't available now. The access mode of an entry shows whether it
    /// is.
    virtual std::vector<INode*> GetEntries() const = 0;
    /// Returns the symbolic names of the entries that are available now.
    virtual std::vector<std::string> GetSymbolics() const = 0;
    virtual std::int64_t GetIntValue(bool verify = false, bool ignoreCache = false) const = 0;
    virtual void SetIntValue(std::int64_t value, bool verify = true) = 0;
    // Both functions return null if there is no such entry.
    virtual IEnumEntry* GetEntry(std::int64_t value) const = 0;
    virtual IEnumEntry* GetEntryByName(const std::string& symbolic) const = 0;

protected:
    ~IEnumeration() = default;
};

class IRegister {
public:
    virtual std::uint64_t GetAddress() const = 0;
    virtual std::uint64_t GetLength() const = 0;
    virtual void Get(void* bytes, std::size_t length) const = 0;
    virtual void Set(const void* bytes, std::size_t length) = 0;

protected:
    ~IRegister() = default;
};

/// A pointer to a node that provides a certain interface. It is null if there is no such node, or if the node
/// doesn't have that interface.
template <typename Interface>
class CPointer {
public:
    CPointer() = default;
    CPointer(INode* node) : m_node(node), m_interface(dynamic_cast<Interface*>(node)) {}

    explicit operator bool() const { return m_interface; }
    Interface* operator->() const { return m_interface; }
    /// Returns the node itself, or null if this pointer is null.
    INode* node() const { return m_interface ? m_node : nullptr; }

private:
    INode* m_node = nullptr;
    Interface* m_interface = nullptr;
};

using CBooleanPtr = CPointer<IBoolean>;
using CCommandPtr = CPointer<ICommand>;
using CIntegerPtr = CPointer<IInteger>;
using CFloatPtr = CPointer<IFloat>;
using CStringPtr = CPointer<IString>;
using CEnumerationPtr = CPointer<IEnumeration>;
using CEnumEntryPtr = CPointer<IEnumEntry>;
using CRegisterPtr = CPointer<IRegister>;

inline bool IsReadable(const INode* node) {
    const EAccessMode mode = node ? node->GetAccessMode() : NI;
    return mode == RO || mode == RW;
}
inline bool IsWritable(const INode* node) {
    const EAccessMode mode = node ? node->GetAccessMode() : NI;
    return mode == WO || mode == RW;
}

} // namespace GenApi
