#pragma once

#include <algorithm>

#include "blas/gemm/engine/records.hpp"
#include "threading/processor.hpp"

// How threads share a triangular product or solve. The limits are measured: bench/blas/level3/triangular/routines_bench.cpp.
namespace nuq {

enum class triangular_way {
  one_kernel,      // on the calling thread
  one_region,      // each thread its own columns of B, or rows with A on the right
  recursive,       // halves of A, and a threaded product between them
  along_diagonal,  // blocks along the diagonal, and a threaded product beside each
};

struct triangular_plan {
  triangular_way way;
  int team;
  friend bool operator==(const triangular_plan&, const triangular_plan&) = default;
};

struct triangular_shape {
  bool left;
  index_t m;
  index_t n;
  index_t order() const { return left ? m : n; }
  index_t others() const { return left ? n : m; }
};

namespace detail {

// Work on the triangle's part of A and on a thread's part of B, in units that measured alike on both sides.
template <class T>
struct triangular_work {
  double triangle;
  double share;

  triangular_work(const triangular_shape& s, int team) {
    index_t width = s.others() / team;
    if (!s.left || (!is_complex<T> && s.m > 512)) width = width / 4 * 4;
    const double unit = type_letter<T> == 'z' ? 128 : type_letter<T> == 's' && !s.left ? 512 : 256;
    const double order = static_cast<double>(s.order());
    triangle = order * (order + 1) / unit;
    share = order * static_cast<double>(width) / (unit / 2);
  }
  double sum() const { return triangle + share; }
};

// Processor classes with wide vectors.
template <class T>
bool fits_one_thread_wide(operation_code operation, int cpu_class, const triangular_shape& s, int team) {
  const triangular_work<T> work(s, team);
  const bool many_core = cpu_class == processor::many_core, solves = operation == op_trsm;
  if (s.left) {
    if (is_complex<T>) return work.triangle < 1 && work.share < 2;
    if (!many_core && solves && s.m == 32) return s.n <= 48;
    const double most = !many_core ? 6 : type_letter<T> == 's' ? 4 : 2;
    return (work.triangle < 1 && work.share < 6) || work.sum() <= most;
  }
  const bool fast_order = (is_complex<T> && s.n == 32) || (type_letter<T> == 'z' && s.n == 16);
  if (!many_core && !solves && fast_order) return s.m <= 48;
  constexpr double many_core_most[] = {4, 3, 2, 1};
  return (work.triangle <= 1 && work.share < 4) || work.sum() <= (many_core ? many_core_most[type_index<T>] : 10);
}

template <class T>
constexpr bool fits_one_thread(operation_code operation, const triangular_shape& s) {
  const auto [left, m, n] = s;
  if (operation == op_trsm) {
    if (left) return m <= 32 ? n < 128 : n < 4;
    return m <= 8 || n < (is_complex<T> ? 8 : 16);
  }
  if (left) return m <= 32 || n < (is_complex<T> ? 4 : 8);
  if (n < 11) return true;
  switch (type_letter<T>) {
    case 's': return m <= 48;
    case 'c': return m <= 96 && m != 40 && m != n;
    default: return m <= 48 && m != 40;
  }
}

}  // namespace detail

template <class T>
triangular_plan plan_triangular(operation_code operation, int cpu_class, int threads, const triangular_shape& s) {
  constexpr triangular_plan alone{triangular_way::one_kernel, 1};
  if (threads <= 1 || (s.m <= 16 && s.n <= 16)) return alone;
  // Two columns of B each at least, or rows.
  const int team = static_cast<int>(std::clamp<index_t>(s.others() / 2, 1, threads));
  const bool wide = cpu_class == processor::many_core || cpu_class == processor::avx512;
  const bool small =
      wide ? detail::fits_one_thread_wide<T>(operation, cpu_class, s, team) : detail::fits_one_thread<T>(operation, s);
  if (small || team == 1) return alone;
  if (cpu_class == processor::many_core) return {triangular_way::along_diagonal, team};
  const bool recursive = operation == op_trsm || (cpu_class == processor::avx2 && !s.left);
  return {recursive ? triangular_way::recursive : triangular_way::one_region, team};
}

}  // namespace nuq
