#include "application/engine/cameras/frame_layout.h"

#include "common/data/video_data_type.h"

#include <tuple>

namespace Ostrel {

bool haveSameLayout(const Common::DataTypeHandle& type, const Common::DataTypeHandle& other) {
    if (type == other || !type || !other)
        return type == other;
    const auto layout = [](const Common::DataTypeHandle& of) {
        return std::tuple(Common::getVideoFormat(of), Common::getPackType(of), Common::getBitDepth(of),
                          Common::getWidth(of), Common::getHeight(of), Common::getStride(of));
    };
    return layout(type) == layout(other);
}

} // namespace Ostrel
