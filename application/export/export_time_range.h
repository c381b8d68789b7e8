#pragma once

#include "common/system/timestamp.h"

#include <QGroupBox>

class QCheckBox;
class QComboBox;
class QLabel;
class QPushButton;

namespace Ostrel {

class Connections;
class FrameLocator;

/// Selects the part of the active recording to export.
class ExportTimeRange : public QGroupBox {
    Q_OBJECT

public:
    explicit ExportTimeRange(FrameLocator* locator);

    /// Connects to the time line's signals.
    void connectSignals(Connections& connections);

    // Not set if the export begins with the first frame, or ends with the last one.
    Common::OptTimestamp start() const;
    Common::OptTimestamp stop() const;

    void onRecordingChanged();
    /// Updates the displayed times after their format has changed.
    void updateLabels();
    void setIdle(bool idle);

signals:
    void sigChanged();

private:
    enum Type : int {
        CurrentTime = 0,
        EntireRecording = 1,
        EntireTimeline = 2,
        CustomRange = 3,
        Selection = 4,
    };
    /// One end of a custom range.
    struct End {
        Common::OptTimestamp time;
        QGroupBox* group = nullptr;
        QCheckBox* atTimeline = nullptr;
        QLabel* label = nullptr;
        QPushButton* set = nullptr;
    };
    using TimeOfLocator = Common::OptTimestamp (FrameLocator::*)() const;

    QGroupBox* makeEnd(End& end, const QString& name, const QString& side, TimeOfLocator timelineEnd);
    void fillTypes();
    void setType(Type type);
    /// Adds missing ends to the custom range, and keeps it within the recording.
    void completeCustomRange();
    void updateControls();
    Common::OptTimestamp timeOf(const End& end, TimeOfLocator timelineEnd, TimeOfLocator selectionEnd) const;

    FrameLocator* const m_locator;
    QComboBox* const m_types;
    Type m_type = EntireRecording;
    End m_start;
    End m_stop;
    bool m_isIdle = true;
};

} // namespace Ostrel
