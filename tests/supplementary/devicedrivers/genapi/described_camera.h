#pragma once

#include "memory_port.h"
#include "supplementary/devicedrivers/genapi/node_map.h"

#include <QString>

#include <map>
#include <memory>

/// The description of a camera whose features the test names, each over 8 bytes of memory of its own.
/// What the camera changes itself stands behind the program's back: nothing is cached by mistake, all
/// is where the camera says it may be.
class DescribedCamera {
public:
    /// `details`: its limits, unit and so on, and what comes of other features.
    DescribedCamera& integer(const QString& name, std::int64_t value, const QString& details = {}) {
        return add("Integer", name, value, details);
    }
    DescribedCamera& command(const QString& name, int value = 1) {
        return add("Command", name, 0, QString("<CommandValue>%1</CommandValue>").arg(value));
    }
    /// By their symbolic names, from 0 on.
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
