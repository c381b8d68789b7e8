#pragma once

#include "application/engine/hosting/export_filter_wrapper.h"

#include <QWidget>

#include <memory>

namespace Ostrel {

/// A form for the settings of a file format that has no settings widget of its own. The controls are created
/// from the filter's list of settings.
class FileFilterSettings : public QWidget {
    Q_OBJECT

public:
    /// Throws if the filter has no settings that can be edited.
    FileFilterSettings(const ExportFilterWrapper::Handle& filter, bool hideApply);
    ~FileFilterSettings() override;

    /// Passes the values to the filter and saves them.
    void apply();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
