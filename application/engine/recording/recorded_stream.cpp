#include "application/engine/recording/recorded_stream.h"

#include "application/engine/cameras/frame_layout.h"
#include "application/engine/hosting/camera_conversion.h"
#include "application/engine/hosting/decoding_step.h"
#include "application/engine/status_messages.h"
#include "interfaces/compressed_frame.h"

#include <utility>

namespace Ostrel {

namespace {

std::unique_ptr<CameraConversion> makeConversion(CameraKey camera, const Common::Conversion::Sequence& steps,
                                                 Common::Timestamp recordingStart) {
    if (steps.empty())
        return nullptr;
    auto conversion = std::make_unique<CameraConversion>(camera, steps, true);
    conversion->setRecordingStart(recordingStart);
    return conversion;
}

/// Returns the steps that a camera's frames go through before they are written.
SplitConversion stepsFor(const Lumetra::ExportFilter::CameraData& camera,
                         const RecordedStream::Format& format) {
    if (format.isNative || !format.takesPictures)
        return SplitConversion({});
    return SplitConversion(withDecodingStep(
        format.appliesConversion ? camera.conversion : Common::Conversion::Sequence(), camera.conversion));
}

std::uint64_t counterOf(const CameraFrame::Handle& frame) {
    const auto record = CompressedFrame::read(*frame->frame());
    return record ? record->counter : 0;
}

} // namespace

RecordedStream::RecordedStream(CameraKey key, const Lumetra::ExportFilter::CameraData& camera,
                               Common::Timestamp recordingStart,
                               std::unique_ptr<CompressionFilter> compressor, const Format& format,
                               Output output)
    : m_name(camera.name),
      m_format(format),
      m_output(std::move(output)),
      m_compressor(std::move(compressor)),
      m_dataType(m_compressor ? camera.dataType : nullptr) {
    const SplitConversion steps = stepsFor(camera, format);
    m_decoding = makeConversion(key, steps.decoding, recordingStart);
    m_conversion = makeConversion(key, steps.others, recordingStart);
}

RecordedStream::~RecordedStream() = default;

void RecordedStream::tryConversion(CameraKey key, const Lumetra::ExportFilter::CameraData& camera,
                                   const Format& format) {
    const SplitConversion steps = stepsFor(camera, format);
    // If the camera compresses its frames itself, the format of its images isn't known before they are
    // decoded.
    if (steps.others.empty() || !steps.decoding.empty() || !camera.dataType)
        return;
    const Common::BufferHandle buffer = Common::Buffer::create(camera.dataType->getSize(true));
    std::uint8_t* const bytes = buffer->getData();
    // Fill the image with samples of all values, for both 8 and 16 bits, because some filters search for
    // samples within their limits.
    for (std::uint64_t i = 0; i < buffer->getSize(); ++i)
        bytes[i] = std::uint8_t(i % 2 == 0 ? i >> 1 : i >> 9);
    const Common::Timestamp now = Common::Timestamp::now();
    Common::FrameHandle frame = Common::Frame::create(camera.dataType, buffer, now, 0);
    makeConversion(key, steps.others, now)->process(frame);
}

bool RecordedStream::write(const CameraFrame::Handle& frame) {
    constexpr std::size_t maxWaiting = 16; // H.264 allows no more
    if (!m_decoding)
        return (frame->source() == CameraFrame::Preroll && !m_format.isNative) || writeImage(frame->frame());
    // After a gap, the decoder discards the frames that are waiting.
    if (!m_waiting.empty() && counterOf(frame) != counterOf(m_waiting.back()) + 1)
        m_waiting.clear();
    m_waiting.push_back(frame);
    if (m_waiting.size() > maxWaiting)
        Common::raiseUnlogged("The pictures of camera \"" + m_name.toStdString() + "\" can't be decoded.");
    Common::FrameHandle image = frame->frame();
    m_decoding->process(image);
    if (CompressedFrame::read(*image))
        return true; // the picture comes out with a later frame
    const CameraFrame::Handle owner = m_waiting.front();
    m_waiting.pop_front();
    if (frame->source() == CameraFrame::Preroll)
        return true;
    if (owner != frame) {
        image->setTimestamp(owner->frame()->getTimestamp());
        image->setFrameNumber(owner->frame()->getFrameNumber());
    }
    return writeImage(image);
}

bool RecordedStream::writeImage(Common::FrameHandle image) {
    if (m_conversion)
        m_conversion->process(image);
    if (m_format.holdsOneSize && !fits(image->getDataType())) {
        // The status line cuts long messages in the middle, so the important parts are at the beginning and
        // the end.
        if (!std::exchange(m_isOmitted, true)) {
            m_output.notifyOmitted(true);
            showMessage(Common::Log::Error,
                        Common::text("Camera \"", m_name.toStdString(), "\" is not recorded as \"",
                                     m_format.name.toStdString(), "\" until its images are \"",
                                     m_dataType->toString(),
                                     "\" again, or another recording begins. They have changed to \"",
                                     image->getDataType()->toString(), "\"."));
        }
        return true;
    }
    if (std::exchange(m_isOmitted, false))
        m_output.notifyOmitted(false);
    return m_output.write(m_compressor ? m_compressor->compress(image, false, nullptr) : image);
}

/// Returns true if the image can be written to the same file as the previous ones. Such a file describes its
/// pixels only once.
bool RecordedStream::fits(const Common::DataTypeHandle& type) {
    if (!m_dataType)
        m_dataType = type;
    return !type || haveSameLayout(type, m_dataType);
}

} // namespace Ostrel
