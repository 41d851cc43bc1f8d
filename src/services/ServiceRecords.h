#pragma once

#include <string>
#include <string_view>

#include "base/Fields.h"
#include "storage/RecordTypes.h"

/// Contents of the files that the services write.
namespace Plotvane::Data {

/// Content of the file "ug": a backup of the two ids of this installation. See `DeviceId`.
struct UG {
  std::string u, g;

  static constexpr auto Fields = Members(Field{"u", &UG::u}, Field{"g", &UG::g});
};

/// A queued analytics record. The queue is stored in "anl.dat".
struct AnalyticsData : Record {
  std::string id = NewId(8);

  /// The name of the record's type on the server.
  virtual std::string_view Type() const = 0;

  /// Returns random letters and digits.
  static std::string NewId(int length);
  static constexpr auto Fields = Members(Field{"id", &AnalyticsData::id});
};

struct MetricsAnalyticsData : AnalyticsData {
  int episode_id = 0, chapter_id = 0;
  std::string key;
  /// Several values are separated by ";".
  std::string value;

  std::string_view Type() const override { return "metrics"; }

  using Base = AnalyticsData;
  static constexpr auto Fields =
      Members(Field{"episode_id", &MetricsAnalyticsData::episode_id},
              Field{"chapter_id", &MetricsAnalyticsData::chapter_id},
              Field{"key", &MetricsAnalyticsData::key}, Field{"value", &MetricsAnalyticsData::value});
};

struct AssetDownloadAnalyticsData : AnalyticsData {
  int episode_id = 0, chapter_id = 0;
  int asset_num = 0;
  /// Duration of the download in milliseconds.
  int ms = 0;

  std::string_view Type() const override { return "asset_download"; }

  using Base = AnalyticsData;
  static constexpr auto Fields = Members(Field{"episode_id", &AssetDownloadAnalyticsData::episode_id},
                                         Field{"chapter_id", &AssetDownloadAnalyticsData::chapter_id},
                                         Field{"asset_num", &AssetDownloadAnalyticsData::asset_num},
                                         Field{"ms", &AssetDownloadAnalyticsData::ms});
};

struct ReviewAnalyticsData : AnalyticsData {
  int star = 0;

  std::string_view Type() const override { return "review"; }

  using Base = AnalyticsData;
  static constexpr auto Fields = Members(Field{"star", &ReviewAnalyticsData::star});
};

}  // namespace Plotvane::Data

namespace Plotvane {

/// Registers the record types above under the names that stored files use.
void RegisterServiceRecordTypes(RecordTypes& types);

}  // namespace Plotvane
