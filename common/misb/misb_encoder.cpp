#include "common/misb/misb_encoder.h"

#include "common/data/video_data_type.h"
#include "common/misb/settings.h"
#include "common/misb/transport_stream.h"
#include "common/video_processor/convert_to_format.h"

#include <boost/make_shared.hpp>

using Common::VideoFormat;

namespace {

/// Returns the metadata with the header that receivers expect. Without it, they would take the first bytes of
/// the metadata for the header. Returns nothing if the caller has already added a header, or if the size
/// doesn't fit in it.
Common::ByteArray metadataCell(std::uint8_t& counter, const std::uint8_t* data, int size) {
    constexpr std::uint8_t metadataKey[] = {0x06, 0x0E, 0x2B, 0x34};
    Common::ByteArray cell;
    if (size < int(sizeof metadataKey) || size > 0xFFFF ||
        !std::equal(std::begin(metadataKey), std::end(metadataKey), data))
        return cell;
    const std::uint8_t head[] = {0, counter++, 0xDF, std::uint8_t(size >> 8), std::uint8_t(size)};
    cell.append(head, sizeof head);
    cell.append(data, std::size_t(size));
    return cell;
}

} // namespace

boost::shared_ptr<iMISBEncoder> qvCreateMISBEncoder() {
    return boost::make_shared<MISBEncoder>();
}

MISBEncoder::MISBEncoder() {
    Common::Settings file(Common::Settings::misbFile(), Common::Settings::IniFormat);
    file.beginGroup("Encoder");
    m_implementation = int(file.value("Implementation", std::uint32_t(AnyHardwareImplementation)));
}

MISBEncoder::~MISBEncoder() = default;

bool MISBEncoder::addStream(int id, int streamType, bool encode, int width, int height) {
    if (id <= associationPid || id >= nullPid)
        return false;
    const std::lock_guard lock(m_mutex);
    const auto added = m_streams.insert_or_assign(id, MISBExtraInfo{streamType, encode, width, height}).first;
    // Add the stream now, because many receivers look for streams only in the first tables that they get.
    addToMultiplexer(id, added->second);
    m_streams.try_emplace(companionId(id), MISBExtraInfo{metadataStreamType});
    return true;
}

void MISBEncoder::addToMultiplexer(int id, MISBExtraInfo& stream) {
    // If the size is odd, the engine omits the last column or row.
    const int odd = stream.encode ? 1 : 0;
    m_multiplexer.addProgramStream(id, stream.streamType, stream.width & ~odd, stream.height & ~odd);
    stream.isInMultiplexer = true;
}

std::unique_ptr<CompEngine> MISBEncoder::makeEngine(int id, const MISBExtraInfo& stream, int size,
                                                    int quality, double frameRate, bool intraOnly,
                                                    int bitRate) {
    auto engine = std::make_unique<CompEngine>(m_implementation, id, true);
    if (engine->implementationKind() == 0)
        m_implementation = SoftwareImplementation; // so that the next engines don't search for hardware
    EncoderSettings settings;
    engine->getDefaultSettings(&settings);
    settings.frameRate = frameRate >= 1 ? int(frameRate) : 30;
    // New receivers can't show anything before the next key frame, so there is at least one every 2 s.
    if (intraOnly)
        settings.gopPicSize = 1;
    else if (frameRate > 0)
        settings.gopPicSize = int(std::clamp(2 * frameRate, 1., double(settings.gopPicSize)));
    // Receivers treat luma without colors as gray levels from 0 to 255.
    settings.chromaMode = stream.colour ? 1 : 0;
    settings.qvbrQuality = quality;
    // Pictures must fit through the multiplexer. The bit rate ensures this on average. The size of key frames
    // is limited by the encoder's buffer, which they may exceed a little.
    constexpr int maxPictureSize = maxPayloadSize / 10 * 9;
    const auto limited = [&](double kbps) {
        return int(std::min(kbps, maxPictureSize * 8. / 1000 * settings.frameRate));
    };
    settings.targetKbps = limited(bitRate);
    settings.maxKbps = limited(bitRate * 1.5);
    settings.bitstreamBufferSize = std::max(settings.bitstreamBufferSize, size);
    settings.bufferSizeInKB = maxPictureSize / 1024;
    return engine->init(settings, stream.width, stream.height) ? std::move(engine) : nullptr;
}

