/*
 * Starts, stops and restarts the image acquisition of one USB3 Vision camera. Both ways of
 * preparing a recording end in arm(), which stops the previous run, sets up the stream, begins the
 * grabber thread and then tells the camera to start. After a stall, restartAcquisition() stops and
 * starts the camera while the grabber stays. m_mutex guards the grabber and the run counter, and
 * the counter tells a waiting restart that its run is over.
 */
#include "supplementary/devicedrivers/genicam/usb3/u3v_camera.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"

using namespace std::chrono_literals;

U3VCamera::U3VCamera(std::shared_ptr<U3VPort> port, std::unique_ptr<GenApi::NodeMap> nodes,
                     const U3VConfig& settings, CameraServices& services)
    : m_port(std::move(port)),
      m_nodes(std::move(nodes)),
      m_settings(settings),
      m_services(services),
      m_eventThread(device()->context(), services),
      m_stream(std::make_shared<U3VStream>(m_port, settings, services)) {
    connect(m_stream.get(), &U3VStream::sigStartReconnect, this, &U3VCamera::sigStartReconnect,
            Qt::QueuedConnection);
    if (!device()->isUsb3())
        m_services.logToHost(
            CameraServices::Warning, "Camera connected to USB2 port",
            "The performance of this camera will be greatly improved if it is connected to a "
            "USB3 port.");
    endStaleAcquisition();
    if (!m_settings.enableEvents)
        return;
    try {
        m_events = std::make_unique<U3VEvents>(m_port, *m_nodes, services);
    } catch (const std::exception& problem) {
        // The camera works without events.
        m_services.logVerbose(QString("VRQ: Events: ") + problem.what());
    }
}

U3VCamera::~U3VCamera() {
    disconnect();
}

// May be called repeatedly: without a grabber and events, both steps find nothing left to stop.
// The destructor relies on this after an earlier disconnect.
void U3VCamera::disconnect() {
    stopAcquisition();
    m_events.reset();
}

bool U3VCamera::releaseDevice(bool abort) {
    // Doesn't lock m_mutex, so the stream can be aborted while another thread holds it, for
    // example in end() during the wait for the grabber.
    if (abort)
        m_stream->abort();
    return true;
}

// Acquisition

bool U3VCamera::prepareRecord(void** hostBuffers, int count, int frameSize) {
    const std::int64_t payload = getIntegerValue(m_nodes->GetNode("PayloadSize"));
    return arm([=, this] { m_stream->setHostBuffers(hostBuffers, count, frameSize, int(payload)); });
}

bool U3VCamera::prepareRecordEx(const Common::DataTypeHandle& dataType) {
    return arm([=, this] { m_stream->setDataType(dataType); });
}

bool U3VCamera::arm(const std::function<void()>& setMode) {
    // Must come before the lock below, because stopAcquisition() locks the same non-recursive
    // mutex.
    stopAcquisition();
    if (!device()->isConnected())
        return false;
    // If another program is using the stream, this throws, and that program can continue.
    device()->resetStream();
    const std::lock_guard lock(m_mutex);
    setMode();
    m_stream->reset();
    const GenApi::CIntegerPtr payload = m_nodes->GetNode("PayloadSize");
    m_stream->arm(payload ? payload->GetValue() : 0);
    // From here on the camera counts as armed, so end() in the handler below does its full cleanup
    // if the start fails.
    m_grabber = std::make_unique<GenicamGrabberThread>(m_stream);
    ++m_run;
    try {
        warnIfNotContinuous();
        beginAcquisition([this] { m_grabber->begin(); });
    } catch (...) {
        end();
        throw;
    }
    return true;
}

void U3VCamera::stopAcquisition() {
    const std::lock_guard lock(m_mutex);
    end();
    const auto warn = [this](const QString& title, const QString& text) {
        m_services.logToHost(CameraServices::Warning, title, text);
    };
    // Taken even if the camera wasn't armed. With 3 dropped frames, 1 restart and a delay of 500
    // ms, all three warnings appear. Without logFrameDrops only the last one does, and a delay of
    // 0 suppresses that one.
    const U3VStream::Problems problems = m_stream->takeProblems();
    if (m_settings.logFrameDrops && problems.droppedFrames > 0)
        warn(QString("%1 frame(s) dropped during streaming.").arg(problems.droppedFrames), {});
    if (m_settings.logFrameDrops && problems.restarts > 0)
        warn(QString("%1 reconnect attempt(s) occurred during streaming. Frames are dropped during reconnect "
                     "attempt(s).")
                 .arg(problems.restarts),
             {});
    if (problems.restarts > 0 && m_settings.stallRecoveryDelay > 0)
        warn(QString("Acquisition restart occurred and failed at least once. A %1 ms recovery delay was used "
                     "to correct this issue.")
                 .arg(m_settings.stallRecoveryDelay),
             " If the acquisition restart problem persists, turn on the 'Acquisition restart' delay to the "
             "recovery delay specified. The 'Acquisition restart' setting can be found on the 'Connect' tab "
             "under the 'Control' tab.");
}

