#include "services/ServiceRecords.h"

#include "base/Random.h"

namespace Plotvane {
namespace Data {

std::string AnalyticsData::NewId(int length) {
  constexpr std::string_view characters = "abcdefghijklmnopqrstuvwxyz0123456789";
  static thread_local Random random;
  std::string id;
  while (static_cast<int>(id.size()) < length)
    id += characters[random.NextInt(0, static_cast<int>(characters.size()))];
  return id;
}

}  // namespace Data

void RegisterServiceRecordTypes(RecordTypes& types) {
  types.Add<Data::UG>("Data.UG");
  types.Add<Data::MetricsAnalyticsData>("Data.MetricsAnalyticsData");
  types.Add<Data::AssetDownloadAnalyticsData>("Data.AssetDownloadAnalyticsData");
  types.Add<Data::ReviewAnalyticsData>("Data.ReviewAnalyticsData");
}

}  // namespace Plotvane
