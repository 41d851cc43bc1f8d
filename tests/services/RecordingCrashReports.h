#pragma once

#include <vector>

#include "services/CrashReportMetadata.h"

namespace Plotvane {

/// Records all values set for crash reports, by key and in order.
struct RecordingCrashReports : CrashReports {
  std::map<std::string, std::vector<std::string>> values;
  CrashReportMetadata metadata{*this};

  void SetValue(const std::string& key, const std::string& value) override { values[key].push_back(value); }
};

}  // namespace Plotvane
