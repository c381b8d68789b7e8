/*
 * Collects connection handles so that their owner can drop them all at once, at the latest when
 * the group is destroyed.
 */
#pragma once

#include <QObject>

#include <vector>

namespace Ostrel {

/// A group of signal connections that are removed together.
class Connections {
public:
    Connections() = default;
    ~Connections() { clear(); }
    // A copy would disconnect the same connections when destroyed, while the original still lists
    // them.
    Connections(const Connections&) = delete;
    Connections& operator=(const Connections&) = delete;

    bool isEmpty() const { return m_connections.empty(); }
    Connections& operator+=(const QMetaObject::Connection& connection) {
        m_connections.push_back(connection);
        return *this;
    }
    void clear() {
        for (const QMetaObject::Connection& connection : m_connections)
            QObject::disconnect(connection);
        m_connections.clear();
    }

private:
    std::vector<QMetaObject::Connection> m_connections;
};

} // namespace Ostrel
