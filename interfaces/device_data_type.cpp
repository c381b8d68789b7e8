/*
 * Translates between the info block of a driver and data types, in both directions. Writing fills
 * the older color model and channel fields as well as the extension fields. Reading takes the
 * older fields as a starting point and lets a valid extension override the format. Conversion
 * steps travel in the same block as a text archive: writing keeps only as many whole steps as fit,
 * and reading uses an archive class that checks string lengths. An older form names up to two
 * fixed conversion modules instead.
 */
#include "interfaces/device_data_type.h"

#include "common/data/archive.h"
#include "common/system/text.h"

#include <boost/archive/impl/archive_serializer_map.ipp>
#include <boost/archive/impl/basic_text_iarchive.ipp>
#include <boost/archive/impl/text_iarchive_impl.ipp>

#include <QDir>
#include <QTemporaryFile>

#include <algorithm>
#include <cstring>
#include <limits>
#include <sstream>

using namespace Common;

namespace {

constexpr char sequenceModule[] = "bastra_rivora7_conversion_filter.dll";
constexpr std::size_t textCapacity = 8192 / sizeof(char16_t);

// Clears the whole field first, so that nothing of a longer earlier text remains. The size comes
// from the array type. Plain pointers such as `text1` can't use this function and need
// `textCapacity` instead.
template <std::size_t size>
void setText(char16_t (&field)[size], const char* text) {
    std::fill_n(field, size, u'\0');
    toWide(text, field, size);
}

/// A conversion in the older form: the name of a module and its setting.
struct LegacyEntry {
    // Null means that the format needs no such conversion.
    const char* module = nullptr;
    const char* setting = "";
};

// YUV 4:2:2 is handled first and regardless of packing. Otherwise, only packed monochrome and
// Bayer frames need a module. A packing other than the two bitwise ones, such as `Pixel10To12`,
// gets the module with an empty setting.
LegacyEntry legacyUnpacking(VideoFormat format, PackType packType) {
    if (isYuv422Format(format)) {
        const bool lumaFirst = format == VideoFormat::YCbCr422Bt601 || format == VideoFormat::YCbCr422Bt709 ||
                               format == VideoFormat::Yuv422;
        return {"altyuvfilter.dll", lumaFirst ? "YCBCR" : "CBYCR"};
    }
    if (packType == PackType::None || (format != VideoFormat::Monochrome && !isBayerFormat(format)))
        return {};
    return {"unpackx.dll", packType == PackType::BitwiseLsb   ? "LSB"
                           : packType == PackType::BitwiseMsb ? "MSB"
                                                              : ""};
}

LegacyEntry legacyDemosaic(VideoFormat format) {
    static constexpr const char* orders[] = {"GRBG", "GBRG", "RGGB", "BGGR"};
    if (!isBayerFormat(format))
        return {};
    // The index is the distance from `BayerGrbg`, so the table must follow the order of the Bayer
    // values in `VideoFormat`. The value two after `BayerGrbg` gives "RGGB".
    return {"mosaicfilter.dll", orders[std::uint32_t(format) - std::uint32_t(VideoFormat::BayerGrbg)]};
}

void writeLegacyEntries(StreamingDeviceInfo* info, VideoFormat format, PackType packType, char16_t* text1,
                        char16_t* text2) {
    LegacyEntry entries[] = {legacyUnpacking(format, packType), legacyDemosaic(format)};
    // The first entry is filled first. A packed Bayer frame is unpacked in entry 1 and demosaiced
    // in entry 2, but for an unpacked one, demosaicing moves up to entry 1.
    if (!entries[0].module)
        std::swap(entries[0], entries[1]);
    if (entries[0].module) {
        setText(info->entry1Module, entries[0].module);
        toWide(entries[0].setting, text1, textCapacity);
    }
    if (entries[1].module) {
        setText(info->entry2Module, entries[1].module);
        toWide(entries[1].setting, text2, textCapacity);
    }
}

/// Describes the size, channels and packing of the frames in `info`. Returns false if the color model and the
/// channels can't express the format.
bool describeFormat(const DataTypeHandle& dataType, StreamingDeviceInfo* info) {
    const VideoFormat format = getVideoFormat(dataType);
    const std::uint32_t bitDepth = getBitDepth(dataType);
    const bool isRaw = format == VideoFormat::Monochrome || isBayerFormat(format);
    const bool isPlainRgb = format >= VideoFormat::Rgb24 && format <= VideoFormat::Bgr32;

    info->width = getWidth(dataType);
    info->height = getHeight(dataType);
    // Depths are rounded up to whole bytes, so 12 bits give 2. YUV 4:2:2 has two samples per
    // pixel, which makes 2 bytes for 8 bits and 4 for 10 bits.
    info->bytesPerPixel = isYuv422Format(format) ? (bitDepth < 9 ? 2 : 4) : (bitDepth + 7) / 8;
    const std::uint64_t row = std::uint64_t(info->bytesPerPixel) * info->width;
    // The minimum prevents an unsigned underflow when the stride is shorter than the row computed
    // from whole bytes. With 1000 packed pixels of 12 bits, the row is 2000 but the stride 1500,
    // and the padding becomes 0.
    info->rowPadding = getStride(dataType) - std::min<std::uint64_t>(getStride(dataType), row);

    if (isPlainRgb) {
        const bool redFirst = format == VideoFormat::Rgb24 || format == VideoFormat::Rgb32;
        info->colorModel = StreamingDeviceInfo::Rgb;
        info->redBits = info->greenBits = info->blueBits = 8;
        // The shifts are bit positions in the pixel. Red in the first byte has shift 0, and red in
        // the third has shift 16.
        info->redShift = redFirst ? 0 : 16;
        info->greenShift = 8;
        info->blueShift = redFirst ? 16 : 0;
    } else {
        // Bayer frames also count as monochrome here. Their pattern is kept only in `videoFormat`,
        // which `fillDeviceInfo` sets.
        info->colorModel =
            isYuv422Format(format) ? StreamingDeviceInfo::ColorRaw : StreamingDeviceInfo::Monochrome;
        info->bitsPerPixel = bitDepth;
    }
    // Must come after the padding is computed, because for packed frames `bytesPerPixel` then
    // holds the bits per pixel, for example 12. The description is replaced too, since
    // `dataTypeFromInfo` accepts `PackedVideo` only with this text.
    if (isRaw && getPackType(dataType) != PackType::None) {
        setText(info->description, packedVideoDescription);
        info->dataKind = StreamingDeviceInfo::PackedVideo;
        info->bytesPerPixel = bitDepth;
    }
    return isRaw || isPlainRgb || isYuv422Format(format);
}

struct FormatAndDepth {
    VideoFormat format = VideoFormat::Monochrome;
    // 0 means unknown. `dataTypeFromInfo` then tries to derive the depth from other fields.
    std::uint32_t bitDepth = 0;
};

/// Determines the format from the color model and the channels, the fields that drivers have always filled
/// in.
FormatAndDepth formatFromChannels(const StreamingDeviceInfo& info) {
    switch (info.colorModel) {
    case StreamingDeviceInfo::Monochrome:
        return {VideoFormat::Monochrome, info.bitsPerPixel};
    case StreamingDeviceInfo::Rgb: {
        if (info.redBits != 8 || info.greenBits != 8 || info.blueBits != 8 || info.greenShift != 8)
            return {};
        const bool hasFourBytes = info.bytesPerPixel == 4;
        const std::uint32_t bitDepth = hasFourBytes ? 32 : 24;
        // Red at bit 16 and blue at bit 0 means that blue comes first in memory, hence the BGR
        // formats.
        if (info.redShift == 16 && info.blueShift == 0)
            return {hasFourBytes ? VideoFormat::Bgr32 : VideoFormat::Bgr24, bitDepth};
        if (info.redShift == 0 && info.blueShift == 16)
            return {hasFourBytes ? VideoFormat::Rgb32 : VideoFormat::Rgb24, bitDepth};
        return {VideoFormat::Monochrome, bitDepth};
    }
    case StreamingDeviceInfo::ColorRaw:
        if (info.bytesPerPixel == 1)
            return {VideoFormat::BayerGrbg, info.bitsPerPixel};
        if (info.bytesPerPixel >= 2 && info.bytesPerPixel <= 4)
            return {VideoFormat::Yuv422, info.bitsPerPixel};
    }
    // Reached by other color models, and by `ColorRaw` with a pixel size outside 1 to 4 bytes. The
    // depth stays 0.
    return {};
}

std::string archiveText(const Conversion::Sequence& sequence) {
    std::ostringstream stream;
    TextArchive archive(stream);
    archive << boost::serialization::make_nvp("conversion sequence", sequence);
    return stream.str();
}

/// Reads text from foreign files. Before Boost's own archive reads a string, it allocates as much memory as
/// the text claims the string to need. This class rejects lengths that are impossible in a block.
class ForeignArchive : public boost::archive::text_iarchive_impl<ForeignArchive> {
public:
    // The base class doesn't read the archive header by itself. `init` does, and throws if the
    // signature is wrong, so the constructor belongs inside the caller's `try` block.
    explicit ForeignArchive(std::istream& stream) : text_iarchive_impl(stream, 0) { init(); }

