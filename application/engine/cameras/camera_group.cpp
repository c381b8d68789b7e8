/*
 * Keeps a named set of camera keys and converts whole maps of groups to and from archive text.
 * Changes made by the user emit `sigChanged`, and the functions for several cameras combine their
 * changes into one signal. Loading goes through `restore`, which is silent, so reading the stored
 * groups doesn't look like a change.
 */
#include "application/engine/cameras/camera_group.h"

#include "application/engine/cameras/stored_blocks.h"

#include <boost/serialization/set.hpp>

#include <sstream>
#include <stdexcept>

namespace Ostrel {

CameraGroup::CameraGroup(const QString& name) : m_name(name) {}
CameraGroup::~CameraGroup() = default;

bool CameraGroup::setName(const QString& name) {
    if (name != m_name) {
        m_name = name;
        // `shared_from_this` requires that a `boost::shared_ptr` already owns the group, so a
        // group on the stack must not be renamed this way.
        emit sigChanged(shared_from_this());
    }
    return true;
}

bool CameraGroup::addCamera(CameraKey camera, bool quiet) {
    const bool isNew = m_cameras.insert(camera).second;
    if (isNew && !quiet)
        emit sigChanged(shared_from_this());
    return isNew;
}

int CameraGroup::addCameras(const std::set<CameraKey>& cameras) {
    int added = 0;
    for (const CameraKey camera : cameras)
        added += addCamera(camera, true);
    if (added > 0)
        emit sigChanged(shared_from_this());
    return added;
}

bool CameraGroup::removeCamera(CameraKey camera, bool quiet) {
    const bool wasThere = m_cameras.erase(camera) > 0;
    if (wasThere && !quiet)
        emit sigChanged(shared_from_this());
    return wasThere;
}

bool CameraGroup::removeCameras(const std::set<CameraKey>& cameras, bool quiet) {
    bool allThere = true;
    // `&=` doesn't short-circuit, so the loop goes on after a camera that isn't in the group.
    // Removing {1, 2} from a group of {1} removes 1 and returns false.
    for (const CameraKey camera : cameras)
        allThere &= removeCamera(camera, true);
    if (!quiet)
        emit sigChanged(shared_from_this());
    return allThere;
}

void CameraGroup::restore(const QString& name, const std::set<CameraKey>& cameras) {
    m_name = name;
    m_cameras = cameras;
}

} // namespace Ostrel

namespace boost::serialization {

template <typename Archive>
void save(Archive& archive, const Ostrel::CameraGroup& group, unsigned) {
    const Ostrel::QVQString name{group.name()};
    const std::set<Ostrel::CameraKey> cameras = group.cameraKeys();
    // `load` must read the same names in the same order, or stored groups become unreadable.
    archive << make_nvp("Name", name) << make_nvp("Cameras", cameras);
}

template <typename Archive>
void load(Archive& archive, Ostrel::CameraGroup& group, unsigned) {
    Ostrel::QVQString name;
    std::set<Ostrel::CameraKey> cameras;
    archive >> make_nvp("Name", name) >> make_nvp("Cameras", cameras);
    group.restore(name.text, cameras);
}

template <typename Archive>
void serialize(Archive& archive, Ostrel::CameraGroup& group, unsigned version) {
    // Calls `save` or `load`, depending on the direction of the archive. They are separate because
    // loading has to go through `restore`.
    split_free(archive, group, version);
}

} // namespace boost::serialization

namespace Ostrel {

std::string toArchive(const CameraGroups& groups) {
    std::ostringstream stream;
    Common::TextArchive(stream) << groups;
    return stream.str();
}

CameraGroups cameraGroupsFromArchive(const std::string& text) {
    std::istringstream stream(text);
    boost::archive::text_iarchive archive(stream);
    CameraGroups groups;
    archive >> groups;
    // An archive can hold a null pointer. It is rejected here because the users of the map call
    // the groups without checking them.
    for (const auto& [key, group] : groups)
        if (!group)
            throw std::runtime_error("A group is missing.");
    return groups;
}

} // namespace Ostrel
