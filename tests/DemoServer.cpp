/*
 * Launches the demo server as a child process, learns its address from the first line it prints,
 * and then steers it over HTTPS. The constructor starts it. After that, `Stop` and `Start` can
 * alternate, and they keep the same data folder and port. Fault injection, response replacement
 * and balance changes end in a POST to a control path, whereas the log functions download the log
 * and search it as text. These calls wait for a reply, so the server must be running and not
 * suspended.
 */
#include "DemoServer.h"

#include <csignal>
#include <fstream>
#include <stdexcept>

#include <httplib.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace Plotvane {
namespace {

void Require(bool success) {
  if (!success) throw std::runtime_error("can't start or control the demo server");
}

/// Returns the bearer token that authorizes control requests.
std::string ReadControlSecret(const std::filesystem::path& settingsFile) {
  std::ifstream file(settingsFile);
  const std::string settings(std::istreambuf_iterator<char>(file), {});
  // The match is literal: the settings file must have exactly one space after the colon.
  const std::string key = "\"controlSecret\": \"";
  const std::size_t start = settings.find(key) + key.size();
  return settings.substr(start, settings.find('"', start) - start);
}

}  // namespace

DemoServer::DemoServer(std::vector<std::string> options) : options(std::move(options)) {
  Start();
}

DemoServer::~DemoServer() {
  // Runs before the members are destroyed, so the server has exited when `folder` deletes its
  // data.
  Stop();
  close(reservation);
}

void DemoServer::Start() {
  StartProcess();
  char firstLine[1024] = "";
  // Blocks until the server prints a line. The certificate and settings are read only afterwards,
  // so they must exist by then.
  Require(fgets(firstLine, sizeof firstLine, output) != nullptr);
  const std::string line = firstLine;
  url = line.substr(0, line.find(' '));
  port = std::stoi(url.substr(url.rfind(':') + 1));
  client = std::make_unique<httplib::SSLClient>("localhost", port);
  client->set_ca_cert_path((folder.path / "authority.pem").c_str());
  client->set_bearer_token_auth(ReadControlSecret(SettingsFile()));
  // The port is known only now. Later starts pass the same number and find it still reserved.
  if (reservation < 0) ReservePort();
}

void DemoServer::StartProcess() {
  std::vector<std::string> words{DEMO_SERVER, "--attached", "--data",
                                 folder.path, "--port",     std::to_string(port)};
  words.insert(words.end(), options.begin(), options.end());
  std::vector<char*> arguments;
  // These pointers refer into `words`, which must not change until the process is spawned.
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);

  int inputPipe[2], outputPipe[2];
  // The server inherits only the copies made by dup2. If it also held the writing end of its own
  // input, it would never see that pipe close.
  Require(pipe2(inputPipe, O_CLOEXEC) == 0);
  Require(pipe2(outputPipe, O_CLOEXEC) == 0);
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, inputPipe[0], STDIN_FILENO);
  posix_spawn_file_actions_adddup2(&actions, outputPipe[1], STDOUT_FILENO);
  Require(posix_spawn(&process, DEMO_SERVER, &actions, nullptr, arguments.data(), environ) == 0);
  posix_spawn_file_actions_destroy(&actions);
  close(inputPipe[0]);
  // Without this, fgets would wait forever if the server exited before printing anything.
  close(outputPipe[1]);
  input = inputPipe[1];
  output = fdopen(outputPipe[0], "r");
}

void DemoServer::ReservePort() {
  reservation = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  // Must precede bind: the running server already uses this port, so both sockets have to permit
  // sharing it.
  httplib::default_socket_options(reservation);
  const sockaddr_in address{AF_INET, htons(static_cast<std::uint16_t>(port)), {htonl(INADDR_LOOPBACK)}, {}};
  // There is no call to listen, so this socket holds the port without accepting connections.
  Require(bind(reservation, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0);
}

void DemoServer::Stop() {
  // Makes a second call harmless, such as the destructor's. With 0, kill would signal the test's
  // own process group.
  if (process == 0) return;
  close(input);
  kill(process, SIGTERM);
  // Resume the process, in case `StopResponding` has suspended it. Otherwise it wouldn't handle SIGTERM.
  kill(process, SIGCONT);
  waitpid(process, nullptr, 0);
  fclose(output);
  process = 0;
}

void DemoServer::StopResponding() {
  // The kernel still completes connections to the listening socket while the process is suspended.
  kill(process, SIGSTOP);
}

void DemoServer::InjectFault(const std::string& requestType, const std::string& fault,
                             const std::string& value, int faultCount, int interval, int requestsToSkip) {
  const httplib::Params parameters{{"at", requestType},
                                   {"how", fault},
                                   {"value", value},
                                   {"times", std::to_string(faultCount)},
                                   {"every", std::to_string(interval)},
                                   {"after", std::to_string(requestsToSkip)}};
  SendControlRequest(httplib::append_query_params("fail", parameters));
}

void DemoServer::ReplaceNextResponse(const std::vector<std::uint8_t>& body, int responsesToSkip) {
  std::string hex;
  // Writes two digits per byte, the high one first: 63 gives 3 and 15, so "3f".
  for (const std::uint8_t byte : body)
    for (const int digit : {byte / 16, byte % 16}) hex += "0123456789abcdef"[digit];
  InjectFault("api", "body", hex, /*faultCount=*/1, /*interval=*/1, responsesToSkip);
}

void DemoServer::SendControlRequest(const std::string& action) {
  Require(client->Post("/control/" + action).value().status == 200);
}

std::string DemoServer::FetchLog() {
  return client->Get("/control/log").value().body;
}

int DemoServer::CountInLog(const std::string& text) {
  const std::string log = FetchLog();
  int count = 0;
  std::size_t position = log.find(text);
  while (position != std::string::npos) {
    ++count;
    // Advances by one character, so overlapping matches count: "aa" occurs twice in "aaa".
    position = log.find(text, position + 1);
  }
  return count;
}

std::string DemoServer::FetchBalances() {
  const std::string log = FetchLog(), marker = " -> ";
  const std::size_t line = log.rfind(marker);
  if (line == log.npos) return "";
  const std::size_t start = line + marker.size();
  // If no line break follows, the length is too large and substr stops at the end of the log.
  return log.substr(start, log.find('\n', start) - start);
}

void DemoServer::SetBalances(const PlayerBalances& balances) {
  SendControlRequest("balances?points=" + std::to_string(balances.points) + "&tickets=" +
                     std::to_string(balances.tickets) + "&rubies=" + std::to_string(balances.rubies));
}

}  // namespace Plotvane
