#pragma once

#include "common/data/data_type.h"

namespace Ostrel {

/// Returns true if frames of both types have the same pixel format, size and row length. Only then can they
/// be stored in a file that describes its pixels only once.
bool haveSameLayout(const Common::DataTypeHandle& type, const Common::DataTypeHandle& other);

} // namespace Ostrel
