#pragma once

#include "application/engine/application.h"

#include <mutex>
#include <optional>

namespace Ostrel {

/// The application object's insides, for its own sources only.
struct Application::Impl {
    std::mutex statusMutex;
    // Guarded by `statusMutex`.
    Status status = Status::Information;
    QString statusText;

    boost::shared_ptr<ExportFilterManager> exportFilterManager;
    /// Listed once.
    std::optional<QList<QPair<QString, QString>>> fileFilters;
};

} // namespace Ostrel
