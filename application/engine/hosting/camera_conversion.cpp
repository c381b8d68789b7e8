/*
 * Sets up a conversion sequence for one camera, with the program's conversion filter folder and
 * its own host implementation.
 */
#include "application/engine/hosting/camera_conversion.h"

#include "application/engine/application.h"
#include "application/engine/hosting/generic_conversion_filter_impl.h"

#include <boost/make_shared.hpp>

namespace Ostrel {

// The key travels as a pointer-sized handle, which is a number and not an address to be
// dereferenced.
CameraConversion::CameraConversion(CameraKey camera, const Common::Conversion::Sequence& steps,
                                   bool isForRecording)
    : Sequence(
          steps, Application::directory(Application::ConversionFilters),
          boost::make_shared<GenericConversionFilterImpl>(reinterpret_cast<void*>(camera), isForRecording),
          reinterpret_cast<void*>(camera)) {}

} // namespace Ostrel
