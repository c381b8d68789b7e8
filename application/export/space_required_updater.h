#pragma once

#include "application/engine/cameras/camera.h"

#include <atomic>
#include <optional>
#include <thread>
#include <vector>

namespace Ostrel {

/// Sums up, on a thread of its own, how many bytes an export will write. Used in the main thread.
class SpaceRequiredUpdater : public QObject {
    Q_OBJECT

public:
    struct Stream {
        CameraHandle camera;
        /// 0: as much as the recorded ones have.
        std::uint64_t bytesPerFrame = 0;
    };
    /// The times of the first and the last frame.
    SpaceRequiredUpdater(const std::vector<Stream>& streams, Common::Timestamp start, Common::Timestamp stop);
    ~SpaceRequiredUpdater() override;

    void start();
    /// Ends it, without a result, after the frame that it is at.
    void stop() { m_thread.request_stop(); }

    struct Result {
        /// Nothing: it could not be told, or was stopped.
        std::optional<double> bytes;
        QString error;
    };
    bool hasFinished() const { return m_hasFinished; }
    /// Once it has finished; else this waits.
    const Result& result();

signals:
    // Emitted by the thread
    void sigProgress(double percent);
    void sigFinished();

private:
    void run(const std::stop_token& stop);
    std::uint64_t requiredBytes(const Stream& stream, const std::stop_token& stop) const;

    const std::vector<Stream> m_streams;
    const Common::Timestamp m_start;
    const Common::Timestamp m_stop;
    /// The thread's, until it has ended.
    Result m_result;
    std::atomic<bool> m_hasFinished = false;
    std::jthread m_thread;
};

} // namespace Ostrel
