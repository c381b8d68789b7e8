/*
 * Encodes pictures one at a time with an encoder from the media session. The constructor opens the
 * session, `init` opens the encoder and allocates one reusable picture, and each `compress` copies
 * the caller's planes into that picture and receives one packet. The packet then answers the
 * questions about size, data and frame type until the next `compress`, `init` or `close`. Status
 * codes go through `check`, which logs failures and keeps the text for `getLastError`. Parameter
 * sets are read when they are first requested.
 */
#include "common/misb/comp_engine.h"

#include "common/misb/chroma.h"
#include "common/misb/implementation.h"
#include "common/misb/nal_units.h"

#include <boost/make_shared.hpp>

#include <algorithm>

extern "C" {
#include <libavutil/imgutils.h>
}

using Common::checkAllocated;
using Common::text;

boost::shared_ptr<iCompEngine> qvCreateEncoder(bool hardware, int id, bool logging) {
    return boost::make_shared<CompEngine>(hardware ? AnyHardwareImplementation : SoftwareImplementation, id,
                                          logging);
}

CompEngine::CompEngine(int implementation, int id, bool logging)
    : m_id(id), m_log(text("QVMISB ENC", id), logging) {
    m_log("CompEngine: Requested Impl: " + implementationText(implementation));
    // If the requested implementation can't be opened, the automatic choice is tried. If this
    // fails as well, the constructor returns normally, and the failure is only visible in the log
    // and in `getLastError`.
    if (!check(m_session.open(implementation), "EncoderSession Init") &&
        !check(m_session.open(AutomaticImplementation), "EncoderSession Init"))
        return;
    m_log(text("CompEngine: Actual Impl: ", implementationText(m_session.implementation()),
               " Version: ", AV_VERSION_MAJOR(avcodec_version()), ".", AV_VERSION_MINOR(avcodec_version())));
}

// Success doesn't clear `m_error`, so it describes the last failure, not the last call. The colon
// appears only before the symbolic name, as in "failed with error code:
// MFX_ERR_INVALID_VIDEO_PARAM". Other codes follow as a plain number.
bool CompEngine::check(MediaStatus status, const char* call) {
    if (status == MediaOk)
        return true;
    const std::string code =
        status == MediaParametersInvalid ? "MFX_ERR_INVALID_VIDEO_PARAM" : std::to_string(status);
    m_error = text("Encoder ", m_id, ": ", call, " failed with error code",
                   status == MediaParametersInvalid ? ": " : " ", code);
    m_log(text("Function failure: ", call, " Code: ", code));
    return false;
}

void CompEngine::getLastError(char* buffer, int bufferSize) {
    if (buffer && bufferSize > 0)
        std::copy_n(m_error.data(), std::min(m_error.size(), std::size_t(bufferSize)), buffer);
}

// The result depends on the session: software gets rate control method 1, all other
// implementations get 14. With a null pointer, nothing is written.
bool CompEngine::getDefaultSettings(EncoderSettings* settings) {
    if (settings)
        *settings = {
            .targetUsage = 4,
            .sessionImplementation = implementation(),
            .bitstreamBufferSize = 12582912,
            .chromaMode = 1,
            .frameRate = 30,
            .gopPicSize = 30,
            .gopRefDist = 1,
            .idrInterval = 1,
            .numRefFrame = 9,
            .rateControlMethod = implementation() == SoftwareImplementation ? 1 : 14,
            .targetKbps = 5000,
            .initialDelayInKB = 0,
            .maxKbps = 10000,
            .qpI = 0,
            .qpP = 0,
            .qpB = 0,
            .accuracy = 0,
            .convergence = 0,
            .qvbrQuality = 23,
            .bufferSizeInKB = 0,
        };
    return true;
}

bool CompEngine::init(const EncoderSettings& settings, int width, int height) {
    // This also discards the parameter sets of the previous encoder. Otherwise,
    // `readParameterSets` would keep returning them for the new settings.
    close();
    m_settings = settings;
    m_width = width;
    m_height = height;
    m_log(text("TargetUsage: ", settings.targetUsage));
    m_log(text("RateControlMethod: ", settings.rateControlMethod));
    if (!check(m_session.openEncoder(settings, width, height, false, m_encoder), "Encoder->Init")) {
        close();
        return false;
    }
    if (implementationKind() == 1)
        m_log("Hardware encoding enabled");

    m_encoded.reset(checkAllocated(av_packet_alloc()));
    m_picture.reset(checkAllocated(av_frame_alloc()));
    m_picture->width = m_encoder->width;
    m_picture->height = m_encoder->height;
    m_picture->format = m_encoder->pix_fmt;
    m_picture->pts = 0;
    // `compress` checks only `m_encoder` before using the picture, so the encoder must not remain
    // open without one.
    if (!check(mediaStatus(av_frame_get_buffer(m_picture.get(), 0)), "AllocateSurfacePool")) {
        close();
        return false;
    }
    const std::ptrdiff_t strides[] = {m_picture->linesize[0], m_picture->linesize[1], m_picture->linesize[2],
                                      m_picture->linesize[3]};
    // Planes that the caller omits are not copied, so they need defined contents from the start.
    // Without chroma, the pictures are gray.
    av_image_fill_black(m_picture->data, strides, m_encoder->pix_fmt, m_encoder->color_range,
                        m_picture->width, m_picture->height);
    return true;
}

