// A story of 500 MB in 2,000 files is fetched from this machine: by the program, with every file checked,
// stored safely and reported, and by curl, which only writes them. The program's frames run on meanwhile.

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fstream>

#include "TemporaryFolder.h"
#include "TestServer.h"
#include "resources/AssetDownloadProvider.h"

using namespace Plotvane;
using Clock = std::chrono::steady_clock;

namespace {

constexpr int FileCount = 2'000;
constexpr std::size_t FileSize = 250'000;

double SecondsSince(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

/// What this thread has computed so far: other programs can't blur it.
double ThreadSeconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

void Print(const char* what, double seconds, const std::string& note) {
  std::printf("%-34s %6.2f s %7.0f MB/s   %s\n", what, seconds, FileCount * FileSize / 1e6 / seconds,
              note.c_str());
}

/// One content for each file, made on the fly.
std::string ContentOf(int file) {
  std::string content(FileSize, '\0');
  auto state = static_cast<std::uint32_t>(file);
  for (std::size_t i = 0; i + 4 <= content.size(); i += 4) {
    state = state * 1664525 + 1013904223;
    content.replace(i, 4, reinterpret_cast<const char*>(&state), 4);
  }
  return content;
}

}  // namespace

int main() {
  std::vector<std::string> contents, paths;
  std::vector<AssetDownloadProvider::ManifestEntry> entries;
  TestServer<> server;
  const TemporaryFolder folder;
  std::ofstream list(folder.path / "list");
  for (int i = 0; i < FileCount; ++i) {
    contents.push_back(ContentOf(i));
    paths.push_back(std::to_string(i));
    entries.push_back(
        {paths[i], Md5Hex(AsBytes(contents[i])), server.Url("/" + paths[i]), "", FileSize / 1000});
    list << "url = " << entries[i].url << "\noutput = " << (folder.path / "curl" / paths[i]).native() << '\n';
  }
  list.close();
  server.routes.Get("/(.+)", [&](const httplib::Request& request, httplib::Response& response) {
    const std::size_t file = std::stoul(request.matches[1]);
    response.set_header("x-amz-meta-customhash", entries[file].hash);
    response.set_content_provider(
        FileSize, "application/octet-stream",
        [&content = contents[file]](std::size_t at, std::size_t size, httplib::DataSink& sink) {
          return sink.write(content.data() + at, size);
        });
  });
  server.routes.set_keep_alive_max_count(FileCount + 1);

  for (const char* way : {"", "--parallel --parallel-max 5 "}) {
    const std::string command =
        std::string("curl -s --create-dirs ") + way + "-K " + (folder.path / "list").native();
    const auto start = Clock::now();
    if (std::system(command.c_str()) != 0) return 1;
    Print(*way ? "curl, five at once" : "curl, one after the other", SecondsSince(start), "written only");
  }

  Scheduler scheduler;
  Workers workers(scheduler);
  HttpClient client(scheduler);
  AssetDownloadProvider provider(workers, RequestQueue(client, AssetDownloadProvider::MostRequests), entries,
                                 folder.path / "cache");
  AssetDownloadProvider::Progress progress;
  double longestFrame = 0, mostComputing = 0;
  const auto start = Clock::now();
  provider.Download(paths, [&](const AssetDownloadProvider::Progress& report) { progress = report; });
  while (!progress.finished) {
    const auto frame = Clock::now();
    const double computed = ThreadSeconds();
    scheduler.Step(1.0 / 30);
    mostComputing = std::max(mostComputing, ThreadSeconds() - computed);
    longestFrame = std::max(longestFrame, SecondsSince(frame));
    std::this_thread::sleep_until(frame + std::chrono::microseconds(33'333));
  }
  char note[200];
  std::snprintf(note, sizeof note, "checked and stored safely; longest frame %.1f ms, most computing %.1f ms",
                longestFrame * 1000, mostComputing * 1000);
  Print("this program", SecondsSince(start), progress.succeeded ? note : "FAILED");
  return progress.succeeded ? 0 : 1;
}
