#pragma once

#include <csignal>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include <httplib.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "TemporaryFolder.h"

namespace Plotvane {

/// What a player can spend.
struct PlayerBalances {
  int points = 0, tickets = 0, rubies = 0;
};

/// Runs the local game server `demo-server` as a separate process while the object exists. Requires
/// `plotvane_needs_server` in CMakeLists.txt.
class DemoServer {
 public:
  explicit DemoServer(std::vector<std::string> options = {}) : options(std::move(options)) { Start(); }
  ~DemoServer() {
    Stop();
    close(reservation);
  }
  DemoServer(const DemoServer&) = delete;
  DemoServer& operator=(const DemoServer&) = delete;

  /// Starts the server again after `Stop`, with the same address and accounts.
  void Start() {
    StartProcess();
    char firstLine[1024] = "";
    Require(fgets(firstLine, sizeof firstLine, output) != nullptr);
    const std::string line = firstLine;
    url = line.substr(0, line.find(' '));
    port = std::stoi(url.substr(url.rfind(':') + 1));
    client = std::make_unique<httplib::SSLClient>("localhost", port);
    client->set_ca_cert_path((folder.path / "authority.pem").c_str());
    client->set_bearer_token_auth(ReadControlSecret());
    if (reservation < 0) ReservePort();
  }

  /// Stops the server. Connections to its address then fail.
  void Stop() {
    if (process == 0) return;
    close(input);
    kill(process, SIGTERM);
    // Resume the process, in case `StopResponding` has suspended it. Otherwise it wouldn't handle SIGTERM.
    kill(process, SIGCONT);
    waitpid(process, nullptr, 0);
    fclose(output);
    process = 0;
  }

  /// Suspends the server until `Stop`: it accepts connections, but doesn't respond.
  void StopResponding() { kill(process, SIGSTOP); }

  /// File with the server's address and certificate, for clients.
  std::filesystem::path SettingsFile() const { return folder.path / "server.json"; }

  /// Makes later requests fail. `requestType`: type of the requests ("api", "token" or "files"). `fault` and
  /// `value`: type of the failure, see demo/server/Faults.h. `faultCount`: number of requests that fail.
  /// `interval`: if it is 10, only each tenth request fails. `requestsToSkip`: number of requests that
  /// succeed before the first failure.
  void InjectFault(const std::string& requestType, const std::string& fault, const std::string& value = "",
                   int faultCount = 1, int interval = 1, int requestsToSkip = 0) {
    const httplib::Params parameters{{"at", requestType},
                                     {"how", fault},
                                     {"value", value},
                                     {"times", std::to_string(faultCount)},
                                     {"every", std::to_string(interval)},
                                     {"after", std::to_string(requestsToSkip)}};
    SendControlRequest(httplib::append_query_params("fail", parameters));
  }
  /// Replaces the body of the next API response. `responsesToSkip`: number of responses to leave unchanged
  /// before that.
  void ReplaceNextResponse(const std::vector<std::uint8_t>& body, int responsesToSkip = 0) {
    std::string hex;
    for (const std::uint8_t byte : body)
      for (const int digit : {byte / 16, byte % 16}) hex += "0123456789abcdef"[digit];
    InjectFault("api", "body", hex, /*faultCount=*/1, /*interval=*/1, responsesToSkip);
  }
  /// Sends a control request, such as "reset". See `demo-server --help`.
  void SendControlRequest(const std::string& action) {
    Require(client->Post("/control/" + action).value().status == 200);
  }

  /// Returns the server's log: a line for each request, followed by a line with the player's balances.
  std::string FetchLog() { return client->Get("/control/log").value().body; }
  int CountInLog(const std::string& text) {
    const std::string log = FetchLog();
    int count = 0;
    std::size_t position = log.find(text);
    while (position != std::string::npos) {
      ++count;
      position = log.find(text, position + 1);
    }
    return count;
  }
  /// Returns the player's balances after the latest request.
  PlayerBalances FetchBalances() {
    // The log contains them as " -> 200 points, 5 tickets, 30 rubies".
    const std::string log = FetchLog(), marker = " -> ";
    const std::size_t position = log.rfind(marker);
    Require(position != log.npos);
    std::istringstream text(log.substr(position + marker.size()));
    PlayerBalances balances;
    std::string unit;
    text >> balances.points >> unit >> balances.tickets >> unit >> balances.rubies;
    Require(!text.fail());
    return balances;
  }
  /// Changes the balances of all players.
  void SetBalances(const PlayerBalances& balances) {
    SendControlRequest("balances?points=" + std::to_string(balances.points) + "&tickets=" +
                       std::to_string(balances.tickets) + "&rubies=" + std::to_string(balances.rubies));
  }

  std::string url;

 private:
  void StartProcess() {
    std::vector<std::string> words{DEMO_SERVER, "--attached", "--data",
                                   folder.path, "--port",     std::to_string(port)};
    words.insert(words.end(), options.begin(), options.end());
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);

    int inputPipe[2], outputPipe[2];
    Require(pipe2(inputPipe, O_CLOEXEC) == 0);
    Require(pipe2(outputPipe, O_CLOEXEC) == 0);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, inputPipe[0], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&actions, outputPipe[1], STDOUT_FILENO);
    Require(posix_spawn(&process, DEMO_SERVER, &actions, nullptr, arguments.data(), environ) == 0);
    posix_spawn_file_actions_destroy(&actions);
    close(inputPipe[0]);
    close(outputPipe[1]);
    input = inputPipe[1];
    output = fdopen(outputPipe[0], "r");
  }
  /// Returns the secret that authorizes control requests.
  std::string ReadControlSecret() const {
    std::ifstream file(SettingsFile());
    const std::string settings(std::istreambuf_iterator<char>(file), {});
    const std::string key = "\"controlSecret\": \"";
    const std::size_t start = settings.find(key) + key.size();
    return settings.substr(start, settings.find('"', start) - start);
  }
  /// Keeps other programs from using the port while the server is stopped.
  void ReservePort() {
    reservation = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    httplib::default_socket_options(reservation);
    const sockaddr_in address{AF_INET, htons(static_cast<std::uint16_t>(port)), {htonl(INADDR_LOOPBACK)}, {}};
    Require(bind(reservation, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0);
  }
  static void Require(bool success) {
    if (!success) throw std::runtime_error("can't start or control the demo server");
  }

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