int MISBEncoder::sendFrame(int id, bool colour, const std::uint8_t* data, int size, std::uint64_t timestamp,
                           int quality, double frameRate, bool intraOnly, int bitRate) {
    const std::lock_guard lock(m_mutex);
    const auto found = m_streams.find(id);
    if (found == m_streams.end())
        return 0;
    MISBExtraInfo& stream = found->second;
    if (!stream.isInMultiplexer)
        addToMultiplexer(id, stream);
    if (stream.encode && !stream.engine) {
        stream.colour = colour;
        stream.engine = makeEngine(id, stream, size, quality, frameRate, intraOnly, bitRate);
        if (!stream.engine)
            return 0;
    }
    if (!m_sender.isOpen() || !data)
        return 0;
    if (!stream.encode) {
        const Common::ByteArray cell = stream.streamType == metadataStreamType
                                           ? metadataCell(stream.cells, data, size)
                                           : Common::ByteArray();
        return m_multiplexer.sendAccessUnit(id, colour, cell.empty() ? data : cell.data(),
                                            cell.empty() ? size : int(cell.size()), intraOnly, timestamp);
    }
    if (!compress(stream, data, size, timestamp))
        return 0;
    return m_multiplexer.sendAccessUnit(id, colour, stream.engine->encodedData(),
                                        int(stream.engine->encodedSize()), stream.engine->frameType() & 1,
                                        timestamp);
}

bool MISBEncoder::compress(MISBExtraInfo& stream, const std::uint8_t* data, int size,
                           std::uint64_t timestamp) {
    const std::int64_t pixels = std::int64_t(stream.width) * stream.height;
    const std::int64_t needed = pixels * (stream.colour ? 3 : 1);
    const std::uint8_t* luma = data;
    const std::uint8_t* chroma = nullptr;
    Common::FrameHandle converted;
    try {
        if (size < needed)
            Common::raise(Common::text("A picture to be sent has ", size, " bytes, but needs ", needed, "."));
        if (stream.colour) {
            const auto type = Common::VideoDataType::create(24, stream.width, 3 * stream.width, stream.height,
                                                            VideoFormat::Rgb24);
            const auto picture = boost::make_shared<Common::Buffer>(const_cast<std::uint8_t*>(data), size);
            converted = Common::VideoProcessor::convertToFormat(
                Common::Frame::create(type, picture, Common::Timestamp(timestamp), 0),
                VideoFormat::Yuv420SemiPlanar);
            luma = converted->getBuffer()->getData();
            chroma = luma + pixels;
        }
    } catch (const Common::GeneralException&) {
        return false; // already logged
    }
    bool isDeviceLost = false;
    const bool isCompressed = stream.engine->compress(luma, chroma, nullptr, 0, false, &isDeviceLost);
    if (isDeviceLost)
        stream.engine.reset(); // the next picture creates a new one
    return isCompressed;
}

bool MISBEncoder::open(const char* localAddress, int, const char* destinationAddress, int port) {
    const std::lock_guard lock(m_mutex);
    m_sender.open(localAddress, destinationAddress, port);
    m_multiplexer.enablePsi();
    return true;
}

bool MISBEncoder::close() {
    const std::lock_guard lock(m_mutex);
    m_multiplexer.disablePsi();
    m_sender.close();
    return true;
}

std::uint16_t MISBEncoder::makeStreamId(int program, int index) {
    return ::makeStreamId(program, index);
}

bool MISBEncoder::isHardwareAvailable() {
    return CompEngine(AnyHardwareImplementation, 0, false).implementationKind() == 1;
}

bool MISBEncoder::isHardwareStream(int id) {
    const std::lock_guard lock(m_mutex);
    const auto found = m_streams.find(id);
    return found != m_streams.end() && found->second.engine &&
           found->second.engine->implementationKind() == 1;
}
