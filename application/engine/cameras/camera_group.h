#pragma once

#include "application/engine/hosting/camera_services.h"

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include <QObject>

#include <map>
#include <set>
#include <string>

namespace Ostrel {

/// A named set of cameras. Owned by the `CameraManager`. Lives in the main thread.
class CameraGroup : public QObject, public boost::enable_shared_from_this<CameraGroup> {
    Q_OBJECT

public:
    using Handle = boost::shared_ptr<CameraGroup>;

    explicit CameraGroup(const QString& name = {});
    ~CameraGroup() override;

    const QString& name() const { return m_name; }
    bool setName(const QString& name);
    const std::set<CameraKey>& cameraKeys() const { return m_cameras; }

    /// Returns true if the camera was added. In that case, emits `sigChanged`, unless `quiet` is true.
    bool addCamera(CameraKey camera, bool quiet);
    /// Returns the number of cameras added.
    int addCameras(const std::set<CameraKey>& cameras);
    /// Returns true if the camera was in the group.
    bool removeCamera(CameraKey camera, bool quiet);
    /// Returns true if all cameras were in the group.
    bool removeCameras(const std::set<CameraKey>& cameras, bool quiet);
    /// Sets the stored name and cameras without emitting `sigChanged`.
    void restore(const QString& name, const std::set<CameraKey>& cameras);

signals:
    void sigChanged(Ostrel::CameraGroup::Handle group);

private:
    QString m_name;
    std::set<CameraKey> m_cameras;
};

/// Camera groups by their keys.
using CameraGroups = std::map<std::uint64_t, CameraGroup::Handle>;

/// Returns the groups as the text of an archive, which is stored in the configuration file.
std::string toArchive(const CameraGroups& groups);
/// Throws a `std::exception` if `text` isn't such an archive.
CameraGroups cameraGroupsFromArchive(const std::string& text);

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::CameraGroup::Handle)
