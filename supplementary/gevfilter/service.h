#pragma once

#include "interfaces/packet_filter.h"
#include "supplementary/gevfilter/adapter.h"
#include "supplementary/gevfilter/client.h"

#include <list>
#include <map>
#include <string>

/// The packet filter, for all programs of this computer. All of it happens in one thread.
class Service {
public:
    /// Takes over the socket.
    explicit Service(int listeningSocket) : m_socket(listeningSocket) {}
    /// Until nobody has been connected for a while.
    void run();

private:
    /// Some of the memory that a ring still lacks. False: none does.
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
    /// Those with rings, by their names.
    std::map<std::string, Adapter> m_adapters;
    UdpSockets m_sockets;
};
