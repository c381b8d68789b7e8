/*
 * Links categories to their features level by level, starting at "Root". All calls of `grow` share
 * `placed`, so a category gets at most one parent and no cycle can form, while other features may
 * appear in several categories.
 */
#include "supplementary/devicedrivers/genapi/node_map/category_node.h"

#include <unordered_set>

namespace GenApi {

void CategoryNode::plant(const NodeFamily& family) {
    constexpr int maxDepth = 50;
    std::unordered_set<const Node*> placed;
    const auto grow = [&](Node* root) {
        std::vector<CategoryNode*> level;
        const auto tryPlace = [&](Node* node, std::vector<CategoryNode*>& nodes) {
            const auto category = dynamic_cast<CategoryNode*>(node);
            if (category && !placed.insert(category).second)
                return false;
            if (category)
                nodes.push_back(category);
            return true;
        };
        tryPlace(root, level);
        // Categories 50 levels below the starting one are still listed, but stay without children.
        for (int depth = 0; depth < maxDepth && !level.empty(); ++depth) {
            std::vector<CategoryNode*> below;
            for (CategoryNode* const category : level)
                for (const Property& property : category->description().properties)
                    if (property.element == Element::pFeature)
                        if (Node* const feature = family.find(property.text);
                            feature && tryPlace(feature, below))
                            category->m_children.push_back(feature);
            level = std::move(below);
        }
    };
    if (Node* const root = family.find("Root"))
        grow(root);
    // Categories that can't be reached from "Root" get their children here. Those already placed
    // are passed over.
    for (const std::unique_ptr<Node>& node : family.nodes())
        grow(node.get());
}

} // namespace GenApi
