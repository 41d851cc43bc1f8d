#include "media/Media.h"

#include <chrono>

#include "platform/files/Files.h"

namespace Plotvane {

std::shared_ptr<const void> MemoryBudget::Reserve(std::size_t bytes) const {
  const auto size = static_cast<std::int64_t>(bytes);
  const auto giveBack = [left = left, size](const void*) { *left += size; };
  const bool isEnough = (*left -= size) >= 0;
  std::shared_ptr<const void> share(this, giveBack);
  return isEnough ? share : nullptr;
}

Media::~Media() {
  working.Stop();
}

void Media::ProcessFile(ResourceProvider& from, const std::string& name, FileJob job,
                        std::function<void()> done) {
  const auto isUseless = std::make_shared<bool>(false);
  const auto work = [job, isUseless](std::optional<Bytes> file) {
    const bool isThere = file.has_value();
    *isUseless = !job(std::move(file)) && isThere;
  };
  const auto workOnBytes = [this](const auto& task, std::optional<Bytes> file, std::function<void()> then) {
    const auto bytes = std::make_shared<std::optional<Bytes>>(std::move(file));
    workers.Run([task, bytes] { task(std::move(*bytes)); }, std::move(then));
  };
  const auto finish = [&from, name, job, isUseless, workOnBytes, done = std::move(done)] {
    if (!*isUseless) return done();
    from.ReloadData(name, [job, workOnBytes, done](std::optional<Bytes> file) {
      file ? workOnBytes(job, std::move(file), done) : done();
    });
  };

  const std::string path = from.TryGetPath(name).value_or("");
  if (!path.empty() && !IsWebAddress(path))
    return workers.Run([path, work] { work(Files::Read(path)); }, finish);
  from.LoadData(name, [work, workOnBytes, finish](std::optional<Bytes> file) {
    workOnBytes(work, std::move(file), finish);
  });
}

void Media::QueueMainThreadWork(std::function<void()> work) {
  waiting.push_back(std::move(work));
  if (working.IsDone()) working = scheduler.Start(WorkOff(*this));
}

Task<> Media::WorkOff(Media& media) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds share{12};
  while (!media.waiting.empty()) {
    co_await media.scheduler.NextFrame();
    const auto start = Clock::now();
    while (!media.waiting.empty() && Clock::now() - start < share) {
      const auto work = std::move(media.waiting.front());
      media.waiting.pop_front();
      work();
    }
  }
}

}  // namespace Plotvane