/// Copies the caller's planes, which have no padding. If the size is odd, their last column and row contain
/// only luma.
void CompEngine::copyPicture(const std::uint8_t* luma, const std::uint8_t* chroma,
                             const std::uint8_t* secondChroma) {
    AVFrame& picture = *m_picture;
    const int columns = m_width / 2, rows = m_height / 2;
    if (luma)
        av_image_copy_plane(picture.data[0], picture.linesize[0], luma, m_width, picture.width,
                            picture.height);
    // Mode 1 has chroma at half the height, either as two planes or already interleaved. Mode 2
    // has two separate planes at full height. For 352x288, each chroma plane has 176x144 samples
    // in mode 1 and 176x288 in mode 2. In any other combination, the picture keeps the chroma it
    // already has.
    if (m_settings.chromaMode == 1 && chroma && secondChroma) {
        interleaveChroma(chroma, columns, secondChroma, columns, picture.data[1], picture.linesize[1],
                         columns, rows);
    } else if (m_settings.chromaMode == 1 && chroma) {
        av_image_copy_plane(picture.data[1], picture.linesize[1], chroma, m_width, picture.width, rows);
    } else if (m_settings.chromaMode == 2 && chroma && secondChroma) {
        av_image_copy_plane(picture.data[1], picture.linesize[1], chroma, columns, columns, picture.height);
        av_image_copy_plane(picture.data[2], picture.linesize[2], secondChroma, columns, columns,
                            picture.height);
    }
}

MediaStatus CompEngine::encode() {
    // If sending fails, the size must be 0 instead of that of the previous packet. Pointers from
    // `encodedData` become invalid here.
    av_packet_unref(m_encoded.get());
    const int sent = avcodec_send_frame(m_encoder.get(), m_picture.get());
    // The time advances by one per call, even after a failure, and doesn't depend on the caller's
    // `frameNumber`, which is only logged.
    ++m_picture->pts;
    return mediaStatus(sent < 0 ? sent : avcodec_receive_packet(m_encoder.get(), m_encoded.get()));
}

bool CompEngine::compress(const std::uint8_t* luma, const std::uint8_t* chroma,
                          const std::uint8_t* secondChroma, std::int64_t frameNumber, bool verbose,
                          bool* deviceLost) {
    if (deviceLost)
        *deviceLost = false;
    if (!m_encoder) {
        m_error = "CompressFrame: workingSurface is NULL.";
        return false;
    }
    // The encoder may still hold a reference to the previous picture. In this case, this makes a
    // copy, so that the new planes don't overwrite what it is reading. The copy retains the old
    // contents for planes that are omitted.
    if (!check(mediaStatus(av_frame_make_writable(m_picture.get())), "AllocateSurfacePool"))
        return false;
    copyPicture(luma, chroma, secondChroma);
    const MediaStatus status = encode();
    // Set before the check, because the caller needs it when this function returns false.
    if (deviceLost)
        *deviceLost = status == MediaDeviceLost;
    if (!check(status, "EncodeFrameAsync"))
        return false;
    if (verbose && frameNumber >= 0)
        m_log(text("Frame: ", frameNumber, " DataLength: ", encodedSize(), " FrameType: ", frameType()));
    return true;
}

bool CompEngine::close() {
    m_encoder.reset();
    m_picture.reset();
    m_encoded.reset();
    m_sps.clear();
    m_pps.clear();
    return true;
}

std::uint32_t CompEngine::encodedSize() {
    return m_encoded ? std::uint32_t(m_encoded->size) : 0;
}

const std::uint8_t* CompEngine::encodedData() {
    return m_encoded ? m_encoded->data : nullptr;
}

std::uint16_t CompEngine::frameType() {
    constexpr std::uint16_t i = 0x1, p = 0x2, reference = 0x40, idr = 0x80;
    // Key frames yield 0xC1, all others 0x42. Without a packet, the result is 0x42, too.
    return m_encoded && m_encoded->flags & AV_PKT_FLAG_KEY ? i | reference | idr : p | reference;
}

/// Encoders that write the parameter sets into their stream don't provide them separately. So this function
/// opens a second encoder to get them.
void CompEngine::readParameterSets() {
    // The sets are kept until `close`, so the second encoder is opened only once. After a failure
    // `m_sps` is still empty, and the next request tries again.
    if (!m_encoder || !m_sps.empty())
        return;
    Common::AvPointer<AVCodecContext> encoder;
    if (!check(m_session.openEncoder(m_settings, m_width, m_height, true, encoder), "GetVideoParam"))
        return;
    // The strings keep their own copies, because the second encoder and its `extradata` are
    // released at the end of this function.
    m_sps = nalUnit(encoder->extradata, encoder->extradata_size, SequenceParameterSet);
    m_pps = nalUnit(encoder->extradata, encoder->extradata_size, PictureParameterSet);
}

const std::uint8_t* CompEngine::spsData() {
    readParameterSets();
    return reinterpret_cast<const std::uint8_t*>(m_sps.data());
}

const std::uint8_t* CompEngine::ppsData() {
    readParameterSets();
    return reinterpret_cast<const std::uint8_t*>(m_pps.data());
}

std::uint16_t CompEngine::spsSize() {
    readParameterSets();
    return std::uint16_t(m_sps.size());
}

std::uint16_t CompEngine::ppsSize() {
    readParameterSets();
    return std::uint16_t(m_pps.size());
}

int CompEngine::implementation() {
    return m_session.implementation();
}

int CompEngine::implementationKind() {
    // The `::` is necessary because this method hides the function of the same name.
    return ::implementationKind(implementation());
}

int CompEngine::hardwareAdapter() {
    return ::hardwareAdapter(implementation());
}
