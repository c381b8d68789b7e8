/*
 * Turns the module files of a folder into a map from label to path, sorted by label, which is
 * filled on construction and rebuilt by each rescan.
 */
#include "application/engine/hosting/export_filter_manager.h"

#include "application/engine/hosting/module_library.h"
#include "interfaces/native_format.h"

namespace Ostrel {

ExportFilterManager::ExportFilterManager(const QString& folder) : m_folder(folder) {
    rescan();
}

void ExportFilterManager::rescan() {
    m_formats.clear();
    for (const QFileInfo& module : modulesIn(m_folder)) {
        // The base name ends at the first dot, so "Raw_Video.1.dll" becomes "Raw Video".
        const QString label = module.baseName().replace('_', ' ');
        // If several modules have the same label, use the first one.
        if (!m_formats.contains(label))
            m_formats.insert(label, module.filePath());
    }
}

QString ExportFilterManager::nativeFormatName() {
    return Lumetra::nativeFormatLabel;
}

} // namespace Ostrel
