#pragma once

#include "application/engine/operations/export.h"

#include <map>

namespace Ostrel {

class OperationManager;

/// The operation manager's part that exports recordings. The main thread's own.
class ExportControl {
public:
    explicit ExportControl(OperationManager& manager);
    ExportControl(const ExportControl&) = delete;
    ExportControl& operator=(const ExportControl&) = delete;

    /// Camera 0 stands for any.
    bool isExporting(CameraKey camera) const;
    /// Empty when the camera isn't exported.
    boost::shared_ptr<Export> source(CameraKey camera) const;

    /// As `OperationManager::startExport`.
    void start(const ExportSettingsHandle& request);
    /// As `OperationManager::stopExport`.
    void stop();
    /// As `OperationManager::exportProgress`.
    void progress(CameraKey camera, std::uint64_t* first, std::uint64_t* last) const;
    // Of the last request.
    bool hasFailed() const;
    bool isCancelled() const;

private:
    OperationManager& m_manager;
    std::map<CameraKey, boost::shared_ptr<Export>> m_exports;
};

} // namespace Ostrel
