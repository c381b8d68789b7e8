#pragma once

#include <QMetaType>

namespace Ostrel {

/// What a camera is doing, as windows show it.
class CameraState {
public:
    CameraState() = default;
    CameraState(bool live, bool recording, bool paused, bool reviewing, bool exporting)
        : m_paused(paused),
          m_live(live),
          m_recording(recording),
          m_reviewing(reviewing),
          m_exporting(exporting) {}

    bool isPaused() const { return m_paused; }
    bool isLive() const { return m_live; }
    bool isRecording() const { return m_recording; }
    bool isReviewing() const { return m_reviewing; }
    bool isExporting() const { return m_exporting; }
    bool operator==(const CameraState&) const = default;

private:
    bool m_paused = false;
    bool m_live = false;
    bool m_recording = false;
    bool m_reviewing = false;
    bool m_exporting = false;
};

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::CameraState)
