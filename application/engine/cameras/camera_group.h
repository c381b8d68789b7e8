#pragma once

#include "application/engine/hosting/camera_services.h"

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include <QObject>

#include <map>
#include <set>
#include <string>

namespace Ostrel {

/// A named set of cameras. Owned by the camera manager; lives in the main thread.
class CameraGroup : public QObject, public boost::enable_shared_from_this<CameraGroup> {
    Q_OBJECT

public:
    using Handle = boost::shared_ptr<CameraGroup>;

    explicit CameraGroup(const QString& name = {});
    ~CameraGroup() override;

    const QString& name() const { return m_name; }
    bool setName(const QString& name);
    const std::set<CameraKey>& cameraKeys() const { return m_cameras; }

    /// Whether it was new.
    bool addCamera(CameraKey camera, bool quiet);
    /// How many were new.
    int addCameras(const std::set<CameraKey>& cameras);
    /// Whether it was there.
    bool removeCamera(CameraKey camera, bool quiet);
    /// Whether all were there.
    bool removeCameras(const std::set<CameraKey>& cameras, bool quiet);
    /// As it was stored; quietly.
    void restore(const QString& name, const std::set<CameraKey>& cameras);

signals:
    void sigChanged(Ostrel::CameraGroup::Handle group);

private:
    QString m_name;
    std::set<CameraKey> m_cameras;
};

/// By the groups' own keys.
using CameraGroups = std::map<std::uint64_t, CameraGroup::Handle>;

/// The text of an archive, as the configuration file holds it.
std::string toArchive(const CameraGroups& groups);
/// Raises a `std::exception` for a text that is no such archive.
CameraGroups cameraGroupsFromArchive(const std::string& text);

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::CameraGroup::Handle)
