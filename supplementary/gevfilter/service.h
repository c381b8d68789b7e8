#pragma once

#include "interfaces/packet_filter.h"
#include "supplementary/gevfilter/adapter.h"
#include "supplementary/gevfilter/client.h"

#include <list>
#include <map>
#include <string>

/// The packet filter, a service that receives the packets of GigE Vision cameras before any firewall. All
/// programs on this computer can use it. The protocol is in interfaces/packet_filter.h.
///
/// A single thread does everything, in short steps, so that no program can keep the others waiting. For each
/// network adapter that a program listens to, a `PacketSocket` receives packets, which are stored in the
/// programs' `Ring`s. A `Client` sends the contents of a ring, but only as much at a time as its connection
/// accepts without waiting.
///
/// Users only receive packets for their own UDP sockets (`UdpSockets`) and for multicast groups. Each user
/// can have only a part of the service's rings, memory and connections.
class Service {
public:
    /// Takes ownership of the socket.
    explicit Service(int listeningSocket) : m_socket(listeningSocket) {}
    /// Runs until no program has been connected for a while.
    void run();

private:
    /// Prepares a part of a ring's memory. Returns false if all rings are completely prepared.
    bool prepareRings();
    void acceptClient();
    void removeDisconnectedClients();

    void handleRequest(Client& client, const Client::Request& request);
    static void list(Client& client, std::string AdapterDescription::*field, std::uint32_t maxSize);
    void changeEntries(Client& client, const Client::Request& request);
    void handleRingRequest(Client& client, const Client::Request& request);
    std::shared_ptr<Ring> ownRing(const Client& client, const std::string& name, std::uint32_t number) const;
    void findFreeRing(Client& client, const std::string& name) const;
    PacketFilter::Status allocateRing(const ucred& owner, const std::string& name, std::uint32_t number,
                                      std::uint32_t mebibytes);
    bool mayHaveRing(uid_t user, const Adapter& adapter, std::uint32_t number, std::uint32_t mebibytes) const;

    const FileHandle m_socket;
    std::list<Client> m_clients;
    /// The adapters with rings, by name.
    std::map<std::string, Adapter> m_adapters;
    UdpSockets m_sockets;
};
