// A story of 500 MB in 2,000 files is fetched from this machine: by the program, with every file checked,
// stored safely and reported, and by curl, which only writes them. The program's frames run on meanwhile.
#include <fstream>

#include "Bench.h"
#include "TemporaryFolder.h"
#include "TestServer.h"
#include "resources/AssetDownloadProvider.h"

using namespace Plotvane;
using Bench::Milliseconds;

namespace {

constexpr int FileCount = 2'000;
constexpr std::size_t FileSize = 250'000;

void Print(const char* what, double milliseconds) {
  Bench::Times times;
  times.Add(milliseconds);
  times.Print(what, std::to_string(std::lround(FileCount * FileSize / 1e3 / milliseconds)) + " MB/s");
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
    const std::string command = std::string("curl -s --no-progress-meter --create-dirs ") + way + "-K " +
                                (folder.path / "list").native();
    int failed = 0;
    const double time = Milliseconds([&] { failed = std::system(command.c_str()); });
    if (failed) return 1;
    Print(*way ? "500 MB written by curl, five files at once" : "500 MB written by curl, file by file", time);
  }

  Scheduler scheduler;
  Workers workers(scheduler);
  HttpClient client(scheduler);
  AssetDownloadProvider provider(workers, RequestQueue(client, AssetDownloadProvider::MaxRequests), entries,
                                 folder.path / "cache");
  AssetDownloadProvider::Progress progress;
  Bench::Times frames;
  const double time = Milliseconds([&] {
    provider.Download(paths, [&](const AssetDownloadProvider::Progress& report) { progress = report; });
    while (!progress.finished) {
      const double frame = Milliseconds([&] { scheduler.Step(1.0 / 30); });
      frames.Add(frame);
      std::this_thread::sleep_for(std::chrono::duration<double, std::milli>(1000.0 / 30 - frame));
    }
  });
  if (!progress.succeeded) return 1;
  Print("500 MB fetched, checked and stored safely", time);
  frames.Print("  a frame meanwhile");
}
