// The first call of a dispatch stub: which kernel stands behind it on this processor.

#include <atomic>
#include <cstdint>
#include <cstring>

#include "platform/core/services.h"
#include "threading/processor.hpp"

namespace nuq {
namespace {

enum class design : std::uint8_t { infix, suffix, solver };

// Made by the macros of trampoline.h.
struct stub_record {
  std::int32_t word_distance;
  std::uint8_t lookups;
  design kind;
  char names[1];

  std::atomic<void*>& word() const {
    const auto* self = reinterpret_cast<const char*>(this);
    return *reinterpret_cast<std::atomic<void*>*>(const_cast<char*>(self + word_distance));
  }

  // The n-th of the names, which follow each other.
  const char* name(int n) const {
    const char* text = names;
    while (n-- > 0) text += std::strlen(text) + 1;
    return text;
  }
};

constexpr int unsupported_processor = 1213;  // message

int branch_of(int cpu_class, design kind) {
  switch (cpu_class) {
    case processor::oldest: return kind == design::infix ? 0 : -1;
    case processor::mc3: return 0;
    case processor::avx: return 1;
    case processor::avx2: return 2;
    case processor::avx512: return 3;
    default: return -1;
  }
}

void* find_kernel(const stub_record& stub) {
  if (stub.kind == design::solver) {
    nuq_serv_load_lapack_dll();
    return nuq_serv_load_lapack_fun(stub.name(0));
  }
  nuq_serv_load_dll();
  const int branch = branch_of(nuq_serv_cpu_detect(), stub.kind);
  if (branch < 0) {
    nuq_serv_print(0, unsupported_processor, 1, nuq_serv_cpu_detect());
    nuq_serv_exit(stub.kind == design::infix ? 1 : 2);
  }
  return nuq_serv_load_fun(stub.name(branch));
}

// Stands in for a solver function that the core layer lacks: there 0 would read as success.
std::int64_t solver_missing() { return -1; }

}  // namespace
}  // namespace nuq

// Threads that come here together find the same kernel and store the same address. A look-up without an answer leaves the
// word empty, so that the next call tries again.
extern "C" __attribute__((visibility("hidden"))) void* nuq_resolve_kernel(const nuq::stub_record* stub) {
  void* kernel = nullptr;
  for (int i = 0; i < stub->lookups; ++i) kernel = nuq::find_kernel(*stub);
  stub->word().store(kernel, std::memory_order_release);
  if (!kernel && stub->kind == nuq::design::solver) return reinterpret_cast<void*>(&nuq::solver_missing);
  return kernel;
}
