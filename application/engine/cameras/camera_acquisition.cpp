#include "application/engine/cameras/camera_impl.h"
#include "application/engine/hosting/decoding_step.h"
#include "application/engine/recording/file_sink.h"
#include "application/engine/settings.h"
#include "application/engine/status_messages.h"
#include "interfaces/compressed_frame.h"

#include <algorithm>
#include <chrono>
#include <thread>

// This file contains the functions that get a camera's frames, from its driver or from a recording.

namespace Ostrel {

bool Camera::driverFlag() const {
    return m_impl->device && m_impl->device->hasFlag();
}

void Camera::notifyDriverBeforePrepare(bool forRecording) {
    if (m_impl->device)
        m_impl->device->notify(DeviceDriver::BeforeLiveAcquisition, {0, !forRecording, 1, 4});
}

void Camera::notifyDriverStarted(bool forRecording) {
    if (m_impl->device)
        m_impl->device->notify(DeviceDriver::AfterLiveAcquisition, {0, !forRecording, 1, 4});
}

void Camera::abortDriverWait() {
    if (m_impl->device)
        m_impl->device->notify(DeviceDriver::Stop);
}

bool Camera::isDriverHung() const {
    return m_impl->device && m_impl->device->isHung();
}

void Camera::Impl::readDropLog() {
    if (theApplication)
        dropLog = theApplication->recordSettings().FrameDropLog;
}

bool Camera::prepareAcquisition(bool forRecording, bool quiet) {
    if (!m_impl->device)
        return false;
    m_impl->readDropLog();
    // Frames that are missing while none were requested don't count as lost. A running recording always
    // requests frames, even while its camera is disconnected.
    if (!m_impl->isRecording) {
        const std::lock_guard lock(m_impl->dropMutex);
        m_impl->drops.skipTo({});
        m_impl->rateForDrops = 0;
    }
    m_impl->skipped = 0;

    // A camera being recorded stays armed for recording when its acquisition is restarted.
    const bool records = forRecording || m_impl->isRecording;
    const Common::DataTypeHandle format = m_impl->device->dataType();
    std::string reason = m_impl->arm(records);
    // A camera that was reconnected may send other images than before. Its driver has reported that during
    // the first attempt, so a second one can succeed.
    if (!reason.empty() && m_impl->device->dataType() != format)
        reason = m_impl->arm(records);
    const QString error = QString::fromStdString(reason);
    if (std::exchange(m_impl->startError, error) != error)
        emit sigStatusChanged(status(), statusText(), false, 0);
    if (!reason.empty()) {
        const bool isWanted = !records && error.endsWith(DeviceDriver::noCameraSelected);
        // Show the same error only once, until a different one occurs.
        if (!quiet && !isWanted && std::exchange(m_impl->reportedStartError, error) != error)
            showMessage(Common::Log::Error, Common::text(name().toStdString(), ": ", reason), key());
        return false;
    }
    if (!std::exchange(m_impl->reportedStartError, {}).isEmpty())
        dismissMessages(key());
    m_impl->deliversNoFrames &= m_impl->isRecording;
    m_impl->isArmedForRecording = records;
    // The frame rate starts at 0. Restart the timer to give the camera a full second; otherwise it could be
    // shown as not detected.
    m_impl->inputMonitor.start();
    return true;
}

std::string Camera::Impl::arm(bool records) {
    if (compression.isFormatUnsupported()) {
        const Common::DataTypeHandle images = device->dataType();
        const std::string reason =
            SplitConversion(camera.conversion()).decoding.empty()
                ? Common::text("can't compress images of the type \"",
                               images ? images->toString() : "unknown", "\".")
                : "can't compress what the camera has compressed itself. Choose \"ccdata\".";
        return Common::text("Unable to start acquisition with the current compression filter. \"",
                            compression.label().toStdString(), "\" ", reason);
    }
    if (device->prepareRecord(!records))
        return {};
    const std::string error = device->errorString().toStdString();
    return error.empty() ? "Unable to start acquisition." : error;
}

Common::FrameHandle Camera::nextFrame() {
    if (!m_impl->device)
        return {};
    Common::FrameHandle frame;
    try {
        frame = m_impl->device->recordFrame(!m_impl->deliversForRecording());
    } catch (...) {
        m_impl->waitBeforeNextRequest();
        throw;
    }
    if (!frame) {
        m_impl->waitBeforeNextRequest();
        return {};
    }
    m_impl->sinceLastFrame.restart();
    m_impl->checkDrops(*frame);
    m_impl->measureSize(*frame);
    if (m_impl->isSkipped(*frame))
        return {};
    emit sigFrame(frame);
    return frame;
}

void Camera::Impl::waitBeforeNextRequest() const {
    // Some drivers return immediately if there is no frame. To avoid a busy loop, wait for an eighth of the
    // time since the last frame, but no longer than 1 ms.
    const std::chrono::duration<double, std::milli> idle(sinceLastFrame.elapsedMilliseconds());
    std::this_thread::sleep_for(std::min(idle / 8, decltype(idle)(1)));
}

bool Camera::Impl::isSkipped(const Common::Frame& frame) {
    const int skip = frameSkip;
    if (skip <= 0)
        return false;
    const bool isNeeded = CompressedFrame::usesInterFrameCompression(frame);
    if (!cannotSkip.exchange(isNeeded) && isNeeded)
        showMessage(Common::Log::Warning,
                    Common::text("Camera ", camera.name().toStdString(),
                                 " sends H.264, whose pictures need each other. \"Frame skip\" is ignored."));
    if (isNeeded)
        return false;
    const bool isSkipped = skipped != 0;
    skipped = skipped < skip ? skipped + 1 : 0;
    return isSkipped;
}

void Camera::Impl::measureSize(const Common::Frame& frame) {
    const Common::BufferHandle bytes = frame.getBuffer();
    const double size = bytes ? double(bytes->getSize()) : 0, mean = meanFrameSize;
    meanFrameSize = mean == 0 ? size : mean + (size - mean) / 50;
}

void Camera::Impl::checkDrops(const Common::Frame& frame) {
    bool isMeasured = false;
    const double measured = device->measuredFrameRate(&isMeasured);
    // Use the rate measured at the previous frame, because a gap before this frame has already lowered the
    // current rate.
    const double rate = std::exchange(rateForDrops, isMeasured ? measured : 0);
    if (dropLog == Application::RecordSettings::NoDropCheck)
        return;
    // Show at most one message per second, because a bad connection may lose frames all the time.
    constexpr std::int64_t betweenMessages = 10'000'000;
    const Common::Timestamp time = frame.getTimestamp();
    std::unique_lock lock(dropMutex);
    if (!deliversForRecording()) {
        drops.skipTo(time);
        return;
    }
    const std::uint64_t missing = drops.missingBefore(time, rate);
    if (missing != 0 && unreportedDrops == 0)
        firstUnreportedDrop = frame.getFrameNumber() + 1;
    unreportedDrops += missing;
    const bool isDue = !lastDropReport || (dropLog == Application::RecordSettings::EveryDrop &&
                                           time - *lastDropReport >= betweenMessages);
    if (unreportedDrops == 0 || !isDue)
        return;
    lastDropReport = time;
    const std::string message =
        Common::text("Potential frame drop of ", std::exchange(unreportedDrops, 0), " frame(s) at frame ",
                     firstUnreportedDrop, " for camera ", camera.name().toStdString());
    lock.unlock();
    showMessage(Common::Log::Warning, message);
}

void Camera::Impl::resetDrops() {
    const std::lock_guard lock(dropMutex);
    drops.restart();
    lastDropReport.reset();
    unreportedDrops = 0;
}

void Camera::Impl::reportTotalLoss() {
    std::unique_lock lock(dropMutex);
    const std::uint64_t total = drops.total();
    drops.restart();
    lock.unlock();
    if (isRecording && total != 0)
        showMessage(Common::Log::Warning, Common::text("Total potential loss of ", total,
                                                       " frame(s) found in this recording for camera ",
                                                       camera.name().toStdString()));
}

void Camera::endAcquisition() {
    if (m_impl->device)
        m_impl->device->endRecord();
}

// Recorded streams

bool Camera::frameNumberAtTime(Common::Timestamp time, std::uint64_t* frameNumber,
                               Common::Timestamp* frameTime) {
    return m_impl->reader &&
           m_impl->reader->frameNumberAtTime(m_impl->stream->stream, time, frameNumber, frameTime);
}

bool Camera::frameTime(std::uint64_t frameNumber, Common::Timestamp* time) {
    return m_impl->reader && m_impl->reader->frameTime(m_impl->stream->stream, frameNumber, time);
}

Common::FrameHandle Camera::readFrame(std::uint64_t frameNumber, bool decompress) {
    if (!m_impl->reader)
        return {};
    const Common::FrameHandle frame = m_impl->reader->readFrame(m_impl->stream->stream, frameNumber);
    const bool isCompressed = !m_impl->settings.CompressionFilterModule.isEmpty();
    return frame && isCompressed && decompress ? m_impl->compression.decompress(frame) : frame;
}

Common::FrameHandle Camera::readFrameAtTime(Common::Timestamp time, bool decompress) {
    std::uint64_t frameNumber = 0;
    Common::Timestamp found;
    return frameNumberAtTime(time, &frameNumber, &found) ? readFrame(frameNumber, decompress) : nullptr;
}

} // namespace Ostrel
