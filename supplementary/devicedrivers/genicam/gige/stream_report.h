#pragma once

#include "supplementary/devicedrivers/common/problem.h"
#include "supplementary/devicedrivers/genicam/camera_services.h"
#include "supplementary/devicedrivers/genicam/gige/stream_socket.h"

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>

/// Shows the user why pictures of a GigE Vision camera are missing, each reason only once. `GigeStream`
/// reports what happens to the stream, on the thread that receives it.
class StreamReport {
public:
    /// If there are no pictures for this time, the user needs an explanation.
    static constexpr std::chrono::seconds pictureTimeout{2};

    /// `socket` and `packetSize` belong to the stream, and must outlive this object.
    StreamReport(const GigeConnection& connection, const std::optional<StreamSocket>& socket,
                 const std::atomic<std::size_t>& packetSize, CameraServices& services);

    /// Called when the stream starts, after the socket has been opened.
    void begin(const GigeConfig& settings, const QString& cameraName);
    void end();

    void onCompleteImage() { m_run.incompleteSince.reset(); }
    /// `payloadType` is the type reported by the camera, or 0 if it hasn't reported one.
    void onLostImages(std::uint64_t count, std::uint16_t payloadType = 0);
    /// Called when a complete image was discarded because the host had no memory for it.
    void onDiscardedImage();
    void onSlowHost();
    /// Called when there have been no packets for `pictureTimeout`. `isFilterMissing` is true if the packet
    /// filter, which might receive them, isn't installed.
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
    /// Returns an empty string if this computer hasn't lost any packets.
    QString busyComputer() const;

    const GigeConnection m_connection;
    const std::optional<StreamSocket>& m_socket;
    const std::atomic<std::size_t>& m_packetSize;
    CameraServices& m_services;

    GigeConfig m_settings;
    QString m_cameraName;
    Clock::time_point m_filterSince;
    bool m_hasReportedFirewall = false, m_hasReportedUnresponsiveFilter = false;
    /// Since the last call to `begin`.
    struct Run {
        std::uint64_t lostImages = 0, discardedImages = 0;
        /// Since when images have arrived, but no complete ones.
        std::optional<Clock::time_point> incompleteSince;
        bool hasReportedIncompleteImages = false, hasReportedNoPackets = false, hasReportedSlowHost = false;
    } m_run;
};
