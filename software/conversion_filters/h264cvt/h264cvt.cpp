#include "common/ffmpeg/pixel_converter.h"
#include "software/conversion_filters/common/filter_module.h"
#include "software/conversion_filters/common/plain_pixels.h"
#include "software/conversion_filters/h264cvt/h264_pictures.h"

#include <tuple>
#include <utility>

namespace Common::ConversionFilter {

namespace {

AVPixelFormat avFormat(VideoFormat format) {
    switch (format) {
    case VideoFormat::Rgb24:
        return AV_PIX_FMT_RGB24;
    case VideoFormat::Bgr24:
        return AV_PIX_FMT_BGR24;
    case VideoFormat::Monochrome:
        return AV_PIX_FMT_GRAY8;
    case VideoFormat::Yuv422:
        return AV_PIX_FMT_YUYV422;
    default:
        return AV_PIX_FMT_NONE;
    }
}

} // namespace

/// Decodes the frames that network cameras have compressed (`CompressedFrame`). The data type of such a frame
/// has the pixels that the decoded picture should have, but not the picture's size.
class AxisConversionFilter : public Interface {
public:
    AxisConversionFilter(SettingValues& values, const boost::shared_ptr<GenericConversionFilter>& host,
                         void* context)
        : m_host(host), m_recordSource(host, context) {
        values.getBoolean("Flip Images", &m_flipsJpeg);
    }

    bool usesDataTypeInterface() override { return true; }

    bool outputDataType(boost::shared_ptr<const DataType> in, DataTypeHandle& out) override {
        const auto pixels = pixelsOf(boost::const_pointer_cast<DataType>(in));
        if (!pixels)
            return false;
        lookForSize();
        out = pictureType(*in, *pixels);
        return true;
    }

    /// Always creates a picture, even if it is only a black one, because the record itself would look like
    /// noise. The only exception is a live record whose picture comes with a later record. If the host passes
    /// this record again, there are no later ones, and its picture is returned immediately.
    bool processFrame(boost::shared_ptr<const Frame> in, FrameHandle& out) override {
        const auto pixels = pixelsOf(in->getDataType());
        if (!pixels)
            return false;
        m_isLate = false;
        const AVFrame* const picture = decode(*in);
        if (m_isLate)
            return true;
        lookForSize();
        const DataTypeHandle type = pictureType(*in->getDataType(), *pixels);
        out = in->createWithDataType(type, 0, bufferAllocator(m_host));
        if (!picture || !writePicture(*picture, *out))
            writeBlack(*out, *pixels);
        return true;
    }

private:
    static std::optional<PlainPixels> pixelsOf(const DataTypeHandle& type) {
        const auto pixels =
            plainPixels(type, PlainPixels::Rgb24 | PlainPixels::Monochrome | PlainPixels::Yuv422);
        const bool isKnown =
            pixels && pixels->sampleBytes == 1 && avFormat(pixels->format) != AV_PIX_FMT_NONE;
        return isKnown ? pixels : std::nullopt;
    }

    /// Returns the data type with the size of the last picture, if there was one.
    DataTypeHandle pictureType(const DataType& in, const PlainPixels& pixels) const {
        const DataTypeHandle type = in.clone();
        if (m_width != 0) {
            setWidth(*type, m_width);
            setHeight(*type, m_height);
            // The original size in `in` isn't that of the picture.
            setOriginalWidth(*type, m_width);
            setOriginalHeight(*type, m_height);
        }
        setStride(*type, getWidth(type) * pixels.bytes());
        return type;
    }

    /// Determines the size from a recording. It is the size of the first picture, which may come after frames
    /// that can't be decoded.
    void lookForSize() {
        constexpr std::uint64_t maxSearchedFrames = 1000;
        for (; m_width == 0 && m_lookedAt < maxSearchedFrames && !m_recordSource.isLive(); ++m_lookedAt) {
            const auto record = m_recordSource.fetch(m_lookedAt);
            if (!record)
                return;
            if (record->frame.codec == CompressedFrame::Codec::Jpeg)
                decode(*record);
            else if (record->frame.isKeyFrame)
                std::tie(m_width, m_height) = pictureSize(record->frame);
        }
    }

