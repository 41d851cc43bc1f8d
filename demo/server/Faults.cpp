#include "Faults.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <thread>
#include <utility>

#include <nlohmann/json.hpp>
#include <sys/socket.h>

namespace Plotvane::Demo {
namespace {

constexpr std::array<std::string_view, 9> KnownFaults{"status", "http", "header", "body", "delay",
                                                      "cut",    "lost", "hash",   "omit"};
constexpr const char* HashHeader = "x-amz-meta-customhash";

std::string DecodeHex(const std::string& text) {
  std::string bytes;
  for (std::size_t i = 0; i + 1 < text.size(); i += 2) {
    bytes += static_cast<char>(std::strtol(text.substr(i, 2).c_str(), nullptr, 16));
  }
  return bytes;
}

void AddHeader(httplib::Response& response, const std::string& header) {
  const std::size_t colon = header.find(": ");
  response.set_header(header.substr(0, colon), header.substr(colon + 2));
}

/// Announces one byte more than the body has, and sends only half of the body.
void CutBody(httplib::Response& response) {
  const std::string body = std::exchange(response.body, {});
  response.set_content_provider(body.size() + 1, "application/octet-stream",
                                [body](std::size_t offset, std::size_t, httplib::DataSink& sink) {
                                  if (offset > 0) return false;
                                  sink.write(body.data(), body.size() / 2 + 1);
                                  return true;
                                });
}

void RemoveCommandResponse(httplib::Response& response, const std::string& command) {
  auto responses = nlohmann::ordered_json::from_msgpack(response.body, true, false);
  if (!responses.is_object()) return;
  responses.erase(command);
  const auto body = nlohmann::ordered_json::to_msgpack(responses);
  response.body.assign(body.begin(), body.end());
}

/// Returns whether the fault replaces the response, so that the request must not be handled.
bool ApplyBeforeHandler(const Faults::Fault& fault, httplib::Response& response) {
  if (fault.how == "delay") std::this_thread::sleep_for(std::chrono::milliseconds(std::stoi(fault.value)));
  if (fault.how == "status") response.set_header("X-Status", fault.value);
  if (fault.how == "http") response.status = std::stoi(fault.value);
  return fault.how == "status" || fault.how == "http";
}

void ApplyAfterHandler(const Faults::Fault& fault, const httplib::Request& request,
                       httplib::Response& response) {
  if (fault.how == "header") AddHeader(response, fault.value);
  if (fault.how == "body") response.body = DecodeHex(fault.value);
  if (fault.how == "hash") {
    response.headers.erase(HashHeader);
    response.set_header(HashHeader, std::string(32, '0'));
  }
  if (fault.how == "omit") RemoveCommandResponse(response, fault.value);
  if (fault.how == "cut") CutBody(response);
  if (fault.how == "lost") shutdown(SSL_get_fd(request.ssl), SHUT_RDWR);
}

}  // namespace

bool Faults::Add(Fault fault) {
  if (std::ranges::find(KnownFaults, fault.how) == KnownFaults.end()) return false;
  std::lock_guard lock(mutex);
  faults.push_back(std::move(fault));
  return true;
}

void Faults::Clear() {
  std::lock_guard lock(mutex);
  faults.clear();
}

/// Counts a request of the type `at` and returns the faults that apply to it. A fault with `every` = 10
/// applies to each tenth request. It is removed after it has applied `times` times.
std::vector<Faults::Fault> Faults::SelectDueFaults(const std::string& at) {
  std::lock_guard lock(mutex);
  std::vector<Fault> dueFaults;
  for (Fault& fault : faults) {
    if (fault.at != at) continue;
    ++fault.requestsSinceFailure;
    if (fault.requestsSinceFailure < fault.every) continue;
    fault.requestsSinceFailure = 0;
    --fault.times;
    dueFaults.push_back(fault);
  }
  std::erase_if(faults, [](const Fault& fault) { return fault.times <= 0; });
  return dueFaults;
}

/// Some faults replace the response, so that `handler` isn't called. Others change the response afterwards.
void Faults::HandleRequest(const std::string& at, const httplib::Request& request,
                           httplib::Response& response, const httplib::Server::Handler& handler) {
  const std::vector<Fault> dueFaults = SelectDueFaults(at);
  bool isResponseReplaced = false;
  for (const Fault& fault : dueFaults) {
    if (ApplyBeforeHandler(fault, response)) isResponseReplaced = true;
  }
  if (!isResponseReplaced) handler(request, response);
  for (const Fault& fault : dueFaults) ApplyAfterHandler(fault, request, response);
}

}  // namespace Plotvane::Demo
