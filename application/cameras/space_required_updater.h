#pragma once

#include "application/engine/operations/camera.h"

#include <QThread>

#include <optional>
#include <vector>

namespace Ostrel {

/// Sums up, on a thread of its own, how many bytes an export will write. A request for
/// interruption ends it after the stream that it is at.
class SpaceRequiredUpdater : public QThread {
    Q_OBJECT

public:
    struct Stream {
        CameraHandle camera;
        std::uint64_t bytesPerFrame = 0;
    };
    /// The times of the first and the last frame.
    SpaceRequiredUpdater(const std::vector<Stream>& streams, Common::Timestamp start, Common::Timestamp stop);
    ~SpaceRequiredUpdater() override;

    // Once it has finished

    /// Nothing: it could not be told, or was interrupted.
    std::optional<double> bytes() const { return m_bytes; }
    QString error() const { return m_error; }

signals:
    void sigProgress(double percent);

protected:
    void run() override;

private:
    std::uint64_t requiredBytes(const Stream& stream) const;

    const std::vector<Stream> m_streams;
    const Common::Timestamp m_start;
    const Common::Timestamp m_stop;
    std::optional<double> m_bytes;
    QString m_error;
};

} // namespace Ostrel
