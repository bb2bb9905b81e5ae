// What the environment says about threads. A value that makes no sense never stops a program: it is ignored or read as 1.

#include "threading/environment.hpp"

#include <nuq/service.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <iterator>
#include <optional>
#include <string_view>

#include "platform/core/services.h"
#include "threading/settings.hpp"

namespace nuq {
namespace {

// A variable's value, false when it is absent or empty.
class variable {
 public:
  explicit variable(const char* name) : length_(nuq_serv_getenv(name, text_, sizeof text_)) {}
  explicit operator bool() const { return length_ > 0; }
  const char* c_str() const { return text_; }
  std::string_view text() const { return {text_, static_cast<std::size_t>(length_)}; }

 private:
  char text_[256];
  int length_;
};

// Digits alone: a sign, a blank or a list isn't a number here.
std::optional<int> whole_number(std::string_view text) {
  unsigned value;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return static_cast<int>(value);
}

int count_or_one(std::string_view text) { return whole_number(text).value_or(1); }

void fill(setting& place, int value) {
  if (place < 0) place = value;
}

void fill_count(setting& place, int count) {
  if (count > 0) fill(place, count);
}

// NUQ_DOMAIN_NUM_THREADS: names and counts, such as "NUQ_DOMAIN_ALL=4, NUQ_DOMAIN_BLAS=2" or "NUQ_DOMAIN_FFT 2".
void read_domain_list(std::string_view list) {
  constexpr std::string_view names[domain_count] = {"NUQ_DOMAIN_ALL", "NUQ_DOMAIN_BLAS", "NUQ_DOMAIN_FFT", "NUQ_DOMAIN_VML",
                                                    "NUQ_DOMAIN_ZARELO"};
  const auto take_until = [&list](const char* ends) {
    const std::string_view token = list.substr(0, list.find_first_of(ends));
    list.remove_prefix(token.size());
    return token;
  };
  const auto skip = [&list](const char* characters) {
    list.remove_prefix(std::min(list.find_first_not_of(characters), list.size()));
  };
  for (;;) {
    skip(" ,;:\"'");
    const std::string_view name = take_until("=\"' ");
    if (name.empty()) return;
    skip(" =");
    const int count = count_or_one(take_until(" ,;:\"'"));
    const auto* domain = std::find(std::begin(names), std::end(names), name);
    if (domain != std::end(names)) fill_count(settings.num_threads[domain - names], count);
  }
}

// Only a plain "FALSE" or "false", perhaps in quotes, turns dynamic mode off.
bool asks_for_dynamic(std::string_view text) {
  const std::size_t start = std::min(text.find_first_not_of(" \"'"), text.size());
  const std::string_view token = text.substr(start, text.find_first_of(" \"'", start) - start);
  return token != "FALSE" && token != "false";
}

// Each launcher of message-passing programs tells the processes per node in a way of its own.
int look_up_processes_per_node() {
  constexpr struct {
    const char* variable;
    char after_number;
  } sources[] = {{"NUQ_MPI_PPN", '\0'},
                 {"O_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE", '\0'},
                 {"O_MPI_PIN_MAPPING", ':'},
                 {"OMPI_COMM_WORLD_LOCAL_SIZE", '\0'},
                 {"MPI_LOCALNRANKS", '\0'}};
  for (const auto& source : sources) {
    const variable value(source.variable);
    if (!value) continue;
    char* end;
    const int count = static_cast<int>(std::strtol(value.c_str(), &end, 10));
    if (count > 0 && *end == source.after_number) return count;
  }
  return not_set;
}

}  // namespace

void nuq_read_threads_env() {
  // Before the list of domains, so that it wins over NUQ_DOMAIN_ALL.
  if (const variable v("NUQ_NUM_THREADS"); v) fill_count(settings.num_threads[NUQ_DOMAIN_ALL], count_or_one(v.text()));
  if (const variable v("NUQ_NUM_STRIPES"); v) fill(settings.nuq_num_stripes, whole_number(v.text()).value_or(not_set));
  if (const variable v("NUQ_DOMAIN_NUM_THREADS"); v) read_domain_list(v.text());
  if (settings.nuq_dynamic == not_set) {
    const variable v("NUQ_DYNAMIC");
    settings.nuq_dynamic = !v || asks_for_dynamic(v.text());
  }
  if (const variable v("OMP_NUM_THREADS"); v) fill_count(settings.omp_num_threads, count_or_one(v.text()));
  settings.nuq_mpi_ppn = nuq_serv_mpi_get_ppn();
  if (const variable v("O_MPI_THREAD_LEVEL"); v) {
    const int level = whole_number(v.text()).value_or(0);
    settings.nuq_mpi_thread_level = level <= 3 ? level : 0;
  }
}

}  // namespace nuq

// Threads that come here together find and store the same count.
extern "C" int nuq_serv_mpi_get_ppn() {
  static constinit nuq::setting mpi_ppn(0);
  if (mpi_ppn == 0) mpi_ppn = nuq::look_up_processes_per_node();
  return mpi_ppn;
}
