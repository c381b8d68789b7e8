#pragma once

#include "benchmarks/gige_reception/reception.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_peer.h"

#include <atomic>
#include <thread>

/// Sends a number of images each time it is started, at an even pace.
class SendingCamera {
public:
    explicit SendingCamera(int number);
    ~SendingCamera();

    void setUp(std::uint64_t images, double gigabitsPerSecond);
    /// It begins when the packet filter listens.
    void setWaitsForFilter(bool doesWait) { m_waitsForFilter = doesWait; }
    /// Since it was set up.
    std::uint64_t sentImages() const { return m_sentImages; }

private:
    void start();
    void end();
    void send();

    std::uint64_t m_images = 0;
    double m_gigabitsPerSecond = 1;
    bool m_waitsForFilter = false;
    std::atomic<std::uint64_t> m_sentImages = 0;
    std::atomic<bool> m_isEnding = false;
    std::thread m_thread;
    const QHostAddress m_address;
    CameraPeer m_peer;
};
