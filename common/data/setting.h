#pragma once

#include "common/bastra/map.h"
#include "common/bastra/object.h"
#include "common/bastra/set.h"
#include "common/data/setting_value.h"

#include <boost/optional.hpp>
#include <boost/shared_ptr.hpp>
#include <boost/signals2/signal.hpp>
#include <boost/variant.hpp>

#include <list>
#include <map>
#include <memory>
#include <utility>

/// Descriptions of the settings that conversion filters declare. The program uses them to create the editors.
namespace Common::Setting {

/// Settings are shown in ascending order of this key. Settings without a key come first.
using DisplayKey = boost::optional<unsigned>;

struct Caption {
    /// `option` of descriptions that are shown as a label instead of a tooltip.
    static constexpr int showAsLabel = 1;

    Bastra::String text;
    int option = 0;

    Caption(const Bastra::String& text, int option) : text(text), option(option) {}
};

/// The fields that all types of settings have.
template <typename Default>
struct CommonMetaData {
    Name name;
    Default defaultValue;
    DisplayKey displayKey;
    boost::optional<Caption> description;
    boost::optional<Caption> group;

    CommonMetaData(const Name& name, const Default& defaultValue, DisplayKey displayKey,
                   const boost::optional<Caption>& description, const boost::optional<Caption>& group)
        : name(name),
          defaultValue(defaultValue),
          displayKey(displayKey),
          description(description),
          group(group) {}
};

namespace IntegerType {
struct MetaData : CommonMetaData<int> {
    boost::optional<int> minimum, maximum, step;

    MetaData(const Name& name, int defaultValue, DisplayKey displayKey,
             const boost::optional<Caption>& description, const boost::optional<Caption>& group,
             boost::optional<int> minimum, boost::optional<int> maximum)
        : CommonMetaData(name, defaultValue, displayKey, description, group),
          minimum(minimum),
          maximum(maximum) {}
};
} // namespace IntegerType

namespace LargeIntegerType {
struct MetaData : CommonMetaData<std::int64_t> {
    boost::optional<std::int64_t> minimum, maximum;

    MetaData(const Name& name, std::int64_t defaultValue, DisplayKey displayKey,
             const boost::optional<Caption>& description, const boost::optional<Caption>& group,
             boost::optional<std::int64_t> minimum, boost::optional<std::int64_t> maximum)
        : CommonMetaData(name, defaultValue, displayKey, description, group),
          minimum(minimum),
          maximum(maximum) {}
};
} // namespace LargeIntegerType

namespace FloatingPointType {
/// The editor shows `value` at the position `fraction`. 0 is the beginning of the editor's range, 1 its end.
struct Midpoint {
    double fraction;
    double value;
    Midpoint(double fraction, double value) : fraction(fraction), value(value) {}
};

struct MetaData : CommonMetaData<double> {
    boost::optional<double> minimum, maximum;
    bool linear;
    boost::optional<Midpoint> midpoint;

    MetaData(const Name& name, double defaultValue, DisplayKey displayKey,
             const boost::optional<Caption>& description, const boost::optional<Caption>& group,
             boost::optional<double> minimum, boost::optional<double> maximum, bool linear,
             boost::optional<Midpoint> midpoint)
        : CommonMetaData(name, defaultValue, displayKey, description, group),
          minimum(minimum),
          maximum(maximum),
          linear(linear),
          midpoint(midpoint) {}
};
} // namespace FloatingPointType

namespace StringType {
struct MetaData : CommonMetaData<Bastra::String> {
    boost::optional<int> limit;

    MetaData(const Name& name, const Bastra::String& defaultValue, DisplayKey displayKey,
             const boost::optional<Caption>& description, const boost::optional<Caption>& group,
             boost::optional<int> limit)
        : CommonMetaData(name, defaultValue, displayKey, description, group), limit(limit) {}
};
} // namespace StringType

namespace BooleanType {
struct MetaData : CommonMetaData<bool> {
    using CommonMetaData::CommonMetaData;
};
} // namespace BooleanType

namespace SelectionType {
/// A choice of a setting.
class PossibleValue {
public:
    Bastra::String value;
    DisplayKey displayKey;

