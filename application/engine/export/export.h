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
    /// Adds an output with the number `instance` to the filter. Throws if the frames can't be found, if a
    /// folder can't be created, or if the user keeps an existing file.
    Export(const ExportSettingsHandle& request, CameraKey camera,
           const Lumetra::ExportFilter::CameraDataHandle& stream, int instance, bool timestampsOnly);
    /// Ends both threads, and waits for a frame that is being read or written.
    ~Export() override;
    /// Must be called before `destroyInBackground`: discards the queued frames, removes all receivers and
    /// cancels writing.
    void abort();

    void start();
    /// Stops reading. The queued frames are still written, and then `sigFinished` is emitted.
    void stop();

    void addFrameListener(NotifyCameraFrame* receiver) override;
    void removeFrameListener(NotifyCameraFrame* receiver) override;

    enum class Outcome {
        Complete,
        /// Some frames were skipped, because they can't be read or don't fit into the file.
        Incomplete,
        Failed
    };

    // Numbers of the first and last frame to export, within the stream
    std::uint64_t firstFrame() const;
    std::uint64_t lastFrame() const;

signals:
    /// Emitted once, on the main thread, after the output was closed. A connected slot may delete the export,
    /// because no member is used after that.
    void sigFinished(Ostrel::CameraKey camera, Ostrel::Export::Outcome outcome);
    /// Emitted by the writing thread when it ends.
    void sigWritten(QPrivateSignal);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
