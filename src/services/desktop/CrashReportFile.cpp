#include "services/desktop/CrashReportFile.h"

#include <array>
#include <atomic>
#include <csignal>
#include <cstring>

#include <execinfo.h>
#include <fcntl.h>
#include <unistd.h>

namespace Plotvane {
namespace {

constexpr std::array Signals{SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT};

// In a crash nothing can be trusted that takes memory or a lock: the report is written from these alone.
std::string path;
std::array<struct sigaction, Signals.size()> usual;
/// The values as text. The one that is not current is written anew.
std::array<std::string, 2> texts;
std::atomic<const std::string*> current;

void Put(int file, const char* text, std::size_t length) {
  [[maybe_unused]] const auto written = write(file, text, length);
}

void Report(int signal) {
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
  if (file >= 0) {
    const char* name = sigabbrev_np(signal);
    Put(file, name, std::strlen(name));
    Put(file, "\n", 1);
    Put(file, current.load()->data(), current.load()->size());
    std::array<void*, 64> calls;
    backtrace_symbols_fd(calls.data(), backtrace(calls.data(), calls.size()), file);
    close(file);
  }
  // The program ends the way it would have without us.
  for (std::size_t i = 0; i < Signals.size(); ++i) sigaction(Signals[i], &usual[i], nullptr);
  raise(signal);
}

}  // namespace

CrashReportFile::CrashReportFile(std::filesystem::path file) {
  path = file.native();
  current = &texts[0];
  // The first call loads a library, which a crash could not.
  void* call;
  backtrace(&call, 1);
  struct sigaction action {};
  action.sa_handler = Report;
  for (std::size_t i = 0; i < Signals.size(); ++i) sigaction(Signals[i], &action, &usual[i]);
}

CrashReportFile::~CrashReportFile() {
  for (std::size_t i = 0; i < Signals.size(); ++i) sigaction(Signals[i], &usual[i], nullptr);
}

void CrashReportFile::SetValue(const std::string& key, const std::string& value) {
  values[key] = value;
  std::string& text = texts[current == &texts[0] ? 1 : 0];
  text.clear();
  for (const auto& [name, value] : values) text.append(name).append(" = ").append(value).append("\n");
  current = &text;
}

}  // namespace Plotvane
