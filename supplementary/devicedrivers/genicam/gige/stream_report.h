#pragma once

#include "supplementary/devicedrivers/common/problem.h"
#include "supplementary/devicedrivers/genicam/camera_services.h"
#include "supplementary/devicedrivers/genicam/gige/stream_socket.h"

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>

/// Tells the user why pictures of a GigE Vision camera are missing, each reason only once. `GigeStream`
/// reports what happens to the stream, on the thread that receives it.
class StreamReport {
public:
    /// Until their pictures come people don't wait longer for a reason.
    static constexpr std::chrono::seconds pictureTimeout{2};

    /// `socket` and `packetSize` are the stream's, and outlive this.
    StreamReport(const GigeConnection& connection, const std::optional<StreamSocket>& socket,
                 const std::atomic<std::size_t>& packetSize, CameraServices& services);

    /// Pictures are to come from now on; the socket is open.
    void begin(const GigeConfig& settings, const QString& cameraName);
    void end();

    void onCompleteImage() { m_run.incompleteSince.reset(); }
    /// `payloadType` as the camera has told it; 0: it hasn't.
    void onLostImages(std::uint64_t count, std::uint16_t payloadType = 0);
    /// A whole one that the host had no memory for.
    void onDiscardedImage();
    void onSlowHost();
    /// No packet has come for so long. The packet filter may show them; `isFilterMissing`: it isn't
    /// installed.
    void onNoPackets(bool isFilterMissing);

    void onFilterRequested() { m_filterSince = Clock::now(); }
    void onFilterReceived();
    void onFilterUnresponsive();
    void onFilterEnd(std::uint64_t receivedBytes);

private:
    using Clock = std::chrono::steady_clock;

    void reportProblem(const QString& title, const QString& text);
    void reportProblem(const DeviceDriver::Problem& problem);
    int maxPacketSize() const;
    /// Empty: none got lost in this computer.
    QString busyComputer() const;

    const GigeConnection m_connection;
    const std::optional<StreamSocket>& m_socket;
    const std::atomic<std::size_t>& m_packetSize;
    CameraServices& m_services;

    GigeConfig m_settings;
    QString m_cameraName;
    Clock::time_point m_filterSince;
    bool m_hasReportedFirewall = false, m_hasReportedUnresponsiveFilter = false;
    /// Since the beginning
    struct Run {
        std::uint64_t lostImages = 0, discardedImages = 0;
        /// Images have come since then, but none that was whole.
        std::optional<Clock::time_point> incompleteSince;
        bool hasReportedIncompleteImages = false, hasReportedNoPackets = false, hasReportedSlowHost = false;
    } m_run;
};
