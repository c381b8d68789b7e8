#pragma once

#include "application/engine/recording_info.h"
#include "application/recordings/frame_locator.h"
#include "application/recordings/time_range.h"
#include "application/widgets/connections.h"

#include <QColor>

#include <functional>
#include <optional>

class QPushButton;

namespace Ostrel {

class StatusBarLabel;

/// Colors in both lines: of a recording's time, and of the part that the time line shows.
inline const QColor timeColor(240, 230, 140);
inline const QColor shownTimeColor(218, 165, 32);

/// The times of the frame locator, which its source files share, and the two lines that show and change them.
struct FrameLocator::Impl {
    class RecordingLine;
    class TimeLine;
    /// Two times in the order in which they were set, not sorted.
    struct Marks {
        Common::Timestamp first;
        Common::Timestamp second;

        TimeRange range() const { return {std::min(first, second), std::max(first, second)}; }
    };

    explicit Impl(FrameLocator& owner) : locator(owner) {}

    FrameLocator& locator;

    /// The open recording. Null if none is open or if it has no frames.
    boost::shared_ptr<RecordingInfo> recording;
    std::optional<TimeRange> range;
    Common::OptTimestamp current;
    std::optional<Marks> selection;
    /// Where a selection with Shift starts: the time that was current before it.
    Common::Timestamp anchor;
    bool isReviewing = false;
    Connections connections;

    RecordingLine* recordingLine = nullptr;
    TimeLine* timeLine = nullptr;
    StatusBarLabel* startLabel = nullptr;
    StatusBarLabel* currentLabel = nullptr;
    StatusBarLabel* stopLabel = nullptr;
    QPushButton* panBack = nullptr;
    QPushButton* panForward = nullptr;
    QPushButton* zoomIn = nullptr;
    QPushButton* zoomOut = nullptr;
    QPushButton* zoomNone = nullptr;
    QPushButton* setTime = nullptr;
    QPushButton* setStartTime = nullptr;
    QPushButton* setStopTime = nullptr;
    QPushButton* addEvent = nullptr;
    QPushButton* removeEvent = nullptr;
    QPushButton* editEvent = nullptr;
    QPushButton* previousEvent = nullptr;
    QPushButton* nextEvent = nullptr;
    QPushButton* clearSelection = nullptr;

    void build();
    void addWindowKeys(QWidget* window);
    void updateButtons();
    void updateLabels();
    void updateLines();

    bool isIdle() const;
    TimeRange recordingRange() const { return {recording->start, recording->stop}; }
    /// Returns the name of the event at exactly this time, or nothing if there is no event.
    std::optional<QString> eventAt(Common::Timestamp time) const;
    /// Formats a time as chosen in the settings: as a time of day, or relative to the start of the recording.
    QString timeText(Common::Timestamp time) const;
    QString durationText(const TimeRange& shown) const;

    /// Moves the current time. If `notify` is false, the pictures don't change.
    bool moveTo(Common::Timestamp time, bool notify);
    void show(const TimeRange& shown, Common::Timestamp time);
    /// Selects the range between the marks, and makes the second one the current time. Does nothing while an
    /// operation is running.
    void select(const Marks& marks, bool notify);
    void emitSelection();
    void forget();
    void saveTime() const;
    void stepToEvent(bool forward, bool select);
    void editCurrentEvent();
    void removeCurrentEvent();
    void enterTime(const QString& title, Common::Timestamp initial,
                   const std::function<void(Common::Timestamp)>& use);
    void showEntered(const TimeRange& entered);

    void openRecording(const RecordingKey& key);
    /// Returns true if there is a time line that the user may move.
    bool isMovable() const;
};

} // namespace Ostrel
