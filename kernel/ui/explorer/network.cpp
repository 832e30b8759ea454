#include "kernel/ui/explorer/network.h"

#include <optional>

#include "kernel/ui/explorer/typed_path.h"
#include "platform/base/text.h"

namespace {

class NoNetwork : public NetworkWalk {
public:
    std::vector<NetworkPlace> Below(const std::vector<std::string>&) override { return {}; }
};

NoNetwork none;
NetworkWalk* used = &none;

/// The name as the network writes it, which may differ from the one wanted in its case.
std::optional<std::string> FindBelow(const std::vector<std::string>& path, const std::string& wanted) {
    for (const NetworkPlace& place : used->Below(path))
        if (EqualNoCase(NetworkName(place.name), wanted)) return place.name;
    return std::nullopt;
}

}  // namespace

NetworkWalk& Network() { return *used; }
void SetNetwork(NetworkWalk* network) { used = network ? network : &none; }

std::string NetworkName(const std::string& remoteName) {
    if (!remoteName.starts_with("\\\\")) return remoteName;
    return remoteName.substr(remoteName.find_last_of('\\') + 1);
}

std::vector<NetworkPlace> ListNetwork(const std::string& path) {
    std::vector<std::string> found;
    for (const std::string& name : SplitTreePath(path)) {
        const std::optional<std::string> exact = FindBelow(found, name);
        if (!exact) return {};
        found.push_back(*exact);
    }
    return used->Below(found);
}

std::string FindDomainOf(const std::string& server) {
    for (const NetworkPlace& provider : used->Below({}))
        for (const NetworkPlace& domain : used->Below({provider.name}))
            if (FindBelow({provider.name, domain.name}, server)) return provider.name + '\\' + domain.name;
    return "";
}
