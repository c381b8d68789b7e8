#pragma once

#include "supplementary/devicedrivers/genapi/node_map/node.h"

namespace GenApi {

class CategoryNode final : public Node {
public:
    using Node::Node;

    EInterfaceType GetPrincipalInterfaceType() const override { return intfICategory; }
    std::vector<INode*> GetChildren() const override { return m_children; }

    /// Arranges the categories of `family` in a tree. The tree has no cycles, even if the description does,
    /// so iterating over it always ends.
    static void plant(const NodeFamily& family);

private:
    std::vector<INode*> m_children;
};

} // namespace GenApi
