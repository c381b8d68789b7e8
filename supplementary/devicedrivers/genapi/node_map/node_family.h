#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace GenApi {

class Node;
class RegisterNode;

/// All nodes of one map. When a node changes, this class discards the cached values that depend on it.
///
/// Once the map is loaded, create a `Call` before using any function except `find`, because `Call` locks the
/// map.
class NodeFamily {
public:
    NodeFamily();
    ~NodeFamily();

    /// The first of a name stays.
    void add(std::unique_ptr<Node> node);
    /// Null: there is none.
    Node* find(std::string_view name) const;
    const std::vector<std::unique_ptr<Node>>& nodes() const { return m_nodes; }
    const std::vector<RegisterNode*>& registers() const { return m_registers; }
    /// Tells what was before what.
    std::uint64_t nextMoment() { return ++m_moment; }

    /// All that depends on a node's value forgets what it knows.
    void changed(const Node& node);
    /// So does what lies in the bytes of the camera that this node writes.
    void written(const RegisterNode& by);
    /// All that a node's value depends on is read anew.
    void clearCachesUsedBy(const Node& node);

    /// Has the camera asked for a part of a node's value. Raises `LogicalErrorException` instead where that
    /// value already takes too long: the main thread waits for it.
    void readFromCamera(const Node& node, const std::function<void()>& read);

    /// One use of the map, or of a node, from outside.
    class Call {
    public:
        explicit Call(NodeFamily& family) : m_lock(family.m_mutex) {
            family.m_work = 0;
            family.m_firstResponse.reset();
        }
        explicit Call(const Node& node);
        ~Call() { m_subject = nullptr; }

        /// The node that this thread uses. Null: there is none.
        static const Node* subject() { return m_subject; }

    private:
        static thread_local const Node* m_subject;
        std::lock_guard<std::mutex> m_lock;
    };
    /// Exists while one node uses another. The constructor throws `LogicalErrorException` if the nodes depend
    /// on each other in circles, or if a value takes too many steps to compute.
    class Visit {
    public:
        Visit() = default;
        explicit Visit(Node& node, std::size_t work = 0);
        Visit(const Visit&) = delete;
        ~Visit();

        explicit operator bool() const { return m_node; }
        Node* operator->() const { return m_node; }
        Node& operator*() const { return *m_node; }

    private:
        Node* const m_node = nullptr;
    };

private:
    struct Links {
        std::vector<std::size_t> uses, usedBy, invalidates;
    };
    const Links& links(std::size_t node);
    void clearCachesUsedBy(std::vector<std::size_t> nodes);

    std::vector<std::unique_ptr<Node>> m_nodes;
    std::vector<RegisterNode*> m_registers;
    std::unordered_map<std::string_view, Node*> m_byName;

    std::mutex m_mutex;
    int m_depth = 0;
    std::size_t m_work = 0;
    std::optional<std::chrono::steady_clock::time_point> m_firstResponse;
    std::uint64_t m_moment = 0;
    std::vector<Links> m_links; ///< made when first needed
};

} // namespace GenApi
