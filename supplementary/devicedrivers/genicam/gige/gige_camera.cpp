#include "supplementary/devicedrivers/genicam/gige/gige_camera.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"

GigeCamera::GigeCamera(std::shared_ptr<GigePort> port, std::unique_ptr<GigeControl> control,
                       std::unique_ptr<GenApi::NodeMap> nodes, std::shared_ptr<GigeStream> stream)
    : m_port(std::move(port)),
      m_nodes(std::move(nodes)),
      m_stream(std::move(stream)),
      m_control(std::move(control)) {}

GigeCamera::~GigeCamera() {
    disconnect();
}

bool GigeCamera::releaseDevice(bool abort) {
    if (abort) {
        m_stream->abort();
        m_port->endWait();
    }
    return true;
}

bool GigeCamera::prepareRecord(void** hostBuffers, int count, int frameSize) {
    stopAcquisition();
    const std::int64_t payload = getIntegerValue(m_nodes->GetNode("PayloadSize"));
    m_stream->setHostBuffers(hostBuffers, count, frameSize, int(payload));
    return startGrabber();
}

bool GigeCamera::prepareRecordEx(const Common::DataTypeHandle& dataType) {
    stopAcquisition();
    m_stream->setDataType(dataType);
    return startGrabber();
}

bool GigeCamera::startGrabber() {
    if (!m_control)
        return false;
    m_control->acquire();
    m_stream->reset();
    // Get ready to receive before the camera starts sending.
    m_grabber = std::make_unique<GenicamGrabberThread>(m_stream);
    try {
        if (!m_grabber->begin()) {
            m_grabber.reset();
            return false;
        }
        startAcquisition();
        m_stream->expectPictures();
    } catch (...) {
        stopAcquisition();
        throw;
    }
    return true;
}

void GigeCamera::startAcquisition() {
    // With read-only access, we can't start the camera. The program that controls it does that.
    if (m_control->isReadOnly())
        return;
    warnIfNotContinuous();
    // Stop the camera first, because the user may have started it on the page "Advanced". In that case, it
    // doesn't send its pictures anywhere.
    endAcquisition();
    setTLParamsLocked(true);
    if (!m_stream->startStreaming())
        throw GenICam_3_1::RuntimeException("The camera can't be made to send.");
    // Don't wait until this command is done, because some cameras report that only when they stop.
    executeCommand(m_nodes->GetNode("AcquisitionStart"));
    m_control->setStreaming(true);
}

void GigeCamera::stopAcquisition() {
    if (!m_grabber)
        return;
    const GigePort::FailFast failFast(*m_port);
    m_control->setStreaming(false);
    try {
        m_grabber->requestStop();
    } catch (const std::exception&) {
        // The camera may be disconnected.
    }
    m_stream->requestStop();
    m_grabber->wait();
    m_grabber.reset();
    m_stream->clear();
    endAcquisition();
}

void GigeCamera::endAcquisition() {
    if (!m_control->isReadOnly())
        endSending();
}

void GigeCamera::setHeartbeat(std::chrono::milliseconds interval) {
    if (m_control)
        m_control->setHeartbeat(interval);
}

void GigeCamera::disconnect() {
    if (!m_control)
        return;
    m_control->stop();
    stopAcquisition();
    m_control.reset();
    m_port->close();
}
