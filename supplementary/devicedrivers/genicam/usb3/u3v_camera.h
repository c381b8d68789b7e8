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

/// A connected USB3 Vision camera. Any thread may arm and stop it.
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
    /// After a stall. Raises what hinders the camera; does nothing when it isn't armed any more.
    void restartAcquisition();
    void disconnect() override;

signals:
    /// No pictures come any more: it is lost, or its acquisition must start anew.
    void sigStartReconnect();

private:
    // `m_mutex` is held.

    bool arm(const std::function<void()>& setMode);
    void end();
    void beginAcquisition(const std::function<void()>& makeReady);
    void endAcquisition();
    void endStaleAcquisition();
    /// Returns what undoes it.
    std::function<void()> raiseExposure();

    const std::shared_ptr<U3VPort> m_port;
    const std::unique_ptr<GenApi::NodeMap> m_nodes;
    const U3VConfig m_settings;
    CameraServices& m_services;
    /// Outlives whatever has transfers in flight.
    U3VEventThread m_eventThread;
    const std::shared_ptr<U3VStream> m_stream;
    std::unique_ptr<U3VEvents> m_events;

    std::mutex m_mutex;
    std::condition_variable m_runChanged;
    // Guarded by `m_mutex`.
    /// While the camera is armed.
    std::unique_ptr<GenicamGrabberThread> m_grabber;
    /// Another whenever the camera is armed or stopped.
    int m_run = 0;
    bool m_hasReportedStall = false;
};
