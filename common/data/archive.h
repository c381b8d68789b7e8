#pragma once

#include "common/data/conversion_step.h"
#include "common/data/video_data_type.h"

// The kinds of archive that store our types; the export below registers for each of them.
#include <boost/archive/text_iarchive.hpp>
#include <boost/archive/text_oarchive.hpp>
#include <boost/archive/xml_iarchive.hpp>
#include <boost/archive/xml_oarchive.hpp>

#include <boost/serialization/export.hpp>
#include <boost/serialization/map.hpp>
#include <boost/serialization/nvp.hpp>
#include <boost/serialization/shared_ptr.hpp>
#include <boost/serialization/split_free.hpp>
#include <boost/serialization/split_member.hpp>
#include <boost/serialization/string.hpp>
#include <boost/serialization/variant.hpp>
#include <boost/serialization/version.hpp>

#include <list>
#include <map>
#include <string>
#include <type_traits>

// Defines how data types, conversion steps and colors are stored in Boost archives. Include this header
// wherever they are written or read. Pass a data type to the archive as its `DataTypeHandle`, which must
// exist until the archive is closed, because archives identify objects by their addresses.

BOOST_CLASS_EXPORT_KEY2(Common::VideoDataType, "VideoDataType")
BOOST_CLASS_VERSION(Common::Conversion::Step, 1)

namespace Common {

/// Writes archives that programs with any version of Boost since 1.74 can read. Newer versions write the same
/// text, except for the version number at the beginning. But older ones reject numbers above their own, so
/// this class writes one that all of them accept.
class TextArchive : public boost::archive::text_oarchive {
public:
    explicit TextArchive(std::ostream& stream)
        : text_oarchive(stream << "22 serialization::archive 18 ", boost::archive::no_header) {}
};

/// Makes the linker take the serialization of data types from the static library into every program that
/// includes this header.
bool exportDataTypes();
inline const bool dataTypesExported = exportDataTypes();

/// Returns `value`, or 0 for infinity and NaN. Archives can write these values but not read them back, so a
/// single one would make the whole record unreadable.
double readableNumber(double value);

template <typename Archive>
void Color::serialize(Archive& archive, unsigned) {
    using boost::serialization::make_nvp;
    archive& make_nvp("red", red) & make_nvp("green", green) & make_nvp("blue", blue);
}

namespace Conversion {

/// Like `Setting::Value`, but with `std::string`.
using StoredValue = boost::variant<int, std::int64_t, double, std::string, bool, Color>;
using StoredSettings = std::map<std::string, StoredValue>;
/// The address of this variable identifies the settings that an archive keeps.
inline char keptSettings;

template <typename Archive>
void Step::save(Archive& archive, unsigned) const {
    using boost::serialization::make_nvp;
    const std::string storedName = name.c_str();
    // Archives identify variants by their addresses. So keep all settings until the archive is closed: if two
    // of them had the same address, the archive would treat them as the same object.
    auto& storedSettings =
        archive.template get_helper<std::list<StoredSettings>>(&keptSettings).emplace_back();
    for (const auto& [setting, value] : settings)
        storedSettings[setting.c_str()] = boost::apply_visitor(
            [](const auto& held) -> StoredValue {
                using Held = std::decay_t<decltype(held)>;
                if constexpr (std::is_same_v<Held, Bastra::String>)
                    return std::string(held.c_str());
                else if constexpr (std::is_same_v<Held, double>)
                    return readableNumber(held);
                else
                    return held;
            },
            value);
    archive << make_nvp("ConversionName", storedName);
    archive << make_nvp("ConversionSettings", storedSettings);
    archive << make_nvp("ConversionApplyClient", applyClient);
}

template <typename Archive>
void Step::load(Archive& archive, unsigned version) {
    using boost::serialization::make_nvp;
    std::string storedName;
    StoredSettings storedSettings;
    archive >> make_nvp("ConversionName", storedName);
    archive >> make_nvp("ConversionSettings", storedSettings);
    name = storedName;
    settings.clear();
    for (const auto& [setting, value] : storedSettings)
        settings[setting] =
            boost::apply_visitor([](const auto& held) { return Setting::Value(held); }, value);
    if (version >= 1)
        archive >> make_nvp("ConversionApplyClient", applyClient);
}

template <typename Archive>
void Step::serialize(Archive& archive, unsigned version) {
    boost::serialization::split_member(archive, *this, version);
}

} // namespace Conversion
} // namespace Common

namespace boost::serialization {

// Our lists are stored in the same form as standard lists. Elements are read one by one, so that a damaged
// count leads to an error at the end of the archive instead of using up all memory.

template <typename Archive, typename T>
void save(Archive& archive, const Bastra::List<T>& list, unsigned) {
    collection_size_type count(0);
    for ([[maybe_unused]] const T& item : list)
        ++count;
    const item_version_type itemVersion(version<T>::value);
    archive << make_nvp("count", count) << make_nvp("item_version", itemVersion);
    for (const T& item : list)
        archive << make_nvp("item", item);
}

template <typename Archive, typename T>
void load(Archive& archive, Bastra::List<T>& list, unsigned) {
    collection_size_type count(0);
    item_version_type itemVersion(0);
    archive >> make_nvp("count", count) >> make_nvp("item_version", itemVersion);
    list.clear();
    for (; count > 0; --count) {
        const auto item = list.insert(list.end(), T());
        try {
            archive >> make_nvp("item", *item);
        } catch (...) {
            // Remove the incomplete element, because the caller may use the ones before it.
            list.erase(item);
            throw;
        }
    }
}

template <typename Archive, typename T>
void serialize(Archive& archive, Bastra::List<T>& list, unsigned version) {
    split_free(archive, list, version);
}

} // namespace boost::serialization
