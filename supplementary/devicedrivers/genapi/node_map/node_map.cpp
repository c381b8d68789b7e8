/*
 * Builds the nodes of a map from a camera's description and connects them to the memory that they
 * read. The constructor creates an object for each described node whose kind is listed in `kinds`,
 * and then collects the ports. Later, `connectPort` supplies the memory for the ports named
 * "Device", while `deliverEvent` wraps a message as a port, so that registers read both in the
 * same way. Whatever replaces a port or clears caches holds a `Call` meanwhile.
 */
#include "supplementary/devicedrivers/genapi/node_map.h"

#include "supplementary/devicedrivers/genapi/node_map/category_node.h"
#include "supplementary/devicedrivers/genapi/node_map/description.h"
#include "supplementary/devicedrivers/genapi/node_map/feature.h"
#include "supplementary/devicedrivers/genapi/node_map/formula_node.h"
#include "supplementary/devicedrivers/genapi/node_map/port_node.h"
#include "supplementary/devicedrivers/genapi/node_map/register_node.h"
#include "supplementary/devicedrivers/genapi/node_map/value_node.h"

#include <cstring>

namespace GenApi {

namespace {

/// The message of an event, which can be read like a camera's memory.
class EventMessage : public Port {
public:
    explicit EventMessage(const QByteArray& bytes) : m_bytes(bytes) {}

    void read(void* bytes, std::uint64_t address, std::size_t length) override {
        const std::size_t size = std::size_t(m_bytes.size());
        // Compare `length` with the rest instead of adding it to `address`, because the sum could
        // wrap around. In a message of 16 bytes, 8 bytes at address 12 are refused, as only 4 are
        // left.
        if (address > size || length > size - address)
            throw GenICam_3_1::AccessException(
                "The camera's last message of this event doesn't bring this value.");
        std::memcpy(bytes, m_bytes.constData() + address, length);
    }
    void write(const void*, std::uint64_t, std::size_t) override {
        throw GenICam_3_1::AccessException("What an event has brought can't be changed.");
    }

private:
    const QByteArray m_bytes;
};

// The family owns the entries, and the enumeration only gets pointers to them. They are taken
// before each entry is moved into the family, and remain valid because the object itself stays
// where it is.
std::unique_ptr<Node> enumeration(NodeFamily& family, NodeDescription description) {
    std::vector<EnumEntryNode*> entries;
    for (NodeDescription& entry : description.entries) {
        auto node = std::make_unique<EnumEntryNode>(family, std::move(entry));
        entries.push_back(node.get());
        family.add(std::move(node));
    }
    description.entries.clear();
    return std::make_unique<EnumerationNode>(family, std::move(description), std::move(entries));
}

// Gives all these constructors the same signature, so that `kinds` can store them as function
// pointers.
template <typename Kind>
std::unique_ptr<Node> make(NodeFamily& family, NodeDescription description) {
    return std::make_unique<Kind>(family, std::move(description));
}

// `IntReg` and `MaskedIntReg` share a class, so `IntegerRegister::bits` looks at the kind again to
// tell them apart.
const std::unordered_map<Element, std::unique_ptr<Node> (*)(NodeFamily&, NodeDescription)> kinds{
    {Element::Category, make<CategoryNode>},
    {Element::Integer, make<IntegerFeature<ValueNode>>},
    {Element::IntReg, make<IntegerFeature<IntegerRegister>>},
    {Element::MaskedIntReg, make<IntegerFeature<IntegerRegister>>},
    {Element::IntConverter, make<IntegerFeature<ConverterNode>>},
    {Element::IntSwissKnife, make<IntegerFeature<FormulaNode>>},
    {Element::Float, make<FloatFeature<ValueNode>>},
    {Element::FloatReg, make<FloatFeature<FloatRegister>>},
    {Element::Converter, make<FloatFeature<ConverterNode>>},
    {Element::SwissKnife, make<FloatFeature<FormulaNode>>},
    {Element::String, make<StringFeature<ValueNode>>},
    {Element::StringReg, make<StringFeature<StringRegister>>},
    {Element::Register, make<RegisterNode>},
    {Element::Boolean, make<BooleanNode>},
    {Element::Command, make<CommandNode>},
    {Element::Enumeration, enumeration},
    {Element::Port, make<PortNode>},
};

} // namespace

struct NodeMap::Impl {
    void connect(PortNode& node, std::shared_ptr<Port> port) {
        // Connect first, so that whatever is read after `changed` comes from the new port.
        node.connect(std::move(port));
        family.changed(node);
    }

    NodeFamily family;
    std::vector<PortNode*> ports;
};

// No `Call` is needed yet, because no other code can use the map before it is constructed. Nodes
// of a kind that isn't in `kinds` are left out, so `find` returns null for their names.
NodeMap::NodeMap(const QByteArray& description) : m_impl(std::make_unique<Impl>()) {
    for (NodeDescription& node : readDescription(description))
        if (const auto kind = kinds.find(node.kind); kind != kinds.end())
            m_impl->family.add(kind->second(m_impl->family, std::move(node)));
    CategoryNode::plant(m_impl->family);
    for (const std::unique_ptr<Node>& node : m_impl->family.nodes())
        if (const auto port = dynamic_cast<PortNode*>(node.get()))
            m_impl->ports.push_back(port);
}

NodeMap::~NodeMap() = default;

void NodeMap::connectPort(std::shared_ptr<Port> port) {
    const NodeFamily::Call call(m_impl->family);
    for (PortNode* const node : m_impl->ports)
        if (node->GetName() == "Device")
            m_impl->connect(*node, port);
}

INode* NodeMap::GetNode(const std::string& name) const {
    return m_impl->family.find(name);
}

// Every node is cleared, so there is no need to follow the links between them.
void NodeMap::InvalidateNodes() {
    const NodeFamily::Call call(m_impl->family);
    for (const std::unique_ptr<Node>& node : m_impl->family.nodes())
        node->clearCache();
}

// Ports without a valid event ID have no value to compare, so they don't match any event, not even
// 0. The new message replaces the previous one; if it is shorter, registers beyond its end throw
// `AccessException` when read.
void NodeMap::deliverEvent(std::uint64_t eventId, const QByteArray& message) {
    const NodeFamily::Call call(m_impl->family);
    for (PortNode* const port : m_impl->ports)
        if (port->eventId() == eventId)
            m_impl->connect(*port, std::make_shared<EventMessage>(message));
}

} // namespace GenApi
