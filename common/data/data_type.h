#pragma once

#include "common/bastra/list.h"
#include "common/bastra/object.h"
#include "common/bastra/string.h"

#include <boost/scoped_ptr.hpp>
#include <boost/shared_ptr.hpp>
#include <boost/variant.hpp>

#include <cstdint>
#include <utility>

namespace boost::serialization {
class access;
}

namespace Common {

class DataType;
/// Can be null. Functions that need a data type throw an exception in this case.
using DataTypeHandle = boost::shared_ptr<DataType>;

/// Describes the data that a camera, a filter or a recording delivers. All frames of a stream share the same
/// object. To change the description, use a clone.
class DataType : public Bastra::Object {
public:
    enum class Type : std::int32_t { Video = 0, Gps = 1 };

    enum class Attribute : std::uint32_t {
        VideoFormat = 0,
        BitDepth = 1,
        Width = 2,
        Stride = 3,
        Height = 4,
        FrameRate = 5,
        Interlaced = 6,
        PackType = 7,
        FieldType = 8,
        ReductionBitMask = 9,
        OriginalWidth = 10,
        OriginalHeight = 11,
    };
    static constexpr std::uint32_t attributeCount = 12;

    using AttributeValue = boost::variant<bool, double, std::uint32_t, std::uint64_t, Bastra::String,
                                          std::pair<std::uint32_t, std::uint32_t>,
                                          std::pair<std::uint64_t, std::uint64_t>, std::pair<double, double>,
                                          boost::shared_ptr<Bastra::List<Bastra::String>>, std::int64_t>;

    ~DataType() override;

    /// Returns the text shown to the user, such as "Monochrome 8-bit 640x480 30.00 fps".
    virtual Bastra::String toString() const = 0;
    /// Returns the size of an image in bytes. If `strideBased` is true, this is the stride times the number
    /// of rows. Otherwise, it is at least the size of the pixels, even if the stride is too small for them.
    /// Throws if the size doesn't fit in 32 bits.
    virtual std::uint32_t getSize(bool strideBased) const = 0;
    virtual const AttributeValue& getAttribute(Attribute attribute) const = 0;
    virtual AttributeValue& getMutableAttribute(Attribute attribute) = 0;
    virtual DataTypeHandle clone() const = 0;
    virtual bool equals(DataTypeHandle other) const = 0;

    Type getType() const;
    /// Throws if the type isn't `expected`.
    void checkType(Type expected) const;
    static Bastra::String typeName(Type type);

protected:
    DataType();
    void setType(Type type);

private:
    friend class boost::serialization::access;
    template <typename Archive>
    void serialize(Archive& archive, unsigned version);

    struct Impl;
    boost::scoped_ptr<Impl> m_impl;
};

} // namespace Common
