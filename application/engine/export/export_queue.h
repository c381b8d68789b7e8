#pragma once

#include "common/data/frame.h"

#include <condition_variable>
#include <mutex>
#include <optional>
#include <queue>

namespace Ostrel {

/// A frame to export. `image` is null if only its time is exported.
struct ExportedFrame {
    std::uint64_t number = 0;
    Common::Timestamp time;
    Common::FrameHandle image;
};

/// Passes frames from the thread that reads a recording to the thread that writes the export.
class ExportQueue {
public:
    /// Waits until there is space in the queue. Returns false if the queue is closed.
    bool push(ExportedFrame frame);
    /// Waits for a frame. Returns nothing if the queue is closed and empty.
    std::optional<ExportedFrame> pop();
    /// Accepts no more frames. Those in the queue can still be popped.
    void close();
    bool isClosed();
    /// Closes the queue and discards its frames.
    void closeAndDiscard();

private:
    static constexpr std::size_t capacity = 3;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::queue<ExportedFrame> m_frames;
    bool m_isClosed = false;
};

} // namespace Ostrel
