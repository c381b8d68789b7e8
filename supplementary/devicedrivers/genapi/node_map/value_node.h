#pragma once

#include "supplementary/devicedrivers/genapi/node_map/node.h"

#include <map>
#include <optional>

namespace GenApi {

/// A node whose value is stored in another node, in one of several other nodes, or in the map itself.
class ValueNode : public Node {
public:
    using Node::Node;

    Number value() const override;
    void assign(Number value) override;
    std::string text() const override;
    void assignText(const std::string& text) override;
    Number minimum() const override;
    Number maximum() const override;
    std::int64_t increment() const override;

protected:
    EAccessMode sourceAccess(Locks locks) const override;

private:
    /// Returns the property that currently contains the value, or that names the node with the value. Returns
    /// null if there is none.
    const Property* valueProperty() const;
    /// Returns the node that has the value, or nothing if the value is stored in the map.
    NodeFamily::Visit sourceNode() const;

    // Values that have been written. They replace those in the description.
    std::map<const Property*, Number> m_written;
    std::optional<std::string> m_writtenText;
};

class BooleanNode final : public ValueNode, public IBoolean {
public:
    using ValueNode::ValueNode;

    EInterfaceType GetPrincipalInterfaceType() const override { return intfIBoolean; }
    bool GetValue(bool verify, bool ignoreCache) const override;
    void SetValue(bool value, bool verify) override;

    Number value() const override;
    void assign(Number value) override;
    Number minimum() const override { return std::int64_t(0); }
    Number maximum() const override { return std::int64_t(1); }
    std::int64_t increment() const override { return 1; }
};

class CommandNode final : public ValueNode, public ICommand {
public:
    using ValueNode::ValueNode;

    EInterfaceType GetPrincipalInterfaceType() const override { return intfICommand; }
    void Execute(bool verify) override;
    bool IsDone(bool verify) const override;

private:
    std::int64_t command() const { return wholeOf({Element::CommandValue, Element::pCommandValue}, 1); }

    mutable bool m_isRunning = false;
};

class EnumEntryNode final : public Node, public IEnumEntry {
public:
    using Node::Node;

    std::string GetDisplayName() const override;
    EInterfaceType GetPrincipalInterfaceType() const override { return intfIEnumEntry; }
    std::int64_t GetValue() const override { return value().whole(); }
    std::string GetSymbolic() const override;

    Number value() const override;
};

class EnumerationNode final : public ValueNode, public IEnumeration {
public:
    /// `entries` are owned by `family`.
    EnumerationNode(NodeFamily& family, NodeDescription description, std::vector<EnumEntryNode*> entries);

    EInterfaceType GetPrincipalInterfaceType() const override { return intfIEnumeration; }
    std::vector<INode*> GetChildren() const override { return GetEntries(); }
    std::vector<INode*> GetEntries() const override;
    std::vector<std::string> GetSymbolics() const override;
    std::int64_t GetIntValue(bool verify, bool ignoreCache) const override;
    void SetIntValue(std::int64_t value, bool verify) override;
    IEnumEntry* GetEntry(std::int64_t value) const override;
    IEnumEntry* GetEntryByName(const std::string& symbolic) const override;

    Number aspect(const std::string& name) const override;

private:
    /// Both functions return null if there is no such entry.
    EnumEntryNode* entry(std::int64_t value) const;
    EnumEntryNode* entry(const std::string& symbolic) const;

    const std::vector<EnumEntryNode*> m_entries;
};

} // namespace GenApi
