#pragma once

#include "application/engine/cameras/camera.h"

#include <atomic>
#include <optional>
#include <thread>
#include <vector>

namespace Ostrel {

/// Calculates on its own thread how many bytes an export will write.
///
/// Main thread only, except for the destructor. It waits for the thread, so a running calculation is
/// destroyed in the background.
class SpaceRequiredUpdater : public QObject {
    Q_OBJECT

public:
    struct Stream {
        CameraHandle camera;
        /// If this is 0, the size is measured using the recorded frames.
        std::uint64_t bytesPerFrame = 0;
    };
    /// `start` and `stop` are the times of the first and the last frame.
    SpaceRequiredUpdater(const std::vector<Stream>& streams, Common::Timestamp start, Common::Timestamp stop);
    ~SpaceRequiredUpdater() override;

    void start();
    /// Ends the calculation without a result, after the current frame.
    void stop() { m_thread.request_stop(); }

    struct Result {
        /// Not set if the calculation failed or was stopped.
        std::optional<double> bytes;
        QString error;
    };
    bool hasFinished() const { return m_hasFinished; }
    /// Returns the result. Waits until the calculation has finished.
    const Result& result();

signals:
    // Emitted on the calculation's thread.
    void sigProgress(double percent);
    void sigFinished();

private:
    void run(const std::stop_token& stop);
    std::uint64_t requiredBytes(const Stream& stream, const std::stop_token& stop) const;

    const std::vector<Stream> m_streams;
    const Common::Timestamp m_start;
    const Common::Timestamp m_stop;
    /// Written by the thread. Must not be read before the thread has exited.
    Result m_result;
    std::atomic<bool> m_hasFinished = false;
    std::jthread m_thread;
};

} // namespace Ostrel