void U3VCamera::end() {
    if (!m_grabber)
        return;
    m_grabber->requestStop();
    // m_mutex is held during this wait, so the grabber thread must never wait for that mutex
    // itself, or both would hang.
    m_grabber->wait();
    m_grabber.reset();
    // Ends the delay of a restart that is waiting in restartAcquisition(). It can go on only when
    // the caller releases m_mutex, and then finds a changed counter and gives up.
    ++m_run;
    m_runChanged.notify_all();
    endAcquisition();
    m_stream->clear();
    m_hasReportedStall = false;
}

void U3VCamera::restartAcquisition() {
    std::unique_lock lock(m_mutex);
    if (!m_grabber)
        return;
    // The flag is set at the first stall even if logging is off, and end() clears it, so a run
    // warns at most once.
    if (!std::exchange(m_hasReportedStall, true) && m_settings.logFrameDrops)
        m_services.logToHost(
            CameraServices::Warning, "Image data transfer stalled, frames have been dropped.",
            "This can be avoided by decreasing resolution/frame rate. Alternatively, minimize frames dropped "
            "by reducing the transfer timeout on the connect tab. Streaming restart has been attempted.");
    m_stream->stop();
    endAcquisition();
    // In the meantime, the camera may be stopped, and even started again.
    const auto isOver = [this, run = m_run] { return m_run != run; };
    // Releases m_mutex while it waits. If the run was 5 and the camera is stopped, the counter is
    // 6 and the restart ends here. If the camera is also armed again, it is 7, and the new run
    // isn't disturbed.
    if (m_runChanged.wait_for(lock, std::chrono::milliseconds(m_settings.stallRecoveryDelay), isOver))
        return;
    device()->resetStream();
    beginAcquisition([this] { m_stream->start(); });
}

/// Calls `makeReady`, so that the stream can receive pictures, and then starts the camera.
void U3VCamera::beginAcquisition(const std::function<void()>& makeReady) {
    const auto restoreExposure = raiseExposure();
    try {
        makeReady();
        setTLParamsLocked(true);
        const GenApi::CCommandPtr start = m_nodes->GetNode("AcquisitionStart");
        executeCommand(start);
        if (!isCommandDone(start))
            m_services.logVerbose("VRQ: Acquisition Start node is not done. Frames might still be sent.");
        m_services.logVerbose("After execute streaming");
    } catch (...) {
        // Swallows its own errors, so the error of the start is the one that is thrown again.
        restoreExposure();
        throw;
    }
    restoreExposure();
}

/// Stops the camera, even if it reports errors.
void U3VCamera::endAcquisition() {
    if (device()->isUnplugged())
        return;
    endSending(2000ms);
    try {
        m_stream->disableStreaming();
    } catch (const std::exception&) {
        // The camera has already stopped, or it is disconnected.
    }
}

/// Stops the camera if the program that used it last has ended without doing so.
void U3VCamera::endStaleAcquisition() {
    try {
        if (!areTLParamsLocked())
            return;
        // If that program is still running, this throws.
        const USBDevice::Claim claim(*device(), device()->endpoints().streamInterface);
        endAcquisition();
    } catch (const std::exception& problem) {
        m_services.logVerbose(QString("VRQ: ") + problem.what());
    }
}

// Exposure

namespace {

/// Raises the value to `wanted`, but not above the node's maximum. Never lowers it. Returns a function that
/// restores the previous value.
template <typename Pointer, typename Value>
std::function<void()> raise(const Pointer& node, Value wanted) {
    const Value usual = node->GetValue();
    // For example, 100 with a maximum of 5000 and a wanted value of 20000 becomes 5000. If only 50
    // is wanted, 100 stays, and there is nothing to restore.
    const Value target = std::min(Value(node->GetMax()), wanted);
    if (target <= usual)
        return [] {};
    node->SetValue(target);
    return [node, usual] {
        try {
            node->SetValue(usual);
        } catch (const std::exception&) {
            // The user can see that the pictures are brighter than wanted.
        }
    };
}

} // namespace

std::function<void()> U3VCamera::raiseExposure() {
    try {
        // A null node fails both conversions below, as does a node of another type. The caller
        // then gets a function that does nothing, so it can call the result in any case.
        GenApi::INode* const node = m_settings.forceExposure ? m_nodes->GetNode("ExposureTime") : nullptr;
        if (const GenApi::CFloatPtr number = node)
            return raise(number, double(m_settings.forceExposureValue));
        if (const GenApi::CIntegerPtr number = node)
            return raise(number, std::int64_t(m_settings.forceExposureValue));
    } catch (const std::exception&) {
        // Start with the camera's own exposure time.
    }
    return [] {};
}
