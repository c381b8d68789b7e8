#pragma once

#include "common/system/timestamp.h"

#include <QWidget>

#include <memory>

class QKeyEvent;

namespace Ostrel {

/// The time line in the control window's bottom pane. It shows the active recording, the visible part of it,
/// the current time, the selection and the event markers. Reviews and exports use these times.
///
/// To move the current time, call `setCurrentTime`. `sigCurrentTimeChanged` then makes the running review
/// follow or, if nothing is running, the pictures of all windows. `TimeRange` does the calculations for
/// zooming and panning.
class FrameLocator : public QWidget {
    Q_OBJECT

public:
    /// The first recording opens at the time that was current when the program last exited, if it contains
    /// that time. The time line's keyboard shortcuts work in the entire `window`.
    explicit FrameLocator(QWidget* window);
    ~FrameLocator() override;

    void connectSignals();
    void disconnectSignals();

    // These functions return nothing if the time isn't set.

    Common::OptTimestamp rangeStart() const;
    Common::OptTimestamp rangeStop() const;
    Common::OptTimestamp currentTime() const;
    /// The earlier end of the selection.
    Common::OptTimestamp selectionStart() const;
    Common::OptTimestamp selectionStop() const;
    bool hasSelection() const;

    // These functions return false and change nothing if the time isn't possible.

    bool setRange(Common::Timestamp start, Common::Timestamp stop);
    /// Moves the current time, within the recording. A running review follows.
    bool setCurrentTime(Common::Timestamp time, bool updateEvents);
    bool setSelection(Common::Timestamp first, Common::Timestamp second);
    void clearSelection();

    /// Adds an event marker at the current time, if its button can be clicked.
    void addEvent();
    /// Clears all times. Called when the perspective changes, and when a camera goes live.
    void reset();
    /// Called when the user presses the left or right arrow key anywhere in the window. Moves the current
    /// time by one step or, with Shift, extends the selection.
    void onArrowKey(const QKeyEvent& event);
    /// Called when the display format of times has changed.
    void updateTimeLabels();

    // The running review

    void setReviewing(bool reviewing);
    /// Moves the cursor to the time that the review has reached, without emitting `sigCurrentTimeChanged`.
    void onReviewTimeChanged(Common::Timestamp time);

signals:
    void sigCurrentTimeChanged(Common::Timestamp time);
    /// The two times are in the order in which they were set, not sorted.
    void sigSelectionChanged(Common::OptTimestamp first, Common::OptTimestamp second);
    void sigRangeChanged(Common::Timestamp start, Common::Timestamp stop);
    /// Describes the event at the current time, for the status bar. Empty if there is none.
    void sigStatusMessage(const QString& text);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
