#pragma once

#include <string>
#include <string_view>

#include "base/Fields.h"
#include "storage/RecordTypes.h"

/// What the services around the game keep in files of their own.
namespace Plotvane::Data {

/// "ug": a copy of the device's two identifiers.
struct UG {
  std::string u, g;

  static constexpr auto Fields() { return Members(Field{"u", &UG::u}, Field{"g", &UG::g}); }
};

/// What waits in "anl.dat" to be reported.
struct AnalyticsData : Record {
  std::string id = NewId(8);

  virtual std::string_view Type() const = 0;

  /// Letters and digits by chance.
  static std::string NewId(int length);
  static constexpr auto Fields() { return Members(Field{"id", &AnalyticsData::id}); }
};

struct MetricsAnalyticsData : AnalyticsData {
  int episode_id = 0, chapter_id = 0;
  std::string key;
  /// Joined with ";".
  std::string value;

  std::string_view Type() const override { return "metrics"; }

  using Base = AnalyticsData;
  static constexpr auto Fields() {
    return Members(Field{"episode_id", &MetricsAnalyticsData::episode_id},
                   Field{"chapter_id", &MetricsAnalyticsData::chapter_id},
                   Field{"key", &MetricsAnalyticsData::key}, Field{"value", &MetricsAnalyticsData::value});
  }
};

struct AssetDownloadAnalyticsData : AnalyticsData {
  int episode_id = 0, chapter_id = 0;
  int asset_num = 0;
  int ms = 0;

  std::string_view Type() const override { return "asset_download"; }

  using Base = AnalyticsData;
  static constexpr auto Fields() {
    return Members(Field{"episode_id", &AssetDownloadAnalyticsData::episode_id},
                   Field{"chapter_id", &AssetDownloadAnalyticsData::chapter_id},
                   Field{"asset_num", &AssetDownloadAnalyticsData::asset_num},
                   Field{"ms", &AssetDownloadAnalyticsData::ms});
  }
};

struct ReviewAnalyticsData : AnalyticsData {
  int star = 0;

  std::string_view Type() const override { return "review"; }

  using Base = AnalyticsData;
  static constexpr auto Fields() { return Members(Field{"star", &ReviewAnalyticsData::star}); }
};

}  // namespace Plotvane::Data

namespace Plotvane {

/// Registers every record of this folder.
void RegisterServiceRecords(RecordTypes& types);

}  // namespace Plotvane
