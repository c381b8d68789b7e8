#include "application/editors/converted_data_type.h"

#include "application/engine/application.h"
#include "application/engine/hosting/data_conversion_sequence.h"
#include "application/engine/hosting/generic_conversion_filter_impl.h"

#include <boost/make_shared.hpp>

namespace Ostrel {

Common::DataTypeHandle convertedDataType(const Camera& camera, const Common::Conversion::Sequence& steps,
                                         std::string* missing) {
    using Steps = Bastra::DataConversionWrapper::Sequence;
    const Common::DataTypeHandle type = camera.dataType(false);
    if (!type)
        return {};
    void* const context = reinterpret_cast<void*>(camera.key());
    Steps conversion(Steps::visibleSteps(steps), Application::directory(Application::ConversionFilters),
                     boost::make_shared<GenericConversionFilterImpl>(context), context);
    if (missing)
        *missing = conversion.missingFilters();
    return conversion.outputDataType(type);
}

} // namespace Ostrel
