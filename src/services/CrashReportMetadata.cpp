#include "services/CrashReportMetadata.h"

#include "base/Utf.h"

namespace Plotvane {

void CrashReportMetadata::SetValue(const std::string& key, std::string_view value) {
  // In 16-bit units, as the reports' readers count.
  constexpr std::size_t Longest = 1024;
  if (value.size() <= Longest) return reports.SetValue(key, std::string(value));
  reports.SetValue(key, ToUtf8(std::u16string_view(ToUtf16(value)).substr(0, Longest)));
}

}  // namespace Plotvane
