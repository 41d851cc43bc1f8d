#pragma once

#include <csignal>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include <httplib.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "TemporaryFolder.h"

namespace Plotvane {

/// The sample's game server as a program of its own, for as long as the object lives. Needs the definition
/// DEMO_SERVER and a build that depends on demo-server.
class DemoServer {
 public:
  explicit DemoServer(std::vector<std::string> options = {}) : options(std::move(options)) { Start(); }
  ~DemoServer() {
    Stop();
    close(reservation);
  }
  DemoServer(const DemoServer&) = delete;
  DemoServer& operator=(const DemoServer&) = delete;

  /// At the same address as before, with the accounts that it had.
  void Start() {
    std::vector<std::string> words{DEMO_SERVER, "--attached", "--data",
                                   folder.path, "--port",     std::to_string(port)};
    words.insert(words.end(), options.begin(), options.end());
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);

    int input[2], output[2];
    Need((pipe2(input, O_CLOEXEC) | pipe2(output, O_CLOEXEC)) == 0);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, input[0], 0);
    posix_spawn_file_actions_adddup2(&actions, output[1], 1);
    Need(posix_spawn(&process, DEMO_SERVER, &actions, nullptr, arguments.data(), environ) == 0);
    posix_spawn_file_actions_destroy(&actions);
    close(input[0]);
    close(output[1]);
    keepAlive = input[1];
    log = fdopen(output[0], "r");

    char line[1024] = "";
    Need(fgets(line, sizeof line, log) != nullptr);
    const std::string first = line;
    url = first.substr(0, first.find(' '));
    port = std::stoi(url.substr(url.rfind(':') + 1));
    client = std::make_unique<httplib::SSLClient>("localhost", port);
    client->set_ca_cert_path((folder.path / "authority.pem").c_str());
    std::ifstream settings(SettingsFile());
    const std::string text(std::istreambuf_iterator<char>(settings), {});
    const std::string mark = "\"controlSecret\": \"";
    const std::size_t secret = text.find(mark) + mark.size();
    client->set_bearer_token_auth(text.substr(secret, text.find('"', secret) - secret));
    if (reservation < 0) ReservePort();
  }

  /// From now on nobody answers at the address.
  void Stop() {
    if (process == 0) return;
    close(keepAlive);
    kill(process, SIGTERM);
    kill(process, SIGCONT);
    waitpid(process, nullptr, 0);
    fclose(log);
    process = 0;
  }

  /// Accepts connections but doesn't respond any more, until the server is stopped.
  void StopResponding() { kill(process, SIGSTOP); }

  /// File with the server's address and certificate, for clients.
  std::filesystem::path SettingsFile() const { return folder.path / "server.json"; }

  /// Makes requests to `at` fail `times` times: every one, or only each `every`-th. The first `after`
  /// requests succeed. See `demo-server --help` for the types of faults.
  void InjectFault(const std::string& at, const std::string& how, const std::string& value = "",
                   int times = 1, int every = 1, int after = 0) {
    const httplib::Params what{{"at", at},
                               {"how", how},
                               {"value", value},
                               {"times", std::to_string(times)},
                               {"every", std::to_string(every)},
                               {"after", std::to_string(after)}};
    Control(httplib::append_query_params("fail", what));
  }
  /// Replaces the body of the next API response, or of the one after `after` others.
  void RespondWith(const std::vector<std::uint8_t>& body, int after = 0) {
    std::string hex;
    for (const std::uint8_t byte : body)
      for (const int digit : {byte / 16, byte % 16}) hex += "0123456789abcdef"[digit];
    InjectFault("api", "body", hex, 1, 1, after);
  }
  void Control(const std::string& action) { Need(client->Post("/control/" + action).value().status == 200); }

  /// What was asked, a line for each request, and what the player had after it.
  std::string Log() { return client->Get("/control/log").value().body; }
  int CountInLog(const std::string& text) {
    const std::string log = Log();
    int count = 0;
    for (std::size_t at = log.find(text); at != std::string::npos; at = log.find(text, at + 1)) ++count;
    return count;
  }
  /// What the player had after the latest request, as "200 points, 5 tickets, 30 rubies".
  std::string Balances() {
    const std::string log = Log(), mark = " -> ";
    const auto at = log.rfind(mark);
    return at == log.npos ? "" : log.substr(at + mark.size(), log.find('\n', at) - at - mark.size());
  }

  std::string url;

 private:
  /// While the server is away, no other program may get its port.
  void ReservePort() {
    reservation = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    httplib::default_socket_options(reservation);
    const sockaddr_in address{AF_INET, htons(static_cast<std::uint16_t>(port)), {htonl(INADDR_LOOPBACK)}, {}};
    Need(bind(reservation, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0);
  }
  static void Need(bool success) {
    if (!success) throw std::runtime_error("the demo server doesn't do as it's told");
  }

  const std::vector<std::string> options;
  TemporaryFolder folder;
  pid_t process = 0;
  int port = 0, keepAlive = -1, reservation = -1;
  FILE* log = nullptr;
  std::unique_ptr<httplib::SSLClient> client;
};

}  // namespace Plotvane