    PossibleValue(const Bastra::String& value, DisplayKey displayKey,
                  const boost::optional<Caption>& caption = {});

    struct LessThanByValue {
        bool operator()(const PossibleValue& left, const PossibleValue& right) const {
            return left.value < right.value;
        }
    };
    using Set = Bastra::Set<PossibleValue, LessThanByValue>;

    /// The choices in the order in which the user sees them: by display key, then by text.
    class DisplayOrder : public Bastra::Object {
    public:
        explicit DisplayOrder(const Set& choices);
        DisplayOrder(const DisplayOrder&) = delete;
        DisplayOrder& operator=(const DisplayOrder&) = delete;
        ~DisplayOrder() override;
        const std::list<Bastra::String>& list() const& { return *m_list; }
        void list() && = delete; // would dangle

    private:
        std::unique_ptr<std::list<Bastra::String>> m_list;
    };
};

struct MetaData : CommonMetaData<Bastra::String> {
    PossibleValue::Set possibleValues;
    /// For each selection and each of its choices, the settings hidden by this choice, in the order of their
    /// declaration.
    std::map<Name, std::map<Bastra::String, std::list<Name>>> dependencies;

    MetaData(const Name& name, const PossibleValue& defaultChoice, DisplayKey displayKey,
             const boost::optional<Caption>& description, const boost::optional<Caption>& group)
        : CommonMetaData(name, defaultChoice.value, displayKey, description, group) {
        possibleValues.insert(defaultChoice);
    }
};
} // namespace SelectionType

namespace FontType {
struct MetaData : CommonMetaData<Bastra::String> {
    using CommonMetaData::CommonMetaData;
};
} // namespace FontType

namespace ColorType {
struct MetaData : CommonMetaData<Color> {
    using CommonMetaData::CommonMetaData;
};
} // namespace ColorType

namespace FileType {
struct MetaData : CommonMetaData<Bastra::String> {
    boost::optional<Bastra::String> filter, extension;

    MetaData(const Name& name, const Bastra::String& defaultValue, DisplayKey displayKey,
             const boost::optional<Caption>& description, const boost::optional<Caption>& group,
             const boost::optional<Bastra::String>& filter, const boost::optional<Bastra::String>& extension)
        : CommonMetaData(name, defaultValue, displayKey, description, group),
          filter(filter),
          extension(extension) {}
};
} // namespace FileType

namespace CommandType {
using Argument = Value;
using Signal = boost::signals2::signal<void(const Argument&)>;

struct MetaData : CommonMetaData<int> {
    /// Emitted by the editor when the user triggers the command. Null until a filter connects a function.
    boost::shared_ptr<Signal> command;
    using CommonMetaData::CommonMetaData;
};
} // namespace CommandType

/// The description of a setting of any type. The index of the alternative is the number of the type.
using MetaData =
    boost::variant<IntegerType::MetaData, LargeIntegerType::MetaData, FloatingPointType::MetaData,
                   StringType::MetaData, BooleanType::MetaData, SelectionType::MetaData, FontType::MetaData,
                   ColorType::MetaData, FileType::MetaData, CommandType::MetaData>;
using MetaDataHandle = boost::shared_ptr<MetaData>;
/// A filter's descriptions by setting name. Copies share the descriptions.
using MetaDataMap = Bastra::Map<Name, MetaDataHandle>;

Value defaultValue(const MetaData& description);
boost::optional<Caption> description(const MetaData& description);
DisplayKey displayKey(const MetaData& description);

/// The descriptions in the order in which the user sees them: by display key, then by name.
class DisplayOrder : public Bastra::Object {
public:
    using Element = std::pair<Name, MetaDataHandle>;

    explicit DisplayOrder(const MetaDataMap& descriptions);
    DisplayOrder(const DisplayOrder&) = delete;
    DisplayOrder& operator=(const DisplayOrder&) = delete;
    ~DisplayOrder() override;
    const std::list<Element>& list() const& { return *m_list; }
    void list() && = delete; // would dangle

private:
    std::unique_ptr<std::list<Element>> m_list;
};

} // namespace Common::Setting
