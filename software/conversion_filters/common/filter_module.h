#pragma once

#include "interfaces/conversion_filter.h"

#include <QtGlobal>

#include <span>
#include <string>

/// Functions for the modules of all conversion filters.
namespace Common::ConversionFilter {

using Choices = std::span<const char* const>;

/// Declares a setting with several choices, shown in this order.
inline void addSelectionSetting(SettingsInfo& info, const char* name, const char* defaultChoice,
                                Choices choices) {
    info.addSelection(name, defaultChoice);
    for (const char* choice : choices)
        info.addSelectionValue(name, choice);
}

/// Returns the stored choice. If there is none or if it isn't one of `choices`, returns the default.
inline std::string getSelectionSetting(SettingValues& values, const char* name, const char* defaultChoice,
                                       Choices choices) {
    char value[SettingValues::textSize];
    if (values.getString(name, value))
        for (const std::string choice : choices)
            if (choice == value)
                return choice;
    return defaultChoice;
}

/// Returns the host's allocator, or the default one if there is no host.
inline BufferAllocator bufferAllocator(const boost::shared_ptr<GenericConversionFilter>& host) {
    return host ? host->bufferAllocator() : [](std::uint64_t size) { return Buffer::create(size); };
}

} // namespace Common::ConversionFilter

/// Exported by every module, because filters must be deleted by the module that created them.
extern "C" Q_DECL_EXPORT [[gnu::used]] inline void
qvCloseConversionFilter(Common::ConversionFilter::Interface* filter) {
    delete filter;
}
