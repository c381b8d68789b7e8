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

    /// Adds a node. If several nodes have the same name, `find` returns the first one.
    void add(std::unique_ptr<Node> node);
    /// Returns null if there is no such node.
    Node* find(std::string_view name) const;
    const std::vector<std::unique_ptr<Node>>& nodes() const { return m_nodes; }
    const std::vector<RegisterNode*>& registers() const { return m_registers; }
    /// Returns a number that is higher than all previous ones, for finding out which of two things happened
    /// first.
    std::uint64_t nextMoment() { return ++m_moment; }

    /// Discards all cached values that depend on the value of `node`.
    void changed(const Node& node);
    /// Does the same as `changed`, and discards the cached bytes of all other registers that overlap with
    /// `by`.
    void written(const RegisterNode& by);
    /// Discards all cached values that the value of `node` depends on, so that they are read again.
    void clearCachesUsedBy(const Node& node);

    /// Calls `read`, which reads a part of the value of `node` from the camera. If reading this value has
    /// already taken too long, throws `LogicalErrorException` instead, because the main thread may be waiting
    /// for it.
    void readFromCamera(const Node& node, const std::function<void()>& read);

    /// Locks the map while code outside of it uses the map or a node.
    class Call {
    public:
        explicit Call(NodeFamily& family) : m_lock(family.m_mutex) {
            family.m_work = 0;
            family.m_firstResponse.reset();
        }
        explicit Call(const Node& node);
        ~Call() { m_subject = nullptr; }

        /// Returns the node that this thread is using from outside the map, or null if there is none.
        static const Node* subject() { return m_subject; }

    private:
        static thread_local const Node* m_subject;
        std::lock_guard<std::mutex> m_lock;
    };
    /// Exists while one node uses another. The constructor throws `LogicalErrorException` if the nodes have
    /// circular dependencies, or if a value takes too many steps to compute.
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
    std::vector<Links> m_links; ///< created when first needed
};

} // namespace GenApi
