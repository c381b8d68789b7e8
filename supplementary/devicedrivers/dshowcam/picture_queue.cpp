#include "supplementary/devicedrivers/dshowcam/picture_queue.h"

#include <utility>

namespace DirectShow {

namespace {

/// The device keeps as many buffers to fill meanwhile.
constexpr std::size_t decodedAtOnce = 4;

} // namespace

PictureQueue::PictureQueue(VideoStream& stream, const v4l2_pix_format& source, const FrameFormat& format)
    : m_stream(stream), m_isCompressed(sourcePixels(source.pixelformat)->isCompressed()) {
    for (std::size_t i = 0; i < (m_isCompressed ? decodedAtOnce : 1); ++i)
        m_turns.emplace_back(source, format);
}

std::optional<PictureQueue::Item> PictureQueue::next(VideoStream::Time end, const Common::WakeUp& wakeUp) {
    for (;;) {
        const bool canWait = beginTurns(end, wakeUp) && m_count < m_turns.size();
        if (m_count == 0)
            return {};
        if (Turn& oldest = turn(0); oldest.isRead || !canWait) {
            oldest.work.get();
            m_first = (m_first + 1) % m_turns.size();
            --m_count;
            return Item{oldest.picture, oldest.source.time, oldest.source.lostBefore};
        }
        // Others may come before it is read.
        m_wakeUp.awaitReadable(m_stream.descriptor(), std::chrono::seconds(1));
        m_wakeUp.reset();
    }
}

bool PictureQueue::beginTurns(VideoStream::Time end, const Common::WakeUp& wakeUp) {
    try {
        while (!m_failure && m_count < m_turns.size()) {
            const auto source = m_stream.next(m_count == 0 ? end : VideoStream::Time(), wakeUp);
            if (!source)
                break;
            begin(turn(m_count), *source);
            ++m_count;
        }
    } catch (...) {
        m_failure = std::current_exception();
    }
    if (m_failure && m_count == 0)
        std::rethrow_exception(std::exchange(m_failure, {}));
    return !m_failure;
}

void PictureQueue::begin(Turn& turn, const VideoStream::Picture& source) {
    turn.source = source;
    turn.isRead = false;
    const auto read = [this, &turn] {
        turn.picture = turn.reader.read(turn.source.bytes, turn.source.size);
        if (m_isCompressed)
            m_stream.giveBack(turn.source);
        turn.isRead = true;
        m_wakeUp.call();
    };
    turn.work = std::async(m_isCompressed ? std::launch::async : std::launch::deferred, read);
}

void PictureQueue::giveBack() {
    if (!m_isCompressed)
        m_stream.giveBack(m_turns.front().source);
}

void PictureQueue::restart() {
    for (; m_count > 0; --m_count)
        turn(m_count - 1).work.wait();
    m_failure = {};
    m_stream.restart();
}

} // namespace DirectShow
