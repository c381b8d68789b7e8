#pragma once

#include "interfaces/conversion_filter.h"

#include <QtGlobal>

#include <span>
#include <string>

/// What the modules of all conversion filters share.
namespace Common::ConversionFilter {

using Choices = std::span<const char* const>;

/// Declares a setting with a choice of texts, shown in this order.
inline void addSelectionSetting(SettingsInfo& info, const char* name, const char* defaultChoice,
                                Choices choices) {
    info.addSelection(name, defaultChoice);
    for (const char* choice : choices)
        info.addSelectionValue(name, choice);
}

/// The stored choice, or the default when there is none or it isn't among the choices.
inline std::string getSelectionSetting(SettingValues& values, const char* name, const char* defaultChoice,
                                       Choices choices) {
    char value[SettingValues::textSize];
    if (values.getString(name, value))
        for (const std::string choice : choices)
            if (choice == value)
                return choice;
    return defaultChoice;
}

/// The host's allocator, or the usual one where there is no host.
inline BufferAllocator bufferAllocator(const boost::shared_ptr<GenericConversionFilter>& host) {
    return host ? host->bufferAllocator() : [](std::uint64_t size) { return Buffer::create(size); };
}

} // namespace Common::ConversionFilter

/// The same in every module: a filter is deleted where it was made.
extern "C" Q_DECL_EXPORT [[gnu::used]] inline void
qvCloseConversionFilter(Common::ConversionFilter::Interface* filter) {
    delete filter;
}