    using text_iarchive_impl::load;
    // Replaces only the overload for strings. The `using` declaration keeps the inherited ones
    // visible for all other types.
    void load(std::string& text) {
        std::size_t size = 0;
        *this >> size;
        if (size > sizeof(StreamingDeviceInfo::entry1Settings))
            throw boost::archive::archive_exception(boost::archive::archive_exception::input_stream_error);
        is.get(); // the blank before the text
        text.resize(size);
        is.read(text.data(), static_cast<std::streamsize>(size));
    }
};

/// Writes `content` to a new file and returns its name. Returns an empty string if that fails.
QString writeTemporaryFile(const std::string& content) {
    QTemporaryFile file(QDir::tempPath() + "/bastraConvertXXXXXX");
    // Flushing brings out write errors, such as a full disk, while the file is still removed
    // automatically on failure.
    if (!file.open() || file.write(content.data(), content.size()) != qint64(content.size()) || !file.flush())
        return {};
    // From here on, the file outlives this object, and the caller has to remove it.
    file.setAutoRemove(false);
    return file.fileName();
}

} // namespace

DataTypeHandle dataTypeFromInfo(const StreamingDeviceInfo& info) {
    const bool isPacked = info.dataKind == StreamingDeviceInfo::PackedVideo &&
                          toUtf8(blockText(info.description)) == packedVideoDescription;
    if (info.dataKind != StreamingDeviceInfo::Video && !isPacked)
        return {};

    auto [format, bitDepth] = formatFromChannels(info);
    // Computed in 64 bits so that large values can't wrap around. For a width of 1000, 1 byte per
    // pixel, a padding of 24 and a height of 500, a frame size of 512000 confirms the padding, and
    // the stride becomes 1024.
    std::uint64_t stride = std::uint64_t(info.bytesPerPixel) * info.width;
    // Some drivers store something else in this field. It is padding only if the size of the frame matches.
    if (info.dataKind == StreamingDeviceInfo::Video &&
        (stride + info.rowPadding) * info.height == info.frameSize)
        stride += info.rowPadding;

    PackType packType = PackType::None;
    if (info.extensionTag == StreamingDeviceInfo::validExtension) {
        format = static_cast<VideoFormat>(info.videoFormat);
        packType = static_cast<PackType>(info.packType);
        // For most color formats, the channels don't contain the depth.
        if (bitDepth == 0)
            bitDepth = info.bitsPerPixel;
        // Packed rows have no whole bytes per pixel, so the stride is computed from bits. 1000
        // pixels of 10 bits take 1250 bytes, but 1500 with `Pixel10To12`, which uses 12 bits for
        // each.
        if (packType != PackType::None)
            stride = std::uint64_t(info.width) * (packType == PackType::Pixel10To12 ? 12 : bitDepth) / 8;
    }
    // Not every driver and recording stores the depth of these formats.
    if (bitDepth == 0 && isYuv422Format(format))
        bitDepth = info.bytesPerPixel * 4;
    if (bitDepth == 0 && (format == VideoFormat::Rgb48 || format == VideoFormat::Bgr48))
        bitDepth = info.bytesPerPixel * 8;
    // The data type takes a stride of 32 bits. A larger one is rejected here, because the cast
    // below would cut it off.
    if (stride > std::numeric_limits<std::uint32_t>::max())
        return {};
    const DataTypeHandle dataType =
        VideoDataType::create(bitDepth, info.width, std::uint32_t(stride), info.height, format);
    dataType->getMutableAttribute(DataType::Attribute::PackType) = std::uint32_t(packType);
    return dataType;
}

