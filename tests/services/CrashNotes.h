#pragma once

#include <vector>

#include "services/CrashReportMetadata.h"

namespace Plotvane {

/// What a crash report would tell: one key's values in their order.
struct CrashNotes : CrashReports {
  std::map<std::string, std::vector<std::string>> values;
  CrashReportMetadata metadata{*this};

  void SetValue(const std::string& key, const std::string& value) override { values[key].push_back(value); }
};

}  // namespace Plotvane
