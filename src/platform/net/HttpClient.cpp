#include "platform/net/HttpClient.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <thread>

#include <curl/curl.h>

#include "base/Utf.h"

namespace Plotvane {
namespace {

constexpr int MostRedirects = 20;
constexpr curl_off_t MostReserved = 4 << 20;

/// Addresses are made of names that people chose: spaces and letters of all scripts are sent escaped.
std::string Escaped(std::string_view url) {
  return PercentEncode(url, [](char c) { return c > ' ' && c <= '~'; });
}

/// Scheme, host and port: what a request's headers were meant for.
std::string Origin(const std::string& url) {
  std::string origin;
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parts(curl_url(), curl_url_cleanup);
  if (curl_url_set(parts.get(), CURLUPART_URL, url.c_str(), 0) != CURLUE_OK) return origin;
  for (const CURLUPart part : {CURLUPART_SCHEME, CURLUPART_HOST, CURLUPART_PORT}) {
    char* text = nullptr;
    if (curl_url_get(parts.get(), part, &text, CURLU_DEFAULT_PORT) == CURLUE_OK) (origin += text) += ' ';
    curl_free(text);
  }
  return origin;
}

/// No proxy reaches a server on this machine.
bool IsOnThisMachine(const std::string& url) {
  const std::string origin = Origin(url);
  return origin.find(" localhost ") != origin.npos || origin.find(" 127.0.0.1 ") != origin.npos;
}

struct Transfer {
  HttpRequest request;
  HttpClient::Callback callback;
  HttpResponse response;
  int redirects = 0;
  /// Of the parts that ended in a redirect.
  long sentBefore = 0;
  std::chrono::milliseconds spentBefore{0};
  CURL* handle = curl_easy_init();
  curl_slist* headerLines = nullptr;
  char problem[CURL_ERROR_SIZE] = "";
  bool hasAllHeaders = false;

  Transfer(HttpRequest request, HttpClient::Callback callback)
      : request(std::move(request)), callback(std::move(callback)) {}
  ~Transfer() {
    curl_slist_free_all(headerLines);
    curl_easy_cleanup(handle);
  }
  Transfer(const Transfer&) = delete;
  Transfer& operator=(const Transfer&) = delete;

