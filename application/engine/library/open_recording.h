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
    /// The program ends: what the user has changed gets a moment to reach the drive.
    ~OpenRecording();

    /// In place of the one that was open. Raises when it can't be, false when the user gives up waiting;
    /// `close` clears up then.
    bool open(const boost::shared_ptr<RecordingInfo>& recording);
    void close();
    bool isOpen() const { return m_recording != nullptr; }

    /// Without a name the user is asked for one, if he wants names. Returns that of a new marker. What
    /// the file refuses is told to the user.
    std::optional<QString> addEvent(Common::Timestamp time, const std::optional<QString>& name);
    void removeEvent(Common::Timestamp time);
    /// Empty when there is none at exactly that time.
    std::optional<QString> eventName(Common::Timestamp time) const;

private:
    void closeInBackground();

    boost::shared_ptr<RecordingInfo> m_recording;
    std::shared_ptr<StoredConversions> m_conversions;
    /// The one that was open last: its file is free with the answer.
    QString m_closedPath;
    std::shared_future<void> m_isClosed;
};

} // namespace Ostrel