    const AVFrame* decode(const Frame& in) {
        const BufferHandle bytes = in.getBuffer();
        const auto frame = bytes ? CompressedFrame::read({bytes->getData(), bytes->getSize()}) : std::nullopt;
        if (!frame)
            return nullptr;
        const std::uint64_t number = m_recordSource.isLive() ? frame->counter : in.getFrameNumber();
        return decode({*frame, bytes, number, in.getTimestamp()});
    }

    const AVFrame* decode(const NumberedRecord& record) {
        m_isJpeg = record.frame.codec == CompressedFrame::Codec::Jpeg;
        // The decoder never forgets the color range of an earlier file, which may have been damaged. So
        // create a new one.
        if (std::exchange(m_isJpegOdd, false))
            m_jpeg.reset();
        const AVFrame* const picture =
            m_isJpeg
                ? made(m_jpeg, 1, "mjpeg").decode(record.frame.picture.data(), record.frame.picture.size())
                : made(m_h264, m_recordSource).picture(record, m_recordSource.isLive());
        m_isLate = !m_isJpeg && m_h264->isLate();
        m_isJpegOdd = m_isJpeg && (!picture || picture->color_range != AVCOL_RANGE_JPEG);
        if (picture) {
            m_width = picture->width;
            m_height = picture->height;
        } else if (!m_isJpeg && record.frame.isKeyFrame) {
            std::tie(m_width, m_height) = pictureSize(record.frame); // the picture follows later
        }
        return picture;
    }

    /// Creates a decoder when it is first needed.
    template <typename Decoder, typename... Arguments>
    static Decoder& made(std::optional<Decoder>& decoder, const Arguments&... arguments) {
        return decoder ? *decoder : decoder.emplace(arguments...);
    }

    bool writePicture(const AVFrame& picture, const Frame& out) {
        const AVPixelFormat format = avFormat(getVideoFormat(out.getDataType()));
        if (!m_converter || m_convertedTo != format)
            m_converter.emplace(format);
        m_convertedTo = format;
        const int stride = int(getStride(out.getDataType()));
        const bool isFlipped = m_isJpeg && m_flipsJpeg;
        std::uint8_t* const rows[4] = {
            out.getBuffer()->getData(isFlipped ? std::size_t(stride) * (m_height - 1) : 0)};
        const int strides[4] = {isFlipped ? -stride : stride};
        return m_converter->convert(picture, rows, strides);
    }

    static void writeBlack(const Frame& out, const PlainPixels& pixels) {
        const std::uint32_t stride = getStride(out.getDataType());
        const std::vector<std::uint8_t> row = blackRow(pixels, getWidth(out.getDataType()), stride);
        for (std::size_t y = 0; y < getHeight(out.getDataType()); ++y)
            std::copy(row.begin(), row.end(), out.getBuffer()->getData(y * stride));
    }

    bool m_flipsJpeg = false;
    const boost::shared_ptr<GenericConversionFilter> m_host;
    const RecordSource m_recordSource;
    std::optional<H264Pictures> m_h264;
    /// JPEG only needs another codec in the same decoder class.
    std::optional<H264Decoder> m_jpeg;
    bool m_isJpeg = false;
    bool m_isJpegOdd = false;
    /// True if the last record's picture comes with a later record.
    bool m_isLate = false;
    /// Size of the last picture, or 0 before the first one.
    std::uint32_t m_width = 0, m_height = 0;
    std::uint64_t m_lookedAt = 0;
    std::optional<PixelConverter> m_converter;
    AVPixelFormat m_convertedTo = AV_PIX_FMT_NONE;
};

} // namespace Common::ConversionFilter

using namespace Common::ConversionFilter;

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo*) {}

extern "C" Q_DECL_EXPORT Interface*
qvOpenConversionFilterEx(SettingValues* values, boost::shared_ptr<Common::GenericConversionFilter> host,
                         void* context) {
    return new AxisConversionFilter(*values, host, context);
}
