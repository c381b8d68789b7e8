#pragma once

#include "common/bastra/map.h"
#include "common/bastra/string.h"
#include "common/data/color.h"

#include <boost/variant.hpp>

#include <cstdint>

namespace Common::Setting {

using Name = Bastra::String;

/// The order of the types is stored, so it must not change. Strings must be wrapped in `Bastra::String`,
/// because a string literal would become a bool.
using Value = boost::variant<int, std::int64_t, double, Bastra::String, bool, Color>;

/// A filter's setting values by setting name.
using Values = Bastra::Map<Name, Value>;

} // namespace Common::Setting
