#include "application/engine/hosting/conversion_settings_access.h"

#include <boost/make_shared.hpp>

#include <algorithm>
#include <cstring>

namespace Bastra {

using namespace Common::Setting;
using SettingsInfoAccess = DataConversionWrapper::SettingsInfoAccess;
using SettingValuesAccess = DataConversionWrapper::SettingValuesAccess;

template <typename Kind, typename Default, typename... Further>
bool SettingsInfoAccess::add(const char* name, const Default& defaultValue, const Further&... further) {
    const DisplayKey key(static_cast<unsigned>(m_descriptions.size()));
    const Kind description(name, defaultValue, key, boost::none, boost::none, further...);
    return m_descriptions.insert({name, boost::make_shared<MetaData>(description)}).second;
}

template <typename Kind>
Kind* SettingsInfoAccess::find(const char* name) {
    const auto found = m_descriptions.find(name);
    return found == m_descriptions.end() ? nullptr : boost::get<Kind>(found->second.get());
}

template <typename Kind, typename Field, typename Value>
bool SettingsInfoAccess::change(const char* name, Field Kind::*field, const Value& value) {
    Kind* description = find<Kind>(name);
    if (!description)
        return false;
    description->*field = value;
    return true;
}

bool SettingsInfoAccess::addInteger(const char* name, const int* value) {
    return add<IntegerType::MetaData>(name, *value, boost::none, boost::none);
}
bool SettingsInfoAccess::setIntegerMinimum(const char* name, const int* value) {
    return change(name, &IntegerType::MetaData::minimum, *value);
}
bool SettingsInfoAccess::setIntegerMaximum(const char* name, const int* value) {
    return change(name, &IntegerType::MetaData::maximum, *value);
}
bool SettingsInfoAccess::setIntegerStep(const char* name, const int* value) {
    return change(name, &IntegerType::MetaData::step, *value);
}

bool SettingsInfoAccess::addLargeInteger(const char* name, const std::int64_t* value) {
    return add<LargeIntegerType::MetaData>(name, *value, boost::none, boost::none);
}
bool SettingsInfoAccess::setLargeIntegerMinimum(const char* name, const std::int64_t* value) {
    return change(name, &LargeIntegerType::MetaData::minimum, *value);
}
bool SettingsInfoAccess::setLargeIntegerMaximum(const char* name, const std::int64_t* value) {
    return change(name, &LargeIntegerType::MetaData::maximum, *value);
}

bool SettingsInfoAccess::addFloatingPoint(const char* name, const double* value) {
    return add<FloatingPointType::MetaData>(name, *value, boost::none, boost::none, true, boost::none);
}
bool SettingsInfoAccess::setFloatingPointMinimum(const char* name, const double* value) {
    return change(name, &FloatingPointType::MetaData::minimum, *value);
}
bool SettingsInfoAccess::setFloatingPointMaximum(const char* name, const double* value) {
    return change(name, &FloatingPointType::MetaData::maximum, *value);
}
bool SettingsInfoAccess::setFloatingPointMidpoint(const char* name, const double* fraction,
                                                  const double* value) {
    return change(name, &FloatingPointType::MetaData::midpoint,
                  FloatingPointType::Midpoint(*fraction, *value));
}
bool SettingsInfoAccess::setFloatingPointLinear(const char* name, const bool* linear) {
    return change(name, &FloatingPointType::MetaData::linear, *linear);
}

bool SettingsInfoAccess::addString(const char* name, const char* value) {
    return add<StringType::MetaData>(name, value, boost::none);
}
bool SettingsInfoAccess::setStringLimit(const char* name, int limit) {
    return change(name, &StringType::MetaData::limit, limit);
}
bool SettingsInfoAccess::addBoolean(const char* name, const bool* value) {
    return add<BooleanType::MetaData>(name, *value);
}

bool SettingsInfoAccess::addSelection(const char* name, const char* defaultChoice) {
    return add<SelectionType::MetaData>(name, SelectionType::PossibleValue(defaultChoice, DisplayKey(0u)));
}
bool SettingsInfoAccess::addSelectionValue(const char* name, const char* choice) {
    auto* selection = find<SelectionType::MetaData>(name);
    if (!selection)
        return false;
    DisplayKey last;
    for (const SelectionType::PossibleValue& present : selection->possibleValues)
        last = std::max(last, present.displayKey);
    // If the choice exists already, move it to the end.
    const SelectionType::PossibleValue added(choice, DisplayKey(last.value_or(0) + 1));
    selection->possibleValues.erase(added);
    selection->possibleValues.insert(added);
    return true;
}
bool SettingsInfoAccess::addDependency(const char* name, const char* choice, const char* dependentSetting) {
    auto* selection = find<SelectionType::MetaData>(name);
    if (!selection)
        return false;
    std::list<Name>& dependents = selection->dependencies[name][choice];
    dependents.remove(dependentSetting);
    dependents.push_back(dependentSetting);
    return true;
}

bool SettingsInfoAccess::addFile(const char* name, const char* path, const char* filter,
                                 const char* extension) {
    return add<FileType::MetaData>(name, path, String(filter), String(extension));
}
bool SettingsInfoAccess::addFont(const char* name, const char* font) {
    return add<FontType::MetaData>(name, font);
}
bool SettingsInfoAccess::addColor(const char* name, const std::uint8_t* color) {
    return add<ColorType::MetaData>(name, Common::Color(color[0], color[1], color[2]));
}
bool SettingsInfoAccess::addCommand(const char* name, boost::function<void(const Value&)> command) {
    if (!add<CommandType::MetaData>(name, 0))
        return false;
    const auto signal = boost::make_shared<CommandType::Signal>();
    signal->connect(command);
    return change(name, &CommandType::MetaData::command, signal);
}

bool SettingsInfoAccess::setDescription(const char* name, const char* text, int option) {
    const auto found = m_descriptions.find(name);
    if (found == m_descriptions.end())
        return false;
    boost::apply_visitor([&](auto& setting) { setting.description = Caption(text, option); }, *found->second);
    return true;
}
bool SettingsInfoAccess::setGroup(const char* name, const char* group, int option) {
    const auto found = m_descriptions.find(name);
    if (found == m_descriptions.end())
        return false;
    boost::apply_visitor([&](auto& setting) { setting.group = Caption(group, option); }, *found->second);
    return true;
}

template <typename Kind>
const Kind* SettingValuesAccess::find(const char* name) const {
    const auto found = m_values.find(name);
    return found == m_values.end() ? nullptr : boost::get<Kind>(&found->second);
}

template <typename Kind>
bool SettingValuesAccess::get(const char* name, Kind* value) const {
    const Kind* found = find<Kind>(name);
    if (found)
        *value = *found;
    return found;
}

bool SettingValuesAccess::getColor(const char* name, std::uint8_t* color) {
    const auto* found = find<Common::Color>(name);
    if (!found)
        return false;
    color[0] = found->red;
    color[1] = found->green;
    color[2] = found->blue;
    return true;
}
bool SettingValuesAccess::getBoolean(const char* name, bool* value) {
    return get(name, value);
}
bool SettingValuesAccess::getString(const char* name, char* value) {
    const auto* found = find<String>(name);
    if (!found)
        return false;
    std::size_t length = std::min<std::size_t>(found->length(), textSize - 1);
    // Don't cut off a string in the middle of a multibyte character.
    while (length > 0 && (found->c_str()[length] & 0xC0) == 0x80)
        --length;
    std::memcpy(value, found->c_str(), length);
    value[length] = 0;
    return true;
}
bool SettingValuesAccess::getFloatingPoint(const char* name, double* value) {
    return get(name, value);
}
bool SettingValuesAccess::getLargeInteger(const char* name, std::int64_t* value) {
    return get(name, value);
}
bool SettingValuesAccess::getInteger(const char* name, int* value) {
    return get(name, value);
}

} // namespace Bastra
