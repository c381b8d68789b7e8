#pragma once

#include "supplementary/devicedrivers/genapi/port.h"
#include "supplementary/devicedrivers/genicam/genicam_stream.h"
#include "supplementary/devicedrivers/genicam/gige/gige_connection.h"

#include <memory>

/// Receives the pictures of a GigE Vision camera from its first stream channel.
///
/// An image often consists of more than a thousand packets. `StreamSocket` receives each packet directly at
/// the position in the frame where it most likely belongs. `ImageAssembler` knows these positions, and when
/// an image is complete. If no packets arrive, a firewall may be blocking them, so the stream tries to get
/// them from the packet filter (`GEVFilterInterfaceWrapper`), which may not be installed. `StreamReport`
/// tells the user why pictures are missing. The benchmark gige_reception shows how a change affects the
/// speed.
///
/// The packet size, the multicast group and whether to report lost frames are read from the configuration
/// when the camera is armed, on the main thread.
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
