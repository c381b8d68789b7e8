/*
 * Implements what all kinds of nodes share: access modes, checked reading and writing, and lookup
 * in the node's description. `read()` and `write()` open a `NodeFamily::Call`, check the access
 * mode and then use `value()` or `assign()`, which derived classes override. The access mode
 * combines the node's own source with the states of other nodes, so one question can lead through
 * several nodes. Errors are worded by `sentence()`, which names the node that the current call is
 * about.
 */
#include "supplementary/devicedrivers/genapi/node_map/node.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"

#include <algorithm>
#include <cfloat>
#include <charconv>

namespace GenApi {

using GenICam_3_1::AccessException;
using GenICam_3_1::LogicalErrorException;
using GenICam_3_1::OutOfRangeException;

namespace {

EAccessMode modeNamed(const std::string& name) {
    // Unknown text means RW, which restricts nothing in `both()`.
    return name == "RO" ? RO : name == "WO" ? WO : name == "NA" ? NA : name == "NI" ? NI : RW;
}

/// Returns the access mode that allows only what both modes allow.
EAccessMode both(EAccessMode a, EAccessMode b) {
    if (a == NI || b == NI)
        return NI;
    if (a == RW || a == b)
        return b;
    // Two different modes without RW, such as RO and WO, have nothing in common.
    return b == RW ? a : NA;
}

} // namespace

Node::Node(NodeFamily& family, NodeDescription description)
    : m_family(family), m_description(std::move(description)) {}

std::string Node::GetDisplayName() const {
    const Property* const name = find(Element::DisplayName);
    // An empty display name counts as missing.
    return name && !name->text.empty() ? name->text : m_description.name;
}

EVisibility Node::GetVisibility() const {
    const std::string visibility = textOf(Element::Visibility);
    return visibility == "Expert"      ? Expert
           : visibility == "Guru"      ? Guru
           : visibility == "Invisible" ? Invisible
                                       : Beginner;
}

EAccessMode Node::GetAccessMode() const {
    // Internal code uses `access()` directly, inside a `Call` that is already open.
    const NodeFamily::Call call(*this);
    return access();
}

void Node::InvalidateNode() {
    const NodeFamily::Call call(*this);
    m_family.clearCachesUsedBy(*this);
}

// The order matters: a node that isn't implemented is NI, whatever its other properties say, and
// its source isn't asked.
EAccessMode Node::access(Locks locks) const {
    if (const Property* const implemented = find(Element::pIsImplemented);
        implemented && !isSet(*implemented))
        return NI;
    if (const Property* const available = find(Element::pIsAvailable); available && !isSet(*available))
        return NA;
    EAccessMode mode = sourceAccess(locks);
    if (const Property* const imposed = find(Element::ImposedAccessMode))
        mode = both(mode, modeNamed(imposed->text));
    // The lock is evaluated only if it can change the result. It turns RW into RO, and WO into NA.
    if (const Property* const locked = find(Element::pIsLocked);
        locked && locks == WithLocks && (mode == RW || mode == WO) && isSet(*locked))
        mode = both(mode, RO);
    return mode;
}

bool Node::isReadable() const {
    // Locks only prevent writing, so the node that `pIsLocked` names needn't be evaluated.
    const EAccessMode mode = access(WithoutLocks);
    return mode == RO || mode == RW;
}

// This and the next three methods are the defaults for nodes that don't support the operation.
Number Node::value() const {
    throw LogicalErrorException(sentence("has no value."));
}
void Node::assign(Number) {
    throw LogicalErrorException(sentence("takes no value."));
}
std::string Node::text() const {
    throw LogicalErrorException(sentence("has no text."));
}
void Node::assignText(const std::string&) {
    throw LogicalErrorException(sentence("takes no text."));
}

// The widest range of the type, which stands for "no limit". `ConverterNode::fromLimit()` compares
// with these values.
Number Node::minimum() const {
    return isWhole() ? Number(std::numeric_limits<std::int64_t>::min()) : Number(-DBL_MAX);
}
Number Node::maximum() const {
    return isWhole() ? Number(std::numeric_limits<std::int64_t>::max()) : Number(DBL_MAX);
}

// Takes the part after the dot of a variable such as "X.Max" in a formula.
Number Node::aspect(const std::string& name) const {
    if (name == "Value")
        return value();
    if (name == "Min")
        return minimum();
    if (name == "Max")
        return maximum();
    if (name == "Inc")
        return increment();
    throw LogicalErrorException(sentence("has no \"" + name + "\"."));
}

Number Node::read(bool ignoreCache) const {
    const NodeFamily::Call call(*this);
    // Must come before the access check, which can depend on cached values as well.
    if (ignoreCache)
        m_family.clearCachesUsedBy(*this);
    requireReadable();
    return value();
}

void Node::write(Number value, bool verify) {
    const NodeFamily::Call call(*this);
    // Access is checked even without `verify`, which controls only the range and the step size.
    requireWritable();
    if (verify) {
        const Number minValue = minimum(), maxValue = maximum();
        if (value < minValue)
            throw OutOfRangeException(sentence("can't be " + inWords(value) + ": the smallest value is " +
                                               inWords(minValue) + "."));
        // NaN is neither below nor above a limit, so it needs a test of its own.
        if (maxValue < value || (!value.isWhole() && std::isnan(value.real())))
            throw OutOfRangeException(
                sentence("can't be " + inWords(value) + ": the largest value is " + inWords(maxValue) + "."));
        const std::int64_t step = value.isWhole() ? increment() : 1;
        // Steps count from the minimum: with minimum 3 and step 4, 11 is accepted because 8 % 4 is
        // 0, but 12 is not. The subtraction is unsigned because the distance between two integers
        // can exceed the signed range.
        if (step > 1 &&
            (std::uint64_t(value.whole()) - std::uint64_t(minValue.whole())) % std::uint64_t(step))
            throw OutOfRangeException(sentence("can't be " + inWords(value) + ": it goes in steps of " +
                                               std::to_string(step) + " from " + inWords(minValue) + "."));
    }
    assign(value);
}

void Node::requireReadable() const {
    // With locks, a locked WO node would appear as NA, and the message would give the wrong
    // reason.
    switch (access(WithoutLocks)) {
    case NI:
        throw AccessException(sentence("doesn't exist in this camera."));
    case NA:
        throw AccessException(sentence("isn't available now."));
    case WO:
        throw AccessException(sentence("can't be read."));
    case RO:
    case RW:
        break;
    }
}

void Node::requireWritable() const {
    const auto isWritable = [](EAccessMode mode) { return mode == RW || mode == WO; };
    if (isWritable(access()))
        return;
    // Looks for the reason from the most specific one: if the node is writable without its lock,
    // the lock is to blame. Otherwise, `requireReadable()` reports NI and NA, so only RO remains
    // for the last message.
    if (isWritable(access(WithoutLocks)))
        throw AccessException(sentence("is locked now."));
    requireReadable();
    throw AccessException(sentence("can't be changed."));
}

std::string Node::sentence(const std::string& rest) const {
    // A failure in a helper node is reported under the name of the call's subject. Without a
    // subject, this node is named.
    const Node* const subject = NodeFamily::Call::subject();
    return '"' + (subject ? subject : this)->GetDisplayName() + "\" " + rest;
}

std::string Node::inWords(Number value) const {
    char text[32];
    if (!value.isWhole())
        std::snprintf(text, sizeof text, "%.10g", value.real());
    else if (representation() == HexNumber)
        std::snprintf(text, sizeof text, "0x%llX", static_cast<unsigned long long>(value.whole()));
    else
        std::snprintf(text, sizeof text, "%lld", static_cast<long long>(value.whole()));
    const std::string unit = inheritedText(Element::Unit);
    return unit.empty() ? text : text + (' ' + unit);
}

// Kinds without a number, such as StringReg, count as whole too.
bool Node::isWhole() const {
    const Element kind = m_description.kind;
    return kind != Element::Float && kind != Element::FloatReg && kind != Element::Converter &&
           kind != Element::SwissKnife;
}

const Property* Node::find(Element element) const {
    return find({element});
}

const Property* Node::find(std::initializer_list<Element> elements) const {
    const std::vector<Property>& properties = m_description.properties;
    // Returns the first match in the order of the description, not in the order of `elements`.
    const auto found = std::find_if(properties.begin(), properties.end(), [elements](const Property& each) {
        return std::find(elements.begin(), elements.end(), each.element) != elements.end();
    });
    return found == properties.end() ? nullptr : &*found;
}

std::string Node::textOf(Element element) const {
    const Property* const property = find(element);
    return property ? property->text : std::string();
}

std::string Node::inheritedText(Element element) const {
    const Node* node = this;
    // Follows `pValue` from node to node until one has the element, so the nearest one wins. The
    // limit of 10 nodes ends the search if they refer to each other in a circle.
    for (int steps = 0; node && steps < 10; ++steps) {
        if (const Property* const property = node->find(element))
            return property->text;
        const Property* const source = node->find(Element::pValue);
        node = source ? m_family.find(source->text) : nullptr;
    }
    return {};
}

ERepresentation Node::representation() const {
    static const std::unordered_map<std::string, ERepresentation> representations{
        {"Linear", Linear},         {"Logarithmic", Logarithmic}, {"Boolean", ERepresentation::Boolean},
        {"PureNumber", PureNumber}, {"HexNumber", HexNumber},     {"IPV4Address", IPV4Address},
        {"MACAddress", MACAddress}};
    const auto found = representations.find(inheritedText(Element::Representation));
    // A missing or unknown representation counts as PureNumber.
    return found == representations.end() ? PureNumber : found->second;
}

std::int64_t Node::displayPrecision() const {
    const std::string precision = inheritedText(Element::DisplayPrecision);
    return precision.empty() ? 6 : parsed(precision).whole();
}

NodeFamily::Visit Node::node(const std::string& name) const {
    if (Node* const other = m_family.find(name))
        return NodeFamily::Visit(*other);
    throw LogicalErrorException(sentence("can't be used: the camera's description has no \"" + name + "\"."));
}

Number Node::numberOf(const Property& property) const {
    // The element decides whether the text is the name of a node or the number itself.
    return isDependence(property.element) ? node(property.text)->value() : parsed(property.text);
}

std::int64_t Node::wholeOf(std::initializer_list<Element> elements, std::int64_t otherwise) const {
    const Property* const property = find(elements);
    return property ? numberOf(*property).whole() : otherwise;
}

Number Node::parsed(const std::string& text) const {
    const char *begin = text.data(), *const end = begin + text.size();
    if (text.starts_with("0x") || text.starts_with("0X")) {
        // Hexadecimal numbers are read as bits, so 0xFFFFFFFFFFFFFFFF is -1.
        std::uint64_t bits = 0;
        if (const auto [rest, error] = std::from_chars(begin + 2, end, bits, 16);
            rest == end && error == std::errc())
            return std::int64_t(bits);
    }
    // `std::from_chars` doesn't accept a plus sign.
    begin += text.starts_with("+");
    std::int64_t whole = 0;
    // Integers are tried before real numbers, since a double can't hold every 64-bit integer
    // exactly. The whole text must match, so "1.5" isn't taken for 1.
    if (const auto [rest, error] = std::from_chars(begin, end, whole); rest == end && error == std::errc())
        return whole;
    if (text == "true" || text == "false")
        return std::int64_t(text == "true");
    double real = 0;
    if (const auto [rest, error] = std::from_chars(begin, end, real); rest == end && error == std::errc())
        return real;
    throw LogicalErrorException(sentence("can't be used: \"" + text + "\" isn't a number."));
}

bool Node::isSet(const Property& property) const {
    const NodeFamily::Visit other = node(property.text);
    // A node that can't be read counts as not set. So an unreadable `pIsAvailable` makes this node
    // unavailable, while an unreadable `pIsLocked` doesn't lock it.
    return other->isReadable() && other->value().whole() != 0;
}

} // namespace GenApi
