#pragma once

#include "supplementary/devicedrivers/genapi/node_map/element.h"
#include "supplementary/devicedrivers/genapi/node_map/node_family.h"
#include "supplementary/devicedrivers/genapi/node_map/number.h"
#include "supplementary/devicedrivers/genapi/nodes.h"

#include <initializer_list>

namespace GenApi {

/// Base class of all nodes. A node is a feature of the camera, or a value that features depend on, such as a
/// register. This class determines whether a node can be read or written now. The derived classes determine
/// where its value comes from: the camera's memory (`RegisterNode`), another node or the description
/// (`ValueNode`), or a formula (`FormulaNode`). `NodeFamily` determines which cached values are discarded
/// when a node changes.
///
/// In each node class, the functions of the public interfaces (`INode`, `IInteger` and so on) come first.
/// They lock the map. The functions after them are for other nodes, which have already locked it.
class Node : public INode {
public:
    Node(NodeFamily& family, NodeDescription description);

    std::string GetName() const override { return m_description.name; }
    std::string GetDisplayName() const override;
    std::string GetToolTip() const override { return textOf(Element::ToolTip); }
    std::string GetDescription() const override { return textOf(Element::Description); }
    EVisibility GetVisibility() const override;
    std::vector<INode*> GetChildren() const override { return {}; }
    EAccessMode GetAccessMode() const override;
    void InvalidateNode() override;

    /// About the feature that was asked for, by its name: a person doesn't know what lies behind it.
    std::string sentence(const std::string& rest) const;

    NodeFamily& family() const { return m_family; }
    const NodeDescription& description() const { return m_description; }
    /// Its place among the family's nodes.
    std::size_t index = 0;

    /// Whether a node is locked matters for writing alone, and may have to be read from the camera.
    enum Locks { WithLocks, WithoutLocks };
    EAccessMode access(Locks locks = WithLocks) const;
    bool isReadable() const;

    // What a kind of node doesn't have raises `LogicalErrorException`.
    virtual Number value() const;
    virtual void assign(Number value);
    virtual std::string text() const;
    virtual void assignText(const std::string& text);

    virtual Number minimum() const;
    virtual Number maximum() const;
    virtual std::int64_t increment() const { return 1; }
    /// "Value", "Min", "Max", "Inc" or "Entry." with an entry's name, as formulas write behind a
    /// variable.
    virtual Number aspect(const std::string& name) const;

    /// The bytes that it has read.
    virtual void clearCache() {}

protected:
    // The public interfaces of the derived classes consist of these.
    Number read(bool ignoreCache) const;
    void write(Number value, bool verify);
    void requireReadable() const;
    void requireWritable() const;
    std::string inWords(Number value) const;

    /// Where the value comes from, apart from what the description says of the node itself.
    virtual EAccessMode sourceAccess(Locks) const { return RO; }
    /// Whether the value is a whole number.
    bool isWhole() const;

    const Property* find(Element element) const;
    const Property* find(std::initializer_list<Element> elements) const;
    std::string textOf(Element element) const;
    /// Of this node, or of the one where its value comes from.
    std::string inheritedText(Element element) const;
    ERepresentation representation() const;
    std::int64_t displayPrecision() const;
    /// Returns the node called `name`. Always use this function to read or write the value of another node,
    /// because the returned `Visit` detects nodes that depend on each other in circles. Throws
    /// `LogicalErrorException` in that case, and if there is no such node.
    NodeFamily::Visit node(const std::string& name) const;
    /// A property's number, or that of the node which it names.
    Number numberOf(const Property& property) const;
    std::int64_t wholeOf(std::initializer_list<Element> elements, std::int64_t otherwise) const;
    Number parsed(const std::string& text) const;

private:
    /// Of a node that says whether this one is available: false too where that can't be read.
    bool isSet(const Property& property) const;

    NodeFamily& m_family;
    const NodeDescription m_description;
};

} // namespace GenApi
