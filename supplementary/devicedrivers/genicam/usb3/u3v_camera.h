#pragma once

#include "supplementary/devicedrivers/genicam/genicam_camera.h"
#include "supplementary/devicedrivers/genicam/genicam_grabber_thread.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_event_thread.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_events.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_stream.h"

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

/// A connected USB3 Vision camera. Any thread may start and stop it.
class U3VCamera : public GenicamCamera {
    Q_OBJECT

public:
    U3VCamera(std::shared_ptr<U3VPort> port, std::unique_ptr<GenApi::NodeMap> nodes,
              const U3VConfig& settings, CameraServices& services);
    ~U3VCamera() override;

    GenApi::NodeMap* nodeMap() const override { return m_nodes.get(); }
    std::shared_ptr<GenicamStream> stream() const override { return m_stream; }
    bool releaseDevice(bool abort) override;
    const std::shared_ptr<USBDevice>& device() const { return m_port->device(); }

    bool prepareRecord(void** hostBuffers, int count, int frameSize) override;
    bool prepareRecordEx(const Common::DataTypeHandle& dataType) override;
    void stopAcquisition() override;
    /// Starts the acquisition again after a stall. Throws if the camera can't start. Does nothing if the
    /// camera has been stopped in the meantime.
    void restartAcquisition();
    void disconnect() override;

signals:
    /// There are no more pictures. Either the camera is disconnected, or its acquisition must be restarted.
    void sigStartReconnect();

private:
    // These functions must be called with `m_mutex` locked, except for `arm`, which locks it, and
    // `endStaleAcquisition`, which is called only in the constructor.

    bool arm(const std::function<void()>& setMode);
    void end();
    void beginAcquisition(const std::function<void()>& makeReady);
    void endAcquisition();
    void endStaleAcquisition();
    /// Returns a function that restores the previous exposure time.
    std::function<void()> raiseExposure();

    const std::shared_ptr<U3VPort> m_port;
    const std::unique_ptr<GenApi::NodeMap> m_nodes;
    const U3VConfig m_settings;
    CameraServices& m_services;
    /// Declared before all objects that have transfers in flight, because it must outlive them.
    U3VEventThread m_eventThread;
    const std::shared_ptr<U3VStream> m_stream;
    std::unique_ptr<U3VEvents> m_events;

    std::mutex m_mutex;
    std::condition_variable m_runChanged;
    // Protected by `m_mutex`.
    /// Null unless the camera is armed.
    std::unique_ptr<GenicamGrabberThread> m_grabber;
    /// Changes whenever the camera is armed or stopped.
    int m_run = 0;
    bool m_hasReportedStall = false;
};
