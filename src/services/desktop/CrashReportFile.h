#pragma once

#include <filesystem>
#include <map>

#include "services/ExternalServices.h"

namespace Plotvane {

/// When the program crashes, a file tells with which signal and where, and the values. One object at a time.
class CrashReportFile : public CrashReports {
 public:
  explicit CrashReportFile(std::filesystem::path file);
  ~CrashReportFile() override;

  void SetValue(const std::string& key, const std::string& value) override;

 private:
  std::map<std::string, std::string> values;
};

}  // namespace Plotvane
