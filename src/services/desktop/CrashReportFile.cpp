#include "services/desktop/CrashReportFile.h"

#include <array>
#include <atomic>
#include <csignal>
#include <cstddef>
#include <cstring>

#include <execinfo.h>
#include <fcntl.h>
#include <unistd.h>

namespace Plotvane {
namespace {

constexpr std::array Signals{SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT};

// Data for the signal handler. The handler must not allocate memory or lock a mutex: the crash may have
// happened while the same thread was doing that.
std::string reportPath;
std::array<struct sigaction, Signals.size()> previousHandlers;
/// Alternate stack for the signal handler: after a stack overflow, the main thread's stack has no space left.
std::array<std::byte, 64 * 1024> handlerStack;
stack_t previousHandlerStack;
/// The values from `SetValue`, formatted for the crash report. Double-buffered: `SetValue` writes to the
/// unused buffer, so that the signal handler never reads an incomplete text.
std::array<std::string, 2> valuesTextBuffers;
std::atomic<const std::string*> valuesText = &valuesTextBuffers[0];

void WriteTo(int file, const char* text, std::size_t length) {
  [[maybe_unused]] const auto written = write(file, text, length);
}

void RestorePreviousHandlers() {
  for (std::size_t i = 0; i < Signals.size(); ++i) sigaction(Signals[i], &previousHandlers[i], nullptr);
}

/// Writes the crash report: the signal, the values from `SetValue` and the call stack. Only calls functions
/// that are safe in a signal handler.
void WriteReport(int signal) {
  const int file = open(reportPath.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
  if (file < 0) return;
  const char* signalName = sigabbrev_np(signal);
  WriteTo(file, signalName, std::strlen(signalName));
  WriteTo(file, "\n", 1);
  const std::string& values = *valuesText.load();
  WriteTo(file, values.data(), values.size());
  std::array<void*, 64> callStack;
  backtrace_symbols_fd(callStack.data(), backtrace(callStack.data(), callStack.size()), file);
  close(file);
}

/// Signal handler. Writes the report and raises the signal again, which then terminates the process as usual.
void HandleCrash(int signal) {
  WriteReport(signal);
  RestorePreviousHandlers();
  raise(signal);
}

}  // namespace

/// Installs a signal handler that writes a report when the program crashes. The handler has its own stack, so
/// that it also works after a stack overflow in the main thread.
CrashReportFile::CrashReportFile(std::filesystem::path file) {
  reportPath = file.native();
  // Call `backtrace` once now: its first call loads a library, which isn't safe in a signal handler.
  void* unused;
  backtrace(&unused, 1);
  const stack_t stack{.ss_sp = handlerStack.data(), .ss_flags = 0, .ss_size = handlerStack.size()};
  sigaltstack(&stack, &previousHandlerStack);
  struct sigaction action {};
  action.sa_handler = HandleCrash;
  action.sa_flags = SA_ONSTACK;
  for (std::size_t i = 0; i < Signals.size(); ++i) sigaction(Signals[i], &action, &previousHandlers[i]);
}

CrashReportFile::~CrashReportFile() {
  RestorePreviousHandlers();
  sigaltstack(&previousHandlerStack, nullptr);
}

/// Sets a value that is included in the report if the program crashes. All values are formatted now, because
/// the signal handler can't allocate memory.
void CrashReportFile::SetValue(const std::string& key, const std::string& value) {
  values[key] = value;
  const bool isFirstInUse = valuesText == &valuesTextBuffers[0];
  std::string& unusedBuffer = valuesTextBuffers[isFirstInUse ? 1 : 0];
  unusedBuffer.clear();
  for (const auto& [name, value] : values) unusedBuffer.append(name).append(" = ").append(value).append("\n");
  valuesText = &unusedBuffer;
}

}  // namespace Plotvane
