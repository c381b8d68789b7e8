#pragma once

#include "memory_port.h"
#include "supplementary/devicedrivers/genapi/node_map.h"

#include <QString>

#include <map>
#include <memory>

/// The description of a camera whose features are defined by the test. Each feature has its own 8 bytes of
/// memory. The description allows the program to cache all values. So it doesn't notice if `set` changes one,
/// as the camera itself might do.
class DescribedCamera {
public:
    /// `details` is the rest of the feature's XML description, such as its limits, its unit and references to
    /// other features.
    DescribedCamera& integer(const QString& name, std::int64_t value, const QString& details = {}) {
        return add("Integer", name, value, details);
    }
    DescribedCamera& command(const QString& name, int value = 1) {
        return add("Command", name, 0, QString("<CommandValue>%1</CommandValue>").arg(value));
    }
    /// The entries have the values 0, 1 and so on.
    DescribedCamera& choice(const QString& name, const QStringList& entries) {
        QString text;
        for (int value = 0; value < entries.size(); ++value)
            text += QString("<EnumEntry Name=\"%1\"><Value>%2</Value></EnumEntry>")
                        .arg(entries[value])
                        .arg(value);
        return add("Enumeration", name, 0, text);
    }
    DescribedCamera& more(const QString& nodes) {
        m_nodes += nodes;
        return *this;
    }

    std::unique_ptr<GenApi::NodeMap> connect() const {
        auto map = std::make_unique<GenApi::NodeMap>(
            ("<RegisterDescription xmlns=\"http://www.genicam.org/GenApi/Version_1_1\"><Port "
             "Name=\"Device\"/>" +
             m_nodes + "</RegisterDescription>")
                .toUtf8());
        map->connectPort(port);
        return map;
    }

    std::int64_t get(const QString& name) const { return port->get<std::int64_t>(m_addresses.at(name)); }
    void set(const QString& name, std::int64_t value) { port->set(m_addresses.at(name), value); }

    const std::shared_ptr<MemoryPort> port = std::make_shared<MemoryPort>(1024);

private:
    DescribedCamera& add(const QString& kind, const QString& name, std::int64_t value,
                         const QString& details) {
        const int address = int(m_addresses.size()) * 8;
        m_addresses[name] = address;
        set(name, value);
        m_nodes += QString("<%1 Name=\"%2\"><pValue>%2Reg</pValue>%3</%1>"
                           "<IntReg Name=\"%2Reg\"><Address>%4</Address><Length>8</Length>"
                           "<AccessMode>RW</AccessMode><pPort>Device</pPort><Sign>Signed</Sign>"
                           "<Endianess>LittleEndian</Endianess></IntReg>")
                       .arg(kind, name, details)
                       .arg(address);
        return *this;
    }

    QString m_nodes;
    std::map<QString, int> m_addresses;
};
