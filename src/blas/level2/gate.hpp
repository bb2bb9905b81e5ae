#pragma once

#include <nuq/service.h>

#include <algorithm>

#include "blas/scalar.hpp"
#include "platform/core/services.h"
#include "threading/free_cores.hpp"
#include "threading/processor.hpp"
#include "threading/reproducibility.hpp"

// How many threads a routine with one matrix and vectors gets. gemv has rules of its own (gemv_choice.hpp).
namespace nuq {

// What the decision depends on besides the problem.
struct machine_state {
  int cpu_class;
  bool known_maker;
  int instructions;  // of reproducibility.hpp
  int threads;
};

// Results that must be equal on every older processor may not depend on the number of threads either.
constexpr bool equal_on_older_processors(int instructions) {
  return instructions >= reproducibility::compatible && instructions <= reproducibility::sse4_1;
}

enum class level2 { rank1, symv, trmv, syr };

// The smallest order, or number of columns, that is split.
template <class T>
constexpr index_t smallest_split(level2 routine) {
  constexpr index_t sizes[][4] = {{128, 128, 128, 128}, {256, 144}, {200, 128, 128, 96}, {1500, 1500}};
  return sizes[static_cast<int>(routine)][type_index<T>];
}

template <class T>
constexpr index_t level2_threads(level2 routine, index_t n, const machine_state& machine) {
  const index_t threads = machine.threads;
  if (n < smallest_split<T>(routine) || !machine.known_maker || machine.cpu_class < processor::older || threads <= 1 ||
      equal_on_older_processors(machine.instructions)) {
    return 1;
  }
  constexpr index_t columns_each = 32;
  constexpr index_t trmv_rows_each[] = {12, 9, 7, 6};
  if (routine == level2::rank1 || routine == level2::symv) return std::min(threads, n / columns_each);
  if (routine == level2::trmv && threads > 8 && n <= trmv_rows_each[type_index<T>] * threads) return 1;
  return threads;
}

// `elements` of the matrix are read.
template <class T>
index_t level2_threads(level2 routine, index_t n, index_t elements) {
  if (n < smallest_split<T>(routine)) return 1;
  const machine_state machine{nuq_serv_cpu_detect(), nuq_serv_orvex_cpu() != 0, reproducibility::instructions(),
                              nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS)};
  return paying_parts(static_cast<int>(level2_threads<T>(routine, n, machine)),
                      static_cast<double>(elements * index_t{sizeof(T)}));
}

}  // namespace nuq
