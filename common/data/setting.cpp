/*
 * Reads the common fields of setting descriptions whatever their type, and builds the lists that
 * give settings and choices their display order. Both lists are sorted once, in the constructor,
 * and don't follow later additions or changed keys.
 */
#include "common/data/setting.h"

namespace Common::Setting {
namespace {

/// Sorted by display key. Elements without a key come first. Elements with the same key stay in the order in
/// which they were added.
template <typename Element>
using Ordered = std::multimap<DisplayKey, Element>;

template <typename Element>
std::unique_ptr<std::list<Element>> listOf(const Ordered<Element>& ordered) {
    auto list = std::make_unique<std::list<Element>>();
    for (const auto& [key, element] : ordered)
        list->push_back(element);
    return list;
}

} // namespace

// The explicit `Value` gives the visitor the same return type for every kind of setting, which
// `apply_visitor` needs.
Value defaultValue(const MetaData& description) {
    return boost::apply_visitor([](const auto& kind) { return Value(kind.defaultValue); }, description);
}

boost::optional<Caption> description(const MetaData& description) {
    return boost::apply_visitor([](const auto& kind) { return kind.description; }, description);
}

DisplayKey displayKey(const MetaData& description) {
    return boost::apply_visitor([](const auto& kind) { return kind.displayKey; }, description);
}

DisplayOrder::DisplayOrder(const MetaDataMap& descriptions) {
    Ordered<Element> ordered;
    // Handles must not be null. Names arrive in ascending order, which decides between equal keys:
    // a, b, c and d with the keys 2, none, 1 and 2 become b, c, a, d.
    for (const auto& [name, description] : descriptions)
        ordered.emplace(displayKey(*description), Element(name, description));
    m_list = listOf(ordered);
}

DisplayOrder::~DisplayOrder() = default;

namespace SelectionType {

PossibleValue::PossibleValue(const Bastra::String& value, DisplayKey displayKey,
                             const boost::optional<Caption>&)
    : value(value), displayKey(displayKey) {}

PossibleValue::DisplayOrder::DisplayOrder(const Set& choices) {
    Ordered<Bastra::String> ordered;
    for (const PossibleValue& choice : choices)
        ordered.emplace(choice.displayKey, choice.value);
    m_list = listOf(ordered);
}

PossibleValue::DisplayOrder::~DisplayOrder() = default;

} // namespace SelectionType

} // namespace Common::Setting
