#include "Faults.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

#include <nlohmann/json.hpp>
#include <sys/socket.h>

namespace Plotvane::Demo {
namespace {

std::string FromHex(const std::string& text) {
  std::string bytes;
  for (std::size_t i = 0; i + 1 < text.size(); i += 2) {
    bytes += static_cast<char>(std::strtol(text.substr(i, 2).c_str(), nullptr, 16));
  }
  return bytes;
}

void Cut(httplib::Response& response) {
  const std::string body = std::exchange(response.body, {});
  response.set_content_provider(body.size() + 1, "application/octet-stream",
                                [body](std::size_t offset, std::size_t, httplib::DataSink& sink) {
                                  if (offset > 0) return false;
                                  sink.write(body.data(), body.size() / 2 + 1);
                                  return true;
                                });
}

void Omit(httplib::Response& response, const std::string& command) {
  auto answers = nlohmann::ordered_json::from_msgpack(response.body, true, false);
  if (!answers.is_object()) return;
  answers.erase(command);
  const auto body = nlohmann::ordered_json::to_msgpack(answers);
  response.body.assign(body.begin(), body.end());
}

}  // namespace

bool Faults::Add(Fault fault) {
  const std::string known[] = {"status", "http", "header", "body", "delay", "cut", "lost", "hash", "omit"};
  if (std::find(std::begin(known), std::end(known), fault.how) == std::end(known)) return false;
  std::lock_guard lock(mutex);
  faults.push_back(std::move(fault));
  return true;
}

void Faults::Clear() {
  std::lock_guard lock(mutex);
  faults.clear();
}

void Faults::Answer(const std::string& at, const httplib::Request& request, httplib::Response& response,
                    const httplib::Server::Handler& handler) {
  std::vector<Fault> due;
  {
    std::lock_guard lock(mutex);
    for (Fault& fault : faults) {
      if (fault.at != at || ++fault.spared < fault.every) continue;
      fault.spared = 0;
      due.push_back(fault);
      --fault.times;
    }
    std::erase_if(faults, [](const Fault& fault) { return fault.times <= 0; });
  }

  bool isRefused = false;
  for (const Fault& fault : due) {
    if (fault.how == "delay") std::this_thread::sleep_for(std::chrono::milliseconds(std::stoi(fault.value)));
    if (fault.how == "status") response.set_header("X-Status", fault.value);
    if (fault.how == "http") response.status = std::stoi(fault.value);
    isRefused = isRefused || fault.how == "status" || fault.how == "http";
  }
  if (!isRefused) handler(request, response);
  for (const Fault& fault : due) {
    if (fault.how == "header") {
      const std::size_t colon = fault.value.find(": ");
      response.set_header(fault.value.substr(0, colon), fault.value.substr(colon + 2));
    }
    if (fault.how == "body") response.body = FromHex(fault.value);
    if (fault.how == "hash") {
      response.headers.erase("x-amz-meta-customhash");
      response.set_header("x-amz-meta-customhash", std::string(32, '0'));
    }
    if (fault.how == "omit") Omit(response, fault.value);
    if (fault.how == "cut") Cut(response);
    if (fault.how == "lost") shutdown(SSL_get_fd(request.ssl), SHUT_RDWR);
  }
}

}  // namespace Plotvane::Demo
