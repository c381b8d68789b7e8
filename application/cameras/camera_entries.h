#pragma once

#include "application/engine/hosting/camera_services.h"

#include <QVector>
#include <QWidget>

#include <map>
#include <optional>
#include <set>
#include <vector>

class QVBoxLayout;

namespace Ostrel {

class CameraWidget;
class VideoArea;

/// Cameras' entries below each other, in the list of all cameras or in a group's.
class CameraEntries : public QWidget {
public:
    explicit CameraEntries(VideoArea* pictures, std::optional<std::uint64_t> group = {});

    bool isEmpty() const { return m_entries.empty(); }
    const std::map<CameraKey, CameraWidget*>& entries() const { return m_entries; }
    /// Entries for exactly these cameras; returns the new ones.
    std::vector<CameraWidget*> setCameras(const std::set<CameraKey>& cameras);
    /// First those of the order, then the others by their keys.
    void arrange(const QVector<CameraKey>& order);
    /// From one to the other, as they stand; empty when one isn't there.
    std::set<CameraKey> range(CameraKey first, CameraKey last) const;

    void connectSignals();
    void disconnectSignals();

private:
    VideoArea* const m_pictures;
    const std::optional<std::uint64_t> m_group;
    QVBoxLayout* const m_layout;
    std::map<CameraKey, CameraWidget*> m_entries;

    CameraWidget* createEntry(CameraKey camera);
};

} // namespace Ostrel
