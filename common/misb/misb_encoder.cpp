#include "common/misb/misb_encoder.h"

#include "common/data/video_data_type.h"
#include "common/misb/settings.h"
#include "common/misb/transport_stream.h"
#include "common/video_processor/convert_to_format.h"

#include <boost/make_shared.hpp>

using Common::VideoFormat;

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
    m_streams.insert_or_assign(id, MISBExtraInfo{streamType, encode, width, height});
    m_streams.try_emplace(companionId(id), MISBExtraInfo{metadataStreamType});
    return true;
}

std::unique_ptr<CompEngine> MISBEncoder::makeEngine(int id, const MISBExtraInfo& stream, int size,
                                                    int quality, double frameRate, bool intraOnly,
                                                    int bitRate) {
    auto engine = std::make_unique<CompEngine>(m_implementation, id, true);
    if (engine->implementationKind() == 0)
        m_implementation = SoftwareImplementation; // spares the next ones the search for hardware
    EncoderSettings settings;
    engine->getDefaultSettings(&settings);
    settings.frameRate = frameRate >= 1 ? int(frameRate) : 30;
    if (intraOnly)
        settings.gopPicSize = 1;
    // Receivers take luma without colours as gray levels, from 0 to 255.
    settings.chromaMode = stream.colour ? 1 : 0;
    settings.qvbrQuality = quality;
    settings.bitstreamBufferSize = std::max(settings.bitstreamBufferSize, size);
    // Encoders keep to their buffer only nearly, and take a larger one for rates that need it.
    settings.bufferSizeInKB = largestPayload / 1024 * 9 / 10;
    const double mostKbps = 8. * settings.bufferSizeInKB * settings.frameRate;
    settings.targetKbps = int(std::min<double>(bitRate, mostKbps));
    settings.maxKbps = int(std::min(bitRate * 1.5, mostKbps));
    return engine->init(settings, stream.width, stream.height) ? std::move(engine) : nullptr;
}

int MISBEncoder::sendFrame(int id, bool colour, const std::uint8_t* data, int size, std::uint64_t timestamp,
                           int quality, double frameRate, bool intraOnly, int bitRate) {
    const std::lock_guard lock(m_mutex);
    const auto found = m_streams.find(id);
    if (found == m_streams.end())
        return 0;
    MISBExtraInfo& stream = found->second;
    if (!stream.isReady) {
        stream.colour = colour;
        if (stream.encode) {
            stream.engine = makeEngine(id, stream, size, quality, frameRate, intraOnly, bitRate);
            if (!stream.engine)
                return 0;
        }
        // The engine leaves out the last column or row of an odd size.
        const int odd = stream.encode ? 1 : 0;
        m_multiplexer.addProgramStream(id, stream.streamType, stream.width & ~odd, stream.height & ~odd);
        stream.isReady = true;
    }
    if (!m_sender.isOpen() || !data)
        return 0;
    if (!stream.encode)
        return m_multiplexer.sendAccessUnit(id, colour, data, size, intraOnly, timestamp);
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
        return false; // the log has it
    }
    bool isDeviceLost = false;
    const bool isCompressed = stream.engine->compress(luma, chroma, nullptr, 0, false, &isDeviceLost);
    if (isDeviceLost) {
        stream.engine.reset(); // the next picture makes another one
        stream.isReady = false;
    }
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
