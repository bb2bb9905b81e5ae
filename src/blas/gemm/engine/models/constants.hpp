#pragma once

#include "blas/gemm/engine/cost_model.hpp"

// What the cost models know of element types and processors.
namespace nuq::models {

// Most limits are amounts of memory and follow from `bytes`; here stand the others.
struct cost_constants {
  index_t bytes;
  bool has_split_3d;
  int split_k_model;         // row of split_k_gains
  index_t tall;              // rows from which a grid of threads pays
  index_t rows_a_thread;     // at least, for a split of m; twice as many with AVX-512
  index_t columns_a_thread;  // at least, for a split of n

  struct {
    index_t width;              // columns that suit one thread
    index_t shared_a_columns;   // of each thread, from which a shared copy of A pays; 0: 4000 whatever the team
    index_t lookahead_columns;  // of each thread, from which look-ahead pays; teams below 8 need as many as 8
  } avx512;

  struct {
    index_t rows;       // of each thread, that fast memory must hold
    index_t columns;    // of one tile
    index_t lookahead;  // rows and columns from which look-ahead pays without deep blocks
  } many_core;
};

inline constexpr cost_constants rows_of_constants[] = {
    {4, true, 0, 768, 8, 1, {384, 96, 112}, {2000, 112, 6400}},  // float
    {8, true, 1, 384, 4, 2, {192, 48, 64}, {2000, 112, 6400}},   // double
    {8, false, 2, 192, 8, 1, {192, 48, 56}, {2000, 112, 6400}},  // complex float
    {16, false, 3, 192, 4, 2, {48, 0, 32}, {1000, 60, 3200}},    // complex double
};
template <class T>
inline constexpr const cost_constants& constants_of = rows_of_constants[2 * is_complex<T> + (sizeof(real_of<T>) == 8)];

struct processor {
  int packages;
  int cores;     // of one package
  bool variant;  // of the many-core family
  std::uint64_t fast_memory;
};

struct thread_grid {
  index_t rows;
  index_t columns;
  index_t depth;
  index_t area() const { return rows * columns; }
};

// The largest divisor of `a` up to `limit`, at least 1.
constexpr index_t divisor_up_to(index_t a, index_t limit) {
  while (limit > 1 && a % limit != 0) --limit;
  return limit < 1 ? 1 : limit;
}
// In shallow products most time goes into writing C. Where threads cut its columns, they write to neighbouring cache lines in
// each one and take them from each other, which may cost five times as long as all else: each had better take whole columns.
constexpr bool wants_whole_columns(const product_shape& s, index_t threads) {
  return s.k <= 64 && s.n >= 8 * threads && s.m * s.k < 200 * s.n;
}
constexpr bool page_aligned(const product_shape& s) { return s.lda % 256 == 0 || s.ldb % 256 == 0 || s.ldc % 256 == 0; }

}  // namespace nuq::models
