// Formatted output to the standard channels and to files, and the name of the file that takes the verbose report.

#include <atomic>
#include <cstdio>
#include <mutex>
#include <set>
#include <string>

#include "platform/core/services.h"

namespace {

std::atomic<const char*> verbose_file{""};

}  // namespace

extern "C" {

int nuq_serv_format_print(int channel, const char* format, int count, ...) {
  va_list arguments;
  va_start(arguments, count);
  const int length = std::vfprintf(channel == 1 ? stderr : stdout, format, arguments);
  va_end(arguments);
  return length;
}

int nuq_serv_printf_s(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int length = std::vprintf(format, arguments);
  va_end(arguments);
  return length;
}

void* nuq_serv_fopen(const char* name, const char* mode) { return std::fopen(name, mode); }

int nuq_serv_file_format_print(void* file, const char* format, int count, ...) {
  va_list arguments;
  va_start(arguments, count);
  const int length = std::vfprintf(static_cast<std::FILE*>(file), format, arguments);
  va_end(arguments);
  return length;
}

int nuq_serv_fclose(void* file) { return std::fclose(static_cast<std::FILE*>(file)); }

const char* nuq_serv_verbose_output_file_mode() { return verbose_file.load(std::memory_order_acquire); }

// Names are never released: another thread may be opening the file of the one before.
void nuq_core_set_verbose_output_file(const char* name) {
  static std::mutex adding;
  static auto* names = new std::set<std::string>;
  const std::lock_guard lock(adding);
  verbose_file.store(names->insert(name ? name : "").first->c_str(), std::memory_order_release);
}

}  // extern "C"
