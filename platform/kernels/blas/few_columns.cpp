#include "platform/kernels/blas/few_columns.hpp"

#include <algorithm>

#include "blas/round_up.hpp"
#include "blas/slices.hpp"
#include "platform/kernels/blas/lanes.hpp"
#include "platform/kernels/blas/processor_clones.hpp"

namespace nuq {
namespace {

// Three columns of A with four of B: enough sums to hide the time that an addition takes, and few enough to stay in registers.
// Missing columns are replaced by others, whose results aren't stored. Memory is the limit: while three columns of A are at
// work, those after the next are fetched, evenly over all passes.
template <class T>
NUQ_INLINE_IN_CLONES void multiply(const column_products<T>& p) {
  using vector = typename lanes<T>::type;
  constexpr index_t width = lane_bytes / sizeof(T), at_a = 3, at_b = 4;
  const index_t whole = p.depth / width * width, passes = quotient_up(p.columns_b, at_b);
  const index_t fetch_step = at_a * lane_bytes / passes;
  for (index_t i = 0; i < p.columns_a; i += at_a) {
    const T* a[at_a];
    for (index_t r = 0; r < at_a; ++r) a[r] = p.a + std::min(i + r, p.columns_a - 1) * p.lda;
    const char* fetched = reinterpret_cast<const char*>(p.a + (i + 2 * at_a) * p.lda);
    for (index_t j = 0; j < p.columns_b; j += at_b) {
      const T* b[at_b];
      for (index_t s = 0; s < at_b; ++s) b[s] = p.b + std::min(j + s, p.columns_b - 1) * p.ldb;
      vector sums[at_a][at_b] = {};
      for (index_t l = 0; l < whole; l += width) {
        __builtin_prefetch(fetched);
        fetched += fetch_step;
        vector from_a[at_a];
        for (index_t r = 0; r < at_a; ++r) from_a[r] = *reinterpret_cast<const vector*>(a[r] + l);
        for (index_t s = 0; s < at_b; ++s) {
          const vector from_b = *reinterpret_cast<const vector*>(b[s] + l);
          for (index_t r = 0; r < at_a; ++r) sums[r][s] += from_a[r] * from_b;
        }
      }
      for (index_t r = 0; r < std::min(at_a, p.columns_a - i); ++r)
        for (index_t s = 0; s < std::min(at_b, p.columns_b - j); ++s) {
          T sum = 0;
          for (index_t l = 0; l < width; ++l) sum += sums[r][s][l];
          for (index_t l = whole; l < p.depth; ++l) sum += a[r][l] * b[s][l];
          T& c = p.c[(i + r) * p.step_a + (j + s) * p.step_b];
          c = p.beta == 0 ? p.alpha * sum : p.alpha * sum + p.beta * c;
        }
    }
  }
}

// Each slice of the columns passes while its part of all of them stays in the cache.
template <class T>
NUQ_INLINE_IN_CLONES void multiply_in_slices(column_products<T> p) {
  const index_t depth = p.depth, slice = block_length(depth, terms_a_slice, lane_bytes);
  for (index_t l = 0; l < depth; l += slice, p.a += slice, p.b += slice, p.beta = 1) {
    p.depth = std::min(slice, depth - l);
    multiply(p);
  }
}

}  // namespace

NUQ_PROCESSOR_CLONES void multiply_columns(const column_products<float>& products) { multiply_in_slices(products); }
NUQ_PROCESSOR_CLONES void multiply_columns(const column_products<double>& products) { multiply_in_slices(products); }

}  // namespace nuq
