/*
 * Runs a pylon camera on top of the generic GenICam driver: it stores the settings, builds their
 * controls and delivers timestamped frames. prepareRecord sets up the clock, the frame queue and
 * the counters before the base class takes over. recordFrame then waits in slices until a frame
 * arrives, the camera is stopped or the timeout ends. The overloads for host buffers call the
 * frame-based ones and copy the result. Lost frames are reported as they accumulate or as a total
 * in endRecord, depending on the logging level, which the settings page may change during a
 * recording.
 */
#include "supplementary/devicedrivers/baslercam/pylon_driver_device.h"

#include "interfaces/device_data_type.h"
#include "supplementary/devicedrivers/baslercam/pylon_camera_registry.h"
#include "supplementary/devicedrivers/genicam/options/number_field.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>

#include <algorithm>
#include <cstring>
#include <limits>

using DeviceDriver::Problem;

namespace {

// Does nothing if the camera lacks the node or the entry, or if the mode can't be written now. A
// failure here doesn't stop the preparation.
void makeContinuous(const GenicamCamera& camera) {
    try {
        const GenApi::CEnumerationPtr mode = camera.nodeMap()->GetNode("AcquisitionMode");
        const GenApi::IEnumEntry* const continuous = mode ? mode->GetEntryByName("Continuous") : nullptr;
        if (continuous && GenApi::IsWritable(mode.node()))
            mode->SetIntValue(continuous->GetValue());
    } catch (const std::exception&) {
        // The camera may have no other mode.
    }
}

} // namespace

PylonDriverDevice::PylonDriverDevice(const DeviceDriver::Host& host)
    : GenicamDriverContext(
          host, [](CameraServices& services) { return std::make_shared<PylonCameraRegistry>(services); }) {}

PylonDriverDevice::~PylonDriverDevice() noexcept(false) {
    // Called here and not left to the base class, whose destructor runs after this class's members
    // are gone. An exception passes on to sdClose, which reports it.
    releaseCamera();
}

// The configuration

void PylonDriverDevice::getConfig(void* block) const {
    PylonDriverConfig stored{
        .timeout = m_timeout, .discardsPartialFrames = m_discardsPartialFrames, .logging = m_logging};
    setConfigText(stored.cameraName, config().displayName);
    setConfigText(stored.serialNumber, config().cameraIdentifier);
    // Copied bytewise because the host's block needn't be aligned. Exactly the 332 bytes of the
    // packed struct are written.
    std::memcpy(block, &stored, sizeof stored);
}

void PylonDriverDevice::setConfig(const void* block) {
    PylonDriverConfig stored;
    std::memcpy(&stored, block, sizeof stored);
    const auto text = [](const auto& field) {
        // The length is bounded by the field, so a name that fills all 256 characters without a
        // terminating zero gives a view of 256 characters and doesn't run into serialNumber.
        return std::string_view(field, strnlen(field, std::size(field)));
    };
    GenicamConfigBlock& connection = GenicamDriverContext::config();
    setConfigText(connection.displayName, text(stored.cameraName));
    setConfigText(connection.cameraIdentifier, text(stored.serialNumber));
    m_timeout = stored.timeout;
    m_discardsPartialFrames = stored.discardsPartialFrames;
    m_logging = stored.logging;
}

QList<QWidget*> PylonDriverDevice::addSettings(QFormLayout& form) {
    auto* timeout = new NumberField(0, std::numeric_limits<int>::max());
    timeout->setToolTip("Timeout to wait for a frame to arrive");
    // Each control gets its value before its signal is connected, so building the page doesn't
    // notify the host of a change.
    timeout->setValue(m_timeout);
    QObject::connect(timeout, &NumberField::entered, timeout, [this, timeout] {
        m_timeout = timeout->value();
        notifyConfigChanged(false);
    });

    auto* discards = new QCheckBox("Discard Partial Frames");
    discards->setToolTip("Throw away any frames where part of the image was not received");
    discards->setChecked(m_discardsPartialFrames);
    QObject::connect(discards, &QCheckBox::toggled, discards, [this](bool isOn) {
        m_discardsPartialFrames = isOn;
        notifyConfigChanged(false);
    });

    auto* logging = new QComboBox;
    logging->setToolTip("Select the level of logging needed for dropped frames");
    // The order must match the Logging enum, because the index is cast directly to a level: index
    // 2 becomes Detailed.
    logging->addItems({"Do Not Log", "Log Total Drops", "Detailed Logging"});
    // A stored level may be out of range, as setConfig takes it unchecked. A stored 7 is shown as
    // entry 2, while m_logging keeps the 7 until the user selects another entry.
    logging->setCurrentIndex(
        std::clamp<int>(m_logging, PylonDriverConfig::None, PylonDriverConfig::Detailed));
    QObject::connect(logging, qOverload<int>(&QComboBox::currentIndexChanged), logging, [this](int level) {
        m_logging = PylonDriverConfig::Logging(level);
        notifyConfigChanged(false);
    });

    form.addRow("Acquisition Timeout", timeout);
    form.addRow(discards);
    form.addRow("Log Dropped Frames", logging);
    return {timeout, discards, logging};
}

// The camera

