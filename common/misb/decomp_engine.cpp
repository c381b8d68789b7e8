/*
 * Turns H.264 access units into pictures in a semi-planar 4:2:0 buffer. The constructor opens a
 * session, `init` opens the decoder once it sees both parameter sets, and `decode` fails until
 * then. `m_picture` holds the result of the last decoding and can be null. The size and chroma
 * getters read it through `shape`, so their values can change with each decoded picture.
 * `copyPicture` converts it for callers who want planes.
 */
#include "common/misb/decomp_engine.h"

#include "common/data/video_format.h"
#include "common/misb/chroma.h"
#include "common/misb/implementation.h"
#include "common/misb/nal_units.h"

#include <boost/make_shared.hpp>

#include <algorithm>

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
}

using Common::text;

// With `hardware`, a session that can't use the hardware stays closed instead of changing to
// software. The caller gets an engine even then, and `init` returns false.
boost::shared_ptr<iDecompEngine> qvCreateDecoder(bool hardware, int id, bool logging) {
    return boost::make_shared<DecompEngine>(hardware ? AnyHardwareImplementation : SoftwareImplementation, id,
                                            logging);
}

DecompEngine::DecompEngine(int implementation, int id, bool logging)
    : m_requested(implementation), m_log(text("QVMISB DEC", id), logging) {
    m_log("DecompEngine: Requested Impl: " + implementationText(implementation));
    // A failure is only logged. The session then isn't open, which `init` checks first.
    if (const MediaStatus status = m_session.open(implementation); status != MediaOk)
        m_log(text("DecompEngine: Failed to initialize Media SDK session. Code: ", status));
    else
        m_log(text("DecompEngine: Actual Impl: ", implementationText(m_session.implementation()),
                   " Version: ", AV_VERSION_MAJOR(avcodec_version()), ".",
                   AV_VERSION_MINOR(avcodec_version())));
}

bool DecompEngine::init(const std::uint8_t* header, int length) {
    return init(header, length, AV_NOPTS_VALUE);
}

bool DecompEngine::init(const std::uint8_t* header, int length, std::int64_t time) {
    if (!m_session.isOpen())
        return false;
    // A repeated `init` keeps the decoder and the current picture, and doesn't decode the new
    // header.
    if (m_decoder)
        return true;
    // Both parameter sets have to be in the same buffer. A set from an earlier failed call isn't
    // remembered.
    if (!header || length <= 0 || nalUnit(header, length, SequenceParameterSet).empty() ||
        nalUnit(header, length, PictureParameterSet).empty()) {
        m_log(text("DecodeHeader failed: ", MediaNeedsMoreData));
        return false;
    }
    try {
        m_decoder = m_session.openDecoder();
    } catch (const Common::GeneralException&) {
        m_log(text("Init failed: ", MediaFailed));
        return false;
    }
    // The header may be followed by a picture in the same buffer, so all of it is decoded. `init`
    // succeeds even if this gives no picture yet.
    m_picture = m_decoder->decode(header, length, time);
    return true;
}

bool DecompEngine::decode(const std::uint8_t* data, int length, std::int64_t time) {
    if (!m_decoder)
        return false;
    // Null data keeps the current picture, so a caller can fetch the one that `init` has already
    // decoded. Data with a length of 0 discards it.
    if (data)
        m_picture = length > 0 ? m_decoder->decode(data, length, time) : nullptr;
    if (!m_picture)
        m_log("More data required");
    return m_picture;
}

bool DecompEngine::decode(const std::uint8_t* data, int length, const std::uint8_t** picture, int* format) {
    if (!decode(data, length, AV_NOPTS_VALUE))
        return false;
    if (picture) {
        // The copy is only made if planes are wanted. `m_planes` is reused, so the pointer that
        // the caller gets is valid until the next copy.
        if (!copyPicture()) {
            m_log("Video parameters changed and are incompatible");
            return false;
        }
        *picture = m_planes.data();
    }
    if (format)
        *format = int(Common::VideoFormat::Yuv420SemiPlanar);
    return true;
}

