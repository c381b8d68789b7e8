#pragma once

#include "application/engine/cameras/frame_source.h"
#include "application/engine/export/export_settings.h"

#include <QObject>

#include <memory>

namespace Ostrel {

/// Copies one stream of the active recording, or a part of it, into an export format. One
/// thread reads and converts, another writes and offers the written frames to receivers;
/// between the two lies a queue of three frames. Owned by the operation manager and used in
/// the main thread. The receivers' lock isn't held between two offers of the same frame.
class Export : public QObject, public FrameSource {
    Q_OBJECT

public:
    /// Adds the filter's output with that number. Raises when a folder can't be made or the user
    /// keeps an existing file.
    Export(const ExportSettingsHandle& request, CameraKey camera,
           const Lumetra::ExportFilter::CameraDataHandle& stream, int instance, bool timestampsOnly);
    /// Ends both threads, and waits for a frame that is being read or written.
    ~Export() override;
    /// Must be called before `destroyInBackground`: discards the queued frames, removes all receivers and
    /// cancels writing.
    void abort();

    void start();
    /// Reads no more; what is queued is still written, and `sigFinished` follows.
    void stop();

    void addFrameListener(NotifyCameraFrame* receiver) override;
    void removeFrameListener(NotifyCameraFrame* receiver) override;

    enum class Outcome {
        Complete,
        /// Frames that can't be read, or don't fit into the file, are left out.
        Incomplete,
        Failed
    };

    // The frames to export, by their numbers in the stream.
    std::uint64_t firstFrame() const;
    std::uint64_t lastFrame() const;

signals:
    /// Emitted once, in the main thread, with the output closed. A receiver may delete the export:
    /// nothing is touched after it.
    void sigFinished(Ostrel::CameraKey camera, Ostrel::Export::Outcome outcome);
    /// Emitted by the thread that writes, at its end.
    void sigWritten(QPrivateSignal);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
