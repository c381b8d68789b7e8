#pragma once

#include "tests/supplementary/devicedrivers/dshowcam/simulation/simulated_webcam.h"

#include <chrono>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include <sys/types.h>

/// A simulated webcam that a program has opened. Its file descriptor is a timer that expires when there is
/// something to fetch, so the system's `poll` works with it. Nothing happens between two calls: each call
/// first simulates the time since the previous one.
class OpenWebcam {
public:
    /// Protects the complete simulation.
    static std::recursive_mutex mutex;

    OpenWebcam(std::shared_ptr<SimulatedWebcam> webcam, bool waits);
    OpenWebcam(const OpenWebcam&) = delete;
    OpenWebcam& operator=(const OpenWebcam&) = delete;
    ~OpenWebcam();

    int descriptor() const { return m_timer; }
    /// Returns 0 or an error number.
    int request(unsigned long code, void* argument);
    void* map(void* address, std::size_t size, int protection, int flags, off_t offset);
    // Called when the state of the webcam changes
    void makeUpForTime();
    void setTimer();
    void fail();
    const SimulatedWebcam& webcam() const { return *m_webcam; }

private:
    using Clock = std::chrono::steady_clock;
    struct Filled {
        std::uint32_t index;
        std::uint64_t number;
        Clock::time_point time;
        bool isFaulty = false;
    };

    int handleRequest(unsigned long code, void* argument);
    int listFormat(v4l2_fmtdesc& format) const;
    int listSize(v4l2_frmsizeenum& size) const;
    int listInterval(v4l2_frmivalenum& interval) const;
    const SimulatedWebcam::Mode& mode() const;
    SimulatedWebcam::Mode nearestMode(const v4l2_format& wanted) const;
    void describe(const SimulatedWebcam::Mode& mode, v4l2_format& format) const;
    int handleSignalRequest(unsigned long code, void* argument);
    int describeControl(v4l2_queryctrl& query) const;
    bool isLocked(const SimulatedWebcam::Control& control) const;
    int allocate(v4l2_requestbuffers& wanted);
    void describeBuffer(v4l2_buffer& buffer) const;
    int fetch(v4l2_buffer& buffer);
    void start();
    void stop();
    bool isNextDue() const;
    Clock::time_point timeOf(std::uint64_t number) const;
    std::size_t bufferSize() const;

    const std::shared_ptr<SimulatedWebcam> m_webcam;
    const bool m_waits;
    const int m_timer;
    int m_memory = -1;
    std::size_t m_bufferCount = 0;
    std::uint8_t* m_pixels = nullptr;
    std::size_t m_mappedSize = 0;

    bool m_isStreaming = false;
    bool m_hasFailed = false;
    Clock::time_point m_start;
    std::uint64_t m_nextNumber = 0;
    std::deque<std::uint32_t> m_empty;
    std::deque<Filled> m_filled;
};
