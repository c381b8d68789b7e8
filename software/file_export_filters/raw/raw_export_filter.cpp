/*
 * Exports camera frames as plain bytes, optionally with a small header before them and a timestamp
 * after each image. Each numbered instance goes through `openInstance`, `writeFrame` and
 * `closeInstance`, in this order, and the first of them stores the layout that the other two
 * follow. With a single file, the header begins with a frame count of 0, which `closeInstance`
 * replaces. With a file per frame, `writeFrame` opens each file itself, and there is nothing left
 * to do at closing.
 */
#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "software/file_export_filters/common_qt/filter_with_instances.h"
#include "software/file_export_filters/common_qt/general_export_filter.h"
#include "software/file_export_filters/common_qt/output_file.h"

#include <boost/make_shared.hpp>

namespace {

// The first string of each option is the key under which the methods below look it up in
// `settings()`, so both must change together.
const GeneralExportFilter::Description rawFormat{
    "Raw",
    ".raw",
    Lumetra::ExportFilter::MultipleFramesPerFile | Lumetra::ExportFilter::SingleFramePerFile |
        Lumetra::ExportFilter::MultipleCameras | Lumetra::ExportFilter::OneSizePerFile,
    {},
    {{"Include_Header", "Include Header",
      "Include a header that describes the image format at the beginning of the file"},
     {"Include_Timestamp", "Include Timestamps",
      "Write the image timestamp immediately after the image data"}}};

// Must equal the size of the fields that `writeHeader` puts before the frame count, because
// `closeInstance` overwrites the count at this offset.
constexpr std::uint64_t frameCountPosition = 12;

/// Returns how many bytes at the end of each row aren't written. Packed rows, planes of 4:2:0 and pixels of
/// unknown depth are written completely.
std::uint32_t paddingOf(const Common::DataTypeHandle& type) {
    const Common::VideoFormat format = Common::getVideoFormat(type);
    const bool isWhole = Common::getPackType(type) != Common::PackType::None ||
                         Common::getBitDepth(type) == 0 || format == Common::VideoFormat::Yuv420SemiPlanar ||
                         format == Common::VideoFormat::Yuv420Planar;
    return isWhole ? 0 : Common::getPaddingBytes(type);
}

struct FilterInstance {
    /// Only open if it gets all frames.
    OutputFile file;
    // Counts only completely written frames. If it is still 0 at closing, a single file is
    // deleted.
    std::uint64_t framesWritten = 0;
    // This and the following options are set by `openInstance`, so that all frames of a file get
    // the same layout.
    bool oneFilePerFrame = true;
    bool includeHeader = false;
    bool includeTimestamp = false;
};

/// Writes the unchanged frames of a camera, either one after the other to a single file or each to a separate
/// file.
class RAWExportFilter : public FilterWithInstances<GeneralExportFilter, FilterInstance> {
public:
    RAWExportFilter(Lumetra::GenericFilter* host, const QByteArray& settings)
        : FilterWithInstances(rawFormat, host, settings) {}

    // The header isn't included. For example, 480 rows with a stride of 644 bytes, of which 4 are
    // padding, give 640 x 480 = 307200 bytes, or 307208 with the timestamp.
    unsigned bytesPerFrame(Common::DataTypeHandle type) override {
        const std::uint64_t row = Common::getStride(type) - paddingOf(type);
        const bool withTimestamp = settings().value("Include_Timestamp").toBool();
        return unsigned(row * Common::getHeight(type) + (withTimestamp ? sizeof(std::uint64_t) : 0));
    }

    bool openInstance(QString path, bool oneFilePerFrame, Common::DataTypeHandle type, int number) override {
        const std::shared_ptr<FilterInstance> instance = instanceOf(unsigned(number));
        instance->framesWritten = 0;
        instance->oneFilePerFrame = oneFilePerFrame;
        instance->includeHeader = settings().value("Include_Header").toBool();
        instance->includeTimestamp = settings().value("Include_Timestamp").toBool();
        // The files are opened by `writeFrame`, which gets a path with each frame.
        if (oneFilePerFrame)
            return true;
        // The number of frames isn't known yet, so the header gets 0 as a placeholder.
        return (instance->file.openForMultipleFrames(path) || failToOpen(instance->file, path)) &&
               (!instance->includeHeader || writeHeader(instance->file, type, 0));
    }

