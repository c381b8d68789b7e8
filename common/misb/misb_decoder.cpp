/*
 * Adapts a `MISBDecodeStream` to an interface that reports failures by return value. `start`,
 * `stop`, `setDecoding` and the frame calls run as lambdas inside `attempt`, which holds the
 * mutex, so calls from several threads run one after the other. The receiver exists only from a
 * successful `start` until `stop`. Outside of that, `receiver` throws, which `attempt` turns into
 * false and a text for `errorText`.
 */
#include "common/misb/misb_decoder.h"

#include "common/misb/transport_stream.h"
#include "common/system/raise.h"

#include <boost/make_shared.hpp>

#include <algorithm>

namespace {

void describe(const DecoderFrameInfo& frame, int& width, int& height, int& colourCode, int& size,
              std::uint64_t& timestamp, bool& startFlag) {
    width = frame.width;
    height = frame.height;
    colourCode = frame.colourCode;
    size = int(frame.data->getSize());
    timestamp = frame.timestamp;
    startFlag = true;
}

} // namespace

boost::shared_ptr<iMISBDecoder> qvCreateMISBDecoder() {
    return boost::make_shared<MISBDecoder>();
}

MISBDecoder::~MISBDecoder() = default;

template <typename Action>
bool MISBDecoder::attempt(Action action) {
    const std::lock_guard lock(m_mutex);
    m_errorText.clear();
    try {
        action();
    } catch (...) {
        m_errorText = Common::currentExceptionText();
    }
    return m_errorText.empty();
}

// Must be called with the mutex locked, because `stop` destroys the object behind the reference.
MISBDecodeStream& MISBDecoder::receiver() {
    if (!m_receiver)
        throw std::runtime_error("Decoder not started.");
    return *m_receiver;
}

bool MISBDecoder::start(const char* bindAddress, int port, const char* groupAddress, int, int decode) {
    return attempt([&] {
        if (m_receiver)
            throw std::runtime_error("Decoder already started.");
        // If the constructor throws, `m_receiver` stays null, so the client can call `start`
        // again.
        m_receiver = std::make_unique<MISBDecodeStream>(bindAddress, port, groupAddress, decode != 0);
    });
}

bool MISBDecoder::stop() {
    return attempt([&] { m_receiver.reset(); });
}

bool MISBDecoder::setDecoding(int id, bool enable) {
    return attempt([&] { receiver().setDecoding(id, enable); });
}

bool MISBDecoder::peekFrame(int id, int& width, int& height, int& colourCode, int& size,
                            std::uint64_t& timestamp, bool& startFlag) {
    return attempt([&] {
        const DecoderFrameInfo frame = receiver().peekFrame(id);
        describe(frame, width, height, colourCode, size, timestamp, startFlag);
    });
}

bool MISBDecoder::getFrame(int id, int& width, int& height, int& colourCode, std::uint8_t* destination,
                           int& size, std::uint64_t& timestamp, bool& startFlag) {
    return attempt([&] {
        const DecoderFrameInfo frame = receiver().takeFrame(id);
        // `describe` overwrites `size`, which is the capacity of `destination` until then. With a
        // capacity of 100 and a frame of 120 bytes, the client gets false and 120 in `size`, and
        // nothing is copied.
        const int capacity = size;
        describe(frame, width, height, colourCode, size, timestamp, startFlag);
        if (size != capacity)
            throw std::runtime_error("Unexpected decoded frame size.");
        std::copy_n(frame.data->getData(), size, destination);
    });
}

std::uint16_t MISBDecoder::makeStreamId(int program, int index) {
    // Without the `::`, this function would call itself.
    return ::makeStreamId(program, index);
}

bool MISBDecoder::isHardwareDecoding() {
    const std::lock_guard lock(m_mutex);
    return m_receiver && m_receiver->allHardware();
}

Bastra::String MISBDecoder::errorText() {
    const std::lock_guard lock(m_mutex);
    return m_errorText;
}
