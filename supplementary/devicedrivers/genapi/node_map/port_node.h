#pragma once

#include "supplementary/devicedrivers/genapi/node_map/node.h"
#include "supplementary/devicedrivers/genapi/port.h"

#include <optional>

namespace GenApi {

/// The memory that contains registers. This is the camera's memory, or the last message of an event.
class PortNode : public Node {
public:
    using Node::Node;

    EInterfaceType GetPrincipalInterfaceType() const override { return intfIPort; }

    /// Returns null until a port is connected.
    Port* port() const { return m_port.get(); }
    void connect(std::shared_ptr<Port> port) { m_port = std::move(port); }
    std::optional<std::uint64_t> eventId() const;

protected:
    EAccessMode sourceAccess(Locks) const override { return m_port ? RW : NA; }

private:
    std::shared_ptr<Port> m_port;
};

} // namespace GenApi
