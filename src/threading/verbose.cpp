// The report of one call: what was called, how long it took, and the threading state at that moment. The layers above decide
// whether calls are reported.

#include <nuq/service.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <iterator>

#include "platform/core/services.h"
#include "threading/openmp_runtime.hpp"
#include "threading/reproducibility.hpp"
#include "threading/service_locks.hpp"

namespace nuq {
namespace {

// Text in a fixed buffer: a report allocates nothing, and what doesn't fit is cut.
class report_text {
 public:
  // The hidden object counts as argument 1, so the format is number 2 and its values start at 3.
  __attribute__((format(printf, 2, 3))) void add(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    // With 390 characters held, room() is 9: ten bytes are offered, one of them for the
    // terminating zero.
    const int written = nuq_serv_vsnprintf_s(text_ + length_, room() + 1, room(), format, arguments);
    va_end(arguments);
    // After a failure nothing more is added.
    length_ = written < 0 ? longest : std::min(length_ + written, longest);
  }
  const char* c_str() const { return text_; }

 private:
  // length_ stays between 0 and this, so room() is never negative and the array's last byte
  // remains for the zero.
  static constexpr int longest = 399;
  int room() const { return longest - length_; }

  char text_[longest + 1] = {};
  int length_ = 0;
};

// Picks the largest unit in which the value exceeds 1: 0.0025 gives 2.50ms. The comparisons are
// strict, so exactly one second prints as 1000.00ms. Zero and negative times print as 0.00s.
void add_time(report_text& text, double seconds) {
  const double milliseconds = seconds * 1000, microseconds = milliseconds * 1000;
  if (seconds <= 0) {
    text.add("%.2fs", 0.0);
  } else if (seconds > 1) {
    text.add("%.2fs", seconds);
  } else if (milliseconds > 1) {
    text.add("%.2fms", milliseconds);
  } else if (microseconds > 1) {
    text.add("%.2fus", microseconds);
  } else {
    text.add("%.0fns", microseconds * 1000);
  }
}

void add_reproducibility(report_text& text) {
  // Indexed by the branch code, so the order must follow branch_code, which has no 0 or 5. Codes
  // without a name print in hexadecimal: 14 becomes ?e.
  constexpr const char* branches[] = {nullptr,  "OFF",    "AUTO", "COMPATIBLE", "SSE2",       nullptr,  "SSSE3",
                                      "SSE4_1", "SSE4_2", "AVX",  "AVX2",       "AVX512_HCX", "AVX512", "AVX512_HCX_E1"};
  const int branch = reproducibility::branch();
  const bool has_name = branch >= 0 && branch < static_cast<int>(std::size(branches)) && branches[branch];
  if (has_name) {
    text.add(" CNR:%s", branches[branch]);
  } else {
    text.add(" CNR:?%x", branch);
  }
  if (reproducibility::is_strict()) text.add(",STRICT");
}

void add_thread_counts(report_text& text) {
  constexpr struct {
    int domain;
    const char* format;
  } domains[] = {{NUQ_DOMAIN_BLAS, ",BLAS:%d"},
                 {NUQ_DOMAIN_FFT, ",FFT:%d"},
                 {NUQ_DOMAIN_VML, ",VML:%d"},
                 {NUQ_DOMAIN_ZARELO, ",ZARELO:%d"}};
  // A domain is listed only where its count differs from this one: 8 for all and 4 for FFT give "
  // NThr:8,FFT:4". A thread with its own override gets one answer for every domain, so no domain
  // follows.
  const int all = nuq_serv_get_max_threads();
  text.add(" NThr:%d", all);
  for (const auto& row : domains) {
    if (const int own = nuq_serv_domain_get_max_threads(row.domain); own != all) text.add(row.format, own);
  }
}

void add_interface(report_text& text, int code) {
  switch (code) {
    case 0: return;
    case -2: return text.add(" stdcall");
    case -1: return text.add(" cdecl");
    case 1: return text.add(" lp64");
    case 2: return text.add(" ilp64");
    default: return text.add(" iface%x", code);
  }
}

// The file is opened for each piece, so that it can be moved away at any time. A piece is never lost.
template <class... Text>
void write(const char* format, Text... texts) {
  // An empty name selects standard output.
  if (const char* name = nuq_serv_verbose_output_file_mode(); *name) {
    if (void* file = nuq_serv_fopen(name, "a")) {
      nuq_serv_file_format_print(file, format, sizeof...(texts), texts...);
      nuq_serv_fclose(file);
      return;
    }
    // Control then goes on to the print below, so the piece itself still comes out after the
    // warning.
    nuq_serv_format_print(1, "NUQ_VERBOSE WARNING: %s\n", 1, "unable to open output file. Print to STDOUT");
  }
  // The banner gets here with verbose_banner held, so the order is verbose_banner, then
  // verbose_line. Taking them the other way round could deadlock.
  const lock_scope lock(service_locks.verbose_line);
  nuq_serv_format_print(0, format, sizeof...(texts), texts...);
}

void write_banner_once(int interface_code) {
  static constinit std::atomic<bool> printed{false};
  if (printed.load(std::memory_order_acquire)) return;
  nuq_version version;
  nuq_serv_get_version(&version);
  report_text text;
  text.add("NUQ_VERBOSE Orvex(R) NUQ %d.%d", version.major, version.minor);
  if (version.update > 0) text.add(" Update %d", version.update);
  text.add(" %s build %s for %s %s, OSX %.2fGHz", version.kind, version.build, version.architecture, version.kernels,
           nuq_serv_get_max_cpu_frequency());
  add_interface(text, interface_code);
  text.add(" orvex_thread");

  // The text is complete before the lock is taken, which is then held only for the output. Threads
  // that report at the same time wait here until the banner is out, and the second look at the
  // flag turns them back.
  const lock_scope lock(service_locks.verbose_banner);
  if (printed.load(std::memory_order_relaxed)) return;
  write("%s\n", text.c_str());
  // Set only after the write: whoever sees it true without the lock prints its own line behind the
  // banner.
  printed.store(true, std::memory_order_release);
}

}  // namespace
}  // namespace nuq

// Collects the state in a buffer first, then lets the banner go ahead of the line. call_text goes
// straight to write, so the buffer's limit of 399 characters cuts only the settings behind it.
extern "C" void nuq_serv_print_verbose_info(int interface_code, const char* call_text, double seconds) {
  nuq::report_text settings;
  nuq::add_time(settings, seconds);
  nuq::add_reproducibility(settings);
  settings.add(" Dyn:%d FastMM:%d TID:%-2d", nuq_serv_get_dynamic(), nuq_serv_get_fast_mm_status() == 0,
               nuq::openmp_runtimes().thread_number());
  nuq::add_thread_counts(settings);
  nuq::write_banner_once(interface_code);
  nuq::write("NUQ_VERBOSE %s %s\n", call_text, settings.c_str());
}
