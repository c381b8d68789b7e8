/*
 * Adds up the bytes of the selected streams on a separate thread. For each stream, the times are
 * turned into frame numbers, and the number of frames is multiplied by a given or measured frame
 * size. The outcome goes to `m_result`, which `result` hands out after joining the thread.
 */
#include "application/export/space_required_updater.h"

#include "common/system/raise.h"

#include <algorithm>
#include <cmath>

namespace Ostrel {

namespace {

/// Returns the average size of the recorded frames. It is measured using frames at irregular intervals,
/// because key frames, which are much larger than others, occur at regular ones.
std::uint64_t recordedBytesPerFrame(Camera& camera, std::uint64_t first, std::uint64_t count,
                                    const std::stop_token& stop) {
    constexpr std::uint64_t samples = 200;
    const std::uint64_t read = std::min(count, samples);
    constexpr double goldenRatio = 0.6180339887498949;
    std::uint64_t bytes = 0;
    for (std::uint64_t i = 0; i < read && !stop.stop_requested(); ++i) {
        // Multiples of the golden ratio spread evenly without a regular step. With 1000 frames,
        // the offsets begin with 0, 618, 236 and 854. The fraction is below 1, so the offset stays
        // below `count`. Up to 200 frames are simply read one after the other.
        const double fraction = std::fmod(double(i) * goldenRatio, 1);
        const std::uint64_t offset = count <= samples ? i : std::uint64_t(fraction * double(count));
        const Common::FrameHandle frame = camera.readFrame(first + offset, false);
        if (!frame)
            Common::raiseUnlogged(Common::text("Frame ", first + offset + 1, " can't be read."));
        bytes += frame->getBuffer()->getSize();
    }
    // `read` isn't 0, because the caller passes a count of at least 1. After a stop request the
    // average is too low, but `run` discards it.
    return bytes / read;
}

} // namespace

SpaceRequiredUpdater::SpaceRequiredUpdater(const std::vector<Stream>& streams, Common::Timestamp start,
                                           Common::Timestamp stop)
    : m_streams(streams), m_start(start), m_stop(stop) {}

SpaceRequiredUpdater::~SpaceRequiredUpdater() {
    // The stop request comes first, so that joining the thread doesn't wait for the whole
    // calculation. The thread uses the members and must end before they are destroyed.
    stop();
    result();
}

void SpaceRequiredUpdater::start() {
    m_thread = std::jthread([this](const std::stop_token& stop) {
        run(stop);
        m_hasFinished = true;
        emit sigFinished();
    });
}

const SpaceRequiredUpdater::Result& SpaceRequiredUpdater::result() {
    if (m_thread.joinable())
        m_thread.join();
    return m_result;
}

// Catches everything, because an exception that leaves a thread's function terminates the program.
void SpaceRequiredUpdater::run(const std::stop_token& stop) {
    try {
        std::uint64_t bytes = 0;
        std::size_t done = 0;
        for (const Stream& stream : m_streams) {
            bytes += requiredBytes(stream, stop);
            if (stop.stop_requested())
                Common::raiseUnlogged("Calculation aborted");
            emit sigProgress(double(++done) * 100 / double(m_streams.size()));
        }
        m_result.bytes = double(bytes);
    } catch (...) {
        m_result.error = QString::fromStdString(Common::currentExceptionText());
    }
}

std::uint64_t SpaceRequiredUpdater::requiredBytes(const Stream& stream, const std::stop_token& stop) const {
    std::uint64_t first = 0, last = 0;
    if (!stream.camera->frameNumberAtTime(m_start, &first, nullptr))
        Common::raiseUnlogged("Can't determine export start frame");
    if (!stream.camera->frameNumberAtTime(m_stop, &last, nullptr))
        Common::raiseUnlogged("Can't determine export end frame");
    // Both ends count: frames 10 to 19 are 10 frames. If the last frame isn't after the first, one
    // frame is assumed.
    const std::uint64_t count = last > first ? last - first + 1 : 1;
    return count * (stream.bytesPerFrame ? stream.bytesPerFrame
                                         : recordedBytesPerFrame(*stream.camera, first, count, stop));
}

} // namespace Ostrel