void copyFormat(const StreamingDeviceInfo& from, StreamingDeviceInfo& to) {
    to.frameSize = from.frameSize;
    to.dataKind = from.dataKind;
    // The last character is left out and set to zero, so the copy is terminated even if the source
    // isn't.
    std::copy_n(from.description, std::size(from.description) - 1, to.description);
    to.description[std::size(to.description) - 1] = 0;
    // Copies everything from `reserved140` up to the conversion entries as one range of bytes.
    // Which fields are included depends on their order in the structure.
    constexpr std::size_t first = offsetof(StreamingDeviceInfo, reserved140);
    constexpr std::size_t last = offsetof(StreamingDeviceInfo, entry1Module);
    std::memcpy(reinterpret_cast<char*>(&to) + first, reinterpret_cast<const char*>(&from) + first,
                last - first);
}

bool fillDeviceInfo(DataTypeHandle dataType, StreamingDeviceInfo* info,
                    const Conversion::Sequence* conversion, CompressionInfoHandle compression,
                    char16_t* text1, char16_t* text2, bool newForm, std::size_t* omittedSteps) {
    if (!info)
        return false;
    *info = {};
    info->size = StreamingDeviceInfo::blockSize;
    info->dataKind = StreamingDeviceInfo::Video;
    setText(info->viewerModule, "PlainViewerFilter.dll");

    // Stays true without a data type, because then there is no format that could fail to be
    // expressed.
    bool canBeDescribed = true;
    if (dataType) {
        info->frameSize = dataType->getSize(true);
        // Must precede `describeFormat`, which replaces this text for packed frames.
        setText(info->description, dataType->toString().c_str());
        canBeDescribed = describeFormat(dataType, info);
        // Written even if `describeFormat` failed, so that `dataTypeFromInfo` can still learn the
        // format from the extension.
        info->extensionTag = StreamingDeviceInfo::validExtension;
        info->videoFormat = std::uint32_t(getVideoFormat(dataType));
        info->packType = std::uint32_t(getPackType(dataType));
    } else {
        setText(info->description, "Unknown");
    }

    if (newForm) {
        // A null `conversion` is stored as an empty sequence, so the entries are present in either
        // case.
        const std::size_t missing =
            writeConversionEntries(info, conversion ? *conversion : Conversion::Sequence(), text1);
        if (omittedSteps)
            *omittedSteps = missing;
    } else if (dataType) {
        writeLegacyEntries(info, getVideoFormat(dataType), getPackType(dataType), text1, text2);
    }

    if (compression && !compression->module.isEmpty()) {
        info->compressionPresent = 1;
        setText(info->compressionModule, compression->module.toUtf8().constData());
        std::copy(compression->config.begin(), compression->config.end(), info->compressionConfig);
    }
    return canBeDescribed;
}

