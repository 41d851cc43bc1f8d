#pragma once

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include <sys/types.h>

#include "TemporaryFolder.h"

namespace httplib {
class SSLClient;
}

namespace Plotvane {

/// What a player can spend.
struct PlayerBalances {
  int points = 0, tickets = 0, rubies = 0;
};

/// Runs the local game server `demo-server` as a separate process while the object exists. Requires
/// `plotvane_needs_server` in CMakeLists.txt.
class DemoServer {
 public:
  /// `options`: arguments for the program, see `demo-server --help`.
  explicit DemoServer(std::vector<std::string> options = {});
  ~DemoServer();
  DemoServer(const DemoServer&) = delete;
  DemoServer& operator=(const DemoServer&) = delete;

  /// Starts the server again after `Stop`, with the same address and accounts.
  void Start();
  /// Stops the server. Connections to its address then fail.
  void Stop();
  /// Suspends the server until `Stop`: it accepts connections, but doesn't respond.
  void StopResponding();

  /// File with the server's address and certificate, for clients.
  std::filesystem::path SettingsFile() const { return folder.path / "server.json"; }

  /// Makes later requests fail. `requestType`: type of the requests ("api", "token" or "files"). `fault` and
  /// `value`: type of the failure, see demo/server/Faults.h. `faultCount`: number of requests that fail.
  /// `interval`: if it is 10, only each tenth request fails. `requestsToSkip`: number of requests that
  /// succeed before the first failure.
  void InjectFault(const std::string& requestType, const std::string& fault, const std::string& value = "",
                   int faultCount = 1, int interval = 1, int requestsToSkip = 0);
  /// Replaces the body of the next API response. `responsesToSkip`: number of responses to leave unchanged
  /// before that.
  void ReplaceNextResponse(const std::vector<std::uint8_t>& body, int responsesToSkip = 0);
  /// Sends a control request to the server, such as "reset". See `demo-server --help`.
  void SendControlRequest(const std::string& action);

  /// Returns the server's log: a line for each request, followed by a line with the player's balances.
  std::string FetchLog();
  /// Returns how often the text occurs in the server's log.
  int CountInLog(const std::string& text);
  /// Returns the player's balances after the latest request, such as "200 points, 5 tickets, 30 rubies".
  std::string FetchBalances();
  /// Changes the balances of all players.
  void SetBalances(const PlayerBalances& balances);

  std::string url;

 private:
  void StartProcess();
  /// Keeps other programs from using the port while the server is stopped.
  void ReservePort();

  const std::vector<std::string> options;
  TemporaryFolder folder;
  pid_t process = 0;
  int port = 0;
  /// Pipe to the server's standard input. The server exits when the pipe is closed, even if the test crashes.
  int input = -1;
  FILE* output = nullptr;
  /// Socket that reserves the port, or -1.
  int reservation = -1;
  std::unique_ptr<httplib::SSLClient> client;
};

}  // namespace Plotvane
