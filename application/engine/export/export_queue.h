#pragma once

#include "common/data/frame.h"

#include <condition_variable>
#include <mutex>
#include <optional>
#include <queue>

namespace Ostrel {

/// A frame on its way into another format. Without an image when only its time is exported.
struct ExportedFrame {
    std::uint64_t number = 0;
    Common::Timestamp time;
    Common::FrameHandle image;
};

/// The frames between the thread that reads a recording and the one that writes the export.
class ExportQueue {
public:
    /// Waits for room; false when nothing more is wanted.
    bool push(ExportedFrame frame);
    /// Waits for a frame; none once the queue is closed and empty.
    std::optional<ExportedFrame> pop();
    /// Takes no more; what is queued can still be popped.
    void close();
    bool isClosed();
    /// Drops what is queued as well.
    void closeAndDiscard();

private:
    static constexpr std::size_t capacity = 3;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::queue<ExportedFrame> m_frames;
    bool m_isClosed = false;
};

} // namespace Ostrel
