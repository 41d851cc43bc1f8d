#include "ServerFolder.h"

#include <set>

#include "services/DeepLink.h"

namespace Plotvane {
namespace {

/// Returns the hosts that receive the player's password or an access token. Ports are ignored, as the local
/// server uses any free one.
std::set<std::string> GetHosts(const ApiSettings& server) {
  std::set<std::string> hosts;
  for (const std::string& url : {server.tokenUrl, server.apiUrl}) {
    const auto link = DeepLink::Parse(url);
    hosts.insert(link ? link->host : "");
  }
  return hosts;
}

}  // namespace

std::string GetServerFolderName(const ApiSettings& server, const ApiSettings& defaultServer) {
  std::string name = "plotvane";
  const std::set<std::string> hosts = GetHosts(server);
  if (hosts == GetHosts(defaultServer)) return name;
  for (const std::string& host : hosts) name += "@" + host;
  return name;
}

}  // namespace Plotvane
