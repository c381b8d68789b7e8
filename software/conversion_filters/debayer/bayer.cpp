/*
 * Turns unpacked video frames into RGB with 24 or 48 bits per pixel. The settings are read once,
 * when the filter is opened. `outputDataType` announces the format and `processFrame` converts the
 * pixels; both use `accepts` and `orderFor`, so they agree on which frames are rejected and on the
 * mosaic order. The interpolation itself is left to `VideoProcessor`.
 */
#include "common/data/video_data_type.h"
#include "common/video_processor/bayer_to_rgb.h"
#include "software/conversion_filters/common/filter_module.h"

#include <optional>

namespace Common::ConversionFilter {

namespace {

constexpr char qualityName[] = "Quality";
// The constructor compares the setting with the first entry, so "High" must stay there.
constexpr const char* qualities[] = {"High", "Low"};

constexpr char orderName[] = "Bayer Format";
// The first entry means that no order was chosen. `orderByName` completes the others to format
// names, for example "RGGB" to "Bayer RGGB".
constexpr const char* orders[] = {"Auto", "GBRG", "RGGB", "BGGR", "GRBG"};

constexpr char deepName[] = "Convert To 48-bit RGB";
constexpr char preserveName[] = "Preserve Original Pixel Values";

/// Users who are watching the pictures need speed. Otherwise, quality is more important.
const char* defaultQuality(const boost::shared_ptr<GenericConversionFilter>& host) {
    // Must return one of `qualities`, because the result is both the default shown to users and
    // the fallback when the stored choice is missing or unknown.
    return host && host->isInteractive() ? "Low" : "High";
}

/// Returns nothing for "Auto".
std::optional<std::int32_t> orderByName(const std::string& name) {
    if (name == orders[0])
        return std::nullopt;
    return static_cast<std::int32_t>(videoFormatFromString(("Bayer " + name).c_str()));
}

} // namespace

/// Converts the color mosaic of a camera's sensor to RGB pixels.
class Bayer : public Interface {
public:
    // The body must use `m_host`, because `host` has already been moved from.
    Bayer(SettingValues& values, boost::shared_ptr<GenericConversionFilter> host) : m_host(std::move(host)) {
        m_highQuality =
            getSelectionSetting(values, qualityName, defaultQuality(m_host), qualities) == qualities[0];
        m_order = orderByName(getSelectionSetting(values, orderName, orders[0], orders));
        bool deep = false;
        values.getBoolean(deepName, &deep);
        m_outputBitDepth = deep ? 48 : 24;
        values.getBoolean(preserveName, &m_preserveValues);
    }

    bool usesDataTypeInterface() override { return true; }

    bool outputDataType(boost::shared_ptr<const DataType> in, DataTypeHandle& out) override {
        const auto type = boost::const_pointer_cast<DataType>(in);
        if (!accepts(type))
            return false;
        // `order` must outlive the next call, which gets a pointer to the value inside it. Null
        // means that no order replaces the one of the frame.
        const auto order = orderFor(*type);
        out = VideoProcessor::bayerOutputDataType(m_outputBitDepth, type, order ? &*order : nullptr);
        return true;
    }

    bool processFrame(boost::shared_ptr<const Frame> in, FrameHandle& out) override {
        if (!in || !accepts(in->getDataType()))
            return false;
        const auto frame = boost::const_pointer_cast<Frame>(in);
        const DataTypeHandle type = in->getDataType();
        // RGB frames have no mosaic to convert. The result is the input frame itself, not a copy,
        // and the settings for quality, depth and original values have no effect on it.
        if (isRgbFormat(getVideoFormat(type), 0)) {
            out = frame;
            return true;
        }
        const auto order = orderFor(*type);
        out = VideoProcessor::convertBayerToRgb(m_outputBitDepth, frame, m_highQuality, m_preserveValues,
                                                order ? &*order : nullptr, bufferAllocator(m_host));
        return true;
    }

    std::uint32_t outputBufferSize(boost::shared_ptr<const DataType> in) override {
        return in ? in->getSize(true) : 0;
    }

private:
    static bool accepts(const DataTypeHandle& type) {
        return type && type->getType() == DataType::Type::Video && getPackType(type) == PackType::None;
    }

    /// Returns the order that replaces the frame's own order, if any. Monochrome frames don't have their own,
    /// so they need one.
    std::optional<std::int32_t> orderFor(const DataType& type) const {
        // A chosen order wins over the frame's own: with "RGGB", a GBRG frame is read as RGGB,
        // too. With "Auto", monochrome frames are read as GRBG, and for others the result is
        // empty.
        if (!m_order && getVideoFormat(type) == VideoFormat::Monochrome)
            return static_cast<std::int32_t>(VideoFormat::BayerGrbg);
        return m_order;
    }

    const boost::shared_ptr<GenericConversionFilter> m_host;
    bool m_highQuality;
    // Empty for "Auto".
    std::optional<std::int32_t> m_order;
    std::int32_t m_outputBitDepth;
    bool m_preserveValues = false;
};

} // namespace Common::ConversionFilter

using namespace Common::ConversionFilter;

// Takes the host so that the default quality is found in the same way as in the constructor of
// `Bayer`.
extern "C" Q_DECL_EXPORT void
qvGetConversionFilterSettingsInfoEx(SettingsInfo* info,
                                    boost::shared_ptr<Common::GenericConversionFilter> host) {
    const bool off = false;
    addSelectionSetting(*info, qualityName, defaultQuality(host), qualities);
    addSelectionSetting(*info, orderName, orders[0], orders);
    info->addBoolean(deepName, &off);
    info->addBoolean(preserveName, &off);
}

extern "C" Q_DECL_EXPORT Interface*
qvOpenConversionFilterEx(SettingValues* values, boost::shared_ptr<Common::GenericConversionFilter> host,
                         void* /*context*/) {
    // The caller owns the filter and must delete it with this module's `qvCloseConversionFilter`.
    return new Bayer(*values, host);
}
