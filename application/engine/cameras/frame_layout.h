#pragma once

#include "common/data/data_type.h"

namespace Ostrel {

/// Whether frames of both types can follow each other in one file, which tells only once what its
/// pixels are.
bool haveSameLayout(const Common::DataTypeHandle& type, const Common::DataTypeHandle& other);

} // namespace Ostrel
