/*
 * Stores an image description as an array of variants and offers typed functions on top of it.
 * Every getter and setter goes through the virtual attribute access, which checks the index, and
 * then relies on the attribute holding the expected type. Setters change just one attribute: a new
 * width or bit depth leaves stride and original size as they were, so callers must keep them
 * consistent. Sizes are calculated in 64 bits and checked before they are narrowed to 32.
 */
#include "common/data/video_data_type.h"

#include "common/data/data_type_impl.h"
#include "common/system/raise.h"

#include <algorithm>
#include <cmath>
#include <iomanip>
#include <limits>
#include <sstream>

namespace Common {
namespace {

using Attribute = DataType::Attribute;

// `boost::get` throws if the attribute holds another type than `Value`. There is no conversion, so
// the types set by the `Impl` constructor are the ones to ask for.
template <typename Value = std::uint32_t>
Value read(const DataType& type, Attribute attribute) {
    return boost::get<Value>(type.getAttribute(attribute));
}

// Assigning to a variant also replaces its type. Use this only for attributes that hold a
// `std::uint32_t`, or later reads of them will throw.
void write(DataType& type, Attribute attribute, std::uint32_t value) {
    type.getMutableAttribute(attribute) = value;
}

DataType& checked(const DataTypeHandle& type, const char* message = "Empty handle") {
    if (!type)
        raise(message);
    return *type;
}

} // namespace

VideoDataType::VideoDataType(std::uint32_t bitDepth, std::uint32_t width, std::uint32_t stride,
                             std::uint32_t height, VideoFormat format)
    : m_impl(new Impl(bitDepth, width, stride, height, format)) {
    setType(Type::Video);
}

// Defined here because `scoped_ptr` needs the complete `Impl` to delete it.
VideoDataType::~VideoDataType() = default;

DataTypeHandle VideoDataType::create(std::uint32_t bitDepth, std::uint32_t width, std::uint32_t stride,
                                     std::uint32_t height, VideoFormat format) {
    return DataTypeHandle(new VideoDataType(bitDepth, width, stride, height, format));
}

// An interlaced image of 1920 x 1080 with a rate of 25 ends in "1920x1080i 25.00 fps". Parts that
// are unknown, such as a size or rate of 0, are left out.
Bastra::String VideoDataType::toString() const {
    const VideoFormat format = getVideoFormat(*this);
    std::ostringstream stream;
    stream << videoFormatToString(format) << ' ';
    if (!isRgbFamily(format))
        stream << getBitDepth(*this) << "-bit ";
    if (getWidth(*this) != 0 && getHeight(*this) != 0)
        stream << getWidth(*this) << 'x' << getHeight(*this);
    if (read<bool>(*this, Attribute::Interlaced))
        stream << 'i';
    const double rate = read<double>(*this, Attribute::FrameRate);
    // The first test also excludes NaN, the second infinity.
    if (rate > 0 && std::isfinite(rate))
        stream << ' ' << std::fixed << std::setprecision(2) << rate << " fps";
    return stream.str();
}

std::uint32_t VideoDataType::getSize(bool strideBased) const {
    std::uint64_t row = getStride(*this);
    if (!strideBased) {
        // 0 means that the format has no fixed pixel size, so the bit depth decides.
        const unsigned fixedBits = fixedBitsPerPixel(getVideoFormat(*this));
        const std::uint64_t pixel = bytesPerSample(fixedBits ? fixedBits : getBitDepth(*this));
        // The larger value wins: 100 pixels of 2 bytes with a stride of 150 need 200 bytes, but
        // with a stride of 256 they need 256.
        row = std::max(row, getWidth(*this) * pixel);
    }
    const std::uint32_t height = getHeight(*this);
    // Dividing avoids an overflow in the test itself. For 2 rows the limit is 2147483647 bytes per
    // row. Height 0 is tested first, as it can't be a divisor, and gives size 0.
    if (height != 0 && row > std::numeric_limits<std::uint32_t>::max() / height)
        raise(text("An image of ", height, " rows of ", row, " bytes is too large."));
    return static_cast<std::uint32_t>(row * height);
}

// Reuses the index check of the mutable version. The cast changes nothing in the object, and the
// caller gets a const reference.
const DataType::AttributeValue& VideoDataType::getAttribute(Attribute attribute) const {
    return const_cast<VideoDataType*>(this)->getMutableAttribute(attribute);
}

DataType::AttributeValue& VideoDataType::getMutableAttribute(Attribute attribute) {
    if (static_cast<std::uint32_t>(attribute) >= attributeCount)
        raise("Attribute \"\" is not supported.");
    return (*m_impl)[attribute];
}

DataTypeHandle VideoDataType::clone() const {
    // The arguments are placeholders; the assignment below overwrites all attributes, including
    // the original size.
    boost::shared_ptr<VideoDataType> copy(new VideoDataType(0, 0, 0, 0, VideoFormat::Monochrome));
    *copy->m_impl = *m_impl;
    return copy;
}

// Compares every attribute, so images that differ only in frame rate or original size are unequal.
// The cast gives null for an empty handle or another class, and the result is then false.
bool VideoDataType::equals(DataTypeHandle other) const {
    const auto* video = dynamic_cast<const VideoDataType*>(other.get());
    return video && video->m_impl->attributes == m_impl->attributes;
}

VideoFormat getVideoFormat(const DataType& type) {
    return static_cast<VideoFormat>(read(type, Attribute::VideoFormat));
}

VideoFormat getVideoFormat(DataTypeHandle type) {
    return getVideoFormat(checked(type, "Can't get format."));
}

void setVideoFormat(DataType& type, VideoFormat format) {
    write(type, Attribute::VideoFormat, static_cast<std::uint32_t>(format));
}

void setVideoFormat(DataTypeHandle type, VideoFormat format) {
    setVideoFormat(checked(type, "Can't set format."), format);
}

PackType getPackType(DataTypeHandle type) {
    return static_cast<PackType>(read(checked(type, "Can't get pack type."), Attribute::PackType));
}

void setPackType(DataType& type, PackType packType) {
    write(type, Attribute::PackType, static_cast<std::uint32_t>(packType));
}

std::uint32_t getBitDepth(const DataType& type) {
    return read(type, Attribute::BitDepth);
}

std::uint32_t getBitDepth(DataTypeHandle type) {
    return getBitDepth(checked(type));
}

void setBitDepth(DataType& type, std::uint32_t bitDepth) {
    write(type, Attribute::BitDepth, bitDepth);
}

std::uint32_t getWidth(const DataType& type) {
    return read(type, Attribute::Width);
}

std::uint32_t getWidth(DataTypeHandle type) {
    return getWidth(checked(type));
}

void setWidth(DataType& type, std::uint32_t width) {
    write(type, Attribute::Width, width);
}

std::uint32_t getStride(const DataType& type) {
    return read(type, Attribute::Stride);
}

std::uint32_t getStride(DataTypeHandle type) {
    return getStride(checked(type));
}

void setStride(DataType& type, std::uint32_t stride) {
    write(type, Attribute::Stride, stride);
}

std::uint32_t getHeight(const DataType& type) {
    return read(type, Attribute::Height);
}

std::uint32_t getHeight(DataTypeHandle type) {
    return getHeight(checked(type));
}

void setHeight(DataType& type, std::uint32_t height) {
    write(type, Attribute::Height, height);
}

std::uint32_t getOriginalWidth(DataTypeHandle type) {
    return read(checked(type), Attribute::OriginalWidth);
}

std::uint32_t getOriginalHeight(DataTypeHandle type) {
    return read(checked(type), Attribute::OriginalHeight);
}

void setOriginalWidth(DataType& type, std::uint32_t width) {
    write(type, Attribute::OriginalWidth, width);
}

void setOriginalHeight(DataType& type, std::uint32_t height) {
    write(type, Attribute::OriginalHeight, height);
}

bool getInterlaced(DataTypeHandle type) {
    return read<bool>(checked(type), Attribute::Interlaced);
}

std::uint64_t getReductionBitMask(DataTypeHandle type) {
    return read<std::uint64_t>(checked(type), Attribute::ReductionBitMask);
}

std::uint32_t getBytesPerPixel(DataTypeHandle type) {
    // Checked first so that a null handle reports this message and not the one of
    // `getVideoFormat`.
    checked(type);
    return bytesPerPixel(getVideoFormat(type), getBitDepth(type));
}

std::uint32_t getPaddingBytes(DataTypeHandle type) {
    checked(type);
    // Uses only the bit depth, even if the format has a fixed pixel size.
    const std::uint64_t pixel =
        bytesPerSample(getBitDepth(type)) * (isYuv422Format(getVideoFormat(type)) ? 2 : 1);
    // With 1 byte per sample, 100 pixels in a 4:2:2 format take 200 bytes, so a stride of 208
    // leaves 8 bytes of padding.
    const std::uint64_t pixels = getWidth(type) * pixel;
    if (pixels > getStride(type))
        raise("The number of padding bytes appears to be negative.");
    return getStride(type) - static_cast<std::uint32_t>(pixels);
}

} // namespace Common
