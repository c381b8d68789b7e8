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

/// Of both lines: a recording's time, and the shown part of it.
inline const QColor timeColor(240, 230, 140);
inline const QColor shownTimeColor(218, 165, 32);

/// What the frame locator's files share: its times, and the two lines that show and change them.
struct FrameLocator::Impl {
    class RecordingLine;
    class TimeLine;
    /// As they were set, not in order.
    struct Marks {
        Common::Timestamp first;
        Common::Timestamp second;

        TimeRange range() const { return {std::min(first, second), std::max(first, second)}; }
    };

    explicit Impl(FrameLocator& owner) : locator(owner) {}

    FrameLocator& locator;

    /// The open one; null for one without frames.
    boost::shared_ptr<RecordingInfo> recording;
    std::optional<TimeRange> range;
    Common::OptTimestamp current;
    std::optional<Marks> selection;
    /// Where a selection with Shift begins: the current time before it.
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
    /// Of an event at exactly that time; nothing where there is none.
    std::optional<QString> eventAt(Common::Timestamp time) const;
    /// As the user wants to read times: of day, or since the recording's start.
    QString timeText(Common::Timestamp time) const;
    QString durationText(const TimeRange& shown) const;

    /// Without `notify` the pictures stay as they are.
    bool moveTo(Common::Timestamp time, bool notify);
    void show(const TimeRange& shown, Common::Timestamp time);
    /// The time becomes the current one. Not while something runs.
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
    /// There is a time line that the user may move.
    bool isMovable() const;
};

} // namespace Ostrel
