#include "services/CrashReportMetadata.h"

#include "base/Utf.h"

namespace Plotvane {

void CrashReportMetadata::SetValue(const std::string& key, std::string_view value) {
  // Crash report services limit the length of values in UTF-16 code units.
  constexpr std::size_t maxLength = 1024;
  // A text never has more UTF-16 code units than UTF-8 bytes, so only long values must be converted.
  if (value.size() <= maxLength) return reports.SetValue(key, std::string(value));
  reports.SetValue(key, ToUtf8(std::u16string_view(ToUtf16(value)).substr(0, maxLength)));
}

}  // namespace Plotvane
