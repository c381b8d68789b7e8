/*
 * Owns the nodes of a map, finds them by name and discards cached values when one of them changes.
 * `links` derives from the descriptions which nodes affect each other; `changed` follows these
 * links from a node to its users, and `clearCachesUsedBy` follows them from a node to what it
 * uses. `Call` resets the budget of work and time for one use from outside, which `Visit` and
 * `readFromCamera` then check.
 */
#include "supplementary/devicedrivers/genapi/node_map/node_family.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genapi/node_map/register_node.h"

namespace GenApi {

NodeFamily::NodeFamily() = default;
NodeFamily::~NodeFamily() = default;

// All nodes must be added before `links` is first used, because `m_links` isn't extended later.
// The keys of `m_byName` are views of the names inside the nodes, so they rely on the nodes
// staying in place on the heap.
void NodeFamily::add(std::unique_ptr<Node> node) {
    node->index = m_nodes.size();
    const std::string& name = node->description().name;
    // The names of enumeration entries are independent of those of other nodes, so `find` must not return
    // them.
    if (node->description().kind != Element::EnumEntry && !name.empty())
        m_byName.emplace(name, node.get());
    if (const auto asRegister = dynamic_cast<RegisterNode*>(node.get()))
        m_registers.push_back(asRegister);
    m_nodes.push_back(std::move(node));
}

Node* NodeFamily::find(std::string_view name) const {
    const auto found = m_byName.find(name);
    return found == m_byName.end() ? nullptr : found->second;
}

thread_local const Node* NodeFamily::Call::m_subject = nullptr;

// The lock isn't recursive, so code that already runs under a `Call` must not create another one
// for the same map.
NodeFamily::Call::Call(const Node& node) : Call(node.family()) {
    m_subject = &node;
}

// The depth limit ends circles before the stack overflows. The work limit covers chains that
// branch: 30 nodes that each use the next one twice are only 30 deep, but need about a billion
// visits. Work adds up until the next `Call`, whereas the destructor lowers the depth again.
NodeFamily::Visit::Visit(Node& node, std::size_t work) : m_node(&node) {
    constexpr int maxDepth = 100;
    constexpr std::size_t maxWork = 2'000'000;
    NodeFamily& family = node.family();
    family.m_work += 1 + work + node.description().properties.size();
    if (family.m_depth >= maxDepth || family.m_work > maxWork)
        throw GenICam_3_1::LogicalErrorException(
            node.sentence("can't be used: the camera's description leads in circles."));
    // Count the visit only after the check, because the destructor doesn't run if the constructor
    // throws.
    ++family.m_depth;
}

NodeFamily::Visit::~Visit() {
    if (m_node)
        --m_node->family().m_depth;
}

void NodeFamily::readFromCamera(const Node& node, const std::function<void()>& read) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::seconds timeout{2};
    if (m_firstResponse && Clock::now() - *m_firstResponse > timeout)
        throw GenICam_3_1::LogicalErrorException(
            node.sentence("takes too long: it is computed from too many of the camera's values."));
    read();
    // Measure the time from the first response, because only that one is slow if the camera is still busy,
    // for example with loading a user set.
    m_firstResponse = m_firstResponse.value_or(Clock::now());
}

const NodeFamily::Links& NodeFamily::links(std::size_t index) {
    if (m_links.empty()) {
        m_links.resize(m_nodes.size());
        const auto use = [this](std::size_t user, std::size_t used) {
            m_links[user].uses.push_back(used);
            m_links[used].usedBy.push_back(user);
        };
        for (const std::unique_ptr<Node>& node : m_nodes) {
            for (const Property& property : node->description().properties) {
                const Node* const other = find(property.text);
                if (isDependence(property.element)) {
                    if (other)
                        use(node->index, other->index);
                    // `RegisterNode::address` multiplies the index by this attribute, which can
                    // name a node too.
                    if (const Node* const offset = find(property.attribute);
                        offset && property.element == Element::pIndex)
                        use(node->index, offset->index);
                } else if (other && property.element == Element::pInvalidator) {
                    m_links[other->index].invalidates.push_back(node->index);
                } else if (other && property.element == Element::pSelected) {
                    m_links[node->index].invalidates.push_back(other->index);
                }
            }
            // Entries aren't in `m_byName`, so they have to be linked through the enumeration's
            // children.
            if (node->description().kind == Element::Enumeration)
                for (const INode* entry : node->GetChildren())
                    use(node->index, static_cast<const Node*>(entry)->index);
        }
    }
    return m_links[index];
}

// Users lose their cached values at once. Invalidated nodes are collected first, because their
// values may be cached in nodes that they use: if selector S selects G, and G takes its value from
// register R, a change of S must clear R as well as G. `seen` lets the search end when links form
// a circle.
void NodeFamily::changed(const Node& node) {
    std::vector<bool> seen(m_nodes.size());
    std::vector<std::size_t> open{node.index}, invalid;
    seen[node.index] = true;
    while (!open.empty()) {
        const Links& links = this->links(open.back());
        open.pop_back();
        const auto reach = [&](std::size_t other) {
            if (!seen[other])
                open.push_back(other);
            seen[other] = true;
        };
        for (const std::size_t user : links.usedBy) {
            m_nodes[user]->clearCache();
            reach(user);
        }
        for (const std::size_t other : links.invalidates) {
            invalid.push_back(other);
            reach(other);
        }
    }
    clearCachesUsedBy(std::move(invalid));
}

// `by` is skipped because `RegisterNode::store` has already cleared its cache. The port, address
// and bytes of `by` must describe the new write by now, since the other registers are compared
// with them.
void NodeFamily::written(const RegisterNode& by) {
    for (RegisterNode* const other : m_registers)
        if (other != &by)
            other->clearCacheIfOverlapping(by);
    changed(by);
}

void NodeFamily::clearCachesUsedBy(const Node& node) {
    clearCachesUsedBy(std::vector{node.index});
}

void NodeFamily::clearCachesUsedBy(std::vector<std::size_t> nodes) {
    std::vector<bool> cleared(m_nodes.size());
    while (!nodes.empty()) {
        const std::size_t node = nodes.back();
        nodes.pop_back();
        if (cleared[node])
            continue;
        cleared[node] = true;
        m_nodes[node]->clearCache();
        const std::vector<std::size_t>& uses = links(node).uses;
        nodes.insert(nodes.end(), uses.begin(), uses.end());
    }
}

} // namespace GenApi
