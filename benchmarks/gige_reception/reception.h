#pragma once

#include <QHostAddress>

#include <algorithm>
#include <cstdint>
#include <mutex>

#include <sys/resource.h>

/// What several cameras send at the same time.
struct Transmission {
    int cameras;
    /// For each camera.
    double gigabitsPerSecond;
    /// As cameras count it, including the headers of IP and UDP.
    int packetSize;

    static constexpr int width = 1920, height = 1200;
    static constexpr int maxCameras = 4;

    static QHostAddress address(int camera) { return QHostAddress(0x0A4E0003u + std::uint32_t(camera)); }
    static std::uint64_t key(int camera) { return 0x001B210A0B10 + std::uint64_t(camera); }
};

/// The total for all cameras.
struct Reception {
    std::uint64_t images = 0;
    /// Processor time of this process, from the start of the first camera until the last image.
    double processorSeconds = 0;
};

/// Counts the received images. Thread-safe.
class ReceptionMeter {
public:
    void countImage() {
        const std::lock_guard lock(m_mutex);
        ++m_reception.images;
        m_reception.processorSeconds = std::max(m_reception.processorSeconds, usedSeconds() - m_start);
    }
    const Reception& result() const { return m_reception; }

private:
    static double usedSeconds() {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        const auto seconds = [](const timeval& time) {
            return double(time.tv_sec) + double(time.tv_usec) / 1e6;
        };
        return seconds(usage.ru_utime) + seconds(usage.ru_stime);
    }

    const double m_start = usedSeconds();
    std::mutex m_mutex;
    Reception m_reception;
};