std::size_t writeConversionEntries(StreamingDeviceInfo* info, const Conversion::Sequence& sequence,
                                   char16_t* path) {
    setText(info->entry1Module, sequenceModule);
    setText(info->entry2Module, "plumex.dll");
    info->entry1Present = info->entry2Present = 1;
    // The zeros left after the archive text mark its end for `readConversionEntries`.
    std::fill(std::begin(info->entry1Settings), std::end(info->entry1Settings), 0);
    std::fill(std::begin(info->entry2Settings), std::end(info->entry2Settings), 0);

    // The file gets the full sequence, including steps that are omitted from the block below.
    if (path)
        toWide(writeTemporaryFile(archiveText(sequence)).toUtf8().constData(), path, textCapacity);

    Conversion::Sequence stored;
    // Starts with the archive of an empty sequence, so that the block holds a readable archive
    // even if the first step is already too long.
    std::string text = archiveText(stored);
    std::size_t omittedSteps = 0;
    // The archive is built anew for each longer sequence, since a text cut at an arbitrary place
    // wouldn't be a complete archive.
    for (const Conversion::Step& step : sequence) {
        stored.push_back(step);
        std::string longer = archiveText(stored);
        // After the first step that doesn't fit, all later ones are omitted too, even short ones,
        // so no step is missing in the middle. If the third of five steps is too long, two are
        // stored and the result is 3. The comparison leaves room for at least one terminating
        // zero.
        if (omittedSteps != 0 || longer.size() >= sizeof info->entry1Settings)
            ++omittedSteps;
        else
            text = std::move(longer);
    }
    std::copy(text.begin(), text.end(), info->entry1Settings);
    return omittedSteps;
}

Conversion::Sequence readConversionEntries(const StreamingDeviceInfo& info) {
    Conversion::Sequence sequence;
    if (info.entry1Present == 0 || toUtf8(blockText(info.entry1Module)) != sequenceModule)
        return sequence;
    try {
        const char* text = reinterpret_cast<const char*>(info.entry1Settings);
        // The length is limited to the field, because a block from elsewhere may lack the
        // terminating zero.
        std::istringstream stream(std::string(text, strnlen(text, sizeof info.entry1Settings)));
        ForeignArchive archive(stream);
        archive >> boost::serialization::make_nvp("conversion sequence", sequence);
    } catch (const std::exception&) {
        // Keep the steps that were read before the damage.
    }
    return sequence;
}
