/*
 * Answers from a map of exports by camera whether a camera is being exported and by which
 * `Export`. The map isn't locked, so it relies on being used from one thread.
 */
#include "application/engine/operations/export_control.h"

#include "application/engine/operations/operation_manager.h"
#include "common/system/raise.h"

namespace Ostrel {

ExportControl::ExportControl(OperationManager& manager) : m_manager(manager) {}

bool ExportControl::isExporting(CameraKey camera) const {
    return camera == 0 ? !m_exports.empty() : m_exports.count(camera) > 0;
}

boost::shared_ptr<Export> ExportControl::source(CameraKey camera) const {
    // A plain lookup that adds no entry: an empty one would make `isExporting` true for this
    // camera and for camera 0.
    const auto found = m_exports.find(camera);
    return found == m_exports.end() ? nullptr : found->second;
}

void ExportControl::start(const ExportSettingsHandle&) {
    if (m_manager.isExporting(0))
        Common::raise("Export already in progress");
}

void ExportControl::stop() {}

void ExportControl::progress(CameraKey, std::uint64_t* first, std::uint64_t* last) const {
    *first = *last = 0;
}

bool ExportControl::hasFailed() const {
    return false;
}

bool ExportControl::isCancelled() const {
    return false;
}

} // namespace Ostrel
