#pragma once

#include "application/engine/hosting/data_conversion_wrapper.h"
#include "application/engine/hosting/generic_conversion_filter_impl.h"

#include <boost/make_shared.hpp>

#include <string>
#include <vector>

/// Returns the program's filter with this name and these settings.
inline Bastra::DataConversionWrapper
filterStep(const char* name, const std::vector<Common::Setting::Values::value_type>& settings = {}) {
    Common::Setting::Values values;
    for (const auto& setting : settings)
        values.insert(setting);
    return {{name, values},
            CONVERSION_FILTERS,
            boost::make_shared<Ostrel::GenericConversionFilterImpl>(nullptr),
            nullptr};
}

/// Returns the frame after its conversion by this filter.
inline Common::FrameHandle convertedBy(const char* name,
                                       const std::vector<Common::Setting::Values::value_type>& settings,
                                       Common::FrameHandle frame) {
    filterStep(name, settings).process(frame);
    return frame;
}

/// Returns a setting's choices as the user sees them, followed by a slash and the default.
inline std::string choicesOf(const Bastra::DataConversionWrapper& filter, const char* setting) {
    using namespace Common::Setting;
    const MetaDataMap descriptions = filter.settingsInfo();
    const auto& selection = boost::get<SelectionType::MetaData>(*descriptions.find(setting)->second);
    const SelectionType::PossibleValue::DisplayOrder order(selection.possibleValues);
    std::string text;
    for (const Bastra::String& choice : order.list())
        text += std::string(choice.c_str()) + ", ";
    return text + "/" + selection.defaultValue.c_str();
}
