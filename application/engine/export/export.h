#pragma once

#include "application/engine/cameras/frame_source.h"
#include "application/engine/export/export_settings.h"

#include <QObject>

#include <memory>

namespace Ostrel {

/// Exports one stream of the open recording, or a part of it, to a file format.
///
/// One thread reads and converts the frames. Another one writes them and then shows them to the receivers.
/// The queue between these threads holds three frames. No lock is held while a receiver processes a frame, or
/// between two offers of the same frame.
///
/// Owned by `ExportControl`. Constructed in the background, because this can wait for a drive, and used in
/// the main thread.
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
