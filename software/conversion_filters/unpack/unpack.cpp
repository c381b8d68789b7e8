/*
 * Unpacks frames with packed pixels, using the pack type in their data type or one that the user
 * has forced. `outputDataType` announces the resulting type and `processFrame` converts the
 * pixels. Both get the pack type from `packedType`, so they agree on which input they handle, and
 * both return false if there is nothing to unpack.
 */
#include "common/video_processor/unpack.h"

#include "common/data/video_data_type.h"
#include "software/conversion_filters/common/filter_module.h"

#include <cstring>
#include <optional>

namespace Common::ConversionFilter {

namespace {
constexpr char packTypeName[] = "Pack Type";
constexpr char automatic[] = "Auto";
} // namespace

/// Converts packed pixels to plain ones, which the other filters can read.
class Unpack : public Interface {
public:
    explicit Unpack(SettingValues& values) {
        char name[SettingValues::textSize];
        // "Auto" leaves `m_forcedType` empty, so the label of the incoming data decides.
        if (values.getString(packTypeName, name) && std::strcmp(name, automatic) != 0)
            m_forcedType = packTypeFromString(name);
    }

    bool usesDataTypeInterface() override { return true; }

    bool outputDataType(boost::shared_ptr<const DataType> in, DataTypeHandle& out) override {
        const DataTypeHandle type = packedType(boost::const_pointer_cast<DataType>(in));
        if (getPackType(type) == PackType::None)
            return false;
        out = VideoProcessor::unpackedDataType(type);
        return true;
    }

    bool processFrame(boost::shared_ptr<const Frame> in, FrameHandle& out) override {
        const DataTypeHandle type = packedType(in->getDataType());
        if (getPackType(type) == PackType::None)
            return false;
        // `unpack` gets only a frame, so the pack type must be in that frame's data type. The
        // input is const and may carry another label, so a new frame combines its buffer, time,
        // number and conversion steps with the type to use.
        const FrameHandle packed(new Frame(type, in->getBuffer(), in->getTimestamp(), in->getFrameNumber(),
                                           in->getConversionSteps(), {}));
        out = VideoProcessor::unpack(packed);
        return true;
    }

private:
    /// Returns the data type. If the user has selected a packing, it replaces the original one.
    DataTypeHandle packedType(const DataTypeHandle& type) const {
        if (!m_forcedType)
            return type;
        // The type is shared with the input, so the replacement is made in a clone.
        const DataTypeHandle forced = type->clone();
        setPackType(*forced, *m_forcedType);
        return forced;
    }

    std::optional<PackType> m_forcedType;
};

} // namespace Common::ConversionFilter

using namespace Common::ConversionFilter;

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo* info) {
    info->addSelection(packTypeName, automatic);
    // These names must be ones that `packTypeFromString` can read, since the constructor gets the
    // selected name back as text.
    for (const Common::PackType type :
         {Common::PackType::BitwiseLsb, Common::PackType::BitwiseMsb, Common::PackType::Pixel10To12})
        info->addSelectionValue(packTypeName, Common::packTypeToString(type).c_str());
    info->setDescription(packTypeName,
                         "Forces the data to be interpreted as the specified pack type in case it is "
                         "labelled with an incorrect pack type.",
                         0);
}

extern "C" Q_DECL_EXPORT Interface*
qvOpenConversionFilterEx(SettingValues* values, boost::shared_ptr<Common::GenericConversionFilter> /*host*/,
                         void* /*context*/) {
    return new Unpack(*values);
}
