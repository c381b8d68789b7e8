#pragma once

#include "software/file_export_filters/common_qt/general_export_filter.h"

/// Lets the user edit the settings of an image format. Returns true if they were accepted and stored.
bool showImageSettingsDialog(QWidget* parent, const GeneralExportFilter::Description& description,
                             ExportSettingsStore& settings);