    bool writeFrame(QString path, Common::FrameHandle frame, unsigned number) override {
        const std::shared_ptr<FilterInstance> instance = instanceOf(number);
        if (!frame)
            Common::raise("Empty frame.");
        frame->validate(Common::DataType::Type::Video);
        const Common::DataTypeHandle type = frame->getDataType();

        if (instance->oneFilePerFrame) {
            OutputFile file;
            // This header is final, because the file gets exactly one frame.
            const bool isBegun = (file.open(path) || failToOpen(file, path)) &&
                                 (!instance->includeHeader || writeHeader(file, type, 1));
            if (!isBegun || !writePixels(file, *frame, instance->includeTimestamp))
                return false;
        } else {
            const std::uint64_t start = instance->file.position();
            if (!writePixels(instance->file, *frame, instance->includeTimestamp)) {
                // Remove the incomplete frame, because later frames would follow it.
                instance->file.cutAt(start);
                return false;
            }
        }
        ++instance->framesWritten;
        return true;
    }

    bool closeInstance(int number) override {
        const std::shared_ptr<FilterInstance> instance = instanceOf(unsigned(number));
        if (instance->oneFilePerFrame)
            return true;
        // Such a file contains a header at most. Deleting it counts as success.
        if (instance->framesWritten == 0) {
            instance->file.remove();
            return true;
        }
        if (instance->includeHeader) {
            // The count is overwritten in place by a value of the same 8-byte type, so the pixels
            // after it stay intact.
            if (!instance->file.seek(frameCountPosition))
                return fail(instance->file, "Failed to seek to header field (frame count). ");
            if (!instance->file.writeValue(instance->framesWritten))
                return fail(instance->file, "Failed to update header field (frame count). ");
        }
        return instance->file.finish() || fail(instance->file, "Failed to write data to file. ");
    }

private:
    bool writeImage(const QString&, const Common::FrameHandle&, unsigned) override { return false; }

    // Raises an error instead of returning null, so callers can use the result without a check.
    std::shared_ptr<FilterInstance> instanceOf(unsigned number) const {
        std::shared_ptr<FilterInstance> instance = findInstance(number);
        if (!instance)
            Common::raise("Internal error. Bad filter index.");
        return instance;
    }

    // The result is always false, so that callers can return it directly or append the call with
    // `||` to the step that may fail.
    bool fail(const OutputFile& file, const QString& text) const {
        reportError(text + file.errorString());
        return false;
    }

    bool failToOpen(const OutputFile& file, const QString& path) const {
        return fail(file, QStringLiteral("Failed to open file \"%1\" for write-only access. ").arg(path));
    }

    bool writeHeader(OutputFile& file, const Common::DataTypeHandle& type, std::uint64_t frameCount) const {
        if (!file.writeValue(Common::getWidth(type)))
            return fail(file, "Failed to write header field (width). ");
        if (!file.writeValue(Common::getHeight(type)))
            return fail(file, "Failed to write header field (height). ");
        if (!file.writeValue(Common::getBitDepth(type)))
            return fail(file, "Failed to write header field (bits/pixel). ");
        if (!file.writeValue(frameCount))
            return fail(file, "Failed to write header field (frame count). ");
        return true;
    }

    bool writePixels(OutputFile& file, const Common::Frame& frame, bool withTimestamp) const {
        const Common::DataTypeHandle type = frame.getDataType();
        const std::uint32_t stride = Common::getStride(type), height = Common::getHeight(type);
        const std::uint32_t padding = paddingOf(type);
        const std::uint8_t* pixels = frame.getBuffer()->getData();
        bool written = true;
        // Without padding, the rows are contiguous and a single write is enough. Otherwise, each
        // row is written without its last `padding` bytes, and `written` ends the loop at the
        // first failure.
        if (padding == 0)
            written = file.write(pixels, std::uint64_t(stride) * height);
        else
            for (std::uint32_t y = 0; written && y < height; ++y)
                written = file.write(pixels + std::uint64_t(stride) * y, stride - padding);
        if (!written)
            return fail(file, "Failed to write data to file. ");
        // The timestamp comes after the pixels and isn't aligned, so each frame takes up exactly
        // the size that `bytesPerFrame` calculates.
        if (withTimestamp && !file.writeValue(frame.getTimestamp().ticks()))
            return fail(file, "Failed to write timestamp. ");
        return true;
    }
};

} // namespace

// C linkage keeps the exported name unmangled, so that the function can be looked up by this name
// in the library.
extern "C" Q_DECL_EXPORT Lumetra::ExportFilterHandle qvOpenExportFilter(Lumetra::GenericFilter* host,
                                                                        QByteArray settings) {
    return boost::make_shared<RAWExportFilter>(host, settings);
}
