/*
 * Choices are declared and read back under one shared length limit, so a text too long for the
 * settings still matches after its round trip.
 */
#include "interfaces/conversion_filter_module.h"

namespace Common::ConversionFilter {

namespace {
std::string stored(const char* choice) {
    return std::string(choice).substr(0, SettingValues::textSize - 1);
}
} // namespace

void addSelectionSetting(SettingsInfo& info, const char* name, const char* defaultChoice, Choices choices) {
    info.addSelection(name, stored(defaultChoice).c_str());
    for (const char* choice : choices)
        info.addSelectionValue(name, stored(choice).c_str());
}

std::string getSelectionSetting(SettingValues& values, const char* name, const char* defaultChoice,
                                Choices choices) {
    char value[SettingValues::textSize];
    // The stored text may have been shortened, so each choice is shortened the same way before the
    // comparison. The result is the full text of the choice.
    if (values.getString(name, value))
        for (const char* choice : choices)
            if (stored(choice) == value)
                return choice;
    return defaultChoice;
}

BufferAllocator bufferAllocator(const boost::shared_ptr<GenericConversionFilter>& host) {
    return host ? host->bufferAllocator() : [](std::uint64_t size) { return Buffer::create(size); };
}

} // namespace Common::ConversionFilter
