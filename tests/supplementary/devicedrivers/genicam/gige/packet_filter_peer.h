#pragma once

#include "interfaces/packet_filter.h"
#include "tests/supplementary/devicedrivers/genicam/gige/packet_sender.h"

#include <QByteArray>

#include <array>
#include <atomic>
#include <condition_variable>
#include <list>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

/// Stands in for the packet filter's service, but doesn't use a network. Tests provide the packets that it
/// has received.
class PacketFilterPeer {
public:
    struct Adapter {
        QByteArray name;
        QByteArray hardwareAddress;
    };

    /// Call `makeSocketFolder` first.
    explicit PacketFilterPeer(std::vector<Adapter> adapters);
    /// Closes all connections.
    ~PacketFilterPeer();

    struct Entry : PacketFilter::FilterEntry {
        QByteArray adapter;
    };
    std::vector<Entry> entries() const;
    int ringsInUse() const;
    void store(std::uint32_t ring, const Packets& packets);

    /// Stops responding until `resume` is called.
    void hang() { m_isHanging = true; }
    void resume() {
        m_isHanging = false;
        m_isHanging.notify_all();
    }

    /// Maximum size of the response to a read, in bytes.
    static constexpr int maxReadSize = 5000;

private:
    void accept();
    void handleConnection(int connection);
    std::optional<QByteArray> handleRequest(std::uint32_t code, const QByteArray& input);
    QByteArray list(QByteArray Adapter::*field) const;

    const std::vector<Adapter> m_adapters;
    int m_socket;
    std::atomic<bool> m_isHanging = false;
    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    // Protected by `m_mutex`.
    std::array<std::optional<QByteArray>, PacketFilter::ringCount> m_rings;
    std::vector<Entry> m_entries;
    bool m_isWaitReleased = false;
    bool m_isEnding = false;
    std::vector<int> m_connections;
    std::list<std::thread> m_threads;
    std::thread m_thread;
};
