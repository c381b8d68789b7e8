#include "supplementary/devicedrivers/genapi/node_map/value_node.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"

#include <algorithm>

namespace GenApi {

using GenICam_3_1::AccessException;
using GenICam_3_1::LogicalErrorException;
using GenICam_3_1::OutOfRangeException;

const Property* ValueNode::valueProperty() const {
    const Property* const index = find(Element::pIndex);
    if (!index)
        return find({Element::Value, Element::pValue});
    const std::int64_t chosen = numberOf(*index).whole();
    for (const Property& each : description().properties)
        if ((each.element == Element::ValueIndexed || each.element == Element::pValueIndexed) &&
            parsed(each.attribute).whole() == chosen)
            return &each;
    return find({Element::ValueDefault, Element::pValueDefault});
}

NodeFamily::Visit ValueNode::sourceNode() const {
    const Property* const source = this->valueProperty();
    return source && isDependence(source->element) ? node(source->text) : NodeFamily::Visit();
}

EAccessMode ValueNode::sourceAccess(Locks locks) const {
    const NodeFamily::Visit other = sourceNode();
    return other ? other->access(locks) : RW;
}

Number ValueNode::value() const {
    const Property* const source = this->valueProperty();
    const auto written = m_written.find(source);
    if (written == m_written.end() && !source)
        throw LogicalErrorException(sentence("has no value."));
    const Number value = written == m_written.end() ? numberOf(*source) : written->second;
    return isWhole() ? Number(value.whole()) : Number(value.real());
}

void ValueNode::assign(Number value) {
    if (const NodeFamily::Visit other = sourceNode()) {
        other->assign(value);
    } else {
        m_written.insert_or_assign(valueProperty(), value);
        family().changed(*this);
    }
    for (const Property& each : description().properties)
        if (each.element == Element::pValueCopy)
            node(each.text)->assign(value);
}

std::string ValueNode::text() const {
    const NodeFamily::Visit other = sourceNode();
    return other ? other->text() : m_writtenText.value_or(textOf(Element::Value));
}

void ValueNode::assignText(const std::string& text) {
    if (const NodeFamily::Visit other = sourceNode()) {
        other->assignText(text);
    } else {
        m_writtenText = text;
        family().changed(*this);
    }
}

Number ValueNode::minimum() const {
    const NodeFamily::Visit other = sourceNode();
    const Number sourceMinimum = other ? other->minimum() : Node::minimum();
    const Property* const own = find({Element::Min, Element::pMin});
    return own ? std::max(sourceMinimum, numberOf(*own)) : sourceMinimum;
}

Number ValueNode::maximum() const {
    const NodeFamily::Visit other = sourceNode();
    const Number sourceMaximum = other ? other->maximum() : Node::maximum();
    const Property* const own = find({Element::Max, Element::pMax});
    return own ? std::min(sourceMaximum, numberOf(*own)) : sourceMaximum;
}

std::int64_t ValueNode::increment() const {
    if (const Property* const own = find({Element::Inc, Element::pInc}))
        return numberOf(*own).whole();
    const NodeFamily::Visit other = sourceNode();
    return other ? other->increment() : 1;
}

bool BooleanNode::GetValue(bool, bool ignoreCache) const {
    return read(ignoreCache).whole();
}
void BooleanNode::SetValue(bool value, bool verify) {
    write(std::int64_t(value), verify);
}

Number BooleanNode::value() const {
    return std::int64_t(ValueNode::value().whole() == wholeOf({Element::OnValue}, 1));
}

void BooleanNode::assign(Number value) {
    ValueNode::assign(value.whole() ? wholeOf({Element::OnValue}, 1) : wholeOf({Element::OffValue}, 0));
}

void CommandNode::Execute(bool) {
    const NodeFamily::Call call(*this);
    requireWritable();
    assign(command());
    m_isRunning = true;
}

bool CommandNode::IsDone(bool) const {
    const NodeFamily::Call call(*this);
    if (!m_isRunning)
        return true;
    // Cameras remove the command from its register when it is done.
    family().clearCachesUsedBy(*this);
    if (find(Element::pValue) && isReadable() && value().whole() == command())
        return false;
    m_isRunning = false;
    // The command may have changed more features since it was started.
    family().changed(*this);
    return true;
}

std::string EnumEntryNode::GetDisplayName() const {
    return find(Element::DisplayName) ? Node::GetDisplayName() : GetSymbolic();
}

std::string EnumEntryNode::GetSymbolic() const {
    const Property* const symbolic = find(Element::Symbolic);
    return symbolic ? symbolic->text : GetName();
}

Number EnumEntryNode::value() const {
    return parsed(textOf(Element::Value));
}

EnumerationNode::EnumerationNode(NodeFamily& family, NodeDescription description,
                                 std::vector<EnumEntryNode*> entries)
    : ValueNode(family, std::move(description)), m_entries(std::move(entries)) {}

std::vector<INode*> EnumerationNode::GetEntries() const {
    return {m_entries.begin(), m_entries.end()};
}

std::vector<std::string> EnumerationNode::GetSymbolics() const {
    const NodeFamily::Call call(*this);
    std::vector<std::string> symbolics;
    for (const EnumEntryNode* entry : m_entries)
        if (entry->isReadable())
            symbolics.push_back(entry->GetSymbolic());
    return symbolics;
}

std::int64_t EnumerationNode::GetIntValue(bool, bool ignoreCache) const {
    return read(ignoreCache).whole();
}

void EnumerationNode::SetIntValue(std::int64_t value, bool) {
    const NodeFamily::Call call(*this);
    requireWritable();
    const EnumEntryNode* const chosen = entry(value);
    if (!chosen)
        throw OutOfRangeException(sentence("has no entry with the value " + std::to_string(value) + "."));
    if (!chosen->isReadable())
        throw AccessException(sentence("can't be \"" + chosen->GetDisplayName() + "\" now."));
    assign(value);
}

IEnumEntry* EnumerationNode::GetEntry(std::int64_t value) const {
    return entry(value);
}
IEnumEntry* EnumerationNode::GetEntryByName(const std::string& symbolic) const {
    return entry(symbolic);
}

EnumEntryNode* EnumerationNode::entry(std::int64_t value) const {
    const auto found = std::find_if(m_entries.begin(), m_entries.end(),
                                    [value](const EnumEntryNode* each) { return each->GetValue() == value; });
    return found == m_entries.end() ? nullptr : *found;
}

EnumEntryNode* EnumerationNode::entry(const std::string& symbolic) const {
    const auto found = std::find_if(m_entries.begin(), m_entries.end(), [&](const EnumEntryNode* each) {
        return each->GetSymbolic() == symbolic;
    });
    return found == m_entries.end() ? nullptr : *found;
}

Number EnumerationNode::aspect(const std::string& name) const {
    constexpr std::string_view prefix = "Entry.";
    if (name.starts_with(prefix))
        if (const EnumEntryNode* const named = entry(name.substr(prefix.size())))
            return named->value();
    return ValueNode::aspect(name);
}

} // namespace GenApi
