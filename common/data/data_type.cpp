/*
 * Keeps the kind of a data type in its private data, and names both kinds in the error when
 * `checkType` finds the wrong one.
 */
#include "common/data/data_type.h"

#include "common/data/data_type_impl.h"
#include "common/system/raise.h"

namespace Common {

DataType::DataType() : m_impl(new Impl) {}

// Defined here because `scoped_ptr` can only delete `Impl` where its definition is known.
DataType::~DataType() = default;

DataType::Type DataType::getType() const {
    return m_impl->type;
}

void DataType::setType(Type type) {
    m_impl->type = type;
}

void DataType::checkType(Type expected) const {
    if (getType() != expected)
        raise(text("Datatype type is \"", typeName(getType()), "\" but expected type \"", typeName(expected),
                   "\"."));
}

Bastra::String DataType::typeName(Type type) {
    switch (type) {
    case Type::Video:
        return "Video";
    case Type::Gps:
        return "GPS";
    }
    return "";
}

} // namespace Common
