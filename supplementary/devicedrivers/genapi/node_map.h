#pragma once

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genapi/nodes.h"
#include "supplementary/devicedrivers/genapi/port.h"

#include <QByteArray>

#include <cstdint>
#include <memory>
#include <string>

namespace GenApi {

/// All features of one camera, created from the XML description that the camera provides. Each feature is a
/// node (`INode`). Most values are read from the camera's memory through a `Port`, so this class works with
/// any transport. It doesn't need a user interface. The nodes are implemented in node_map/.
///
/// Thread-safe. A single lock protects the whole map, so any thread may use any node.
class NodeMap {
public:
    /// Loads an XML file, or a ZIP file that contains one. Doesn't access the camera. Throws
    /// `LogicalErrorException` if the file can't be used.
    explicit NodeMap(const QByteArray& description);
    ~NodeMap();

    /// Connects the port "Device", which accesses the camera's memory. Until then, nodes whose values are
    /// stored in the camera aren't available.
    void connectPort(std::shared_ptr<Port> port);

    /// Returns null if there is no node called `name`.
    INode* GetNode(const std::string& name) const;
    void InvalidateNodes();
    /// Stores the message of an event that the camera has sent. The nodes that belong to this event's port
    /// read their values from the message. Their addresses are offsets in it.
    void deliverEvent(std::uint64_t eventId, const QByteArray& message);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace GenApi
