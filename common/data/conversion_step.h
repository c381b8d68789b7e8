#pragma once

#include "common/bastra/list.h"
#include "common/data/setting_value.h"

namespace Common::Conversion {

/// One conversion filter and the values of its settings.
struct Step {
    Bastra::String name;
    Setting::Values settings;
    bool applyClient = false;

    Step(const Bastra::String& name = {}, const Setting::Values& settings = {}, bool applyClient = false)
        : name(name), settings(settings), applyClient(applyClient) {}
    bool operator==(const Step& other) const = default;

    // For Boost's archives: include archive.h.
    template <typename Archive>
    void save(Archive& archive, unsigned version) const;
    template <typename Archive>
    void load(Archive& archive, unsigned version);
    template <typename Archive>
    void serialize(Archive& archive, unsigned version);
};

/// The conversion steps of a camera, a recording or an export, in the order in which they process each frame.
using Sequence = Bastra::List<Step>;

} // namespace Common::Conversion
