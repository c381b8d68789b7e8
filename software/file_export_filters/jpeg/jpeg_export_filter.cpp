/*
 * Implements JPEG export on top of the general filter, which converts each frame to one of the
 * formats in `jpegFormat` and passes it to `writeImage`. There, the picture is compressed in
 * memory and then written to its own file. Cameras run in parallel, so `writeImage` keeps its data
 * in local variables.
 */
#include "common/data/video_data_type.h"
#include "software/file_export_filters/common_qt/general_export_filter.h"
#include "software/file_export_filters/common_qt/output_file.h"
#include "software/file_export_filters/jpeg/jpeg_image.h"

#include <boost/make_shared.hpp>

namespace {

// The base class keeps a reference to this table, so it must exist as long as the filters do.
const GeneralExportFilter::Description jpegFormat{
    "JPEG",
    ".jpg",
    Lumetra::ExportFilter::SingleFramePerFile | Lumetra::ExportFilter::MultipleCameras,
    {{GeneralExportFilter::Gray8, "8-bit Grayscale", "8-Bit Grayscale"},
     {GeneralExportFilter::Color24, "24-bit RGB", "24-Bit RGB"}},
    {{"Quality", "Quality", "", 1, 100}}};

/// Writes each frame to a separate JPEG file.
class JPEGExportFilter : public GeneralExportFilter {
public:
    JPEGExportFilter(Lumetra::GenericFilter* host, const QByteArray& settings)
        : GeneralExportFilter(jpegFormat, host, settings) {}

    // The size of a compressed picture depends on its content.
    bool canCalculateRequiredSpace() override { return false; }

private:
    bool writeImage(const QString& path, const Common::FrameHandle& frame, unsigned) override {
        const auto fail = [&](const QString& text) {
            reportError(text);
            return false;
        };
        const Common::DataTypeHandle type = frame->getDataType();
        const std::uint32_t bitDepth = Common::getBitDepth(type);
        if (bitDepth != 8 && bitDepth != 24)
            return fail(QStringLiteral("Unsupported bit depth \"%1\".").arg(bitDepth));

        const JpegImage image{Common::getWidth(type), Common::getHeight(type), bitDepth == 24,
                              Common::VideoProcessor::pixelRows(frame, bitDepth / 8)};
        // Compression comes before opening the file, so an error here leaves an existing file
        // untouched.
        std::vector<unsigned char> content;
        const std::string error = image.compress(quality(), content);
        if (!error.empty())
            return fail("Error compressing JPEG file. " + QString::fromStdString(error));

        OutputFile file;
        if (!file.open(path))
            return fail(QStringLiteral("Can't open file \"%1\" for write-only access. %2")
                            .arg(path, file.errorString()));
        if (file.write(content.data(), content.size()))
            return true;
        // Both texts go into one `arg` call, so that a "%3" in the path isn't mistaken for a
        // placeholder.
        return fail(QStringLiteral("Failed to write %1 bytes to file \"%2\". %3")
                        .arg(content.size())
                        .arg(path, file.errorString()));
    }
};

} // namespace

// C linkage keeps the name unmangled, so the function can be looked up by it.
extern "C" Q_DECL_EXPORT Lumetra::ExportFilterHandle qvOpenExportFilter(Lumetra::GenericFilter* host,
                                                                        QByteArray settings) {
    return boost::make_shared<JPEGExportFilter>(host, settings);
}
