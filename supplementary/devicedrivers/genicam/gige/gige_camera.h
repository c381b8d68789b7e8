/*
 * Ties a port, a control object, a node map and a stream into one camera that can be armed,
 * stopped and disconnected. Both prepare methods stop a running acquisition, configure the stream,
 * and then start the grabber thread before the camera sends. Disconnecting ends the heartbeats
 * first, then the acquisition, then control, and closes the port last, because the earlier steps
 * still send commands through it.
 */
#pragma once

#include "supplementary/devicedrivers/genicam/genicam_camera.h"
#include "supplementary/devicedrivers/genicam/genicam_grabber_thread.h"
#include "supplementary/devicedrivers/genicam/gige/gige_control.h"
#include "supplementary/devicedrivers/genicam/gige/gige_port.h"
#include "supplementary/devicedrivers/genicam/gige/gige_stream.h"

#include <memory>

/// A connected GigE Vision camera. Used on the main thread, like its manager.
class GigeCamera : public GenicamCamera {
    Q_OBJECT

public:
    GigeCamera(std::shared_ptr<GigePort> port, std::unique_ptr<GigeControl> control,
               std::unique_ptr<GenApi::NodeMap> nodes, std::shared_ptr<GigeStream> stream);
    ~GigeCamera() override;

    GenApi::NodeMap* nodeMap() const override { return m_nodes.get(); }
    std::shared_ptr<GenicamStream> stream() const override { return m_stream; }
    bool releaseDevice(bool abort) override;
    bool isGrabbing() const override { return m_grabber != nullptr; }
    bool supportsMulticast() const override { return true; }

    bool prepareRecord(void** hostBuffers, int count, int frameSize) override;
    bool prepareRecordEx(const Common::DataTypeHandle& dataType) override;
    void stopAcquisition() override;
    /// Stops only the camera, not the reception. After a lost connection, the camera may still be running.
    void endAcquisition();

    void setHeartbeat(std::chrono::milliseconds interval);
    void disconnect() override;

private:
    bool startGrabber();
    void startAcquisition();

    const std::shared_ptr<GigePort> m_port;
    const std::unique_ptr<GenApi::NodeMap> m_nodes;
    const std::shared_ptr<GigeStream> m_stream;
    // Null after `disconnect`, which makes `startGrabber` return false. `endAcquisition` needs it
    // to be set.
    std::unique_ptr<GigeControl> m_control;
    // Exists from the start of reception until `stopAcquisition`, which returns early without it.
    std::unique_ptr<GenicamGrabberThread> m_grabber;
};
