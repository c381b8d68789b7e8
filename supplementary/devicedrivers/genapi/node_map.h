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
/// node (`INode`), and its value is read from the camera's memory through a `Port`. So this class works with
/// any transport, and doesn't need a user interface. The nodes are implemented in node_map/.
///
/// Thread-safe. A single lock protects the whole map, so any thread may use any node.
class NodeMap {
public:
    /// An XML file, or a ZIP file with one. Asks nothing of the camera. Raises
    /// `LogicalErrorException` for a file that can't be used.
    explicit NodeMap(const QByteArray& description);
    ~NodeMap();

    /// The port "Device". Until there is one, no node is available that lies in the camera.
    void connectPort(std::shared_ptr<Port> port);

    /// Null: there is none.
    INode* GetNode(const std::string& name) const;
    void InvalidateNodes();
    /// A message that the camera has sent by itself: what it brings stands in the nodes behind the
    /// port of that event, at addresses within the message.
    void deliverEvent(std::uint64_t eventId, const QByteArray& message);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace GenApi
