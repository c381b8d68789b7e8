/*
 * Stores data types in Boost archives and reads them back with the same `serialize` functions. A
 * `VideoDataType` first passes its `DataType` base and then its private data to the archive, and
 * the private data goes field by field through `archiveValue`. The export at the end instantiates
 * these templates for the archive kinds that archive.h includes, so their definitions can stay
 * here.
 */
#include "common/data/archive.h"

#include "common/data/data_type_impl.h"

#include <boost/serialization/scoped_ptr.hpp>

#include <cmath>

using boost::serialization::make_nvp;

namespace Common {
namespace {

/// Reads or writes the private data of a data type. Throws if the archive doesn't contain it.
template <typename Archive, typename Impl>
void archiveImpl(Archive& archive, boost::scoped_ptr<Impl>& impl) {
    archive& make_nvp("Impl", impl);
    if (!impl)
        throw boost::archive::archive_exception(boost::archive::archive_exception::input_stream_error);
}

/// Reads or writes a value. Writing doesn't modify `field`, because other threads may be reading it.
template <typename Archive, typename Field, typename Value>
void archiveValue(Archive& archive, const char* name, Field& field, Value value) {
    archive& make_nvp(name, value);
    if constexpr (Archive::is_loading::value)
        field = static_cast<Field>(value);
}

} // namespace

template <typename Archive>
void DataType::Impl::serialize(Archive& archive, unsigned) {
    archiveValue(archive, "Type", type, static_cast<std::int32_t>(type));
}

template <typename Archive>
void DataType::serialize(Archive& archive, unsigned) {
    archiveImpl(archive, m_impl);
}

template <typename Archive>
void VideoDataType::Impl::serialize(Archive& archive, unsigned) {
    // The unnamed argument only selects the type. The attribute must already hold that type, even
    // when loading, because `boost::get` throws otherwise.
    const auto store = [&]<typename Value>(const char* name, Attribute attribute, Value) {
        AttributeValue& field = (*this)[attribute];
        Value value = boost::get<Value>(field);
        if constexpr (std::is_same_v<Value, double>)
            value = readableNumber(value);
        archiveValue(archive, name, field, value);
    };
    constexpr std::uint32_t u32 = 0;
    constexpr std::uint64_t u64 = 0;
    // Keep this order: text archives store no names, so each value is recognized only by its
    // position.
    store("Format", Attribute::VideoFormat, u32);
    store("BitDepth", Attribute::BitDepth, u32);
    store("Width", Attribute::Width, u32);
    store("Stride", Attribute::Stride, u32);
    store("Height", Attribute::Height, u32);
    store("FrameRate", Attribute::FrameRate, double());
    store("Interlaced", Attribute::Interlaced, bool());
    store("PackType", Attribute::PackType, u32);
    store("FieldType", Attribute::FieldType, u32);
    store("ReductionBitMask", Attribute::ReductionBitMask, u64);
    store("OriginalWidth", Attribute::OriginalWidth, u32);
    store("OriginalHeight", Attribute::OriginalHeight, u32);
}

template <typename Archive>
void VideoDataType::serialize(Archive& archive, unsigned) {
    // `base_object` also registers the link between the two classes, which Boost needs to handle
    // this class through a `DataType` pointer.
    archive& make_nvp("DataType", boost::serialization::base_object<DataType>(*this));
    archiveImpl(archive, m_impl);
}

double readableNumber(double value) {
    return std::isfinite(value) ? value : 0;
}

bool exportDataTypes() {
    return true;
}

} // namespace Common

namespace boost::serialization {

// Boost calls this to construct the object in raw memory before `serialize` fills it, so the
// arguments are only placeholders.
template <typename Archive>
void load_construct_data(Archive&, Common::VideoDataType* type, unsigned) {
    ::new (type) Common::VideoDataType(0, 0, 0, 0, Common::VideoFormat::Monochrome);
}

} // namespace boost::serialization

BOOST_CLASS_EXPORT_IMPLEMENT(Common::VideoDataType)
