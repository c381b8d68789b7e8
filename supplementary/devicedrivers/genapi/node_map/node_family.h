#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace GenApi {

class Node;
class RegisterNode;

/// All nodes of one map, with what they have in common. After loading everything but `find` needs
/// the map's lock, which a `Call` holds.
class NodeFamily {
public:
    NodeFamily();
    ~NodeFamily();

    /// The first of a name stays.
    void add(std::unique_ptr<Node> node);
    /// Null: there is none.
    Node* find(std::string_view name) const;
    const std::vector<std::unique_ptr<Node>>& nodes() const { return m_nodes; }

    /// All that depends on a node's value forgets what it knows.
    void changed(const Node& node);
    /// So does what lies in the same bytes of the camera.
    void written(const RegisterNode& by);
    /// All that a node's value depends on is read anew.
    void forget(const Node& node);

    /// One use of the map from outside.
    class Call {
    public:
        explicit Call(NodeFamily& family) : m_lock(family.m_mutex) { family.m_work = 0; }

    private:
        std::lock_guard<std::mutex> m_lock;
    };
    /// One node's part in a call. Raises `LogicalErrorException` where nodes lead to each other
    /// without an end.
    class Visit {
    public:
        explicit Visit(const Node& node, std::size_t work = 1);
        ~Visit() { --m_family.m_depth; }

    private:
        NodeFamily& m_family;
    };

private:
    struct Links {
        std::vector<std::size_t> uses, usedBy, invalidates;
    };
    const Links& links(std::size_t node);
    void forget(std::vector<std::size_t> nodes);

    std::vector<std::unique_ptr<Node>> m_nodes;
    std::vector<RegisterNode*> m_registers;
    std::unordered_map<std::string_view, Node*> m_byName;

    std::mutex m_mutex;
    int m_depth = 0;
    std::size_t m_work = 0;
    std::vector<Links> m_links; ///< made when first needed
};

} // namespace GenApi
