/*
 * Converts 4:2:2 frames to RGB with 24 or 48 bits per pixel and passes plain 24-bit RGB through
 * unchanged. `outputDataType` decides which of these applies, and `processFrame` calls it first,
 * so the announced type and the delivered frame follow the same decision. A format selected by the
 * user replaces the label of the input before it is checked.
 */
#include "common/video_processor/yuv_422.h"
#include "software/conversion_filters/common/filter_module.h"
#include "software/conversion_filters/common/plain_pixels.h"

#include <optional>

namespace Common::ConversionFilter {

namespace {

constexpr char formatName[] = "Format";
constexpr char automatic[] = "Auto";
constexpr VideoFormat formats[] = {VideoFormat::YCbCr422Bt601, VideoFormat::CbYCr422Bt601,
                                   VideoFormat::YCbCr422Bt709, VideoFormat::CbYCr422Bt709,
                                   VideoFormat::Yuv422,        VideoFormat::Uyv422};

constexpr char deepName[] = "Convert To 48-bit RGB";
constexpr char preserveName[] = "Preserve Original Pixel Values";

} // namespace

/// Converts 4:2:2 pixels to RGB.
class Yuv : public Interface {
public:
    explicit Yuv(SettingValues& values) {
        values.getBoolean(deepName, &m_deep);
        values.getBoolean(preserveName, &m_preserveValues);
        char name[SettingValues::textSize];
        // "Auto" and names of formats that aren't 4:2:2 leave `m_format` empty, so the input keeps
        // its own format.
        if (values.getString(formatName, name) && std::strcmp(name, automatic) != 0)
            if (const VideoFormat format = videoFormatFromString(name); isYuv422Format(format))
                m_format = format;
    }

    bool usesDataTypeInterface() override { return true; }

    bool outputDataType(boost::shared_ptr<const DataType> in, DataTypeHandle& out) override {
        const DataTypeHandle given = boost::const_pointer_cast<DataType>(in);
        if (plainPixels(given, PlainPixels::Rgb24) && getVideoFormat(given) == VideoFormat::Rgb24) {
            // Returns the very handle that came in. `processFrame` recognizes the pass-through by
            // this.
            out = given;
            return true;
        }
        const DataTypeHandle type = yuvType(given);
        if (!type)
            return false;
        out = m_deep ? VideoProcessor::rgb48DataType(type) : VideoProcessor::rgb24DataType(type);
        return true;
    }

    bool processFrame(boost::shared_ptr<const Frame> in, FrameHandle& out) override {
        DataTypeHandle result;
        if (!in || !outputDataType(in->getDataType(), result))
            return false;
        // Compares the handles, not the contents of the types. In the other case the result is
        // derived from a clone.
        if (result == in->getDataType()) {
            out = boost::const_pointer_cast<Frame>(in);
            return true;
        }
        // Can't be null here, because `outputDataType` has already succeeded with the same input
        // and format.
        const DataTypeHandle type = yuvType(in->getDataType());
        const FrameHandle frame(new Frame(type, in->getBuffer(), in->getTimestamp(), in->getFrameNumber(),
                                          in->getConversionSteps(), {}));
        // With preserved values, 10-bit input is converted with a depth of 10, otherwise with 16.
        // The option has no effect on 24-bit output.
        out = m_deep ? VideoProcessor::convertYuvToRgb48(frame, m_preserveValues ? getBitDepth(type) : 16)
                     : VideoProcessor::convertYuvToRgb(frame);
        return true;
    }

private:
    /// Returns the data type. If the user has selected a format, it replaces the original one. Returns null
    /// if the format isn't 4:2:2.
    DataTypeHandle yuvType(const DataTypeHandle& in) const {
        if (!in)
            return nullptr;
        // The input's type is shared, so the selected format is set in a clone. The check follows
        // the replacement, which lets a wrongly labelled type pass once its format has been
        // corrected.
        const DataTypeHandle type = in->clone();
        if (m_format)
            setVideoFormat(*type, *m_format);
        return plainPixels(type, PlainPixels::Yuv422) ? type : nullptr;
    }

    std::optional<VideoFormat> m_format;
    bool m_deep = false, m_preserveValues = false;
};

} // namespace Common::ConversionFilter

using namespace Common::ConversionFilter;

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo* info) {
    // Matches the initial values of `m_deep` and `m_preserveValues`.
    const bool off = false;
    info->addSelection(formatName, automatic);
    for (const Common::VideoFormat format : formats)
        info->addSelectionValue(formatName, Common::videoFormatToString(format).c_str());
    info->setDescription(formatName, "The format of the input image.", 0);
    info->addBoolean(deepName, &off);
    info->addBoolean(preserveName, &off);
}

extern "C" Q_DECL_EXPORT Interface* qvOpenConversionFilter(SettingValues* values) {
    return new Yuv(*values);
}
