#pragma once

#include "application/engine/hosting/data_conversion_wrapper.h"

namespace Bastra {

/// Collects the descriptions of the settings that a filter declares.
class DataConversionWrapper::SettingsInfoAccess : public Common::ConversionFilter::SettingsInfo {
public:
    const Common::Setting::MetaDataMap& descriptions() const { return m_descriptions; }

    bool addInteger(const char* name, const int* value) override;
    bool setIntegerMinimum(const char* name, const int* value) override;
    bool setIntegerMaximum(const char* name, const int* value) override;
    bool setIntegerStep(const char* name, const int* value) override;
    bool addLargeInteger(const char* name, const std::int64_t* value) override;
    bool setLargeIntegerMinimum(const char* name, const std::int64_t* value) override;
    bool setLargeIntegerMaximum(const char* name, const std::int64_t* value) override;
    bool addFloatingPoint(const char* name, const double* value) override;
    bool setFloatingPointMinimum(const char* name, const double* value) override;
    bool setFloatingPointMaximum(const char* name, const double* value) override;
    bool setFloatingPointMidpoint(const char* name, const double* fraction, const double* value) override;
    bool setFloatingPointLinear(const char* name, const bool* linear) override;
    bool addString(const char* name, const char* value) override;
    bool setStringLimit(const char* name, int limit) override;
    bool addBoolean(const char* name, const bool* value) override;
    bool addSelection(const char* name, const char* defaultChoice) override;
    bool addSelectionValue(const char* name, const char* choice) override;
    bool addDependency(const char* name, const char* choice, const char* dependentSetting) override;
    bool addFile(const char* name, const char* path, const char* filter, const char* extension) override;
    bool addFont(const char* name, const char* font) override;
    bool addColor(const char* name, const std::uint8_t* color) override;
    bool addCommand(const char* name, boost::function<void(const Common::Setting::Value&)> command) override;
    bool setDescription(const char* name, const char* text, int option) override;
    bool setGroup(const char* name, const char* group, int option) override;

private:
    template <typename Kind, typename Default, typename... Further>
    bool add(const char* name, const Default& defaultValue, const Further&... further);
    /// Returns the setting's description, or null if there is no setting of this name and type.
    template <typename Kind>
    Kind* find(const char* name);
    template <typename Kind, typename Field, typename Value>
    bool change(const char* name, Field Kind::*field, const Value& value);

    Common::Setting::MetaDataMap m_descriptions;
};

/// Gives a filter the values of a step's settings. These values must outlive this object.
class DataConversionWrapper::SettingValuesAccess : public Common::ConversionFilter::SettingValues {
public:
    explicit SettingValuesAccess(const Common::Setting::Values& values) : m_values(values) {}

    bool getColor(const char* name, std::uint8_t* color) override;
    bool getBoolean(const char* name, bool* value) override;
    bool getString(const char* name, char* value) override;
    bool getFloatingPoint(const char* name, double* value) override;
    bool getLargeInteger(const char* name, std::int64_t* value) override;
    bool getInteger(const char* name, int* value) override;

private:
    template <typename Kind>
    const Kind* find(const char* name) const;
    template <typename Kind>
    bool get(const char* name, Kind* value) const;

    const Common::Setting::Values& m_values;
};

} // namespace Bastra