/// Stores luma, followed by interleaved chroma, in `m_planes`. The rows of both have the coded width.
bool DecompEngine::copyPicture() {
    const AVFrame& from = *m_picture;
    // Callers get the size as 16-bit numbers, rounded up to complete macroblocks.
    constexpr int maxSide = 0xFFFF / 16 * 16;
    // The limit is 65520. A width of 65521 would be rounded up to 65536, which becomes 0 in 16
    // bits, and the buffer would be too small.
    if (from.width > maxSide || from.height > maxSide)
        return false;
    const int width = codedWidth(), height = codedHeight();
    // Odd sizes are rounded up, so that the last column and row keep their color: a width of 1919
    // needs 960 chroma columns.
    const int columns = (from.width + 1) / 2, rows = (from.height + 1) / 2;
    // For 1920x1080, the coded height is 1088: 2088960 bytes of luma, then half as many of chroma,
    // 3133440 in total. The conversion to `std::size_t` comes first because the product of the
    // largest sides doesn't fit into an `int`.
    m_planes.resize(std::size_t(width) * height * 3 / 2);
    std::uint8_t* const chroma = m_planes.data() + std::size_t(width) * height;
    switch (from.format) {
    case AV_PIX_FMT_GRAY8:
        // 128 is the neutral chroma value, so the picture stays gray.
        std::fill(chroma, m_planes.data() + m_planes.size(), std::uint8_t(128));
        break;
    case AV_PIX_FMT_NV12:
        // Each column has two bytes, one for each chroma component.
        av_image_copy_plane(chroma, width, from.data[1], from.linesize[1], 2 * columns, rows);
        break;
    case AV_PIX_FMT_YUV420P:
    case AV_PIX_FMT_YUVJ420P:
        interleaveChroma(from.data[1], from.linesize[1], from.data[2], from.linesize[2], chroma, width,
                         columns, rows);
        break;
    default:
        return false;
    }
    // In all of the formats accepted above, the first plane is luma with one byte per pixel, so
    // one copy serves them all.
    av_image_copy_plane(m_planes.data(), width, from.data[0], from.linesize[0], from.width, from.height);
    return true;
}

void DecompEngine::getLastError(char*, int) {} // everything is in the log

DecompEngine::Shape DecompEngine::shape() const {
    // The picture takes precedence over the stream's values. With neither a picture nor a decoder,
    // the size is 0x0 without a pixel format.
    if (m_picture)
        return {m_picture->width, m_picture->height, m_picture->format};
    if (!m_decoder)
        return {};
    const AVCodecContext& stream = m_decoder->codec();
    return {stream.width, stream.height, stream.pix_fmt};
}

std::uint16_t DecompEngine::cropWidth() {
    return std::uint16_t(shape().width);
}

std::uint16_t DecompEngine::cropHeight() {
    return std::uint16_t(shape().height);
}

std::uint16_t DecompEngine::codedWidth() {
    // For example, 1080 becomes 1088, and 1920 stays as it is.
    return FFALIGN(cropWidth(), 16);
}

std::uint16_t DecompEngine::codedHeight() {
    return FFALIGN(cropHeight(), 16);
}

/// Returns the number that H.264 uses: 0 for gray, 1 for 4:2:0, 2 for 4:2:2, 3 for 4:4:4.
std::uint16_t DecompEngine::chromaFormat() {
    const AVPixFmtDescriptor* const pixels = av_pix_fmt_desc_get(AVPixelFormat(shape().pixels));
    if (!pixels || pixels->nb_components < 3)
        return 0;
    // The shifts are 1 and 1 for 4:2:0, which gives 1. They are 1 and 0 for 4:2:2, which gives 2,
    // and both 0 for 4:4:4, which gives 3.
    return 3 - pixels->log2_chroma_w - pixels->log2_chroma_h;
}

bool DecompEngine::isInitialized() {
    return m_decoder != nullptr;
}

int DecompEngine::requestedImplementation() {
    return m_requested;
}

int DecompEngine::implementationKind() {
    // Without the `::`, the name would refer to this method, which takes no argument.
    return ::implementationKind(m_session.implementation());
}

int DecompEngine::hardwareAdapter() {
    return ::hardwareAdapter(m_session.implementation());
}
