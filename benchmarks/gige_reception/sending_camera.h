#pragma once

#include "benchmarks/gige_reception/reception.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_peer.h"

#include <atomic>
#include <thread>

/// Sends a number of images at a constant rate each time it is started.
class SendingCamera {
public:
    explicit SendingCamera(int number);
    ~SendingCamera();

    void setUp(std::uint64_t images, double gigabitsPerSecond);
    /// If `doesWait` is true, the camera begins only when the packet filter is listening.
    void setWaitsForFilter(bool doesWait) { m_waitsForFilter = doesWait; }
    /// Returns the number of images sent since `setUp`.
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
