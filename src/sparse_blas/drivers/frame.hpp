#pragma once

#include <nuq/service.h>

#include "platform/core/services.h"
#include "sparse_blas/form.hpp"
#include "sparse_blas/gate.hpp"
#include "sparse_blas/kernels/stubs.hpp"
#include "sparse_blas/split.hpp"
#include "threading/sized_parts.hpp"
#include "threading/team.hpp"

// What the threaded classic sparse drivers share. A driver calls one kernel, on a part of the work in each thread.
namespace nuq::sparse_driver {

inline sparse_gate::limits limits_now() {
  const int most = nuq_serv_get_max_threads();
  return {std::max(most, 1), most > 1 && nuq_serv_get_dynamic() != 0};
}

// Stored entries or blocks of m rows. A matrix without rows has no last row to ask.
template <class I>
index_t entries_of(index_t m, const I* starts, const I* ends) {
  return m < 1 ? 0 : std::max<index_t>(index_t{ends[m - 1]} - starts[0], 0);
}

// Where entries of row i add to: row i of the result alone, rows that their columns say, or, in symmetric kinds, both.
constexpr bool is_transposed(const form& f) {
  return (f.kind == 'g' || f.kind == 't') && (f.operation == 't' || f.operation == 'c');
}
constexpr bool adds_to_own_rows(const form& f) { return (f.kind == 'g' || f.kind == 't') && !is_transposed(f); }

// Equal numbers of entries where one pointer tells them, else equal numbers of rows.
template <class I>
range rows_of(index_t m, const I* starts, const I* ends, index_t parts, index_t part) {
  return split::one_pointer(starts, ends) ? split::rows_by_entries(starts, m, parts, part)
                                          : split::proportional(m, parts, part);
}

// What a product of so many entries with n columns reads and writes.
template <class T, class I>
double bytes_of(index_t entries, index_t n = 1) {
  return static_cast<double>(entries) * (sizeof(T) * (1 + static_cast<double>(n)) + sizeof(I));
}
// The threads for which it pays.
template <class T, class I>
int paying(index_t threads, index_t entries, index_t n = 1) {
  return paying_threads(static_cast<int>(threads), 2 * static_cast<double>(entries) * static_cast<double>(n),
                        bytes_of<T, I>(entries, n));
}

// Kernels count their part from 1 and include its last index.
template <class I, class Kernel, class... Arguments>
void call_part(Kernel* kernel, range part, Arguments... arguments) {
  const I first = static_cast<I>(part.start + 1), last = static_cast<I>(part.end());
  kernel(&first, &last, arguments...);
}

// The kernels around the products: they clear buffers and add up what threads have left in them.
template <class T, class I>
struct buffer_kernels;
#define NUQ_BUFFER_KERNELS(t, type, I, prefix)                                     \
  template <>                                                                      \
  struct buffer_kernels<type, I> {                                                 \
    static constexpr auto* zeros = prefix##t##zeros;                               \
    static constexpr auto* matcopy = prefix##t##matcopy;                           \
    static constexpr auto* split_par = prefix##t##split_par;                       \
    static constexpr auto* split_syml_par = prefix##t##split_syml_par;             \
    static constexpr auto* split_symu_par = prefix##t##split_symu_par;             \
    static constexpr auto* buffered_coo_product = prefix##t##coo1ng__c__mmout_par; \
    static constexpr auto* coo_product = prefix##t##coo1ng__f__mvout_par;          \
  };
#define NUQ_BUFFER_KERNELS_OF(t, type)                   \
  NUQ_BUFFER_KERNELS(t, type, std::int64_t, nuq_spblas_) \
  NUQ_BUFFER_KERNELS(t, type, std::int32_t, nuq_spblas_lp64_)
NUQ_BUFFER_KERNELS_OF(s, float)
NUQ_BUFFER_KERNELS_OF(d, double)
NUQ_BUFFER_KERNELS_OF(c, std::complex<float>)
NUQ_BUFFER_KERNELS_OF(z, std::complex<double>)
#undef NUQ_BUFFER_KERNELS_OF
#undef NUQ_BUFFER_KERNELS

}  // namespace nuq::sparse_driver
