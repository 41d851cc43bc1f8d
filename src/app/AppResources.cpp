#include "app/AppErrors.h"
#include "base/Log.h"
#include "platform/files/Files.h"

namespace Plotvane {
namespace {

namespace fs = std::filesystem;

/// An earlier version of the game kept the story's files where the system may delete them.
void MoveFilesOfOldVersion(const fs::path& from, const fs::path& to) {
  std::error_code error;
  if (!fs::is_directory(from, error)) return;
  fs::create_directories(to, error);
  std::vector<fs::path> found;
  for (fs::directory_iterator entry(from, error), end; !error && entry != end; entry.increment(error)) {
    std::error_code unreadable;
    if (entry->is_regular_file(unreadable)) found.push_back(entry->path());
  }
  for (const fs::path& file : found) {
    std::error_code kept;
    if (!fs::exists(to / file.filename(), kept)) fs::rename(file, to / file.filename(), kept);
  }
  fs::remove_all(from, error);
}

}  // namespace

Task<> AppController::SetupResourcesProvider() {
  loading->ShowScreen(true);
  // The name comes from the server, and files are deleted in the folder.
  const std::string package = Files::IsPlainName(drama->package) ? drama->package : "story";
  const fs::path cache = options.folders.data / "data" / package;
  MoveFilesOfOldVersion(options.folders.cache / "app" / "assets" / package, cache);

  const auto download = [this] { return service->DownloadResourcesList(); };
  const std::vector<GameService::ResourceEntry> entries = co_await Insist(download);
  provider = std::make_shared<AssetDownloadProvider>(
      stage->workers, RequestQueue(*http, AssetDownloadProvider::MostRequests), entries, cache);
  provider->RemoveStaleFiles();
  storyFiles.provider = provider;
}

Task<bool> AppController::LoadResources(Drama::DramaData::Chapter chapter) {
  while (true) {
    loading->ShowScreen(true);
    const auto scene = chapter.modules.find("Scene2D");
    const bool isOffered =
        provider->Has(chapter.path) && (scene == chapter.modules.end() || provider->Has(scene->second));
    if (!isOffered) {
      // The server has only a part of the story yet.
      co_await ShowError("resource download error");
      co_return false;
    }
    const double start = stage->scheduler.Now();
    // Written by the reports, which come until the last one.
    const auto reports = std::make_shared<int>(0);
    const Answer<AssetDownloadProvider::Progress> last;
    provider->Download(chapter.assets, [this, reports,
                                        last](const AssetDownloadProvider::Progress& progress) {
      if (progress.totalSizeKb > 0) {
        ++*reports;
        loading->SetDataSize(static_cast<int>(progress.downloadedKb), static_cast<int>(progress.totalSizeKb));
        loading->SetProgress(static_cast<float>(progress.downloadedKb) /
                             static_cast<float>(progress.totalSizeKb));
      }
      if (progress.finished) last.Set(progress);
    });
    const AssetDownloadProvider::Progress end = co_await last.Received(stage->scheduler);
    if (end.succeeded) {
      if (*reports > 0)
        analytics->SendAssetDownload(*reports, static_cast<int>((stage->scheduler.Now() - start) * 1000));
      co_return true;
    }
    if (end.isOutOfSpace) {
      co_await loading->ShowMessage("", stage->texts.Get("NOT_ENOUGH_AVAILABLE_SPACE"));
    } else {
      co_await ShowError("resource download error");
      if (end.isRefused) co_return false;
    }
  }
}

}  // namespace Plotvane
