#pragma once

#include <string>
#include <vector>

// The neighbourhood as the storage of files walks through it. The desktop tells us of no network, so nothing is found;
// tests put one in.

struct NetworkPlace {
    std::string name;
    std::string comment;
};

class NetworkWalk {
public:
    virtual ~NetworkWalk() = default;
    /// What is below a place: the providers at the top, their domains, servers, and what these share.
    virtual std::vector<NetworkPlace> Below(const std::vector<std::string>& path) = 0;
};

NetworkWalk& Network();
/// Null goes back to the desktop's own.
void SetNetwork(NetworkWalk* network);

/// Below provider, domain and server, joined by backslashes. Names count without their case and without "\\".
std::vector<NetworkPlace> ListNetwork(const std::string& path);
/// "provider\domain" of a server; empty when nobody knows it.
std::string FindDomainOf(const std::string& server);
/// Without the leading "\\", and for what a server shares without the server.
std::string NetworkName(const std::string& remoteName);
