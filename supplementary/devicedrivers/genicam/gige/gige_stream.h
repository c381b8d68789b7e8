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
/// shows the user why pictures are missing. The benchmark gige_reception shows how a change affects the
/// speed.
///
/// The packet size, the multicast group and whether to report lost frames are read from the configuration in
/// `start`. This is possible on the receiving thread, because the main thread is waiting for it.
class GigeStream : public GenicamStream {
    Q_OBJECT

public:
    /// `port` accesses the camera's registers.
    GigeStream(std::shared_ptr<GenApi::Port> port, const GigeConnection& connection,
               CameraServices& services);
    ~GigeStream() override;

    /// Throws `std::system_error` if receiving isn't possible.
    bool start() override;
    bool stop() override;
    bool processPackets() override;

    /// Sets the address to which the camera sends, and the size of its packets. Propagates exceptions from
    /// the port.
    bool startStreaming() override;
    /// Called after the camera has been started. From now on, the user is notified if no packets arrive.
    void expectPictures();
    /// Returns false if the camera doesn't respond, or reports an error.
    bool stopStreaming() override;

    void abort() override;
    void sendLogMessage(CameraServices::Severity severity, const QString& title,
                        const QString& text) override;

private:
    struct Impl;
    const std::unique_ptr<Impl> m_impl;
};
