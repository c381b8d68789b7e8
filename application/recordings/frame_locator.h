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
    /// The first recording opens at the time at which the last program was left. The window is where
    /// its keys are heard.
    explicit FrameLocator(QWidget* window);
    ~FrameLocator() override;

    void connectSignals();
    void disconnectSignals();

    // Nothing, where none is set

    Common::OptTimestamp rangeStart() const;
    Common::OptTimestamp rangeStop() const;
    Common::OptTimestamp currentTime() const;
    /// The earlier one.
    Common::OptTimestamp selectionStart() const;
    Common::OptTimestamp selectionStop() const;
    bool hasSelection() const;

    // False, and no change, when a time is not possible

    bool setRange(Common::Timestamp start, Common::Timestamp stop);
    /// Within the recording. The review follows.
    bool setCurrentTime(Common::Timestamp time, bool updateEvents);
    bool setSelection(Common::Timestamp first, Common::Timestamp second);
    void clearSelection();

    /// Adds an event marker at the current time, if its button can be clicked.
    void addEvent();
    /// Forgets all times, for another perspective.
    void reset();
    /// Left or right, pressed anywhere in the window: a step in time, with Shift a selection.
    void onArrowKey(const QKeyEvent& event);
    /// Their format has changed.
    void updateTimeLabels();

    // The review that runs

    void setReviewing(bool reviewing);
    /// It has come so far: the cursor follows, and nobody is told.
    void onReviewTimeChanged(Common::Timestamp time);

signals:
    void sigCurrentTimeChanged(Common::Timestamp time);
    /// The two marks as they were set, not in order.
    void sigSelectionChanged(Common::OptTimestamp first, Common::OptTimestamp second);
    void sigRangeChanged(Common::Timestamp start, Common::Timestamp stop);
    /// Describes the event at the current time, for the status bar. Empty if there is none.
    void sigStatusMessage(const QString& text);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
