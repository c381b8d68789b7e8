#pragma once

#include "supplementary/devicedrivers/genapi/port.h"
#include "supplementary/devicedrivers/genicam/genicam_stream.h"
#include "supplementary/devicedrivers/genicam/gige/gige_connection.h"

#include <memory>

/// The pictures of a GigE Vision camera, from its first stream channel. The packet size, the multicast
/// group and the report of lost frames are those of the configuration when the camera is armed, in the
/// main thread.
class GigeStream : public GenicamStream {
    Q_OBJECT

public:
    /// `port` leads to the camera's registers.
    GigeStream(std::shared_ptr<GenApi::Port> port, const GigeConnection& connection,
               CameraServices& services);
    ~GigeStream() override;

    /// Raises `std::system_error`: there is no way to receive.
    bool start() override;
    bool stop() override;
    bool processPackets() override;

    // These raise what the port raises.

    /// Tells the camera where to send, and in which packets.
    bool startStreaming() override;
    /// Whoever makes the camera begin has done so: from now on its silence counts.
    void expectPictures();
    bool stopStreaming() override;

    void abort() override;
    void sendLogMessage(CameraServices::Severity severity, const QString& title,
                        const QString& text) override;

private:
    struct Impl;
    const std::unique_ptr<Impl> m_impl;
};
