#pragma once

#include "supplementary/devicedrivers/genapi/node_map/node.h"

namespace GenApi {

class CategoryNode final : public Node {
public:
    using Node::Node;

    EInterfaceType GetPrincipalInterfaceType() const override { return intfICategory; }
    std::vector<INode*> GetChildren() const override { return m_children; }

    /// Makes a tree of a family's categories: whoever walks it arrives, whatever the description
    /// says.
    static void plant(const NodeFamily& family);

private:
    std::vector<INode*> m_children;
};

} // namespace GenApi
