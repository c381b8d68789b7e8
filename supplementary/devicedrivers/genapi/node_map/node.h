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
/// They lock the map if necessary. The functions after them are for other nodes, and are called while the map
/// is locked.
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

    /// Returns an error message that consists of the feature's name and `rest`. The feature is the one that
    /// the caller uses, even if the error occurred in a node that it depends on, because the user doesn't
    /// know these nodes.
    std::string sentence(const std::string& rest) const;

    NodeFamily& family() const { return m_family; }
    const NodeDescription& description() const { return m_description; }
    /// Position in `NodeFamily::nodes`.
    std::size_t index = 0;

    /// Whether to take into account that the node may be locked. This matters only for writing, and checking
    /// it may require reading from the camera.
    enum Locks { WithLocks, WithoutLocks };
    EAccessMode access(Locks locks = WithLocks) const;
    bool isReadable() const;

    // These functions throw `LogicalErrorException` if this kind of node doesn't support them.
    virtual Number value() const;
    virtual void assign(Number value);
    virtual std::string text() const;
    virtual void assignText(const std::string& text);

    virtual Number minimum() const;
    virtual Number maximum() const;
    virtual std::int64_t increment() const { return 1; }
    /// Returns the value that a formula requests by appending `name` to a variable, as in "X.Max". `name` is
    /// "Value", "Min", "Max", "Inc", or "Entry." followed by the name of an enumeration's entry.
    virtual Number aspect(const std::string& name) const;

    /// Discards the bytes read from the camera.
    virtual void clearCache() {}

protected:
    // Derived classes use these functions to implement their public interfaces.
    Number read(bool ignoreCache) const;
    void write(Number value, bool verify);
    void requireReadable() const;
    void requireWritable() const;
    std::string inWords(Number value) const;

    /// Returns the access mode of the source from which the value comes. Restrictions in this node's own
    /// description are added by `access`.
    virtual EAccessMode sourceAccess(Locks) const { return RO; }
    /// Returns true if the value is an integer.
    bool isWhole() const;

    const Property* find(Element element) const;
    const Property* find(std::initializer_list<Element> elements) const;
    std::string textOf(Element element) const;
    /// Returns the text of `element` for this node, or else for the node from which the value comes.
    std::string inheritedText(Element element) const;
    ERepresentation representation() const;
    std::int64_t displayPrecision() const;
    /// Returns the node called `name`. Always use this function to read or write the value of another node,
    /// because the returned `Visit` detects circular dependencies between nodes. Throws
    /// `LogicalErrorException` in that case, and if there is no such node.
    NodeFamily::Visit node(const std::string& name) const;
    /// Returns the number in `property`, or the value of the node that it names.
    Number numberOf(const Property& property) const;
    std::int64_t wholeOf(std::initializer_list<Element> elements, std::int64_t otherwise) const;
    Number parsed(const std::string& text) const;

private:
    /// Returns true if the node named in `property` isn't 0. Returns false if it can't be read. Such nodes
    /// determine whether this one is implemented, available or locked.
    bool isSet(const Property& property) const;

    NodeFamily& m_family;
    const NodeDescription m_description;
};

} // namespace GenApi
