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

/// The part of the active recording that is to be exported.
class ExportTimeRange : public QGroupBox {
    Q_OBJECT

public:
    explicit ExportTimeRange(FrameLocator* locator);

    /// To what the time line tells.
    void connectSignals(Connections& connections);

    // Nothing: from the first frame, to the last.
    Common::OptTimestamp start() const;
    Common::OptTimestamp stop() const;

    void onRecordingChanged();
    /// Times have another format.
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
    /// The custom range lies within the recording, with both ends.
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
