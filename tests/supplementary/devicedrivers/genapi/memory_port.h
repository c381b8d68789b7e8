#pragma once

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genapi/port.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <mutex>
#include <thread>
#include <vector>

/// A port for tests that need no camera: ordinary memory that begins at address 0. It counts the accesses. It
/// can also be slow, reject all accesses, or not respond to them.
class MemoryPort : public GenApi::Port {
public:
    enum Behavior { Normal, Rejecting, Unresponsive };

    explicit MemoryPort(std::size_t size) : m_bytes(size) {}

    void read(void* bytes, std::uint64_t address, std::size_t length) override {
        ++reads;
        const std::lock_guard lock(m_mutex);
        std::memcpy(bytes, access(address, length), length);
    }
    void write(const void* bytes, std::uint64_t address, std::size_t length) override {
        ++writes;
        const std::lock_guard lock(m_mutex);
        std::memcpy(access(address, length), bytes, length);
    }

    bool isBigEndian() const override { return isNetwork; }

    /// Both functions access the memory like the camera itself, so these accesses aren't counted.
    template <typename Value>
    Value get(std::uint64_t address) const {
        const std::lock_guard lock(m_mutex);
        Value value;
        std::memcpy(&value, m_bytes.data() + address, sizeof value);
        return value;
    }
    template <typename Value>
    void set(std::uint64_t address, const Value& value) {
        const std::lock_guard lock(m_mutex);
        std::memcpy(m_bytes.data() + address, &value, sizeof value);
    }

    std::atomic<int> reads = 0;
    std::atomic<int> writes = 0;
    std::atomic<Behavior> behavior = Normal;
    /// If true, registers are transferred in network byte order.
    std::atomic<bool> isNetwork = false;
    /// The delay of each access.
    std::atomic<std::chrono::microseconds> delay{};

private:
    std::uint8_t* access(std::uint64_t address, std::size_t length) {
        std::this_thread::sleep_for(delay.load());
        if (behavior == Unresponsive)
            throw GenICam_3_1::NoResponseException("The camera doesn't answer.");
        if (behavior == Rejecting || address > m_bytes.size() || length > m_bytes.size() - address)
            throw GenICam_3_1::RequestRejectedException("The camera refuses the access.");
        return m_bytes.data() + address;
    }

    mutable std::mutex m_mutex;
    std::vector<std::uint8_t> m_bytes;
};
