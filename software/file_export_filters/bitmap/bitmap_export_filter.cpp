/*
 * Writes each frame as an uncompressed bitmap file with 8-bit gray or 24-bit color pixels. The
 * base class converts the frame to the selected format and calls `writeImage`, which writes the
 * header, the palette for gray images and then the rows. The "Invert" setting selects the order of
 * the rows and is read when an instance is opened, so a later change has no effect until the next
 * opening.
 */
#include "common/data/video_data_type.h"
#include "common/video_processor/pixel_rows.h"
#include "software/file_export_filters/common_qt/general_export_filter.h"
#include "software/file_export_filters/common_qt/output_file.h"

#include <boost/make_shared.hpp>

#include <algorithm>
#include <array>

namespace {

const GeneralExportFilter::Description bitmapFormat{
    "Bitmap",
    ".bmp",
    Lumetra::ExportFilter::SingleFramePerFile | Lumetra::ExportFilter::MultipleCameras,
    {{GeneralExportFilter::Gray8, "8-bit Grayscale", "8-Bit Grayscale"},
     {GeneralExportFilter::Color24, "24-bit RGB", "24-Bit RGB"}},
    {{"Invert", "Invert"}}};

#pragma pack(push, 1)
// The fields must follow each other without gaps, as the struct is written to the file as it is.
// With normal alignment, two bytes would be inserted after `fileType` and the size would be 56.
struct BitmapHeader {
    std::uint16_t fileType = 0x4D42;
    std::uint32_t fileSize;
    std::uint32_t reserved = 0;
    std::uint32_t pixelPosition;
    // Counts the bytes from this field to the end of the header: 54 - 14 = 40.
    std::uint32_t infoSize = 40;
    std::int32_t width;
    /// Negative if the top row comes first.
    std::int32_t height;
    std::uint16_t planes = 1;
    std::uint16_t bitsPerPixel;
    std::uint32_t compression = 0;
    std::uint32_t imageSize;
    std::array<std::uint32_t, 4> resolutionAndColors{};
};
#pragma pack(pop)
static_assert(sizeof(BitmapHeader) == 54);

/// Blue, green, red and an unused byte for each shade of gray.
constexpr auto grayPalette = [] {
    std::array<std::array<std::uint8_t, 4>, 256> palette{};
    for (unsigned shade = 0; shade < palette.size(); ++shade)
        palette[shade] = {std::uint8_t(shade), std::uint8_t(shade), std::uint8_t(shade), 0};
    return palette;
}();

/// Writes each frame to a separate bitmap file.
class BitmapExportFilter : public GeneralExportFilter {
public:
    BitmapExportFilter(Lumetra::GenericFilter* host, const QByteArray& settings)
        : GeneralExportFilter(bitmapFormat, host, settings) {}

    bool openInstance(QString path, bool oneFilePerFrame, Common::DataTypeHandle type,
                      int instance) override {
        m_bottomUp = settings().value("Invert").toBool();
        return GeneralExportFilter::openInstance(path, oneFilePerFrame, type, instance);
    }

private:
    Common::VideoFormat nativeRgbFormat() const override { return Common::VideoFormat::Bgr24; }

    bool writeImage(const QString& path, const Common::FrameHandle& frame, unsigned) override {
        // Read once, so that the sign of the height and the order of the rows agree within a file.
        const bool bottomUp = m_bottomUp;
        const Common::DataTypeHandle type = frame->getDataType();
        const std::uint32_t width = Common::getWidth(type), height = Common::getHeight(type);
        const std::uint32_t stride = Common::getStride(type), bitDepth = Common::getBitDepth(type);
        const std::uint32_t rowLength = width * bitDepth / 8;
        // Rows in a bitmap file take a multiple of 4 bytes. Five pixels of 24 bits are 15 bytes
        // and need 1 more. The outer remainder turns 4 into 0 for rows that already fit, such as
        // 12 bytes.
        const std::uint32_t padding = (4 - rowLength % 4) % 4;
        const auto rows = Common::VideoProcessor::pixelRows(frame, bitDepth / 8);

        BitmapHeader header;
        header.width = std::int32_t(width);
        header.height = bottomUp ? std::int32_t(height) : -std::int32_t(height);
        header.bitsPerPixel = std::uint16_t(bitDepth);
        header.imageSize = height * (rowLength + padding);
        // The pixels begin at 54, or at 54 + 1024 = 1078 if the palette comes between.
        header.pixelPosition = sizeof header + (bitDepth == 8 ? sizeof grayPalette : 0);
        header.fileSize = header.pixelPosition + header.imageSize;

        OutputFile file;
        const auto fail = [&](const QString& text) {
            reportError(text + ' ' + file.errorString());
            return false;
        };
        if (!file.open(path))
            return fail(QStringLiteral("Failed to open file \"%1\" for write-only access.").arg(path));
        if (!file.writeValue(header) || (bitDepth == 8 && !file.writeValue(grayPalette)))
            return fail("Failed to write header to file.");

        // Without gaps in memory or in the file, and with the top row first, the whole image is
        // one block and needs a single write.
        if (padding == 0 && stride == rowLength && !bottomUp) {
            if (!file.write(rows.row(0), std::uint64_t(rowLength) * height))
                return fail("Failed to write image data to file.");
            return true;
        }
        for (std::uint32_t line = 1; line <= height; ++line) {
            const std::uint32_t y = bottomUp ? height - line : line - 1;
            if (!file.write(rows.row(y), rowLength))
                return fail(QStringLiteral("Failed to write image data for line %1 to file.").arg(line));
            // The padding is at most 3 bytes, which is the number of zeros spelled out in the
            // literal.
            if (!file.write("\0\0\0", padding))
                return fail(QStringLiteral("Failed to extra data for line %1 to file.").arg(line));
        }
        return true;
    }

    std::atomic<bool> m_bottomUp = false;
};

} // namespace

extern "C" Q_DECL_EXPORT Lumetra::ExportFilterHandle qvOpenExportFilter(Lumetra::GenericFilter* host,
                                                                        QByteArray settings) {
    return boost::make_shared<BitmapExportFilter>(host, settings);
}
