#pragma once

#include "tests/clip_number.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <mutex>
#include <vector>

#include <sys/resource.h>

/// The result of measuring some cameras for a few seconds. Their pictures show the server's clock, which
/// counts milliseconds and starts again after 300.
struct Result {
    /// Median time from painting the clock until the picture has arrived, in milliseconds.
    double latency = 0;
    /// Relative to one core.
    double processorTime = 0;
    int pictures = 0;
};

/// Collects the pictures. Thread-safe. The measurement begins when pictures from all cameras are arriving.
class ClockedPictures {
public:
    void begin() {
        const std::lock_guard lock(m_mutex);
        m_latencies.clear();
        m_begin = std::chrono::steady_clock::now();
        m_processorBegin = processorSeconds();
    }
    /// Adds the number that a picture shows, or -1 if it shows none.
    void add(int clock) {
        using namespace std::chrono;
        const double now = duration<double, std::milli>(system_clock::now().time_since_epoch()).count();
        constexpr int period = TestClip::pictureCount;
        const std::lock_guard lock(m_mutex);
        // The clock shows complete milliseconds, so on average, the picture is half a millisecond younger.
        if (clock >= 0)
            m_latencies.push_back(std::fmod(now - clock - 0.5 + period, period));
    }
    Result end() {
        const std::lock_guard lock(m_mutex);
        const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - m_begin;
        std::ranges::sort(m_latencies);
        return {m_latencies.empty() ? 0 : m_latencies[m_latencies.size() / 2],
                (processorSeconds() - m_processorBegin) / elapsed.count(), int(m_latencies.size())};
    }

private:
    static double processorSeconds() {
        rusage usage;
        getrusage(RUSAGE_SELF, &usage);
        const auto seconds = [](const timeval& time) {
            return double(time.tv_sec) + double(time.tv_usec) / 1e6;
        };
        return seconds(usage.ru_utime) + seconds(usage.ru_stime);
    }

    std::mutex m_mutex;
    std::vector<double> m_latencies;
    std::chrono::steady_clock::time_point m_begin;
    double m_processorBegin = 0;
};
