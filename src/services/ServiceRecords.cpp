#include "services/ServiceRecords.h"

#include "base/Random.h"

namespace Plotvane {
namespace Data {

std::string AnalyticsData::NewId(int length) {
  constexpr std::string_view symbols = "abcdefghijklmnopqrstuvwxyz0123456789";
  static thread_local Random random;
  std::string id;
  while (static_cast<int>(id.size()) < length)
    id += symbols[random.NextInt(0, static_cast<int>(symbols.size()))];
  return id;
}

}  // namespace Data

void RegisterServiceRecords(RecordTypes& types) {
  types.Add<Data::UG>("Data.UG");
  types.Add<Data::MetricsAnalyticsData>("Data.MetricsAnalyticsData");
  types.Add<Data::AssetDownloadAnalyticsData>("Data.AssetDownloadAnalyticsData");
  types.Add<Data::ReviewAnalyticsData>("Data.ReviewAnalyticsData");
}

}  // namespace Plotvane
