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

/// A column of camera entries, in the list of all cameras or in that of one group.
class CameraEntries : public QWidget {
public:
    explicit CameraEntries(VideoArea* pictures, std::optional<std::uint64_t> group = {});

    bool isEmpty() const { return m_entries.empty(); }
    const std::map<CameraKey, CameraWidget*>& entries() const { return m_entries; }
    /// Adds and removes entries until there is one for each of `cameras`. Returns the new ones.
    std::vector<CameraWidget*> setCameras(const std::set<CameraKey>& cameras);
    /// Sorts the entries as in `order`. Cameras that aren't in `order` follow, sorted by key.
    void arrange(const QVector<CameraKey>& order);
    /// Returns the cameras from `first` to `last` as displayed. Empty if one of the two isn't in the list.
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