  bool Prepare(const HttpClient::Options& options);
  bool FollowRedirect();
  void Measure();
};

std::size_t TakeBody(char* data, std::size_t, std::size_t size, void* transfer) {
  Bytes& body = static_cast<Transfer*>(transfer)->response.body;
  if (size > static_cast<Transfer*>(transfer)->request.longestAnswer - body.size()) return 0;
  try {
    if (body.empty()) {
      // Spares growing step by step. The length is only a claim, so it has a limit.
      curl_off_t length = 0;
      curl_easy_getinfo(static_cast<Transfer*>(transfer)->handle, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T,
                        &length);
      body.reserve(static_cast<std::size_t>(std::clamp<curl_off_t>(length, 0, MostReserved)));
    }
    body.insert(body.end(), data, data + size);
  } catch (const std::exception&) {
    return 0;  // ends the transfer as failed
  }
  return size;
}

std::size_t TakeHeader(char* data, std::size_t, std::size_t size, void* transfer) {
  const std::string_view line(data, size);
  Transfer& taker = *static_cast<Transfer*>(transfer);
  const std::size_t colon = line.find(':');
  if (line.starts_with("HTTP/")) {
    taker.response.headers.clear();  // an interim answer came before
    taker.hasAllHeaders = false;
  } else if (colon != std::string_view::npos) {
    taker.response.headers.push_back(
        {std::string(line.substr(0, colon)), std::string(Trimmed(line.substr(colon + 1)))});
  } else if (Trimmed(line).empty()) {
    taker.hasAllHeaders = true;
  }
  return size;
}

/// Sets up the handle for the request as it stands. False, with a reason, when it can't be sent.
bool Transfer::Prepare(const HttpClient::Options& options) {
  response = {};
  hasAllHeaders = false;
  curl_slist_free_all(std::exchange(headerLines, nullptr));
  const auto addLine = [&](const std::string& line) {
    headerLines = curl_slist_append(headerLines, line.c_str());
  };
  addLine("Expect:");  // no extra round trip before a body
  for (const auto& [name, value] : request.headers) {
    const std::string_view breaking("\r\n\0", 3);
    if (name.empty() || name.find_first_of(" :;") != std::string::npos ||
        name.find_first_of(breaking) != std::string::npos ||
        value.find_first_of(breaking) != std::string::npos) {
      response.error = "A request header is not valid: " + Escaped(name);
      return false;
    }
    addLine(value.empty() ? name + ";" : name + ": " + value);
  }

  curl_easy_reset(handle);
  problem[0] = '\0';
  curl_easy_setopt(handle, CURLOPT_PRIVATE, this);
  curl_easy_setopt(handle, CURLOPT_URL, Escaped(request.url).c_str());
  curl_easy_setopt(handle, CURLOPT_PROTOCOLS_STR, "http,https");
  if (IsOnThisMachine(Escaped(request.url))) curl_easy_setopt(handle, CURLOPT_PROXY, "");
  curl_easy_setopt(handle, CURLOPT_HTTPHEADER, headerLines);
  curl_easy_setopt(handle, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(handle, CURLOPT_ERRORBUFFER, problem);
  curl_easy_setopt(handle, CURLOPT_CONNECTTIMEOUT, static_cast<long>(options.connectTimeout.count()));
  curl_easy_setopt(handle, CURLOPT_LOW_SPEED_LIMIT, 1L);
  const std::chrono::seconds longestStall = request.stallTimeout.value_or(options.stallTimeout);
  curl_easy_setopt(handle, CURLOPT_LOW_SPEED_TIME, static_cast<long>(longestStall.count()));
  if (request.timeLimit.count() > 0) {
    const auto left = std::max(request.timeLimit - spentBefore, std::chrono::milliseconds(1));
    curl_easy_setopt(handle, CURLOPT_TIMEOUT_MS, static_cast<long>(left.count()));
  }
  if (request.isSentOnce) curl_easy_setopt(handle, CURLOPT_FRESH_CONNECT, 1L);
  if (!options.certificateAuthorityFile.empty())
    curl_easy_setopt(handle, CURLOPT_CAINFO, options.certificateAuthorityFile.c_str());
  curl_easy_setopt(handle, CURLOPT_WRITEFUNCTION, TakeBody);
  curl_easy_setopt(handle, CURLOPT_WRITEDATA, this);
  curl_easy_setopt(handle, CURLOPT_HEADERFUNCTION, TakeHeader);
  curl_easy_setopt(handle, CURLOPT_HEADERDATA, this);
  if (request.body) {
    curl_easy_setopt(handle, CURLOPT_POST, 1L);
    curl_easy_setopt(handle, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body->size()));
    curl_easy_setopt(handle, CURLOPT_POSTFIELDS, request.body->data());
  }
  return true;
}

/// Points the request to where the server sent it. The library would do this too, but would carry the
/// request's own headers, keys among them, to any other host.
bool Transfer::FollowRedirect() {
  const char* location = nullptr;
  curl_easy_getinfo(handle, CURLINFO_REDIRECT_URL, &location);
  if (!location || response.status < 300 || response.status > 399) return false;
  if (++redirects > MostRedirects) {
    response.error = "The server redirects in a circle";
    return false;
  }
  const bool keepsBody = response.status == 307 || response.status == 308;
  const std::string origin = Origin(Escaped(request.url)), target = Origin(location);
  const bool sameOrigin = target == origin;
  if (origin.starts_with("https ") && !target.starts_with("https ")) {
    response.error = "The server redirects from a secure address to one that is not";
    return false;
  }
  if (request.body && keepsBody && !sameOrigin) {
    response.error = "The server wants the request's body to go to another host";
    return false;
  }
  request.url = location;
  if (!sameOrigin) request.headers.clear();
  if (!keepsBody) request.body.reset();
  return true;
}

void Transfer::Measure() {
  long sent = 0;
  curl_off_t microseconds = 0;
  curl_easy_getinfo(handle, CURLINFO_REQUEST_SIZE, &sent);
  curl_easy_getinfo(handle, CURLINFO_TOTAL_TIME_T, &microseconds);
  response.sentBytes = sentBefore += sent;
  response.duration = spentBefore += std::chrono::milliseconds(microseconds / 1000);
}

}  // namespace

std::optional<std::string> HttpResponse::Header(std::string_view name) const {
  for (const HttpHeader& header : headers)
    if (SameButForCase(header.name, name)) return header.value;
  return std::nullopt;
}

struct HttpClient::Worker : std::enable_shared_from_this<Worker> {
  Scheduler& scheduler;
  const Options options;
  CURLM* const multi = curl_multi_init();
  std::map<Transfer*, std::shared_ptr<Transfer>> running;  // of the thread alone
  std::mutex mutex;
  std::vector<std::shared_ptr<Transfer>> added;
  std::atomic<bool> closing = false;
  std::thread thread;

