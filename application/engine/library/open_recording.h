#pragma once

#include "application/engine/library/stored_conversions.h"
#include "application/engine/recording_info.h"

#include <future>
#include <optional>

namespace Ostrel {

/// The recording that is open for review. Its streams become the review cameras of the `CameraManager`, and
/// its file stores the event markers and the streams' conversions. Main thread only.
class OpenRecording {
public:
    /// Called at the end of the program. Waits up to `fileCloseTimeout`, so that the user's last changes can
    /// reach the drive.
    ~OpenRecording();

    /// Closes the open recording and opens this one. Throws on failure, and returns false if the user
    /// cancels. In both cases, the caller must call `close` to clean up.
    bool open(const boost::shared_ptr<RecordingInfo>& recording);
    void close();
    bool isOpen() const { return m_recording != nullptr; }

    /// Adds an event marker and returns its name. Without `name`, the user is asked for one if the settings
    /// say so. Returns nothing if no marker was added. If the file can't store the marker, a message is
    /// shown.
    std::optional<QString> addEvent(Common::Timestamp time, const std::optional<QString>& name);
    void removeEvent(Common::Timestamp time);
    /// Returns nothing if there is no event at exactly this time.
    std::optional<QString> eventName(Common::Timestamp time) const;

private:
    void closeInBackground();

    boost::shared_ptr<RecordingInfo> m_recording;
    std::shared_ptr<StoredConversions> m_conversions;
    /// The recording that was closed last. Its file isn't available again until `m_isClosed` is ready.
    QString m_closedPath;
    std::shared_future<void> m_isClosed;
};

} // namespace Ostrel
