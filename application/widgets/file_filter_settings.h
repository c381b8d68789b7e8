#pragma once

#include "application/engine/hosting/export_filter_wrapper.h"

#include <QWidget>

#include <memory>

namespace Ostrel {

/// A form made from the settings that a file format lists by name, for one that has no widget of
/// its own.
class FileFilterSettings : public QWidget {
    Q_OBJECT

public:
    /// Raises when there is nothing to edit.
    FileFilterSettings(const ExportFilterWrapper::Handle& filter, bool hideApply);
    ~FileFilterSettings() override;

    /// Writes the values into the filter, which stores them.
    void apply();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