  Worker(Scheduler& scheduler, Options options) : scheduler(scheduler), options(std::move(options)) {}

  ~Worker() {
    for (const auto& [transfer, owner] : running) curl_multi_remove_handle(multi, transfer->handle);
    curl_multi_cleanup(multi);
  }

  void Run() {
    while (!closing) {
      std::vector<std::shared_ptr<Transfer>> fresh;
      {
        std::lock_guard lock(mutex);
        fresh.swap(added);
      }
      for (auto& transfer : fresh) Begin(std::move(transfer));
      int active = 0;
      curl_multi_perform(multi, &active);
      int left = 0;
      while (const CURLMsg* message = curl_multi_info_read(multi, &left)) {
        Transfer* transfer = nullptr;
        const CURLcode result = message->data.result;
        curl_easy_getinfo(message->easy_handle, CURLINFO_PRIVATE, &transfer);
        End(*transfer, result);
      }
      curl_multi_poll(multi, nullptr, 0, 10'000, nullptr);
    }
  }

  void Begin(std::shared_ptr<Transfer> transfer) {
    if (!transfer->Prepare(options)) return Finish(std::move(transfer));
    curl_multi_add_handle(multi, transfer->handle);
    running.emplace(transfer.get(), transfer);
  }

  void End(Transfer& ended, CURLcode result) {
    std::shared_ptr<Transfer> transfer = std::move(running.extract(&ended).mapped());
    curl_multi_remove_handle(multi, transfer->handle);
    HttpResponse& response = transfer->response;
    long status = 0;
    curl_easy_getinfo(transfer->handle, CURLINFO_RESPONSE_CODE, &status);
    response.status = static_cast<int>(status);
    transfer->Measure();
    if (result == CURLE_WRITE_ERROR)
      response.error = "The answer is too long";
    else if (result != CURLE_OK)
      response.error = transfer->problem[0] ? transfer->problem : curl_easy_strerror(result);
    else if (!transfer->hasAllHeaders)
      response.error = "The answer broke off";
    else if (transfer->FollowRedirect())
      return Begin(std::move(transfer));
    else if (status >= 400)
      response.error = "The server answered with status " + std::to_string(status);
    // What breaks off or leads nowhere is no answer, however well it began.
    if (!response.Succeeded() && status < 400) response.status = 0;
    Finish(std::move(transfer));
  }

  void Finish(std::shared_ptr<Transfer> transfer) {
    if (transfer->request.inspect) {
      if (auto next = transfer->request.inspect(transfer->response)) {
        transfer->request = std::move(*next);
        transfer->redirects = 0;
        transfer->sentBefore = 0;
        transfer->spentBefore = {};
        return Begin(std::move(transfer));
      }
    }
    // All that the caller handed over goes back to the main thread, to be destroyed there.
    scheduler.Post([client = weak_from_this(), transfer = std::move(transfer)] {
      if (!client.expired()) transfer->callback(std::move(transfer->response));
    });
  }
};

HttpClient::HttpClient(Scheduler& scheduler) : HttpClient(scheduler, Options()) {}

HttpClient::HttpClient(Scheduler& scheduler, Options options) : scheduler(scheduler) {
  static const CURLcode initialised = curl_global_init(CURL_GLOBAL_DEFAULT);
  static_cast<void>(initialised);
  worker = std::make_shared<Worker>(scheduler, std::move(options));
  worker->thread = std::thread([&worker = *worker] { worker.Run(); });
}

HttpClient::~HttpClient() {
  worker->closing = true;
  curl_multi_wakeup(worker->multi);
  worker->thread.join();
}

void HttpClient::Send(HttpRequest request, Callback callback) {
  auto transfer = std::make_shared<Transfer>(std::move(request), std::move(callback));
  {
    std::lock_guard lock(worker->mutex);
    worker->added.push_back(std::move(transfer));
  }
  curl_multi_wakeup(worker->multi);
}

Task<HttpResponse> HttpClient::Fetch(HttpRequest request) {
  const Answer<HttpResponse> answer;
  Send(std::move(request), [answer](HttpResponse response) { answer.Set(std::move(response)); });
  return answer.Received(scheduler);
}

}  // namespace Plotvane
