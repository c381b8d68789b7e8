#pragma once

#include "supplementary/devicedrivers/genapi/node_map/node.h"

#include <map>
#include <optional>

namespace GenApi {

/// A value that lies in another node, in one of several others, or in the map itself.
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
    /// The property that holds or names the value now. Null: there is none.
    const Property* valueProperty() const;
    /// Nothing: the value lies in the map.
    NodeFamily::Visit sourceNode() const;

    // What was written, in place of what the description says.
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
    /// The entries belong to the family.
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
    /// Null: there is none.
    EnumEntryNode* entry(std::int64_t value) const;
    EnumEntryNode* entry(const std::string& symbolic) const;

    const std::vector<EnumEntryNode*> m_entries;
};

} // namespace GenApi
