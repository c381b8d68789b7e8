#pragma once

#include "interfaces/conversion_filter.h"

#include <QtGlobal>

#include <span>
#include <string>

/// What the conversion filters' modules share; the program doesn't include it.
namespace Common::ConversionFilter {

using Choices = std::span<const char* const>;

/// Declares a setting with a choice of texts, shown in this order. Of a longer text the
/// first 255 bytes count, as for every text that `SettingValues` gives back.
void addSelectionSetting(SettingsInfo& info, const char* name, const char* defaultChoice, Choices choices);

/// The stored choice, or the default when there is none or it isn't among the choices.
std::string getSelectionSetting(SettingValues& values, const char* name, const char* defaultChoice,
                                Choices choices);

/// The host's allocator, or the usual one where there is no host.
BufferAllocator bufferAllocator(const boost::shared_ptr<GenericConversionFilter>& host);

} // namespace Common::ConversionFilter

/// The same in every module: a filter is deleted where it was made.
extern "C" Q_DECL_EXPORT [[gnu::used]] inline void
qvCloseConversionFilter(Common::ConversionFilter::Interface* filter) {
    delete filter;
}
