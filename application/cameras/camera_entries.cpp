#include "application/cameras/camera_entries.h"

#include "application/cameras/camera_widget.h"
#include "common/system/raise.h"

#include <QVBoxLayout>

#include <algorithm>

namespace Ostrel {

CameraEntries::CameraEntries(VideoArea* pictures, std::optional<std::uint64_t> group)
    : m_pictures(pictures), m_group(group), m_layout(new QVBoxLayout(this)) {
    m_layout->setContentsMargins(0, 0, 0, 0);
    m_layout->setSpacing(1);
}

std::vector<CameraWidget*> CameraEntries::setCameras(const std::set<CameraKey>& cameras) {
    std::erase_if(m_entries, [&](const auto& entry) {
        const bool isRemoved = !cameras.contains(entry.first);
        if (isRemoved) {
            entry.second->hide();
            entry.second->disconnectSignals();
            m_layout->removeWidget(entry.second);
            entry.second->deleteLater();
        }
        return isRemoved;
    });
    std::vector<CameraWidget*> added;
    for (const CameraKey camera : cameras)
        if (!m_entries.contains(camera))
            if (CameraWidget* entry = createEntry(camera))
                added.push_back(entry);
    return added;
}

/// Returns null if the camera has been removed in the meantime.
CameraWidget* CameraEntries::createEntry(CameraKey camera) try {
    auto* entry = new CameraWidget(camera, m_pictures, m_group);
    m_layout->addWidget(entry);
    entry->connectSignals();
    return m_entries[camera] = entry;
} catch (const Common::GeneralException&) {
    return nullptr;
}

void CameraEntries::arrange(const QVector<CameraKey>& order) {
    const auto moveToEnd = [&](CameraWidget* entry) {
        m_layout->removeWidget(entry);
        m_layout->addWidget(entry);
    };
    std::map<CameraKey, CameraWidget*> others = m_entries;
    for (const CameraKey camera : order)
        if (const auto entry = others.extract(camera))
            moveToEnd(entry.mapped());
    for (const auto& [camera, entry] : others)
        moveToEnd(entry);
}

std::set<CameraKey> CameraEntries::range(CameraKey first, CameraKey last) const {
    if (!m_entries.contains(first) || !m_entries.contains(last))
        return {};
    const auto [top, bottom] =
        std::minmax({m_layout->indexOf(m_entries.at(first)), m_layout->indexOf(m_entries.at(last))});
    std::set<CameraKey> cameras;
    for (const auto& [camera, entry] : m_entries)
        if (const int index = m_layout->indexOf(entry); index >= top && index <= bottom)
            cameras.insert(camera);
    return cameras;
}

void CameraEntries::connectSignals() {
    for (const auto& [camera, entry] : m_entries)
        entry->connectSignals();
}

void CameraEntries::disconnectSignals() {
    for (const auto& [camera, entry] : m_entries)
        entry->disconnectSignals();
}

} // namespace Ostrel
