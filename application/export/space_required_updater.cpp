#include "application/export/space_required_updater.h"

#include "common/system/raise.h"

namespace Ostrel {

SpaceRequiredUpdater::SpaceRequiredUpdater(const std::vector<Stream>& streams, Common::Timestamp start,
                                           Common::Timestamp stop)
    : m_streams(streams), m_start(start), m_stop(stop) {}

SpaceRequiredUpdater::~SpaceRequiredUpdater() {
    stop();
    result();
}

void SpaceRequiredUpdater::start() {
    m_thread = std::jthread([this](const std::stop_token& stop) {
        run(stop);
        emit sigFinished();
    });
}

const SpaceRequiredUpdater::Result& SpaceRequiredUpdater::result() {
    if (m_thread.joinable())
        m_thread.join();
    return m_result;
}

void SpaceRequiredUpdater::run(const std::stop_token& stop) {
    try {
        std::uint64_t bytes = 0;
        std::size_t done = 0;
        for (const Stream& stream : m_streams) {
            bytes += requiredBytes(stream);
            if (stop.stop_requested())
                Common::raiseUnlogged("Calculation aborted");
            emit sigProgress(double(++done) * 100 / double(m_streams.size()));
        }
        m_result.bytes = double(bytes);
    } catch (...) {
        m_result.error = QString::fromStdString(Common::currentExceptionText());
    }
}

std::uint64_t SpaceRequiredUpdater::requiredBytes(const Stream& stream) const {
    std::uint64_t first = 0, last = 0;
    if (!stream.camera->frameNumberAtTime(m_start, &first, nullptr))
        Common::raise("Can't determine export start frame");
    if (!stream.camera->frameNumberAtTime(m_stop, &last, nullptr))
        Common::raise("Can't determine export end frame");
    return stream.bytesPerFrame * (last > first ? last - first + 1 : 1);
}

} // namespace Ostrel
