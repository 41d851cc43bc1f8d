#pragma once

#include <filesystem>
#include <map>

#include "services/ExternalServices.h"

namespace Plotvane {

/// Writes a report when the program crashes, with the signal, the values from `SetValue`, and the call stack.
/// Only one object may exist at a time, because signal handlers are global.
class CrashReportFile : public CrashReports {
 public:
  explicit CrashReportFile(std::filesystem::path file);
  ~CrashReportFile() override;

  void SetValue(const std::string& key, const std::string& value) override;

 private:
  std::map<std::string, std::string> values;
};

}  // namespace Plotvane
