/*
 * Refuses to create settings for a filter: the constructor raises an error whatever its arguments
 * are, so `apply` has nothing to do.
 */
#include "application/cameras/file_filter_settings.h"

#include "common/system/raise.h"

namespace Ostrel {

struct FileFilterSettings::Impl {};

FileFilterSettings::FileFilterSettings(const ExportFilterWrapper::Handle&, bool) : m_impl(new Impl) {
    Common::raise("Filter has no settings.");
}
FileFilterSettings::~FileFilterSettings() = default;

void FileFilterSettings::apply() {}

} // namespace Ostrel