bool PylonDriverDevice::checkForNewCameras() {
    // Returns true or throws, but never returns false.
    if (!findCameras().isEmpty())
        return true;
    const Problem problem = missingCameraProblem();
    // This is only for the log. The exception is shown to the user in a message box.
    host().logMessage(Common::Log::Information, problem.title, problem.text);
    throw Problem{problem.text + '!', "Warning"};
}

Problem PylonDriverDevice::missingCameraProblem() const {
    // The cast relies on the constructor, whose factory creates a PylonCameraRegistry.
    return static_cast<const PylonCameraRegistry&>(manager()).problem();
}

// Frames

void PylonDriverDevice::prepareRecord(const Common::DataTypeHandle& dataType, bool liveOnly) {
    constexpr std::size_t maxWaitingFrames = 10;
    const GenicamCameraHandle camera = manager().canStartStreaming() ? manager().currentCamera() : nullptr;
    if (camera && camera->nodeMap()) {
        makeContinuous(*camera);
        m_clock = CameraClock(*camera);
        camera->stream()->setHandOverOptions({maxWaitingFrames, !m_discardsPartialFrames});
        // The result is ignored: losses from before this recording mustn't count in the total that
        // endRecord takes.
        camera->stream()->takeLostFrames();
    }
    m_reportedLostFrames = 0;
    m_bufferIndex = 0;
    GenicamDriverContext::prepareRecord(dataType, liveOnly);
}

Common::FrameHandle PylonDriverDevice::recordFrame(bool /*liveOnly*/) {
    using std::chrono::milliseconds;
    // The deadline is fixed once, so waiting in several slices doesn't extend the timeout. With a
    // timeout of 0, the loop body still runs once and polls for a frame.
    const auto end = Clock::now() + milliseconds(m_timeout);
    do {
        // Rounded up, so that 0.3 ms left becomes a wait of 1 ms instead of repeated waits of 0
        // ms. The upper limit below makes the loop return regularly to check for a stop.
        const auto left = std::chrono::ceil<milliseconds>(end - Clock::now());
        const GenicamStream::ReceivedFrame received =
            waitForFrame(std::clamp(left, milliseconds(0), GenicamStream::frameTimeout));
        if (received) {
            reportLostFrames(received.lostFrames);
            received.frame->setTimestamp(
                m_clock.timeOf(received.cameraTicks, received.frame->getTimestamp()));
            return received.frame;
        }
        // Checked only when no frame came, so a frame that arrives together with the stop is still
        // delivered. A stop sets no error text, unlike a timeout.
        if (isStopped())
            return {};
    } while (Clock::now() < end);
    setError("Timeout waiting for a frame to be acquired");
    return {};
}

/// For hosts that provide their own buffers.
void PylonDriverDevice::prepareRecord(void* const* /*buffers*/, bool liveOnly) {
    const auto info = std::make_unique<StreamingDeviceInfo>();
    // The host's buffers aren't needed yet; only the data type is derived here, from the current
    // format.
    format().describe(*info);
    prepareRecord(dataTypeFromInfo(*info), liveOnly);
}

std::optional<DeviceDriver::HostBufferFiller::FilledBuffer>
PylonDriverDevice::recordFrame(void* const* buffers, bool liveOnly) {
    const Common::FrameHandle frame = recordFrame(liveOnly);
    if (!frame)
        return {};
    // Yields 0, 1, 0, 1 and so on, advancing only when there is a frame. The buffer must hold a
    // whole frame, since the frame determines the size copied.
    const int index = std::exchange(m_bufferIndex, (m_bufferIndex + 1) % hostBufferCount);
    std::memcpy(buffers[index], frame->getBuffer()->getData(), frame->getBuffer()->getSize());
    return FilledBuffer{index, std::uint64_t(frame->getTimestamp().ticks())};
}

void PylonDriverDevice::reportLostFrames(std::uint64_t lostFrames) {
    constexpr std::chrono::seconds pause{1};
    // lostFrames is a running total. If it is 3, then 5 half a second later, then 10 after another
    // second, the messages say 3 and 7. The comparison also keeps the unsigned subtraction below
    // from wrapping.
    if (m_logging != PylonDriverConfig::Detailed || lostFrames <= m_reportedLostFrames ||
        Clock::now() < m_lastReportTime + pause)
        return;
    m_lastReportTime = Clock::now();
    const std::uint64_t count = lostFrames - std::exchange(m_reportedLostFrames, lostFrames);
    logToHost(Warning, "Dropped Frames",
              count == 1 ? QString("One frame was dropped.") : QString("%1 frames were dropped.").arg(count));
}

void PylonDriverDevice::endRecord() {
    GenicamDriverContext::endRecord();
    const GenicamCameraHandle camera = manager().currentCamera();
    // Taken after the base class has ended the recording. It includes losses that the detailed
    // messages already mentioned, and those after the last frame, which they can't cover.
    const std::uint64_t lost = camera ? camera->stream()->takeLostFrames() : 0;
    if (lost != 0 && m_logging != PylonDriverConfig::None)
        logToHost(Warning, "Dropped Frame Total",
                  QString("A total of %1 frames were dropped during the recording.").arg(lost));
}
